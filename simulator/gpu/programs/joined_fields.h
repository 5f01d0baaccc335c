#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace sim {

inline int Mean(int a, int b) { return (a + b + 1) / 2; }

/// An entry of a motion map: half of the pixel's change against the earlier field, averaged with the last
/// entry, so that the latest change counts most.
inline uint8_t KeepChange(int before, int now, uint8_t last) {
    return uint8_t((now - before + int8_t(last)) / 2);
}
/// The change that such an entry contains.
inline int ReadChange(uint8_t kept) { return 2 * int8_t(kept); }

/// A pixel of a missing line. `spread` is its value interpolated from the present field. It is limited to the
/// range of the neighbouring fields (`previous`, `next`) and of `previous` - `change`, which grows by the
/// change of the lines above and below (`beside`).
inline uint8_t JoinFields(int spread, int previous, int next, int change, int beside) {
    constexpr int kNoise = 24;
    const int before = previous - change, room = std::max(2 * std::abs(beside) - kNoise, 0),
              least = std::min(std::min(previous, next), before),
              most = std::max(std::max(previous, next), before);
    return uint8_t(std::clamp(spread, least - room, most + room));
}

}  // namespace sim
