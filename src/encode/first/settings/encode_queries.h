#pragma once

#include <cstdint>
#include <optional>

#include "encode/first/settings/encoder_caps.h"

namespace mmd {
class GpuDevice;
}

namespace mmd::first {

/// How much the first encode engine does in a second. Empty when it has no such codec.
struct ThroughputQuery {
    uint32_t usage = 0;
    EncodeMode mode{};
    bool lowLatency = false;
};
std::optional<uint32_t> QueryThroughput(GpuDevice& device, const ThroughputQuery& query);

struct ValueRange {
    uint32_t least = 0, most = 0;

    bool Has(uint32_t value) const { return value >= least && value <= most; }
    friend bool operator==(const ValueRange&, const ValueRange&) = default;
};

/// What an application has already decided about a stream.
struct LimitsQuery {
    EncodeMode mode{};
    std::optional<uint32_t> level{}, width{}, height{};
    std::optional<uint32_t> references{}, longTermCount{}, layers{};
    std::optional<bool> bFrames{};
};
/// What is left to decide.
struct StreamLimits {
    uint32_t level = 0, highestLevel = 0;
    ValueRange width, height;
    ValueRange references, longTermCount, layers;
    bool bFrames = false;
};
/// Empty when no stream can be like that.
std::optional<StreamLimits> QueryLimits(GpuDevice& device, const LimitsQuery& query);

/// What applications get to know of an encoding mode. Empty when the device hasn't got it.
std::optional<ModeCaps> QueryModeCaps(GpuDevice& device, EncodeMode mode);

}  // namespace mmd::first
