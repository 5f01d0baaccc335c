#include "videoproc/scaling/surface_blit.h"

#include <array>
#include <cmath>
#include <mutex>

#include "gpu/packet_writer.h"
#include "gpu/surface_marks.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "videoproc/common/kept_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/scaling/rgb_conversion.h"
#include "videoproc/scaling/substream_blend.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

constexpr bool ComposesPlanes(SurfaceFormat format) { return format == NV12 || format == P010; }
/// With all components of a pixel side by side.
bool IsAnyRgb(SurfaceFormat format) { return IsWindowRgb(format) || format == R16G16B16A16F; }
constexpr bool IsPackedOrPlanar(SurfaceFormat format) { return format == YV12 || IsPacked(format); }

SurfaceRect HalfHigh(const SurfaceRect& rect) {
    return {rect.left, rect.top / 2, rect.right, rect.bottom / 2};
}

class SurfaceBlit {
public:
    SurfaceBlit(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                const SurfaceRect& from, const BlitOptions& options)
        : destination_(destination),
          source_(source),
          to_(to),
          from_(from),
          options_(options),
          had_(source.GetFormat()),
          wanted_(destination.GetFormat()) {}

    /// `NotSupported` when only the host can do it.
    Status Run() const {
        if (options_.rotation != 0 && !options_.isByHost && !CanTurn()) return Status::Failed;
        if (wanted_ == NV12Stacked && (had_ == NV12 || had_ == NV12Stacked)) return CopyToFields();
        if (had_ == NV12Stacked) {
            const bool isWoven = (wanted_ == NV12Tiled || wanted_ == NV12) && to_.HasSizeOf(from_);
            return isWoven && options_.rotation == 0 ? Weave() : RunWithCopy();
        }
        if (options_.isByHost) return IsRepacking() ? Convert() : Status::NotSupported;
        if (IsScaledUyvy()) return ScaleUyvy();
        if (ShrinksByPhases())
            return Parts()->phaseScaler.Run(destination_, source_, to_, from_, options_.rotation);
        return RunWithPart();
    }

private:
    /// Filters may see all of the source.
    Status RunWhole() const {
        if (IsYuvToRgb()) return ConvertToRgb(destination_, source_, to_, from_, ToRgbOptions());
        if (IsRepacking()) return Convert();
        if (IsRepackingDeep()) return RunWithCopy();
        if (IsRgbToPlanes()) return ConvertToPlanes(source_, from_);
        if (IsScaledPacked()) return ScalePacked();
        return IsCopy() ? CopyFrame() : Status::NotSupported;
    }
    platform::Locked<BlitParts> Parts() const { return source_.Device().Get<BlitParts>(); }
    bool Shrinks() const {
        const auto [across, down] = RatiosOf(to_, from_, options_.rotation);
        return across > 1 || down > 1;
    }
    /// GPUs without these programs have their usual filters.
    bool ShrinksByPhases() const {
        return options_.shrinksByPhases && Shrinks() && had_ == NV12 &&
               (wanted_ == NV12 || wanted_ == YUY2 || wanted_ == YV12) &&
               source_.Device().Get<ShaderLibrary>().HasProgram(passes::kScaleLumaByPhases.shader);
    }
    bool IsRgbToPlanes() const { return ComposesPlanes(wanted_) && IsWindowRgb(had_); }
    bool IsCopy() const {
        return (had_ == wanted_ && IsAnyRgb(had_)) || (IsPlainRgb(had_) && IsPlainRgb(wanted_)) ||
               (IsTwoPlane420(had_) && IsTwoPlane420(wanted_));
    }
    /// Luma and chroma of packed pictures can't be scaled where they lie, and the host copies them in pairs.
    bool MovesPixels() const {
        return IsPacked(had_) && IsPacked(wanted_) && options_.rotation == 0 &&
               !(had_ == wanted_ && to_.HasSizeOf(from_) && HasWholeWords(destination_, to_, from_));
    }
    bool IsScaledPacked() const {
        return TakesSubstreams(source_.Device().Adapter(), wanted_) &&
               (MovesPixels() || (wanted_ == UYVY && IsTwoPlane420(had_) && options_.rotation == 0));
    }
    /// Few programs know UYVY.
    bool IsScaledUyvy() const { return had_ == UYVY && wanted_ == UYVY && MovesPixels(); }
    /// Kernels that convert know where the part begins, but not those that make it smaller before.
    bool SeesOthers() const {
        const bool isDrawn = source_.Device().Get<ShaderLibrary>().HasProgram(passes::kNv12ToRgb.shader);
        const bool isConverted = IsYuvToRgb() || IsRepacking() || IsRepackingDeep();
        return (isDrawn || !isConverted || Shrinks()) &&
               mmd::SeesOthers(destination_, to_, source_, from_, options_.rotation);
    }
    Status RunWithPart() const {
        const ReadPicture read = Parts()->reader.Read(
            source_, from_, to_,
            {.isProtected = NeedsProtection(destination_, source_),
             .seesOthers = !options_.isAlone && SeesOthers(),
             .isLast =
                 (options_.isSmooth || IsYuvToRgb()) && !(IsTwoPlane420(had_) && IsTwoPlane420(wanted_)),
             .hasPixels = IsYuvToRgb(),
             .keepsAlpha = IsRgbOfEightBits(wanted_) && wanted_ != XRGB8888 && !options_.isOpaque,
             .rotation = options_.rotation,
             .siting = destination_.GetChromaSiting().TurnedBack(options_.rotation)});
        if (read.surface == &source_) return RunWhole();
        if (IsRgbToPlanes()) return ConvertToPlanes(*read.surface, read.part);
        // Sizes tell how colours are meant.
        const CscMatrix matrix = options_.matrix ? *options_.matrix : CscMatrix(source_);
        BlitOptions options = IsYuvToRgb() ? ToRgbOptions() : options_;
        if (IsYuvToRgb()) options.matrix = &matrix;
        if (read.colors) options.isSmooth = false;
        options.colors = read.colors;
        options.isAlone = true;
        return SurfaceBlit(destination_, *read.surface, to_, read.part, options).RunWhole();
    }
    bool IsYuvToRgb() const {
        return IsWindowRgb(wanted_) && (IsTwoPlane420(had_) || IsPackedOrPlanar(had_));
    }
    bool CanTurn() const {
        return IsRepacking() || IsRepackingDeep() || IsYuvToRgb() ||
               (had_ == XRGB8888 && wanted_ == XRGB8888);
    }
    bool IsRepacking() const {
        return (wanted_ == AYUV8888 && (had_ == NV12 || IsPackedOrPlanar(had_))) ||
               (had_ == NV12 && (wanted_ == YV12 || wanted_ == YUY2));
    }
    bool IsRepackingDeep() const {
        return had_ == P010 && (wanted_ == YUY2 || wanted_ == YV12 || wanted_ == AYUV8888);
    }
    /// Pictures that a program of the application's has made are shown without the better filters.
    BlitOptions ToRgbOptions() const {
        BlitOptions options = options_;
        options.isSmooth &= !SurfaceMarks(source_).isReady;
        return options;
    }
    Status Convert() const {
        return Parts()->converter.Convert(destination_, source_, to_, from_, options_.rotation,
                                          options_.colorsRight);
    }
    /// Of pictures whose fields lie apart or that have more depth than the programs know. All of it becomes
    /// NV12 first, as filters see what surrounds the part.
    Status RunWithCopy() const {
        OwnedSurface& copy = Parts()->copy;
        Status status = KeepSurface(source_.Device(), copy, source_.GetWidth(), source_.GetHeight(), NV12,
                                    NeedsProtection(destination_, source_));
        if (status != Status::Ok) return status;
        copy->SetChromaSiting(source_.GetChromaSiting());
        const SurfaceRect all = WholeRect(source_);
        status = SurfaceBlit(*copy, source_, all, all, {}).Run();
        return status == Status::Ok ? SurfaceBlit(destination_, *copy, to_, from_, options_).Run() : status;
    }
    Status Copy(PlaneRole role, const SurfaceRect& to, const SurfaceRect& from) const {
        SurfaceView *const target = destination_.GetPlane(role), *const source = source_.GetPlane(role);
        return target && source ? ScalePlanes(*target, *source, to, from, options_) : Status::NotSupported;
    }
    Status CopyFrame() const {
        const bool hasFilter = !IsAnyRgb(had_) || (IsPlainRgb(had_) && IsPlainRgb(wanted_) &&
                                                   options_.rotation == 0 && !to_.HasSizeOf(from_));
        return options_.isSmooth && hasFilter ? Parts()->scaler.Scale(destination_, source_, to_, from_)
                                              : Copy(PlaneRole::Frame, to_, from_);
    }
    ColorConversion FromRgb() const {
        if (options_.matrix && !IsToRgb(options_.matrix->Conversion())) return options_.matrix->Conversion();
        // Whoever shows the picture takes its colours for those of its size.
        return InverseOf(PictureColors::UsualFor(destination_).ToRgb());
    }
    /// Of the source, or of what was cut out of it.
    Status ConvertToPlanes(VideoSurface& part, const SurfaceRect& from) const {
        const FrameLayer picture{.kind = FrameLayer::Kind::Plane,
                                 .surface = &part,
                                 .source = from,
                                 .destination = ToPixels(to_),
                                 .wholeSource = from,
                                 .rotation = options_.rotation,
                                 .replaces = true};
        Compositor& compositor = *Parts()->compositor;
        const TargetColors colors{.tenBitsBeginWithRed = source_.BeginsWithRed(), .toYuv = FromRgb()};
        return compositor.Draw(
            Parts()->plan.Make({&picture, 1}, {.target = destination_, .colors = colors}, compositor));
    }
    /// As pixels with colours of their own, which then lie over all that was there.
    Status ScalePacked() const {
        OwnedSurface& pixels = Parts()->pixels;
        const SurfaceRect all{0, 0, std::ceil(to_.right - to_.left), std::ceil(to_.bottom - to_.top)};
        Status status =
            KeepRoom(source_.Device(), pixels, static_cast<uint32_t>(all.right),
                     static_cast<uint32_t>(all.bottom), AYUV8888, NeedsProtection(destination_, source_));
        // Pairs get the colour from between their pixels, where that of the left one belongs.
        if (status == Status::Ok)
            status =
                SurfaceBlit(*pixels, source_, all, from_, {.colorsRight = -0.5f, .isAlone = options_.isAlone})
                    .Run();
        return status == Status::Ok ? BlendSubstream(destination_, *pixels, all, to_) : status;
    }
    /// As YUY2, which more programs know.
    Status ScaleUyvy() const {
        auto& [picture, target] = Parts()->exchanged;
        const auto keep = [&](OwnedSurface& kept, const VideoSurface& like) {
            return KeepRoom(source_.Device(), kept, like.GetWidth(), like.GetHeight(), YUY2,
                            NeedsProtection(destination_, source_));
        };
        const auto exchange = [](VideoSurface& to, VideoSurface& from) {
            const SurfaceRect all{0, 0, static_cast<float>(AlignUp(from.GetWidth(), 2)),
                                  static_cast<float>(from.GetHeight())};
            return ExchangeBytes(*to.MainPlane(), *from.MainPlane(), all, all);
        };
        Status status = keep(picture, source_);
        if (status == Status::Ok) status = keep(target, destination_);
        if (status == Status::Ok) status = exchange(*picture, source_);
        if (status == Status::Ok && to_ != WholeRect(destination_)) status = exchange(*target, destination_);
        if (status == Status::Ok)
            status =
                BlitSurface(*target, *picture, to_, from_, {.isSmooth = true, .isAlone = options_.isAlone});
        return status == Status::Ok ? exchange(destination_, *target) : Status::NotSupported;
    }
    Status Weave() const {
        SurfaceView* const frame = destination_.GetPlane(PlaneRole::Frame);
        SurfaceView *const top = source_.GetPlane(PlaneRole::TopField), *const bottom = source_.GetPlane(
                                                                            PlaneRole::BottomField);
        return frame && top && bottom ? WeaveFields(*frame, *top, *bottom, to_, from_) : Status::NotSupported;
    }
    Status CopyToFields() const {
        for (const PlaneRole field : {PlaneRole::TopField, PlaneRole::BottomField}) {
            const Status status = Copy(field, HalfHigh(to_), HalfHigh(from_));
            if (status != Status::Ok) return status;
        }
        return Status::Ok;
    }

    VideoSurface& destination_;
    VideoSurface& source_;
    const SurfaceRect& to_;
    const SurfaceRect& from_;
    const BlitOptions& options_;
    const SurfaceFormat had_;
    const SurfaceFormat wanted_;
};

}  // namespace

BlitParts::BlitParts(GpuDevice& device)
    : scaler(device),
      converter(device),
      phaseScaler(device),
      reader(device),
      compositor(MakeCompositor(device, UsesKernels(device))) {}

Status BlitSurface(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                   const SurfaceRect& from, const BlitOptions& options) {
    const std::scoped_lock turn(source.Device().GraphicsLock());
    destination.MarkWritten();
    SurfaceRect shown = to, part = from;
    // Programs that draw leave out what lies beside the target. Kernels would work through all of it, and
    // compositions count pixels in integers.
    const bool isComposed = IsWindowRgb(source.GetFormat()) && ComposesPlanes(destination.GetFormat());
    if ((isComposed || UsesKernels(source.Device())) && options.rotation == 0 && !IsEmpty(to)) {
        ClipTogether(shown, part, WholeRect(destination));
        if (IsEmpty(shown)) return Status::Ok;
    }
    const Status status = SurfaceBlit(destination, source, shown, part, options).Run();
    if (status == Status::Ok || options.rotation != 0) return status;
    // The host would read the wrong bytes.
    if (options.colors || source.HasPlaneDescriptors() || destination.HasPlaneDescriptors())
        return Status::Failed;
    // Nor does it know where a surface ends.
    shown = to;
    part = from;
    ClipTogether(shown, part, WholeRect(destination));
    ClipTogether(part, shown, WholeRect(source));
    if (IsEmpty(shown) || IsEmpty(part)) return Status::Ok;
    GpuDevice& device = source.Device();
    const auto writer = device.MainWriter();
    if (!writer->FollowThread()) return Status::Failed;
    writer->SubmitAndTime();
    if (!IsYuv(source.GetFormat()) || IsYuv(destination.GetFormat()))
        return device.GetBlitModule().HostBlt(destination, source, shown, part);
    const HostColorConversion colors = (options.matrix ? *options.matrix : CscMatrix(source)).ForHost();
    source.SetColorConversion(&colors);
    const Status copied = device.GetBlitModule().HostBlt(destination, source, shown, part);
    source.SetColorConversion(nullptr);
    return copied;
}

Status BlitSurface(VideoSurface& destination, VideoSurface& source, const BlitOptions& options) {
    return BlitSurface(destination, source, WholeRect(destination), WholeRect(source), options);
}

Status FillByDrawing(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) {
    const uint32_t y = color >> 16 & 0xFF, u = color >> 8 & 0xFF, v = color & 0xFF;
    const uint32_t alpha = color & 0xFF000000;
    // By plane, as the bytes of an element.
    std::array<uint32_t, 3> colors{color, 0, 0};
    size_t planes = 1;
    switch (surface.GetFormat()) {
        case XRGB8888:
        case ARGB8888:
        case RGB565:
        case ARGB1555:
        case AYUV8888:
            break;
        case X8:
            colors[0] = y;
            break;
        case XX88:
            colors[0] = y | (color & 0xFF00);
            break;
        case X32B32G32R32F:
        case R16G16B16A16F:
            colors[0] = alpha | v << 16 | u << 8 | y;
            break;
        case NV12Tiled:
        case NV12:
        case NV12Stacked:
            colors = {y, v << 8 | u, 0};
            planes = 2;
            break;
        case YV12:
            colors = {y, v, u};
            planes = 3;
            break;
        case YUY2:
            colors[0] = v << 24 | y << 16 | u << 8 | y;
            break;
        case UYVY:
            colors[0] = y << 24 | v << 16 | y << 8 | u;
            break;
        default:
            return Status::Failed;
    }
    const bool isStacked = surface.GetFormat() == NV12Stacked;
    const auto fill = [&](PlaneRole role, const SurfaceRect& part) {
        SurfaceView* const view = surface.GetPlane(role);
        Status status = view ? Status::Ok : Status::Failed;
        for (size_t i = 0; i < planes && status == Status::Ok; ++i) {
            const HwSurface* const plane = view->GetPlaneResource(i);
            status = plane ? FillPlane(*plane, plane->ScaleRectToSurface(part), colors[i]) : Status::Failed;
        }
        return status;
    };
    if (!isStacked) return fill(PlaneRole::Frame, rect);
    const Status status = fill(PlaneRole::TopField, HalfHigh(rect));
    return status == Status::Ok ? fill(PlaneRole::BottomField, HalfHigh(rect)) : status;
}

}  // namespace mmd
