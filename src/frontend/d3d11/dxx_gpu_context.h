#pragma once

#include <vector>

#include "frontend/d3d11/dxx_residency.h"
#include "frontend/host_gpu_context.h"
#include "module/marker_words.h"

namespace mmd {

class DxxDevice;

/// A job context of a Direct3D 11 host. Graphics uses the host's own context. A stream is one use of the
/// engine, with its own fence. Hosts synchronise engines themselves, on the surfaces of `MakeResident`.
class DxxGpuContext final : public HostGpuContext {
public:
    DxxGpuContext(DxxDevice& device, EngineKind kind);
    ~DxxGpuContext() override;

    Status AcquireBuffer(uint32_t dwords, uint32_t allocations) override;
    void Commit() override;
    bool ReleaseBuffer() override;
    /// Returns 0: the host doesn't say. Callers then rely on the size that they have requested.
    uint32_t Room() override { return 0; }

    void AddAllocation(const Relocation& relocation) override;
    void AddMarker(uint32_t value) override;
    bool IsContextHealthy() override;

    uint32_t SetWorkload(const EngineStream& stream, uint32_t load) const override {
        return SendWorkload(stream, stream.handle, load);
    }

    Status SignalSyncObject() override;
    Status WaitSyncObject(uint32_t value) const override;
    Status GetFenceValue(uint32_t& value) override;

    Status MakeResident(std::span<VideoSurface* const> surfaces, const VideoSurface* input) override;
    void Evict() override;
    bool SetWorksOnProtected(bool works) override;

private:
    const DxxDevice& Device() const;
    /// Has the host report the end of the job that is committed next.
    void MarkEndOfJob();
    void CreateSyncObject();
    bool TellProtection();

    uint32_t HostEngine() const override;
    bool NeedsFence(bool isFirstUse) const override;
    HostHandle MakeContext(const EngineRequest& request, uint32_t flags) override;
    void EndContext() override;
    Status OnFirstStreamOpen() override;
    bool MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) override;
    void EndFence(HostHandle syncObject) override;
    bool SendEngineValues(const uint32_t* values, uint32_t mask) override;
    EscapeOptions NameEngine() const override;                       ///< for escapes about the engine
    EscapeOptions NameStream(HostHandle syncObject) const override;  ///< for escapes about one of its streams

    static ContextForm FormOf(EngineKind kind);

    uint32_t syncObject_ = 0;                ///< the host's handle; 0: none
    uint32_t fenceValue_ = 1;                ///< next value to signal; the host's objects begin with 0
    std::vector<ResidentSurface> resident_;  ///< surfaces that the host keeps in GPU memory until `Evict`
    bool isProtected_ = false;               ///< mode that the host knows
    /// Word that the host sets when a job has ended; null before the first marked job.
    MarkerWords::Word* endOfJob_ = nullptr;
    bool earlierJobsEnded_ = false;  ///< all earlier jobs had ended when the latest was marked
};

}  // namespace mmd
