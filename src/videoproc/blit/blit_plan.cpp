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

/// Adapts colours to videos with full-range YUV, whose black is 0 instead of 16. Others stay as they are.
class FullYuv {
public:
    explicit FullYuv(const BlitParams& params)
        : isFull_(!params.hdr.source && !params.pictures.empty() &&
                  params.Current().format.range == RgbRange::Full &&
                  IsYuv(params.Current().surface->GetFormat())) {}

    CscMatrix MatrixFor(const CscMatrix& usual) const { return isFull_ ? usual.FromFullYuv() : usual; }
    /// Returns controls with which the programs for YUV do what a matrix would. Matrices add brightness
    /// before they apply contrast, and these programs do so after it. They also keep studio range's black,
    /// 16, where it is.
    ColorControls Adjusting(ColorControls colors) const {
        constexpr float kBlack = 16;
        colors.brightness *= colors.contrast;
        if (isFull_) colors.brightness += kBlack * (colors.contrast - 1);
        return colors;
    }

private:
    const bool isFull_;
};

/// The user's colour controls replace those of the application, if there are any.
ColorAdjustment AdjustmentOf(const BlitParams& params) {
    return {.application = &params.colors, .usesUserColors = true};
}

/// Returns the conversion to RGB, by the HDR description if there is one, or else by the picture's format.
CscMatrix FindMatrix(const VideoSurface& target, const BlitParams& params) {
    const ColorAdjustment adjustment = AdjustmentOf(params);
    if (params.hdr.source) return {target.Device(), params.hdr.source->ToRgb(), adjustment};
    return FullYuv(params).MatrixFor({params.pictures.empty() ? target : *params.Current().surface,
                                      adjustment, params.format.range, params.CurrentMatrix()});
}

/// Whether RGB has to become studio range in a step of its own, after everything is drawn. Programs apply the
/// display's gamma after the matrix, and that is only right for full range.
bool IsLimitedLast(const VideoSurface& target, const BlitParams& params, ColorConversion conversion) {
    const bool isYuv = params.pictures.empty() || IsYuv(params.Current().surface->GetFormat());
    return !params.hdr.source && ToFullRgb(conversion) != conversion && isYuv &&
           IsPlainRgb(target.GetFormat()) && GetOutputGamma(target.Device()) != 1;
}

/// Decides how colour controls and range are applied. So far, `plan.matrix` does both.
void PlanColors(BlitPlan& plan, const VideoSurface& target, const BlitParams& params, bool isShown) {
    const FullYuv full(params);
    plan.isLimitedLast = IsLimitedLast(target, params, plan.matrix.Conversion());
    if (plan.isLimitedLast)
        plan.matrix = full.MatrixFor(
            CscMatrix(target.Device(), ToFullRgb(plan.matrix.Conversion()), AdjustmentOf(params)));
    if (!isShown) plan.matrix = plan.PlainMatrix();
    constexpr ColorControls kNotGiven{.contrast = 0, .saturation = 0};
    // YUV targets only get the application's controls. The user's are for displays, which show RGB.
    if (isShown && !IsRgb(target.GetFormat()) && params.colors != kNotGiven)
        plan.last = full.Adjusting(params.colors);
}

constexpr uint32_t kSmoothFilter = 1;  ///< the number of whichever smooth filter the GPU has

/// Returns the best filter that the capability engine allows, by the number with which developers choose it
/// (`ScalerFilter`); 0 for the plain one. `modes`: bits of `ScalingModes`.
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

/// Whether the picture gets visibly smaller in one direction at least, and not larger in the other.
bool GetsSmaller(const BlitParams& params) {
    constexpr float kLeast = 1.05f;
    if (params.pictures.empty()) return false;
    const auto [across, down] = RatiosOf(params.Current().destination, params.Current().source);
    return std::min(across, down) >= 1 && std::max(across, down) > kLeast;
}

}  // namespace

/// Takes the filter that a developer has set, or else the capability engine's. Where that is none with a
/// number of taps, the GPU's family and the kind of blit decide.
FilterChoice ChooseFilter(const GpuDevice& device, const BlitParams& params) {
    const AdapterCore& adapter = device.Adapter();
    const uint32_t usual = UsualFilter(adapter.Quality().QueryCurrent(VqFeature::Scaling));
    const uint32_t wanted = adapter.Tweaks().GetUInt("ScalerFilter", usual);
    const bool shrinks = GetsSmaller(params);
    const bool isNewest = adapter.Variant() >= GpuVariant::Gpu143a,
               mayConvertHdr = params.hdr.stream || adapter.GetSettings().IsOn(Setting::ToneMapper_Enable);
    const ScalerFilter filter = ToScalerFilter(wanted);
    if (static_cast<uint32_t>(filter) == wanted) {  // a filter that exists
        const bool isAsked = wanted != usual;
        // `Adaptive`, which most GPUs choose by themselves, does nothing for pictures that keep their size.
        const bool isForced = isAsked || filter != ScalerFilter::Adaptive;
        return {filter, shrinks && !isAsked, isForced && mayConvertHdr && !isNewest};
    }
    // The plain filter would leave details that are finer than the new pixels.
    if (shrinks) return {ScalerFilter::Taps88, true};
    if (!isNewest) return {};
    // The newest GPUs have no program for the plain filter, so they take the one that comes closest.
    return {wanted != 0 || mayConvertHdr ? ScalerFilter::Taps44 : ScalerFilter::Taps22};
}

BlitPlan PlanBlit(const VideoSurface& target, const BlitParams& params, bool isShown) {
    BlitPlan plan{.matrix = FindMatrix(target, params), .scaling = ChooseFilter(target.Device(), params)};
    PlanColors(plan, target, params, isShown);
    return plan;
}

}  // namespace mmd
