#include "encode/first/settings/config.h"

#include "encode/first/settings/engine_report.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd::first {
namespace {

/// The engine, or nothing if the host has no context for it.
std::optional<EngineKind> IfReachable(GpuDevice& device, EngineKind engine) {
    const GpuJobContext* const context = device.GetContext(engine);
    if (!context || !context->IsReachable()) return {};
    return engine;
}

}  // namespace

/// Reads what driver and GPU report about the engine, and then applies the user's settings.
Config::Config(GpuDevice& device) : caps(InfoOf(device)) {
    EngineReport report(device);
    report.Refresh();
    instances = report.EngineValues()[EngineReport::kInstanceCount];
    blocksDisplays = report.StateFlags()[EngineReport::kForbidsDisplays];
    power.perEngine = report.StateFlags()[EngineReport::kHasClocksPerEngine];

    const AdapterInfo& info = InfoOf(device);
    wirelessEngine = IfReachable(device, EngineKind::DisplayEncode);
    // There are two kinds of engines for displays. If the GPU lists the old kind, the newer one encodes what
    // a display shows, else the old one does.
    const bool listsOldKind = info.HasEngine(EngineKind::OldDisplayEncode);
    displayEngine = listsOldKind ? wirelessEngine : IfReachable(device, EngineKind::OldDisplayEncode);
    // For video calls: applications get notices, and may decide more about pictures with layers.
    const Settings& settings = SettingsOf(device);
    constexpr uint32_t kFirstYearWithVideoCalls = 2016;
    if (info.Hardware().platformYear >= kFirstYearWithVideoCalls) {
        notifiesApplications =
            settings.IsOn(Setting::QorBigSWSkypeOptimizationP2Enable) && info.Hardware().hasSyncObjects;
        // Without the setting, applications may only choose what an engine without two pipes ignores.
        constexpr bool kIsIgnored = !EncoderCaps::kAbilities.twoPipes;
        choicesWithLayers = settings.IsOn(Setting::QorBigSWSkypeOptimizationEnable)
                                ? Choices::All()
                                : Choices{.twoPipes = kIsIgnored, .offloading = kIsIgnored};
    }
    ApplySettings(settings);
    ForbidAbilities(settings);
}

/// Applies the settings that take abilities away. They can't add one that the engine lacks.
void Config::ForbidAbilities(const Settings& settings) {
    const auto forbid = [&](Setting id, bool& isDisabled) {
        if (!isDisabled) OverrideBy(settings, id, isDisabled);
    };
    forbid(Setting::QorForceTwoPipeModeDisabled, twoPipesDisabled);
    forbid(Setting::QorForceMBOffloadingDisabled, offloadingDisabled);
    forbid(Setting::QorForceReservedVMCacheDisabled, reservedCacheDisabled);
    if (takesDirectPictures) OverrideBy(settings, Setting::QorEnableASW, takesDirectPictures);
}

/// Applies the other settings. Those that the user hasn't set change nothing.
void Config::ApplySettings(const Settings& settings) {
    // In the order of `EncodeMode`.
    constexpr Setting kModes[] = {Setting::QorForceH264Full, Setting::QorForceH264SVC,
                                  Setting::QorForceH264Entropy, Setting::QorForceH264Display};
    for (uint32_t mode = 0; mode < EncoderCaps::kModes; ++mode) {
        bool isOn = HasMode(static_cast<EncodeMode>(mode));
        OverrideBy(settings, kModes[mode], isOn);
        modes = (modes & ~(1u << mode)) | uint32_t{isOn} << mode;
    }
    // There are at most two instances. If the user hasn't chosen, the value is -1: the largest uint32_t.
    const uint32_t forcedInstances = settings.GetValue(Setting::QorForceNumInstances);
    if (forcedInstances <= 2) instances = forcedInstances;
    if (instances == 0) modes = 0;

    OverrideBy(settings, Setting::QorDisableTaskSubmission, submitsNothing);
    OverrideBy(settings, Setting::QorMinNumOutputsH264Full, full.outputs);
    OverrideBy(settings, Setting::QorNumFeedbackH264Full, full.feedback);
    OverrideBy(settings, Setting::QorMinNumOutputsH264Display, display.outputs);
    OverrideBy(settings, Setting::QorNumFeedbackH264Display, display.feedback);
    OverrideBy(settings, Setting::QorRefTilingFormat, referenceTiling);
    OverrideBy(settings, Setting::QorExtraFeedbackSize, extraFeedbackBytes);
    OverrideBy(settings, Setting::QorEnableIBPlayback, playsRecordings);
    if (!playsRecordings) OverrideBy(settings, Setting::QorEnableIBDumping, makesRecordings);
    OverrideBy(settings, Setting::QorTossPoints, tossPoints);
    power.isManaged = !settings.IsOn(Setting::QorDisableWattlane);  // whether clocks are requested by load
    OverrideBy(settings, Setting::QorDEMEnforceHRD, enforcesHrd);
    OverrideBy(settings, Setting::QorEnableYUVCopy, copiesInput);
    OverrideBy(settings, Setting::QorEnableContextBasedPowerManagement, power.perEngine);
    OverrideBy(settings, Setting::QorForceYUVCopyEnable, copiesAllInput);
    copiesAllInput = copiesAllInput && copiesInput;
    if (const auto path = settings.GetText(TextSetting::QorFWStatsDumpPath)) statisticsPath = *path;
}

}  // namespace mmd::first
