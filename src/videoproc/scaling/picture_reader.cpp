#include "videoproc/scaling/picture_reader.h"

#include <algorithm>
#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/downscale_plan.h"

namespace mmd {

namespace {

bool IsSubsampled(SurfaceFormat format) { return IsPacked(format) || IsTwoPlane420(format); }

DownscaleRule RuleFor(const VideoSurface& picture, const PictureReader::Use& use) {
    using namespace downscale_rules;
    const SurfaceFormat format = picture.GetFormat();
    if (use.hasPixels && use.isOneSurface && IsSubsampled(format))
        return use.isLast ? kFewSteps : kBeforeLight;
    if (IsSubsampled(format)) return use.isLast ? kToTheEnd : kEightTaps;
    const bool isPlain = IsPlainRgb(format) && use.isLast && use.hasPixels && !use.isOneSurface;
    const bool hasWeights = picture.Device().Get<ShaderLibrary>().HasProgram(passes::kScaleRgb.shader);
    return isPlain && hasWeights ? kFourTaps : UsesKernels(picture.Device()) ? kOnePlace : kFewSteps;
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
    return IsWindowRgb(format) || format == R16G16B16A16F || format == AYUV8888 || format == NV12 ||
           format == P010 || format == YUY2 || (format == UYVY && !UsesKernels(picture.Device()));
}

}  // namespace

ReadPicture PictureReader::Read(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to,
                                const Use& use) {
    ReadPicture given{&picture, part};
    OwnedSurface& alone = KindOf(picture.GetFormat(), use.isProtected).whole;
    const bool isBleedFree =
        !use.canBleed || CropToCopy(given.surface, given.part, alone, use.isProtected) == Status::Ok;
    if (!isBleedFree || IsEmpty(part) || IsEmpty(to) || !CanHalve(*given.surface, given.part)) return given;
    const SurfaceFormat format = picture.GetFormat();
    DownscaleRule rule = RuleFor(picture, use);
    // Twice the size also has chroma for each pixel, and callers that make planes enlarge less well.
    rule.least = IsYuv(format) != use.hasPixels ? 0.0f : use.hasPixels ? DownscaleRule::kAlways : 1.0f;
    const auto [width, height] = SizeOf(to, use.rotation);
    const PictureSize wanted{std::ceil(width), std::ceil(height)};
    const auto sizes = PlanDownscale(SizeOf(part), wanted, rule, IsSubsampled(format) ? 2 : 1);
    if (sizes.empty()) return given;
    // Luma and chroma then go different ways.
    const bool isApart = use.hasPixels && rule.until == 1 && rule.times == 1;
    // Half of all means of two samples lie between the steps of eight bits. Rounded up there, they would tint
    // the whole film. Programs that change light take more bits for brighter films.
    const bool isDeep =
        format == SurfaceFormat::P010 || (isApart ? IsPacked(format) : use.hasPixels && use.isLast);
    Kind& kind = KindOf(!IsSubsampled(format) ? format
                        : isDeep              ? SurfaceFormat::P010
                                              : SurfaceFormat::NV12,
                        use.isProtected);
    ReadPicture read = given;
    Status status = IsPacked(format) ? Unpack(read.surface, read.part, kind) : Status::Ok;
    if (status == Status::Ok && isApart)
        status = ReadApart(read, sizes, wanted, kind);
    else if (status == Status::Ok)
        status = Shrink(read, sizes, use.keepsAlpha ? Planes::All : Planes::Colors, kind,
                        rule.until == 1 ? use.siting : ChromaSiting::Middle);
    read.isSmaller = true;
    return status == Status::Ok ? read : given;
}

Status PictureReader::Shrink(ReadPicture& read, const DownscalePlan& sizes, Planes planes, Kind& kind,
                             ChromaSiting siting) {
    for (size_t i = 0; i < sizes.size(); ++i) {
        const SurfaceRect& shown = read.part;
        SurfaceRect from = shown, all{0, 0, sizes[i][0], sizes[i][1]}, next = all;
        // Sides that keep their length keep their pixels, also where the part begins or ends between two.
        const auto keep = [&](size_t side, auto first, auto end) {
            if (sizes[i][side] != shown.*end - shown.*first) return;
            from.*first = std::floor(shown.*first + kRoundingOfEdges);
            from.*end = std::ceil(shown.*end - kRoundingOfEdges);
            all.*end = from.*end - from.*first;
            next.*first = shown.*first - from.*first;
            next.*end = shown.*end - from.*first;
        };
        keep(0, &SurfaceRect::left, &SurfaceRect::right);
        keep(1, &SurfaceRect::top, &SurfaceRect::bottom);
        if (i == kind.halves.size()) kind.halves.push_back(std::make_unique<Half>(device_));
        Half& half = *kind.halves[i];
        Status status = EnsureScratch(device_, half.picture, static_cast<uint32_t>(all.right),
                                      static_cast<uint32_t>(all.bottom), kind.format, kind.isProtected);
        if (status != Status::Ok) return status;
        half.picture->CountLike(*read.surface);
        half.picture->SetChromaSiting(i + 1 == sizes.size() ? siting : ChromaSiting::Middle);
        status =
            Halve(half, *read.surface, all, from, planes, i == 0 ? ScalerStep::First : ScalerStep::Later);
        if (status != Status::Ok) return status;
        read = {half.picture.get(), next};
    }
    return Status::Ok;
}

PictureReader::Kind& PictureReader::KindOf(SurfaceFormat format, bool isProtected) {
    const auto found = std::ranges::find_if(
        kinds_, [&](const auto& kind) { return kind->format == format && kind->isProtected == isProtected; });
    if (found != kinds_.end()) return **found;
    kinds_.push_back(std::make_unique<Kind>());
    kinds_.back()->format = format;
    kinds_.back()->isProtected = isProtected;
    return *kinds_.back();
}

/// With all pixels that share their chroma.
Status PictureReader::Unpack(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const {
    const SurfaceRect shown = AlignToChroma(*picture, part);
    const SurfaceRect all{0, 0, shown.right - shown.left, shown.bottom - shown.top};
    Status status = EnsureScratch(device_, kind.whole, static_cast<uint32_t>(all.right),
                                  static_cast<uint32_t>(all.bottom), kind.format, kind.isProtected);
    if (status != Status::Ok) return status;
    VideoSurface& planes = *kind.whole;
    planes.SetChromaSiting(picture->GetChromaSiting());
    planes.CountLike(*picture);
    status = ConvertPackedToNv12(*FindPlane(planes, 0), *FindPlane(planes, 1), *FindPlane(*picture, 0), all,
                                 shown);
    picture = &planes;
    part = Moved(part, -shown.left, -shown.top);
    return status;
}

Status PictureReader::Halve(Half& half, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from,
                            Planes planes, ScalerStep step) {
    VideoSurface& target = *half.picture;
    if (planes == Planes::Colors && UsesKernels(device_) && IsWindowRgb(target.GetFormat()))
        return ShrinkPixels(*target.MainPlane(), *picture.MainPlane(), to, from);
    PolyphaseScaler& taps = half.scaler.ByTaps();
    if (planes == Planes::Chroma)
        return taps.ScaleChroma(*FindPlane(target, 1), picture, to, from, picture.GetChromaSiting());
    // Other programs with as many taps do both planes at once.
    const bool isLuma = planes == Planes::Luma;
    if ((isLuma || (UsesKernels(device_) && IsTwoPlane420(target.GetFormat()))) &&
        taps.ScaleByKernel(target, picture, to, from, 0, step) == Status::Ok &&
        (isLuma || taps.ScaleByKernel(target, picture, to, from, 1) == Status::Ok))
        return Status::Ok;
    return half.scaler.Scale(target, picture, to, from, ScalerFilter::Taps88,
                             IsTwoPlane420(target.GetFormat()) ? step : ScalerStep::Soft);
}

Status PictureReader::ReadApart(ReadPicture& read, const DownscalePlan& sizes, const PictureSize& wanted,
                                Kind& kind) {
    const SurfaceRect twice{0, 0, 2 * wanted[0], 2 * wanted[1]};
    const DownscalePlan ofChroma =
        PlanDownscale(SizeOf(read.part), SizeOf(twice), downscale_rules::kColors, 2);
    ReadPicture chroma = read;
    Status status = Shrink(read, sizes, Planes::Luma, kind);
    if (status == Status::Ok) status = Shrink(chroma, ofChroma, Planes::Chroma, kind);
    const auto halfOf = [](const SurfaceRect& rect) {
        return TextureSize{static_cast<uint32_t>(rect.right / 2), static_cast<uint32_t>(rect.bottom / 2)};
    };
    const ChromaSiting siting = chroma.surface->GetChromaSiting();
    read.chromaOverride = {FindPlane(*chroma.surface, 1), halfOf(chroma.part), siting};
    if (status != Status::Ok || chroma.part == twice) return status;  // each pixel has its own
    const TextureSize size = halfOf(twice);
    status = EnsureChroma(device_, kind.chroma, size.width, size.height, kind.format == SurfaceFormat::P010,
                          kind.isProtected);
    if (status != Status::Ok) return status;
    if (!kind.last) kind.last = std::make_unique<Half>(device_);
    read.chromaOverride = {kind.chroma->MainPlane(), size};
    return kind.last->scaler.ByTaps().ScaleChroma(*read.chromaOverride.plane, *chroma.surface, twice,
                                                  chroma.part, siting);
}

}  // namespace mmd
