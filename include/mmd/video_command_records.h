#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/host_interface.h"

// How a host asks, without any adapter, which level of video features a GPU can run and which clocks it
// needs.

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

/// What an evaluation found. It goes into the next one when a further video is added.
struct BandwidthTotals {
    uint32_t memClockRequestHz = 0;
    uint32_t gpuClockRequestHz = 0;
    uint64_t memBandwidth = 0;  ///< bytes a second
    uint64_t gpuLoad = 0;       ///< clock cycles a second
};
static_assert(sizeof(BandwidthTotals) == 24);

/// Shows that an input block was made for this interface.
inline constexpr uint64_t kVideoCommandCheck = 0x7A1C'E5D3'0B96'F24Eu;

enum class VideoCommand : uint32_t {
    NativeMaxLevel = 0,
    CheckLevel = 1,
    BestLevel = 2,
    BestStabilizationLevel = 3,
};

struct TQVideoCommandInput {
    uint32_t reserved0 = 0;
    uint32_t size = 160;
    uint32_t family = 0;
    uint32_t revision = 0;
    uint32_t reserved16 = 0;
    BandwidthInputs inputs{};
    uint64_t check = kVideoCommandCheck;
    int32_t level = 0;  ///< for `CheckLevel`
    uint32_t reserved156 = 0;
};
static_assert(sizeof(TQVideoCommandInput) == 160);
static_assert(offsetof(TQVideoCommandInput, inputs) == 20);
static_assert(offsetof(TQVideoCommandInput, check) == 144);

struct TQVideoCommandOutput {
    uint32_t reserved0 = 0;
    uint32_t size = 112;
    uint32_t nativeMaxLevel = 0;
    uint8_t levelPasses = 0;
    uint32_t bestLevel = 0;
    uint32_t bestStabilizationLevel = 0;
    uint8_t bestLevelPasses = 0;
    uint8_t bestStabilizationLevelPasses = 0;
    BandwidthTotals totals{};               ///< of `CheckLevel` and `BestLevel`
    BandwidthTotals stabilizationTotals{};  ///< of `BestStabilizationLevel`
    uint64_t reserved80[4] = {};
};
static_assert(sizeof(TQVideoCommandOutput) == 112);
static_assert(offsetof(TQVideoCommandOutput, bestLevel) == 16);
static_assert(offsetof(TQVideoCommandOutput, bestLevelPasses) == 24);
static_assert(offsetof(TQVideoCommandOutput, totals) == 32);
static_assert(offsetof(TQVideoCommandOutput, stabilizationTotals) == 56);

}  // namespace mmd

/// Answers `command` into the fields named after it and leaves all others alone. 0: done, 1: a block isn't of
/// this interface, 2: no such command.
MMD_EXPORT uint32_t TQVideoCommandDispatcher(uint32_t command, const mmd::TQVideoCommandInput* input,
                                             mmd::TQVideoCommandOutput* output);
