#include "videoproc/blit/host_video_process.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "capability/quality_manager.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/perf_scope.h"
#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"
#include "videoproc/blit/blit_record.h"
#include "videoproc/blit/blit_texts.h"
#include "videoproc/blit/clip_params.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/features/enhance/whole_words.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/scaling/picture_part.h"
#include "videoproc/scaling/rect_bands.h"
#include "videoproc/scaling/substream_blend.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kVideoBlits = 1;  ///< a toss point: developers measure what is left without them

/// The order of its colours makes no difference to what a target shows.
bool ShowsRgb(const VideoSurface& target) {
    return IsRgb(target.GetFormat()) || IsRgbOfEightBits(target.GetFormat());
}

/// The filter that the device's pictures are scaled with. `isForced`: some filter has to be there.
ScalerFilter FindFilter(const GpuDevice& device, bool isForced) {
    using enum ScalerFilter;
    const AdapterCore& adapter = device.Adapter();
    const uint32_t modes =
        adapter.Tweaks().GetUInt("ScalerModes", adapter.Quality().QueryCurrent(VqFeature::Scaling));
    if ((modes & 0x60) != 0) return Adaptive;
    constexpr std::array<std::pair<uint32_t, ScalerFilter>, 4> kBits{
        {{0x10, Taps88}, {0x8, Taps84}, {0x4, Taps44}, {0x2, Taps22}}};
    for (const auto& [bit, filter] : kBits)
        if ((modes & bit) != 0) return filter;
    // These have no program for the plain filter.
    if (adapter.Variant() < GpuVariant::Gpu143a) return None;
    return (modes & 1) != 0 || isForced ? Taps44 : Taps22;
}

}  // namespace

/// One blit.
class HostVideoProcess::Run {
public:
    Run(GpuDevice& device, Stages& stages, VideoSurface& target, const BltParams& params)
        : device_(device),
          stages_(stages),
          target_(target),
          params_(params),
          isFull_(HasFullYuv(params)),
          matrix_(FindMatrix(target, params)),
          hasBeenShown_(!params.pictures.empty() && ComesFromBlit(*params.Current().surface)),
          rates_(params.rates) {
        const ColorConversion full = ToFullRgb(matrix_.Conversion());
        // Under overlays, pictures of RGB are YUV for a while.
        const bool isYuv = params.pictures.empty() || !params.overlays.empty() ||
                           IsYuv(params.Current().surface->GetFormat());
        if (params.light.source || full == matrix_.Conversion() || !isYuv ||
            !IsPlainRgb(target.GetFormat()) || GetOutputGamma(device) == 1)
            return;
        // Programs raise RGB to the display's gamma after they convert it.
        matrix_ = ForPicture(CscMatrix(device, full, AdjustmentOf(params)));
        getsRangeLast_ = true;
    }

    Status Blt() {
        const Status status = Draw();
        return status == Status::Ok && getsRangeLast_ ? LimitRange() : status;
    }

private:
    Status Draw() {
        if (!IsPictureShown()) {
            // What adjusts pictures leaves texts alone.
            matrix_ = PlainMatrix();
            areColorsSettled_ = true;
            return Compose({});
        }
        const BltSample& sample = params_.Current();
        Picture picture{sample.surface, sample.source};
        Status status = MakeFrame(picture);
        // Films at another rate are made of their last pictures, of which other parts may have been shown.
        const SurfaceRect part =
            rates_.IsWanted() || rates_.mayBegin ? WholeRect(*picture.surface) : picture.source;
        if (status == Status::Ok) status = stages_.enhancements.Run(picture.surface, part, params_, target_);
        if (status == Status::Ok && !hasBeenShown_)
            status = stages_.rates.Convert(picture.surface, ShownPicture(params_), rates_);
        if (status == Status::Ok) status = LeaveOthersOut(picture);
        if (status == Status::Ok) status = Enlarge(picture);
        if (status == Status::Ok && !params_.overlays.empty()) status = SettleColors(picture);
        if (status != Status::Ok) return status;
        const bool blendsInYuv = !params_.overlays.empty() && IsPlainRgb(target_.GetFormat()) &&
                                 !stages_.light.IsNeeded(target_, *picture.surface, params_.light);
        if (blendsInYuv && (BlendAtOnce(picture) || BlendInPixels(picture))) return Status::Ok;
        return Compose(picture);
    }
    /// Grey over all of it brings black to 16 and white to 235.
    Status LimitRange() {
        constexpr uint32_t kSide = 2, kGrey = 0x24717171;
        Status status = KeepSurface(device_, stages_.grey, kSide, kSide, ARGB8888, target_.IsProtected());
        if (status == Status::Ok) status = FillSurface(*stages_.grey, kGrey);
        return status == Status::Ok
                   ? BlendOnPixels(target_, *stages_.grey, WholeRect(*stages_.grey), params_.target)
                   : status;
    }

    static ColorAdjustment AdjustmentOf(const BltParams& params) {
        return {.application = &params.colors, .usesUserColors = true};
    }
    static bool HasFullYuv(const BltParams& params) {
        return !params.light.source && !params.pictures.empty() &&
               params.Current().format.range == RgbRange::Full &&
               IsYuv(params.Current().surface->GetFormat());
    }
    CscMatrix FindMatrix(const VideoSurface& target, const BltParams& params) const {
        const ColorAdjustment adjustment = AdjustmentOf(params);
        if (params.light.source) return {target.Device(), params.light.source->ToRgb(), adjustment};
        const PictureFormat had = params.pictures.empty() ? PictureFormat() : params.Current().format;
        return ForPicture({params.pictures.empty() ? target : *params.Current().surface, adjustment,
                           params.format.range,
                           had.matrix != TransferMatrix::Unspecified ? had.matrix : params.format.matrix});
    }
    CscMatrix ForPicture(const CscMatrix& usual) const { return isFull_ ? usual.FromFullYuv() : usual; }
    /// For what lies over the picture and beside it.
    CscMatrix PlainMatrix() const { return CscMatrix(matrix_.Conversion()); }
    bool IsPictureShown() const {
        return !params_.pictures.empty() && !IsEmpty(params_.Current().destination) &&
               !IsEmpty(params_.Current().source);
    }
    /// RGB comes out adjusted by its matrix.
    bool AdjustsYuv() const {
        constexpr ColorControls kNotGiven{.contrast = 0, .saturation = 0};
        return !areColorsSettled_ && !ShowsRgb(target_) && params_.colors != kNotGiven &&
               params_.colors != ColorControls{};
    }

    /// Programs adjust YUV around the black of the usual range.
    ColorControls ColorsOfYuv() const {
        constexpr float kBlack = 16;
        ColorControls colors = params_.colors;
        if (isFull_) colors.brightness += kBlack * (colors.contrast - 1);
        return colors;
    }

    /// The frame that is due, if the sample has fields, and less noise.
    Status MakeFrame(Picture& picture) {
        const CadenceSettings settings = ReadCadenceSettings(FeatureSettings(device_), device_, params_);
        const Status status = stages_.frameMaker.Process(picture.surface, params_, settings);
        const std::optional<FilmCadence>& film = stages_.frameMaker.Film();
        rates_.mayBegin = settings.finds24 || settings.finds30;
        // Frames that repeat the pictures of a film make room for those between them.
        if (film && rates_.cadence == Cadence::None) {
            rates_.cadence =
                film->kind == FilmCadence::Kind::Film24 ? Cadence::FiveForTwo : Cadence::TwoForOne;
            rates_.phase = film->phase;
        }
        return status;
    }

    /// Filters are told where a part ends, but not where it begins.
    Status LeaveOthersOut(Picture& picture) {
        if (!BeginsInside(*picture.surface, picture.source) ||
            !MixesPixels(target_, params_.Current().destination, *picture.surface, picture.source))
            return Status::Ok;
        return CutOut(picture.surface, picture.source, stages_.part,
                      NeedsProtection(target_, *picture.surface));
    }

    /// Scales the picture and gives it details that scaling alone doesn't bring.
    Status Enlarge(Picture& picture) {
        const FeatureSettings settings(device_);
        const SurfaceRect &from = picture.source, &to = params_.Current().destination;
        const float width = to.right - to.left, height = to.bottom - to.top;
        if (picture.surface->GetFormat() != NV12 || hasBeenShown_ || !SuperResolution::IsWanted(settings))
            return Status::Ok;
        // For the largest screens, details come before scaling.
        constexpr float kWidest = 5376, kHighest = 3328;
        SurfaceRect all{0, 0, from.right - from.left, from.bottom - from.top};
        if (width <= std::max(all.right, kWidest) && height <= std::max(all.bottom, kHighest))
            all = {0, 0, width, height};
        if (all.right < 1 || all.bottom < 1) return Status::Ok;
        Status status = KeepSurface(device_, stages_.enlarged,
                                    static_cast<uint32_t>(AlignUp(static_cast<uint32_t>(all.right), 4)),
                                    static_cast<uint32_t>(AlignUp(static_cast<uint32_t>(all.bottom), 2)),
                                    NV12, NeedsProtection(target_, *picture.surface));
        if (status != Status::Ok) return status;
        VideoSurface& enlarged = *stages_.enlarged;
        enlarged.SetChromaSiting(picture.surface->GetChromaSiting());
        if (ScaleWell(enlarged, picture, all, !all.HasSizeOf(from)) != Status::Ok)
            status = BlitSurface(enlarged, *picture.surface, all, from);
        const float ratio = std::max(width / (from.right - from.left), height / (from.bottom - from.top));
        for (uint32_t i = 0; i < 2 && status == Status::Ok; ++i)
            status = ExtendPicture(*FindPlane(enlarged, i), static_cast<uint32_t>(all.right) >> i,
                                   static_cast<uint32_t>(all.bottom) >> i);
        if (status == Status::Ok)
            status = stages_.superResolution.Enhance(
                enlarged, ReadSuperResolution(settings, enlarged.GetWidth(), ratio, params_.CurrentRange()));
        picture = {&enlarged, all};
        return status;
    }

    /// Texts share the matrix of the picture, but neither its range nor what adjusts it.
    Status SettleColors(Picture& picture) {
        const SurfaceFormat format = picture.surface->GetFormat();
        const bool toRgb = ShowsRgb(target_);
        if (stages_.light.IsNeeded(target_, *picture.surface, params_.light)) return Status::Ok;
        ColorControls colors = toRgb          ? ColorsOf(device_, AdjustmentOf(params_))
                               : AdjustsYuv() ? ColorsOfYuv()
                                              : ColorControls{};
        if (toRgb) {
            colors.brightness *= colors.contrast;  // which comes last there
            matrix_ = PlainMatrix();
        }
        areColorsSettled_ = true;
        constexpr float kLuma = 219.0f / 255, kChroma = 224.0f / 255;
        if (toRgb && isFull_) {
            colors.brightness += 16 * kLuma * colors.contrast;
            colors.contrast *= kLuma;
            colors.saturation *= kChroma / kLuma;
        }
        const bool isKnown = IsTwoPlane420(format) || IsPacked(format);
        return isKnown && colors != ColorControls{} ? Adjust(picture, colors) : Status::Ok;
    }

    /// One overlay and nothing special: a single draw does all. It has no filters, so pictures that would get
    /// one without the overlay go another way.
    bool BlendAtOnce(const Picture& picture) {
        if (params_.overlays.size() != 1 || !IsNv12Layout(picture.surface->GetFormat()) ||
            params_.overlays[0].surface->GetFormat() != AYUV8888 ||
            picture.surface->GetChromaSiting() != ChromaSiting::Middle || IsFilteredToRgb(picture))
            return false;
        const BltSample& overlay = params_.overlays[0];
        // Around a picture the program goes on with what lies there in its surface.
        const auto endsWithSurface = [&](const SurfaceRect& to, const SurfaceRect& from) {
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

    /// The picture goes through the programs that it has without overlays, but its pixels stay YUV until
    /// these lie over it.
    bool BlendInPixels(const Picture& picture) {
        if (!TakesOverlays(picture.surface->GetFormat())) return false;
        const SurfaceRect& shown = params_.target;
        const uint32_t width = SizeOf(shown.left, shown.right), height = SizeOf(shown.top, shown.bottom);
        const SurfaceRect all{0, 0, static_cast<float>(width), static_cast<float>(height)};
        if (KeepRoom(device_, stages_.colors, width, height, ARGB8888,
                     NeedsProtection(target_, *picture.surface)) != Status::Ok)
            return false;
        VideoSurface& colors = *stages_.colors;
        return Fill(colors, picture, {-shown.left, -shown.top}) == Status::Ok &&
               ConvertPixelsToRgb(target_, colors, shown, all, matrix_) == Status::Ok;
    }
    bool HoldsYuv(const VideoSurface& surface) const {
        return !ShowsRgb(surface) || &surface == stages_.colors.get();
    }

    /// Puts the picture on the target, with the background around it. Overlays meet it there if they can, or
    /// else on a surface of the picture's kind, which then goes to the target.
    Status Compose(const Picture& picture) {
        const SurfaceFormat had = picture.surface ? picture.surface->GetFormat() : target_.GetFormat();
        const SurfaceFormat wanted = target_.GetFormat();
        const bool blendsThere = had == wanted && TakesOverlays(wanted) && !AdjustsYuv();
        if (params_.overlays.empty() || blendsThere) return Fill(target_, picture);

        // It holds what is shown and nothing else. Pixels that share their chroma on the target also share it
        // there, and an odd one stands alone at the end only if it does so on the target. Where pixels are
        // copied one by one, it ends with a whole element of chroma.
        const SurfaceRect& shown = params_.target;
        const uint32_t width = SizeOf(shown.left, shown.right), height = SizeOf(shown.top, shown.bottom);
        const bool keepsChroma = !ShowsRgb(target_) && HasWholeWords(target_, shown, shown);
        const bool sharesLines = keepsChroma && IsTwoPlane420(wanted);
        const uint32_t left = (keepsChroma ? static_cast<uint32_t>(shown.left) : width) % 2,
                       top = (sharesLines ? static_cast<uint32_t>(shown.top) : height) % 2;
        const SurfaceRect part{static_cast<float>(left), static_cast<float>(top),
                               static_cast<float>(left + width), static_cast<float>(top + height)};
        const auto endOf = [](uint32_t pixels, float edge, uint32_t size) {
            return edge == static_cast<float>(size) ? pixels : static_cast<uint32_t>(AlignUp(pixels, 2));
        };
        Status status =
            KeepRoom(device_, stages_.canvas, endOf(left + width, shown.right, target_.GetWidth()),
                     endOf(top + height, shown.bottom, target_.GetHeight()), TakesOverlays(had) ? had : NV12,
                     target_.IsProtected());
        if (status != Status::Ok) return status;
        VideoSurface& canvas = *stages_.canvas;
        status = Fill(canvas, picture, {part.left - shown.left, part.top - shown.top});
        return status == Status::Ok ? Copy(target_, {&canvas, part}, shown) : status;
    }
    static uint32_t SizeOf(float first, float last) {
        return static_cast<uint32_t>(std::ceil(last) - std::floor(first));
    }
    bool TakesOverlays(SurfaceFormat format) const { return TakesSubstreams(device_.Adapter(), format); }

    /// `offset`: from the target's pixels to those of the surface.
    Status Fill(VideoSurface& surface, const Picture& picture, const std::array<float, 2>& offset = {}) {
        const auto moved = [&](const SurfaceRect& rect) {
            const auto& [x, y] = offset;
            return SurfaceRect{rect.left + x, rect.top + y, rect.right + x, rect.bottom + y};
        };
        const SurfaceRect to = picture.surface ? moved(params_.Current().destination) : SurfaceRect{};
        Status status = FillAround(surface, moved(params_.target), to);
        if (status == Status::Ok && picture.surface) status = Copy(surface, picture, to);
        for (const BltSample& overlay : params_.overlays) {
            if (status != Status::Ok) return status;
            if (!IsEmpty(overlay.source) && !IsEmpty(overlay.destination))
                status = Lay(surface, overlay, moved(overlay.destination));
        }
        return status;
    }
    /// Kernels don't scale what they blend, so overlays of another size come to them in that of the target.
    /// Programs that draw do, but also see what lies beside a part.
    Status Lay(VideoSurface& surface, const BltSample& overlay, const SurfaceRect& to) {
        const SurfaceRect& from = overlay.source;
        const SurfaceRect part{std::floor(from.left), std::floor(from.top), std::ceil(from.right),
                               std::ceil(from.bottom)};
        const bool hasPixels = IsRgb(surface.GetFormat());
        const bool isScaledThere = hasPixels || ScalesSubstreams(surface);
        const auto blend = hasPixels ? BlendOnPixels : BlendSubstream;
        const bool isWhole = part.HasSizeOf(WholeRect(*overlay.surface));
        if (to.HasSizeOf(from) || (isScaledThere && isWhole))
            return blend(surface, *overlay.surface, from, to);
        const SurfaceRect& size = isScaledThere ? part : to;
        const SurfaceRect all{0, 0, std::ceil(size.right - size.left), std::ceil(size.bottom - size.top)};
        Status status = KeepRoom(device_, stages_.overlay, static_cast<uint32_t>(all.right),
                                 static_cast<uint32_t>(all.bottom), overlay.surface->GetFormat());
        if (status != Status::Ok) return status;
        VideoSurface& kept = *stages_.overlay;
        status =
            ScalePlane(*kept.MainPlane(), *overlay.surface->MainPlane(), all, isScaledThere ? part : from);
        if (status != Status::Ok) return status;
        const SurfaceRect inPart{from.left - part.left, from.top - part.top, from.right - part.left,
                                 from.bottom - part.top};
        return blend(surface, kept, isScaledThere ? inPart : all, to);
    }

    Status FillAround(VideoSurface& surface, const SurfaceRect& outer, const SurfaceRect& inner) {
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
    uint32_t BackgroundFor(const VideoSurface& surface) const {
        if (HoldsYuv(surface)) return params_.background;
        return (surface.GetFormat() == R16G16B16A16F ? CscMatrix(ColorConversion::Bt709ToRgb) : PlainMatrix())
            .ConvertPacked(params_.background);
    }

    Status Copy(VideoSurface& target, Picture picture, const SurfaceRect& to) {
        HdrBlit& light = stages_.light;
        if (light.IsNeeded(target, *picture.surface, params_.light)) {
            const Status sited = PlaceChroma(picture, target);
            if (sited != Status::Ok) return sited;
            const ColorControls colors =
                ShowsRgb(target) ? ColorsOf(device_, {.application = &params_.colors, .usesUserColors = true})
                                 : params_.colors;
            const Status status =
                light.Run(target, *picture.surface, to, picture.source, params_.light, colors);
            // Where the GPU has no program for it, wrong light is better than no picture.
            if (status != Status::NotSupported) return status;
        }

        const bool isScaled = !to.HasSizeOf(picture.source);
        if (&target == &target_ && AdjustsYuv()) {
            if (!isScaled && picture.surface->GetFormat() == target.GetFormat() &&
                HasWholeWords(target, to, picture.source))
                return AdjustColors(target, *picture.surface, to, picture.source, ColorsOfYuv());
            const Status status = Adjust(picture, ColorsOfYuv());
            if (status != Status::Ok) return status;
        }
        if (ScaleWell(target, picture, to, isScaled) == Status::Ok) return Status::Ok;
        if (IsPacked(target.GetFormat()) && IsPacked(picture.surface->GetFormat()) &&
            TakesOverlays(target.GetFormat()) && !HasWholeWords(target, to, picture.source))
            return LayPixels(target, picture, to);
        if (&target != stages_.colors.get()) {
            // RGB that is YUV for a while gets its own colours back.
            const bool comesBack = &target != &target_ && IsRgb(picture.surface->GetFormat());
            const CscMatrix matrix = comesBack ? CscMatrix(InverseOf(matrix_.Conversion())) : matrix_;
            return BlitSurface(target, *picture.surface, to, picture.source,
                               {.matrix = &matrix, .gamma = params_.gamma});
        }
        // The host would make RGB of it.
        return ConvertToRgb(target, *picture.surface, to, picture.source, {.matrix = &keepsYuv_, .gamma = 1});
    }
    /// Programs that change light leave chroma on its side of the pixels.
    Status PlaceChroma(Picture& picture, const VideoSurface& target) {
        VideoSurface& source = *picture.surface;
        const auto isLeft = [](const VideoSurface& surface) {
            return surface.GetChromaSiting() == ChromaSiting::Left;
        };
        if (!IsTwoPlane420(source.GetFormat()) || !IsTwoPlane420(target.GetFormat()) ||
            isLeft(source) == isLeft(target))
            return Status::Ok;
        const Status status = KeepRoom(device_, stages_.sited, source.GetWidth(), source.GetHeight(),
                                       source.GetFormat(), NeedsProtection(target, source));
        if (status != Status::Ok) return status;
        stages_.sited->SetChromaSiting(target.GetChromaSiting());
        const SurfaceRect all = WholeRect(source);
        if (stages_.scaler.MoveChroma(*stages_.sited, source, all, all) == Status::Ok)
            picture.surface = stages_.sited.get();
        return Status::Ok;
    }
    /// The host copies packed pixels in pairs. Pictures that begin or end within one are laid there as
    /// overlays are.
    Status LayPixels(VideoSurface& target, const Picture& picture, const SurfaceRect& to) {
        const SurfaceRect all{0, 0, std::ceil(to.right - to.left), std::ceil(to.bottom - to.top)};
        Status status =
            KeepRoom(device_, stages_.pixels, static_cast<uint32_t>(all.right),
                     static_cast<uint32_t>(all.bottom), AYUV8888, NeedsProtection(target, *picture.surface));
        if (status == Status::Ok)
            status = BlitSurface(*stages_.pixels, *picture.surface, all, picture.source);
        return status == Status::Ok ? BlendSubstream(target, *stages_.pixels, all, to) : status;
    }
    /// Programs adjust packed pixels in pairs.
    static bool HasWholeWords(const VideoSurface& target, const SurfaceRect& to, const SurfaceRect& from) {
        const auto isEven = [](float edge) { return std::fmod(edge, 2.0f) == 0; };
        const bool endsWithWord = isEven(to.right) || to.right == static_cast<float>(target.GetWidth());
        return IsTwoPlane420(target.GetFormat()) || (isEven(to.left) && endsWithWord && isEven(from.left));
    }
    Status Adjust(Picture& picture, const ColorControls& colors) {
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
    bool IsFilterForced() const {
        return device_.Adapter().GetSettings().IsOn(Setting::ToneMapper_Enable) || params_.light.stream;
    }
    /// Whether pictures in two planes go through a filter on their way to RGB.
    bool IsFilteredToRgb(const Picture& picture) const {
        return !params_.Current().destination.HasSizeOf(picture.source) ||
               (IsFilterForced() && FindFilter(device_, true) != ScalerFilter::None);
    }
    /// With the best filter there is. Fails where plain copies do.
    Status ScaleWell(VideoSurface& target, const Picture& picture, const SurfaceRect& to, bool isScaled) {
        const SurfaceFormat had = picture.surface->GetFormat(), wanted = target.GetFormat();
        ScalingBlit& scaler = stages_.scaler;
        const bool isForced = IsFilterForced();
        const ScalerFilter filter = FindFilter(device_, isForced);
        if (IsTwoPlane420(had) && IsPlainRgb(wanted) &&
            (isScaled || (isForced && filter != ScalerFilter::None)))
            return scaler.ScaleToRgb(
                target, *picture.surface, to, picture.source,
                &target == stages_.colors.get() ? RgbColors(keepsYuv_, 1) : RgbColors(matrix_, params_.gamma),
                filter);
        if (!isScaled) return scaler.MoveChroma(target, *picture.surface, to, picture.source);
        if (IsTwoPlane420(had) && IsTwoPlane420(wanted))
            return scaler.Scale(target, *picture.surface, to, picture.source, filter);
        if (IsPlainRgb(had) && had == wanted)
            return scaler.ScaleRgb(target, *picture.surface, to, picture.source);
        return Status::NotSupported;
    }

    GpuDevice& device_;
    Stages& stages_;
    VideoSurface& target_;
    const BltParams& params_;
    const bool isFull_;  ///< the picture's YUV begins with 0
    CscMatrix matrix_;
    bool areColorsSettled_ = false;
    const CscMatrix keepsYuv_ = CscMatrix::KeepingYuv();
    const bool hasBeenShown_;  ///< by a blit that has improved the picture
    bool getsRangeLast_ = false;
    RateConversion rates_;
};

HostVideoProcess::Stages::Stages(GpuDevice& device)
    : samples(device),
      frameMaker(device),
      enhancements(device),
      rates(device),
      superResolution(device),
      scaler(device),
      light(device) {}

HostVideoProcess::HostVideoProcess(GpuDevice& device) : device_(device) {
    device.Adapter().Panel().FollowApplication(device);
}

Status HostVideoProcess::Blt(VideoSurface& target, const BltParams& params) {
    if ((device_.GetBltTestSettings().tossPoints & kVideoBlits) != 0) return Status::Ok;
    const auto hasPicture = [](const BltSample& sample) { return sample.surface != nullptr; };
    // Programs would take other pixels for YUV, too.
    const auto isText = [](const BltSample& sample) {
        return sample.surface && sample.surface->GetFormat() == AYUV8888;
    };
    if (!std::ranges::all_of(params.pictures, hasPicture) || !std::ranges::all_of(params.overlays, isText))
        return Status::Failed;
    BltParams& readable = readable_;
    readable = params;
    ClipToSurfaces(readable, target);
    if (IsEmpty(readable.target)) return Status::Ok;

    const PerfMarkerScope marker(device_);
    target.AnnounceUse(VideoSurface::kReadUse | VideoSurface::kWriteUse);
    for (const std::vector<BltSample>* const samples : {&params.pictures, &params.overlays})
        for (const BltSample& sample : *samples) sample.surface->AnnounceUse(VideoSurface::kReadUse);

    // Later blits rely on what this one is to keep for them, so nothing is left unless all went well.
    std::unique_ptr<Stages> stages = stages_ ? std::move(stages_) : std::make_unique<Stages>(device_);
    const SequenceWatch watch(device_);
    Status status = CopyTarget(*stages, target, readable);
    if (status == Status::Ok && !params.pictures.empty())
        status = stages->samples.Replace(readable, WantsPlanes(target, params));
    if (status == Status::Ok) status = Run(device_, *stages, target, readable).Blt();
    ShowBlit(target, params);
    device_.MainWriter()->SubmitAndTime();
    status = watch.Judge(status);
    if (status != Status::Ok) return status;
    RecordBlit(target, params);
    stages_ = std::move(stages);
    if (!hasShown_) device_.Adapter().Panel().FollowApplication(device_);
    hasShown_ = true;
    return Status::Ok;
}

Status HostVideoProcess::CopyTarget(Stages& stages, VideoSurface& target, BltParams& params) const {
    bool isCopied = false;
    for (std::vector<BltSample>* const samples : {&params.pictures, &params.overlays})
        for (BltSample& sample : *samples) {
            if (sample.surface != &target) continue;
            if (!isCopied) {
                Status status = KeepSurface(device_, stages.beneath, target, target.GetFormat());
                if (status == Status::Ok) status = BlitSurface(*stages.beneath, target);
                if (status != Status::Ok) return status;
                stages.beneath->SetOriginal(target);
                CopyBlitRecord(*stages.beneath, target);
                isCopied = true;
            }
            sample.surface = stages.beneath.get();
        }
    return Status::Ok;
}

bool HostVideoProcess::WantsPlanes(const VideoSurface& target, const BltParams& params) const {
    const bool isPackedTarget = IsPacked(target.GetFormat());
    return !isPackedTarget && ((!params.overlays.empty() && !IsPlainRgb(target.GetFormat())) ||
                               IsTwoPlane420(target.GetFormat()) || params.light.ChangesLight() ||
                               (device_.Adapter().Quality().QueryCurrent(VqFeature::YUY2ToNV12) & 1) != 0);
}

}  // namespace mmd
