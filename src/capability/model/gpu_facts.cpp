/*
 * Gathers what the capability model needs to know about a GPU into one `GpuFacts`. Hardware data
 * and settings come first; with a device, the driver's answers about memory type, clocks and
 * displays follow. The tweaks come last on both paths, so that they can replace what was read
 * before. `KeepClocksOf` can then fill gaps from an earlier reading, and the display helpers work
 * on the finished values.
 */
#include "capability/model/gpu_facts.h"

#include <algorithm>
#include <ranges>

#include "capability/sysinfo/tuning.h"
#include "capability/system_info.h"
#include "module/adapter_core.h"
#include "power/computer_state.h"
#include "services/settings.h"

namespace mmd {
namespace {

// A target without a desktop size keeps 0 x 0, which `AreaOf` turns into 0 and the helpers below
// take as no display, even if a refresh rate is stored for it.
void ReadDisplays(GpuFacts& facts, const AdapterInfo& info, const GpuDevice& device) {
    for (size_t i = 0; i < facts.displays.size(); ++i) {
        GpuFacts::Display& display = facts.displays[i];
        if (const auto size = info.GetDesktopSize(i)) {
            display.width = size->width;
            display.height = size->height;
        }
        if (const auto target = info.GetDisplayTarget(i)) display.bitsPerPixel = target->bitsPerPixel;
        display.refreshRate = info.GetTargetRefreshRate(device, i);
    }
    facts.desktopArea = info.GetDesktopArea(device);
    facts.areaAt60Hz = info.GetSixtyHzNormalizedPixelCount(device);
    facts.spansDisplays = info.GetDesktopSpanFlag(device);
}

/// Reads the developers' settings for the capability model. Unset ones are -1.
void ReadModelSettings(GpuFacts& facts, const Settings& settings) {
    // The signed type has to come before the conversion to float: an unset value would otherwise
    // become about 4.29 billion instead of -1.
    const auto value = [&](Setting id) { return static_cast<int32_t>(settings.GetValue(id)); };
    facts.integratedBudget = static_cast<float>(value(Setting::Cm_OverrideCm2ApuThreshold));
    facts.hybridBudget = static_cast<float>(value(Setting::Cm_OverrideCm2DgpuQxThreshold));
    facts.discreteBudget = static_cast<float>(value(Setting::Cm_OverrideCm2DgpuThreshold));
    // Unset (-1) becomes 0, so no lowest clock. Without the `max`, the cast would give 4294967295,
    // and `GpuSpeed::ReadMemory` would cap that to the current memory clock.
    facts.lowestMemoryClock = static_cast<uint32_t>(std::max(value(Setting::Cm_MinimumMClockOverride), 0));
}

/// What is known without asking the driver. The clocks stay empty.
GpuFacts ReadHardware(const AdapterCore& adapter) {
    const AdapterInfo& info = adapter.Info();
    return GpuFacts{.family = info.GetFamilyId(),
                    .revision = info.GetRevisionId(),
                    .deviceId = info.GetDeviceIdLow(),
                    .subvendorId = adapter.GetSystemInfo().GetSubsystemVendorId(),
                    .capabilityClass = adapter.GetSystemInfo().GetCapabilityClass(),
                    .computeUnits = info.Hardware().activeUnitCount,
                    .renderBackends = info.Hardware().renderBackends,
                    .powerLimit = info.Hardware().powerLimit,
                    .memorySpeed = info.Hardware().memorySpeed,
                    .memorySize = info.Hardware().memorySize,
                    .memoryWidth = info.Hardware().memoryWidth,
                    .memoryKind = {},
                    .memoryChannels = info.Hardware().memoryChannels,
                    .sharedMemoryClock = info.Hardware().sharedMemoryClock,
                    .sidePortClock = info.Hardware().sidePortClock,
                    .sidePortSize = info.Hardware().sidePortSize,
                    .linkClock = info.Hardware().linkClock,
                    .linkWidth = info.Hardware().linkWidth,
                    .systemGeneration = AdapterInfo::GetSystemGeneration(),
                    .servicePack = AdapterInfo::GetServicePackMajor(),
                    .platformYear = info.Hardware().platformYear,
                    .processorCores = info.Hardware().processorCores,
                    .hasOwnProcessor = info.Hardware().hasOwnProcessor,
                    .is64Bit = sizeof(void*) == 8,
                    .is32BitOn64Bit = AdapterInfo::IsWow64Process(),
                    .playbackLevel = adapter.Computer().PlaybackLevel()};
}

// Widens before multiplying, so that the product can't overflow 32 bits. 0 if either side is 0.
uint64_t AreaOf(const GpuFacts::Display& display) { return uint64_t{display.width} * display.height; }

}  // namespace

/// Reads all facts at once, as they have to fit together. Developers' tweaks may replace them.
GpuFacts GpuFacts::Read(const AdapterCore& adapter, GpuDevice* device) {
    constexpr uint32_t kPlaybackLevel = 0x18003;  // `DecodePowerLevel::High`

    const AdapterInfo& info = adapter.Info();
    GpuFacts facts = ReadHardware(adapter);
    ReadModelSettings(facts, adapter.GetSettings());
    if (!device) {
        // This early return needs its own call, as the one at the end isn't reached.
        Tune(facts, adapter.Tweaks());
        return facts;
    }

    // Code 0 leaves the field empty instead of storing 0 as a type.
    if (const uint32_t kind = info.GetMemoryTypeCode()) facts.memoryKind = kind;
    facts.currentClocks = info.GetClocks(*device);
    facts.playbackClocks = info.GetLevelClocks(*device, kPlaybackLevel);
    facts.highestClocks = info.GetClockLimits(*device);
    facts.sustainableClocks = adapter.PowerQueue().QuerySustainableClocks(*device);
    facts.isComposed = AdapterInfo::IsCompositionEnabled();
    facts.isHybrid = info.HasSwitchableGraphics(*device);
    facts.allowsQualityOnBattery = adapter.GetSystemInfo().AllowsQualityOnBattery();
    ReadDisplays(facts, info, *device);
    Tune(facts, adapter.Tweaks());
    return facts;
}

// Decides for each clock separately, so the result can mix both readings. New values are never
// overwritten, and what both lack stays empty.
void GpuFacts::KeepClocksOf(const GpuFacts& earlier) {
    if (!currentClocks) currentClocks = earlier.currentClocks;
    if (!playbackClocks) playbackClocks = earlier.playbackClocks;
    if (!highestClocks) highestClocks = earlier.highestClocks;
    if (!sustainableClocks) sustainableClocks = earlier.sustainableClocks;
}

size_t GpuFacts::CountDisplays() const {
    return static_cast<size_t>(
        std::ranges::count_if(displays, [](const Display& display) { return AreaOf(display) != 0; }));
}

// 0 if there is no display. `max` needs at least one element, so the array must not have size 0.
uint64_t GpuFacts::GetLargestDisplay() const {
    return std::ranges::max(displays | std::views::transform(AreaOf));
}

// Compares pixel counts, not shapes: one 1920 x 1080 display (2073600) with a 1280 x 720 desktop
// (921600) gives true, but a desktop of 1080 x 1920 gives false. `GpuSpeed::ReadDisplays` then
// counts the desktop's pixels instead of the display's.
bool GpuFacts::HasScaledDesktop() const {
    return CountDisplays() == 1 && GetLargestDisplay() != desktopArea && !spansDisplays;
}

}  // namespace mmd
