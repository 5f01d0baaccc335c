#include "encode/framework/qor_encode_config.h"

#include "decode/decode_policy_module.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// Settings without a value change nothing.
void Override(const Settings& settings, Setting id, uint32_t& field) {
    if (const uint32_t value = settings.GetValue(id); value != Settings::kNotSet) field = value;
}

void Override(const Settings& settings, Setting id, bool& field) {
    if (const uint32_t value = settings.GetValue(id); value != Settings::kNotSet) field = value != 0;
}

}  // namespace

QorEncodeConfig::QorEncodeConfig(MmdDeviceBase& device) : caps(device.Adapter().Info()) {
    DecodePolicyModule policy(device);
    policy.Refresh();
    instances = policy.EngineValues()[1];
    copiesInput = DecodePolicyModule::GetFlag();
    blocksDisplays = policy.StateFlags()[0];
    power.perEngine = policy.StateFlags()[1];

    const AdapterInfo& info = device.Adapter().Info();
    const Settings& settings = device.Adapter().GetSettings();
    constexpr uint32_t kFirstWithSoftwareModes = 2016;
    if (info.GetHwWord96() >= kFirstWithSoftwareModes) {
        softwarePhase2 = settings.IsOn(Setting::QorBigSWSkypeOptimizationP2Enable) && info.GetHwFlag428();
        softwareMode = settings.IsOn(Setting::QorBigSWSkypeOptimizationEnable) ? 7 : 3;
    }
    ApplySettings(settings);
}

void QorEncodeConfig::ApplySettings(const Settings& settings) {
    constexpr Setting kModes[] = {Setting::QorForceH264Full, Setting::QorForceH264SVC,
                                  Setting::QorForceH264Entropy, Setting::QorForceH264Display};
    for (uint32_t mode = 0; mode < EncoderCaps::kModes; ++mode) {
        bool isOn = modes >> mode & 1;
        Override(settings, kModes[mode], isOn);
        modes = (modes & ~(1u << mode)) | uint32_t{isOn} << mode;
    }
    if (const uint32_t forced = settings.GetValue(Setting::QorForceNumInstances); forced <= 2) {
        instances = forced;
    }
    if (instances == 0) modes = 0;

    Override(settings, Setting::QorDisableTaskSubmission, submitsNothing);
    Override(settings, Setting::QorMinNumOutputsH264Full, full.outputs);
    Override(settings, Setting::QorNumFeedbackH264Full, full.feedback);
    Override(settings, Setting::QorMinNumOutputsH264Entropy, entropy.outputs);
    Override(settings, Setting::QorNumFeedbackH264Entropy, entropy.feedback);
    Override(settings, Setting::QorMinNumOutputsH264Display, display.outputs);
    Override(settings, Setting::QorNumFeedbackH264Display, display.feedback);
    Override(settings, Setting::QorNumTasksH264Display, displayTasks);
    Override(settings, Setting::QorRefTilingFormat, referenceTiling);
    Override(settings, Setting::QorExtraFeedbackSize, extraFeedbackBytes);
    Override(settings, Setting::QorEnableIBPlayback, playsRecordings);
    if (!playsRecordings) Override(settings, Setting::QorEnableIBDumping, makesRecordings);
    Override(settings, Setting::QorTossPoints, tossPoints);
    power.isManaged = !settings.IsOn(Setting::QorDisableWattlane);
    Override(settings, Setting::QorDEMEnforceHRD, enforcesHrd);
    Override(settings, Setting::QorEnableYUVCopy, copiesInput);
    Override(settings, Setting::QorEnableContextBasedPowerManagement, power.perEngine);
    Override(settings, Setting::QorForceYUVCopyEnable, copiesAllInput);
    copiesAllInput = copiesAllInput && copiesInput;
    if (const auto path = settings.GetText(TextSetting::QorFWStatsDumpPath)) statisticsPath = *path;
}

}  // namespace mmd
