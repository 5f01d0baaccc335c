/*
 * Lets settings replace what the engine has decided: a value counts only if the setting is in use,
 * and otherwise the decision stays.
 */
#include "capability/engine/setting_overrides.h"

namespace mmd {

std::optional<uint32_t> OverrideOf(const Settings& settings, std::optional<Setting> setting) {
    if (!setting) return {};
    const uint32_t value = settings.GetValue(*setting);
    // 0 is an override like any other; only `kNotSet` gives an empty result.
    return value == Settings::kNotSet ? std::nullopt : std::optional(value);
}

void OverrideLimits(const Settings& settings, CmModeState::PcomLimits& limits) {
    const auto replace = [&](uint32_t& limit, Setting setting) {
        // Each limit is replaced on its own.
        if (settings.IsOn(setting)) limit = settings.GetValue(setting);
    };
    replace(limits.width, Setting::CmMode_MaximumPCOMResolutionWidth);
    replace(limits.height, Setting::CmMode_MaximumPCOMResolutionHeight);
    replace(limits.depth, Setting::CmMode_MaximumPCOMResolutionDepth);
    replace(limits.frameRate, Setting::CmMode_MaximumPCOMFrameRate);
}

}  // namespace mmd
