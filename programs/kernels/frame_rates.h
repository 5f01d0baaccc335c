/*
 * Declares the kernels of two frame rate converters as one constexpr table of names and ordered
 * arguments; nothing is run here. Kernels that correct or shift motion vectors have forward and
 * backward vectors as outputs, and the interpolating kernels take such vectors as images, next to
 * the two pictures and a mask of static pixels. The older interpolation writes to buffers and so
 * takes offsets and strides for them, while the newer one writes to images. Two constexpr helpers
 * build the entries that differ in little more than their name, and are evaluated while the table
 * is compiled.
 */
#pragma once

#include <string_view>

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {
namespace detail {

// Kernels that exist in two variants with the same arguments.
constexpr Kernel Blur(Kernel::Name name) {
    // Both converters blur with this one list of eight arguments, so a change here alters
    // OlderBlur and NewerBlur together, and both kernels have to follow it. Input and output are
    // plain buffers, which is why the pitches are passed as numbers, and only the output has an
    // offset. No samplers are named, since no images are read.
    return {.name = name,
            .arguments = {Buffer("pInput"), Buffer("pOutput"), U32("outputOffset"), I32("widthInt"),
                          I32("height"), I32("outputPitchInt"), I32("inputPitchInt"), F32("scaler")}};
}

// Declares the newer interpolation with or without the mask of difficult blocks. The list is built
// in three steps, since the optional mask belongs in the middle: nine images that both variants
// read, then the mask if there is one, then fifteen arguments that both share. That gives 24
// arguments without the mask and 25 with it. OlderInterpolate can't be made this way, as it writes
// to buffers, takes an offset and a stride for each of them, and has the additional flag
// useBlockOcclusion.
constexpr Kernel Interpolate(Kernel::Name name, bool hasDifficultMask) {
    // Starts with the part whose positions are the same in both variants: pNext is the first
    // argument and pStaticGainMask the ninth, whatever hasDifficultMask is. The kernel is a local
    // that isn't const, because the steps below still add to its arguments.
    Kernel kernel{
        .name = name,
        .arguments = {Read("pNext"), Read("pPrev"), Read("pNextUV"), Read("pPrevUV"),
                      Read("pMotionVectorForward"), Read("pMotionVectorBack"), Read("pMotionVectorNext"),
                      Read("pMotionVectorPrev"), Read("pStaticGainMask")}};
    // This has to stay between the list above and the loop below, as the order of the calls gives
    // the order of the arguments. With the mask in tenth place, everything after it moves by one:
    // pNextBuffer goes from 10th to 11th, pOutput from 12th to 13th and fallbackScd from 24th to
    // 25th. Code that counts positions therefore can't use the same numbers for both variants,
    // except for the first nine.
    if (hasDifficultMask) kernel.arguments.Add(Read("pDifficultMask"));
    // The shared tail is written once and added one by one, so the two variants can't drift apart.
    // Looping over a braced list works only while all its elements have the same type, so images,
    // numbers and buffers all have to be made as Argument. The temporary list lives until the loop
    // ends, which keeps the reference valid in each pass. A new argument for both variants goes
    // into this list at the place where the kernels expect it; putting it before pNextBuffer would
    // place it right after the optional mask.
    for (const Argument& argument :
         {Read("pNextBuffer"), Read("pPrevBuffer"), Write("pOutput"), Write("pOutputUV"),
          U32("widthOutInInt"), I32("heightOut"), U32("offsetX"), U32("offsetY"),
          F32("interpolationCoefficient"), F32("motionFieldWidthCoef"), F32("motionFieldHeightCoef"),
          U32("useHistory"), U32("useStatic"), U32("drawDebugSquare"), Buffer("fallbackScd")})
        kernel.arguments.Add(argument);
    // Returned by value, so each call in the table gets a declaration of its own, and adding the
    // mask for NewerInterpolateDifficult leaves NewerInterpolate as it is.
    return kernel;
}

}  // namespace detail

/// The frame rate converters, an older and a newer one: they interpolate frames between two pictures.
inline constexpr Kernel kFrameRateKernels[] = {
    // Converts motion vectors to the units of `OlderInterpolate`.
    {.name = Kernel::Name::OlderShiftVectors,
     .arguments = {Buffer("pForwardIn"), Buffer("pBackwardIn"), Buffer("pForwardOut"), Buffer("pBackwardOut"),
                   I32("width"), I32("height"), I32("picthForwardIn"), I32("picthBackwardIn"),
                   I32("picthForwardOut"), I32("picthBackwardOut"), I32("constNormShift"), F32("scale")}},
    // Makes a frame between two pictures (Prev and Next) along motion vectors.
    {.name = Kernel::Name::OlderInterpolate,
     .arguments = {Read("pNext"),
                   Read("pPrev"),
                   Read("pNextUV"),
                   Read("pPrevUV"),
                   Read("pMotionVectorForward"),
                   Read("pMotionVectorBack"),
                   Read("pMotionVectorNext"),
                   Read("pMotionVectorPrev"),
                   Read("pStaticGainMask"),
                   Read("pNextBuffer"),
                   Read("pPrevBuffer"),
                   Buffer("pOutput"),
                   Buffer("pOutputUV"),
                   U32("widthOutInInt"),
                   I32("heightOut"),
                   U32("offsetOutYInInt"),
                   U32("offsetOutUVInInt"),
                   I32("strideOutYInInt"),
                   I32("strideOutUVInInt"),
                   F32("interpolationCoefficient"),
                   F32("motionFieldWidthCoef"),
                   F32("motionFieldHeightCoef"),
                   U32("useHistory"),
                   U32("useStatic"),
                   U32("useBlockOcclusion"),
                   U32("drawDebugSquare"),
                   Buffer("fallbackScd")}},
    // Finds static pixels, such as logos, which aren't moved.
    {.name = Kernel::Name::OlderFindStillParts,
     .arguments = {Read("pNext"), Read("pPrev"), Buffer("pStaticMaskHist"), U32("pitchInBytes"), I32("width"),
                   I32("height"), Buffer("pStaticMaskGain"), U32("pitchGainInBytes")}},
    // Moves the mask of static pixels to the position of an interpolated frame.
    {.name = Kernel::Name::OlderMergeMasks,
     .arguments = {Read("pPrev"), Read("pNext"), Read("pForwardV"), Read("pBackwardV"),
                   Buffer("pStaticMaskSrc"), Buffer("pStaticMaskDst"), I32("widthOccDst"),
                   I32("heightOccDst"), I32("strideStaticMaskIn"), I32("strideStaticMaskOut"),
                   F32("staticPixelSize"), F32("interpolationCoeff"), I32("blockSize"),
                   Buffer("pFallbackGain")}},
    detail::Blur(Kernel::Name::OlderBlur),
    // Like the first one, but also corrects vectors by earlier ones, and decides whether motion explains the
    // pictures at all; if it doesn't, frames are blended ("fallback").
    {.name = Kernel::Name::OlderCorrectVectors,
     .arguments = {Buffer("pForward"),
                   Buffer("pBackward"),
                   Buffer("pForwardOut"),
                   Buffer("pBackwardOut"),
                   Buffer("pForwardPrev"),
                   Buffer("pForwardInfo"),
                   Buffer("pBackwardInfo"),
                   Buffer("pFallbackOutput"),
                   Buffer("pFallbackStatistics"),
                   I32("width"),
                   I32("height"),
                   I32("picthForward"),
                   I32("picthBackward"),
                   I32("picthForwardOut"),
                   I32("picthBackwardOut"),
                   I32("picthForwardPrev"),
                   I32("picthForwardInfo"),
                   I32("picthBackwardInfo"),
                   I32("longVectorThresh"),
                   I32("bigOcclusionThresh"),
                   I32("shiftParameter"),
                   I32("unpackShift"),
                   F32("scale"),
                   I32("timeCoef"),
                   I32("fallbackStrength"),
                   Buffer("pFallbackAnalysisAcc"),
                   Buffer("pSceneChangeValue"),
                   Buffer("pOutFallbackRes")}},
    detail::Blur(Kernel::Name::NewerBlur),
    {.name = Kernel::Name::NewerFindStillParts,
     .arguments = {Read("pPrev"), Read("pNext"), Read("pPrevNorm"), Read("pNextNorm"), Read("pForwardV"),
                   Read("pBackwardV"), Buffer("pStaticMaskHistory"), U32("pitchInBytes"), I32("width"),
                   I32("height"), Buffer("pStaticMaskGain"), U32("pitchGainInBytes"), I32("blockSize"),
                   F32("downscaleRatio")}},
    // Also marks blocks that motion doesn't explain ("difficult").
    {.name = Kernel::Name::NewerCorrectVectors,
     .arguments = {Read("pForward"),
                   Read("pBackward"),
                   Write("pForwardOut"),
                   Write("pBackwardOut"),
                   U32("shiftParameter"),
                   U32("makeFallbackAnalysis"),
                   Read("pForwardPrev"),
                   Read("pBackwardPrev"),
                   Read("pForwardPrevPrev"),
                   Read("pForwardInfo"),
                   Read("pBackwardInfo"),
                   Write("pDifficultMask"),
                   U32("makeBlockAnalysis"),
                   I32("width"),
                   I32("height"),
                   I32("longVectorThresh"),
                   I32("bigOcclusionThresh"),
                   I32("timeCoef"),
                   I32("fallbackStrength"),
                   Buffer("pFallbackStatistics"),
                   Buffer("pFallbackAnalysisAcc"),
                   Buffer("pSceneChangeValue"),
                   Buffer("pOutFallbackRes")}},
    {.name = Kernel::Name::NewerShiftVectors,
     .arguments = {Read("pForward"), Read("pBackward"), Write("pForwardOut"), Write("pBackwardOut"),
                   U32("shiftParameter"), Write("pDifficultMask"), U32("makeBlockAnalysis"), I32("width"),
                   I32("height"), Buffer("pFallbackStatistics"), Buffer("pOutFallbackRes")}},
    // Blends two pictures without motion.
    {.name = Kernel::Name::BlendPictures,
     .arguments = {Read("pNextBuffer"), Read("pPrevBuffer"), Read("pNextBufferUV"), Read("pPrevBufferUV"),
                   Write("pOutput"), Write("pOutputUV"), I32("widthOutInInt"), I32("heightOut"),
                   F32("interpolationCoefficient")}},
    detail::Interpolate(Kernel::Name::NewerInterpolate, false),
    detail::Interpolate(Kernel::Name::NewerInterpolateDifficult, true),
    // Compares the histograms of two pictures, and returns how likely a scene change is.
    {.name = Kernel::Name::CompareZones,
     .arguments = {Buffer("pInOutCurrentHists"), Buffer("pInOutPreviousHistograms"),
                   Buffer("pOutSceneChangeValues"), Buffer("pOutSceneChangeValuesPrev"),
                   Buffer("pValueHistoryAndCounter")}},
    // Makes a histogram for each zone of a picture.
    {.name = Kernel::Name::CountZones,
     .arguments = {Buffer("pOutHist"), Read("frame"), U32("divX"), U32("divY"), U32("wSize")}},
};

}  // namespace programs
