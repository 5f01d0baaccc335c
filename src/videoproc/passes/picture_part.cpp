#include "videoproc/passes/picture_part.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "videoproc/common/kept_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

/// Of the first pixels in the part that belong together, and of those behind it.
float FirstOf(float edge, float step) { return std::floor(edge / step) * step; }
float EndOf(float edge, float step, uint32_t size) {
    return std::fmin(std::ceil(edge / step) * step, static_cast<float>(size));
}

bool HasUsualLayout(SurfaceFormat format) {
    using enum SurfaceFormat;
    constexpr SurfaceFormat kFormats[] = {NV12,     P010,       YUY2,          UYVY,     YV12,
                                          XRGB8888, ARGB8888,   ARGB8888_SRGB, ABGR8888, ABGR8888_SRGB,
                                          AYUV8888, RGB2101010, R16G16B16A16F};
    return std::ranges::find(kFormats, format) != std::end(kFormats);
}

}  // namespace

std::array<float, 2> SharingPixels(const VideoSurface& picture) {
    using enum SurfaceFormat;
    const SurfaceFormat format = picture.GetFormat();
    const bool isPacked = IsPacked(format), hasPlanes = IsTwoPlane420(format) || format == YV12;
    return {isPacked || hasPlanes ? 2.0f : 1.0f, hasPlanes ? 2.0f : 1.0f};
}

bool BeginsInside(const VideoSurface& picture, const SurfaceRect& part) {
    const auto [across, down] = SharingPixels(picture);
    return part.left >= across || part.top >= down;
}

bool ShowsOthers(const VideoSurface& picture, const SurfaceRect& part, bool isScaled) {
    const auto [across, rows] = SharingPixels(picture);
    const float down = IsPacked(picture.GetFormat()) ? 2 : rows;  // they may become planes on their way
    return part.left >= 1 || part.top >= 1 ||
           (isScaled && (EndOf(part.right, across, picture.GetWidth()) > std::ceil(part.right) ||
                         EndOf(part.bottom, down, picture.GetHeight()) > std::ceil(part.bottom)));
}

bool BeginsBetween(const VideoSurface& picture, const SurfaceRect& part) {
    const auto [across, down] = SharingPixels(picture);
    return FirstOf(part.left, across) != part.left || FirstOf(part.top, down) != part.top;
}

bool HasWholeWords(const VideoSurface& target, const SurfaceRect& to, const SurfaceRect& from) {
    const auto [across, down] = SharingPixels(target);
    return !BeginsBetween(target, to) && !BeginsBetween(target, from) &&
           EndOf(to.right, across, target.GetWidth()) == to.right &&
           EndOf(to.bottom, down, target.GetHeight()) == to.bottom;
}

bool EndsInside(const VideoSurface& picture, const SurfaceRect& part) {
    const uint32_t width = picture.GetWidth(), height = picture.GetHeight();
    const auto [across, down] = SharingPixels(picture);
    return EndOf(part.right, across, width) < static_cast<float>(width) ||
           EndOf(part.bottom, down, height) < static_cast<float>(height);
}

bool MixesPixels(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& picture,
                 const SurfaceRect& from, uint32_t rotation) {
    const SurfaceRect turned{from.top, from.left, from.bottom, from.right};
    const auto had = SharingPixels(picture), wanted = SharingPixels(target);
    return !to.HasSizeOf(rotation % 180 != 0 ? turned : from) || had[0] > wanted[0] || had[1] > wanted[1];
}

Status ExtendPart(const HwSurface& plane, const SurfaceRect& part) {
    const auto& [left, top, right, bottom] = part;
    const auto end = static_cast<float>(plane.width), last = static_cast<float>(plane.height);
    const std::pair<SurfaceRect, SurfaceRect> bands[] = {
        {{0, top, left, bottom}, {left, top, left + 1, bottom}},
        {{right, top, end, bottom}, {right - 1, top, right, bottom}},
        {{0, 0, end, top}, {0, top, end, top + 1}},
        {{0, bottom, end, last}, {0, bottom - 1, end, bottom}}};
    for (const auto& [to, from] : bands) {
        const Status status = IsEmpty(to) ? Status::Ok : ScalePlane(plane, plane, to, from);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status CutOut(VideoSurface*& picture, SurfaceRect& part, OwnedSurface& kept, bool isProtected) {
    VideoSurface& whole = *picture;
    const auto [across, down] = SharingPixels(whole);
    const float left = FirstOf(part.left, across), top = FirstOf(part.top, down);
    const SurfaceRect from{left, top, EndOf(part.right, across, whole.GetWidth()),
                           EndOf(part.bottom, down, whole.GetHeight())};
    const SurfaceRect all{0, 0, from.right - left, from.bottom - top};
    if (!HasUsualLayout(whole.GetFormat()) || !FindPlane(whole, 0) ||
        !(left >= 0 && top >= 0 && all.right >= 1 && all.bottom >= 1))
        return Status::Ok;
    Status status = KeepRoom(whole.Device(), kept, static_cast<uint32_t>(all.right),
                             static_cast<uint32_t>(all.bottom), whole.GetFormat(), isProtected);
    if (status != Status::Ok) return status;
    kept->SetChromaSiting(whole.GetChromaSiting());
    kept->CountLike(whole);
    const auto moved = [&](const SurfaceRect& rect) { return Moved(rect, -left, -top); };
    // Pixels beside the part are there for their colour alone, and have the light of the next one in it.
    const SurfaceRect own = Clipped(Around(part), from);
    for (size_t i = 0; const HwSurface* const plane = FindPlane(whole, i); ++i) {
        const HwSurface& target = *FindPlane(*kept, i);
        const bool isLuma = i == 0 && down > 1;
        const SurfaceRect& copied = isLuma ? own : from;
        status = ScalePlane(target, *plane, target.ScaleRectToSurface(moved(copied)),
                            plane->ScaleRectToSurface(copied));
        if (status == Status::Ok && isLuma) status = ExtendPart(target, moved(own));
        if (status != Status::Ok) return status;
    }
    if (IsPacked(whole.GetFormat())) {
        const auto repeat = [&](float pair, PairedPixel luma) {
            return RepeatLuma(*kept->MainPlane(), *whole.MainPlane(),
                              {pair - left, 0, pair - left + 2, all.bottom},
                              {pair, top, pair + 2, from.bottom}, luma);
        };
        if (std::floor(part.left) != left) status = repeat(left, PairedPixel::Second);
        if (status == Status::Ok && std::ceil(part.right) < from.right)
            status = repeat(from.right - 2, PairedPixel::First);
        if (status != Status::Ok) return status;
    }
    picture = kept.get();
    part = moved(part);
    return Status::Ok;
}

}  // namespace mmd
