#pragma once

#include <cstdint>

namespace mmd {

class AdapterInfo;
class ChipQuirks;
class ControlPanel;
class DecodeCaps;
class EventDispatcher;
class GpuDevice;
class QualityManager;
class Settings;
class ThreadPool;
class TweakParameters;
class VideoLoadTracker;
enum class GpuVariant : uint8_t;

// What most code wants of a device is its adapter's. These spare it both their headers.

const Settings& SettingsOf(const GpuDevice& device);
AdapterInfo& InfoOf(const GpuDevice& device);
GpuVariant VariantOf(const GpuDevice& device);
QualityManager& QualityOf(const GpuDevice& device);
ControlPanel& PanelOf(const GpuDevice& device);
TweakParameters& TweaksOf(const GpuDevice& device);
ChipQuirks& QuirksOf(const GpuDevice& device);
DecodeCaps& DecodeCapsOf(const GpuDevice& device);
EventDispatcher& DispatcherOf(const GpuDevice& device);
VideoLoadTracker& LoadsOf(const GpuDevice& device);
/// Null when the settings switch background work off.
ThreadPool* PoolOf(const GpuDevice& device);

}  // namespace mmd
