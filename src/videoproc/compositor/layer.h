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
PixelRect Join(const PixelRect& first, const PixelRect& second);  ///< the smallest rectangle around both
PixelRect WholeOf(const VideoSurface& surface);
PixelRect Widened(const PixelRect& area, int32_t pixels);                        ///< adds pixels on each side
PixelRect Moved(const PixelRect& area, const std::array<int32_t, 2>& distance);  ///< right, and down
PixelRect AlignToChroma(const PixelRect& area);  ///< extends the area to whole chroma samples
int64_t PixelsOf(const PixelRect& area);
inline constexpr int64_t kRegionCostInPixels = 1 << 18;  ///< pixels drawn in the time that a region costs
/// Removes `hole` from each part, unless that saves less than `minSaving` pixels for each additional part.
void SubtractRect(std::vector<PixelRect>& parts, const PixelRect& hole, int64_t minSaving = 0);
SurfaceRect ToSurfaceRect(const PixelRect& rect);
PixelRect ToPixels(const SurfaceRect& rect);

/// A picture or a colour in a composed frame. In a list of layers, each lies above those before it.
struct FrameLayer {
    /// Video is YUV, and gets the display's gamma. Graphics are RGB with alpha.
    enum class Kind : uint8_t { Video, Graphics, Color };

    Kind kind = Kind::Color;
    VideoSurface* surface = nullptr;            ///< null for colours
    const HwSurface* chromaOverride = nullptr;  ///< replaces a video's chroma plane
    PlaneRole view = PlaneRole::Frame;          ///< the frame, or the field of a video that is shown
    SurfaceRect source{};                       ///< in pixels of the view
    PixelRect destination{};
    /// The source before it was clipped. Filters may read all of it, but nothing outside. Empty: the view.
    SurfaceRect unclippedSource{};
    uint8_t alpha = 255;                          ///< of the whole layer
    std::optional<std::array<uint8_t, 2>> key{};  ///< pixels with luma between these are transparent
    uint32_t color = 0;                           ///< ARGB, with alpha in the highest byte
    CscMatrix matrix{};                           ///< converts a video to RGB
    Colorimetry colorimetry{};
    uint32_t rotation = 0;         ///< clockwise, in degrees
    bool replaces = false;         ///< overwrites the layers below, even where its pixels are transparent
    bool hasTargetSiting = false;  ///< RGB that needn't be moved to the siting of the target's chroma
    bool isFromTarget = false;     ///< what the target held before, with the display's gamma
    bool isAdditive = false;       ///< added to the layers below instead of blended

    /// Programs can't add layers, only blend: color * alpha + below * (1 - alpha). So an additive layer has
    /// its colours multiplied and its alpha divided by this: it adds the same, and darkens what lies below by
    /// less than a ten-bit step. Half floats can store such bright colours.
    static constexpr float kAdditiveGain = 4096;

    bool operator==(const FrameLayer&) const = default;

    static Kind KindOf(const VideoSurface& picture);
    bool IsOpaque() const;                              ///< whether it hides all layers below
    SurfaceRect SourceOf(const PixelRect& area) const;  ///< for an area of the destination
    /// Returns the layer with up to `pixels` more at each edge where it was clipped, for filters.
    FrameLayer WithMargin(int32_t pixels) const;
    bool IsScaled() const;
    std::array<float, 2> Scale() const;  ///< source pixels for one of the destination, across and down
    bool ClipTo(const PixelRect& area);  ///< returns false if nothing is left
    /// Moves edges that lie on those of `from` to `to`, to extend layers at odd borders to whole chroma.
    void MoveEdges(const PixelRect& from, const PixelRect& to);
    /// Gives a video studio range RGB: makes it a little transparent, and returns a grey layer to lie below.
    FrameLayer LimitRange();
    FrameLayer LimitRangeFromAbove() const;  ///< a grey layer that does the same from above an opaque video
};

}  // namespace mmd
