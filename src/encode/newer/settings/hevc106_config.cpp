#include "encode/newer/settings/hevc106_config.h"

#include "gpu/gpu_variant.h"
#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {

Hevc106Config::Hevc106Config(GpuDevice& device) {
    const Settings& settings = SettingsOf(device);
    // The setting alone decides, also where the GPU doesn't report such an encoder.
    isEnabled = settings.IsOn(Setting::HevcEncEnable);
    tellsSwizzleMode = VariantOf(device) >= GpuVariant::Gpu141a;
    OverrideBy(settings, Setting::HevcEncWorstCaseNumOutputs, worstCaseOutputs);
    dumpsLog = settings.IsOn(Setting::HevcEncEnableLogDump);
    fixesChroma = settings.IsOn(Setting::HevcEncEnableChromaBugWA);
}

}  // namespace mmd
