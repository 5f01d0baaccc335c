#include "encode/first/settings/encode_queries.h"

#include <algorithm>
#include <array>

#include "encode/first/settings/config.h"
#include "encode/framework/h264_levels.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/decode_power_queue.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

constexpr uint32_t kMostReferences = 16;

uint32_t MacroblocksOf(uint32_t width, uint32_t height) {
    return static_cast<uint32_t>(DivideUp(width, 16) * DivideUp(height, 16));
}

/// What further instances and pipes add, by how fast the engine has to be.
struct Speedup {
    double fast = 0, normal = 0, best = 0;
};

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

uint32_t Speed(uint32_t value, double factor) { return value + static_cast<uint32_t>(value * factor); }

/// The record's numbers with the speed-up; each pair tells at which clock the engine does how much.
void ApplySpeedup(EncoderCaps::Block& caps, const Speedup& speedup) {
    const auto apply = [&](size_t offset, double factor) {
        Put(std::span(caps), offset, Speed(At<uint32_t>(caps, offset), factor));
    };
    apply(252, speedup.fast);
    apply(260, speedup.normal);
    apply(268, speedup.fast);
    apply(268, speedup.best);
    apply(276, speedup.normal);
    apply(284, speedup.best);
}

/// The lowest level that has room for so many pictures.
uint32_t LeastLevel(uint32_t macroblocks, uint32_t references) {
    constexpr std::array<uint32_t, 10> kChoices{10, 11, 12, 21, 22, 31, 32, 40, 42, 50};
    for (const uint32_t level : kChoices) {
        const LevelLimits limits = LimitsOfLevel(level);
        if (macroblocks <= limits.frameMacroblocks && references <= limits.storedMacroblocks / macroblocks) {
            return level;
        }
    }
    return 51;
}

/// Finds out what one decision leaves of the others.
class LimitsFinder {
public:
    LimitsFinder(const LimitsQuery& query, const EncoderCaps::Block& caps) : query_(query), caps_(caps) {}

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
    const EncoderCaps::Block& caps_;
    uint32_t frameMacroblocks_ = 0, storedMacroblocks_ = 0;
};

bool LimitsFinder::FindLevel() {
    limits.level = limits.highestLevel = query_.level.value_or(0);
    if (query_.level) {
        if (!IsListed(caps_, kLevelsCaps, *query_.level)) return false;
    } else {
        limits.level = UINT32_MAX;
        for (uint32_t i = 1; i <= At<uint32_t>(caps_, kLevelsCaps); ++i) {
            const auto level = At<uint32_t>(caps_, kLevelsCaps + 4 * i);
            limits.level = std::min(limits.level, level);
            limits.highestLevel = std::max(limits.highestLevel, level);
        }
    }
    const LevelLimits allowed = LimitsOfLevel(limits.highestLevel);
    frameMacroblocks_ = allowed.frameMacroblocks;
    storedMacroblocks_ = allowed.storedMacroblocks;
    return allowed.level != 0;
}

bool LimitsFinder::FindSize() {
    const auto word = [&](size_t offset) { return At<uint32_t>(caps_, offset); };
    const ValueRange widths{word(kMinWidthCaps), word(kMaxWidthCaps)};
    const ValueRange heights{word(kMinHeightCaps), word(kMaxHeightCaps)};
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
    // What isn't decided ends where the other side is at its smallest.
    const uint32_t pixels = 256 * frameMacroblocks_;
    const uint32_t width = limits.width.least, height = limits.height.least;
    if (!query_.width) limits.width.most = std::clamp(pixels / height, widths.least, widths.most);
    if (!query_.height) limits.height.most = std::clamp(pixels / width, heights.least, heights.most);
    return true;
}

bool LimitsFinder::FindReferences() {
    const size_t place = HasLayers() ? kLayerReferencesCaps : kReferencesCaps;
    limits.references = {1, At<uint32_t>(caps_, place)};
    const uint32_t picture =
        std::min(frameMacroblocks_, MacroblocksOf(limits.width.most, limits.height.most));
    const uint32_t stored = std::min(kMostReferences, storedMacroblocks_ / picture);
    if (stored == 0) return false;
    limits.bFrames = caps_[kBFramesCaps] != std::byte{0};
    if (WantsB()) {
        if (!limits.bFrames || limits.references.most < 2 || stored < 2) return false;
        limits.references.least = 2;
    }
    if (query_.bFrames) limits.bFrames = *query_.bFrames;
    if (!query_.references) {
        limits.references.most = stored;
        return true;
    }
    const uint32_t count = *query_.references;
    if (!limits.references.Has(count) || count > stored) return false;
    if (count < 2) limits.bFrames = false;
    limits.references = {count, count};
    return true;
}

bool LimitsFinder::FindLongTermCount() {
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

bool LimitsFinder::FindLayers() {
    if (!query_.level) {
        limits.level =
            LeastLevel(MacroblocksOf(limits.width.least, limits.height.least), limits.references.least);
    }
    limits.layers = {1, 1};
    if (HasLayers()) {
        if (WantsB()) return false;
        uint32_t most = limits.references.most + 1;
        if (const uint32_t count = query_.longTermCount.value_or(0); count != 0) {
            most = limits.references.most == count ? 2 : 4;
        }
        limits.layers.most = std::min(At<uint32_t>(caps_, kHighestLayerCaps) + 1, most);
    }
    if (!query_.layers) return true;
    if (*query_.layers > limits.layers.most) return false;
    limits.layers = {*query_.layers, *query_.layers};
    return true;
}

}  // namespace

std::optional<EncoderCaps::Block> QueryModeCaps(GpuDevice& device, EncodeMode mode) {
    const auto& config = device.Get<Config>();
    const uint32_t bit = 1u << static_cast<uint32_t>(mode);
    if (!(config.modes & bit)) return {};
    EncoderCaps::Block caps = config.caps.BlockFor(bit);
    const std::array references{kMostReferences, 1u};
    if (mode == EncodeMode::Full) {
        Put(std::span(caps), kReferencesCaps, references);
        if (!config.wirelessEngine) caps[kWirelessCaps] = std::byte{0};
    }
    if (mode == EncodeMode::Layers) Put(std::span(caps), kLayerReferencesCaps, references);
    return caps;
}

std::optional<uint32_t> QueryThroughput(GpuDevice& device, const ThroughputQuery& query) {
    if (query.mode != EncodeMode::Full && query.mode != EncodeMode::Layers) return {};
    const auto& config = device.Get<Config>();
    uint32_t clock = 70'000;
    if (config.power.isManaged) {
        const auto levels = device.Adapter().PowerQueue().Loads().Levels(device);
        if (!levels) return {};
        clock = levels->back().engine;
    }
    auto caps = QueryModeCaps(device, query.mode);
    if (!caps) return {};
    ApplySpeedup(*caps, SpeedupOf(config));

    struct Usage {
        uint32_t usage, slowAnswer;
        size_t pair;
    };
    constexpr std::array<Usage, 3> kUsages{{{1, 124'200, 0}, {5, 108'000, 8}, {10, 48'000, 16}}};
    constexpr uint32_t kSlowClock = 37'500;
    const Usage* usage = std::ranges::find(kUsages, query.lowLatency ? 5 : query.usage, &Usage::usage);
    if (usage == kUsages.end()) usage = kUsages.begin();
    if (clock <= kSlowClock) return usage->slowAnswer;
    const size_t first = query.mode == EncodeMode::Full ? kThroughputCaps : kLayerThroughputCaps;
    const double divisor = At<uint32_t>(*caps, first + usage->pair);
    return static_cast<uint32_t>(clock / divisor * At<uint32_t>(*caps, first + usage->pair + 4));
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
