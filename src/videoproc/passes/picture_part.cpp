#include "videoproc/passes/picture_part.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

/// Whether `CropToCopy` can copy pictures of this format plane by plane.
bool HasUsualLayout(SurfaceFormat format) {
    using enum SurfaceFormat;
    constexpr SurfaceFormat kFormats[] = {NV12,     P010,       YUY2,          UYVY,     YV12,
                                          XRGB8888, ARGB8888,   ARGB8888_SRGB, ABGR8888, ABGR8888_SRGB,
                                          AYUV8888, RGB2101010, R16G16B16A16F};
    return std::ranges::find(kFormats, format) != std::end(kFormats);
}

}  // namespace

std::array<float, 2> ChromaSubsampling(const VideoSurface& picture) {
    using enum SurfaceFormat;
    const SurfaceFormat format = picture.GetFormat();
    const bool isPacked = IsPacked(format), hasPlanes = IsTwoPlane420(format) || format == YV12;
    return {isPacked || hasPlanes ? 2.0f : 1.0f, hasPlanes ? 2.0f : 1.0f};
}

SurfaceRect AlignToChroma(const VideoSurface& picture, const SurfaceRect& part) {
    const auto [across, down] = ChromaSubsampling(picture);
    return {std::floor(part.left / across) * across, std::floor(part.top / down) * down,
            std::fmin(std::ceil(part.right / across) * across, static_cast<float>(picture.GetWidth())),
            std::fmin(std::ceil(part.bottom / down) * down, static_cast<float>(picture.GetHeight()))};
}

/// Returns where the first chroma sample lies, from the upper left corner of `part`, in pixels.
std::array<float, 2> FirstChromaOffset(const VideoSurface& picture, const SurfaceRect& part) {
    const auto [across, down] = ChromaSubsampling(picture);
    const SurfaceRect aligned = AlignToChroma(picture, part);
    const ChromaSiting siting = picture.GetChromaSiting();  // from the middle of a sample's pixels
    return {aligned.left - part.left + across / 2 + siting.right,
            aligned.top - part.top + down / 2 + siting.below};
}

/// Compares the part with the whole pixels and chroma samples around it, which filters read.
bool ReadsOutside(const VideoSurface& picture, const SurfaceRect& part, bool isScaled, bool isByKernels) {
    const SurfaceRect aligned = AlignToChroma(picture, part), pixels = Around(part), all = WholeRect(picture);
    if (isByKernels && aligned.right < all.right) return true;  // they don't know where the part ends
    if (!isScaled) return aligned.left > 0 || aligned.top > 0;
    const bool hasPixelsBefore = pixels.left > 0 || pixels.top > 0;
    // To the right and below, programs know where the part ends, so only its last chroma samples can contain
    // colours from outside.
    const bool sharesLastChroma = aligned.right > pixels.right || aligned.bottom > pixels.bottom;
    // Packed pictures may become 4:2:0 before they are scaled: then two lines share their chroma, too.
    const bool sharesLastLine =
        IsPacked(picture.GetFormat()) && std::fmod(pixels.bottom, 2.0f) != 0 && pixels.bottom < all.bottom;
    return hasPixelsBefore || sharesLastChroma || sharesLastLine;
}

namespace {

/// `CanBleed` for blits that don't scale: only chroma can bleed in, and only where it is resampled.
bool CanChromaBleed(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& picture,
                    const SurfaceRect& part) {
    const SurfaceFormat sourceFormat = picture.GetFormat(), targetFormat = target.GetFormat();
    const SurfaceRect aligned = AlignToChroma(picture, part);
    if (IsPacked(sourceFormat) && IsPacked(targetFormat))
        return aligned.left > 0 && !(sourceFormat == targetFormat && HasWholeWords(target, to, part));
    const auto subsampling = ChromaSubsampling(picture);
    const auto sourceOffset = FirstChromaOffset(picture, part), targetOffset = FirstChromaOffset(target, to);
    if (subsampling[0] > 1)
        return ReadsOutside(picture, part, /*isScaled=*/false) &&
               (subsampling != ChromaSubsampling(target) || sourceOffset != targetOffset);
    // From RGB: the target's first chroma sample may lie left of or above the part's first pixel.
    return (aligned.left > 0 && targetOffset[0] < sourceOffset[0]) ||
           (aligned.top > 0 && targetOffset[1] < sourceOffset[1]);
}

}  // namespace

bool CanBleed(const VideoSurface& target, const SurfaceRect& to, const VideoSurface& picture,
              const SurfaceRect& part, uint32_t rotation) {
    const bool isRgb = IsRgb(picture.GetFormat());
    // Before RGB is packed, the whole picture becomes 4:2:0, which mixes in chroma from outside the part.
    if (isRgb && IsPacked(target.GetFormat())) return Around(part) != WholeRect(picture);
    const SurfaceRect rotated{part.top, part.left, part.bottom, part.right};
    if (to.HasSizeOf(rotation % 180 != 0 ? rotated : part)) return CanChromaBleed(target, to, picture, part);
    const bool composesByKernel = isRgb && IsTwoPlane420(target.GetFormat()) && UsesKernels(picture.Device());
    return ReadsOutside(picture, part, /*isScaled=*/true, composesByKernel);
}

bool HasWholeWords(const VideoSurface& target, const SurfaceRect& to, const SurfaceRect& from) {
    const SurfaceRect alignedFrom = AlignToChroma(target, from);
    return AlignToChroma(target, to) == to && alignedFrom.left == from.left && alignedFrom.top == from.top;
}

/// Stretches the outermost columns of the part to the left and right, then whole rows upwards and downwards.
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

/// Copies `from` of all planes to `copy`, which begins there. Luma around `part` repeats the part's edge.
Status CopyPart(VideoSurface& copy, VideoSurface& whole, const SurfaceRect& from, const SurfaceRect& part) {
    const auto moved = [&](const SurfaceRect& rect) { return Moved(rect, -from.left, -from.top); };
    const SurfaceRect own = Clipped(Around(part), from);
    for (size_t i = 0; const HwSurface* const plane = FindPlane(whole, i); ++i) {
        const HwSurface& target = *FindPlane(copy, i);
        const bool isLuma = i == 0 && FindPlane(whole, 1);
        const SurfaceRect& copied = isLuma ? own : from;
        Status status = ScalePlane(target, *plane, target.ScaleRectToSurface(moved(copied)),
                                   plane->ScaleRectToSurface(copied));
        if (status == Status::Ok && isLuma) status = ExtendPart(target, moved(own));
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// If `part` begins or ends within a pair of packed pixels, replaces the luma of the pair's other pixel,
/// which lies outside, in the copy of `from`.
Status RepeatOuterLuma(VideoSurface& copy, VideoSurface& whole, const SurfaceRect& from,
                       const SurfaceRect& part) {
    const auto& [left, top, right, bottom] = from;
    const auto repeat = [&](float pair, PairedPixel luma) {
        return RepeatLuma(*copy.MainPlane(), *whole.MainPlane(),
                          {pair - left, 0, pair - left + 2, bottom - top}, {pair, top, pair + 2, bottom},
                          luma);
    };
    Status status = Status::Ok;
    if (std::floor(part.left) != left) status = repeat(left, PairedPixel::Second);
    if (status == Status::Ok && std::ceil(part.right) < right) status = repeat(right - 2, PairedPixel::First);
    return status;
}

/// Replaces the picture by a copy of the part, with all pixels that share a chroma sample with it. These are
/// there for their chroma only: they get the luma of the part's nearest pixel.
Status CropToCopy(VideoSurface*& picture, SurfaceRect& part, OwnedSurface& kept, bool isProtected) {
    VideoSurface& whole = *picture;
    const SurfaceRect from = AlignToChroma(whole, part);
    const auto [left, top, right, bottom] = from;
    const SurfaceRect all{0, 0, right - left, bottom - top};
    if (!HasUsualLayout(whole.GetFormat()) || !FindPlane(whole, 0) ||
        !(left >= 0 && top >= 0 && all.right >= 1 && all.bottom >= 1))
        return Status::Ok;
    Status status = EnsureScratch(kept, whole, static_cast<uint32_t>(all.right),
                                  static_cast<uint32_t>(all.bottom), whole.GetFormat(), isProtected);
    if (status != Status::Ok) return status;
    kept->TakeRangeAndOrder(whole);  // its samples have the same range and order
    status = CopyPart(*kept, whole, from, part);
    if (status == Status::Ok && IsPacked(whole.GetFormat()))
        status = RepeatOuterLuma(*kept, whole, from, part);
    if (status != Status::Ok) return status;
    picture = kept.get();
    part = Moved(part, -left, -top);
    return Status::Ok;
}

}  // namespace mmd
