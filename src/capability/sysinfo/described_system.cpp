#include "capability/sysinfo/described_system.h"

#include <algorithm>
#include <string_view>

namespace mmd {
namespace {

constexpr uint32_t Bits(uint32_t word, uint32_t first, uint32_t count = 1) {
    return word >> first & ((1u << count) - 1);
}

/// Converts the name of a memory type to its bit in `GpuFacts::memoryKind`. An abbreviated name means the
/// first type that begins with it. Empty for unknown names.
std::optional<uint32_t> MemoryKindOf(const SystemDescription& system) {
    const std::string_view text(system.memoryKind.data(), system.memoryKind.size());
    const std::string_view name = text.substr(0, text.find('\0'));
    uint32_t kind = 1;
    for (const std::string_view known : {"DDR2", "DDR3", "GDDR2", "GDDR3", "GDDR4", "GDDR5"}) {
        if (known.starts_with(name)) return kind;
        kind *= 2;
    }
    return {};
}

struct DescribedSwitch {
    uint32_t bit;
    bool UserChoices::*choice;
};
/// The bits of `SystemDescription::choices`. Bit 16 stands for two features.
constexpr DescribedSwitch kSwitches[] = {
    {0, &UserChoices::pulldown},
    {1, &UserChoices::denoise},
    {2, &UserChoices::detail},
    {3, &UserChoices::colorVibrance},
    {4, &UserChoices::fleshtone},
    {5, &UserChoices::dynamicContrast},
    {14, &UserChoices::isDeinterlaceAutomatic},
    {15, &UserChoices::staticGamma},
    {16, &UserChoices::blueStretch},
    {16, &UserChoices::trueWhite},
    {17, &UserChoices::overridesModel},
    {18, &UserChoices::lcdOverdrive},
    {19, &UserChoices::mosquitoNoise},
    {20, &UserChoices::deblocking},
    {26, &UserChoices::internetVideo},
    {27, &UserChoices::cameraShake},
    {28, &UserChoices::shakeDetection},
    {31, &UserChoices::cameraShakeLevel},
};
/// The bits of `SystemDescription::furtherChoices`.
constexpr DescribedSwitch kFurtherSwitches[] = {
    {0, &UserChoices::falseContour},   {5, &UserChoices::superResolution}, {6, &UserChoices::holisticAdapt},
    {7, &UserChoices::direct3D11},     {8, &UserChoices::colorStretch},    {9, &UserChoices::comprArtifRemov},
    {10, &UserChoices::frameRateConv},
};

/// Copies the facts about the GPU and its memory.
void TakeHardware(const SystemDescription& system, GpuFacts& facts) {
    facts.family = system.family;
    facts.revision = system.revision;
    facts.deviceId = system.deviceId;
    facts.subvendorId = system.subvendorId;
    facts.capabilityClass = system.capabilityClass;
    facts.computeUnits = system.computeUnits;
    facts.renderBackends = system.renderBackends;
    facts.powerLimit = system.powerLimit;
    facts.memorySize = system.memorySize;
    facts.memoryWidth = system.memoryWidth;
    facts.memoryKind = MemoryKindOf(system);
    facts.memoryChannels = system.memoryChannels;
    facts.sharedMemoryClock = system.sharedMemoryClock;
    facts.sidePortClock = system.sidePortClock;
    facts.sidePortSize = system.sidePortSize;
    facts.linkClock = system.linkClock;
    facts.linkWidth = system.linkWidth;
}

}  // namespace

/// Converts the description of a computer to the facts that a capability engine decides by.
GpuFacts FactsOf(const SystemDescription& system) {
    constexpr uint32_t kUsualLevel = 4;  // beyond those of power schemes, so that none limits the features
    GpuFacts facts;
    TakeHardware(system, facts);
    // The description has only one set of clocks, which stands for all.
    const EngineClocks clocks{system.engineClock, system.memoryClock};
    facts.currentClocks = clocks;
    facts.highestClocks = LevelClocks{.engine = clocks.engine,
                                      .memory = clocks.memory,
                                      .video = system.videoClock,
                                      .decode = system.decodeClock};
    facts.sustainableClocks = SustainableClocks{.engine = clocks.engine / kClockUnitsPerMHz,
                                                .units = system.computeUnits,
                                                .memory = clocks.memory / kClockUnitsPerMHz};
    facts.playbackClocks = facts.highestClocks;
    // All generations from 7 on count the same.
    facts.systemGeneration = std::min(Bits(system.platform, 4, 4), 7u);
    facts.servicePack = Bits(system.platform, 8, 4);
    facts.processorCores = system.processorCores;
    facts.hasOwnProcessor = Bits(system.platform, 13) != 0;
    facts.is64Bit = Bits(system.platform, 15) != 0;
    facts.is32BitOn64Bit = Bits(system.platform, 16) != 0;
    facts.allowsQualityOnBattery = Bits(system.furtherChoices, 4) != 0;
    facts.isComposed = Bits(system.platform, 2) != 0;
    facts.playbackLevel = kUsualLevel;
    // The desktop counts as a single display. With more than two, no feature would run.
    facts.displays[0] = {.width = system.desktopWidth, .height = system.desktopHeight};
    facts.desktopArea = facts.areaAt60Hz = system.desktopWidth * system.desktopHeight;
    facts.spansDisplays = Bits(system.platform, 0) != 0;
    return facts;
}

/// Converts the user's choices in the description of a computer.
UserChoices ChoicesOf(const SystemDescription& system) {
    constexpr uint32_t kLastMethod = 6;  // one more than there are: counts as the automatic choice
    const uint32_t method = Bits(system.choices, 6, 8);
    const uint32_t range = Bits(system.choices, 21, 2);
    const uint32_t battery = Bits(system.choices, 29, 2);
    UserChoices choices{
        .deinterlaceMethod = method <= kLastMethod ? method : 0,
        .dynamicRange = range <= 2 ? range : 0,
        .demoMode = Bits(system.choices, 24, 2),
        .batteryMode =
            battery <= 2 ? static_cast<UserChoices::BatteryMode>(battery) : UserChoices::BatteryMode::None,
        // One bit stands for all features that adapt, but only the removal of mosquito noise then does.
        .holisticOptions = Bits(system.furtherChoices, 6) != 0 ? UserChoices::kMosquitoNoise : 0u,
        .contrast = 0,    // the description has no colours, and capability engines read none
        .saturation = 0,  // likewise
    };
    for (const auto& [bit, choice] : kSwitches) choices.*choice = Bits(system.choices, bit) != 0;
    for (const auto& [bit, choice] : kFurtherSwitches)
        choices.*choice = Bits(system.furtherChoices, bit) != 0;
    return choices;
}

}  // namespace mmd
