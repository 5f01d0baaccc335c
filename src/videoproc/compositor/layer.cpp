#include "videoproc/compositor/layer.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>

#include "gpu/video_surface.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

/// `LimitRange` converts RGB to studio range, 16 to 235, by blending: 219 parts of video and 36 parts of
/// grey. The grey is so bright that it adds 16.
constexpr uint8_t kVideoParts = 235 - 16;
constexpr uint32_t kGreyLevel = 16 * 255 / (255 - kVideoParts), kGrey = kGreyLevel * 0x010101;

}  // namespace

PixelRect Intersect(const PixelRect& first, const PixelRect& second) {
    return {std::max(first.left, second.left), std::max(first.top, second.top),
            std::min(first.right, second.right), std::min(first.bottom, second.bottom)};
}

PixelRect Join(const PixelRect& first, const PixelRect& second) {
    return {std::min(first.left, second.left), std::min(first.top, second.top),
            std::max(first.right, second.right), std::max(first.bottom, second.bottom)};
}

PixelRect WholeOf(const VideoSurface& surface) {
    return {0, 0, static_cast<int32_t>(surface.GetWidth()), static_cast<int32_t>(surface.GetHeight())};
}

PixelRect Widened(const PixelRect& area, int32_t pixels) {
    return {area.left - pixels, area.top - pixels, area.right + pixels, area.bottom + pixels};
}

PixelRect Moved(const PixelRect& area, const std::array<int32_t, 2>& distance) {
    const auto& [right, down] = distance;
    return {area.left + right, area.top + down, area.right + right, area.bottom + down};
}

PixelRect AlignToChroma(const PixelRect& area) {
    return {area.left & ~1, area.top & ~1, area.right + (area.right & 1), area.bottom + (area.bottom & 1)};
}

int64_t PixelsOf(const PixelRect& area) { return int64_t{area.right - area.left} * (area.bottom - area.top); }

/// Removes `hole` from each part, of which up to four rectangles around it are left.
void SubtractRect(std::vector<PixelRect>& parts, const PixelRect& hole, int64_t minSaving) {
    for (size_t i = 0, count = parts.size(); i < count; ++i) {
        const PixelRect part = parts[i], common = Intersect(part, hole);
        if (common.IsEmpty()) continue;
        const std::array around{PixelRect{part.left, part.top, part.right, common.top},
                                PixelRect{part.left, common.bottom, part.right, part.bottom},
                                PixelRect{part.left, common.top, common.left, common.bottom},
                                PixelRect{common.right, common.top, part.right, common.bottom}};
        const auto added =
            std::ranges::count_if(around, [](const PixelRect& rect) { return !rect.IsEmpty(); }) - 1;
        if (PixelsOf(common) < minSaving * added) continue;
        parts[i] = {};
        std::ranges::copy(around, std::back_inserter(parts));
    }
    std::erase_if(parts, std::mem_fn(&PixelRect::IsEmpty));
}

SurfaceRect ToSurfaceRect(const PixelRect& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

PixelRect ToPixels(const SurfaceRect& rect) {
    // The limits exceed any surface, but differences don't overflow. NaN becomes 0.
    const auto whole = [](float value) {
        return value == value ? static_cast<int32_t>(std::clamp(value, -1e6f, 1e6f)) : 0;
    };
    return {whole(rect.left), whole(rect.top), whole(rect.right), whole(rect.bottom)};
}

FrameLayer::Kind FrameLayer::KindOf(const VideoSurface& picture) {
    const SurfaceFormat format = picture.GetFormat();
    return IsTwoPlane420(format) || format == SurfaceFormat::YUY2 ? Kind::Video : Kind::Graphics;
}

bool FrameLayer::IsOpaque() const {
    if (replaces) return true;
    if (kind == Kind::Video) return alpha == 255 && !key;
    // A colour has two alphas. With 255 in its highest byte, it hides all below, whatever `alpha` is, as
    // `CompositionStream::color` promises to hosts. To fade, players pass 0 there, and raise `alpha`.
    return kind == Kind::Color && (alpha == 255 || color >> 24 == 0xFF);  // pixels of graphics have their own
}

/// Returns the part of the source that `area` shows: finds it in the rotated source, and rotates it back.
SurfaceRect FrameLayer::SourceOf(const PixelRect& area) const {
    const SurfaceRect rotated = Turned(source, rotation);
    const auto& [left, top, right, bottom] = destination;
    const auto at = [](int32_t edge, int32_t first, int32_t last, double begin, double end) {
        return static_cast<float>(begin + (end - begin) * (edge - first) / (last - first));
    };
    return Turned({at(area.left, left, right, rotated.left, rotated.right),
                   at(area.top, top, bottom, rotated.top, rotated.bottom),
                   at(area.right, left, right, rotated.left, rotated.right),
                   at(area.bottom, top, bottom, rotated.top, rotated.bottom)},
                  360 - rotation);
}

bool FrameLayer::IsScaled() const {
    const auto had = SizeOf(source), shown = SizeOf(ToSurfaceRect(destination), rotation);
    return !IsSame(had[0], shown[0]) || !IsSame(had[1], shown[1]);
}

std::array<float, 2> FrameLayer::Scale() const {
    return RatiosOf(ToSurfaceRect(destination), source, rotation);
}

/// Clips the destination to `area`, and the source in proportion. Returns false if nothing is left to show.
bool FrameLayer::ClipTo(const PixelRect& area) {
    const PixelRect kept = Intersect(destination, area);
    if (destination.IsEmpty() || kept.IsEmpty() || (surface && IsEmpty(Clipped(source, WholeRect(*surface)))))
        return false;
    if (kept == destination) return true;
    source = SourceOf(kept);
    destination = kept;
    return true;
}

/// Returns the layer with each edge moved outwards, where the source had pixels there before it was clipped.
FrameLayer FrameLayer::WithMargin(int32_t pixels) const {
    FrameLayer shown = *this;
    if (IsEmpty(unclippedSource)) return shown;
    for (int32_t PixelRect::*const edge :
         {&PixelRect::left, &PixelRect::top, &PixelRect::right, &PixelRect::bottom}) {
        PixelRect wider = shown.destination;
        wider.*edge += edge == &PixelRect::left || edge == &PixelRect::top ? -pixels : pixels;
        const SurfaceRect part = shown.SourceOf(wider);
        if (!Clipped(part, unclippedSource).HasSizeOf(part)) continue;  // the source has no pixels there
        shown.destination = wider;
        shown.source = Clipped(part, unclippedSource);  // only removes rounding errors
    }
    return shown;
}

/// Moves those edges of the destination that lie on edges of `from` to the edges of `to`; the source follows.
void FrameLayer::MoveEdges(const PixelRect& from, const PixelRect& to) {
    PixelRect moved = destination;
    for (int32_t PixelRect::*const edge :
         {&PixelRect::left, &PixelRect::top, &PixelRect::right, &PixelRect::bottom})
        if (moved.*edge == from.*edge) moved.*edge = to.*edge;
    if (moved == destination) return;
    source = SourceOf(moved);
    destination = moved;
}

/// Makes the video slightly transparent, and returns a grey layer to put below: both blend to 16 to 235.
FrameLayer FrameLayer::LimitRange() {
    constexpr uint32_t kOpaque = 0xFF000000;
    constexpr float kWhole = 255, kVideoPart = kVideoParts / kWhole;
    const float videoPart = kVideoPart * static_cast<float>(alpha) / kWhole;
    // Both together let as much through as the video did: (1 - greyAlpha) * (1 - videoPart) = 1 - alpha.
    const float greyAlpha = 1 - (1 - static_cast<float>(alpha) / kWhole) / (1 - videoPart);
    const bool isOpaque = alpha == 255;
    alpha = static_cast<uint8_t>(std::lround(videoPart * kWhole));
    replaces = false;
    FrameLayer below{.destination = destination,
                     .alpha = static_cast<uint8_t>(std::lround(greyAlpha * kWhole)),
                     .color = isOpaque ? kOpaque | kGrey : kGrey};  // see `IsOpaque`
    if (!key) return below;
    // With a luma key, the grey has to be transparent in the same pixels: it is the video, with a matrix that
    // makes all grey. As videos get the display's gamma, the grey is chosen such that it is right afterwards.
    FrameLayer greyVideo = *this;
    greyVideo.alpha = below.alpha;
    greyVideo.colorimetry = {};
    greyVideo.matrix =
        CscMatrix::ToGrey(std::pow(kGreyLevel / kWhole, 1 / GetOutputCurve(surface->Device()).exponent));
    return greyVideo;
}

FrameLayer FrameLayer::LimitRangeFromAbove() const {
    return {.destination = destination, .alpha = 255 - kVideoParts, .color = kGrey};
}

}  // namespace mmd
