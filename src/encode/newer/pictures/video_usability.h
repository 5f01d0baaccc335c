#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/header_writers.h"
#include "mmd/property_encoder_records.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

/// The video usability information (VUI) of a stream: how players should show its pictures. Each part is
/// optional. The values are those of the standards' annex E.
struct VideoUsability {
    struct AspectRatio {
        uint32_t code, width, height;  ///< aspect_ratio_idc; with 255, the ratio is width to height
    };
    struct ChromaLocation {
        uint32_t topField, bottomField;  ///< chroma_sample_loc_type of each field
        bool operator==(const ChromaLocation&) const = default;
    };

    std::optional<AspectRatio> aspectRatio{};
    std::optional<uint32_t> overscan{};  ///< overscan_appropriate_flag
    std::optional<EncodeSignal> signal{};
    std::optional<ChromaLocation> chromaLocation{};
    std::optional<std::array<uint32_t, 4>> displayWindow{};  ///< HEVC: offsets left, right, top, bottom
    std::optional<EncodeTiming> timing{};

    // Whether the standards define the values. Some players refuse streams with others.
    static bool IsKnown(const AspectRatio& ratio);
    static bool IsKnown(const EncodeSignal& signal);
    static bool IsKnown(const ChromaLocation& location);
    static bool IsKnown(const EncodeTiming& timing) {
        return timing.unitsInTick != 0 && timing.timeScale != 0;
    }

    bool HasAny() const {
        return aspectRatio || overscan || signal || chromaLocation || displayWindow || timing;
    }
    /// Writes everything up to chroma_sample_loc_type, which both codecs have alike.
    void WriteSignal(HeaderBits& out) const;

    /// For RGB input of that size: the conversion that gives pictures the matrix and the range of `signal`.
    ColorConversion ConversionFromRgb(uint32_t width, uint32_t height) const;
    /// The signal of a stream with such pictures. Its matrix is always that of the conversion.
    EncodeSignal SignalForRgb(uint32_t width, uint32_t height) const;

private:
    uint32_t MatrixForRgb(uint32_t width, uint32_t height) const;
};

}  // namespace mmd
