/*
 * Overrides composing limits in place, each by its own setting, so the others keep the caller's
 * values.
 */
#include "capability/engine/limit_overrides.h"

#include "services/settings.h"

namespace mmd {

void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits) {
    const auto replace = [&](uint32_t& limit, Setting setting) {
        // The old limit isn't compared, so a setting can raise it as well as lower it.
        if (settings.IsOn(setting)) limit = settings.GetValue(setting);
    };
    replace(limits.width, Setting::CmMode_MaximumPCOMResolutionWidth);
    replace(limits.height, Setting::CmMode_MaximumPCOMResolutionHeight);
    replace(limits.depth, Setting::CmMode_MaximumPCOMResolutionDepth);
    replace(limits.frameRate, Setting::CmMode_MaximumPCOMFrameRate);
}

}  // namespace mmd
