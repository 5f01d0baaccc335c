#include "encode/first/settings/encode_queries.h"

#include <algorithm>
#include <array>

#include "encode/first/settings/config.h"
#include "encode/framework/h264_levels.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/decode_power_queue.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

constexpr uint32_t kMostReferences = 16;

uint32_t MacroblocksOf(uint32_t width, uint32_t height) {
    return static_cast<uint32_t>(DivideUp(width, 16) * DivideUp(height, 16));
}

/// How much faster the engine is with several instances and pipes, for each usage: 1 is twice as fast.
struct Speedup {
    double fast = 0, normal = 0, best = 0;
};

/// The numbers hold for all GPUs; their origin isn't known. Combinations without one count as not faster.
Speedup SpeedupOf(const Config& config) {
    const bool onePipe = config.twoPipesDisabled, keepsBlocks = config.offloadingDisabled;
    if (config.instances == 1) {
        if (!onePipe) return keepsBlocks ? Speedup{0.05, 0.2, 0.13} : Speedup{1.04, 0.75, 0.65};
        return keepsBlocks ? Speedup{} : Speedup{.fast = 0.18};
    }
    if (config.instances != 2) return {};
    if (!onePipe) return keepsBlocks ? Speedup{1.12, 1.1, 0.98} : Speedup{3.38, 2.18, 1.95};
    return keepsBlocks ? Speedup{0.59, 0.54, 0.46} : Speedup{};
}

/// Macroblocks a second with all instances and pipes. `usageIndex`: index in `ModeCaps::throughputs`.
uint32_t FasterThroughput(const ModeCaps& caps, EncodeMode mode, size_t usageIndex, const Speedup& speedup) {
    uint32_t macroblocks = caps.throughputs[usageIndex].macroblocks;
    const auto apply = [&](double factor) { macroblocks += static_cast<uint32_t>(macroblocks * factor); };
    // One usage gets the speedups of two: best quality, or the fastest one with layers. Why isn't known.
    const size_t combined = mode == EncodeMode::Full ? 2 : 0;
    if (usageIndex == 0 || usageIndex == combined) apply(speedup.fast);
    if (usageIndex == 1) apply(speedup.normal);
    if (usageIndex == 2 || usageIndex == combined) apply(speedup.best);
    return macroblocks;
}

/// The lowest level for frames of so many macroblocks, with `references` of them in the DPB.
uint32_t LeastLevel(uint32_t macroblocks, uint32_t references) {
    // The others have the same limits for size and DPB as the one before them.
    constexpr std::array<uint32_t, 10> kChoices{10, 11, 12, 21, 22, 31, 32, 40, 42, 50};
    for (const uint32_t level : kChoices) {
        const LevelLimits limits = LimitsOfLevel(level);
        if (macroblocks <= limits.frameMacroblocks && references <= limits.storedMacroblocks / macroblocks) {
            return level;
        }
    }
    return 51;
}

/// Finds out what an application's decisions leave of the other limits. Each `Find...` returns false if they
/// can't be fulfilled, and builds on the results of those before it.
class LimitsFinder {
public:
    LimitsFinder(const LimitsQuery& query, const ModeCaps& caps) : query_(query), caps_(caps) {}

    bool Find() {
        return FindLevel() && FindSize() && FindReferences() && FindLongTermCount() && FindLayers();
    }
    StreamLimits limits;

private:
    bool HasLayers() const { return query_.mode == EncodeMode::Layers; }
    bool WantsB() const { return query_.bFrames.value_or(false); }

    bool FindLevel();
    bool FindSize();
    bool FindReferences();
    bool FindLongTermCount();
    bool FindLayers();

    const LimitsQuery& query_;
    const ModeCaps& caps_;
    uint32_t frameMacroblocks_ = 0, storedMacroblocks_ = 0;
};

bool LimitsFinder::FindLevel() {
    limits.level = limits.highestLevel = query_.level.value_or(0);
    if (query_.level) {
        if (!IsListed(caps_.levels, *query_.level)) return false;
    } else {
        limits.level = std::ranges::min(caps_.levels);
        limits.highestLevel = std::ranges::max(caps_.levels);
    }
    const LevelLimits allowed = LimitsOfLevel(limits.highestLevel);
    frameMacroblocks_ = allowed.frameMacroblocks;
    storedMacroblocks_ = allowed.storedMacroblocks;
    return allowed.level != 0;
}

/// The level's largest frame limits width and height.
bool LimitsFinder::FindSize() {
    const ValueRange widths{caps_.leastWidth, caps_.mostWidth};
    const ValueRange heights{caps_.leastHeight, caps_.mostHeight};
    limits.width = widths;
    limits.height = heights;
    if (query_.width) {
        if (!widths.Has(*query_.width)) return false;
        limits.width = {*query_.width, *query_.width};
    }
    if (query_.height) {
        if (!heights.Has(*query_.height)) return false;
        limits.height = {*query_.height, *query_.height};
    }
    if (query_.width && query_.height) {
        return MacroblocksOf(*query_.width, *query_.height) <= frameMacroblocks_;
    }
    // The level limits the area, so an open side is longest where the other one is shortest.
    const uint32_t pixels = 256 * frameMacroblocks_;
    const uint32_t width = limits.width.least, height = limits.height.least;
    if (!query_.width) limits.width.most = std::clamp(pixels / height, widths.least, widths.most);
    if (!query_.height) limits.height.most = std::clamp(pixels / width, heights.least, heights.most);
    return true;
}

/// The level's DPB and the engine limit the references. B pictures need two.
bool LimitsFinder::FindReferences() {
    limits.references = {1, caps_.mostReferences};
    // The DPB's size is limited in macroblocks: it holds fewer of the largest pictures.
    const uint32_t pictureMacroblocks =
        std::min(frameMacroblocks_, MacroblocksOf(limits.width.most, limits.height.most));
    const uint32_t stored = std::min(kMostReferences, storedMacroblocks_ / pictureMacroblocks);
    if (stored == 0) return false;
    limits.bFrames = caps_.hasBFrames;
    if (WantsB()) {
        if (!limits.bFrames || limits.references.most < 2 || stored < 2) return false;
        limits.references.least = 2;
    }
    if (query_.bFrames) limits.bFrames = *query_.bFrames;
    if (!query_.references) {
        limits.references.most = stored;  // which isn't more than the engine's 16
        return true;
    }
    const uint32_t count = *query_.references;
    if (!limits.references.Has(count) || count > stored) return false;
    if (count < 2) limits.bFrames = false;
    limits.references = {count, count};
    return true;
}

bool LimitsFinder::FindLongTermCount() {
    // One reference at least is a short-term one. Streams with B pictures have no long-term references.
    limits.longTermCount = {0, WantsB() ? 0 : limits.references.most - 1};
    if (!query_.longTermCount) return true;
    const uint32_t count = *query_.longTermCount;
    if (count != 0) {
        if (WantsB()) return false;
        limits.bFrames = false;
    }
    if (count > limits.references.most - 1) return false;
    limits.longTermCount = {count, count};
    limits.references.least = std::max(count + 1, limits.references.least);
    return true;
}

/// Finds the number of temporal layers, and the lowest level for the smallest stream that is left.
bool LimitsFinder::FindLayers() {
    if (!query_.level) {
        limits.level =
            LeastLevel(MacroblocksOf(limits.width.least, limits.height.least), limits.references.least);
    }
    limits.layers = {1, 1};
    if (HasLayers()) {
        if (WantsB()) return false;
        // Upper layers have references, too, except for the highest one.
        uint32_t most = limits.references.most + 1;
        if (const uint32_t count = query_.longTermCount.value_or(0); count != 0) {
            most = limits.references.most == count ? 2 : 4;
        }
        limits.layers.most = std::min(caps_.highestLayer + 1, most);
    }
    if (!query_.layers) return true;
    if (*query_.layers > limits.layers.most) return false;
    limits.layers = {*query_.layers, *query_.layers};
    return true;
}

}  // namespace

std::optional<ModeCaps> QueryModeCaps(GpuDevice& device, EncodeMode mode) {
    const auto& config = device.Get<Config>();
    if (!(config.modes >> static_cast<uint32_t>(mode) & 1)) return {};
    ModeCaps caps = config.caps.Of(mode);
    caps.hasDisplays = caps.hasDisplays && config.wirelessEngine;
    return caps;
}

/// Returns how many macroblocks the engine codes in a second with the highest clocks that it can get.
std::optional<uint32_t> QueryThroughput(GpuDevice& device, const ThroughputQuery& query) {
    if (query.mode != EncodeMode::Full && query.mode != EncodeMode::Layers) return {};
    const auto& config = device.Get<Config>();
    uint32_t clock = 70'000;  // 700 MHz, in 10 kHz as all clocks
    if (config.power.isManaged) {
        const auto levels = LoadsOf(device).Levels(device);
        if (!levels) return {};
        clock = levels->back().engine;
    }
    const auto caps = QueryModeCaps(device, query.mode);
    if (!caps) return {};

    // At clocks of up to 375 MHz, the answer is a fixed number of macroblocks.
    struct Usage {
        uint32_t usage, slowAnswer;
    };
    constexpr std::array<Usage, 3> kUsages{{{1, 124'200}, {5, 108'000}, {10, 48'000}}};
    constexpr uint32_t kSlowClock = 37'500;
    const Usage* usage = std::ranges::find(kUsages, query.lowLatency ? 5 : query.usage, &Usage::usage);
    if (usage == kUsages.end()) usage = kUsages.begin();
    if (clock <= kSlowClock) return usage->slowAnswer;
    const auto usageIndex = static_cast<size_t>(usage - kUsages.begin());
    const double divisor = caps->throughputs[usageIndex].clock;
    return static_cast<uint32_t>(clock / divisor *
                                 FasterThroughput(*caps, query.mode, usageIndex, SpeedupOf(config)));
}

std::optional<StreamLimits> QueryLimits(GpuDevice& device, const LimitsQuery& query) {
    if (query.mode != EncodeMode::Full && query.mode != EncodeMode::Layers) return {};
    const auto caps = QueryModeCaps(device, query.mode);
    if (!caps) return {};
    LimitsFinder finder(query, *caps);
    if (!finder.Find()) return {};
    return finder.limits;
}

}  // namespace mmd::first
