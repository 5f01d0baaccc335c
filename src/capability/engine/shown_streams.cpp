#include "capability/engine/shown_streams.h"

#include "capability/engine/activity_list.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "capability/sysinfo/user_choices.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/frame_rate_tracker.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"

namespace mmd {

/// The frame rate of the video that the device decodes: 30 or 60, or what a setting says.
uint32_t CadenceRateOf(GpuDevice& device) {
    const auto forced = OverrideOf(SettingsOf(device), Setting::FrameRateEstimateForceFps);
    if (forced) return *forced;
    constexpr uint32_t kRates[] = {60, 30, 30, 60};  // in the order of `FrameRateTracker::Rate`
    return kRates[static_cast<size_t>(device.Get<FrameRateTracker>().GetRate())];
}

bool IsStereo(const ActivityList& streams, GpuDevice& device) {
    return streams.Has(CodecFlag::H264View) || streams.Has(CodecFlag::H264Stereo) ||
           TweaksOf(device).GetBool("CM_Tweak_IsStereo", device.IsStereo());
}

void DescribeDevice(DecisionInputs& inputs, const ActivityList& streams, GpuDevice& device) {
    inputs.isStereo = IsStereo(streams, device);
    inputs.isExclusive = TweaksOf(device).GetBool("CM_Tweak_IsExclusive", device.IsExclusive());
    inputs.cadenceRate = CadenceRateOf(device);
}

bool IsVideoQualityForbidden(const AdapterCore& adapter) {
    return static_cast<int32_t>(adapter.GetSettings().GetValue(Setting::Cm_DisableVQOnDX11)) > 0;
}

/// `needsPermission`: features only run if the user or a setting allows them for Direct3D 11.
bool AllowsVideoQuality(const AdapterCore& adapter, bool needsPermission) {
    const Settings& settings = adapter.GetSettings();
    if (IsVideoQualityForbidden(adapter)) return false;
    return !needsPermission || settings.GetValue(Setting::Cm_EnableCMOnDX11) == 1 ||
           adapter.Quality().GetUserChoices().direct3D11;
}

}  // namespace mmd
