#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string_view>

namespace programs {

constexpr uint32_t kKernelSets = 7;

/// A kernel by the number that all of the library knows it by. Some names belong to two kernels, which then
/// lie in different programs and take different arguments.
struct KernelId {
    uint32_t id = 0;
    std::string_view name;
    uint8_t program = 0;       ///< of sets 1 to 5: kernels of one program are built together
    uint8_t newerProgram = 0;  ///< of sets 6 and 7
    std::string_view sets;     ///< the digits of those that list the kernel, one for each group of GPUs
};

inline constexpr KernelId kKernelNames[] = {
    {1, "copyImage", 1, 0, "12345"},
    {2, "copyBuffer", 1, 0, "12345"},
    {3, "copyBufferRect", 1, 0, "12345"},
    {4, "copyBufferRectToBuffer", 1, 0, "12345"},
    {5, "copyBufferToBufferRect", 1, 0, "12345"},
    {6, "fillImageFloat", 1, 0, "12345"},
    {7, "fillImageInt", 1, 0, "12345"},
    {8, "fillImageUint", 1, 0, "12345"},
    {9, "fillBufferUchar", 1, 0, "12345"},
    {10, "fillBufferUint", 1, 0, "12345"},
    {11, "PyramidScale", 2, 0, "12345"},
    {12, "FullSearch16x16", 3, 0, "12345"},
    {13, "FullSearch16x16AdvWithHistory", 4, 0, "12345"},
    {14, "MedianFilter3x3", 5, 0, "12345"},
    {15, "VectorsScale16to8", 6, 0, "12345"},
    {16, "VectorsScale16to8Adv", 7, 0, "12345"},
    {17, "FRCQZ_ShiftVectors", 8, 0, "12345"},
    {18, "FRCQZ_MCInterpolateLinear", 12, 0, "12345"},
    {19, "FRCQZ_CalcStaticMask", 10, 0, "12345"},
    {20, "FRCQZ_MergeOcclusionMasks", 11, 0, "12345"},
    {21, "FRCQZ_BlurSeparate", 9, 0, "12345"},
    {22, "FRCQZ_Fallback", 13, 0, "12345"},
    {23, "DE_CalculateLoGandRange", 14, 0, "12345"},
    {24, "DE_CalculateLoGandRange11x11", 14, 0, "12345"},
    {25, "DE_Enhancement", 15, 0, "12345"},
    {26, "DE_CalculateLoGandRange11x11SD", 14, 0, "12345"},
    {27, "Gamma", 16, 0, "12345"},
    {28, "CalcDiffAndWave", 17, 17, "1234567"},
    {29, "Detect", 18, 0, "12345"},
    {30, "MapBlur", 19, 0, "12345"},
    {31, "BLPF", 20, 0, "12345"},
    {32, "UpscaleAndMNR", 21, 0, "12345"},
    {33, "FullSearch16x16", 22, 0, "1345"},
    {34, "FullSearch16x16AdvWithHistory", 23, 0, "1345"},
    {35, "MedianFilter3x3", 24, 0, "1345"},
    {36, "VectorsScale16to8", 25, 0, "1345"},
    {37, "VectorsScale16to8Adv", 26, 0, "1345"},
    {38, "SearchGlobalMotionModelSimple", 27, 0, "1345"},
    {39, "GlobalModelCoeffsLastLevel", 27, 0, "1345"},
    {40, "Build2DHistogram", 27, 0, "1345"},
    {41, "FRCVer2_BlurSeparate", 28, 0, "1345"},
    {42, "FRCVer2_CalculateStaticGain", 29, 0, "1345"},
    {43, "FRCVer2_Fallback", 30, 0, "1345"},
    {44, "FRCVer2_ShiftVectrs", 30, 0, "1345"},
    {45, "FRCVer2_Blend", 31, 0, "1345"},
    {46, "FRCVer2_MCInterpolate4x4", 32, 0, "1345"},
    {47, "FRCVer2_MCInterpolateSeparate", 33, 0, "1345"},
    {48, "SCDDivergence", 34, 0, "1345"},
    {49, "SCDHistogram", 35, 0, "1345"},
    {50, "dir_vert_scale", 36, 0, "1345"},
    {51, "dir_horz_scale_csc", 37, 0, "1345"},
    {52, "BobDeintOCL", 40, 40, "1234567"},
    {53, "MA2UVDeintOCL", 41, 41, "1234567"},
    {54, "UpdateMotionMapOCL", 42, 42, "1234567"},
    {55, "CAF7YDeintOCL", 43, 43, "1234567"},
    {56, "ProcAmpY", 44, 45, "1234567"},
    {57, "ProcAmpUV", 44, 46, "1234567"},
    {58, "ProcAmpYUY2", 44, 47, "1234567"},
    {59, "ComposeViews", 48, 48, "1234567"},
    {60, "Anaglyph", 49, 49, "1234567"},
    {61, "Copy_Blit", 50, 50, "1234567"},
    {62, "SubstreamBlendNV12_Y", 51, 51, "1234567"},
    {63, "SubstreamBlendNV12_UV", 52, 52, "1234567"},
    {64, "SubstreamBlendYUY2", 53, 53, "1234567"},
    {65, "SubstreamBlendNV12andCSC", 54, 54, "1234567"},
    {66, "FilterPolyphaseCSC44", 55, 0, "45"},
    {67, "PCOM_RGB1", 38, 76, "1234567"},
    {68, "PCOM_RGB2", 38, 77, "1234567"},
    {69, "PCOM_Background", 38, 78, "1234567"},
    {70, "PCOM_Background_NV12", 38, 79, "1234567"},
    {71, "PCOM_BackgroundRGB1", 38, 80, "1234567"},
    {72, "PCOM_BackgroundRGB1RGB2", 38, 81, "1234567"},
    {73, "PCOM_VideoYUY2", 38, 82, "1234567"},
    {74, "PCOM_VideoNV12", 38, 83, "1234567"},
    {75, "PCOM_Video_1RGB_YUY2", 38, 84, "1234567"},
    {76, "PCOM_Video_1RGB_NV12", 38, 85, "1234567"},
    {77, "PCOM_Video_2RGB_YUY2", 38, 86, "1234567"},
    {78, "PCOM_Video_2RGB_NV12", 38, 87, "1234567"},
    {79, "PCOM_VideoYUY2_NoGamma", 38, 88, "1234567"},
    {80, "PCOM_VideoNV12_NoGamma", 38, 89, "1234567"},
    {81, "PCOM_Video_1RGB_NoGamma_YUY2", 38, 90, "1234567"},
    {82, "PCOM_Video_1RGB_NoGamma_NV12", 38, 91, "1234567"},
    {83, "PCOM_Video_2RGB_NoGamma_YUY2", 38, 92, "1234567"},
    {84, "PCOM_Video_2RGB_NoGamma_NV12", 38, 93, "1234567"},
    {85, "PCOM_Background_SV_NoGamma_YUY2", 38, 94, "1234567"},
    {86, "PCOM_Background_SV_NoGamma_NV12", 38, 95, "1234567"},
    {87, "PCOM_Background_SV_1RGB_NoGamma_YUY2", 38, 96, "1234567"},
    {88, "PCOM_Background_SV_1RGB_NoGamma_NV12", 38, 97, "1234567"},
    {89, "PCOM_MainYuy2_SVYuy2_NoGamma", 38, 98, "1234567"},
    {90, "PCOM_MainYuy2_SVNV12_NoGamma", 38, 99, "1234567"},
    {91, "PCOM_MainYuy2_SVYuy2_Rgb1NoGamma", 38, 100, "1234567"},
    {92, "PCOM_MainYuy2_SVNV12_Rgb1NoGamma", 38, 101, "1234567"},
    {93, "PCOM_MainNV12_SVYuy2_NoGamma", 38, 102, "1234567"},
    {94, "PCOM_MainNV12_SVNV12_NoGamma", 38, 103, "1234567"},
    {95, "PCOM_MainNV12_SVYuy2_Rgb1NoGamma", 38, 104, "1234567"},
    {96, "PCOM_MainNV12_SVNV12_Rgb1NoGamma", 38, 105, "1234567"},
    {97, "PCOM_RGB1_NV12", 38, 106, "1234567"},
    {98, "PCOM_VideoNV12_NV12", 38, 107, "1234567"},
    {99, "PCOM_VideoNV12toRGBtoNV12", 38, 108, "1234567"},
    {100, "PCOM_VideoYUY2toRGBtoNV12", 38, 109, "1234567"},
    {101, "PCOM_RGBSubvideoYUY2_NoGamma", 38, 110, "1234567"},
    {102, "PCOM_RGBSubvideoNV12_NoGamma", 38, 111, "1234567"},
    {103, "GenerateDCLUT", 56, 56, "34567"},
    {104, "FilterPolyphaseCSC44", 57, 0, "4"},
    {105, "HDRToneMappingRGB", 58, 0, "45"},
    {106, "HistogramAnalysis", 59, 0, "4"},
    {107, "GenerateLUT", 60, 0, "4"},
    {108, "SCDHistogramGraph", 61, 0, "4"},
    {109, "LutGraph", 61, 0, "4"},
    {110, "PCOM_HDR_VideoNV12", 39, 126, "1456"},
    {111, "PCOM_HDR_VideoYUY2", 39, 0, "145"},
    {112, "PCOM_HDR_RGB1", 39, 128, "1456"},
    {113, "PCOM_HDR_RGB2", 39, 129, "1456"},
    {114, "PCOM_HDR_Background", 39, 130, "1456"},
    {115, "PCOM_HDR_BackgroundNV12", 39, 0, "145"},
    {116, "PCOM_HDR_BackgroundRGB1", 39, 132, "1456"},
    {117, "PCOM_HDR_BackgroundRGB1RGB2", 39, 0, "145"},
    {118, "PCOM_HDR_Video_1RGB_NV12", 39, 134, "1456"},
    {119, "PCOM_HDR_Video_1RGB_YUY2", 39, 0, "145"},
    {120, "PCOM_HDR_Video_2RGB_NV12", 39, 0, "145"},
    {121, "PCOM_HDR_Video_2RGB_YUY2", 39, 0, "145"},
    {122, "PCOM_HDR_BackgroundSubNV12", 39, 0, "145"},
    {123, "PCOM_HDR_BackgroundSubYUY2", 39, 0, "145"},
    {124, "PCOM_HDR_BackgroundSV1RGBNV12", 39, 0, "145"},
    {125, "PCOM_HDR_BackgroundSV1RGBYUY2", 39, 0, "145"},
    {126, "PCOM_HDR_MainNV12_SVNV12", 39, 0, "145"},
    {127, "PCOM_HDR_MainNV12_SVYuy2", 39, 0, "145"},
    {128, "PCOM_HDR_MainYuy2_SVNV12", 39, 0, "145"},
    {129, "PCOM_HDR_MainYuy2_SVYuy2", 39, 0, "145"},
    {130, "PCOM_HDR_MainNV12_SVNV12_Rgb1", 39, 0, "145"},
    {131, "PCOM_HDR_MainNV12_SVYuy2_Rgb1", 39, 0, "145"},
    {132, "PCOM_HDR_MainYuy2_SVNV12_Rgb1", 39, 0, "145"},
    {133, "PCOM_HDR_RGB1_NV12", 39, 149, "1456"},
    {134, "PCOM_HDR_VideoNV12_NV12", 39, 150, "1456"},
    {135, "PCOM_HDR_MainYuy2_SVYuy2_Rgb1", 39, 0, "145"},
    {136, "PCOM_HDR_VideoNV12toRGBtoNV12", 39, 152, "1456"},
    {137, "PCOM_HDR_VideoYUY2toRGBtoNV12", 39, 0, "145"},
    {138, "PCOM_HDR_RGBSubvideoNV12", 39, 0, "145"},
    {139, "PCOM_HDR_RGBSubvideoYUY2", 39, 0, "145"},
    {140, "WarpFuseOCL_Y", 62, 0, "34"},
    {141, "WarpFuseOCL_UV", 63, 0, "34"},
    {142, "MA1DeintOCL", 64, 64, "1234567"},
    {143, "MA2DeintOCL", 65, 65, "1234567"},
    {144, "HDRCombinedKernel", 66, 66, "4567"},
    {145, "HDRP010toYUV", 66, 112, "4567"},
    {146, "HDRRGBFP16toYUV", 66, 113, "4567"},
    {147, "HDRRGB101010toYUV", 66, 114, "4567"},
    {148, "HDRCombinedKernel_LUT", 67, 67, "4567"},
    {149, "HDRP010toYUV_LUT", 67, 115, "4567"},
    {150, "HDRRGBFP16toYUV_LUT", 67, 116, "4567"},
    {151, "HDRRGB101010toYUV_LUT", 67, 117, "4567"},
    {152, "FieldDenoiseOCL", 68, 68, "1234567"},
    {153, "DenoiseOCL", 69, 69, "1234567"},
    {154, "NV122RGB", 0, 70, "67"},
    {155, "NV122RGB_gamma", 0, 71, "67"},
    {156, "YUY22NV12", 0, 72, "67"},
    {157, "NV122YUY2", 0, 73, "67"},
    {158, "YUY22RGB", 0, 74, "67"},
    {159, "YUY22RGB_gamma", 0, 75, "67"},
    {160, "YUY22NV12ODD", 0, 118, "67"},
    {161, "YUY22NV12EVEN", 0, 119, "67"},
    {162, "P010toRGB", 0, 120, "67"},
    {163, "P010toRGB_gamma", 0, 121, "67"},
    {164, "PolyphaseFilterY", 122, 122, "134567"},
    {165, "PolyphaseFilterUV", 122, 123, "134567"},
    {166, "HDRCombinedKernel_LUTBilinear", 124, 124, "4567"},
    {167, "HDRP010toYUV_LUTBilinear", 124, 125, "4567"},
};

/// With 0, which names no kernel.
inline constexpr uint32_t kKernelIds = std::size(kKernelNames) + 1;
static_assert(std::ranges::adjacent_find(kKernelNames,
                                         [](const KernelId& kernel, const KernelId& next) {
                                             return next.id != kernel.id + 1;
                                         }) == std::end(kKernelNames) &&
                  kKernelNames[0].id == 1,
              "Each kernel has the number behind that of the row before");

/// With 0, which is no program.
inline constexpr uint32_t kKernelPrograms = [] {
    uint32_t last = 0;
    for (const KernelId& kernel : kKernelNames)
        last = std::max<uint32_t>({last, kernel.program, kernel.newerProgram});
    return last + 1;
}();

constexpr bool IsListed(const KernelId& kernel, uint32_t set) {
    return kernel.sets.find(char('0' + set)) != std::string_view::npos;
}

/// The first GPUs list all compositions for high dynamic range, but can run only those of plain NV12 video.
constexpr bool HasCode(const KernelId& kernel, uint32_t set) {
    constexpr uint32_t kHdrCompositions = 39;
    const bool isLeftOut = set == 1 && kernel.program == kHdrCompositions && kernel.id != 110 &&
                           kernel.id != 112 && kernel.id != 113 && kernel.id != 114 && kernel.id != 116 &&
                           kernel.id != 117;
    return IsListed(kernel, set) && !isLeftOut;
}

constexpr uint32_t ProgramOf(const KernelId& kernel, uint32_t set) {
    return set < 6 ? kernel.program : kernel.newerProgram;
}

}  // namespace programs
