#pragma once

#include <string_view>

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {
namespace detail {

/// Memory with motion vectors: for each block a 32-bit value with two signed 16-bit numbers, x and y.
constexpr Argument Vectors(std::string_view name) { return Buffer(name); }

// Kernels that both frame rate converters have with the same arguments: they search vectors, remove outliers
// from them, and refine them for smaller blocks.
constexpr Kernel Search(Kernel::Name name) {
    return {.name = name,
            .arguments = {Read("firstImageY"), Read("secondImageY"), Vectors("inOutMotionVectors"),
                          Buffer("inOutMotionVectorsAddInfo"), I32("vectorsFieldWidth"),
                          I32("vectorsFieldHeight"), I32("vectorsFieldPitch")},
            .groupSize = {4, 16, 1}};
}

constexpr Kernel Median(Kernel::Name name) {
    return {.name = name,
            .arguments = {Vectors("inMotionVectors"), Buffer("inVectorsAddInfo"), Vectors("outMotionVectors"),
                          Buffer("outVectorsAddInfo"), I32("vectorsFieldWidth"), I32("vectorsFieldHeight"),
                          I32("vectorsFieldPitch")},
            .groupSize = {16, 4, 1}};
}

constexpr Kernel Refine(Kernel::Name name, const std::array<uint32_t, 3>& groupSize) {
    return {
        .name = name,
        .arguments = {Read("firstImage"), Read("secondImage"), Vectors("inMotionVectors"),
                      Buffer("inVectorsAddInfo"), Vectors("outMotionVectors"), Buffer("outVectorsAddInfo"),
                      I32("vectorsFieldWidth"), I32("vectorsFieldHeight"), I32("vectorsFieldPitch"),
                      I32("vectorsFieldWidth16"), I32("vectorsFieldHeight16"), I32("vectorsFieldPitch16")},
        .groupSize = groupSize};
}

}  // namespace detail

/// The motion search of the frame rate converters. Images are luma, with four pixels in each element.
inline constexpr Kernel kMotionKernels[] = {
    // Downscales a picture 2:1. Motion is searched in small pictures first.
    {.name = Kernel::Name::HalvePicture,
     .arguments = {Read("inImage"), Buffer("outImage"), U32("outputPitch")}},
    detail::Search(Kernel::Name::OlderSearchAlone),
    // Searches with predictions from smaller pictures, the other direction, and earlier pictures.
    {.name = Kernel::Name::OlderSearch,
     .arguments = {Read("firstImageY"), Read("secondImageY"), detail::Vectors("inOutMotionVectors"),
                   detail::Vectors("inOutMotionVectorsRev"), detail::Vectors("inMotionVectorsFromTop"),
                   detail::Vectors("inOutMotionVectorsHist"), detail::Vectors("inOutMotionVectorsHistRev"),
                   Buffer("inOutMotionVectorsAddInfo"), I32("vectorsFieldFromTopWidth"),
                   I32("vectorsFieldFromTopHeight"), I32("vectorsFieldFromTopPitch"),
                   I32("vectorsFieldWidth"), I32("vectorsFieldHeight"), I32("vectorsFieldPitch"),
                   I32("isForward"), Buffer("pSceneChangeBuffer")},
     .groupSize = {4, 16, 1}},
    detail::Median(Kernel::Name::OlderFilterVectors),
    detail::Refine(Kernel::Name::OlderRefineOnce, {8, 8, 1}),
    detail::Refine(Kernel::Name::OlderRefineVectors, {8, 8, 4}),
    detail::Search(Kernel::Name::NewerSearchAlone),
    // Searches with predictions from smaller pictures, the picture before, and the motion of most blocks.
    {.name = Kernel::Name::NewerSearch,
     .arguments = {Read("firstImageY"), Read("secondImageY"), detail::Vectors("inOutMotionVectors"),
                   Buffer("globalCoeffs", ValueType::Float), detail::Vectors("inOutMotionVectorsHist"),
                   Buffer("inOutMotionVectorsAddInfo"), I32("vectorsFieldWidth"), I32("vectorsFieldHeight"),
                   I32("vectorsFieldPitch"), I32("isForward"), Buffer("pSceneChangeBuffer"),
                   I32("isHalfPelOutput"), I32("useInitialPredictor")},
     .groupSize = {4, 16, 1}},
    detail::Median(Kernel::Name::NewerFilterVectors),
    detail::Refine(Kernel::Name::NewerRefineOnce, {8, 8, 1}),
    {.name = Kernel::Name::NewerRefineVectors,
     .arguments = {Read("firstImage"), Read("secondImage"), detail::Vectors("pInMotionVectors"),
                   Buffer("pInVectorsAddInfo"), detail::Vectors("pOutMotionVectors"),
                   Buffer("pOutVectorsAddInfo"), I32("vectorsFieldWidth"), I32("vectorsFieldHeight"),
                   I32("vectorsFieldPitch"), I32("vectorsFieldWidth16"), I32("vectorsFieldHeight16"),
                   I32("vectorsFieldPitch16"), I32("inputVectorsGain")},
     .groupSize = {8, 8, 4}},
    // Finds the motion of most blocks from a histogram of vectors.
    {.name = Kernel::Name::FindMotionModel,
     .arguments = {Buffer("pHistogram"), Buffer("pCompleteBuffer"), Buffer("pZeroBuffer"),
                   Buffer("pTrCoeffs", ValueType::Float), Buffer("pSumWeight"), I32("histogramWidth"),
                   I32("histogramHeight"), I32("histogramPitch"), I32("maxHorzVector"), I32("maxVertVector")},
     .groupSize = {16, 16, 1}},
    // Scales the last picture's result for the smallest picture, or clears it after a scene change.
    {.name = Kernel::Name::StartMotionModel,
     .arguments = {Buffer("globalCoeffs", ValueType::Float), Buffer("pSceneChangeBuffer"), I32("level")},
     .groupSize = {1, 1, 1}},
    // Makes the histogram.
    {.name = Kernel::Name::CountVectors,
     .arguments = {detail::Vectors("pInMotionVectors"), Buffer("pHistogram"), Buffer("pSumWeightsGlobalBuf"),
                   I32("maxHorzVector"), I32("maxVertVector"), I32("histogramPitch"),
                   I32("vectorsFieldWidth"), I32("vectorsFieldHeight"), I32("vectorsFieldPitch")},
     .groupSize = {16, 8, 1}},
};

}  // namespace programs
