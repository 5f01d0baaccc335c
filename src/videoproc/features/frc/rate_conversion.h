#pragma once

#include <cstdint>

namespace mmd {

/// How many frames a film gets: five for each two pictures, or two for each.
enum class RateRatio : uint32_t { None = 0, FiveForTwo = 1, TwoForOne = 2 };

/// Which frame of a film at another rate an application wants.
struct RateConversion {
    RateRatio ratio{};
    uint32_t phase = 0;  ///< within the cadence, from 1 on
    bool isRepeated = false;
    float strength = 0;     ///< 0 to 1; 0 if nobody told
    bool mayBegin = false;  ///< film may turn up in the stream at any time

    bool IsWanted() const { return ratio != RateRatio::None && phase != 0; }
    bool operator==(const RateConversion&) const = default;
};

}  // namespace mmd
