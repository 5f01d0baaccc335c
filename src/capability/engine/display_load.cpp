#include "capability/engine/display_load.h"

#include <algorithm>

#include "module/adapter_info.h"
#include "services/bytes.h"
#include "services/debug_print.h"

namespace mmd {
namespace {

/// The line rate of a usual display.
struct DisplayTiming {
    uint32_t width;
    uint32_t height;
    uint32_t refreshRate;  ///< Hz
    uint32_t lineRate;     ///< lines per second, with those in the vertical blank
};
constexpr DisplayTiming kDisplayTimings[] = {
    {1366, 768, 30, 23355},  {1920, 1080, 30, 32813}, {1920, 1200, 30, 36418}, {2560, 1440, 30, 43750},
    {2560, 1600, 30, 48621}, {3840, 2160, 30, 65688}, {1366, 768, 60, 47368},  {1920, 1080, 60, 66587},
    {1920, 1200, 60, 74038}, {2560, 1440, 60, 88787}, {2560, 1600, 60, 98713}, {3840, 2160, 60, 133313},
};

/// Rounds rates from 23 to 60 Hz up to 30 or 60, the rates of the table. An unknown rate (0) becomes 60.
uint32_t UsualRefreshRate(uint32_t rate) {
    if (rate == 0) return 60;
    if (rate < 23 || rate > 60) return rate;
    return rate <= 30 ? 30 : 60;
}

/// The lines that a display shows per second, from the table or estimated.
uint32_t LineRateOf(uint32_t width, uint32_t height, uint32_t refreshRate) {
    const auto timing = std::ranges::find_if(kDisplayTimings, [=](const DisplayTiming& row) {
        return row.width == width && row.height == height && row.refreshRate == refreshRate;
    });
    const int sizes[] = {static_cast<int>(width), static_cast<int>(height), static_cast<int>(refreshRate)};
    if (timing == std::end(kDisplayTimings)) {
        DebugPrint("Couldn't find display timing for <%i,%i,%i>!!!\n", sizes[0], sizes[1], sizes[2]);
        constexpr uint32_t kHiddenLines = 100;  // about those of the vertical blank
        return (height + kHiddenLines) * refreshRate;
    }
    DebugPrint("Found display timing for <%i,%i,%i> = <%i>!!!\n", sizes[0], sizes[1], sizes[2],
               static_cast<int>(timing->lineRate));
    return timing->lineRate;
}

}  // namespace

void FillDisplayInputs(BandwidthInputs& inputs, const AdapterInfo& info, const GpuDevice& device) {
    constexpr uint32_t kComponents = 4;  // of a pixel
    inputs.dstHeight = inputs.dstFps = inputs.horizontalFrequencyHz = 0;
    inputs.virtualResolutionEnabled = inputs.virtualResolutionWithShaders = 0;
    uint64_t pixels = 0;
    for (size_t i = 0; i < kDisplayTargetCount; ++i) {
        const auto target = info.GetDisplayTarget(i);
        if (!target || target->width == 0 || target->height == 0) continue;
        pixels += uint64_t{target->width} * target->height;
        inputs.dstHeight = std::max(inputs.dstHeight, target->height);
        inputs.monitorPixelDepth = std::max(inputs.monitorPixelDepth, target->bitsPerPixel / kComponents);
        inputs.dstFps = std::max(inputs.dstFps, UsualRefreshRate(info.GetTargetRefreshRate(device, i)));
        inputs.horizontalFrequencyHz =
            std::max(inputs.horizontalFrequencyHz, LineRateOf(target->width, target->height, inputs.dstFps));
    }
    const uint32_t height = inputs.dstHeight;
    inputs.dstWidth = height == 0 ? 0 : static_cast<uint32_t>(DivideUp(pixels, height));
    inputs.actualDstWidth = inputs.dstWidth;
    inputs.actualDstHeight = height;
}

}  // namespace mmd
