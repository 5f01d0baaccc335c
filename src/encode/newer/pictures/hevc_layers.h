#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace mmd {

/// How pictures of 1 to 4 temporal layers follow each other. A pattern begins behind a picture of layer 0,
/// its anchor, and ends with the next one.
struct HevcLayers {
    /// A picture of the pattern. Its order counts from the anchor's by its position.
    struct Position {
        uint8_t layer;
        uint8_t reference;  ///< a position; 0 is the anchor
        uint8_t set;        ///< the pictures that decoders keep
        int8_t setWithoutAnchor = -1;
    };
    /// Earlier pictures that decoders keep. Only the first is a reference.
    struct Set {
        std::array<uint8_t, 2> distances;  ///< from the current picture; 0: none
    };

    uint8_t shortTermPictures;            ///< that are held besides the current one
    std::span<const Position> positions;  ///< from 1 on
    std::span<const Set> sets;

    static const HevcLayers& Of(uint32_t count);
};

}  // namespace mmd
