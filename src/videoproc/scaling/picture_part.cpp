/*
 * Copies the shown part of a picture into a surface of its own, so that the next reader finds no
 * pixels from beyond it, except those that complete a chroma sample. Two checks tell whether such
 * a copy would leave out anything before or behind the part, with the same rounding to even
 * pixels.
 */
#include "videoproc/scaling/picture_part.h"

#include <algorithm>
#include <cmath>

#include "videoproc/features/kept_surface.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {
namespace {

/// Of the first element of chroma in the part, and of the one behind it.
float FirstOf(float edge) { return std::floor(edge / 2) * 2; }
// The limit matters for odd sizes: in a picture 101 wide, an edge at 100.5 gives 101, not 102.
float EndOf(float edge, uint32_t size) {
    return std::fmin(std::ceil(edge / 2) * 2, static_cast<float>(size));
}

bool HasUsualLayout(SurfaceFormat format) {
    using enum SurfaceFormat;
    constexpr SurfaceFormat kFormats[] = {NV12,     P010,       YUY2,          UYVY,     YV12,
                                          XRGB8888, ARGB8888,   ARGB8888_SRGB, ABGR8888, ABGR8888_SRGB,
                                          AYUV8888, RGB2101010, R16G16B16A16F};
    return std::ranges::find(kFormats, format) != std::end(kFormats);
}

}  // namespace

// Edges below 2 round down to 0, where nothing would be cut off.
bool BeginsInside(const SurfaceRect& part) { return part.left >= 2 || part.top >= 2; }

bool EndsInside(const VideoSurface& picture, const SurfaceRect& part) {
    const uint32_t width = picture.GetWidth(), height = picture.GetHeight();
    return EndOf(part.right, width) < static_cast<float>(width) ||
           EndOf(part.bottom, height) < static_cast<float>(height);
}

// `picture` and `part` change together, and only once all planes are copied, so after a failure
// they still match.
Status CutOut(VideoSurface*& picture, SurfaceRect& part, OwnedSurface& kept, bool isMarked) {
    VideoSurface& whole = *picture;
    const float left = FirstOf(part.left), top = FirstOf(part.top);
    const SurfaceRect from{left, top, EndOf(part.right, whole.GetWidth()),
                           EndOf(part.bottom, whole.GetHeight())};
    const SurfaceRect all{0, 0, from.right - left, from.bottom - top};
    // Negated as a whole, so a NaN in `left` or `top` ends here too. The picture then stays
    // uncropped, which counts as success.
    if (!HasUsualLayout(whole.GetFormat()) || !FindPlane(whole, 0) ||
        !(left >= 0 && top >= 0 && all.right >= 1 && all.bottom >= 1))
        return Status::Ok;
    Status status = KeepSurface(whole.Device(), kept, static_cast<uint32_t>(all.right),
                                static_cast<uint32_t>(all.bottom), whole.GetFormat(), isMarked);
    if (status != Status::Ok) return status;
    kept->SetChromaSiting(whole.GetChromaSiting());
    for (size_t i = 0; const HwSurface* const plane = FindPlane(whole, i); ++i) {
        const HwSurface& target = *FindPlane(*kept, i);
        status = ScalePlane(target, *plane, target.ScaleRectToSurface(all), plane->ScaleRectToSurface(from));
        if (status != Status::Ok) return status;
    }
    picture = kept.get();
    // The part may still begin within the copy: 5 to 10 is copied from 4 on, and becomes 1 to 6.
    part = {part.left - left, part.top - top, part.right - left, part.bottom - top};
    return Status::Ok;
}

}  // namespace mmd
