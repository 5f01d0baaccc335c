#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace mmd {

/// profile_idc of the Baseline profile, which has no B pictures, no fields and no CABAC.
inline constexpr uint32_t kH264Baseline = 66;

/// What an H.264 level allows. The initial values are for levels that the table doesn't have.
struct LevelLimits {
    uint32_t level = 0;                 ///< level_idc, 10 times the level; 0: no such level
    uint32_t frameMacroblocks = 396;    ///< MaxFS: macroblocks of a frame
    uint32_t storedMacroblocks = 2376;  ///< MaxDpbMbs: macroblocks of all frames in the DPB
    uint32_t bitrate = 10'000'000;      ///< MaxBR in bits per second, of the Baseline and Main profiles
    uint32_t bufferBits = 10'000'000;   ///< MaxCPB in bits
    uint32_t secondMacroblocks = 0;     ///< MaxMBPS: macroblocks per second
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
    // Level 5.2 keeps the initial bit rate and buffer. `LevelFor` doesn't compare them.
    {.level = 52, .frameMacroblocks = 36864, .storedMacroblocks = 184320, .secondMacroblocks = 2'073'600},
};

/// The limits of the level with that level_idc, or the initial values.
constexpr LevelLimits LimitsOfLevel(uint32_t level) {
    const auto* const found = std::ranges::find(kLevelLimits, level, &LevelLimits::level);
    return found == std::end(kLevelLimits) ? LevelLimits{} : *found;
}

/// MaxDpbFrames: how many frames of `frameMacroblocks` each the DPB holds.
constexpr uint32_t MostStoredFrames(const LevelLimits& level, uint32_t frameMacroblocks) {
    return std::min(16u, level.storedMacroblocks / frameMacroblocks);
}

struct LevelNeeds {
    uint32_t columns = 0, rows = 0;  ///< macroblocks of a frame
    uint32_t storedFrames = 0;       ///< max_num_ref_frames
    uint64_t secondMacroblocks = 0;  ///< macroblocks per second; 0: unknown
    uint32_t bitrate = 0;            ///< bits per second, scaled to the Baseline profile; 0: unknown
};

/// The lowest level from `level` on that meets `needs`; 0 if there is none. The highest level has no limit
/// for the bit rate here, so that streams with very high rates can still be signalled.
constexpr uint32_t LevelFor(const LevelNeeds& needs, uint32_t level) {
    const uint32_t frame = needs.columns * needs.rows, longest = std::max(needs.columns, needs.rows);
    for (const LevelLimits& limits : kLevelLimits) {
        if (limits.level >= level && limits.frameMacroblocks >= frame &&
            8 * limits.frameMacroblocks >= longest * longest &&  // width and height: at most sqrt(8 * MaxFS)
            limits.storedMacroblocks >= needs.storedFrames * frame &&
            limits.secondMacroblocks >= needs.secondMacroblocks &&
            (limits.bitrate >= needs.bitrate || &limits == std::end(kLevelLimits) - 1)) {
            return limits.level;
        }
    }
    return 0;
}

}  // namespace mmd
