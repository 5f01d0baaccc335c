#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/picture_colors.h"

namespace mmd {

class VideoSurface;

/// Whole pixels of a target; right and bottom are the first ones outside.
struct PixelRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    bool IsEmpty() const { return left >= right || top >= bottom; }
    bool Contains(const PixelRect& other) const {
        return left <= other.left && top <= other.top && right >= other.right && bottom >= other.bottom;
    }
    bool operator==(const PixelRect&) const = default;
};

PixelRect Intersect(const PixelRect& first, const PixelRect& second);
/// The smallest rectangle around both.
PixelRect Join(const PixelRect& first, const PixelRect& second);
PixelRect WholeOf(const VideoSurface& surface);
/// With so many pixels more on each side.
PixelRect Widened(const PixelRect& area, int32_t pixels);
/// So many pixels to the right and down.
PixelRect Moved(const PixelRect& area, const std::array<int32_t, 2>& distance);
/// With the pixels beside the area that share their chroma with some of its own.
PixelRect AlignToChroma(const PixelRect& area);
int64_t PixelsOf(const PixelRect& area);
/// Which take a GPU about as long as one more place to draw in.
inline constexpr int64_t kPixelsOfPlace = 1 << 18;
/// Cuts the hole out of each part, if that leaves out so many pixels for each part that it adds.
void SubtractRect(std::vector<PixelRect>& parts, const PixelRect& hole, int64_t least = 0);
SurfaceRect ToSurfaceRect(const PixelRect& rect);
PixelRect ToPixels(const SurfaceRect& rect);

/// A picture or a colour of a frame. Those that come later in a list lie above it.
struct FrameLayer {
    enum class Kind : uint8_t { Video, Graphics, Color };

    Kind kind = Kind::Color;
    VideoSurface* surface = nullptr;
    const HwSurface* chromaOverride = nullptr;  ///< of a video, in place of its chroma
    PlaneRole view = PlaneRole::Frame;          ///< of a video, which may show one field
    SurfaceRect source{};                       ///< pixels of the view
    PixelRect destination{};
    /// All that is shown of the view, also where the source has been cut at the frame's edge. What lies
    /// beside it doesn't mix with its edges. Empty for the whole view.
    SurfaceRect wholeSource{};
    uint8_t alpha = 255;
    std::optional<std::array<uint8_t, 2>> key{};  ///< luma between these lets through what lies below
    uint32_t color = 0;                           ///< alpha, red, green, blue from the highest byte down
    CscMatrix matrix{};                           ///< of a video, to RGB
    Colorimetry colorimetry{};
    uint32_t rotation = 0;    ///< clockwise, in degrees
    bool replaces = false;    ///< nothing below it shows, whatever its pixels' alpha says
    bool isSited = false;     ///< of pixels: their colours lie where the target has its chroma
    bool isFinished = false;  ///< of a video: the target held it, with the display's curve
    bool isAdded = false;     ///< to what lies below; its colours are `kAddedFactor` times as bright for that

    /// Half floats have room for colours that are brighter than white, too, and ten bits lose no step.
    static constexpr float kAddedFactor = 4096;

    bool operator==(const FrameLayer&) const = default;

    static Kind KindOf(const VideoSurface& picture);
    /// Whether nothing that lies below can be seen.
    bool IsOpaque() const;
    /// The part of the source that falls on an area inside the destination.
    SurfaceRect SourceOf(const PixelRect& area) const;
    /// With so many pixels of the destination more at each edge where the frame cuts the picture, for
    /// filters.
    FrameLayer WithSurroundings(int32_t pixels) const;
    bool IsScaled() const;
    /// Columns and rows of the source for one of the destination.
    std::array<float, 2> Scale() const;
    /// Keeps what lies in the area. False if nothing does.
    bool ClipTo(const PixelRect& area);
    /// Goes on up to the edges of a wider area wherever it ends with this one.
    void Widen(const PixelRect& area, const PixelRect& wider);
    /// Brings the RGB of a video into the range from 16 to 235. Returns the grey that it has to lie over for
    /// that.
    FrameLayer LimitRange();
    /// The grey that does so if it lies over an opaque video.
    FrameLayer LimitRangeFromAbove() const;
};

}  // namespace mmd
