#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Sharpening, and removal of ringing (mosquito noise). Elements of images hold four pixels of luma.
inline constexpr Kernel kDetailKernels[] = {
    // Finds detail (LoG: Laplacian of Gaussian) and the range of lumas around each pixel.
    {.name = Kernel::Name::FindDetail,
     .arguments = {Read("dataSrc"), Write("dataMap"), Write("dataMax"), Write("dataMin"), I32("width"),
                   I32("height")}},
    // The same with a larger filter.
    {.name = Kernel::Name::FindDetailFurther,
     .arguments = {Read("Input"), Write("Output"), Write("Maxput"), Write("Minput"),
                   Constants("Filter", ValueType::Float, 1), I32("width"), I32("height")}},
    // Adds detail to the picture, within that range.
    {.name = Kernel::Name::AddDetail,
     .arguments = {Read("dataSrc"), Read("dataMap"), Read("dataMax"), Read("dataMin"), Write("dataDst"),
                   F32("filterSetting", 4), I32("width"), I32("height")}},
    {.name = Kernel::Name::FindDetailFurtherSmall,
     .arguments = {Read("Input"), Write("Output"), Write("Maxput"), Write("Minput"),
                   Constants("Filter", ValueType::Float, 1), I32("width"), I32("height")}},
    // Finds ringing and banding, and makes a picture of a quarter of the size.
    {.name = Kernel::Name::DetectRinging,
     .arguments = {Read("inputImage"), Buffer("pFCMap", ValueType::Float),
                   Buffer("pMNRMap", ValueType::Float), Buffer("pQuater", ValueType::Uchar, 2),
                   I32("mapPitch"), I32("outputPitchY"), I32("sliderValue")}},
    {.name = Kernel::Name::BlurRingingMaps,
     .arguments = {Buffer("pInFCMap", ValueType::Float), Buffer("pInMNRMap", ValueType::Float),
                   Buffer("pOutFCMap", ValueType::Float), Buffer("pAlphaMNRMap", ValueType::Float),
                   Buffer("pDeltaMNRMap", ValueType::Float), Constants("pDiffCoef", ValueType::Float, 1),
                   I32("mapWidth"), I32("mapHeight"), I32("mapPitch"), I32("mnrSliderValue")}},
    // Smooths that picture.
    {.name = Kernel::Name::SmoothQuarter,
     .arguments = {Buffer("pIn", ValueType::Uchar, 2), Buffer("pOut", ValueType::Float),
                   Buffer("pMap", ValueType::Float), I32("width"), I32("height"), I32("stride"),
                   I32("mapStride"), I32("stride0")}},
    // Moves luma towards the smoothed picture where there are such artefacts.
    {.name = Kernel::Name::RemoveRinging,
     .arguments = {Read("inputImage"), Read("inScaled"), Write("outputImage"),
                   Constants("pDitheringBuf", ValueType::Float, 1), Buffer("pFCMap", ValueType::Float),
                   Buffer("pAlphaMNRMap", ValueType::Float), Buffer("pDeltaMNRMap", ValueType::Float),
                   I32("mapStride"), F32("strength")}},
};

}  // namespace programs
