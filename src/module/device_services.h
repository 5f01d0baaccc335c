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

// Shortcuts from a device to the objects of its adapter, so that most code needs the headers of neither.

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
/// The adapter's thread pool. Null if the settings switch background work off, or without memory.
ThreadPool* PoolOf(const GpuDevice& device);

}  // namespace mmd
