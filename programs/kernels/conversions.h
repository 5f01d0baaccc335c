/*
 * Declares the kernels that convert between NV12, P010, YUY2 and RGB, each as a name, an ordered
 * list of arguments and one linear sampler. Two constexpr helpers build the entries whose argument
 * lists repeat, and the table calls them once per kernel name. As the table is constexpr too, all
 * of this is evaluated at compile time.
 */
#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {
namespace detail {

/// Declares a conversion to RGB. NV12 and P010 have an offset for chroma (`hasChromaPlace`), packed pictures
/// are bound as two images.
constexpr Kernel ToRgb(Kernel::Name name, bool hasChromaPlace) {
    Kernel kernel{.name = name, .samplers = {KernelSampler::Linear}};
    // Each branch assigns a complete list, because the two chroma offsets sit in the middle: with
    // them there are 16 arguments and xScaler is the 15th, without them 14 and xScaler is the
    // 13th. A change to the shared arguments has to be made in both lists.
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

/// Declares a conversion of packed pictures: of all lines, or of those of one field.
constexpr Kernel Yuy2ToNv12(Kernel::Name name) {
    // The same 11 arguments serve the kernels for all lines, odd lines and even lines, so the
    // field is chosen by the kernel's name alone and not by an argument. Chroma has only a
    // horizontal offset here, unlike in Nv12ToYuy2, which takes both.
    return {.name = name,
            .arguments = {Read("srcY"), Read("srcUV"), Write("dstY"), Write("dstUV"), I32("dstposX"),
                          I32("dstposY"), F32("width_offset"), F32("height_offset"), F32("width_offsetUV"),
                          F32("xScaler"), F32("yScaler")},
            .samplers = {KernelSampler::Linear}};
}

}  // namespace detail

/// Conversions between layouts that scale on the way.
inline constexpr Kernel kConversionKernels[] = {
    detail::ToRgb(Kernel::Name::Nv12ToRgb, true),
    detail::ToRgb(Kernel::Name::Nv12ToRgbWithGamma, true),
    detail::Yuy2ToNv12(Kernel::Name::Yuy2ToNv12),
    {.name = Kernel::Name::Nv12ToYuy2,
     .arguments = {Read("srcY"), Read("srcUV"), Write("dst"), I32("dstposX"), I32("dstposY"),
                   F32("width_offset"), F32("height_offset"), F32("width_offset_UV"), F32("height_offset_UV"),
                   F32("xScaler"), F32("yScaler")},
     .samplers = {KernelSampler::Linear}},
    detail::ToRgb(Kernel::Name::Yuy2ToRgb, false),
    detail::ToRgb(Kernel::Name::Yuy2ToRgbWithGamma, false),
    detail::Yuy2ToNv12(Kernel::Name::Yuy2ToNv12OddLines),
    detail::Yuy2ToNv12(Kernel::Name::Yuy2ToNv12EvenLines),
    detail::ToRgb(Kernel::Name::P010ToRgb, true),
    detail::ToRgb(Kernel::Name::P010ToRgbWithGamma, true),
};

}  // namespace programs
