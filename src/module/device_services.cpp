#include "module/device_services.h"

#include "module/adapter_core.h"
#include "module/device_base.h"

namespace mmd {

const Settings& SettingsOf(const GpuDevice& device) { return device.Adapter().GetSettings(); }
AdapterInfo& InfoOf(const GpuDevice& device) { return device.Adapter().Info(); }
GpuVariant VariantOf(const GpuDevice& device) { return device.Adapter().Variant(); }
QualityManager& QualityOf(const GpuDevice& device) { return device.Adapter().Quality(); }
ControlPanel& PanelOf(const GpuDevice& device) { return device.Adapter().Panel(); }
TweakParameters& TweaksOf(const GpuDevice& device) { return device.Adapter().Tweaks(); }

}  // namespace mmd
