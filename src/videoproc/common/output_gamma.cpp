#include "videoproc/common/output_gamma.h"

#include <cmath>

#include "capability/cap_manager.h"
#include "capability/vq_feature_table.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/tweak_parameters.h"

namespace mmd {

float GetOutputGamma(const MmdDeviceBase& device) {
    const AdapterCore& adapter = device.Adapter();
    const bool isWanted = (adapter.Manager().QueryCurrent(VqFeature::StaticGamma) & 1) != 0;
    const float usual = isWanted ? 3 * adapter.FeatureTable().GetGammaStrength() + 0.5f : 1;
    const float gamma = adapter.Tweaks().GetFloat("OutputGamma", usual);
    return gamma > 0 ? 1 / gamma : 1;
}

OutputCurve GetOutputCurve(const MmdDeviceBase& device) {
    const AdapterCore& adapter = device.Adapter();
    if ((adapter.Manager().QueryCurrent(VqFeature::StaticGamma) & 1) == 0) return {};
    const float strength =
        adapter.Tweaks().GetFloat("OutputGammaStrength", adapter.FeatureTable().GetGammaStrength());
    const float gamma = 3 * strength + 0.5f;
    const float exponent = gamma > 0 ? 1 / gamma : 1;
    const float end = adapter.Tweaks().GetFloat("OutputGammaLineEnd", 0.018f);
    if (!(end > 0)) return {exponent};
    return {exponent, static_cast<float>(std::pow(double{end}, double{exponent}) / end)};
}

}  // namespace mmd
