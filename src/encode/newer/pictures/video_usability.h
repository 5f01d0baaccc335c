#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/header_bits.h"
#include "mmd/property_encoder_records.h"

namespace mmd {

/// What a stream tells about showing its pictures. Applications give each part, or none.
struct VideoUsability {
    struct AspectRatio {
        uint32_t code, width, height;  ///< code 255: as the two numbers say
    };
    struct ChromaLocation {
        uint32_t topField, bottomField;
        bool operator==(const ChromaLocation&) const = default;
    };

    std::optional<AspectRatio> aspectRatio{};
    std::optional<uint32_t> overscan{};
    std::optional<EncodeSignal> signal{};
    std::optional<ChromaLocation> chromaLocation{};
    std::optional<std::array<uint32_t, 4>> displayWindow{};  ///< HEVC: left, right, top, bottom
    std::optional<EncodeTiming> timing{};

    // Whether there are players that know the values.
    static bool IsKnown(const AspectRatio& ratio);
    static bool IsKnown(const EncodeSignal& signal);
    static bool IsKnown(const ChromaLocation& location);
    static bool IsKnown(const EncodeTiming& timing) {
        return timing.unitsInTick != 0 && timing.timeScale != 0;
    }

    bool HasAny() const {
        return aspectRatio || overscan || signal || chromaLocation || displayWindow || timing;
    }
    /// Everything up to the chroma's location, which both codecs write alike.
    void WriteSignal(HeaderBits& out) const;
};

}  // namespace mmd
