#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/av1_records.h"

namespace mmd {

/// The grain of a picture, as the engine reads it.
struct Av1GrainRecord {
    using Point = HostAv1Parameters::FilmGrain::Point;

    uint8_t apply = 0;  ///< when 0, the rest is as it was
    std::array<Point, 14> lumaPoints{};
    uint8_t lumaPointCount = 0;
    std::array<Point, 10> cbPoints{};
    uint8_t cbPointCount = 0;
    std::array<Point, 10> crPoints{};
    uint8_t crPointCount = 0;
    uint8_t scalingShift = 0;
    uint8_t lag = 0;
    std::array<int8_t, 24> lumaCoefficients{};
    std::array<int8_t, 25> cbCoefficients{};
    std::array<int8_t, 25> crCoefficients{};
    uint8_t coefficientShift = 0;
    uint8_t cbMult = 0;
    uint8_t cbLumaMult = 0;
    uint8_t reserved151 = 0;
    uint16_t cbOffset = 0;
    uint8_t crMult = 0;
    uint8_t crLumaMult = 0;
    uint16_t crOffset = 0;
    uint8_t overlap = 0;
    uint8_t restrictedRange = 0;
    uint8_t bitDepthMinus8 = 0;
    uint8_t chromaFromLuma = 0;
    uint8_t scaleShift = 0;
    uint8_t reserved163 = 0;
    uint16_t seed = 0;
    uint16_t reserved166 = 0;
};
static_assert(sizeof(Av1GrainRecord) == 168 && offsetof(Av1GrainRecord, scalingShift) == 72 &&
              offsetof(Av1GrainRecord, cbOffset) == 152 && offsetof(Av1GrainRecord, seed) == 164);

/// What the engine adds to its pictures: a pattern for each plane, from which it cuts blocks, and how
/// strongly samples of each value take it. The rows of a pattern stand in groups with some room behind.
struct Av1GrainTables {
    template <size_t rows, size_t columns>
    struct Group {
        std::array<std::array<int16_t, columns>, rows> samples{};
        std::array<int16_t, 64> reserved{};
    };
    using LumaPattern = std::array<Group<4, 80>, 16>;
    using ChromaPattern = std::array<Group<8, 40>, 4>;
    using Scaling = std::array<uint16_t, 256>;

    LumaPattern luma{};
    ChromaPattern cb{};
    ChromaPattern cr{};
    Scaling lumaScaling{};
    Scaling cbScaling{};
    Scaling crScaling{};
};
static_assert(sizeof(Av1GrainTables) == 12'288 + 2 * 3'072 + 3 * 512);

/// For a picture whose record says that it has grain.
void MakeGrain(const Av1GrainRecord& grain, Av1GrainTables& tables);

/// Random numbers with the spread of film grain.
extern const std::array<int16_t, 2048> kGaussianSequence;

}  // namespace mmd
