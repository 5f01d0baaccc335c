#pragma once

#include "frontend/host_job_context.h"
#include "module/marker_words.h"

namespace mmd {

class DxxDevice;

/// A job context of a Direct3D 11 host. That of graphics is the host's own.
class DxxGpuContext final : public HostJobContext {
public:
    DxxGpuContext(DxxDevice& device, EngineKind kind);
    ~DxxGpuContext() override;

    Status AcquireBuffer(uint32_t dwords, uint32_t allocations) override;
    void Commit() override;
    void ReleaseBuffer() override;
    /// The host's buffers have the size that was asked for.
    uint32_t Room() override { return 0; }

    void AddAllocation(const Relocation& relocation) override;
    void AddMarker(uint32_t value) override;
    bool IsContextHealthy() override;

    Status SignalSyncObject() override;
    Status WaitSyncObject(uint32_t value) override;
    Status GetFenceValue(uint32_t& value) override;

    /// 1 while the context works on surfaces that were made for that, else 0.
    void SetMode(uint8_t mode);

private:
    const DxxDevice& Device() const;
    void MarkEndOfJob();
    void CreateSyncObject();

    uint32_t HostEngine() const override;
    bool NeedsStream(bool first) const override;
    HostHandle MakeContext(const EngineRequest& request, uint32_t flags) override;
    void EndContext() override;
    void RequestClocks() override;
    bool MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) override;
    void EndFence(HostHandle syncObject) override;
    bool SendEngineValues(const uint32_t* values, uint32_t mask) override;
    EscapeOptions NameEngine() const override;
    EscapeOptions NameStream(HostHandle syncObject) const override;

    static ContextForm FormOf(EngineKind kind);

    uint32_t syncObject_ = 0;  ///< 0: none
    uint32_t fenceValue_ = 0;
    uint8_t mode_ = 0;
    MarkerWords::Word* endOfJob_ = nullptr;  ///< null before the first job that is marked
};

}  // namespace mmd
