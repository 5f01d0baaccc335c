#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/av1_records.h"

namespace mmd {

/// A picture's film grain, as the engine reads it. Comments have the standard's names of syntax elements.
struct Av1GrainRecord {
    using Point = HostAv1Parameters::FilmGrain::Point;

    uint8_t apply = 0;  ///< apply_grain; if 0, the other fields are those of an earlier picture
    // How strong the grain is at some values of the samples: `FillScaling` interpolates between these points.
    std::array<Point, 14> lumaPoints{};
    uint8_t lumaPointCount = 0;
    std::array<Point, 10> cbPoints{};
    uint8_t cbPointCount = 0;
    std::array<Point, 10> crPoints{};
    uint8_t crPointCount = 0;
    uint8_t scalingShift = 0;  ///< grain_scaling_minus_8 + 8
    // The auto-regressive filter that correlates the grain of neighbours.
    uint8_t lag = 0;  ///< ar_coeff_lag: how far its neighbours may be
    std::array<int8_t, 24> lumaCoefficients{};
    std::array<int8_t, 25> cbCoefficients{};  ///< the last one is for the luma grain
    std::array<int8_t, 25> crCoefficients{};
    uint8_t coefficientShift = 0;  ///< ar_coeff_shift_minus_6 + 6
    // With which luma and chroma are mixed into the value that decides how strong chroma's grain is.
    uint8_t cbMult = 0;
    uint8_t cbLumaMult = 0;
    uint8_t reserved151 = 0;
    uint16_t cbOffset = 0;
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
    /// Some rows of a template, and unused space after them.
    template <size_t rows, size_t columns>
    struct Group {
        std::array<std::array<int16_t, columns>, rows> samples{};
        std::array<int16_t, 64> reserved{};
    };
    using LumaTemplate = std::array<Group<4, 80>, 16>;
    using ChromaTemplate = std::array<Group<8, 40>, 4>;
    using Scaling = std::array<uint16_t, 256>;  ///< by the high eight bits of a sample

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
