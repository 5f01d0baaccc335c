#include "videoproc/scaling/halved_pictures.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "module/device_base.h"
#include "videoproc/compose/layer.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_use.h"
#include "videoproc/scaling/filter_weights.h"
#include "videoproc/scaling/picture_part.h"
#include "videoproc/scaling/plane_blit.h"
#include "videoproc/scaling/rect_bands.h"

namespace mmd {
namespace {

/// How pictures of a kind get smaller, old size by new size.
struct Steps {
    float most;   ///< that is left to the caller
    float first;  ///< at most, where a first step makes room for exact halves; 0 if all steps are halves

    bool AreNeeded(const SurfaceRect& part, const std::array<float, 2>& wanted) const {
        return part.right - part.left > most * wanted[0] || part.bottom - part.top > most * wanted[1];
    }
    /// One side of the next picture, in whole pixels, and in pairs where these share their chroma.
    float Next(float size, float wanted, float sharing) const {
        constexpr float kRounding = 1.0f / 64;
        float next = size;
        if (size > most * wanted) {
            next = size / 2;
            if (first != 0) {
                const float halves = std::ceil(std::log2(size / (first * wanted)) - kRounding);
                const float fitting = std::exp2(halves) * wanted;
                if (std::fabs(fitting - size) >= 1) next = fitting;
            }
        }
        return std::max(std::ceil(next / sharing - kRounding) * sharing, sharing);
    }
};
/// Eight taps do any step well. Four leave some of what is too fine unless the last steps are exact, and two
/// nearly all of it.
constexpr Steps kEightTaps{2.2f, 0}, kFourTaps{2.02f, 2}, kTwoTaps{2.02f, 1.3f};

const Steps& StepsFor(const VideoSurface& picture, bool isText) {
    const SurfaceFormat format = picture.GetFormat();
    if (IsPacked(format) || IsTwoPlane420(format)) return kEightTaps;
    return isText || UsesKernels(picture.Device()) ? kTwoTaps : kFourTaps;
}

/// Before it is turned.
std::array<float, 2> SizeOf(const SurfaceRect& rect, uint32_t rotation) {
    const float width = rect.right - rect.left, height = rect.bottom - rect.top;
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
    return !IsEmpty(part) && !IsEmpty(to) &&
           StepsFor(picture, use.isText).AreNeeded(part, SizeOf(to, use.rotation)) && CanHalve(picture, part);
}

Status HalvedPictures::Shrink(VideoSurface*& picture, SurfaceRect& part, const SurfaceRect& to,
                              const Use& use) {
    if (!IsNeeded(*picture, part, to, use)) return Status::Ok;
    const std::array<float, 2> wanted = SizeOf(to, use.rotation);
    const Steps& steps = StepsFor(*picture, use.isText);
    const bool isPacked = IsPacked(picture->GetFormat());
    Kind& kind = KindOf(isPacked ? SurfaceFormat::NV12 : picture->GetFormat(), use.isProtected);
    Status status = Status::Ok;
    if (isPacked)
        status = Unpack(picture, part, kind);
    else if (BeginsInside(*picture, part))
        status = CutOut(picture, part, kind.whole, use.isProtected);
    const auto [across, down] = SharingPixels(*picture);
    for (size_t i = 0; status == Status::Ok && steps.AreNeeded(part, wanted); ++i) {
        if (i == kind.halves.size()) kind.halves.push_back(std::make_unique<Half>(device_));
        Half& half = *kind.halves[i];
        const SurfaceRect all{0, 0, steps.Next(part.right - part.left, wanted[0], across),
                              steps.Next(part.bottom - part.top, wanted[1], down)};
        status = KeepRoom(device_, half.picture, static_cast<uint32_t>(all.right),
                          static_cast<uint32_t>(all.bottom), kind.format, use.isProtected);
        if (status != Status::Ok) break;
        status = Halve(half, *picture, all, part, use.isText);
        picture = half.picture.get();
        part = all;
    }
    return status;
}

HalvedPictures::Kind& HalvedPictures::KindOf(SurfaceFormat format, bool isProtected) {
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
    const SurfaceRect shown = ToSurfaceRect(Intersect(OnPairs(pixels), WholeOf(*picture)));
    const SurfaceRect all{0, 0, shown.right - shown.left, shown.bottom - shown.top};
    Status status = KeepRoom(device_, kind.whole, static_cast<uint32_t>(all.right),
                             static_cast<uint32_t>(all.bottom), kind.format, kind.isProtected);
    if (status != Status::Ok) return status;
    VideoSurface& planes = *kind.whole;
    planes.SetChromaSiting(picture->GetChromaSiting());
    status = ConvertPackedToNv12(*FindPlane(planes, 0), *FindPlane(planes, 1), *FindPlane(*picture, 0), all,
                                 shown);
    picture = &planes;
    part = {part.left - shown.left, part.top - shown.top, part.right - shown.left, part.bottom - shown.top};
    return status;
}

Status HalvedPictures::Halve(Half& half, VideoSurface& picture, const SurfaceRect& to,
                             const SurfaceRect& from, bool isText) {
    VideoSurface& target = *half.picture;
    if (isText) return ScaleText(*target.MainPlane(), *picture.MainPlane(), to, from);
    if (IsTwoPlane420(picture.GetFormat())) {
        target.SetChromaSiting(ChromaSiting::Middle);
        // Eight taps are there as kernels or as other programs.
        Status status = UsesKernels(device_) ? Status::Ok : Status::NotSupported;
        for (size_t plane = 0; plane < 2 && status == Status::Ok; ++plane)
            status = half.scaler.ScaleByKernel(target, picture, to, from, plane);
        if (status != Status::Ok) status = half.scaler.Scale(target, picture, to, from, ScalerFilter::Taps88);
        if (status == Status::Ok) return status;
    }
    if (!weights_) {
        const Status status = WriteHalvingWeights(device_, weights_);
        if (status != Status::Ok) return status;
    }
    return ScalePlanes(*target.GetPlane(PlaneRole::Frame), *picture.GetPlane(PlaneRole::Frame), to, from,
                       {.isSmooth = true, .weights = weights_.get()});
}

}  // namespace mmd
