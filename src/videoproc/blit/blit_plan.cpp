#include "videoproc/blit/blit_plan.h"

#include <algorithm>
#include <array>
#include <utility>

#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"

namespace mmd {
namespace {

/// Adapts colours to videos with full-range YUV, whose black is 0 instead of 16. Others stay as they are.
class FullRangeYuv {
public:
    explicit FullRangeYuv(const BlitParams& params)
        : isFull_(!params.hdr.source && !params.pictures.empty() &&
                  params.Current().format.range == RgbRange::Full &&
                  IsYuv(params.Current().surface->GetFormat())) {}

    CscMatrix MatrixFor(const CscMatrix& usual) const { return isFull_ ? usual.FromFullYuv() : usual; }
    /// Returns controls with which the programs for YUV do what a matrix would. Matrices add brightness
    /// before they apply contrast, but these programs after it, and contrast to the distance from 16.
    ColorControls Adjusting(ColorControls colors) const {
        constexpr float kBlack = 16;
        colors.brightness *= colors.contrast;
        if (isFull_) colors.brightness += kBlack * (colors.contrast - 1);
        return colors;
    }

private:
    const bool isFull_;
};

/// Returns which colour controls count: the user's, if there are any, or else the application's.
ColorAdjustment AdjustmentOf(const BlitParams& params) {
    return {.application = &params.colors, .usesUserColors = true};
}

/// Returns the conversion to RGB, by the HDR description if there is one, or else by the picture's format.
CscMatrix FindMatrix(const VideoSurface& target, const BlitParams& params) {
    const ColorAdjustment adjustment = AdjustmentOf(params);
    if (params.hdr.source) return {target.Device(), params.hdr.source->ToRgb(), adjustment};
    return FullRangeYuv(params).MatrixFor({params.pictures.empty() ? target : *params.Current().surface,
                                           adjustment, params.format.range, params.CurrentMatrix()});
}

/// Whether RGB has to become studio range in a pass of its own, after everything is drawn, and not by the
/// matrix: programs apply the display's gamma after the matrix, which is only right for full range.
bool LimitsRangeLast(const VideoSurface& target, const BlitParams& params, ColorConversion conversion) {
    const bool isYuv = params.pictures.empty() || IsYuv(params.Current().surface->GetFormat());
    return !params.hdr.source && ToFullRgb(conversion) != conversion && isYuv &&
           IsPlainRgb(target.GetFormat()) && GetOutputGamma(target.Device()) != 1;
}

/// Decides where `plan.matrix` can't apply colour controls and range, and what does so instead.
void PlanColors(BlitPlan& plan, const VideoSurface& target, const BlitParams& params, bool hasPicture) {
    const FullRangeYuv full(params);
    plan.limitsRangeLast = LimitsRangeLast(target, params, plan.matrix.Conversion());
    if (plan.limitsRangeLast)
        plan.matrix = full.MatrixFor(
            CscMatrix(target.Device(), ToFullRgb(plan.matrix.Conversion()), AdjustmentOf(params)));
    if (!hasPicture) plan.matrix = plan.PlainMatrix();
    constexpr ColorControls kNotGiven{.contrast = 0, .saturation = 0};
    // YUV targets only get the application's controls. The user's are for displays, which show RGB.
    if (hasPicture && !IsRgb(target.GetFormat()) && params.colors != kNotGiven)
        plan.forYuvTarget = full.Adjusting(params.colors);
}

constexpr uint32_t kSmoothFilter = 1;  ///< no filter in particular: any that the GPU has beyond bilinear

/// Returns the best filter that `modes`, bits of `ScalingModes` from the capability engine, allow: a number
/// of `ScalerFilter`, `kSmoothFilter`, or 0 for the bilinear filter. Developers set filters by these numbers.
uint32_t UsualFilter(uint32_t modes) {
    using enum ScalerFilter;
    constexpr std::array<std::pair<uint32_t, ScalerFilter>, 5> kBits{
        {{ScalingModes::kAdaptive | ScalingModes::kDirectional, Adaptive},
         {ScalingModes::kTaps88, Taps88},
         {ScalingModes::kTaps84, Taps84},
         {ScalingModes::kTaps44, Taps44},
         {ScalingModes::kTaps22, Taps22}}};
    for (const auto& [bits, filter] : kBits)
        if ((modes & bits) != 0) return static_cast<uint32_t>(filter);
    return (modes & ScalingModes::kSmooth) != 0 ? kSmoothFilter : 0;
}

/// Whether the picture is downscaled by over 5% in at least one direction, and not enlarged in the other.
bool GetsSmaller(const BlitParams& params) {
    constexpr float kVisible = 1.05f;
    if (params.pictures.empty()) return false;
    const auto [across, down] = RatiosOf(params.Current().destination, params.Current().source);
    return std::min(across, down) >= 1 && std::max(across, down) > kVisible;
}

}  // namespace

/// Takes the filter that a developer has set, or else the capability engine's. If that is 0 or
/// `kSmoothFilter`, the GPU's generation and the kind of blit decide.
FilterChoice ChooseFilter(const GpuDevice& device, const BlitParams& params) {
    const AdapterCore& adapter = device.Adapter();
    const uint32_t usual = UsualFilter(adapter.Quality().QueryCurrent(VqFeature::Scaling));
    const uint32_t wanted = adapter.Tweaks().GetUInt("ScalerFilter", usual);
    const bool shrinks = GetsSmaller(params);
    const bool isNewest = adapter.Variant() >= GpuVariant::Gpu143a,
               mayConvertHdr = params.hdr.stream || adapter.GetSettings().IsOn(Setting::ToneMapper_Enable);
    const ScalerFilter filter = ToScalerFilter(wanted);
    if (static_cast<uint32_t>(filter) == wanted) {  // `wanted` is the number of a filter
        const bool isAsked = wanted != usual;       // by a developer
        // `Adaptive`, the usual choice of most GPUs, does nothing for pictures that keep their size.
        const bool filtersUnscaled = isAsked || filter != ScalerFilter::Adaptive;
        return {filter, /*usesStepWeights=*/shrinks && !isAsked,
                /*filtersUnscaled=*/filtersUnscaled && mayConvertHdr && !isNewest};
    }
    // The bilinear filter would alias: it skips pixels when it downscales.
    if (shrinks) return {ScalerFilter::Taps88, /*usesStepWeights=*/true};
    if (!isNewest) return {};
    // On the newest GPUs, `Taps22` stands in for the bilinear filter, and `Taps44` for any smoother one.
    return {wanted != 0 || mayConvertHdr ? ScalerFilter::Taps44 : ScalerFilter::Taps22};
}

BlitPlan PlanBlit(const VideoSurface& target, const BlitParams& params, bool hasPicture) {
    BlitPlan plan{.matrix = FindMatrix(target, params), .scaling = ChooseFilter(target.Device(), params)};
    PlanColors(plan, target, params, hasPicture);
    return plan;
}

}  // namespace mmd
