#include "capability/system_info.h"

#include "capability/model/capability_class.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"

namespace mmd {

/// The GPU's identifiers. Developers may replace them ("tweaks") to try out the rules for another GPU.
SystemInfo::Chip SystemInfo::GetChip() const {
    const TweakParameters& tweaks = adapter_.Tweaks();
    const AdapterInfo& info = adapter_.Info();
    return {tweaks.GetUInt("CM_Tweak_FamilyId", info.GetFamilyId()),
            tweaks.GetUInt("CM_Tweak_RevisionId", info.GetRevisionId()),
            tweaks.GetUInt("CM_Tweak_DeviceId", info.GetDeviceIdLow())};
}

/// The group of GPUs with the same rules for video quality: by a tweak, else a setting, else the GPU's ids.
uint32_t SystemInfo::GetCapabilityClass() const {
    auto number = OverrideOf(adapter_.GetSettings(), Setting::CapabilityClass);
    if (!number) {
        const auto [family, revision, deviceId] = GetChip();
        number = CapabilityClassOf(family, revision, deviceId);
    }
    return adapter_.Tweaks().GetUInt("CM_Tweak_CapabilityClass", *number);
}

bool SystemInfo::HasCapabilityModel() const {
    const auto [family, revision, deviceId] = GetChip();
    return UsesCapabilityModel(family, revision, deviceId, adapter_.GetSettings().IsOn(Setting::Cm_UseCM2));
}

uint32_t SystemInfo::GetSubsystemVendorId() const {
    return OverrideOf(adapter_.GetSettings(), Setting::SubvendorID)
        .value_or(adapter_.Info().Hardware().subsystemIds & 0xFFFF);
}

uint32_t SystemInfo::GetSubsystemId() const {
    return OverrideOf(adapter_.GetSettings(), Setting::SubsystemID)
        .value_or(adapter_.Info().Hardware().subsystemIds >> 16);
}

bool SystemInfo::AllowsQualityOnBattery() const {
    return adapter_.Tweaks().GetBool("CM_Tweak_QualityOnBattery", adapter_.Info().KeepsQualityOnBattery());
}

}  // namespace mmd
