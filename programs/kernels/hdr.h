#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Flags for the HDR kernels, in one argument.
struct LightControl {
    // For targets of RGB.
    static constexpr uint32_t kOutputMask = 7;       ///< 1: SDR; 2: linear light or PQ
    static constexpr uint32_t kKeepsTones = 1 << 4;  ///< no tone mapping
    static constexpr uint32_t kTenBits = 1 << 7;     ///< the target has ten bits, with PQ

    static constexpr uint32_t kFitsColors = 1 << 3;  ///< maps the gamut to that of the display
    static constexpr uint32_t kSourceShift = 5;      ///< a YUV source's `TransferFunction`, in two bits
    static constexpr uint32_t kSourceMask = 3;
    static constexpr uint32_t kOtherGamut = 1 << 8;  ///< the target's gamut isn't the source's
    static constexpr uint32_t kEightBits = 1 << 9;   ///< a YUV target has eight bits
    // Source or target have studio range (16 to 235). Kernels convert that themselves, so matrices are for
    // full range.
    static constexpr uint32_t kStudioSource = 1 << 10;
    static constexpr uint32_t kStudioTarget = 1 << 11;
};

namespace detail {

/// Scales a picture and converts it to linear or SDR RGB. `hasCurve`: tone mapping follows a measured curve.
constexpr Kernel ScaleLight(Kernel::Name name, bool hasCurve) {
    Kernel kernel{.name = name,
                  .arguments = {Read("dataSrc"), Read("dataSrcUV"), Buffer("pCoef", ValueType::Float),
                                Buffer("pCSCMatrix", ValueType::Float), I32("rectSrc", 4), I32("rectDst", 4),
                                F32("scale", 2), F32("gamma"), I32("ldsSizeY"), I32("deltaDstY"),
                                F32("deltaSrcY"), F32("normFactor"), I32("nonlinearType"), Local("pDataTemp"),
                                Write("dataDst"), I32("doToneMapping"), F32("hdrMetaData", 8)},
                  .samplers = {KernelSampler::NearestTexel, KernelSampler::LinearTexel}};
    if (hasCurve) kernel.arguments.Add(Buffer("hdrLut", ValueType::Float));
    return kernel;
}

}  // namespace detail

/// The kernels for HDR: they scale a picture, map tones and gamut to the display, and convert it for the
/// target. Others find a tone curve from the histogram, or draw both for debugging.
inline constexpr Kernel kHdrKernels[] = {
    detail::ScaleLight(Kernel::Name::ScaleHdr, false),
    detail::ScaleLight(Kernel::Name::ScaleHdrWithCurve, true),
    // Maps tones and gamut of RGB to the display.
    {.name = Kernel::Name::MapTones,
     .arguments = {Read("imageSrcRGB"), I32("rectSrc", 4), I32("rectDst", 4), Write("imageDstRGB"),
                   Buffer("pGamutMapMatrix", ValueType::Float), F32("displayMaxLuminance"),
                   F32("displayMinLuminance"), F32("doGamutMapping"), I32("toneMappingType"),
                   I32("toneMappingBypass"), F32("brightness"), F32("contrast"), F32("saturation"),
                   F32("sourceMaxLum"), Buffer("pQMXSMatrix", ValueType::Float)},
     .samplers = {KernelSampler::NearestTexel}},
    // Finds the levels below which the darkest pixels and nearly all pixels are.
    {.name = Kernel::Name::AnalyzeHistogram,
     .arguments = {Buffer("pHist"), Buffer("pScd"), Buffer("pCdf", ValueType::Float), U32("thresholdBlack"),
                   U32("thresholdWhite"), F32("thresholdDiff")},
     .localBytes = 1024},
    // Makes the tone curve for these levels.
    {.name = Kernel::Name::MakeToneCurve,
     .arguments = {Buffer("pHdrLut", ValueType::Float), Buffer("pCdf", ValueType::Float), F32("toeY"),
                   F32("kneeY"), F32("srcMax")}},
    // Draw the histogram and the curve into the picture, for debugging.
    {.name = Kernel::Name::DrawHistogram,
     .arguments = {Write("frame"), Write("frameUV"), Buffer("pHist"), Buffer("pSCD"), U32("numHisto"),
                   I32("rangeLow"), I32("rangeHigh"), I32("threshold"), I32("offsetX"), I32("offsetY")},
     .localBytes = 1024},
    {.name = Kernel::Name::DrawToneCurve,
     .arguments = {Write("frame"), Write("frameUV"), Buffer("pLut", ValueType::Float), U32("length"),
                   U32("valueMax"), I32("rangeLow"), I32("rangeHigh"), I32("offsetX"), I32("offsetY")}},
    // The following kernels do everything at once, with transfer functions from tables (LUT): from YUV to
    // RGB, from YUV to YUV, and from two kinds of RGB to YUV. The last two scale by bilinear filters.
    {.name = Kernel::Name::HdrToRgbByTables,
     .arguments = {Read("srcImageY"),
                   Read("srcImageUV"),
                   Constants("pScalingCoefBuf"),
                   Constants("pCscMatrixBuf"),
                   I32("rectSrc", 4),
                   I32("rectDst", 4),
                   F32("scalingRatio", 2),
                   F32("lumaOffset"),
                   I32("ldsSizeY"),
                   F32("deltaSrcY"),
                   I32("deltaDstY"),
                   F32("normFactor"),
                   Local("pDataTemp"),
                   Write("dstImageRGB"),
                   Read("DePQLUT"),
                   Read("PQLUT"),
                   Read("ToneLUT"),
                   Read("GammaLUT"),
                   Read("DeGammaLUT"),
                   Read("InvHLGLUT"),
                   Constants("pGamutMapMatrix"),
                   Constants("pQMXSorTwistMatrix"),
                   F32("displayMaxLuminance"),
                   F32("displayMinLuminance"),
                   I32("kernelControlFlags"),
                   F32("chromaCositing")},
     .samplers = {KernelSampler::NearestTexel, KernelSampler::LinearTexel, KernelSampler::Linear}},
    {.name = Kernel::Name::HdrToYuvByTables,
     .arguments = {Read("srcImageY"),
                   Read("srcImageUV"),
                   Write("dstImageY"),
                   Write("dstImageUV"),
                   Constants("pScalingCoefBuf"),
                   Constants("pCscMatrixBuf"),
                   I32("rectSrc", 4),
                   I32("rectDst", 4),
                   F32("scalingRatio", 2),
                   F32("gamma"),
                   I32("ldsSizeY"),
                   F32("deltaSrcY"),
                   I32("deltaDstY"),
                   F32("normFactor"),
                   Local("pDataTemp"),
                   Read("DePQLUT"),
                   Read("PQLUT"),
                   Read("ToneLUT"),
                   Read("DeGammaLUT"),
                   Read("GammaLUT"),
                   Read("HLGLUT"),
                   Read("InvHLGLUT"),
                   Constants("pGamutMapMatrix"),
                   Constants("pRgbTwistMatrix"),
                   Constants("pCscOutMatrixBuf"),
                   F32("displayMaxLuminance"),
                   F32("displayMinLuminance"),
                   I32("kernelControlFlags"),
                   F32("chromaCositing"),
                   I32("outputGammaType")},
     .samplers = {KernelSampler::NearestTexel, KernelSampler::LinearTexel, KernelSampler::Linear}},
    {.name = Kernel::Name::HdrLightToYuvByTables,
     .arguments = {Read("inputRGB"),
                   Write("dstImageY"),
                   Write("dstImageUV"),
                   Constants("pCSCMatrix"),
                   Constants("pCSCOutMatrix"),
                   Constants("bufferTwistMatrix"),
                   Constants("pScalingCoefBuf"),
                   Constants("pScalingCoefUVBuf"),
                   Constants("pGamutMapMatrix"),
                   Read("DePQLUT"),
                   Read("PQLUT"),
                   Read("ToneLUT"),
                   Read("GammaLUT"),
                   Read("HLGLUT"),
                   I32("rectSrc", 4),
                   I32("rectDst", 4),
                   F32("scalingRatio", 2),
                   F32("deltaSrcY"),
                   I32("deltaDstY"),
                   Local("pDataTempY"),
                   Local("pDataTempU"),
                   Local("pDataTempV"),
                   F32("displayMaxLuminance"),
                   F32("displayMinLuminance"),
                   F32("chromaCositing"),
                   I32("dstFormat"),
                   I32("kernelControlFlags"),
                   I32("outputGammaType"),
                   Constants("pCSCOut1Matrix"),
                   Constants("bufferTwist1Matrix")},
     .samplers = {KernelSampler::NearestTexel, KernelSampler::Linear}},
    {.name = Kernel::Name::HdrTenBitsToYuvByTables,
     .arguments = {Read("inputRGB"),
                   Write("dstImageY"),
                   Write("dstImageUV"),
                   Constants("pCSCMatrix"),
                   Constants("pCSCOutMatrix"),
                   Constants("pScalingCoefBuf"),
                   Constants("pScalingCoefUVBuf"),
                   Constants("pGamutMapMatrix"),
                   Read("DePQLUT"),
                   Read("PQLUT"),
                   Read("ToneLUT"),
                   Read("DeGammaLUT"),
                   Read("GammaLUT"),
                   Read("HLGLUT"),
                   I32("rectSrc", 4),
                   I32("rectDst", 4),
                   F32("scalingRatio", 2),
                   F32("deltaSrcY"),
                   I32("deltaDstY"),
                   Local("pDataTempY"),
                   Local("pDataTempU"),
                   Local("pDataTempV"),
                   F32("displayMaxLuminance"),
                   F32("displayMinLuminance"),
                   F32("chromaCositing"),
                   I32("nonLinearType"),
                   I32("dstFormat"),
                   I32("kernelControlFlags"),
                   I32("outputGammaType"),
                   Constants("pRGBTwistMatrixBuf"),
                   Constants("pCSCRGBtoYUV2Matrix")},
     .samplers = {KernelSampler::NearestTexel, KernelSampler::Linear}},
    {.name = Kernel::Name::HdrToRgbLinear,
     .arguments = {Read("srcImageY"), Read("srcImageUV"), Constants("pCscMatrixBuf"), I32("rectSrc", 4),
                   I32("rectDst", 4), F32("scalingRatio", 2), Write("dstImageRGB"), Read("DePQLUT"),
                   Read("PQLUT"), Read("ToneLUT"), Read("GammaLUT"), Read("DeGammaLUT"), Read("InvHLGLUT"),
                   Constants("pGamutMapMatrix"), Constants("pQMXSorTwistMatrix"), F32("displayMaxLuminance"),
                   F32("displayMinLuminance"), I32("kernelControlFlags"), F32("chromaCositing")},
     .samplers = {KernelSampler::LinearTexel, KernelSampler::Linear}},
    {.name = Kernel::Name::HdrToYuvLinear,
     .arguments = {Read("srcImageY"),
                   Read("srcImageUV"),
                   Write("dstImageY"),
                   Write("dstImageUV"),
                   Constants("pCscMatrixBuf"),
                   I32("rectSrc", 4),
                   I32("rectDst", 4),
                   F32("scalingRatio", 2),
                   Read("DePQLUT"),
                   Read("PQLUT"),
                   Read("ToneLUT"),
                   Read("DeGammaLUT"),
                   Read("GammaLUT"),
                   Read("HLGLUT"),
                   Read("InvHLGLUT"),
                   Constants("pGamutMapMatrix"),
                   Constants("pRgbTwistMatrix"),
                   Constants("pCscOutMatrixBuf"),
                   F32("displayMaxLuminance"),
                   F32("displayMinLuminance"),
                   I32("kernelControlFlags"),
                   F32("chromaCositing"),
                   I32("outputGammaType")},
     .samplers = {KernelSampler::LinearTexel, KernelSampler::Linear}},
};

}  // namespace programs
