#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/guid.h"
#include "videoproc/features/stabilise/stabilization_feature.h"
#include "videoproc/features/stabilise/stabilization_overlay.h"

namespace mmd {

/// Steadies a film outside of video processors. A blit's samples are the target and the next picture; a
/// function other than 0 begins another film.
class StabilizationCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid{0xD9F7A56C, 0x32DD, 0x4314, {0xAC, 0x5A, 0x79, 0x00, 0xB5, 0x51, 0x5B, 0x8E}};

    explicit StabilizationCommand(MmdDx9Device& device);

    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    Status Steady(VideoSurface& target, VideoSurface& picture, bool restarts);

    StabilizationFeature stabiliser_;
    StabilizationOverlay overlay_;
    StabilizationFrameRecord record_;
};

}  // namespace mmd
