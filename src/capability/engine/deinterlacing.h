#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// How frames are made of fields, in rising order of cost. Users and applications count the modes like this,
/// too.
enum class DeintMode : uint8_t {
    None,
    Bob,         ///< the lines of one field, drawn out
    MA1,         ///< with lines of the field before, where nothing moves
    MA2,         ///< with those of both neighbours
    CAF7Y,       ///< the same, but along edges where something moves
    FiveFields,  ///< the same, from two fields on either side
};

/// The bit of each mode in `VqFeature::Deinterlace`.
inline constexpr std::array<uint32_t, 6> kDeintBits{0, 1, 2, 4, 8, 64};
constexpr uint32_t DeinterlacingOf(DeintMode mode) { return kDeintBits[static_cast<size_t>(mode)]; }
/// Those of the modes that adapt to motion. Only with one of them a cadence is looked for.
inline constexpr uint32_t kAdaptiveDeinterlacing = 4 | 8 | 64;

/// The dearest mode of a mask.
constexpr DeintMode DearestDeintMode(uint32_t mask) {
    size_t mode = kDeintBits.size() - 1;
    while (mode != 0 && (mask & kDeintBits[mode]) == 0) --mode;
    return static_cast<DeintMode>(mode);
}
constexpr uint32_t HighestDeinterlacing(uint32_t mask) { return DeinterlacingOf(DearestDeintMode(mask)); }
/// A mode's bit with those of all simpler ones; 0 for anything else than one bit.
constexpr uint32_t DeinterlacingUpTo(uint32_t wanted) {
    uint32_t mask = 0;
    for (const uint32_t bit : kDeintBits) {
        mask |= bit;
        if (bit == wanted) return mask;
    }
    return 0;
}

}  // namespace mmd
