#pragma once

#include <cstdint>

namespace mmd {

class AdapterInfo;
class ControlPanel;
class GpuDevice;
class QualityManager;
class Settings;
class TweakParameters;
enum class GpuVariant : uint8_t;

// What most code wants of a device is its adapter's. These spare it both their headers.

const Settings& SettingsOf(const GpuDevice& device);
AdapterInfo& InfoOf(const GpuDevice& device);
GpuVariant VariantOf(const GpuDevice& device);
QualityManager& QualityOf(const GpuDevice& device);
ControlPanel& PanelOf(const GpuDevice& device);
TweakParameters& TweaksOf(const GpuDevice& device);

}  // namespace mmd
