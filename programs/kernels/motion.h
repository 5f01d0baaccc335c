#pragma once

#include <string_view>

#include "programs/kernels/kernel.h"

namespace programs {
namespace detail {

/// Vectors lie in memory, one for each block: two signed numbers of 16 bits, across and down.
constexpr Argument Vectors(std::string_view name) { return Buffer(name); }

constexpr Kernel Search(uint32_t id) {
    return {.id = id,
            .name = "FullSearch16x16",
            .arguments = {Read("firstImageY"), Read("secondImageY"), Vectors("inOutMotionVectors"),
                          Buffer("inOutMotionVectorsAddInfo"), I32("vectorsFieldWidth"),
                          I32("vectorsFieldHeight"), I32("vectorsFieldPitch")},
            .groupSize = {4, 16, 1}};
}

constexpr Kernel Median(uint32_t id) {
    return {.id = id,
            .name = "MedianFilter3x3",
            .arguments = {Vectors("inMotionVectors"), Buffer("inVectorsAddInfo"), Vectors("outMotionVectors"),
                          Buffer("outVectorsAddInfo"), I32("vectorsFieldWidth"), I32("vectorsFieldHeight"),
                          I32("vectorsFieldPitch")},
            .groupSize = {16, 4, 1}};
}

constexpr Kernel Refine(uint32_t id, std::string_view name, const std::array<uint32_t, 3>& groupSize) {
    return {
        .id = id,
        .name = name,
        .arguments = {Read("firstImage"), Read("secondImage"), Vectors("inMotionVectors"),
                      Buffer("inVectorsAddInfo"), Vectors("outMotionVectors"), Buffer("outVectorsAddInfo"),
                      I32("vectorsFieldWidth"), I32("vectorsFieldHeight"), I32("vectorsFieldPitch"),
                      I32("vectorsFieldWidth16"), I32("vectorsFieldHeight16"), I32("vectorsFieldPitch16")},
        .groupSize = groupSize};
}

}  // namespace detail

/// The search for motion between two pictures. Images are luma, four bytes in each element.
inline constexpr Kernel kMotionKernels[] = {
    {.id = 11,
     .name = "PyramidScale",
     .arguments = {Read("inImage"), Buffer("outImage"), U32("outputPitch")}},
    detail::Search(12),
    {.id = 13,
     .name = "FullSearch16x16AdvWithHistory",
     .arguments = {Read("firstImageY"), Read("secondImageY"), detail::Vectors("inOutMotionVectors"),
                   detail::Vectors("inOutMotionVectorsRev"), detail::Vectors("inMotionVectorsFromTop"),
                   detail::Vectors("inOutMotionVectorsHist"), detail::Vectors("inOutMotionVectorsHistRev"),
                   Buffer("inOutMotionVectorsAddInfo"), I32("vectorsFieldFromTopWidth"),
                   I32("vectorsFieldFromTopHeight"), I32("vectorsFieldFromTopPitch"),
                   I32("vectorsFieldWidth"), I32("vectorsFieldHeight"), I32("vectorsFieldPitch"),
                   I32("isForward"), Buffer("pSceneChangeBuffer")},
     .groupSize = {4, 16, 1}},
    detail::Median(14),
    detail::Refine(15, "VectorsScale16to8", {8, 8, 1}),
    detail::Refine(16, "VectorsScale16to8Adv", {8, 8, 4}),
    detail::Search(33),
    {.id = 34,
     .name = "FullSearch16x16AdvWithHistory",
     .arguments = {Read("firstImageY"), Read("secondImageY"), detail::Vectors("inOutMotionVectors"),
                   Buffer("globalCoeffs", ValueType::Float), detail::Vectors("inOutMotionVectorsHist"),
                   Buffer("inOutMotionVectorsAddInfo"), I32("vectorsFieldWidth"), I32("vectorsFieldHeight"),
                   I32("vectorsFieldPitch"), I32("isForward"), Buffer("pSceneChangeBuffer"),
                   I32("isHalfPelOutput"), I32("useInitialPredictor")},
     .groupSize = {4, 16, 1}},
    detail::Median(35),
    detail::Refine(36, "VectorsScale16to8", {8, 8, 1}),
    {.id = 37,
     .name = "VectorsScale16to8Adv",
     .arguments = {Read("firstImage"), Read("secondImage"), detail::Vectors("pInMotionVectors"),
                   Buffer("pInVectorsAddInfo"), detail::Vectors("pOutMotionVectors"),
                   Buffer("pOutVectorsAddInfo"), I32("vectorsFieldWidth"), I32("vectorsFieldHeight"),
                   I32("vectorsFieldPitch"), I32("vectorsFieldWidth16"), I32("vectorsFieldHeight16"),
                   I32("vectorsFieldPitch16"), I32("inputVectorsGain")},
     .groupSize = {8, 8, 4}},
    {.id = 38,
     .name = "SearchGlobalMotionModelSimple",
     .arguments = {Buffer("pHistogram"), Buffer("pCompleteBuffer"), Buffer("pZeroBuffer"),
                   Buffer("pTrCoeffs", ValueType::Float), Buffer("pSumWeight"), I32("histogramWidth"),
                   I32("histogramHeight"), I32("histogramPitch"), I32("maxHorzVector"), I32("maxVertVector")},
     .groupSize = {16, 16, 1}},
    {.id = 39,
     .name = "GlobalModelCoeffsLastLevel",
     .arguments = {Buffer("globalCoeffs", ValueType::Float), Buffer("pSceneChangeBuffer"), I32("level")},
     .groupSize = {1, 1, 1}},
    {.id = 40,
     .name = "Build2DHistogram",
     .arguments = {detail::Vectors("pInMotionVectors"), Buffer("pHistogram"), Buffer("pSumWeightsGlobalBuf"),
                   I32("maxHorzVector"), I32("maxVertVector"), I32("histogramPitch"),
                   I32("vectorsFieldWidth"), I32("vectorsFieldHeight"), I32("vectorsFieldPitch")},
     .groupSize = {16, 8, 1}},
};

}  // namespace programs
