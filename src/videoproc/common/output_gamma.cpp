#include "videoproc/common/output_gamma.h"

#include <cmath>
#include <optional>

#include "capability/control_panel.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/tweak_parameters.h"

namespace mmd {
namespace {

/// Returns the gamma that the user has chosen, from 0.5 to 3.5 (brightest), or nothing without correction.
std::optional<float> FindDisplayGamma(const AdapterCore& adapter) {
    if (!adapter.Quality().IsOn(VqFeature::StaticGamma)) return {};
    return 3 * adapter.Tweaks().GetFloat("OutputGammaStrength", adapter.Panel().GetGammaStrength()) + 0.5f;
}
float ExponentFor(float gamma) { return gamma > 0 ? 1 / gamma : 1; }

}  // namespace

float GetOutputGamma(const GpuDevice& device) {
    const AdapterCore& adapter = device.Adapter();
    return ExponentFor(adapter.Tweaks().GetFloat("OutputGamma", FindDisplayGamma(adapter).value_or(1.0f)));
}

OutputCurve GetOutputCurve(const GpuDevice& device) {
    const AdapterCore& adapter = device.Adapter();
    const std::optional<float> gamma = FindDisplayGamma(adapter);
    if (!gamma) return {};
    const float exponent = ExponentFor(*gamma);
    // Up to this value, the result grows in a straight line, which meets the curve there.
    const float end = adapter.Tweaks().GetFloat("OutputGammaLineEnd", 0.018f);
    if (!(end > 0)) return {exponent};
    return {exponent, static_cast<float>(std::pow(double{end}, double{exponent}) / end)};
}

}  // namespace mmd
