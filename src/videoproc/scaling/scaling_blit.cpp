#include "videoproc/scaling/scaling_blit.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>

#include "capability/quality_manager.h"
#include "gpu/instruments/perf_scope.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/traced.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/rgb_conversion.h"

namespace mmd {
namespace {

/// Whether `PolyphaseScaler`'s filters reach far enough for these ratios, old size by new size.
bool FitsManyTaps(ScalerFilter filter, const std::array<float, 2>& ratios) {
    constexpr float kMost = 10;
    return filter != ScalerFilter::None && ratios[0] <= kMost && ratios[1] <= kMost;
}

/// Whether the process is one of these applications. They get kernels for NV12 on all GPUs.
bool IsCallingApplication(const AdapterInfo& adapter) {
    constexpr std::string_view kNames[] = {"Teams.exe", "BSGen.exe", "Skype.exe"};
    const std::string& path = adapter.GetProcessImagePath();
    return std::ranges::any_of(kNames, [&](std::string_view name) { return path.find(name) != path.npos; });
}

}  // namespace

/// Tries kernels with many taps, then shaders with many taps, and then the four taps that every GPU has.
Status ScalingBlit::Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from, ScalerFilter filter, DownscaleStep step, bool isOpaque) {
    if (IsEmpty(to) || IsEmpty(from)) return Status::Failed;
    const bool havePlanes = IsTwoPlane420(destination.GetFormat()) && IsTwoPlane420(source.GetFormat());
    const auto ratios = RatiosOf(to, from);
    const bool areNv12 =
        destination.GetFormat() == SurfaceFormat::NV12 && source.GetFormat() == SurfaceFormat::NV12;
    // Kernels resample chroma while scaling; shaders need a resampled copy, which only looks better where a
    // side keeps its length. So downscaling prefers the kernel, unless the caller asks for another filter.
    const bool resitesChroma = step != DownscaleStep::None && filter == ScalerFilter::Taps88 &&
                               ratios[0] > 1 && ratios[1] > 1 &&
                               (source.GetChromaSiting() != ChromaSiting::Middle ||
                                destination.GetChromaSiting() != ChromaSiting::Middle);
    // Kernels always have eight taps for luma, which downscaled pictures need, and four for chroma.
    const bool byKernel =
        UsesKernels(device_) || resitesChroma || (areNv12 && IsCallingApplication(InfoOf(device_)));
    const bool isEnlarged = ratios[0] < 1 || ratios[1] < 1;
    constexpr size_t kLuma = 0, kChroma = 1;
    if (havePlanes && byKernel && !isEnlarged &&
        polyphase_.ScaleByKernel(destination, source, to, from, kLuma, step) == Status::Ok &&
        polyphase_.ScaleByKernel(destination, source, to, from, kChroma) == Status::Ok)
        return Status::Ok;
    // Else with shaders: upscaled pictures, and all on GPU family 125, without the kernels.
    if (havePlanes && FitsManyTaps(filter, ratios) &&
        polyphase_.Scale(destination, source, to, from, filter, step) == Status::Ok)
        return Status::Ok;
    const PerfScope section(device_, perf_section::kScalingBlit);
    SurfaceView *const target = destination.GetPlane(PlaneRole::Frame), *const picture =
                                                                            source.GetPlane(PlaneRole::Frame);
    if (!target || !picture) return Status::Failed;
    // Video gets four taps even if it keeps its size. Only RGB has weights for steps.
    const Status status =
        ScalePlanes(*target, *picture, to, from,
                    {.fourTaps = havePlanes || !to.HasSizeOf(from),
                     .isOpaque = isOpaque,
                     .weights = FindWeights(to, from, havePlanes ? DownscaleStep::None : step)});
    if (!UsesKernels(device_))
        DrawDebugText(destination, havePlanes ? "NV12toNV12 Bicubic" : "RGBtoRGB Bicubic",
                      {.x = 10, .y = 10});
    return status;
}

/// Copies luma, and moves chroma from the siting of the source to that of the destination.
Status ScalingBlit::ResampleChroma(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                                   const SurfaceRect& from) {
    // Decode targets whose fields are stored one after the other have no plane with both.
    const HwSurface *const luma = FindPlane(destination, 0), *const shown = FindPlane(source, 0);
    if (!luma || !shown) return Status::NotSupported;
    const Status status = ScalePart(*luma, *shown, to, from);
    if (status != Status::Ok ||
        polyphase_.ScaleByKernel(destination, source, to, from, /*plane=*/1) == Status::Ok)
        return status;
    // Without that kernel, chroma is moved with a bilinear filter.
    const HwSurface &target = *FindPlane(destination, 1), &chroma = *FindPlane(source, 1);
    const auto [left, top, right, bottom] = target.ScaleRectToSurface(to);
    const SurfaceRect place{std::trunc(left), std::trunc(top), std::trunc(right), std::trunc(bottom)};
    const ChromaSiting sourceSiting = source.GetChromaSiting(), targetSiting = destination.GetChromaSiting();
    const float x = (targetSiting.right - sourceSiting.right + from.left - to.left) / 2,
                y = (targetSiting.below - sourceSiting.below + from.top - to.top) / 2;
    return MovePixels(target, chroma, place, Moved(place, x, y), ChromaSize(chroma, ShownSize(*shown, from)));
}

/// Takes many taps, else four if `VForceFilter4` is on (the default). If not, fails: callers have other ways.
Status ScalingBlit::ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                               const SurfaceRect& from, const RgbColors& colors, ScalerFilter filter) {
    if (!IsTwoPlane420(source.GetFormat()) || IsEmpty(to) || IsEmpty(from)) return Status::Failed;
    if (FitsManyTaps(filter, RatiosOf(to, from))) {
        const Status status = IsDirectional(source, to, from)
                                  ? directional_.Scale(destination, source, to, from, colors)
                                  : polyphase_.ScaleToRgb(destination, source, to, from, filter, colors);
        if (status == Status::Ok) return status;
    }
    const PerfScope section(device_, perf_section::kScalingBlit);
    if (!SettingsOf(device_).IsOn(Setting::VForceFilter4)) return Status::Failed;
    return ConvertToRgb(destination, source, to, from,
                        {.fourTaps = true,
                         .weights = FindWeights(to, from, DownscaleStep::None),
                         .matrix = &colors.matrix,
                         .gamma = colors.gamma});
}

/// Whether `DirectionalScaler` is on and suits the picture: 1920 pixels wide, and scaled to exactly twice
/// that. A narrower part is enough for a demonstration, which improves only one half of the picture.
bool ScalingBlit::IsDirectional(const VideoSurface& source, const SurfaceRect& to,
                                const SurfaceRect& from) const {
    constexpr uint32_t kWidth = 1920;
    AdapterCore& adapter = device_.Adapter();
    const QualityManager& features = adapter.Quality();
    const TweakParameters& tweaks = adapter.Tweaks();
    const bool isUsual = features.IsOn(VqFeature::Scaling, ScalingModes::kDirectional);
    const std::array<float, 2> half{0.5f, 0.5f};
    return static_cast<uint32_t>(tweaks.GetInt64("DirectionalScaler", isUsual)) != 0 &&
           RatiosOf(to, from) == half && source.GetWidth() == kWidth && to.top == 0 && from.top == 0 &&
           (from.right - from.left == kWidth || features.IsOn(VqFeature::DemoMode, DemoModes::kHalf) ||
            tweaks.GetUInt("DirectionalDemo", 0) == 2);
}

/// Returns weights of four taps for scaling from `from` to `to`, or null if there is no memory for them: for
/// steps of downscaling, fitted to a sharpness (the default if `HasNewPrograms`), or cubic ones.
const VideoSurface* ScalingBlit::FindWeights(const SurfaceRect& to, const SurfaceRect& from,
                                             DownscaleStep step) {
    AdapterCore& adapter = device_.Adapter();
    const TweakParameters& tweaks = adapter.Tweaks();
    const std::array<float, 2> ratios = RatiosOf(to, from);
    // All upscaled pictures get the same filter. To keep downscaled ones from aliasing, theirs has the ratio.
    Weights wanted{.ratios = {std::min(1 / ratios[0], 1.0f), std::min(1 / ratios[1], 1.0f)}};
    const bool isStep = step != DownscaleStep::None;
    if (isStep)
        wanted = {ratios, {}, step};
    else if (tweaks.GetBool("FittedTaps", adapter.Quality().HasNewPrograms()))
        wanted.sharpness = tweaks.GetFloat("FilterStrength", 0);
    if (written_ == wanted) return weights_.get();
    written_.reset();
    constexpr float kStrength = 4;  // of sharpening, as in `FourTapWeights`
    const Status status = isStep ? WriteStepWeights(device_, weights_, ratios, step != DownscaleStep::Soft)
                          : wanted.sharpness
                              ? WriteFittedWeights(device_, weights_, wanted.ratios, *wanted.sharpness)
                              : WriteWeights(device_, weights_, wanted.ratios, kStrength);
    if (Traced(TraceCategory::VideoProcessing, status) != Status::Ok) return nullptr;
    written_ = wanted;
    return weights_.get();
}

}  // namespace mmd
