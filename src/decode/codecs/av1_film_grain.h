#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/av1_records.h"

namespace mmd {

/// A picture's film grain, as the engine reads it. Comments have the standard's names of syntax elements.
struct Av1GrainRecord {
    using Point = HostAv1Parameters::FilmGrain::Point;  ///< a sample value, and the grain's strength there

    uint8_t apply = 0;  ///< apply_grain; if 0, the other fields are left from an earlier picture
    // The strength for other sample values is interpolated between these points.
    std::array<Point, 14> lumaPoints{};
    uint8_t lumaPointCount = 0;
    std::array<Point, 10> cbPoints{};
    uint8_t cbPointCount = 0;
    std::array<Point, 10> crPoints{};
    uint8_t crPointCount = 0;
    uint8_t scalingShift = 0;  ///< grain_scaling_minus_8 + 8
    // The auto-regressive filter that correlates the grain of neighbours.
    uint8_t lag = 0;  ///< ar_coeff_lag: the filter reads neighbours up to so many samples away
    std::array<int8_t, 24> lumaCoefficients{};
    std::array<int8_t, 25> cbCoefficients{};  ///< the last one is for the luma grain
    std::array<int8_t, 25> crCoefficients{};
    uint8_t coefficientShift = 0;  ///< ar_coeff_shift_minus_6 + 6
    // Chroma's grain depends on a weighted sum of luma and chroma. Factors are plus 128, offsets plus 256.
    uint8_t cbMult = 0;      ///< cb_mult: the factor for chroma
    uint8_t cbLumaMult = 0;  ///< cb_luma_mult
    uint8_t reserved151 = 0;
    uint16_t cbOffset = 0;  ///< cb_offset
    uint8_t crMult = 0;
    uint8_t crLumaMult = 0;
    uint16_t crOffset = 0;
    uint8_t overlap = 0;          ///< overlap_flag
    uint8_t restrictedRange = 0;  ///< clip_to_restricted_range
    uint8_t bitDepthMinus8 = 0;
    uint8_t chromaFromLuma = 0;  ///< chroma_scaling_from_luma
    uint8_t scaleShift = 0;      ///< grain_scale_shift
    uint8_t reserved163 = 0;
    uint16_t seed = 0;
    uint16_t reserved166 = 0;
};
static_assert(sizeof(Av1GrainRecord) == 168 && offsetof(Av1GrainRecord, scalingShift) == 72 &&
              offsetof(Av1GrainRecord, cbOffset) == 152 && offsetof(Av1GrainRecord, seed) == 164);

/// For each plane, a template of grain, from which the engine takes blocks, and its strength by sample value.
struct Av1GrainTables {
    /// The engine reads templates in groups of rows, with unused space after each group.
    template <size_t rows, size_t columns>
    struct Group {
        std::array<std::array<int16_t, columns>, rows> samples{};
        std::array<int16_t, 64> reserved{};
    };
    using LumaTemplate = std::array<Group<4, 80>, 16>;   ///< 64 rows of 80 samples
    using ChromaTemplate = std::array<Group<8, 40>, 4>;  ///< 32 rows of 40 samples
    using Scaling = std::array<uint16_t, 256>;           ///< the strength, by the high eight bits of a sample

    LumaTemplate luma{};
    ChromaTemplate cb{};
    ChromaTemplate cr{};
    Scaling lumaScaling{};
    Scaling cbScaling{};
    Scaling crScaling{};
};
static_assert(sizeof(Av1GrainTables) == 12'288 + 2 * 3'072 + 3 * 512);

/// Makes the tables for a picture with `grain.apply`.
void MakeGrain(const Av1GrainRecord& grain, Av1GrainTables& tables);

/// The standard's Gaussian_Sequence: normally distributed random numbers.
extern const std::array<int16_t, 2048> kGaussianSequence;

}  // namespace mmd
