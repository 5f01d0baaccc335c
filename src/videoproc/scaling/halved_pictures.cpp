/*
 * Brings a picture that is much larger than its place down in steps, so that the filter behind it
 * has a ratio of little more than two left at most. Shrink asks IsNeeded, takes the Steps for
 * format and device, unpacks or cuts out the part where it has to, and then runs Next and Halve in
 * a loop. The result of one step is the source of the following one, and picture and part move on
 * together. Surfaces are kept by format and protection in kinds_, so a picture that was handed out
 * is overwritten by a later call for the same kind.
 */
#include "videoproc/scaling/halved_pictures.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "module/device_base.h"
#include "videoproc/compose/layer.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/launchers/kernel_use.h"
#include "videoproc/scaling/filter_weights.h"
#include "videoproc/scaling/picture_part.h"
#include "videoproc/scaling/plane_blit.h"
#include "videoproc/scaling/rect_bands.h"

namespace mmd {
namespace {

/// How pictures of a kind get smaller, old size by new size.
struct Steps {
    // Shrink doesn't start while both sides are within `most`, but once it has started it goes on
    // until both are within `until`. With 2.02 and 1.01 a picture of twice the wanted size is left
    // alone, while one of three times that size is brought down to the wanted size itself.
    float most;   ///< that is left to the caller
    float until;  ///< the same once there are any steps
    float first;  ///< at most, where a first step makes room for exact halves; 0 if all steps are halves

    /// One side of the next picture, in whole pixels, and in pairs where these share their chroma.
    float Next(float size, float wanted, float sharing) const {
        // Slack for inexact floats: without it 50.001 would be rounded up to 51, and a logarithm
        // just above 1 would cost one more halving.
        constexpr float kRounding = 1.0f / 64;
        float next = size;
        // A side that is small enough keeps its size while the other one goes on.
        if (size > until * wanted) {
            next = size / 2;
            if (first != 0) {
                // Counts the halvings that remain behind this step, so that the step itself
                // shortens by `first` at most. With 1.3, 1000 pixels for 300 give log2(1000 / 390)
                // = 1.36, so 2 halvings and a fitting size of 1200. The side grows once, then 1200
                // becomes 600, and the exact half is left to the caller.
                const float halves = std::ceil(std::log2(size / (first * wanted)) - kRounding);
                const float fitting = std::exp2(halves) * wanted;
                // A side within a pixel of the fitting size is halved, or it would stay there and
                // the loop in Shrink wouldn't end. Without halvings left, the fitting size is the
                // wanted one and is taken however near it is: 50.6 for 50 must not become 25.3.
                if (halves <= 0 || std::fabs(fitting - size) >= 1) next = fitting;
            }
        }
        // In pairs, 101 becomes 102. The result is at least one pixel or one pair, however small
        // the wanted size is.
        return std::max(std::ceil(next / sharing - kRounding) * sharing, sharing);
    }
};
/// Eight taps do any step well. Four leave some of what is too fine unless the last steps are exact, and two
/// nearly all of it. Two looks with two taps each are as good as four, but only here.
constexpr Steps kEightTaps{2.2f, 2.2f, 0}, kFourTaps{2.02f, 2.02f, 2}, kTwoTaps{2.02f, 2.02f, 1.3f},
    kTwoLooks{2.02f, 1.01f, 1.5f};

// Gives a reference to one of the constants, because Shrink and Halve recognise kTwoLooks by its
// address. Halve asks again in each step. Packed pictures and the NV12 they are unpacked to both
// get kEightTaps, so the answer stays the same on the way. kTwoLooks needs pictures whose alpha
// doesn't matter, as MixLooks reads them as RGBx.
const Steps& StepsFor(const VideoSurface& picture, const HalvedPictures::Use& use) {
    const SurfaceFormat format = picture.GetFormat();
    if (IsPacked(format) || IsTwoPlane420(format)) return kEightTaps;
    if (!UsesKernels(picture.Device())) return kFourTaps;
    return use.isOpaque || format == SurfaceFormat::XRGB8888 ? kTwoLooks : kTwoTaps;
}

bool IsLarger(const SurfaceRect& part, float ratio, const std::array<float, 2>& wanted) {
    return part.right - part.left > ratio * wanted[0] || part.bottom - part.top > ratio * wanted[1];
}

/// Before it is turned, in whole pixels.
std::array<float, 2> SizeOf(const SurfaceRect& rect, uint32_t rotation) {
    // Halving comes before the turn, so for a place of 540 x 960 and a rotation of 90 the picture
    // is compared with 960 x 540.
    const float width = std::ceil(rect.right - rect.left), height = std::ceil(rect.bottom - rect.top);
    return rotation % 180 == 0 ? std::array{width, height} : std::array{height, width};
}

/// Parts that reach beyond their picture go on with its last pixels, or with none.
bool CanHalve(VideoSurface& picture, const SurfaceRect& part) {
    using enum SurfaceFormat;
    const SurfaceFormat format = picture.GetFormat();
    const auto width = static_cast<float>(picture.GetWidth()),
               height = static_cast<float>(picture.GetHeight());
    if (!FindPlane(picture, 0) || part.left < 0 || part.top < 0 || part.right > width || part.bottom > height)
        return false;
    // Newer GPUs have no program for UYVY.
    return IsWindowRgb(format) || format == AYUV8888 || format == NV12 || format == P010 || format == YUY2 ||
           (format == UYVY && !UsesKernels(picture.Device()));
}

}  // namespace

bool HalvedPictures::IsNeeded(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to,
                              const Use& use) {
    // Empty targets have to be sorted out here: Next gives at least one pixel, so with a wanted
    // side of 0 the loop in Shrink would go on forever.
    return !IsEmpty(part) && !IsEmpty(to) &&
           IsLarger(part, StepsFor(picture, use).most, SizeOf(to, use.rotation)) && CanHalve(picture, part);
}

Status HalvedPictures::Shrink(VideoSurface*& picture, SurfaceRect& part, const SurfaceRect& to,
                              const Use& use) {
    if (!IsNeeded(*picture, part, to, use)) return Status::Ok;
    const std::array<float, 2> wanted = SizeOf(to, use.rotation);
    const Steps& steps = StepsFor(*picture, use);
    const bool isPacked = IsPacked(picture->GetFormat());
    // Packed pictures share the kind of NV12, since they are unpacked to it before the first step.
    Kind& kind = KindOf(isPacked ? SurfaceFormat::NV12 : picture->GetFormat(), use.isProtected);
    Status status = Status::Ok;
    // At most one of the two branches runs, which is why both can use kind.whole.
    if (isPacked)
        status = Unpack(picture, part, kind);
    else if (BeginsInside(*picture, part) || (&steps == &kTwoLooks && EndsInside(*picture, part)))
        status = CutOut(picture, part, kind.whole, use.isProtected);
    // Asked after unpacking, as the pairs are those of the picture that gets halved.
    const auto [across, down] = SharingPixels(*picture);
    // NV12 of 1920 x 1080 for 300 x 200 goes to 960 x 540 and 480 x 270, and stops there because
    // 480 is below 2.2 * 300 and 270 below 2.2 * 200. Step i has its own Half, so it doesn't write
    // to the surface that it reads.
    for (size_t i = 0; status == Status::Ok && IsLarger(part, steps.until, wanted); ++i) {
        if (i == kind.halves.size()) kind.halves.push_back(std::make_unique<Half>(device_));
        Half& half = *kind.halves[i];
        const SurfaceRect all{0, 0, steps.Next(part.right - part.left, wanted[0], across),
                              steps.Next(part.bottom - part.top, wanted[1], down)};
        status = KeepRoom(device_, half.picture, static_cast<uint32_t>(all.right),
                          static_cast<uint32_t>(all.bottom), kind.format, use.isProtected);
        if (status != Status::Ok) break;
        status = Halve(half, *picture, all, part, use);
        picture = half.picture.get();
        part = all;
    }
    return status;
}

HalvedPictures::Kind& HalvedPictures::KindOf(SurfaceFormat format, bool isProtected) {
    // Protected and other pictures of one format get separate kinds. The pointers keep a Kind in
    // its place when the list grows, so references to it stay valid.
    const auto found = std::ranges::find_if(
        kinds_, [&](const auto& kind) { return kind->format == format && kind->isProtected == isProtected; });
    if (found != kinds_.end()) return **found;
    kinds_.push_back(std::make_unique<Kind>());
    kinds_.back()->format = format;
    kinds_.back()->isProtected = isProtected;
    return *kinds_.back();
}

/// With all pixels that share their chroma.
Status HalvedPictures::Unpack(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const {
    const PixelRect pixels{
        static_cast<int32_t>(std::floor(part.left)), static_cast<int32_t>(std::floor(part.top)),
        static_cast<int32_t>(std::ceil(part.right)), static_cast<int32_t>(std::ceil(part.bottom))};
    // A part from 3.5 to 10.2 covers the pixels 3 to 11, and 2 to 12 in pairs. The intersection
    // keeps this inside pictures whose last pair isn't complete.
    const SurfaceRect shown = ToSurfaceRect(Intersect(OnPairs(pixels), WholeOf(*picture)));
    const SurfaceRect all{0, 0, shown.right - shown.left, shown.bottom - shown.top};
    Status status = KeepRoom(device_, kind.whole, static_cast<uint32_t>(all.right),
                             static_cast<uint32_t>(all.bottom), kind.format, kind.isProtected);
    if (status != Status::Ok) return status;
    VideoSurface& planes = *kind.whole;
    // The kept surface may still have the siting of an earlier picture.
    planes.SetChromaSiting(picture->GetChromaSiting());
    status = ConvertPackedToNv12(*FindPlane(planes, 0), *FindPlane(planes, 1), *FindPlane(*picture, 0), all,
                                 shown);
    picture = &planes;
    // Keeps the fractions of the part: 3.5 to 10.2 becomes 1.5 to 8.2 in a copy that begins at 2.
    part = {part.left - shown.left, part.top - shown.top, part.right - shown.left, part.bottom - shown.top};
    return status;
}

Status HalvedPictures::Halve(Half& half, VideoSurface& picture, const SurfaceRect& to,
                             const SurfaceRect& from, const Use& use) {
    VideoSurface& target = *half.picture;
    if (&StepsFor(picture, use) == &kTwoLooks) {
        const Status status = MixLooks(half, picture, to, from);
        // NotSupported leads on to the ways below, other failures go straight back to the caller.
        if (status != Status::NotSupported) return status;
    }
    if (IsTwoPlane420(picture.GetFormat())) {
        // The target is the source of the next step, so from the second step on chroma lies in the
        // middle on both sides.
        target.SetChromaSiting(ChromaSiting::Middle);
        // Eight taps are there as kernels or as other programs.
        Status status = UsesKernels(device_) ? Status::Ok : Status::NotSupported;
        for (size_t plane = 0; plane < 2 && status == Status::Ok; ++plane)
            status = half.scaler.ScaleByKernel(target, picture, to, from, plane);
        // Also tried if the kernel did luma and then failed at chroma. If this fails too,
        // ScalePlanes below is the last way.
        if (status != Status::Ok) status = half.scaler.Scale(target, picture, to, from, ScalerFilter::Taps88);
        if (status == Status::Ok) return status;
    }
    // A side may also stay or grow, as from 1000 to 1200, and then must not get weights that
    // halve. The index is 1 for across alone, 2 for down alone and 3 for both.
    const std::array halves{to.right < from.right - from.left, to.bottom < from.bottom - from.top};
    OwnedSurface& weights = weights_[halves[0] + 2 * size_t{halves[1]}];
    if (!weights) {
        const Status status = WriteHalvingWeights(device_, weights, halves);
        if (status != Status::Ok) return status;
    }
    return ScalePlanes(*target.GetPlane(PlaneRole::Frame), *picture.GetPlane(PlaneRole::Frame), to, from,
                       {.isSmooth = true, .weights = weights.get()});
}

Status HalvedPictures::MixLooks(Half& half, VideoSurface& picture, const SurfaceRect& to,
                                const SurfaceRect& from) const {
    // Works in two passes with half.narrow between them: first the new width with the old number
    // of lines, then the new number of lines.
    const SurfaceRect columns{0, 0, to.right, std::ceil(from.bottom - from.top)};
    const Status status =
        KeepRoom(device_, half.narrow, static_cast<uint32_t>(columns.right),
                 static_cast<uint32_t>(columns.bottom), picture.GetFormat(), half.picture->IsProtected());
    if (status != Status::Ok) return status;
    // Each lies between two texels, nearer to the one that is nearer to the middle.
    constexpr float kBeside = 0.356f, kHalf = 0.5f;
    const auto mix = [&](const HwSurface& target, const HwSurface& source, const SurfaceRect& area,
                         const SurfaceRect& part) {
        const std::array size{static_cast<float>(source.width), static_cast<float>(source.height)};
        const std::array scale{(part.right - part.left) / area.right, (part.bottom - part.top) / area.bottom};
        // With a scale of 2 the looks lie 0.712 texels before and behind the place. A side that
        // doesn't shrink in this pass has both looks at the same place, which is a plain read.
        const auto beside = [&](size_t i) { return scale[i] > 1.01f ? kBeside * scale[i] : 0; };
        const auto start = [&](float sign) {
            // In fractions of the whole source surface, not of the part, as are the steps below.
            return std::array{(part.left + kHalf + sign * beside(0)) / size[0],
                              (part.top + kHalf + sign * beside(1)) / size[1]};
        };
        const std::array step{scale[0] / size[0], scale[1] / size[1]}, before = start(-1), behind = start(1);
        constexpr int32_t kCorner = 0, kSine = 0, kCosine = 1;
        return KernelLaunch(device_, KernelName::ComposeRgb2)
            .Image(source, compute::ChannelOrder::RGBx)
            .Image(source, compute::ChannelOrder::RGBx)
            .Image(target, compute::ChannelOrder::RGBA)
            .Set(1.0f, kHalf, kCorner, kCorner)
            .Set(before[0], before[1], behind[0], behind[1], step[0], step[1], step[0], step[1])
            .Set(kSine, kCosine)
            .Run(static_cast<uint64_t>(area.right), static_cast<uint64_t>(area.bottom));
    };
    const HwSurface& narrow = *half.narrow->MainPlane();
    const Status across = mix(narrow, *picture.MainPlane(), columns, from);
    // The second pass needs the complete result of the first one. NotSupported from either makes
    // Halve take another way.
    return across == Status::Ok ? mix(*half.picture->MainPlane(), narrow, to, columns) : across;
}

}  // namespace mmd
