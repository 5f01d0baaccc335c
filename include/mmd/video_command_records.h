#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/host_interface.h"

// How a host asks the library, without any adapter, which level of video features a GPU can run, and which
// clocks that needs. The library's performance model answers. Features are added up in levels: a higher one
// runs more of them.

namespace mmd {

/// What the performance model needs to know: the GPU and its memory, a video, and the display that shows it.
struct BandwidthInputs {
    uint32_t memWidthPerChannel = 0;  ///< bits
    uint32_t memChannels = 0;
    uint32_t memClockHz = 0;
    uint32_t memType = 0;  ///< type of the memory, by the model's numbers
    uint32_t memSizeMB = 0;
    uint32_t gpuClockHz = 0;
    uint32_t gpuEngines = 0;  ///< shader units that share the work

    uint32_t srcFps = 0;
    uint32_t scanType = 0;  ///< 0: progressive, 1: interlaced
    uint32_t srcWidth = 0;
    uint32_t srcHeight = 0;
    uint32_t srcPixelDepth = 0;  ///< bits of a component, as all depths here
    uint32_t srcOutWidth = 0;    ///< size to which the video is scaled
    uint32_t srcOutHeight = 0;
    uint32_t dstPixelDepth = 0;
    uint32_t decodeOutputFormat = 0;  ///< format of decoded pictures, by the model's numbers
    uint8_t restrictLevels = 0;       ///< 1: only levels 0 to 2 are allowed

    uint32_t dstWidth = 0;  ///< size of the desktop
    uint32_t dstHeight = 0;
    uint32_t dstFps = 0;
    uint32_t horizontalFrequencyHz = 0;
    uint32_t monitorPixelDepth = 0;
    /// 1: the desktop is larger than the display, whose size is `actualDstWidth` x `actualDstHeight`.
    uint8_t virtualResolutionEnabled = 0;
    uint8_t virtualResolutionWithShaders = 0;  ///< 1: shaders scale it to the display
    uint32_t actualDstWidth = 0;
    uint32_t actualDstHeight = 0;
    uint32_t wirelessDisplayEnabled = 0;
    uint32_t unused[4] = {};

    uint8_t usePcom = 0;         ///< 1: kernels compose the desktop
    uint8_t multipleStream = 0;  ///< 1: adds this video to those of the last evaluation
    uint8_t forceLevel = 0;      ///< 1: allows levels above the one that fits the GPU
    uint8_t forceLevel2 = 0;     ///< 1: level 2, without a search
};
static_assert(sizeof(BandwidthInputs) == 124);
static_assert(offsetof(BandwidthInputs, srcFps) == 28);
static_assert(offsetof(BandwidthInputs, restrictLevels) == 64);
static_assert(offsetof(BandwidthInputs, dstWidth) == 68);
static_assert(offsetof(BandwidthInputs, actualDstWidth) == 92);
static_assert(offsetof(BandwidthInputs, usePcom) == 120);

/// What a level needs. It is added to the next evaluation if that has `multipleStream`.
struct BandwidthTotals {
    uint32_t memClockRequestHz = 0;  ///< lowest memory clock
    uint32_t gpuClockRequestHz = 0;  ///< lowest clock of the shader units
    uint64_t memBandwidth = 0;       ///< bytes per second
    uint64_t gpuLoad = 0;            ///< clock cycles per second
};
static_assert(sizeof(BandwidthTotals) == 24);

/// Value of `TQVideoCommandInput::check`, by which the library knows records of this interface.
inline constexpr uint64_t kVideoCommandCheck = 0x7A1C'E5D3'0B96'F24Eu;

/// What a host asks.
enum class VideoCommand : uint32_t {
    NativeMaxLevel = 0,          ///< highest level of the GPU's family
    CheckLevel = 1,              ///< whether the GPU is fast enough for `level`
    BestLevel = 2,               ///< highest level for which it is
    BestStabilizationLevel = 3,  ///< the same with stabilisation
};

/// Arguments of all commands.
struct TQVideoCommandInput {
    uint32_t reserved0 = 0;
    uint32_t size = 160;
    uint32_t family = 0;    ///< GPU family
    uint32_t revision = 0;  ///< revision within the family
    uint32_t reserved16 = 0;
    BandwidthInputs inputs{};
    uint64_t check = kVideoCommandCheck;
    int32_t level = 0;  ///< only for `CheckLevel`
    uint32_t reserved156 = 0;
};
static_assert(sizeof(TQVideoCommandInput) == 160);
static_assert(offsetof(TQVideoCommandInput, inputs) == 20);
static_assert(offsetof(TQVideoCommandInput, check) == 144);

/// Results. Each command fills in the fields that have its name.
struct TQVideoCommandOutput {
    uint32_t reserved0 = 0;
    uint32_t size = 112;
    uint32_t nativeMaxLevel = 0;
    uint8_t levelPasses = 0;  ///< of `CheckLevel`: 1: fast enough
    uint32_t bestLevel = 0;
    uint32_t bestStabilizationLevel = 0;
    uint8_t bestLevelPasses = 0;  ///< 0: not even the lowest level is fast enough
    uint8_t bestStabilizationLevelPasses = 0;
    BandwidthTotals totals{};               ///< what the level of `CheckLevel` or `BestLevel` needs
    BandwidthTotals stabilizationTotals{};  ///< the same of `BestStabilizationLevel`
    uint64_t reserved80[4] = {};
};
static_assert(sizeof(TQVideoCommandOutput) == 112);
static_assert(offsetof(TQVideoCommandOutput, bestLevel) == 16);
static_assert(offsetof(TQVideoCommandOutput, bestLevelPasses) == 24);
static_assert(offsetof(TQVideoCommandOutput, totals) == 32);
static_assert(offsetof(TQVideoCommandOutput, stabilizationTotals) == 56);

}  // namespace mmd

/// Answers a `VideoCommand`, and leaves all fields of other commands as they are. Returns 0: success, 1: one
/// of the records isn't of this interface, 2: unknown command.
MMD_EXPORT uint32_t TQVideoCommandDispatcher(uint32_t command, const mmd::TQVideoCommandInput* input,
                                             mmd::TQVideoCommandOutput* output);
