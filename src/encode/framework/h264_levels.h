#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace mmd {

/// The profile whose decoders know neither B pictures nor fields, nor arithmetic coding.
inline constexpr uint32_t kH264Baseline = 66;

/// What an H.264 level allows.
struct LevelLimits {
    uint32_t level = 0;  ///< 0 for one that doesn't exist
    uint32_t frameMacroblocks = 396;
    uint32_t storedMacroblocks = 2376;
    uint32_t bitrate = 10'000'000;
    uint32_t bufferBits = 10'000'000;
    uint32_t secondMacroblocks = 0;
};

inline constexpr LevelLimits kLevelLimits[] = {
    {10, 99, 396, 64'000, 174'000, 1485},
    {11, 396, 900, 192'000, 500'000, 3000},
    {12, 396, 2376, 384'000, 1'000'000, 6000},
    {13, 396, 2376, 768'000, 2'000'000, 11'880},
    {20, 396, 2376, 2'000'000, 2'000'000, 11'880},
    {21, 792, 4752, 4'000'000, 4'000'000, 19'800},
    {22, 1620, 8100, 4'000'000, 4'000'000, 20'250},
    {30, 1620, 8100, 10'000'000, 10'000'000, 40'500},
    {31, 3600, 18000, 14'000'000, 14'000'000, 108'000},
    {32, 5120, 20480, 20'000'000, 20'000'000, 216'000},
    {40, 8192, 32768, 20'000'000, 25'000'000, 245'760},
    {41, 8192, 32768, 50'000'000, 62'500'000, 245'760},
    {42, 8704, 34816, 50'000'000, 62'500'000, 522'240},
    {50, 22080, 110400, 135'000'000, 135'000'000, 589'824},
    {51, 36864, 184320, 240'000'000, 240'000'000, 983'040},
    {.level = 52, .frameMacroblocks = 36864, .storedMacroblocks = 184320, .secondMacroblocks = 2'073'600},
};

constexpr LevelLimits LimitsOfLevel(uint32_t level) {
    const auto* const found = std::ranges::find(kLevelLimits, level, &LevelLimits::level);
    return found == std::end(kLevelLimits) ? LevelLimits{} : *found;
}

/// How many frames a decoder can keep, of so many macroblocks each.
constexpr uint32_t MostStoredFrames(const LevelLimits& level, uint32_t frameMacroblocks) {
    return std::min(16u, level.storedMacroblocks / frameMacroblocks);
}

/// What a stream asks of its decoders.
struct LevelNeeds {
    uint32_t columns = 0, rows = 0;  ///< macroblocks of a frame
    uint32_t storedFrames = 0;
    uint64_t secondMacroblocks = 0;
    uint32_t bitrate = 0;  ///< as the baseline profile counts it
};

/// The lowest level from `level` on that is enough; 0 if there is none. The highest one has to do for any
/// rate of bits.
constexpr uint32_t LevelFor(const LevelNeeds& needs, uint32_t level) {
    const uint32_t frame = needs.columns * needs.rows, longest = std::max(needs.columns, needs.rows);
    for (const LevelLimits& limits : kLevelLimits) {
        if (limits.level >= level && limits.frameMacroblocks >= frame &&
            8 * limits.frameMacroblocks >= longest * longest &&
            limits.storedMacroblocks >= needs.storedFrames * frame &&
            limits.secondMacroblocks >= needs.secondMacroblocks &&
            (limits.bitrate >= needs.bitrate || &limits == std::end(kLevelLimits) - 1)) {
            return limits.level;
        }
    }
    return 0;
}

}  // namespace mmd
