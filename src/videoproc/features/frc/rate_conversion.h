#pragma once

#include <cstdint>

namespace mmd {

/// Output frames for the pictures of a video: five for two, as from 24 to 60 a second, or two for one.
enum class RateRatio : uint32_t { None = 0, FiveForTwo = 1, TwoForOne = 2 };
/// Returns after how many output frames phases begin again with 1.
constexpr uint32_t CountPhases(RateRatio ratio) { return ratio == RateRatio::FiveForTwo ? 5 : 2; }

/// Which frame of a converted video is due.
struct RateConversion {
    RateRatio ratio{};
    uint32_t phase = 0;       ///< number of the frame within the five or two of the ratio, from 1 on
    bool isRepeated = false;  ///< the application shows the last frame again
    float strength = 0;       ///< how smooth motion gets, 0 to 1; 0 if the application doesn't tell
    /// Film may be found in the stream at any time, and then needs conversion: the last pictures are kept.
    bool mayBegin = false;

    bool IsWanted() const { return ratio != RateRatio::None && phase != 0; }
    bool operator==(const RateConversion&) const = default;
};

}  // namespace mmd
