#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/header_bits.h"

namespace mmd {

/// What a stream tells about showing its pictures. Applications give each part, or none.
struct VideoUsability {
    // `IsKnown` tells whether there are players that know the values.

    struct AspectRatio {
        uint32_t code, width, height;  ///< code 255: as the two numbers say

        bool IsKnown() const;
    };
    struct Signal {
        uint32_t format, fullRange;
        uint32_t hasColors, primaries, transfer, matrix;

        bool IsKnown() const;
        bool operator==(const Signal&) const = default;
    };
    struct ChromaLocation {
        uint32_t topField, bottomField;

        bool IsKnown() const;
    };
    struct Timing {
        uint32_t unitsInTick, timeScale;
        uint32_t fixedRate;        ///< HEVC: order counts are proportional to time
        uint32_t ticksMinus1 = 0;  ///< HEVC: from one order count to the next

        bool IsKnown() const { return unitsInTick != 0 && timeScale != 0; }
        bool operator==(const Timing&) const = default;
    };

    std::optional<AspectRatio> aspectRatio{};
    std::optional<uint32_t> overscan{};
    std::optional<Signal> signal{};
    std::optional<ChromaLocation> chromaLocation{};
    std::optional<std::array<uint32_t, 4>> displayWindow{};  ///< HEVC: left, right, top, bottom
    std::optional<Timing> timing{};

    bool HasAny() const {
        return aspectRatio || overscan || signal || chromaLocation || displayWindow || timing;
    }
    /// Everything up to the chroma's location, which both codecs write alike.
    void WriteSignal(HeaderBits& out) const;
};

}  // namespace mmd
