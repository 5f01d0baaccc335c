#include "videoproc/scaling/picture_reader.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "gpu/surface_layout_policy.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/kept_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compositor/layer.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/halving_steps.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

namespace {

/// Eight taps do any step well, also the last one. Two miss some pixels unless they halve, so they get exact
/// halves last. Packed pictures lose half of their lines of chroma on the way, which is seen far less than
/// luma that two taps have blurred.
constexpr float kMostForEightTaps = 2.2f;
constexpr HalvingSteps kEightTaps{kMostForEightTaps, kMostForEightTaps},
    kToTheEnd{1.05f, 1, 1, kMostForEightTaps}, kBeforeLight{2.02f, 1, 2}, kColors{2.02f, 2.02f},
    kFourTaps{1.3f, 1, 2, 2.7f};

const HalvingSteps& StepsFor(const VideoSurface& picture, const PictureReader::Use& use) {
    const SurfaceFormat format = picture.GetFormat();
    if (!IsPacked(format) && !IsTwoPlane420(format)) {
        const bool isPlain = IsPlainRgb(format) && use.isLast && use.hasPixels && !use.isOneSurface;
        return isPlain && picture.Device().Get<ShaderLibrary>().HasProgram(passes::kScaleRgb.shader)
                   ? kFourTaps
                   : kOnePlace;
    }
    if (use.hasPixels && use.isOneSurface) return use.isLast ? kOnePlace : kBeforeLight;
    return use.isLast ? kToTheEnd : kEightTaps;
}

bool IsLarger(const SurfaceRect& part, float ratio, const std::array<float, 2>& wanted) {
    return part.right - part.left > ratio * wanted[0] || part.bottom - part.top > ratio * wanted[1];
}

/// Before it is turned, in whole pixels.
std::array<float, 2> SizeOf(const SurfaceRect& rect, uint32_t rotation) {
    const float width = std::ceil(rect.right - rect.left), height = std::ceil(rect.bottom - rect.top);
    return rotation % 180 == 0 ? std::array{width, height} : std::array{height, width};
}

/// Sides that keep their length keep their pixels, also where the part begins or ends between two.
void KeepPixels(const SurfaceRect& shown, const std::array<bool, 2>& areKept, SurfaceRect& from,
                SurfaceRect& all, SurfaceRect& next) {
    const auto keep = [&](size_t side, auto first, auto end) {
        if (!areKept[side]) return;
        from.*first = std::floor(shown.*first + kRoundingOfEdges);
        from.*end = std::ceil(shown.*end - kRoundingOfEdges);
        all.*end = from.*end - from.*first;
        next.*first = shown.*first - from.*first;
        next.*end = shown.*end - from.*first;
    };
    keep(0, &SurfaceRect::left, &SurfaceRect::right);
    keep(1, &SurfaceRect::top, &SurfaceRect::bottom);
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

bool PictureReader::Shrinks(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to,
                            const Use& use) {
    if (IsEmpty(part) || IsEmpty(to)) return false;
    const HalvingSteps& steps = StepsFor(picture, use);
    const auto [width, height] = SizeOf(to, use.rotation);
    return !(steps.SeeAll(part.right - part.left, width) && steps.SeeAll(part.bottom - part.top, height)) &&
           CanHalve(picture, part);
}

ReadPicture PictureReader::Read(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to,
                                const Use& use) {
    // In what was cut out already, only the film itself goes on.
    Kind& kept = KindOf(picture.GetFormat(), use.isProtected);
    if (use.seesOthers && &picture != kept.whole.get()) {
        ReadPicture alone{&picture, part};
        Use others = use;
        others.seesOthers = false;
        if (CutOut(alone.surface, alone.part, kept.whole, use.isProtected) == Status::Ok)
            return Read(*alone.surface, alone.part, to, others);
    }
    const ReadPicture given{&picture, part};
    if (!Shrinks(picture, part, to, use)) return given;
    Size wanted = SizeOf(to, use.rotation);
    const HalvingSteps& steps = StepsFor(picture, use);
    const SurfaceFormat format = picture.GetFormat();
    constexpr auto kLargest = static_cast<float>(SurfaceLayoutPolicy::kLargestSide);
    const Size had{part.right - part.left, part.bottom - part.top};
    for (size_t i = 0; i < wanted.size(); ++i) {
        // Twice the size also has chroma for each pixel, and callers that make planes enlarge less well.
        const bool growsFirst = IsYuv(format) || (!use.hasPixels && had[i] <= wanted[i] - 1);
        const float last = growsFirst ? steps.times * wanted[i] : steps.Last(had[i], wanted[i]);
        wanted[i] = std::min(last, std::max(wanted[i], kLargest));
    }
    const bool isApart = use.hasPixels && steps.until == 1 && steps.times == 1;
    // Half of all means of two samples lie between the steps of eight bits. Rounded up there, they would tint
    // the whole film. Programs that change light take more bits for brighter films.
    const bool isFilm = IsPacked(format) || format == SurfaceFormat::NV12;
    const bool isDeep = isApart ? IsPacked(format) : use.hasPixels && use.isLast;
    const bool losesAlpha = format == SurfaceFormat::ARGB8888 && !use.keepsAlpha;
    Kind& kind = KindOf(losesAlpha ? SurfaceFormat::XRGB8888
                        : !isFilm  ? format
                        : isDeep   ? SurfaceFormat::P010
                                   : SurfaceFormat::NV12,
                        use.isProtected);
    Part made{&picture, part};
    Status status = MakeReadable(made.picture, made.shown, kind);
    const Size sharing = isApart ? Size{1, 1} : SharingPixels(*made.picture);
    for (size_t i = 0; i < wanted.size(); ++i) wanted[i] = std::max(wanted[i], sharing[i]);
    ReadPicture read = given;
    if (status == Status::Ok && isApart) {
        status = ReadApart(read, made, wanted, steps, kind);
        return status == Status::Ok ? read : given;
    }
    if (status == Status::Ok) status = Shrink(made, wanted, steps, Planes::All, kind, use.siting);
    if (status == Status::Ok && steps.times == 2)
        status = Lengthen(made, wanted, Planes::All, kind, use.siting);
    return status == Status::Ok ? ReadPicture{made.picture, made.shown} : given;
}

Status PictureReader::Shrink(Part& part, const Size& wanted, const HalvingSteps& steps, Planes planes,
                             Kind& kind, ChromaSiting siting) {
    auto& [made, shown] = part;
    const Size sharing = SharingPixels(*made);
    Status status = Status::Ok;
    for (size_t i = 0; status == Status::Ok && IsLarger(shown, steps.until, wanted); ++i) {
        const float width = shown.right - shown.left, height = shown.bottom - shown.top;
        SurfaceRect from = shown, all{0, 0, steps.Next(width, wanted[0], sharing[0]),
                                      steps.Next(height, wanted[1], sharing[1])};
        SurfaceRect next = all;
        KeepPixels(shown, {width <= steps.until * wanted[0], height <= steps.until * wanted[1]}, from, all,
                   next);
        status = Keep(kind, i, all);
        if (status != Status::Ok) break;
        Half& half = *kind.halves[i];
        half.picture->CountLike(*made);
        half.picture->SetChromaSiting(IsLarger(all, 1, wanted) ? ChromaSiting::Middle : siting);
        status = Halve(half, *made, all, from, planes, i == 0 ? ScalerStep::First : ScalerStep::Later);
        made = half.picture.get();
        shown = next;
    }
    return status;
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

Status PictureReader::MakeReadable(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const {
    if (IsPacked(picture->GetFormat())) return Unpack(picture, part, kind);
    return BeginsInside(*picture, part) && picture != kind.whole.get()
               ? CutOut(picture, part, kind.whole, kind.isProtected)
               : Status::Ok;
}

/// With all pixels that share their chroma.
Status PictureReader::Unpack(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const {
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
    planes.CountLike(*picture);
    status = ConvertPackedToNv12(*FindPlane(planes, 0), *FindPlane(planes, 1), *FindPlane(*picture, 0), all,
                                 shown);
    picture = &planes;
    part = {part.left - shown.left, part.top - shown.top, part.right - shown.left, part.bottom - shown.top};
    return status;
}

Status PictureReader::Keep(Kind& kind, size_t index, const SurfaceRect& all) {
    if (index == kind.halves.size()) kind.halves.push_back(std::make_unique<Half>(device_));
    return KeepRoom(device_, kind.halves[index]->picture, static_cast<uint32_t>(all.right),
                    static_cast<uint32_t>(all.bottom), kind.format, kind.isProtected);
}

Status PictureReader::Halve(Half& half, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from,
                            Planes planes, ScalerStep step) {
    VideoSurface& target = *half.picture;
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

Status PictureReader::ReadApart(ReadPicture& read, const Part& part, const Size& wanted,
                                const HalvingSteps& steps, Kind& kind) {
    const SurfaceRect all{0, 0, wanted[0], wanted[1]}, twice{0, 0, 2 * wanted[0], 2 * wanted[1]};
    Part luma = part, chroma = part;
    Status status = Shrink(luma, wanted, steps, Planes::Luma, kind);
    if (status == Status::Ok) status = Lengthen(luma, wanted, Planes::Luma, kind);
    if (status == Status::Ok)
        status = Shrink(chroma, {twice.right, twice.bottom}, kColors, Planes::Chroma, kind);
    const auto halfOf = [](const SurfaceRect& rect) {
        return TextureSize{static_cast<uint32_t>(rect.right / 2), static_cast<uint32_t>(rect.bottom / 2)};
    };
    const ChromaSiting siting = chroma.picture->GetChromaSiting();
    read = {luma.picture, all, {FindPlane(*chroma.picture, 1), halfOf(chroma.shown), siting}};
    if (status != Status::Ok || chroma.shown == twice) return status;  // each pixel has its own
    const TextureSize size = halfOf(twice);
    status = KeepChroma(device_, kind.colors, size.width, size.height, kind.format == SurfaceFormat::P010,
                        kind.isProtected);
    if (status != Status::Ok) return status;
    if (!kind.last) kind.last = std::make_unique<Half>(device_);
    read.colors = {kind.colors->MainPlane(), size};
    return kind.last->scaler.ByTaps().ScaleChroma(*read.colors.plane, *chroma.picture, twice, chroma.shown,
                                                  siting);
}

Status PictureReader::Lengthen(Part& part, const Size& wanted, Planes planes, Kind& kind,
                               ChromaSiting siting) {
    auto& [made, shown] = part;
    SurfaceRect from = shown, all{0, 0, wanted[0], wanted[1]}, next = all;
    // Films come in whole pairs.
    if (!IsYuv(made->GetFormat()))
        KeepPixels(shown,
                   {wanted[0] - (shown.right - shown.left) < 1, wanted[1] - (shown.bottom - shown.top) < 1},
                   from, all, next);
    if (all.LiesAt(from) && all.HasSizeOf(WholeRect(*made))) return Status::Ok;
    if (!kind.longer) kind.longer = std::make_unique<Half>(device_);
    Half& longer = *kind.longer;
    Status status = KeepRoom(device_, longer.picture, static_cast<uint32_t>(all.right),
                             static_cast<uint32_t>(all.bottom), kind.format, kind.isProtected);
    if (status != Status::Ok) return status;
    longer.picture->CountLike(*made);
    longer.picture->SetChromaSiting(siting);
    status = Halve(longer, *made, all, from, planes, ScalerStep::None);
    part = {longer.picture.get(), next};
    return status;
}

}  // namespace mmd
