#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace mmd {

/// The pattern in which pictures of 1 to 4 temporal layers follow each other again and again. A pattern
/// begins after a picture of layer 0, its anchor, and ends with the next picture of layer 0, which is the
/// anchor of the next pattern. Pictures refer back only, and each to one picture.
struct HevcLayers {
    /// A picture of the pattern. Its POC is the anchor's plus its position.
    struct Position {
        uint8_t layer;
        uint8_t reference;             ///< position of the picture that it refers to; 0 is the anchor
        uint8_t set;                   ///< index in `sets`
        int8_t setWithoutAnchor = -1;  ///< index in `sets` if decoders don't have the anchor
    };
    /// A short-term reference picture set: pictures that decoders keep, the first being the reference.
    struct Set {
        std::array<uint8_t, 2> distances;  ///< in POC from the current picture; 0: none
    };

    uint8_t shortTermPictures;            ///< that decoders keep besides the current one
    std::span<const Position> positions;  ///< that of position 1 first
    std::span<const Set> sets;

    /// The pattern for so many layers.
    static const HevcLayers& Of(uint32_t count);
};

}  // namespace mmd
