#pragma once

#include <algorithm>
#include <cstdint>

#include "encode/newer/settings/session_properties.h"

namespace mmd {

/// What an HEVC level allows. The high tier only exists from level 4 on: for lower levels its bit rate is 0.
struct HevcLevelLimits {
    uint32_t level;                       ///< general_level_idc: 30 times the level
    uint32_t pictureSamples;              ///< MaxLumaPs: luma samples of a picture
    uint64_t secondSamples;               ///< MaxLumaSr: luma samples per second
    uint32_t mainKilobits, highKilobits;  ///< MaxBR: 1000 bits per second, by tier
};

inline constexpr HevcLevelLimits kHevcLevels[] = {
    {30, 36'864, 552'960, 128, 0},
    {60, 122'880, 3'686'400, 1500, 0},
    {63, 245'760, 7'372'800, 3000, 0},
    {90, 552'960, 16'588'800, 6000, 0},
    {93, 983'040, 33'177'600, 10'000, 0},
    {120, 2'228'224, 66'846'720, 12'000, 30'000},
    {123, 2'228'224, 133'693'440, 20'000, 50'000},
    {150, 8'912'896, 267'386'880, 25'000, 100'000},
    {153, 8'912'896, 534'773'760, 40'000, 160'000},
    {156, 8'912'896, 1'069'547'520, 60'000, 240'000},
    {180, 35'651'584, 1'069'547'520, 60'000, 240'000},
    {183, 35'651'584, 2'139'095'040, 120'000, 480'000},
    {186, 35'651'584, 4'278'190'080, 240'000, 800'000},
};

struct HevcLevelNeeds {
    uint32_t width = 0, height = 0;  ///< of coded pictures, in samples
    uint32_t dpbPictures = 1;        ///< pictures in the DPB, the current one included
    uint64_t secondSamples = 0;      ///< luma samples per second; 0: unknown
    uint32_t kilobits = 0;           ///< 1000 bits per second; 0: unknown
    bool isHighTier = false;
};

/// MaxDpbSize: how many pictures of `samples` each the DPB holds. That depends on whether they have up to a
/// quarter, a half, or three quarters of the samples that the level allows.
constexpr uint32_t HevcMaxDpbSize(const HevcLevelLimits& limits, uint64_t samples) {
    const uint64_t quarters = 4 * samples, allowed = limits.pictureSamples;
    if (quarters <= allowed) return 16;
    if (quarters <= 2 * allowed) return 12;
    return quarters <= 3 * allowed ? 8 : 6;
}

/// Whether a stream with these needs may signal the level.
constexpr bool FitsHevcLevel(const HevcLevelLimits& limits, const HevcLevelNeeds& needs) {
    const uint64_t samples = uint64_t{needs.width} * needs.height;
    const uint64_t longest = std::max(needs.width, needs.height);
    const uint32_t kilobits = needs.isHighTier ? limits.highKilobits : limits.mainKilobits;
    // The standard limits width and height to sqrt(8 * MaxLumaPs).
    return samples <= limits.pictureSamples && longest * longest <= uint64_t{8} * limits.pictureSamples &&
           needs.dpbPictures <= HevcMaxDpbSize(limits, samples) &&
           needs.secondSamples <= limits.secondSamples && needs.kilobits <= kilobits && kilobits != 0;
}

/// The lowest level from `level` on that meets `needs`; the highest if none does.
constexpr uint32_t HevcLevelFor(const HevcLevelNeeds& needs, uint32_t level) {
    for (const HevcLevelLimits& limits : kHevcLevels) {
        if (limits.level >= level && FitsHevcLevel(limits, needs)) return limits.level;
    }
    return std::rbegin(kHevcLevels)->level;
}

// Rules between the properties for level and size, whose numbers are the template's arguments. They count the
// samples that are shown. If the rounding adds too many for the chosen level, the stream signals a higher
// one.

/// Limits the width or the height to what the level allows with the other side, `kOtherSide`.
template <uint8_t kLevel, uint8_t kOtherSide>
bool BoundHevcSide(const SessionProperties& session, int64_t&, int64_t& maximum) {
    const auto* const limits = std::ranges::find(kHevcLevels, session.Value(kLevel), &HevcLevelLimits::level);
    maximum = std::min<int64_t>(maximum, limits->pictureSamples / session.Value(kOtherSide));
    return true;
}

/// Whether a level allows the picture's size.
template <uint8_t kWidth, uint8_t kHeight>
bool HoldsHevcPicture(const SessionProperties& session, uint32_t level) {
    const auto* const limits = std::ranges::find(kHevcLevels, level, &HevcLevelLimits::level);
    return session.Value(kWidth) * session.Value(kHeight) <= limits->pictureSamples;
}

}  // namespace mmd
