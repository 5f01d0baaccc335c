#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// What the bandwidth model decides by: the GPU and its memory, a video and the display that shows it. The
/// host passes the same record when it asks the model itself.
struct BandwidthInputs {
    uint32_t memWidthPerChannel = 0;  ///< bits
    uint32_t memChannels = 0;
    uint32_t memClockHz = 0;
    uint32_t memType = 0;
    uint32_t memSizeMB = 0;
    uint32_t gpuClockHz = 0;
    uint32_t gpuEngines = 0;  ///< that share the video work

    uint32_t srcFps = 0;
    uint32_t scanType = 0;  ///< 1: interlaced
    uint32_t srcWidth = 0;
    uint32_t srcHeight = 0;
    uint32_t srcPixelDepth = 0;  ///< bits of a component, like the other depths
    uint32_t srcOutWidth = 0;    ///< of the scaled source
    uint32_t srcOutHeight = 0;
    uint32_t dstPixelDepth = 0;
    uint32_t decodeOutputFormat = 0;
    uint8_t restrictLevels = 0;  ///< allows levels 0 to 2 only

    uint32_t dstWidth = 0;  ///< of the desktop
    uint32_t dstHeight = 0;
    uint32_t dstFps = 0;
    uint32_t horizontalFrequencyHz = 0;
    uint32_t monitorPixelDepth = 0;
    uint8_t virtualResolutionEnabled = 0;
    uint8_t virtualResolutionWithShaders = 0;
    uint32_t actualDstWidth = 0;
    uint32_t actualDstHeight = 0;
    uint32_t wirelessDisplayEnabled = 0;
    uint32_t unused[4] = {};

    uint8_t usePcom = 0;         ///< the desktop is composed on the compute path
    uint8_t multipleStream = 0;  ///< adds this video to those that the model has counted
    uint8_t forceLevel = 0;      ///< allows levels above the model's own
    uint8_t forceLevel2 = 0;     ///< takes level 2 without a search
};
static_assert(sizeof(BandwidthInputs) == 124);
static_assert(offsetof(BandwidthInputs, srcFps) == 28);
static_assert(offsetof(BandwidthInputs, restrictLevels) == 64);
static_assert(offsetof(BandwidthInputs, dstWidth) == 68);
static_assert(offsetof(BandwidthInputs, actualDstWidth) == 92);
static_assert(offsetof(BandwidthInputs, usePcom) == 120);

void DebugPrintDecisionInputs(const BandwidthInputs& inputs) noexcept;

}  // namespace mmd
