#include "videoproc/blit/blit_drawing.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "module/device_base.h"
#include "services/bytes.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/compose/compose_step.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/features/enhance/whole_words.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/features/readback.h"
#include "videoproc/launchers/kernel_use.h"
#include "videoproc/scaling/picture_part.h"
#include "videoproc/scaling/rect_bands.h"
#include "videoproc/scaling/substream_blend.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

/// Pixels that a part touches, even if only at an edge.
uint32_t SizeOf(float first, float last) {
    return static_cast<uint32_t>(std::ceil(last) - std::floor(first));
}

}  // namespace

Status BlitDrawing::Draw(ShownPart picture) {
    const std::scoped_lock turn(device_.GraphicsLock());
    ShrinkOverlays();
    Status status = SpreadOverlays();
    if (status == Status::Ok && picture.surface && plan_.first != ColorControls{})
        status = Adjust(picture, plan_.first);
    if (status != Status::Ok) return status;
    if (!plan_.meetsTextsInYuv || !(BlendAtOnce(picture) || BlendInPixels(picture)))
        status = plan_.canvas == Invalid ? Fill(target_, picture) : DrawOverCanvas(picture);
    return status == Status::Ok && plan_.isLimitedLast ? LimitRange() : status;
}

/// What blends texts has plain filters, or none.
void BlitDrawing::ShrinkOverlays() {
    stages_.overlays.assign(params_.overlays.begin(), params_.overlays.end());
    ShrunkTexts& texts = device_.Get<BlitParts>().texts;
    texts.Begin();
    for (BlitSample& overlay : stages_.overlays)
        texts.Add(overlay.surface, overlay.source, overlay.destination);
    texts.Shrink(target_.IsProtected());
}

/// Filters also see colours that nobody else does. Programs that put texts over packed pictures have this
/// done for themselves.
Status BlitDrawing::SpreadOverlays() {
    const SurfaceFormat below = plan_.canvas != Invalid ? plan_.canvas : target_.GetFormat();
    const bool isLeftToProgram = IsPacked(below) && !plan_.meetsTextsInYuv && !UsesKernels(device_);
    stages_.spread.Begin();
    for (BlitSample& overlay : stages_.overlays)
        if (!isLeftToProgram && !IsEmpty(overlay.source) && !overlay.destination.HasSizeOf(overlay.source))
            stages_.spread.Add(overlay.surface, overlay.source);
    return stages_.spread.Spread(target_.IsProtected());
}

/// Grey over all of it brings black to 16 and white to 235.
Status BlitDrawing::LimitRange() {
    constexpr uint32_t kSide = 2, kGrey = 0x24717171;
    OwnedSurface& grey = stages_.grey;
    if (!IsKept(grey, kSide, kSide, ARGB8888, target_.IsProtected())) {
        Status status = KeepSurface(device_, grey, kSide, kSide, ARGB8888, target_.IsProtected());
        if (status == Status::Ok) status = FillSurface(*grey, kGrey);
        if (status != Status::Ok) {
            grey.reset();
            return status;
        }
    }
    return BlendOnPixels(target_, *grey, WholeRect(*grey), params_.target);
}

/// One overlay and nothing special: a single draw does all. It has no filters, so pictures that would get
/// one without the overlay go another way. So do those whose chroma would have to be moved to the middle of
/// its pixels first, and be softer than without the overlay.
bool BlitDrawing::BlendAtOnce(const ShownPart& picture) {
    if (!picture.surface || picture.surface->GetChromaSiting() != ChromaSiting::Middle) return false;
    const bool isFiltered = !params_.Current().destination.HasSizeOf(picture.source) ||
                            (plan_.scaling.isForced && plan_.scaling.filter != ScalerFilter::None);
    if (params_.overlays.size() != 1 || !IsNv12Layout(picture.surface->GetFormat()) ||
        params_.overlays[0].surface->GetFormat() != AYUV8888 || isFiltered)
        return false;
    // Around a picture the program goes on with what lies there in its surface.
    const auto endsWithSurface = [&](const SurfaceRect& to, const SurfaceRect& from) {
        return !(to.top > params_.target.top && from.top > 0) &&
               !(to.left > params_.target.left && from.left > 0);
    };
    const SurfaceRect& to = params_.Current().destination;
    const BlitSample& overlay = stages_.overlays[0];
    if (!endsWithSurface(to, picture.source) || !endsWithSurface(overlay.destination, overlay.source))
        return false;
    return BlendToRgb(target_, params_.target, {*picture.surface, picture.source, to},
                      {*overlay.surface, overlay.source, overlay.destination}, params_.background,
                      plan_.matrix) == Status::Ok;
}

/// The picture goes through the programs that it has without overlays, but its pixels stay YUV until
/// these lie over it.
bool BlitDrawing::BlendInPixels(const ShownPart& picture) {
    if (picture.surface && !TakesSubstreams(device_.Adapter(), picture.surface->GetFormat())) return false;
    const SurfaceRect& shown = params_.target;
    const uint32_t width = SizeOf(shown.left, shown.right), height = SizeOf(shown.top, shown.bottom);
    const SurfaceRect all{0, 0, static_cast<float>(width), static_cast<float>(height)};
    if (KeepRoom(device_, stages_.colors, width, height, ARGB8888,
                 NeedsProtection(target_, picture.surface ? *picture.surface : target_)) != Status::Ok)
        return false;
    VideoSurface& colors = *stages_.colors;
    return Fill(colors, picture, {-shown.left, -shown.top}) == Status::Ok &&
           ConvertPixelsToRgb(target_, colors, shown, all, plan_.matrix) == Status::Ok;
}

/// The canvas holds what is shown and nothing else. Pixels that share their chroma on the target also share
/// it there, and an odd one stands alone at the end only if it does so on the target. Where pixels are copied
/// one by one, it ends with a whole element of chroma.
Status BlitDrawing::DrawOverCanvas(const ShownPart& picture) {
    const SurfaceFormat wanted = target_.GetFormat();
    const SurfaceRect& shown = params_.target;
    const uint32_t width = SizeOf(shown.left, shown.right), height = SizeOf(shown.top, shown.bottom);
    const bool sharesLines = IsTwoPlane420(wanted);
    const bool keepsChroma = sharesLines || (!ShowsRgb(target_) && HasWholeWords(target_, shown, shown));
    const uint32_t left = (keepsChroma ? static_cast<uint32_t>(shown.left) : width) % 2,
                   top = (sharesLines ? static_cast<uint32_t>(shown.top) : height) % 2;
    const SurfaceRect part{static_cast<float>(left), static_cast<float>(top),
                           static_cast<float>(left + width), static_cast<float>(top + height)};
    const auto endOf = [](uint32_t pixels, float edge, uint32_t size) {
        return edge == static_cast<float>(size) ? pixels : static_cast<uint32_t>(AlignUp(pixels, 2));
    };
    Status status =
        KeepRoom(device_, stages_.canvas, endOf(left + width, shown.right, target_.GetWidth()),
                 endOf(top + height, shown.bottom, target_.GetHeight()), plan_.canvas, target_.IsProtected());
    if (status != Status::Ok) return status;
    VideoSurface& canvas = *stages_.canvas;
    if (IsTwoPlane420(wanted) || picture.surface)
        canvas.SetChromaSiting((IsTwoPlane420(wanted) ? target_ : *picture.surface).GetChromaSiting());
    status = Fill(canvas, picture, {part.left - shown.left, part.top - shown.top});
    return status == Status::Ok ? CopyWithin(target_, {&canvas, part}, shown, shown) : status;
}

/// `offset`: from the target's pixels to those of the surface.
Status BlitDrawing::Fill(VideoSurface& surface, const ShownPart& picture,
                         const std::array<float, 2>& offset) {
    const auto moved = [&](const SurfaceRect& rect) {
        const auto& [x, y] = offset;
        return SurfaceRect{rect.left + x, rect.top + y, rect.right + x, rect.bottom + y};
    };
    const SurfaceRect to = picture.surface ? moved(params_.Current().destination) : SurfaceRect{};
    Status status = FillAround(surface, moved(params_.target), to);
    if (status == Status::Ok && picture.surface)
        status = CopyWithin(surface, picture, to, moved(params_.target));
    stages_.sheets.Clear();
    for (BlitSample overlay : stages_.overlays) {
        if (status != Status::Ok) return status;
        if (IsEmpty(overlay.source) || IsEmpty(overlay.destination)) continue;
        overlay.destination = moved(overlay.destination);
        if (IsTwoPlane420(surface.GetFormat()))
            stages_.sheets.Add(overlay);
        else
            status = Lay(surface, overlay);
    }
    for (const TextSheet& sheet : stages_.sheets.All())
        if (status == Status::Ok) status = LayAll(surface, sheet.texts, sheet.area, moved(params_.target));
    return status;
}

/// Kernels don't scale what they blend, so overlays of another size come to them in that of the target.
/// Programs that draw do, but also see what lies beside a part.
Status BlitDrawing::Lay(VideoSurface& surface, const BlitSample& overlay) {
    const SurfaceRect &from = overlay.source, &to = overlay.destination;
    const bool hasPixels = IsRgb(surface.GetFormat());
    const bool isScaledThere = hasPixels || ScalesSubstreams(surface);
    const SurfaceRect part{std::floor(from.left), std::floor(from.top), std::ceil(from.right),
                           std::ceil(from.bottom)};
    const auto blend = hasPixels ? BlendOnPixels : BlendSubstream;
    const bool isWhole = part.HasSizeOf(WholeRect(*overlay.surface));
    if (to.HasSizeOf(from) || (isScaledThere && isWhole)) return blend(surface, *overlay.surface, from, to);
    const SurfaceRect& size = isScaledThere ? part : to;
    const SurfaceRect all{0, 0, std::ceil(size.right - size.left), std::ceil(size.bottom - size.top)};
    Status status = KeepRoom(device_, stages_.overlay, static_cast<uint32_t>(all.right),
                             static_cast<uint32_t>(all.bottom), overlay.surface->GetFormat(),
                             NeedsProtection(target_, *overlay.surface));
    if (status != Status::Ok) return status;
    VideoSurface& kept = *stages_.overlay;
    status = ScalePlane(*kept.MainPlane(), *overlay.surface->MainPlane(), all, isScaledThere ? part : from);
    if (status != Status::Ok) return status;
    const SurfaceRect inPart{from.left - part.left, from.top - part.top, from.right - part.left,
                             from.bottom - part.top};
    return blend(surface, kept, isScaledThere ? inPart : all, to);
}

/// Over two planes. Overlays that share colours with what lies beside them need nothing around them for that.
Status BlitDrawing::LayAll(VideoSurface& surface, std::span<const BlitSample> overlays, const PixelRect& area,
                           const SurfaceRect& shown) {
    const bool isAlone = overlays.size() == 1;
    PixelRect pairs = OnPairs(area);
    const PixelRect most = Join(pairs, OnPairs(ToPixels(shown)));
    bool isOnSheet = true;
    if (surface.GetChromaSiting() != ChromaSiting::Middle)
        pairs = Intersect(Widened(pairs, 2), most);  // chroma also has colours of those beside its pixels
    else if (&surface != &target_ && !ToPixels(shown).Contains(pairs))
        isOnSheet = false;  // nothing is drawn on a canvas beside what is shown
    else
        isOnSheet = !isAlone || !HasOwnChroma(surface, area) ||
                    !overlays[0].destination.HasSizeOf(overlays[0].source);
    if (isOnSheet) return LayOnSheet(surface, overlays, Intersect(pairs, WholeOf(surface)));
    if (isAlone) return Lay(surface, overlays[0]);
    Status status = Status::Ok;
    for (const BlitSample& overlay : overlays)
        if (status == Status::Ok)
            status = LayAll(surface, {&overlay, 1}, ToPixels(overlay.destination), shown);
    return status;
}

Status BlitDrawing::LayOnSheet(VideoSurface& surface, std::span<const BlitSample> overlays,
                               const PixelRect& area) {
    const SurfaceRect place = ToSurfaceRect(area),
                      all{0, 0, place.right - place.left, place.bottom - place.top};
    const bool isProtected =
        target_.IsProtected() ||
        std::ranges::any_of(overlays, [](const BlitSample& each) { return each.surface->IsProtected(); });
    Status status = KeepRoom(device_, stages_.sheet, static_cast<uint32_t>(all.right),
                             static_cast<uint32_t>(all.bottom), AYUV8888, isProtected);
    if (status != Status::Ok) return status;
    VideoSurface& sheet = *stages_.sheet;
    status = ClearOnGpu(sheet);
    stages_.places.clear();
    for (const BlitSample& overlay : overlays) {
        const SurfaceRect& to = overlay.destination;
        if (status != Status::Ok) return status;
        status = ScalePlane(
            *sheet.MainPlane(), *overlay.surface->MainPlane(),
            {to.left - place.left, to.top - place.top, to.right - place.left, to.bottom - place.top},
            overlay.source);
        stages_.places.push_back(ToPixels(to));
    }
    return status == Status::Ok ? BlendSubstreams(surface, sheet, all, place, stages_.places) : status;
}

Status BlitDrawing::FillAround(VideoSurface& surface, const SurfaceRect& outer, const SurfaceRect& inner) {
    const uint32_t color = BackgroundFor(surface);
    if (IsEmpty(inner)) return FillSurfaceRect(surface, outer, color);
    for (const SurfaceRect& band : BandsAround(inner, outer)) {
        if (IsEmpty(band)) continue;
        const Status status = FillSurfaceRect(surface, band, color);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Bars stay black, whatever adjusts the picture.
uint32_t BlitDrawing::BackgroundFor(const VideoSurface& surface) const {
    if (!ShowsRgb(surface) || &surface == stages_.colors.get()) return params_.background;
    return (surface.GetFormat() == R16G16B16A16F ? CscMatrix(ColorConversion::Bt709ToRgb)
                                                 : plan_.PlainMatrix())
        .ConvertPacked(params_.background);
}

Status BlitDrawing::CopyWithin(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to,
                               const SurfaceRect& area) {
    drawnTo_ = &target;
    const SurfaceRect shown = Clipped(to, area);
    if (shown == to) return Copy(target, picture, to);
    // Pixels that share their colour there do so here, too.
    const float left = to.left - 2 * std::floor(to.left / 2), top = to.top - 2 * std::floor(to.top / 2);
    const SurfaceRect all{left, top, left + to.right - to.left, top + to.bottom - to.top};
    Status status = KeepRoom(device_, stages_.wider, static_cast<uint32_t>(std::ceil(all.right / 2)) * 2,
                             static_cast<uint32_t>(std::ceil(all.bottom / 2)) * 2, target.GetFormat(),
                             NeedsProtection(target, *picture.surface));
    if (status != Status::Ok) return status;
    VideoSurface& wider = *stages_.wider;
    wider.SetChromaSiting(target.GetChromaSiting());
    status = Copy(wider, picture, all);
    const float x = left - to.left, y = top - to.top;
    return status == Status::Ok
               ? BlitSurface(target, wider, shown,
                             {shown.left + x, shown.top + y, shown.right + x, shown.bottom + y})
               : status;
}

Status BlitDrawing::Copy(VideoSurface& target, ShownPart picture, const SurfaceRect& to) {
    const SurfaceFormat had = picture.surface->GetFormat(), wanted = target.GetFormat();
    HdrBlit& light = stages_.light;
    const bool changesLight = light.IsNeeded(target, *picture.surface, params_.light);
    const bool isUyvy = had == UYVY && wanted == UYVY;  // which is scaled in another way
    const VideoSurface& given = *picture.surface;
    ReadPicture read{picture.surface, picture.source};
    if (!isUyvy)
        read = device_.Get<BlitParts>().halved.Read(
            *picture.surface, picture.source, to,
            {.isProtected = NeedsProtection(target, given),
             .isOpaque = wanted != ARGB8888,
             .isLast = !changesLight && !(IsTwoPlane420(had) && (IsTwoPlane420(wanted) || wanted == YUY2)) &&
                       (UsesKernels(device_) || !IsTwoPlane420(had)),
             .changesLight = changesLight,
             .hasPixels = changesLight ? IsRgb(wanted) : IsPlainRgb(wanted),
             .isOneSurface = changesLight,
             .siting = target.GetChromaSiting()});
    // Copies don't tell that red comes first in their ten bits. `BlitSurface` makes its own, and knows.
    if (read.surface->BeginsWithRed() != given.BeginsWithRed()) read = {picture.surface, picture.source};
    if (changesLight) {
        const Status sited = PlaceChroma(read.surface, target);
        if (sited != Status::Ok) return sited;
        const ColorControls colors =
            ShowsRgb(target) ? ColorsOf(device_, {.application = &params_.colors, .usesUserColors = true})
                             : params_.colors;
        const Status status =
            light.Run(target, *read.surface, to, read.part, params_.light, colors, read.isDoubled);
        // Where the GPU has no program for it, wrong light is better than no picture.
        if (status != Status::NotSupported) return status;
    }

    const ScalerStep step = !plan_.scaling.shrinks   ? ScalerStep::None
                            : read.surface != &given ? ScalerStep::Later
                                                     : ScalerStep::First;
    const Status status = CopyShrunk(target, read, to, step);
    // The last step may lack memory for its program.
    return status == Status::Ok || !read.HasPixels()
               ? status
               : CopyShrunk(target, {picture.surface, picture.source}, to, ScalerStep::None);
}

Status BlitDrawing::CopyShrunk(VideoSurface& target, const ReadPicture& read, const SurfaceRect& to,
                               ScalerStep step) {
    ShownPart picture{read.surface, read.part};
    if (drawnTo_ == &target_ && plan_.last != ColorControls{}) {
        if (to.HasSizeOf(picture.source) && picture.surface->GetFormat() == target.GetFormat() &&
            picture.surface->GetChromaSiting() == target.GetChromaSiting() &&
            HasWholeWords(target, to, picture.source))
            return AdjustColors(target, *picture.surface, to, picture.source, plan_.last);
        const Status status = Adjust(picture, plan_.last);
        if (status != Status::Ok) return status;
    }
    if (!read.HasPixels() && ScaleWell(target, picture, to, step) == Status::Ok) return Status::Ok;
    if (drawnTo_ != stages_.colors.get()) {
        // RGB that is YUV for a while gets its own colours back.
        const bool comesBack = drawnTo_ != &target_ && IsRgb(picture.surface->GetFormat());
        const CscMatrix matrix = comesBack ? CscMatrix(InverseOf(plan_.matrix.Conversion())) : plan_.matrix;
        return BlitSurface(target, *picture.surface, to, picture.source,
                           {.matrix = &matrix, .gamma = params_.gamma, .colors = read.colors});
    }
    // The host would make RGB of it.
    return ConvertToRgb(target, *picture.surface, to, picture.source,
                        {.matrix = &keepsYuv_, .gamma = 1, .colors = read.colors});
}

/// Programs that change light leave chroma on its side of the pixels, and in the middle between their lines.
Status BlitDrawing::PlaceChroma(VideoSurface*& picture, const VideoSurface& target) {
    VideoSurface& source = *picture;
    const ChromaSiting had = source.GetChromaSiting(), wanted = IsTwoPlane420(target.GetFormat())
                                                                    ? target.GetChromaSiting()
                                                                    : ChromaSiting{had.right, 0};
    if (!IsTwoPlane420(source.GetFormat()) || had == wanted) return Status::Ok;
    const Status status = KeepRoom(device_, stages_.sited, source.GetWidth(), source.GetHeight(),
                                   source.GetFormat(), NeedsProtection(target, source));
    if (status != Status::Ok) return status;
    stages_.sited->SetChromaSiting(wanted);
    const SurfaceRect all = WholeRect(source);
    if (stages_.scaler.MoveChroma(*stages_.sited, source, all, all) == Status::Ok)
        picture = stages_.sited.get();
    return Status::Ok;
}

Status BlitDrawing::Adjust(ShownPart& picture, const ColorControls& colors) {
    VideoSurface &source = *picture.surface, *&adjusted = picture.surface;
    const Status status = KeepRoom(device_, stages_.adjusted, source.GetWidth(), source.GetHeight(),
                                   source.GetFormat(), NeedsProtection(target_, source));
    if (status != Status::Ok) return status;
    adjusted = stages_.adjusted.get();
    adjusted->SetChromaSiting(source.GetChromaSiting());
    // Filters also read what lies around the part that is shown.
    const SurfaceRect all = WholeRect(source);
    return AdjustColors(*adjusted, source, all, all, colors);
}

/// With the best filter there is. Fails where plain copies do.
Status BlitDrawing::ScaleWell(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to,
                              ScalerStep step) {
    const SurfaceFormat had = picture.surface->GetFormat(), wanted = target.GetFormat();
    ScalingBlit& scaler = stages_.scaler;
    const bool isScaled = !to.HasSizeOf(picture.source);
    if (IsTwoPlane420(had) && IsPlainRgb(wanted) &&
        (isScaled || (plan_.scaling.isForced && plan_.scaling.filter != ScalerFilter::None)))
        return scaler.ScaleToRgb(target, *picture.surface, to, picture.source,
                                 drawnTo_ == stages_.colors.get() ? RgbColors(keepsYuv_, 1)
                                                                  : RgbColors(plan_.matrix, params_.gamma),
                                 plan_.scaling.filter, step);
    if (!isScaled) return scaler.MoveChroma(target, *picture.surface, to, picture.source);
    if (IsTwoPlane420(had) && IsTwoPlane420(wanted))
        return scaler.Scale(target, *picture.surface, to, picture.source, plan_.scaling.filter, step);
    if (IsTwoPlane420(had) && wanted == YUY2) return ScaleBeforePacking(target, picture, to, step);
    if (IsPlainRgb(had) && IsPlainRgb(wanted))
        return scaler.ScaleRgb(target, *picture.surface, to, picture.source);
    return Status::NotSupported;
}

/// The better filters only know planes. Pixels that share their chroma on the target also do so there.
Status BlitDrawing::ScaleBeforePacking(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to,
                                       ScalerStep step) {
    const float left = std::fmod(std::floor(to.left), 2.0f), width = std::ceil(to.right - to.left),
                height = std::ceil(to.bottom - to.top);
    const SurfaceRect part{left, 0, left + width, height};
    const Status status = KeepRoom(
        device_, stages_.planes, static_cast<uint32_t>(AlignUp(static_cast<uint32_t>(part.right), 2)),
        static_cast<uint32_t>(height), NV12, NeedsProtection(target, *picture.surface));
    if (status != Status::Ok) return status;
    VideoSurface& planes = *stages_.planes;
    planes.SetChromaSiting(target.GetChromaSiting());
    const Status scaled =
        stages_.scaler.Scale(planes, *picture.surface, part, picture.source, plan_.scaling.filter, step);
    return scaled == Status::Ok ? BlitSurface(target, planes, to, part) : scaled;
}

}  // namespace mmd
