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

using enum SurfaceFormat;

/// The colours of YUV that begins with 0 in place of 16.
class FullYuv {
public:
    explicit FullYuv(const BlitParams& params)
        : isIt_(!params.hdr.source && !params.pictures.empty() &&
                params.Current().format.range == RgbRange::Full &&
                IsYuv(params.Current().surface->GetFormat())) {}

    CscMatrix MatrixFor(const CscMatrix& usual) const { return isIt_ ? usual.FromFullYuv() : usual; }
    /// Programs for YUV change contrast around the black of the usual range, and raise the picture after
    /// that. Matrices raise it first.
    ColorControls Adjusting(ColorControls colors) const {
        constexpr float kBlack = 16;
        colors.brightness *= colors.contrast;
        if (isIt_) colors.brightness += kBlack * (colors.contrast - 1);
        return colors;
    }

private:
    const bool isIt_;
};

ColorAdjustment AdjustmentOf(const BlitParams& params) {
    return {.application = &params.colors, .usesUserColors = true};
}

CscMatrix FindMatrix(const VideoSurface& target, const BlitParams& params) {
    const ColorAdjustment adjustment = AdjustmentOf(params);
    if (params.hdr.source) return {target.Device(), params.hdr.source->ToRgb(), adjustment};
    return FullYuv(params).MatrixFor({params.pictures.empty() ? target : *params.Current().surface,
                                      adjustment, params.format.range, params.CurrentMatrix()});
}

/// Programs raise RGB to the display's gamma after they convert it, which only suits the full range.
bool IsLimitedLast(const VideoSurface& target, const BlitParams& params, ColorConversion conversion) {
    const bool isYuv = params.pictures.empty() || IsYuv(params.Current().surface->GetFormat());
    return !params.hdr.source && ToFullRgb(conversion) != conversion && isYuv &&
           IsPlainRgb(target.GetFormat()) && GetOutputGamma(target.Device()) != 1;
}

void PlanColors(BlitPlan& plan, const VideoSurface& target, const BlitParams& params, bool isShown) {
    const FullYuv full(params);
    plan.isLimitedLast = IsLimitedLast(target, params, plan.matrix.Conversion());
    if (plan.isLimitedLast)
        plan.matrix = full.MatrixFor(
            CscMatrix(target.Device(), ToFullRgb(plan.matrix.Conversion()), AdjustmentOf(params)));
    if (!isShown) plan.matrix = plan.PlainMatrix();
    constexpr ColorControls kNotGiven{.contrast = 0, .saturation = 0};
    // The user's own colours are for displays, and nobody knows how control panels would ask for them here.
    if (isShown && !IsRgb(target.GetFormat()) && params.colors != kNotGiven)
        plan.last = full.Adjusting(params.colors);
}

constexpr uint32_t kSmoothFilter = 1;  ///< whichever the GPU has

/// By the number that tools know it by.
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

/// Visibly in one direction at least, and not larger in the other.
bool GetsSmaller(const BlitParams& params) {
    constexpr float kLeast = 1.05f;
    if (params.pictures.empty()) return false;
    const auto [across, down] = RatiosOf(params.Current().destination, params.Current().source);
    return std::min(across, down) >= 1 && std::max(across, down) > kLeast;
}

}  // namespace

FilterChoice ChooseFilter(const GpuDevice& device, const BlitParams& params) {
    const AdapterCore& adapter = device.Adapter();
    const uint32_t usual = UsualFilter(adapter.Quality().QueryCurrent(VqFeature::Scaling));
    const uint32_t wanted = adapter.Tweaks().GetUInt("ScalerFilter", usual);
    const bool shrinks = GetsSmaller(params);
    const bool hasOneFilter = adapter.Variant() >= GpuVariant::Gpu143a,
               mayChangeLight = params.hdr.stream || adapter.GetSettings().IsOn(Setting::ToneMapper_Enable);
    const ScalerFilter filter = ToScalerFilter(wanted);
    if (static_cast<uint32_t>(filter) == wanted) {  // other numbers mean the plain one
        const bool isAsked = wanted != usual;
        // The one that most GPUs choose by themselves brings pictures nothing that keep their size.
        const bool isForced = isAsked || filter != ScalerFilter::Adaptive;
        return {filter, shrinks && !isAsked, isForced && mayChangeLight && !hasOneFilter};
    }
    // The plain filter would leave much of what is finer than the new pixels.
    if (shrinks) return {ScalerFilter::Taps88, true};
    // These have no program for the plain filter.
    if (!hasOneFilter) return {};
    return {wanted != 0 || mayChangeLight ? ScalerFilter::Taps44 : ScalerFilter::Taps22};
}

BlitPlan PlanBlit(const VideoSurface& target, const BlitParams& params, bool isShown) {
    BlitPlan plan{.matrix = FindMatrix(target, params), .scaling = ChooseFilter(target.Device(), params)};
    PlanColors(plan, target, params, isShown);
    return plan;
}

}  // namespace mmd
