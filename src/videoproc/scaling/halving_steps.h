#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace mmd {

constexpr float kRoundingOfEdges = 1.0f / 64;

/// How pictures of a kind get smaller, old size by new size.
struct HalvingSteps {
    float most;       ///< that is left to the caller
    float until;      ///< the same once there are any steps
    float times = 1;  ///< the wanted size; 2 for callers that only halve well
    float reach = 2;  ///< the most that a single step does well; more than 2 for four taps with weights

    /// Whether the caller sees all of a side.
    bool SeeAll(float size, float wanted) const {
        return size <= most * wanted || (times == 2 && std::fabs(size - 2 * wanted) < 1);
    }
    /// What the caller gets for a side while others get smaller.
    float Last(float size, float wanted) const {
        constexpr float kWeighed = 1.5f;  // weights do better than halve
        if (SeeAll(size, wanted)) return std::ceil(size - kRoundingOfEdges);
        return reach > 2 && size > 2 * wanted ? std::floor(kWeighed * wanted) : 2 * wanted;
    }
    /// How often a side is halved behind the first step, which does all that isn't a half.
    uint32_t CountHalvings(float size, float wanted) const {
        const float halves = std::round(std::log2(size / wanted));
        const bool isExact = std::fabs(size - std::exp2(halves) * wanted) < 1;
        const float left = isExact ? halves - 1 : std::ceil(std::log2(size / (reach * wanted)));
        return static_cast<uint32_t>(std::max(left, 0.0f));
    }
    /// A side that gets smaller, in the next picture: in whole pixels, and in pairs where these share their
    /// chroma.
    float Next(float size, float wanted, float sharing) const {
        if (times == 2) return std::ldexp(wanted, static_cast<int>(CountHalvings(size, wanted)));
        if (size <= reach * wanted) return wanted;
        return std::max(std::ceil(size / 2 / sharing - kRoundingOfEdges) * sharing, sharing);
    }
};

/// For programs that read a picture in a single place for each new pixel. That is even up to 1.15, and where
/// it lies in the middle of four. Texts also have nothing else for the first step.
inline constexpr HalvingSteps kOnePlace{1.15f, 1, 2}, kTexts{1.15f, 1, 2, 1.15f};

}  // namespace mmd
