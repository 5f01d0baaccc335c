#include "encode/first/settings/encode_queries.h"

#include <algorithm>
#include <array>

#include "encode/first/settings/config.h"
#include "encode/framework/h264_levels.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

uint32_t MacroblocksOf(uint32_t width, uint32_t height) {
    return static_cast<uint32_t>(DivideUp(width, 16) * DivideUp(height, 16));
}

/// How much faster several instances, two pipes and offloading are, for each usage: 1 is twice as fast.
struct Speedup {
    double fast = 0, normal = 0, best = 0;
};

/// The numbers hold for all GPUs. Combinations without numbers count as not faster.
Speedup SpeedupOf(const Config& config) {
    // Columns: with two pipes and offloading, without offloading, without two pipes, without both.
    constexpr Speedup kOneInstance[] = {{1.04, 0.75, 0.65}, {0.05, 0.2, 0.13}, {.fast = 0.18}, {}};
    constexpr Speedup kTwoInstances[] = {{3.38, 2.18, 1.95}, {1.12, 1.1, 0.98}, {}, {0.59, 0.54, 0.46}};
    if (config.instances != 1 && config.instances != 2) return {};
    const size_t column = (config.twoPipesDisabled ? 2 : 0) + (config.offloadingDisabled ? 1 : 0);
    return config.instances == 1 ? kOneInstance[column] : kTwoInstances[column];
}

/// Macroblocks a second with all instances and pipes, at the clock of `ModeCaps::throughputs`.
uint32_t FasterThroughput(const ModeCaps& caps, EncodeMode mode, size_t usageIndex, const Speedup& speedup) {
    constexpr size_t kFast = 0, kNormal = 1, kBest = 2;  // indices in `throughputs`
    uint32_t macroblocks = caps.throughputs[usageIndex].macroblocks;
    const auto apply = [&](double factor) { macroblocks += static_cast<uint32_t>(macroblocks * factor); };
    // The best usage without layers and the fastest one with layers get both speedups.
    const bool hasBoth = usageIndex == (mode == EncodeMode::Full ? kBest : kFast);
    if (usageIndex == kFast || hasBoth) apply(speedup.fast);
    if (usageIndex == kNormal) apply(speedup.normal);
    if (usageIndex == kBest || hasBoth) apply(speedup.best);
    return macroblocks;
}

/// The lowest level for frames of so many macroblocks, with `references` of them in the DPB.
uint32_t LeastLevel(uint32_t macroblocks, uint32_t references) {
    for (const LevelLimits& limits : kLevelLimits) {
        if (macroblocks <= limits.frameMacroblocks && references <= limits.storedMacroblocks / macroblocks) {
            return limits.level;
        }
    }
    return 51;  // no level suffices; this one has the highest limits
}

/// Finds the limits of a stream about which an application has already decided some things. Each `Find...`
/// adds limits to those found before, and returns false if the decisions can't be fulfilled.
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
    uint32_t frameMacroblocks_ = 0, storedMacroblocks_ = 0;  ///< of the highest level, as in `LevelLimits`
};

/// If the application hasn't chosen a level, the highest one of the engine sets the other limits.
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
    const uint32_t pixels = 16 * 16 * frameMacroblocks_;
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
    // At least one reference is a short-term one. Streams with B pictures have no long-term references.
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
        // Allow one layer more than there are references, though `LayeredGopManager` never needs more than
        // two. With long-term references of the application's, there is no such limit: the manager refuses
        // pictures for which no slot is left.
        const bool hasLongTerm = query_.longTermCount.value_or(0) != 0;
        limits.layers.most = caps_.highestLayer + 1;
        if (!hasLongTerm) limits.layers.most = std::min(limits.layers.most, limits.references.most + 1);
    }
    if (!query_.layers) return true;
    if (*query_.layers > limits.layers.most) return false;
    limits.layers = {*query_.layers, *query_.layers};
    return true;
}

}  // namespace

std::optional<ModeCaps> QueryModeCaps(GpuDevice& device, EncodeMode mode) {
    const auto& config = device.Get<Config>();
    if (!config.HasMode(mode)) return {};
    ModeCaps caps = config.caps.Of(mode);
    caps.hasDisplays = caps.hasDisplays && config.wirelessEngine;
    return caps;
}

/// Returns how many macroblocks the engine codes in a second with the highest clocks that it can get.
std::optional<uint32_t> QueryThroughput(GpuDevice& device, const ThroughputQuery& query) {
    if (query.mode != EncodeMode::Full && query.mode != EncodeMode::Layers) return {};
    const auto& config = device.Get<Config>();
    uint32_t clock = 70'000;  // 700 MHz, as all clocks in 10 kHz; only if the library doesn't request clocks
    if (config.power.isManaged) {
        const auto levels = LoadsOf(device).Levels(device);
        if (!levels) return {};
        clock = levels->back().engine;
    }
    const auto caps = QueryModeCaps(device, query.mode);
    if (!caps) return {};

    // Speed is proportional to the clock, but a fixed number at up to 375 MHz.
    constexpr uint32_t kSlowClock = 37'500;
    constexpr std::array kUsages{kFastUsage, kNormalUsage, kBestUsage};  // as in `throughputs`
    constexpr std::array kSlowAnswers{124'200u, 108'000u, 48'000u};
    const auto* const usage = std::ranges::find(kUsages, query.lowLatency ? kNormalUsage : query.usage);
    // Unknown usages count as the fastest one.
    const auto usageIndex = usage != kUsages.end() ? static_cast<size_t>(usage - kUsages.begin()) : 0;
    if (clock <= kSlowClock) return kSlowAnswers[usageIndex];
    const double usualClock = caps->throughputs[usageIndex].clock;
    return static_cast<uint32_t>(clock / usualClock *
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
