#include "encode/newer/settings/hevc106_config.h"

#include "gpu/gpu_variant.h"
#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {

Hevc106Config::Hevc106Config(GpuDevice& device) {
    const Settings& settings = SettingsOf(device);
    // Whoever switches it on may do so where the GPU hasn't said that it can.
    isEnabled = settings.IsOn(Setting::HevcEncEnable);
    tellsSwizzleMode = VariantOf(device) >= GpuVariant::Gpu141a;
    OverrideBy(settings, Setting::HevcEncWorstCaseNumOutputs, worstCaseOutputs);
    dumpsLog = settings.IsOn(Setting::HevcEncEnableLogDump);
    fixesChroma = settings.IsOn(Setting::HevcEncEnableChromaBugWA);
}

}  // namespace mmd
