#pragma once

#include "programs/kernels/kernel.h"

namespace programs {
namespace detail {

/// From luma and chroma in two planes, or from packed pixels seen in two ways.
constexpr Kernel ToRgb(uint32_t id, std::string_view name, bool hasChromaPlace) {
    Kernel kernel{.id = id, .name = name, .samplers = {KernelSampler::Linear}};
    if (hasChromaPlace)
        kernel.arguments = {
            Read("srcY"),           Read("srcUV"),           Write("dst"),         F32("alpha"),
            F32("gamma"),           F32("cscRmatrix", 4),    F32("cscGmatrix", 4), F32("cscBmatrix", 4),
            I32("dstposX"),         I32("dstposY"),          F32("width_offset"),  F32("height_offset"),
            F32("width_offset_UV"), F32("height_offset_UV"), F32("xScaler"),       F32("yScaler")};
    else
        kernel.arguments = {Read("srcY"),   Read("srcUV"),        Write("dst"),         F32("alpha"),
                            F32("gamma"),   F32("cscRmatrix", 4), F32("cscGmatrix", 4), F32("cscBmatrix", 4),
                            I32("dstposX"), I32("dstposY"),       F32("width_offset"),  F32("height_offset"),
                            F32("xScaler"), F32("yScaler")};
    return kernel;
}

constexpr Kernel Yuy2ToNv12(uint32_t id, std::string_view name) {
    return {.id = id,
            .name = name,
            .arguments = {Read("srcY"), Read("srcUV"), Write("dstY"), Write("dstUV"), I32("dstposX"),
                          I32("dstposY"), F32("width_offset"), F32("height_offset"), F32("width_offsetUV"),
                          F32("xScaler"), F32("yScaler")},
            .samplers = {KernelSampler::Linear}};
}

}  // namespace detail

/// Conversions between layouts that scale on the way.
inline constexpr Kernel kConversionKernels[] = {
    detail::ToRgb(154, "NV122RGB", true),
    detail::ToRgb(155, "NV122RGB_gamma", true),
    detail::Yuy2ToNv12(156, "YUY22NV12"),
    {.id = 157,
     .name = "NV122YUY2",
     .arguments = {Read("srcY"), Read("srcUV"), Write("dst"), I32("dstposX"), I32("dstposY"),
                   F32("width_offset"), F32("height_offset"), F32("width_offset_UV"), F32("height_offset_UV"),
                   F32("xScaler"), F32("yScaler")},
     .samplers = {KernelSampler::Linear}},
    detail::ToRgb(158, "YUY22RGB", false),
    detail::ToRgb(159, "YUY22RGB_gamma", false),
    detail::Yuy2ToNv12(160, "YUY22NV12ODD"),
    detail::Yuy2ToNv12(161, "YUY22NV12EVEN"),
    detail::ToRgb(162, "P010toRGB", true),
    detail::ToRgb(163, "P010toRGB_gamma", true),
};

}  // namespace programs
