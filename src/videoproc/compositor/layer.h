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

/// A rectangle of whole pixels; right and bottom are exclusive.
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
/// Adds pixels on each side.
PixelRect Widened(const PixelRect& area, int32_t pixels);
/// Moves the area to the right and down.
PixelRect Moved(const PixelRect& area, const std::array<int32_t, 2>& distance);
/// Extends the area to whole chroma samples.
PixelRect AlignToChroma(const PixelRect& area);
int64_t PixelsOf(const PixelRect& area);
/// As many pixels as a GPU draws in the time that another region costs.
inline constexpr int64_t kRegionCostInPixels = 1 << 18;
/// Removes the hole from each part, unless that adds parts and saves less than `minSaving` pixels for each.
void SubtractRect(std::vector<PixelRect>& parts, const PixelRect& hole, int64_t minSaving = 0);
SurfaceRect ToSurfaceRect(const PixelRect& rect);
PixelRect ToPixels(const SurfaceRect& rect);

/// A picture or a colour in a frame. Later ones in a list lie above earlier ones.
struct FrameLayer {
    enum class Kind : uint8_t { Video, Graphics, Color };

    Kind kind = Kind::Color;
    VideoSurface* surface = nullptr;
    const HwSurface* chromaOverride = nullptr;  ///< replaces a video's chroma plane
    PlaneRole view = PlaneRole::Frame;          ///< a video may show a single field
    SurfaceRect source{};                       ///< in pixels of the view
    PixelRect destination{};
    /// The source before it was clipped to the frame. Filters may read all of it, and nothing outside. Empty
    /// for the whole view.
    SurfaceRect wholeSource{};
    uint8_t alpha = 255;
    std::optional<std::array<uint8_t, 2>> key{};  ///< pixels with luma between these are transparent
    uint32_t color = 0;                           ///< ARGB, with alpha in the highest byte
    CscMatrix matrix{};                           ///< of a video, to RGB
    Colorimetry colorimetry{};
    uint32_t rotation = 0;         ///< clockwise, in degrees
    bool replaces = false;         ///< overwrites the layers below, whatever its pixels' alpha is
    bool hasTargetSiting = false;  ///< of RGB: colours are sited like the target's chroma
    bool isFromTarget = false;     ///< what the target held, with the display's gamma applied
    bool isAdditive = false;       ///< added to what lies below, not blended

    /// Additive layers are so much brighter, and more transparent. Half floats have room for that, also for
    /// colours beyond white, and ten bits lose no step.
    static constexpr float kAdditiveGain = 4096;

    bool operator==(const FrameLayer&) const = default;

    static Kind KindOf(const VideoSurface& picture);
    /// Whether it hides all layers below.
    bool IsOpaque() const;
    /// The source rectangle for an area of the destination.
    SurfaceRect SourceOf(const PixelRect& area) const;
    /// Restores up to `pixels` of the destination at each edge where the frame clips the picture, for
    /// filters.
    FrameLayer WithMargin(int32_t pixels) const;
    bool IsScaled() const;
    /// Source pixels for one of the destination, across and down.
    std::array<float, 2> Scale() const;
    /// Clips the layer to the area. False if nothing is left.
    bool ClipTo(const PixelRect& area);
    /// Moves the edges that lie on those of `from` to those of `to`, so that a frame with odd edges ends with
    /// whole chroma samples.
    void MoveEdges(const PixelRect& from, const PixelRect& to);
    /// Limits the RGB of a video to 16 to 235, by blending. Returns the grey layer that has to lie below it.
    FrameLayer LimitRange();
    /// The grey layer that does so from above an opaque video.
    FrameLayer LimitRangeFromAbove() const;
};

}  // namespace mmd
