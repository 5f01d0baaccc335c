#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

/// The methods of deinterlacing, in rising order of cost, as control panel and applications number them.
enum class DeintMode : uint8_t {
    None,
    Bob,           ///< interpolates the lines of one field
    MA1,           ///< motion-adaptive: weaves with the last field where nothing moves
    MA2,           ///< motion-adaptive with the last and the next field
    EdgeAdaptive,  ///< like `MA2`, but interpolates along edges where something moves
    FiveFields,    ///< like `EdgeAdaptive`, with two fields before and after
};

/// The bit of each method in the modes of `VqFeature::Deinterlace`, by `DeintMode`. No method has 16 or 32.
inline constexpr std::array<uint32_t, 6> kDeintBits{0, 1, 2, 4, 8, 64};
constexpr uint32_t DeintBit(DeintMode mode) { return kDeintBits[static_cast<size_t>(mode)]; }
/// The motion-adaptive methods that also read the next field. Pulldown is only detected with these.
inline constexpr uint32_t kAdaptiveDeinterlacing =
    DeintBit(DeintMode::MA2) | DeintBit(DeintMode::EdgeAdaptive) | DeintBit(DeintMode::FiveFields);

/// The most expensive method in a mask of modes; `None` if the mask has none.
constexpr DeintMode BestDeintMode(uint32_t mask) {
    size_t mode = kDeintBits.size() - 1;
    while (mode != 0 && (mask & kDeintBits[mode]) == 0) --mode;
    return static_cast<DeintMode>(mode);
}
/// The bit of the most expensive method in a mask of modes.
constexpr uint32_t HighestDeinterlacing(uint32_t mask) { return DeintBit(BestDeintMode(mask)); }

/// The bits of the method `wanted` and of all simpler ones. 0 if `wanted` isn't the bit of a single method.
constexpr uint32_t DeinterlacingUpTo(uint32_t wanted) {
    uint32_t mask = 0;
    for (const uint32_t bit : kDeintBits) {
        mask |= bit;
        if (bit == wanted) return mask;
    }
    return 0;
}

}  // namespace mmd
