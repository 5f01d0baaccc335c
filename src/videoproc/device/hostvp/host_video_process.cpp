/*
 * Draws one video picture with its overlays on a target through a chain of GPU passes. After the
 * input checks, an object made for this one call copies tiled or packed pictures to planes, fills
 * in the lines of a field and runs the enhancements. Without overlays the result goes to the
 * target directly; with them a single draw is tried first, then composition on a canvas. The
 * surfaces in between belong to the processor and outlive the call, so calls on one processor
 * share them. Any failing step but a scaler or the single draw ends the call.
 */
#include "videoproc/device/hostvp/host_video_process.h"

#include <algorithm>
#include <array>

#include "capability/cap_manager.h"
#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/scaling/substream_blend.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

// Touching edges count as empty, and so do NaN ones, because every comparison with NaN is false
// and the result is negated.
bool IsEmpty(const SurfaceRect& rect) { return !(rect.right > rect.left && rect.bottom > rect.top); }

/// A surface of the processor's own, made anew when another size or format is needed.
Status EnsureSurface(MmdDeviceBase& device, OwnedSurface& surface, uint32_t width, uint32_t height,
                     SurfaceFormat format) {
    // On a match the surface still holds what was last drawn on it.
    if (surface && surface->GetWidth() == width && surface->GetHeight() == height &&
        surface->GetFormat() == format)
        return Status::Ok;
    surface.reset();
    return CreateSurface(device, surface, width, height, format);
}

/// The filter that the device's pictures are scaled with.
ScalerFilter FindFilter(const MmdDeviceBase& device) {
    constexpr uint32_t kScalerFeature = 21;
    const AdapterCore& adapter = device.Adapter();
    const uint32_t feature = adapter.Manager().QueryFeature(kScalerFeature, 0, false);
    using enum ScalerFilter;
    // The first match wins, so the order of these tests matters: either bit of 0x60 is enough for
    // Adaptive, and a value of 0x18 gives Taps88 because 0x10 stands before 0x8 in the table.
    if ((feature & 0x60) != 0) return Adaptive;
    constexpr std::array<std::pair<uint32_t, ScalerFilter>, 4> kBits{
        {{0x10, Taps88}, {0x8, Taps84}, {0x4, Taps44}, {0x2, Taps22}}};
    for (const auto& [bit, filter] : kBits)
        if ((feature & bit) != 0) return filter;
    // These have no program for the plain filter.
    return adapter.Variant() >= GpuVariant::Gpu143a ? Taps44 : None;
}

}  // namespace

/// One blit.
class HostVideoProcess::Run {
public:
    // The matrix is worked out here once, and that already reads the current sample's surface. So
    // a Run may only be made after the null checks, and its arguments must outlive it, as it keeps
    // references.
    Run(HostVideoProcess& processor, VideoSurface& target, const BltParams& params)
        : processor_(processor), target_(target), params_(params), matrix_(FindMatrix(params)) {}

    Status Blt() {
        const BltSample& sample = params_.Current();
        Picture picture{sample.surface, sample.source};
        // This step and the next keep the surface's width and height, so the source rectangle
        // still fits whatever surface they put into the picture.
        Status status = MakePlain(picture);
        if (status == Status::Ok) status = MakeFrame(picture);
        if (status == Status::Ok)
            status = processor_.enhancements_.Run(picture.surface, picture.source, params_, target_);
        if (status != Status::Ok) return status;
        if (params_.overlays.empty()) return Place(target_, picture, sample.destination, params_.target);
        // False means that the draw doesn't suit this picture or that it failed. Either way its
        // status is dropped and Compose draws everything again.
        if (BlendAtOnce(picture)) return Status::Ok;
        return Compose(picture);
    }

private:
    static CscMatrix FindMatrix(const BltParams& params) {
        const BltSample& sample = params.Current();
        const ColourAdjustment adjustment{.application = &params.colours, .usesUserColours = true};
        // A source told in the light settings wins over all else. Otherwise the sample's own
        // matrix goes before that of the whole blit, while the range comes from the whole blit
        // alone.
        if (params.light.source) return {sample.surface->Device(), params.light.source->ToRgb(), adjustment};
        const TransferMatrix told = sample.format.matrix;
        return {*sample.surface, adjustment, params.format.range,
                told != TransferMatrix::Unspecified ? told : params.format.matrix};
    }

    /// Decode targets in a layout of their own, and packed pictures that are to lie in planes.
    Status MakePlain(Picture& picture) {
        const SurfaceFormat format = picture.surface->GetFormat();
        const bool isTiled = format == NV12Tiled || format == NV12Stacked;
        // YUY2 for an RGB target without overlays stays packed, and then passes by both scalers in
        // Copy, which ask for two planes.
        const bool isPacked =
            format == YUY2 && (!params_.overlays.empty() || IsTwoPlane420(target_.GetFormat()));
        if (!isTiled && !isPacked) return Status::Ok;
        const Status status = EnsureSurface(processor_.device_, processor_.plain_,
                                            picture.surface->GetWidth(), picture.surface->GetHeight(), NV12);
        return status == Status::Ok ? Replace(picture, *processor_.plain_) : status;
    }
    Status Replace(Picture& picture, VideoSurface& surface) {
        const Status status = BlitSurface(surface, *picture.surface);
        picture.surface = &surface;
        return status;
    }

    /// The field that is due, with lines between its own.
    Status MakeFrame(Picture& picture) {
        const BltSample& sample = params_.Current();
        SurfaceView* const field =
            picture.surface->GetPlane(params_.showsOddField ? PlaneRole::BottomField : PlaneRole::TopField);
        // Without a plane for the field that is due, the picture goes on as it is, just like a
        // progressive one.
        if (!sample.format.IsInterlaced() || params_.deinterlacer == 0 || !field) return Status::Ok;
        const uint32_t width = picture.surface->GetWidth(), height = picture.surface->GetHeight();
        const Status status =
            EnsureSurface(processor_.device_, processor_.frame_, width, height, picture.surface->GetFormat());
        if (status != Status::Ok) return status;
        VideoSurface& frame = *processor_.frame_;
        const SurfaceRect lines{0, 0, static_cast<float>(width), static_cast<float>(height / 2)};
        // The field still points into the former surface, which may be the plain one. That's why
        // the frame has a surface of its own, and why the picture can be redirected before the
        // draw.
        picture.surface = &frame;
        return ScalePlanes(*frame.GetPlane(PlaneRole::Frame), *field, WholeRect(frame), lines);
    }

    /// Fills the area around the picture and puts it there.
    Status Place(VideoSurface& target, const Picture& picture, const SurfaceRect& to,
                 const SurfaceRect& area) {
        const Status status = FillAround(target, to, area);
        return status == Status::Ok ? Copy(target, picture, to) : status;
    }

    Status FillAround(VideoSurface& target, const SurfaceRect& inner, const SurfaceRect& outer) {
        const bool isYuv = !IsRgb(target.GetFormat());
        // Planes take the background unconverted. On the canvas of Compose it is converted later,
        // together with the picture, when Copy brings both to the target.
        const uint32_t colour = isYuv ? HostColour() : matrix_.ConvertPacked(params_.background);
        // The bands above and below have the full width, those at the sides only the rows between,
        // so none overlap. For an area of 1920x1080 and a picture from row 140 to 940, the first
        // two are rows 0 to 140 and 940 to 1080, and both side bands have no width. The clamps
        // also hold for a picture that lies beyond the area.
        const SurfaceRect bands[] = {
            {outer.left, outer.top, outer.right, std::min(inner.top, outer.bottom)},
            {outer.left, std::max(inner.bottom, outer.top), outer.right, outer.bottom},
            {outer.left, std::max(inner.top, outer.top), std::min(inner.left, outer.right),
             std::min(inner.bottom, outer.bottom)},
            {std::max(inner.right, outer.left), std::max(inner.top, outer.top), outer.right,
             std::min(inner.bottom, outer.bottom)},
        };
        for (const SurfaceRect& band : bands) {
            if (IsEmpty(band)) continue;
            const Status status = FillSurfaceRect(target, band, colour);
            if (status != Status::Ok) return status;
        }
        return Status::Ok;
    }
    uint32_t HostColour() const { return params_.background; }

    Status Copy(VideoSurface& target, const Picture& picture, const SurfaceRect& to) {
        HdrBlit& light = processor_.light_;
        // This pass has no substitute: its status is returned even if it fails, whereas a failing
        // scaler below leaves the work to the plain blit.
        if (light.IsNeeded(target, *picture.surface, params_.light))
            return light.Run(target, *picture.surface, to, picture.source, params_.light, params_.colours);

        const SurfaceFormat had = picture.surface->GetFormat(), wanted = target.GetFormat();
        const ScalerFilter filter = FindFilter(processor_.device_);
        // At equal size the scaler is used only if the device has a filter. A change of size, such
        // as 1280x720 to 1920x1080, comes here even with None.
        if (IsTwoPlane420(had) && (wanted == XRGB8888 || wanted == ARGB8888) &&
            (!to.HasSizeOf(picture.source) || filter != ScalerFilter::None)) {
            const Status status =
                processor_.scaler_.ScaleToRgb(target, *picture.surface, to, picture.source, matrix_, filter);
            if (status == Status::Ok) return status;
        }
        if (IsTwoPlane420(had) && IsTwoPlane420(wanted) && !to.HasSizeOf(picture.source)) {
            const Status status =
                processor_.scaler_.Scale(target, *picture.surface, to, picture.source, filter);
            if (status == Status::Ok) return status;
        }
        return BlitSurface(target, *picture.surface, to, picture.source, {.matrix = &matrix_});
    }

    /// One overlay and nothing special: a single draw does all.
    bool BlendAtOnce(const Picture& picture) {
        const SurfaceFormat format = target_.GetFormat();
        if (params_.overlays.size() != 1 || (format != XRGB8888 && format != ARGB8888) ||
            !IsTwoPlane420(picture.surface->GetFormat()) ||
            params_.overlays[0].surface->GetFormat() != AYUV8888)
            return false;
        const BltSample& overlay = params_.overlays[0];
        // Around a picture the program goes on with what lies there in its surface.
        const auto endsWithSurface = [&](const SurfaceRect& to, const SurfaceRect& from) {
            // With a target that begins at row 0, a destination top of 100 and a source top of 8
            // are refused, because the 8 rows above the source would show. With a source top of 0
            // there is nothing above to show.
            return !(to.top > params_.target.top && from.top > 0) &&
                   !(to.left > params_.target.left && from.left > 0);
        };
        const SurfaceRect& to = params_.Current().destination;
        if (!endsWithSurface(to, picture.source) || !endsWithSurface(overlay.destination, overlay.source))
            return false;
        return BlendToRgb(target_, params_.target, {*picture.surface, picture.source, to},
                          {*overlay.surface, overlay.source, overlay.destination}, params_.background,
                          matrix_) == Status::Ok;
    }

    /// Picture and overlays meet on a surface of the picture's kind, which then goes to the target.
    Status Compose(const Picture& picture) {
        // On NV12 two rows and two columns share their colour, so odd sizes are rounded up: 1081
        // becomes 1082, and 1080 stays.
        const auto even = [](uint32_t size) { return size + size % 2; };
        Status status = EnsureSurface(processor_.device_, processor_.canvas_, even(target_.GetWidth()),
                                      even(target_.GetHeight()), NV12);
        if (status != Status::Ok) return status;
        VideoSurface& canvas = *processor_.canvas_;
        status = Place(canvas, picture, params_.Current().destination, params_.target);
        // Overlays are blended in the order of the list, so later ones lie on top. Each round
        // first checks the step before it, which is Place in the first round; the return checks
        // the last one.
        for (const BltSample& overlay : params_.overlays) {
            if (status != Status::Ok) return status;
            status = BlendSubstream(canvas, *overlay.surface, overlay.source,
                                    {overlay.destination.left, overlay.destination.top});
        }
        // The canvas has the target's coordinates, so one rectangle serves as source and
        // destination, and nothing is scaled here.
        return status == Status::Ok ? Copy(target_, {&canvas, params_.target}, params_.target) : status;
    }

    HostVideoProcess& processor_;
    VideoSurface& target_;
    const BltParams& params_;
    const CscMatrix matrix_;
};

Status HostVideoProcess::Blt(VideoSurface& target, const BltParams& params) {
    const auto hasPicture = [](const BltSample& sample) { return sample.surface != nullptr; };
    // All pictures must have a surface, not just the current one, and so must all overlays.
    if (params.pictures.empty() || !std::ranges::all_of(params.pictures, hasPicture) ||
        !std::ranges::all_of(params.overlays, hasPicture))
        return Status::Failed;
    // Having nothing to draw is a success: the target stays untouched and nothing is submitted.
    if (IsEmpty(params.target)) return Status::Ok;
    const BltSample& sample = params.Current();
    if (IsEmpty(sample.destination) || IsEmpty(sample.source)) return Status::Ok;
    const Status status = Run(*this, target, params).Blt();
    if (status == Status::Ok) device_.MainWriter()->SubmitAndTime();
    return status;
}

}  // namespace mmd
