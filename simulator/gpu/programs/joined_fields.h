#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace sim {

inline int Mean(int a, int b) { return (a + b + 1) / 2; }

/// What maps of motion hold: half of how far a pixel is from what was there before, of which the latest
/// counts most.
inline uint8_t KeepChange(int before, int now, uint8_t last) {
    return uint8_t((now - before + int8_t(last)) / 2);
}
inline int ReadChange(uint8_t kept) { return 2 * int8_t(kept); }

/// A missing pixel keeps to what the neighbouring fields show. It leaves that only as far as they differ, or
/// `change` from what was there before, or as the lines beside it do together.
inline uint8_t JoinFields(int spread, int previous, int next, int change, int beside) {
    constexpr int kNoise = 24;
    const int before = previous - change, room = std::max(2 * std::abs(beside) - kNoise, 0),
              least = std::min(std::min(previous, next), before),
              most = std::max(std::max(previous, next), before);
    return uint8_t(std::clamp(spread, least - room, most + room));
}

}  // namespace sim
