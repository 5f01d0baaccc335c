#include "videoproc/scaling/surface_blit.h"

#include <array>
#include <cmath>
#include <mutex>

#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/scaling/copy_plan.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/substream_blend.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

/// Converts a rectangle of a frame to lines of one field.
SurfaceRect HalfHigh(const SurfaceRect& rect) {
    return {rect.left, rect.top / 2, rect.right, rect.bottom / 2};
}

/// Blits a picture in one of the ways of `CopyPlan`, which `Run` lists. A way has a class of its own, or a
/// function below. Most functions convert the picture to a format that other programs take, and blit that.
struct SurfaceBlit {
    VideoSurface& destination;
    const ReadPicture& picture;
    const SurfaceRect& to;
    const BlitOptions& options;
    VideoSurface& source = *picture.surface;  ///< like `from`, a shorter name for a part of `picture`
    const SurfaceRect& from = picture.part;

    /// `NotSupported`: the host driver has to blit. `Failed`: it can't, as the picture is to be rotated.
    Status Run(CopyPlan::Way way) const {
        const VideoScaler* const videoScaler = options.videoScaler;
        switch (way) {
            using enum CopyPlan::Way;
            case ToFields:  // to a decode target that stores one field after the other
                return CopyToFields();
            case Weave:  // from such a target
                return WeaveFrame();
            case ByVpScalePass:  // downscales NV12 with six taps, and sharpens it
                return Resources()->vpScalePass.Run(destination, source, to, from, options.rotation);
            case ViaYuy2: return BlitViaYuy2();
            case ViaNv12: return BlitViaNv12();
            case FilterToRgb:  // with the filter that the caller has chosen for this video
                return videoScaler->scaler.ScaleToRgb(destination, source, to, from,
                                                      RgbColors(*options.matrix, options.gamma),
                                                      videoScaler->choice.filter);
            case ToRgb:  // bilinearly, or with four taps
                return ConvertToRgb(destination, source, to, from, options);
            case Repack:  // between layouts of 8-bit YUV
                return Resources()->converter.Convert(destination, source, to, from, options.rotation,
                                                      options.chromaShift);
            case RgbToPlanes: return ConvertToPlanes();
            case FilterToYuy2:  // from NV12 or P010
                return ScaleBeforePacking();
            case ViaAyuv:  // to packed targets
                return BlitViaAyuv();
            case ResampleChroma: return videoScaler->scaler.ResampleChroma(destination, source, to, from);
            case Filter:  // between two YUV or two RGB formats, with four taps or more
                return videoScaler ? FilterVideo(destination, to)
                                   : Resources()->scaler.Scale(destination, source, to, from);
            case Copy:  // the same, bilinearly if it scales
                return CopyView(PlaneRole::Frame, to, from);
            case Host: break;
        }
        return options.rotation == 0 ? Status::NotSupported : Status::Failed;
    }

    platform::Locked<BlitResources> Resources() const { return source.Device().Get<BlitResources>(); }
    /// Scales with the video's own filter, which has other weights after a downscale by `PictureReader`.
    Status FilterVideo(VideoSurface& target, const SurfaceRect& place) const {
        const auto& [scaler, choice] = *options.videoScaler;
        const DownscaleStep step = !choice.usesStepWeights ? DownscaleStep::None
                                   : picture.isSmaller     ? DownscaleStep::Later
                                                           : DownscaleStep::First;
        return scaler.Scale(target, source, place, from, choice.filter, step, options.isOpaque);
    }
    /// Copies the source to NV12, and blits that: for decode targets with one field after the other, P010 to
    /// 8-bit layouts, and RGB to packed video. Copies all of it, as filters also read pixels around the part.
    Status BlitViaNv12() const {
        OwnedSurface& copy = Resources()->copy;
        const bool isRgb = IsRgb(source.GetFormat());
        // The copy takes its matrix and chroma siting from the picture that is YUV.
        const Status status = EnsureSurface(copy, isRgb ? destination : source, source.GetWidth(),
                                            source.GetHeight(), NV12, NeedsProtection(destination, source));
        if (status != Status::Ok) return status;
        if (isRgb) copy->SetChromaSiting(ChromaSiting::Middle);  // as chroma becomes the mean of 2x2 pixels
        const SurfaceRect all = WholeRect(source);
        const Status copied = BlitRead(*copy, {&source, all}, all, {.matrix = options.matrix});
        if (copied != Status::Ok) return copied;
        // `PictureReader` couldn't prepare fields that lie one after the other, but can prepare their copy.
        return source.GetFormat() == NV12Stacked ? BlitSurface(destination, *copy, to, from, options)
                                                 : BlitRead(destination, {copy.get(), from}, to, options);
    }
    /// Copies or scales the frame or one field plane by plane.
    Status CopyView(PlaneRole role, const SurfaceRect& place, const SurfaceRect& part) const {
        SurfaceView *const target = destination.GetPlane(role), *const view = source.GetPlane(role);
        return target && view ? ScalePlanes(*target, *view, place, part, options) : Status::NotSupported;
    }
    /// Returns the conversion from RGB to the target's YUV.
    ColorConversion FromRgb() const {
        if (options.matrix && !IsToRgb(options.matrix->Conversion())) return options.matrix->Conversion();
        return InverseOf(PictureColors::UsualFor(destination).ToRgb());
    }
    /// Converts RGB to NV12 or P010: composes a frame whose only layer is the source.
    Status ConvertToPlanes() const {
        const FrameLayer layer{.kind = FrameLayer::Kind::Graphics,
                               .surface = &source,
                               .source = from,
                               .destination = ToPixels(to),
                               .unclippedSource = from,
                               .replaces = true};
        Compositor& compositor = *Resources()->compositor;
        const TargetColors colors{.tenBitsBeginWithRed = source.TenBitsBeginWithRed(), .toYuv = FromRgb()};
        return compositor.Draw(
            Resources()->plan.Make({&layer, 1}, {.target = destination, .colors = colors}, compositor));
    }
    /// Scales to NV12 with the video's own filter, which can't write packed video, and converts that to YUY2.
    /// The NV12 picture begins at an odd column if `to` does, so that the same pixels share a chroma sample.
    Status ScaleBeforePacking() const {
        OwnedSurface& planes = Resources()->planes;
        const float left = std::fmod(std::floor(to.left), 2.0f), width = std::ceil(to.right - to.left),
                    height = std::ceil(to.bottom - to.top);
        const SurfaceRect part{left, 0, left + width, height};
        Status status =
            EnsureScratch(planes, destination, static_cast<uint32_t>(part.right),
                          static_cast<uint32_t>(height), NV12, NeedsProtection(destination, source));
        if (status != Status::Ok) return status;
        status = FilterVideo(*planes, part);
        return status == Status::Ok ? BlitRead(destination, {planes.get(), part}, to) : status;
    }
    /// Scales to AYUV and blends that, to keep the pixels around `to` even if it begins within a packed pair.
    Status BlitViaAyuv() const {
        OwnedSurface& pixels = Resources()->pixels;
        const SurfaceRect all{0, 0, std::ceil(to.right - to.left), std::ceil(to.bottom - to.top)};
        Status status =
            EnsureScratch(source.Device(), pixels, static_cast<uint32_t>(all.right),
                          static_cast<uint32_t>(all.bottom), AYUV8888, NeedsProtection(destination, source));
        // Packed video has chroma at the left pixel of a pair, but the blend reads it half a pixel further
        // right. So the AYUV picture gets its chroma from half a pixel further left.
        constexpr float kToLeftPixel = -0.5f;
        if (status == Status::Ok)
            status = BlitRead(*pixels, {&source, from}, all, {.chromaShift = kToLeftPixel});
        return status == Status::Ok ? BlendSubstream(destination, *pixels, all, to) : status;
    }
    /// Scales UYVY as YUY2, which has more programs. `exchange` swaps the bytes whose order differs. Converts
    /// the target, too, to keep the pixels around `to`.
    Status BlitViaYuy2() const {
        auto& [video, target] = Resources()->exchanged;
        const auto keep = [&](OwnedSurface& kept, const VideoSurface& like) {
            return EnsureScratch(source.Device(), kept, like.GetWidth(), like.GetHeight(), YUY2,
                                 NeedsProtection(destination, source));
        };
        const auto exchange = [](VideoSurface& changed, VideoSurface& had) {
            const SurfaceRect all{0, 0, static_cast<float>(AlignUp(had.GetWidth(), 2)),
                                  static_cast<float>(had.GetHeight())};
            return ExchangeBytes(*changed.MainPlane(), *had.MainPlane(), all, all);
        };
        Status status = keep(video, source);
        if (status == Status::Ok) status = keep(target, destination);
        if (status == Status::Ok) status = exchange(*video, source);
        if (status == Status::Ok && to != WholeRect(destination)) status = exchange(*target, destination);
        if (status == Status::Ok) status = BlitSurface(*target, *video, to, from, {.fourTaps = true});
        return status == Status::Ok ? exchange(destination, *target) : Status::NotSupported;
    }
    Status WeaveFrame() const {
        SurfaceView* const frame = destination.GetPlane(PlaneRole::Frame);
        SurfaceView *const top = source.GetPlane(PlaneRole::TopField), *const bottom = source.GetPlane(
                                                                           PlaneRole::BottomField);
        return frame && top && bottom ? WeaveFields(*frame, *top, *bottom, to, from) : Status::NotSupported;
    }
    Status CopyToFields() const {
        for (const PlaneRole field : {PlaneRole::TopField, PlaneRole::BottomField}) {
            const Status status = CopyView(field, HalfHigh(to), HalfHigh(from));
            if (status != Status::Ok) return status;
        }
        return Status::Ok;
    }
};

/// Finds the way for a picture as `PictureReader` has left it, and blits it.
Status Draw(VideoSurface& destination, const ReadPicture& picture, const SurfaceRect& to,
            const BlitOptions& options) {
    return SurfaceBlit{destination, picture, to, options}.Run(
        FindWay(destination, *picture.surface, to, picture.part, options));
}

/// Lets the host driver copy or scale the picture. `given`: matrix from YUV to RGB; null: the picture's own.
Status BlitByHost(VideoSurface& destination, const ReadPicture& picture, const SurfaceRect& to,
                  const CscMatrix* given) {
    VideoSurface& source = *picture.surface;
    GpuDevice& device = source.Device();
    // The host doesn't clip rectangles.
    SurfaceRect shown = to, part = picture.part;
    ClipTogether(shown, part, WholeRect(destination));
    ClipTogether(part, shown, WholeRect(source));
    if (IsEmpty(shown) || IsEmpty(part)) return Status::Ok;
    // Earlier commands of this thread may write the source, so they are submitted before the host copies it.
    const auto writer = device.MainWriter();
    // The host writes into this stream, which has to work on protected surfaces exactly if this thread does.
    if (!writer->MatchProtection()) return Status::Failed;
    writer->SubmitCommitted();
    if (!IsYuv(source.GetFormat()) || IsYuv(destination.GetFormat()))
        return device.GetBlitModule().HostBlt(destination, source, shown, part);
    const HostColorConversion colors = (given ? *given : CscMatrix(source)).ForHost();
    source.SetColorConversion(&colors);
    const Status copied = device.GetBlitModule().HostBlt(destination, source, shown, part);
    source.SetColorConversion(nullptr);
    return copied;
}

/// Returns a colour as the elements of each plane have it, the first byte lowest, or nothing for formats that
/// can't be filled. `color` has alpha, red, green and blue, or alpha, Y, U and V, from the highest byte on.
FixedList<uint32_t, 3> ElementsOf(SurfaceFormat format, uint32_t color) {
    // The names are those for YUV; RGB has red, green and blue there.
    const uint32_t y = color >> 16 & 0xFF, u = color >> 8 & 0xFF, v = color & 0xFF;
    const uint32_t alpha = color & 0xFF000000;
    switch (format) {
        case RGB565:  // the GPU makes 16 bits of these 32
        case ARGB1555:
        case XRGB8888:
        case ARGB8888:
        case AYUV8888: return {color};
        case X8: return {y};
        case XX88: return {y | u << 8};  // two samples: Y, then U
        case X32B32G32R32F:              // the GPU converts the bytes to floats, red first
        case R16G16B16A16F: return {alpha | v << 16 | u << 8 | y};
        case NV12Tiled:
        case NV12:
        case NV12Stacked: return {y, v << 8 | u};
        case YV12: return {y, v, u};
        case YUY2: return {v << 24 | y << 16 | u << 8 | y};
        case UYVY: return {y << 24 | v << 16 | y << 8 | u};
        default: return {};
    }
}

}  // namespace

BlitResources::BlitResources(GpuDevice& device)
    : scaler(device),
      converter(device),
      vpScalePass(device),
      reader(device),
      compositor(MakeCompositor(device, UsesKernels(device))) {}

/// Clips the rectangles, lets `PictureReader` prepare the source as the plan says, and blits the result.
Status BlitSurface(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                   const SurfaceRect& from, const BlitOptions& options) {
    const std::scoped_lock turn(source.Device().GraphicsLock());
    const SurfaceFormat sourceFormat = source.GetFormat(), destinationFormat = destination.GetFormat();
    SurfaceRect shown = to, part = from;
    // Drawing clips to the target. Kernels don't, and the compositor has to know the exact rectangle.
    const bool isComposed =
        IsWindowRgb(sourceFormat) && (destinationFormat == NV12 || destinationFormat == P010);
    if ((isComposed || UsesKernels(source.Device())) && options.rotation == 0 && !IsEmpty(to)) {
        ClipTogether(shown, part, WholeRect(destination));
        if (IsEmpty(shown)) return Status::Ok;
    }
    const auto& [way, use] = PlanCopy(destination, source, to, from, options);
    const ReadPicture original{&source, part};
    // The ways listed before `Host` read the original. For `Host`, there may be a program after a downscale.
    if (way < CopyPlan::Way::Host) return BlitRead(destination, original, shown, options);
    const ReadPicture read = source.Device().Get<BlitResources>()->reader.Read(source, part, shown, use);
    BlitOptions last = options;
    // Without a matrix, the picture's size decides: that of the original, not of a downscaled copy.
    const CscMatrix matrix = options.matrix ? *options.matrix : CscMatrix(source);
    if (IsYuv(sourceFormat) && IsRgb(destinationFormat)) last.matrix = &matrix;
    // Applications can ask that a picture isn't improved; then it doesn't get the better filter, either.
    // `ToRgb` also follows where `FilterToRgb` fails.
    if (way == CopyPlan::Way::ToRgb || way == CopyPlan::Way::FilterToRgb)
        last.fourTaps &= !PictureFlags(source).isBypassed;
    const Status status = BlitRead(destination, read, shown, last);
    // Separate chroma has only one program. If that fails, as without memory, blit the original picture.
    return status == Status::Ok || !read.chromaOverride ? status
                                                        : BlitRead(destination, original, shown, last);
}

/// Tries the library's programs, and then the host.
Status BlitRead(VideoSurface& destination, const ReadPicture& picture, const SurfaceRect& to,
                const BlitOptions& given) {
    VideoSurface& source = *picture.surface;
    const std::scoped_lock turn(source.Device().GraphicsLock());
    destination.MarkWritten();
    BlitOptions options = given;
    options.chromaOverride = picture.chromaOverride;
    options.fourTaps &= !picture.chromaOverride;
    Status status = Draw(destination, picture, to, options);
    if (status != Status::Ok && options.videoScaler) {  // its tables may lack memory
        options.videoScaler = nullptr;
        status = Draw(destination, picture, to, options);
    }
    if (status == Status::Ok || options.rotation != 0) return status;
    // The host would read wrong bytes of separate chroma and of layouts that the library has computed itself.
    if (options.chromaOverride || source.HasOwnLayout() || destination.HasOwnLayout()) return Status::Failed;
    return BlitByHost(destination, picture, to, options.matrix);
}

Status BlitSurface(VideoSurface& destination, VideoSurface& source, const BlitOptions& options) {
    return BlitSurface(destination, source, WholeRect(destination), WholeRect(source), options);
}

Status FillByDrawing(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) {
    const auto colors = ElementsOf(surface.GetFormat(), color);
    if (colors.empty()) return Status::Failed;
    const auto fill = [&](PlaneRole role, const SurfaceRect& part) {
        SurfaceView* const view = surface.GetPlane(role);
        Status status = view ? Status::Ok : Status::Failed;
        for (size_t i = 0; i < colors.size() && status == Status::Ok; ++i) {
            const HwSurface* const plane = view->GetPlaneResource(i);
            status = plane ? FillPlane(*plane, plane->ScaleRectToSurface(part), colors[i]) : Status::Failed;
        }
        return status;
    };
    if (surface.GetFormat() != NV12Stacked) return fill(PlaneRole::Frame, rect);
    // This format stores one field after the other.
    const Status status = fill(PlaneRole::TopField, HalfHigh(rect));
    return status == Status::Ok ? fill(PlaneRole::BottomField, HalfHigh(rect)) : status;
}

}  // namespace mmd
