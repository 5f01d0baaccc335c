#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "frontend/d3d9/sync_objects.h"
#include "frontend/host_gpu_context.h"

namespace mmd {

/// A job context of the Direct3D 9 host.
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
        return SendWorkload(stream, load, stream.handle);
    }

    /// Prepares the turns of a video engine, which would otherwise get ahead of graphics.
    Status MakeResident(std::span<VideoSurface* const> surfaces, const VideoSurface* read) override;
    void BeginAccess(SyncSide side, VideoSurface& surface) override;
    void EndAccess(SyncSide side, VideoSurface& surface) override;
    /// Graphics takes turns at this memory from now on, whenever its commands name it. What it has done so
    /// far counts as the first. All surfaces in the memory get the same objects; null where there are none.
    std::shared_ptr<SyncObjects> Share(HostHandle allocation) const;

    void SendPassTags(uint64_t tags) override;
    void SendSubmissionTag(SubmissionTag& tag) override;

private:
    static ContextForm FormOf(EngineKind kind);
    /// False when the host doesn't take them.
    bool NameBothHalves(const Relocation& relocation) const;
    bool NameLowHalf(const Relocation& relocation, uint32_t flags) const;
    /// Finds the shared surfaces that the next commands to run name.
    void FindShared();

    uint32_t HostEngine() const override;
    bool NeedsStream(bool first) const override;
    HostHandle MakeContext(const EngineRequest& request, uint32_t flags) override;
    void EndContext() override;
    void OnContextMade() override;
    bool MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) override;
    void EndFence(HostHandle syncObject) override;
    bool MayCloseFence(bool last) override { return last || IsContextHealthy(); }
    bool SendEngineValues(const uint32_t* values, uint32_t mask) override;
    EscapeOptions NameEngine() const override;
    EscapeOptions NameStream(HostHandle syncObject) const override;

    // Of graphics.
    bool hasCommitted_ = false;                         ///< since the last release
    std::vector<HostHandle> named_;                     ///< allocations, by commands that don't run yet
    std::vector<std::shared_ptr<SyncObjects>> inTurn_;  ///< while the host runs them
    mutable platform::Mutex sharedLock_;                ///< guards the next
    mutable std::unordered_map<HostHandle, std::weak_ptr<SyncObjects>> shared_;
};

}  // namespace mmd
