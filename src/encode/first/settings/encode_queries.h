#pragma once

#include <cstdint>
#include <optional>

#include "encode/first/settings/encoder_caps.h"

namespace mmd {
class GpuDevice;
}

namespace mmd::first {

/// The stream for which the engine's speed is asked.
struct ThroughputQuery {
    uint32_t usage = 0;  ///< see `kFastUsage`
    EncodeMode mode{};
    bool lowLatency = false;
};
/// Macroblocks that the engine codes in a second, at the highest clocks. Empty if it lacks the mode.
std::optional<uint32_t> QueryThroughput(GpuDevice& device, const ThroughputQuery& query);

struct ValueRange {
    uint32_t least = 0, most = 0;

    bool Has(uint32_t value) const { return value >= least && value <= most; }
    friend bool operator==(const ValueRange&, const ValueRange&) = default;
};

/// What an application has already decided about a stream; empty: not yet.
struct LimitsQuery {
    EncodeMode mode{};
    std::optional<uint32_t> level{}, width{}, height{};
    std::optional<uint32_t> references{}, longTermCount{}, layers{};
    std::optional<bool> bFrames{};
};
/// What is still possible for a stream. `level` is the lowest that suffices.
struct StreamLimits {
    uint32_t level = 0, highestLevel = 0;
    ValueRange width, height;
    ValueRange references, longTermCount, layers;
    bool bFrames = false;
};
/// Returns the remaining choices. Empty if the decisions contradict each other or exceed the engine.
std::optional<StreamLimits> QueryLimits(GpuDevice& device, const LimitsQuery& query);

/// What the engine can do in a mode. Empty if settings forbid the mode, or the device has no such engine.
std::optional<ModeCaps> QueryModeCaps(GpuDevice& device, EncodeMode mode);

}  // namespace mmd::first
