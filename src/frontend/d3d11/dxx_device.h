#pragma once

#include <atomic>
#include <memory>

#include "frontend/d3d11/dxx_engines.h"
#include "frontend/d3d11/dxx_residency.h"
#include "mmd/dxx_interface.h"
#include "module/device_base.h"

namespace mmd {

/// The library's half of a Direct3D 11 (`Dxx`) host's device, with an adapter of its own.
class DxxDevice final : public GpuDevice {
public:
    /// Null if it can't be made. `callbacks`: those in `args`, or of earlier hosts where `args` lacks some.
    static std::unique_ptr<DxxDevice> Create(const DxxDeviceArgs& args, const DxxRuntimeCallbacks& callbacks);

    DxxDevice(AdapterCore& adapter, const DxxDeviceArgs& args, const DxxRuntimeCallbacks& callbacks);
    ~DxxDevice() override;

    const DxxRuntimeCallbacks& Callbacks() const { return callbacks_; }
    /// The host's own context for graphics, which the library shares.
    HostHandle GraphicsContext() const { return graphicsContext_; }
    const DxxEngines& Engines() const { return engines_; }
    const DxxResidencyModule& Residency() const { return residency_; }
    /// Whether the log is to say that a video is too large: true for the first call only.
    bool IsFirstTooLargeVideo() { return !hasTooLargeVideo_.exchange(true); }

    /// Sends an escape through the host. Of `options.word`, the host only learns whether it is set.
    uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    EscapeOptions options = {}) override;

    /// Flags of `DxxDeviceState`.
    bool IsExclusive() override { return QueryState() & DxxDeviceState::kExclusive; }
    bool IsStereo() override { return QueryState() & DxxDeviceState::kStereo; }

private:
    std::unique_ptr<GpuJobContext> CreateJobContext(EngineKind kind) override;
    Status Init();
    uint32_t QueryState() const;

    const DxxRuntimeCallbacks callbacks_;
    const HostHandle graphicsContext_;
    const DxxEngines engines_;
    const DxxResidencyModule residency_{*this};
    std::atomic<bool> hasTooLargeVideo_ = false;
};

}  // namespace mmd
