#pragma once

#include "module/gpu_job_context.h"
#include "services/driver_escapes.h"

namespace mmd {

/// A job context of the Direct3D 9 host.
class Dx9JobContext final : public GpuJobContext {
public:
    using GpuJobContext::GpuJobContext;
    ~Dx9JobContext() override;

    Status Open(const EngineRequest& request, EngineStream& stream) override;
    void Close(const EngineStream& stream) override;
    bool IsContextHealthy() override;

    Status AcquireBuffer(uint32_t dwords, uint32_t allocations) override;
    void Commit() override;
    void ReleaseBuffer() override;
    uint32_t Room() override;

    void AddAllocation(const Relocation& relocation) override;
    void AddMarker(uint32_t value) override;

    void AcquireFirstSync(VideoSurface& surface) override;
    void ReleaseFirstSync(VideoSurface& surface) override;
    void AcquireSecondSync(VideoSurface& surface) override;
    void ReleaseSecondSync(VideoSurface& surface) override;

    void FlushEngineValues() override;

    uint32_t SetEngineWords(uint32_t first, uint32_t second, HostHandle syncObject) override;
    uint32_t SetEngineWord(uint32_t word, HostHandle syncObject) override;
    Status QueryEngineWords(uint32_t& first, uint32_t& second) override;
    uint32_t SendEscape(uint32_t code, std::span<const std::byte> input,
                        std::span<std::byte> output) override;

    void SendRegisterTag(uint64_t dirtyRegisters) override;
    void SendSubmissionTag(SubmissionTag& tag) override;

private:
    uint32_t HostEngine() const;
    /// Commands for an engine without a context would run on the graphics engine.
    bool HasStream() const { return kind_ == EngineKind::Graphics || context_ != 0; }
    EscapeOptions OptionsFor(HostHandle syncObject) const;

    Status CreateContext(const EngineRequest& request);
    void DestroyContext();
    Status TakePowerState();
    void ReleasePowerState();
    Status OpenStream(const EngineRequest& request, EngineStream& stream);
    Status CreateFence(uint32_t flags, EngineStream& stream);
    void ReleaseFence(const EngineStream& stream);

    uint32_t powerState_ = 0;  ///< of the context; 0 where the driver has none
};

}  // namespace mmd
