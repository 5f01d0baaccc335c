#pragma once

#include <cstdint>
#include <string_view>

#include "services/status.h"

namespace mmd {

class HwSurface;
class GpuDevice;
class VideoSurface;

/// Where a text begins, in pixels, and its colours: blue in the upper byte, then green, red and alpha.
/// Pictures in YUV take the low bytes as brightness.
struct DebugTextStyle {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t foreground = 0xFFFFFFFF;
    uint32_t background = 0;
};

/// Whether a setting or a developer's tool wants texts in the pictures. Without it nothing is drawn.
bool ShowsDebugText(const GpuDevice& device);

/// Writes into the picture with a fixed font of 8 x 11 pixels. Line feeds begin new lines. Other formats than
/// 32 or 64 bits of RGB and two planes of YUV stay as they are.
Status DrawDebugText(VideoSurface& surface, std::string_view text, const DebugTextStyle& style);
/// The same for a plane of single bytes.
Status DrawDebugTextOnPlane(GpuDevice& device, const HwSurface& plane, std::string_view text,
                            const DebugTextStyle& style);

}  // namespace mmd
