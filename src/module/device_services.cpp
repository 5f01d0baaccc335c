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
ChipQuirks& QuirksOf(const GpuDevice& device) { return device.Adapter().Quirks(); }
DecodeCaps& DecodeCapsOf(const GpuDevice& device) { return device.Adapter().GetDecodeCaps(); }
EventDispatcher& DispatcherOf(const GpuDevice& device) { return device.Adapter().Dispatcher(); }
VideoLoadTracker& LoadsOf(const GpuDevice& device) { return device.Adapter().Loads(); }
ThreadPool* PoolOf(const GpuDevice& device) { return device.Adapter().Pool(); }

}  // namespace mmd
