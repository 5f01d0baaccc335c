#include "videoproc/features/hdr/hdr_blit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <string>

#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using programs::TransferFunction;
using enum SurfaceFormat;

/// Values of the setting `HDRDisableCheckMetaData`. `On`: tones are only mapped with metadata. `Off`: also
/// without. `AssumesPq`: also without, and all ten-bit video counts as PQ.
enum class MetadataCheck : uint32_t { On = 0, Off = 1, AssumesPq = 2 };

MetadataCheck CheckOf(const GpuDevice& device) {
    return static_cast<MetadataCheck>(SettingsOf(device).GetValue(Setting::HDRDisableCheckMetaData));
}

/// Multiplies linear light that has 10,000 nits at 1, so that SDR white, 80 nits, is at 1 instead.
constexpr float kSdrFactor = 125;

constexpr PictureColors kSdr{PictureColors::Matrix::Bt709};
constexpr PictureColors kHdr10{PictureColors::Matrix::Bt2020, /*isStudio=*/true, TransferFunction::Pq};

/// The colours of pictures without a description, by their format.
PictureColors UsualColors(SurfaceFormat format) {
    PictureColors colors = format == P010 ? kHdr10 : kSdr;
    if (format == R16G16B16A16F) colors.curve = TransferFunction::Linear;
    return colors;
}

/// Rounds a source rectangle to whole pixels, at which the kernels begin and end. It has at least one pixel.
SurfaceRect ToWholePixels(const SurfaceRect& part) {
    if (IsEmpty(part)) return part;
    // The left or top edge. It stays left of, or above, the last pixel that the rectangle touches.
    const auto begin = [](float first, float last) {
        return std::min(std::round(first), std::ceil(last) - 1);
    };
    const float left = begin(part.left, part.right), top = begin(part.top, part.bottom);
    return {left, top, std::max(std::round(part.right), left + 1),
            std::max(std::round(part.bottom), top + 1)};
}

/// Writes into the picture how it was converted, for developers. The first line says what the second step of
/// `RunInSteps` did: "Bypass" if there was none, though the tones may have been mapped before.
void ShowMetadata(VideoSurface& target, const HdrConversion& conversion, bool hasSecondStep) {
    const std::string_view work = !hasSecondStep          ? "Bypass"
                                  : conversion.keepsTones ? "clolor mapping only"  // as developers know it
                                                          : "tone+color mapping";
    DrawDebugText(target, "HDR processing : " + std::string(work), {.x = 10, .y = 250});
    uint32_t line = 265;
    const auto print = [&](const char* format, auto... values) {
        std::array<char, 160> text{};
        std::snprintf(text.data(), text.size(), format, double{values}...);
        DrawDebugText(target, text.data(), {.x = 10, .y = line});
        line += 15;
    };
    const auto printAll = [&](const char* range, const HdrMetadata& metadata) {
        const auto& [red, green, blue, white] = metadata.primaries;
        print(range, metadata.range.most, metadata.range.least);
        print("     whitePoint : (%.5f, %.5f), Primary(RGB) : ((%.5f, %.5f), (%.5f, %.5f), (%.5f, %.5f))",
              white[0], white[1], red[0], red[1], green[0], green[1], blue[0], blue[1]);
    };
    printAll("stream metadata used: maxLumina=%.2f, minLumina=%.5f", conversion.stream);
    printAll("display metadata used: maxLumina=%.2f, minLumina=%.5f", conversion.display);
}

}  // namespace

/// Whether the formats and descriptions need more than a conversion between YUV and RGB:
///
///     from         to                                     if
///     NV12         any format                             transfer function, gamut or luminance differ
///     half floats  NV12, P010                             always, as they are linear light
///     ten-bit RGB  NV12, P010                             both are described, as it may be SDR or HDR
///     P010         NV12, P010, half floats, ten-bit RGB   both are described, even if they are alike
///     P010         8-bit RGB                              they differ, the video is described as HDR or
///                                                         BT.2020, or a setting takes all videos for PQ
bool HdrBlit::IsNeeded(const VideoSurface& target, const VideoSurface& source,
                       const HdrDescriptions& descriptions) const {
    if (!HdrCombinedFilter::IsAvailable(device_)) return false;
    const SurfaceFormat sourceFormat = source.GetFormat(), targetFormat = target.GetFormat();
    const bool toPlanes = IsTwoPlane420(targetFormat);
    const std::optional<PictureColors>& colors = descriptions.source;
    const bool areBothDescribed = colors && descriptions.target, differs = descriptions.NeedsHdrConversion();
    if (sourceFormat == RGB2101010) return toPlanes && areBothDescribed;
    if (sourceFormat == R16G16B16A16F) return toPlanes;
    if (sourceFormat == NV12) return differs;
    if (sourceFormat != P010) return false;
    if (toPlanes || targetFormat == RGB2101010 || targetFormat == R16G16B16A16F) return areBothDescribed;
    if (!IsRgbOfEightBits(targetFormat)) return false;
    return differs || CheckOf(device_) == MetadataCheck::AssumesPq ||
           (areBothDescribed && (colors->curve != TransferFunction::Sdr || colors->IsBt2020()));
}

/// Returns by what tones are mapped (see `ToneMode` in the header). YUV targets need all metadata for that.
/// For RGB, a setting may allow the usual values instead.
HdrBlit::ToneMode HdrBlit::ChooseToneMode(const HdrDescriptions& descriptions, bool toPlanes) const {
    const bool isComplete = descriptions.stream && descriptions.display;
    const bool mayMap = isComplete || !(toPlanes || CheckOf(device_) == MetadataCheck::On);
    return mayMap ? static_cast<ToneMode>(SettingsOf(device_).GetValue(Setting::ToneMapper_Enable))
                  : ToneMode::Off;
}

/// Whether a single kernel converts the picture. Developers may choose two steps instead, if the GPU has
/// them. These write SDR and linear light, but neither PQ nor YUV. `sourceWidth` isn't rounded.
bool HdrBlit::ConvertsAtOnce(const HdrConversion& conversion, float sourceWidth) const {
    // The first step keeps source pixels in shared memory, which is too small beyond this ratio.
    constexpr float kMostRatio = 60;
    return IsTwoPlane420(conversion.target->GetFormat()) ||
           conversion.targetColors.curve == TransferFunction::Pq ||
           SettingsOf(device_).GetValue(Setting::HDREnableCombinedFilter) != 0 || !HasHdrSteps(device_) ||
           sourceWidth > kMostRatio * (conversion.to.right - conversion.to.left);
}

/// Completes the descriptions, decides how tones and gamut are mapped, and converts at once or in two steps.
Status HdrBlit::Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const HdrDescriptions& descriptions,
                    const ColorControls& controls) {
    const Settings& settings = SettingsOf(device_);
    const bool toPlanes = IsTwoPlane420(target.GetFormat());
    const auto addressOf = [](const std::optional<HdrMetadata>& metadata) {
        return metadata ? &*metadata : nullptr;
    };
    HdrConversion conversion{.target = &target,
                             .source = &source,
                             .to = to,
                             .from = ToWholePixels(from),
                             .sourceColors = descriptions.source.value_or(UsualColors(source.GetFormat())),
                             .targetColors = descriptions.target.value_or(UsualColors(target.GetFormat())),
                             .controls = controls,
                             .stream = ChooseStreamMetadata(settings, addressOf(descriptions.stream),
                                                            source.GetFormat(), descriptions.source),
                             .display = ChooseDisplayMetadata(settings, addressOf(descriptions.display),
                                                              target.GetFormat(), descriptions.target)};
    if (!toPlanes && CheckOf(device_) == MetadataCheck::AssumesPq) conversion.sourceColors = kHdr10;
    const ToneMode mode = ChooseToneMode(descriptions, toPlanes);
    if (mode == ToneMode::Display) {
        // `fitsColors` maps the gamut: of HDR and BT.2020, and where it differs. Only HDR is tone-mapped.
        const bool isHdr = conversion.sourceColors.curve != TransferFunction::Sdr;
        conversion.fitsColors =
            isHdr || conversion.sourceColors.IsBt2020() ||
            conversion.sourceColors.ToColorimetry().gamut != conversion.targetColors.ToColorimetry().gamut;
        conversion.keepsTones = !isHdr;
    }
    const bool isAtOnce = ConvertsAtOnce(conversion, from.right - from.left);
    // Linear light has 10,000 nits at 1 in `ToneMode::Display`. In other modes, it has SDR white at 1.
    const Status status = isAtOnce ? RunAtOnce(conversion, mode == ToneMode::Display ? 1 : kSdrFactor)
                                   : RunInSteps(conversion, mode);
    constexpr uint32_t kShowsMetadata = 3;
    const uint32_t visualizer = OverrideOf(settings, Setting::EnableVisualizer).value_or(0);
    if (!toPlanes && visualizer >= kShowsMetadata)
        ShowMetadata(target, conversion, !isAtOnce && conversion.fitsColors);
    return status;
}

/// Converts graphics to another transfer function and gamut. Tones stay, as both ranges are equal.
/// `keepsTones` isn't for HDR targets, as it also limits light to SDR white.
Status HdrBlit::Recode(VideoSurface& target, VideoSurface& source, const PictureColors& sourceColors,
                       const PictureColors& targetColors, float scale) {
    const SurfaceRect to = WholeRect(target);
    constexpr float kSdrWhite = 80, kPeak = 10'000;
    const bool isSdr = targetColors.curve == TransferFunction::Sdr;
    const HdrMetadata all{PrimariesOf(targetColors.ToColorimetry().gamut), {0, isSdr ? kSdrWhite : kPeak}};
    return filter_.Run({.target = &target,
                        .source = &source,
                        .to = to,
                        .from = {0, 0, scale * to.right, scale * to.bottom},
                        .sourceColors = sourceColors,
                        .targetColors = targetColors,
                        .stream = all,
                        .display = all,
                        .fitsColors = true,
                        .keepsTones = isSdr,
                        .isDesktop = true});
}

/// Converts the picture with one kernel. RGB that shrinks much goes through a size between.
Status HdrBlit::RunAtOnce(const HdrConversion& conversion, float factor) {
    // Kernels for RGB keep source pixels in shared memory, which is too small beyond this ratio.
    constexpr float kMostRatio = 40;
    VideoSurface &target = *conversion.target, &source = *conversion.source;
    const SurfaceRect &to = conversion.to, &from = conversion.from;
    const float width = from.right - from.left;
    if (IsTwoPlane420(source.GetFormat()) || !(width > kMostRatio * (to.right - to.left)))
        return filter_.Run(conversion, factor);
    const auto even = [](float size) { return (static_cast<uint32_t>(std::ceil(size)) + 1) / 2 * 2; };
    Status status = EnsureScratch(smaller_, target, even(width / kMostRatio), even(to.bottom - to.top),
                                  target.GetFormat(), NeedsProtection(target, source));
    if (status != Status::Ok) return status;
    HdrConversion first = conversion;
    first.target = smaller_.get();
    first.to = WholeRect(*smaller_);
    status = filter_.Run(first, factor);
    return status == Status::Ok ? BlitSurface(target, *smaller_, to, first.to) : status;
}

/// Converts the picture to linear light first, and then to the display, as a developer's setting wants. The
/// first step also maps tones if `mode` says by what: the stream's metadata, or the picture's histogram.
Status HdrBlit::RunInSteps(const HdrConversion& conversion, ToneMode mode) {
    const bool mapsTones = mode == ToneMode::Stream || mode == ToneMode::Picture;
    const VideoSurface* curve = nullptr;
    if (mode == ToneMode::Picture) {
        const Status status = toneMapper_.BuildAdaptiveCurve(*conversion.source, conversion.display, curve);
        if (status != Status::Ok) return status;
    }
    if (!conversion.fitsColors && conversion.target->GetFormat() == R16G16B16A16F)
        return converter_.Run(conversion, kSdrFactor, mapsTones, curve);
    Status status =
        EnsureSurface(device_, linear_, conversion.target->GetWidth(), conversion.target->GetHeight(),
                      R16G16B16A16F, NeedsProtection(*conversion.target, *conversion.source));
    if (status != Status::Ok) return status;
    HdrConversion first = conversion;
    first.target = linear_.get();
    status = converter_.Run(first, /*factor=*/1, mapsTones, curve);  // `linear_` has 10,000 nits at 1
    if (status != Status::Ok) return status;
    HdrConversion second = conversion;
    second.source = linear_.get();
    second.from = conversion.to;
    if (!conversion.fitsColors) {
        // The second step then only encodes the picture: it gets equal ranges and gamuts on both sides.
        constexpr float kWhite = 80;
        second.sourceColors = second.targetColors;
        second.stream =
            second.display = {PrimariesOf(conversion.targetColors.ToColorimetry().gamut), {0, kWhite}};
        second.keepsTones = true;
    }
    return toneMapper_.RunToneMapping(second);
}

}  // namespace mmd
