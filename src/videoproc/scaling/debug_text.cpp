#include "videoproc/scaling/debug_text.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/scaling/debug_font.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

constexpr uint32_t kCellWidth = 8, kCellHeight = 11;  ///< pixels of a letter, with the space around it

TextureSize MeasureText(std::string_view text) {
    uint32_t columns = 0, longest = 0, lines = 1;
    for (const char letter : text) {
        columns = letter == '\n' ? 0 : columns + 1;
        lines += letter == '\n';
        longest = std::max(longest, columns);
    }
    return {longest * kCellWidth, lines * kCellHeight};
}

/// Whether a pixel of a letter's cell has the foreground's colour. Letters that the font lacks are empty.
bool IsInk(char letter, uint32_t x, uint32_t y) {
    constexpr uint32_t kLeft = 1, kTop = 1, kRows = 8;  // the glyph in its cell; before it, `x - kLeft` wraps
    const auto glyph = static_cast<uint32_t>(static_cast<unsigned char>(letter)) - ' ';
    if (glyph >= kDebugFont.size() || x - kLeft >= kDebugFont[0].size() || y - kTop >= kRows) return false;
    return kDebugFont[glyph][x - kLeft] >> (y - kTop) & 1;
}

/// Calls `paint(x, y, isInk)` for each pixel of the text.
void PaintText(std::string_view text, const auto& paint) {
    uint32_t left = 0, top = 0;
    for (const char letter : text) {
        if (letter == '\n') {
            left = 0;
            top += kCellHeight;
            continue;
        }
        for (uint32_t y = 0; y < kCellHeight; ++y) {
            for (uint32_t x = 0; x < kCellWidth; ++x) paint(left + x, top + y, IsInk(letter, x, y));
        }
        left += kCellWidth;
    }
}

/// Converts 0 to 255 to a half float of 0 to 1: a float with 13 bits less fraction, and 112 less bias.
uint64_t HalfOf(uint32_t value) {
    constexpr uint32_t kLostBits = 13, kLessBias = 112 << 10;
    if (value == 0) return 0;
    const auto bits = std::bit_cast<uint32_t>(static_cast<float>(value) / 255);
    return ((bits + (1 << (kLostBits - 1))) >> kLostBits) - kLessBias;
}

/// Returns a pixel of the surface's format, which is RGB: half floats begin with red, 8-bit pixels with blue,
/// and ten-bit ones with either. `color` is as in `DebugTextStyle`.
uint64_t PixelOf(const VideoSurface& surface, uint32_t color, uint32_t alpha) {
    const uint32_t blue = color >> 24, green = color >> 16 & 0xFF, red = color >> 8 & 0xFF;
    if (surface.GetFormat() == SurfaceFormat::R16G16B16A16F)
        return HalfOf(red) | HalfOf(green) << 16 | HalfOf(blue) << 32 | HalfOf(alpha) << 48;
    if (surface.GetFormat() != SurfaceFormat::RGB2101010) return blue | green << 8 | red << 16 | alpha << 24;
    const auto deep = [](uint32_t value) { return (value * 1023 + 127) / 255; };
    const bool beginsWithRed = surface.TenBitsBeginWithRed();
    return deep(beginsWithRed ? red : blue) | deep(green) << 10 | deep(beginsWithRed ? blue : red) << 20 |
           alpha >> 6 << 30;
}

/// Paints the text into a new surface with the CPU. `ink` and `paper`: pixels of the letters and around them.
Status CreateTextSurface(GpuDevice& device, OwnedSurface& surface, SurfaceFormat format,
                         std::string_view text, uint64_t ink, uint64_t paper) {
    const TextureSize size = MeasureText(text);
    Status status = CreateSurface(device, surface, size.width, size.height, format, kWrittenByCpu);
    if (status == Status::Ok) status = surface->Lock(VideoSurface::kWriteOnly);
    if (status != Status::Ok) return status;
    const HwSurface& plane = *surface->MainPlane();
    const size_t pixel = plane.bytesPerElement, pitch = plane.pitch * pixel;
    PaintText(text, [&](uint32_t x, uint32_t y, bool isInk) {
        std::memcpy(plane.cpuAddress + y * pitch + x * pixel, isInk ? &ink : &paper, pixel);
    });
    return surface->Unlock();
}

/// Where a text lies on a picture of this size, without what would lie outside of the picture.
struct Place {
    Place(std::string_view text, const DebugTextStyle& style, uint32_t width, uint32_t height) {
        const TextureSize size = MeasureText(text);
        const auto visible = [](uint32_t start, uint32_t length, uint32_t end) {
            return static_cast<float>(start < end ? std::min(length, end - start) : 0);
        };
        from = {0, 0, visible(style.x, size.width, width), visible(style.y, size.height, height)};
        const auto x = static_cast<float>(style.x), y = static_cast<float>(style.y);
        to = {x, y, x + from.right, y + from.bottom};
    }

    SurfaceRect to;    ///< on the picture
    SurfaceRect from;  ///< in the text
};

}  // namespace

bool ShowsDebugText(const GpuDevice& device) {
    const Settings& settings = SettingsOf(device);
    // Settings for the frame rate (-1: none) and for details of processing. `VP9HybridInfo` has no tweak.
    const bool isWanted = static_cast<int32_t>(settings.GetValue(Setting::FrameRateEstimatePrint)) > 0 ||
                          settings.IsOn(Setting::EnableVisualizer);
    return TweaksOf(device).GetBool("DebugText", isWanted) || settings.IsOn(Setting::VP9HybridInfo);
}

/// The CPU paints the text into a surface of its own, which the GPU copies, so that the CPU needn't wait.
Status DrawDebugText(VideoSurface& surface, std::string_view text, const DebugTextStyle& style) {
    using enum SurfaceFormat;
    GpuDevice& device = surface.Device();
    const SurfaceFormat format = surface.GetFormat();
    if (IsTwoPlane420(format)) {
        const HwSurface* const luma = surface.MainPlane();
        return luma ? DrawDebugTextOnPlane(device, *luma, text, style) : Status::Ok;
    }
    if (format != XRGB8888 && format != ARGB8888 && format != RGB2101010 && format != R16G16B16A16F)
        return Status::Ok;
    const Place place(text, style, surface.GetWidth(), surface.GetHeight());
    if (IsEmpty(place.from) || !ShowsDebugText(device)) return Status::Ok;
    const uint32_t alpha = style.foreground & 0xFF;  // for both colours
    OwnedSurface letters;
    const Status status = CreateTextSurface(device, letters, IsPlainRgb(format) ? XRGB8888 : format, text,
                                            PixelOf(surface, style.foreground, alpha),
                                            PixelOf(surface, style.background, alpha));
    if (status != Status::Ok) return status;
    // Half floats needn't be converted, so one plane is copied to the other.
    return format == R16G16B16A16F
               ? ScalePlane(*surface.MainPlane(), *letters->MainPlane(), place.to, place.from)
               : BlitSurface(surface, *letters, place.to, place.from);
}

Status DrawDebugTextOnPlane(GpuDevice& device, const HwSurface& plane, std::string_view text,
                            const DebugTextStyle& style) {
    const Place place(text, style, plane.width, plane.height);
    if (IsEmpty(place.from) || !ShowsDebugText(device)) return Status::Ok;
    OwnedSurface letters;
    const Status status =  // pixels of one byte take the lowest one of each colour, which is luma
        CreateTextSurface(device, letters, SurfaceFormat::X8, text, style.foreground, style.background);
    return status == Status::Ok ? ScalePlane(plane, *letters->MainPlane(), place.to, place.from) : status;
}

}  // namespace mmd
