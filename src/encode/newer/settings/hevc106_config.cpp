#include "encode/newer/settings/hevc106_config.h"

#include "gpu/gpu_variant.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/setting_overrides.h"
#include "services/settings.h"

namespace mmd {

Hevc106Config::Hevc106Config(GpuDevice& device) {
    const Settings& settings = device.Adapter().GetSettings();
    // Whoever switches it on may do so where the GPU hasn't said that it can.
    isEnabled = settings.IsOn(Setting::HevcEncEnable);
    tellsSwizzleMode = device.Adapter().Variant() >= GpuVariant::Gpu141a;
    OverrideBy(settings, Setting::HevcEncWorstCaseNumOutputs, worstCaseOutputs);
    dumpsLog = settings.IsOn(Setting::HevcEncEnableLogDump);
    fixesChroma = settings.IsOn(Setting::HevcEncEnableChromaBugWA);
}

}  // namespace mmd
