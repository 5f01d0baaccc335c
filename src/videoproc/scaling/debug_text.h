#pragma once

#include <cstdint>
#include <string_view>

#include "services/status.h"

namespace mmd {

class HwSurface;
class GpuDevice;
class VideoSurface;

/// A text's position in pixels, and its colours as 0xBBGGRRAA. YUV pictures only get luma, the lowest byte.
struct DebugTextStyle {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t foreground = 0xFFFFFFFF;
    uint32_t background = 0;
};

/// Whether a setting or a developer's tool asks for debug texts. Otherwise, the functions below do nothing.
bool ShowsDebugText(const GpuDevice& device);

/// Writes a text, with 8x11 pixels a letter. Does nothing but for 32- and 64-bit RGB, NV12 and P010.
Status DrawDebugText(VideoSurface& surface, std::string_view text, const DebugTextStyle& style);
/// The same for a single plane of 8-bit luma.
Status DrawDebugTextOnPlane(GpuDevice& device, const HwSurface& plane, std::string_view text,
                            const DebugTextStyle& style);

}  // namespace mmd
