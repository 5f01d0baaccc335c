#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "frontend/d3d9/sync_objects.h"
#include "frontend/host_gpu_context.h"

namespace mmd {

/// A job context of the Direct3D 9 host. The context for graphics also keeps graphics and video engines apart
/// on surfaces that both use (see `SyncSide`). To that end it remembers the allocations that its commands
/// reference, and acquires the synchronisation objects of shared ones when the host runs the commands.
class Dx9GpuContext final : public HostGpuContext {
public:
    Dx9GpuContext(GpuDevice& device, EngineKind kind) : HostGpuContext(device, kind, FormOf(kind)) {}
    ~Dx9GpuContext() override;

    bool IsContextHealthy() override;

    Status AcquireBuffer(uint32_t dwords, uint32_t allocations) override;
    void Commit() override;
    bool ReleaseBuffer() override;
    uint32_t Room() override;

    void AddAllocation(const Relocation& relocation) override;
    void AddMarker(uint32_t value) override;

    uint32_t SetWorkload(const EngineStream& stream, uint32_t load) const override {
        return SendWorkload(stream, load, stream.handle);  // in the order that this host's driver expects
    }

    /// Makes the synchronisation objects of surfaces that a video engine is going to use, or the engine could
    /// begin before graphics has finished. Does nothing on older hosts, which lack such objects.
    Status MakeResident(std::span<VideoSurface* const> surfaces, const VideoSurface* read) override;
    void BeginAccess(SyncSide side, VideoSurface& surface) override;
    void EndAccess(SyncSide side, VideoSurface& surface) override;
    /// Returns the synchronisation objects of an allocation, and makes them for the first caller. From then
    /// on graphics acquires them whenever its commands reference the allocation; commands so far count as its
    /// first access. All surfaces in the allocation share the objects. Null if the host can't make them.
    std::shared_ptr<SyncObjects> Share(HostHandle allocation) const;

    void SendPassTags(uint64_t tags) override;
    void SendSubmissionTag(SubmissionTag& tag) override;

private:
    static ContextForm FormOf(EngineKind kind);
    bool ReportBothHalves(const Relocation& relocation) const;
    bool ReportHalf(const Relocation& half, uint32_t flags) const;
    void FindShared();

    uint32_t HostEngine() const override;
    bool NeedsFence(bool isFirstUse) const override;
    HostHandle MakeContext(const EngineRequest& request, uint32_t flags) override;
    void EndContext() override;
    void OnContextMade() override;
    bool MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) override;
    void EndFence(HostHandle syncObject) override;
    /// The last fence is closed even while the GPU hangs.
    bool MayCloseFence(bool last) override { return last || IsContextHealthy(); }
    bool SendEngineValues(const uint32_t* values, uint32_t mask) override;
    EscapeOptions NameEngine() const override;
    EscapeOptions NameStream(HostHandle syncObject) const override;

    // Only used by the context for graphics.
    bool hasCommitted_ = false;      ///< commands were committed since the last release
    std::vector<HostHandle> named_;  ///< allocations that commands reference which don't run yet
    std::vector<std::shared_ptr<SyncObjects>> syncInUse_;  ///< of shared `named_`, while commands run
    mutable platform::Mutex sharedLock_;                   ///< guards `shared_`
    /// Synchronisation objects of each shared allocation.
    mutable std::unordered_map<HostHandle, std::weak_ptr<SyncObjects>> shared_;
};

}  // namespace mmd
