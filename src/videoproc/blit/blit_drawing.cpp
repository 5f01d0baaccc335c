#include "videoproc/blit/blit_drawing.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "module/device_base.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/gamut_matrix.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compositor/compose_step.h"
#include "videoproc/compositor/layer.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/scaling/copy_plan.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/substream_blend.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

/// Returns the inverse of `rows`, which convert YUV to RGB, for an RGB picture that a program reads as video:
/// the program takes blue for Y, red for U and green for V.
CscMatrix InverseForRgbAsVideo(const std::array<CscMatrix::Row, 3>& rows) {
    enum : size_t { kY, kU, kV };
    constexpr std::array<size_t, 3> kReadAs{kU, kV, kY};  // for red, green and blue
    Matrix3 factors;
    for (size_t i = 0; i < rows.size(); ++i) std::copy_n(rows[i].begin(), 3, factors[i].begin());
    const Matrix3 inverse = InverseOf(factors).value_or(kIdentity3);
    std::array<CscMatrix::Row, 3> back{};
    for (size_t i = 0; i < back.size(); ++i)
        for (size_t j = 0; j < 3; ++j) {
            back[i][kReadAs[j]] = inverse[i][j];
            back[i][3] -= inverse[i][j] * rows[j][3];
        }
    return CscMatrix::Of(back);
}

/// Target and overlays both count as linear, so that the composer blends their values as they are: without
/// HDR conversion, and without the display's gamma, which the target's picture has already.
constexpr Colorimetry kUnchangedValues{.curve = programs::TransferFunction::Linear};

/// Returns the lowest layer for blending on this surface: what the surface itself holds in the area.
FrameLayer ContentOf(VideoSurface& surface, const PixelRect& area) {
    return {.kind = FrameLayer::KindOf(surface),
            .surface = &surface,
            .source = ToSurfaceRect(area),
            .destination = area,
            .matrix = CscMatrix(ColorConversion::YuvAsRgb),
            .colorimetry = kUnchangedValues,
            .replaces = true};
}

/// Adapts `use`, made for a single blit, to HDR conversion or `Adjust`, which read the picture before that.
void AdaptUse(PictureReader::Use& use, const VideoSurface& target, const ShownPart& picture,
              bool convertsHdr) {
    const auto& [source, part] = picture;
    if (convertsHdr) {  // reads the picture in its own size, and from a single surface
        use.toFinalSize = false;
        use.readsOneSurface = true;
        use.writesFullChroma = IsRgb(target.GetFormat());
        use.canBleed |= ReadsOutside(*source, part, /*isScaled=*/false);
    } else if (IsRgb(source->GetFormat())) {
        // RGB becomes NV12 to adjust its colours. Pixels outside the part bleed in through shared chroma.
        use.canBleed |= Around(part) != WholeRect(*source);
    }
}

}  // namespace

/// Draws the background, only around the picture as that covers the rest, then the picture, then overlays.
Status BlitDrawing::Draw(const ShownPart& picture) {
    const std::scoped_lock turn(device_.GraphicsLock());
    const SurfaceRect to = picture.surface ? params_.Current().destination : SurfaceRect{};
    Status status = FillAround(target_, params_.target, to);
    if (status == Status::Ok && picture.surface) status = CopyWithin(target_, picture, to, params_.target);
    if (status == Status::Ok) status = BlendOverlays();
    return status == Status::Ok && plan_.limitsRangeLast ? LimitRange() : status;
}

/// Fills `stages_.layers`: first an empty layer, which the caller sets to the target's picture, then all
/// overlays that lie on the target. Returns the area that the overlays cover.
PixelRect BlitDrawing::ListOverlays() {
    std::vector<FrameLayer>& layers = stages_.layers;
    layers.assign(1, {});
    PixelRect area;
    for (const BlitSample& sample : params_.overlays) {
        FrameLayer overlay{.kind = FrameLayer::Kind::Graphics,
                           .surface = sample.surface,
                           .source = sample.source,
                           .destination = ToPixels(sample.destination),
                           .unclippedSource = sample.source,
                           .colorimetry = kUnchangedValues};
        if (!overlay.ClipTo(ToPixels(params_.target))) continue;
        area = area.IsEmpty() ? overlay.destination : Join(area, overlay.destination);
        layers.push_back(overlay);
    }
    return area;
}

/// Blends the overlays over all that the target holds by now. They are YUV with alpha (AYUV), so blending
/// happens in YUV: on 4:2:0 targets in place, and for others on a canvas, which gets the target's picture as
/// YUV. Packed targets only need the canvas if an overlay doesn't fit `BlendSubstream`, see below.
Status BlitDrawing::BlendOverlays() {
    const PixelRect area = ListOverlays();
    const std::span overlays = std::span(stages_.layers).subspan(1);
    if (overlays.empty()) return Status::Ok;
    stages_.layers[0] = ContentOf(target_, ToPixels(params_.target));
    if (IsTwoPlane420(target_.GetFormat())) return Compose(target_);
    if (!IsPacked(target_.GetFormat())) return BlendByMatrix(area);

    // `BlendSubstream` needs overlays that keep their size, as kernels can't scale; that cover whole pairs of
    // pixels, as shaders blend the chroma of both; and that lie apart, or their chroma would mix.
    const bool usesKernel = !CanScaleOverlays(target_);
    const auto fits = [&](const FrameLayer& overlay) {
        const bool coversPairs = (overlay.destination.left | overlay.destination.right) % 2 == 0;
        const auto meets = [&](const FrameLayer& other) {
            return !Intersect(overlay.destination, other.destination).IsEmpty();
        };
        return !overlay.IsScaled() && (coversPairs || usesKernel) &&
               std::ranges::count_if(overlays, meets) == 1;  // only itself
    };
    if (!std::ranges::all_of(overlays, fits)) return BlendOnPacked(area);
    Status status = Status::Ok;
    for (const FrameLayer& overlay : overlays)
        if (status == Status::Ok)
            status =
                BlendSubstream(target_, *overlay.surface, overlay.source, ToSurfaceRect(overlay.destination));
    return status;
}

/// Makes a canvas of the size of this area of the target, and moves all layers from the area to the canvas.
Status BlitDrawing::MakeCanvas(const PixelRect& area, SurfaceFormat format) {
    const Status status =
        EnsureScratch(device_, stages_.canvas, static_cast<uint32_t>(area.right - area.left),
                      static_cast<uint32_t>(area.bottom - area.top), format, target_.IsProtected());
    for (FrameLayer& layer : stages_.layers)
        layer.destination = Moved(layer.destination, {-area.left, -area.top});
    return status;
}

/// Blends overlays in this area of a packed target. Y, U and V are copied to the canvas as if they were red,
/// green and blue, and the result is drawn onto the target like an opaque overlay.
Status BlitDrawing::BlendOnPacked(const PixelRect& covered) {
    const PixelRect area = Intersect(AlignToChroma(covered), WholeOf(target_));
    Status status = MakeCanvas(area, ARGB8888);
    if (status != Status::Ok) return status;
    VideoSurface& canvas = *stages_.canvas;
    const SurfaceRect place = ToSurfaceRect(area), all = Moved(place, -place.left, -place.top);
    stages_.layers[0] = ContentOf(canvas, WholeOf(canvas));
    const CscMatrix keepsYuv(ColorConversion::YuvAsRgb);
    status = ConvertToRgb(canvas, target_, all, place, {.matrix = &keepsYuv, .gamma = 1});
    if (status == Status::Ok) status = Compose(canvas);
    return status == Status::Ok ? BlendSubstream(target_, canvas, all, place) : status;
}

/// Blends overlays in this area of an RGB or AYUV target. The target's picture is drawn on the canvas as if
/// it were video, since only videos get a matrix, which here converts to YUV. `rows` convert the result back.
Status BlitDrawing::BlendByMatrix(const PixelRect& area) {
    const auto rows =
        (IsRgb(target_.GetFormat()) ? plan_.PlainMatrix().InOrderOf(target_) : CscMatrix::KeepingYuv())
            .Rows();
    Status status = MakeCanvas(area, RGB2101010);
    if (status != Status::Ok) return status;
    VideoSurface& canvas = *stages_.canvas;
    const SurfaceRect place = ToSurfaceRect(area), all = Moved(place, -place.left, -place.top);
    FrameLayer& held = stages_.layers[0];
    held.kind = FrameLayer::Kind::Video;
    held.chromaOverride = target_.MainPlane();  // programs for video read two planes; this has one
    held.source = place;
    held.destination = WholeOf(canvas);
    held.matrix = InverseForRgbAsVideo(rows);
    status = Compose(canvas);
    return status == Status::Ok ? ApplyRgbMatrix(target_, canvas, place, all, rows) : status;
}

/// Blends `stages_.layers` on the surface without converting their values.
Status BlitDrawing::Compose(VideoSurface& surface) {
    return stages_.composer.Compose(stages_.layers, surface,
                                    {.colorimetry = kUnchangedValues, .toYuv = ColorConversion::RgbAsYuv});
}

/// Converts the target's RGB to studio range, 16 to 235, by blending a translucent grey over it.
Status BlitDrawing::LimitRange() {
    FrameLayer grey = FrameLayer{.destination = ToPixels(params_.target)}.LimitRangeFromAbove();
    grey.colorimetry = kUnchangedValues;
    stages_.layers.assign({ContentOf(target_, ToPixels(params_.target)), grey});
    return Compose(target_);
}

/// Fills `outer` with the background, except for `inner`, which may be empty.
Status BlitDrawing::FillAround(VideoSurface& surface, const SurfaceRect& outer, const SurfaceRect& inner) {
    const uint32_t color = BackgroundFor(surface);
    if (IsEmpty(inner)) return FillSurfaceRect(surface, outer, color);
    Status status = Status::Ok;
    for (const SurfaceRect& band : BandsAround(inner, outer))
        if (status == Status::Ok && !IsEmpty(band)) status = FillSurfaceRect(surface, band, color);
    return status;
}

/// Returns the background, which is given as YUV, in the surface's colours. Colour controls don't apply to
/// it, so that black bars stay black.
uint32_t BlitDrawing::BackgroundFor(const VideoSurface& surface) const {
    if (!IsRgb(surface.GetFormat())) return params_.background;
    return (surface.GetFormat() == R16G16B16A16F ? CscMatrix(ColorConversion::Bt709ToRgb)
                                                 : plan_.PlainMatrix())
        .ConvertPacked(params_.background);
}

/// Draws the picture at `to`, but only the part within `area`. Filters would treat a cropped picture
/// differently at its edges, so all of it is drawn onto another surface, and the part is copied from there.
Status BlitDrawing::CopyWithin(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to,
                               const SurfaceRect& area) {
    SurfaceRect shown = Clipped(to, area);
    if (shown == to) return Copy(target, picture, to);
    // Begin at an odd pixel there if the target does, so that the same pixels share chroma.
    const float left = to.left - 2 * std::floor(to.left / 2), top = to.top - 2 * std::floor(to.top / 2);
    const SurfaceRect all{left, top, left + to.right - to.left, top + to.bottom - to.top};
    Status status =
        EnsureScratch(stages_.uncropped, target, static_cast<uint32_t>(std::ceil(all.right / 2)) * 2,
                      static_cast<uint32_t>(std::ceil(all.bottom / 2)) * 2, target.GetFormat(),
                      NeedsProtection(target, *picture.surface));
    if (status != Status::Ok) return status;
    VideoSurface& uncropped = *stages_.uncropped;
    uncropped.SetTenBitsBeginWithRed(target.TenBitsBeginWithRed());
    status = FillAround(uncropped, WholeRect(uncropped), all);
    if (status == Status::Ok) status = Copy(uncropped, picture, all);
    if (IsYuv(target.GetFormat())) shown = Clipped(ToSurfaceRect(AlignToChroma(ToPixels(shown))), area);
    return status == Status::Ok
               ? BlitSurface(target, uncropped, shown, Moved(shown, left - to.left, top - to.top))
               : status;
}

/// Scales and converts the picture to `to`. That takes a single blit unless HDR has to be converted, or a YUV
/// target gets colour controls: the programs for that need a picture that `PictureReader` has prepared.
Status BlitDrawing::Copy(VideoSurface& target, const ShownPart& picture, const SurfaceRect& to) {
    VideoSurface& source = *picture.surface;
    const SurfaceRect& part = picture.source;
    const VideoScaler videoScaler{stages_.scaler, plan_.scaling};
    const BlitOptions options{.isOpaque = params_.isOpaque,
                              .matrix = &plan_.matrix,
                              .gamma = params_.gamma,
                              .videoScaler = &videoScaler};
    const bool convertsHdr = stages_.hdrBlit.IsNeeded(target, source, params_.hdr);
    if (!convertsHdr && plan_.forYuvTarget == ColorControls{})
        return BlitSurface(target, source, to, part, options);

    PictureReader::Use use = PlanCopy(target, source, to, part, options).use;
    AdaptUse(use, target, picture, convertsHdr);
    ReadPicture read = device_.Get<BlitResources>()->reader.Read(source, part, to, use);
    if (convertsHdr) {
        const Status sited = ResampleChroma(read.surface, read.part, target);
        if (sited != Status::Ok) return sited;
        const ColorControls colors =
            IsRgb(target.GetFormat())
                ? ColorsOf(device_, {.application = &params_.colors, .usesUserColors = true})
                : params_.colors;
        const Status status = stages_.hdrBlit.Run(target, *read.surface, to, read.part, params_.hdr, colors);
        // If the GPU has no program for this conversion, a picture with wrong colours is better than none.
        if (status != Status::NotSupported) return status;
    }
    if (plan_.forYuvTarget != ColorControls{}) {
        // If nothing else is to do, the pass that adjusts colours writes the target, in whole chroma samples.
        if (to.HasSizeOf(read.part) && read.surface->GetFormat() == target.GetFormat() &&
            read.surface->GetChromaSiting() == target.GetChromaSiting() &&
            HasWholeWords(target, to, read.part))
            return AdjustColors(target, *read.surface, to, read.part, plan_.forYuvTarget);
        const Status status = Adjust(read.surface, plan_.forYuvTarget);
        if (status != Status::Ok) return status;
    }
    return BlitRead(target, read, to, options);
}

/// Replaces the picture by a copy with the chroma siting that HDR conversion expects, as that doesn't
/// resample chroma: for 4:2:0 targets the target's, else halfway between two lines. Keeps it after a failure.
Status BlitDrawing::ResampleChroma(VideoSurface*& picture, const SurfaceRect& part,
                                   const VideoSurface& target) {
    VideoSurface& source = *picture;
    const ChromaSiting had = source.GetChromaSiting(), wanted = IsTwoPlane420(target.GetFormat())
                                                                    ? target.GetChromaSiting()
                                                                    : ChromaSiting{had.right, 0};
    if (!IsTwoPlane420(source.GetFormat()) || had == wanted) return Status::Ok;
    const Status status = EnsureScratch(stages_.sited, source, source.GetWidth(), source.GetHeight(),
                                        source.GetFormat(), NeedsProtection(target, source));
    if (status != Status::Ok) return status;
    stages_.sited->SetChromaSiting(wanted);
    const SurfaceRect shown = AlignToChroma(source, part);
    if (stages_.scaler.ResampleChroma(*stages_.sited, source, shown, shown) == Status::Ok)
        picture = stages_.sited.get();
    return Status::Ok;
}

/// Replaces the picture by a copy with these colour controls. RGB becomes NV12, as programs only adjust YUV.
Status BlitDrawing::Adjust(VideoSurface*& picture, const ColorControls& colors) {
    VideoSurface& source = *picture;
    const bool isRgb = IsRgb(source.GetFormat());
    Status status =
        EnsureScratch(stages_.adjusted, isRgb ? target_ : source, source.GetWidth(), source.GetHeight(),
                      isRgb ? NV12 : source.GetFormat(), NeedsProtection(target_, source));
    if (status != Status::Ok) return status;
    picture = stages_.adjusted.get();
    if (isRgb) picture->SetChromaSiting(ChromaSiting::Middle);  // chroma is the mean of 2x2 pixels
    // Adjust the whole picture, as filters also read pixels around the source rectangle.
    const SurfaceRect all = WholeRect(source);
    if (isRgb) status = BlitSurface(*picture, source);
    return status == Status::Ok ? AdjustColors(*picture, isRgb ? *picture : source, all, all, colors)
                                : status;
}

}  // namespace mmd
