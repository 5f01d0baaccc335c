#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/packets/header_bits.h"

namespace mmd {

/// What a stream tells about showing its pictures. Applications give each part, or none.
struct VideoUsability {
    struct AspectRatio {
        uint32_t code, width, height;  ///< code 255: as the two numbers say
    };
    struct Signal {
        uint32_t format, fullRange;
        uint32_t hasColors, primaries, transfer, matrix;
    };
    struct ChromaLocation {
        uint32_t topField, bottomField;
    };
    struct Timing {
        uint32_t unitsInTick, timeScale;
        uint32_t fixedRate;        ///< HEVC: order counts are proportional to time
        uint32_t ticksMinus1 = 0;  ///< HEVC: from one order count to the next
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
