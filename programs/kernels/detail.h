#pragma once

#include "programs/kernels/kernel.h"

namespace programs {

/// Detail, and what compression leaves around edges. An element holds four pixels of luma.
inline constexpr Kernel kDetailKernels[] = {
    {.id = 23,
     .name = "DE_CalculateLoGandRange",
     .arguments = {Read("dataSrc"), Write("dataMap"), Write("dataMax"), Write("dataMin"), I32("width"),
                   I32("height")}},
    {.id = 24,
     .name = "DE_CalculateLoGandRange11x11",
     .arguments = {Read("Input"), Write("Output"), Write("Maxput"), Write("Minput"),
                   Constants("Filter", ValueType::Float, 1), I32("width"), I32("height")}},
    {.id = 25,
     .name = "DE_Enhancement",
     .arguments = {Read("dataSrc"), Read("dataMap"), Read("dataMax"), Read("dataMin"), Write("dataDst"),
                   F32("filterSetting", 4), I32("width"), I32("height")}},
    {.id = 26,
     .name = "DE_CalculateLoGandRange11x11SD",
     .arguments = {Read("Input"), Write("Output"), Write("Maxput"), Write("Minput"),
                   Constants("Filter", ValueType::Float, 1), I32("width"), I32("height")}},
    {.id = 29,
     .name = "Detect",
     .arguments = {Read("inputImage"), Buffer("pFCMap", ValueType::Float),
                   Buffer("pMNRMap", ValueType::Float), Buffer("pQuater", ValueType::Uchar, 2),
                   I32("mapPitch"), I32("outputPitchY"), I32("sliderValue")}},
    {.id = 30,
     .name = "MapBlur",
     .arguments = {Buffer("pInFCMap", ValueType::Float), Buffer("pInMNRMap", ValueType::Float),
                   Buffer("pOutFCMap", ValueType::Float), Buffer("pAlphaMNRMap", ValueType::Float),
                   Buffer("pDeltaMNRMap", ValueType::Float), Constants("pDiffCoef", ValueType::Float, 1),
                   I32("mapWidth"), I32("mapHeight"), I32("mapPitch"), I32("mnrSliderValue")}},
    {.id = 31,
     .name = "BLPF",
     .arguments = {Buffer("pIn", ValueType::Uchar, 2), Buffer("pOut", ValueType::Float),
                   Buffer("pMap", ValueType::Float), I32("width"), I32("height"), I32("stride"),
                   I32("mapStride"), I32("stride0")}},
    {.id = 32,
     .name = "UpscaleAndMNR",
     .arguments = {Read("inputImage"), Read("inScaled"), Write("outputImage"),
                   Constants("pDitheringBuf", ValueType::Float, 1), Buffer("pFCMap", ValueType::Float),
                   Buffer("pAlphaMNRMap", ValueType::Float), Buffer("pDeltaMNRMap", ValueType::Float),
                   I32("mapStride"), F32("strength")}},
};

}  // namespace programs
