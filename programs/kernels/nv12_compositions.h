#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Two kernels that draw the same kind of layer onto NV12 or P010.
struct Nv12Kernels {
    Kernel::Name plain{};
    Kernel::Name withLight{};  ///< also converts transfer functions and gamuts, or at least bit depths

    constexpr bool operator==(const Nv12Kernels&) const = default;
    constexpr bool Has(Kernel::Name name) const { return name == plain || name == withLight; }
};

/// Graphics.
inline constexpr Nv12Kernels kPlaneToNv12{Kernel::Name::RgbToNv12, Kernel::Name::RgbToNv12Light};
/// NV12 video that keeps its colours.
inline constexpr Nv12Kernels kNv12ToNv12{Kernel::Name::Nv12ToNv12, Kernel::Name::Nv12ToNv12Light};
/// NV12 and packed videos whose colours are converted, by way of RGB.
inline constexpr Nv12Kernels kVideoToNv12{Kernel::Name::Nv12ToNv12ByRgb, Kernel::Name::Nv12ToNv12ByRgbLight};
inline constexpr Nv12Kernels kYuy2ToNv12{Kernel::Name::Yuy2ToNv12ByRgb, Kernel::Name::Yuy2ToNv12ByRgbLight};

// Arguments for other gamuts and for the conversion to YUV: the rows of matrices.
inline constexpr std::string_view kTwistNames[] = {"csc_twist_Rmatrix", "csc_twist_Gmatrix",
                                                   "csc_twist_Bmatrix"};
inline constexpr std::string_view kOutputRowNames[] = {"outcscRmatrix", "outcscGmatrix", "outcscBmatrix"};

namespace detail {

// Append arguments: floats, integers, three rows of a matrix, and the conversion of transfer function and
// gamut.
template <typename... Names>
constexpr void AddNumbers(List<Argument, 54>& arguments, Names... names) {
    (arguments.Add(F32(names)), ...);
}
template <typename... Names>
constexpr void AddCounts(List<Argument, 54>& arguments, Names... names) {
    (arguments.Add(I32(names)), ...);
}
constexpr void AddRows(List<Argument, 54>& arguments, const std::string_view (&names)[3]) {
    for (const std::string_view name : names) arguments.Add(F32(name, 4));
}
constexpr void AddTwist(List<Argument, 54>& arguments) {
    AddRows(arguments, kTwistNames);
    AddCounts(arguments, "input_nonlinear_type", "output_nonlinear_type");
}

/// Arguments for graphics, and for videos. `hasLight`: of the kernel `withLight`.
constexpr void AddPlane(bool hasLight, List<Argument, 54>& arguments) {
    for (const Argument& image : {Read("src"), Write("dstY"), Write("dstUV_w"), Read("dstUV_r")})
        arguments.Add(image);
    AddNumbers(arguments, "alpha");
    AddRows(arguments, kOutputRowNames);
    AddCounts(arguments, "dstposX", "dstposY");
    AddNumbers(arguments, "width_offset", "height_offset", "xScaler", "yScaler");
    AddCounts(arguments, "sinneg", "cosneg", "dstCositing");
    if (!hasLight) return;
    AddTwist(arguments);
    AddNumbers(arguments, "norm_factor_in");
    AddCounts(arguments, "valNv12_P010");
}

constexpr void AddVideo(const Nv12Kernels& kernels, bool hasLight, List<Argument, 54>& arguments) {
    constexpr std::string_view kRows[] = {"cscRmatrix", "cscGmatrix", "cscBmatrix"};
    const bool keepsColors = kernels == kNv12ToNv12, isPacked = kernels == kYuy2ToNv12;
    for (const Argument& image : {Read("srcY"), Read("srcUV"), Write("dstY")}) arguments.Add(image);
    arguments.Add(Write(keepsColors ? "dstUV" : "dstUV_w"));
    if (!keepsColors) {
        arguments.Add(Read("dstUV_r"));
        AddNumbers(arguments, "alpha");
    }
    AddNumbers(arguments, "gamma", "approxGamma");
    AddRows(arguments, kRows);
    AddRows(arguments, kOutputRowNames);
    AddCounts(arguments, "dstposX", "dstposY", "dstwidth", "dstheight");
    AddNumbers(arguments, "srcwidth", "srcheight", "posXScalar", "posYScalar");
    if (!isPacked) AddNumbers(arguments, "posXScalarUV", "posYScalarUV");  // simulated ones don't read these
    AddNumbers(arguments, "xScaler", "yScaler");
    AddCounts(arguments, "sinneg", "cosneg", "xpos", "ypos", "sample_type");
    AddNumbers(arguments, "src1posX", "src1posY", "x_ratio", "y_ratio");
    if (!keepsColors) AddCounts(arguments, "dstCositing");
    if (!hasLight) return;
    if (!keepsColors) AddTwist(arguments);
    if (!isPacked) AddCounts(arguments, "valNv12_P010_src");
    AddCounts(arguments, "valNv12_P010_dst");
}

/// Declares one of the kernels.
constexpr Kernel Nv12Row(const Nv12Kernels& kernels, bool hasLight) {
    Kernel kernel{.name = hasLight ? kernels.withLight : kernels.plain, .samplers = {KernelSampler::Linear}};
    if (kernels == kPlaneToNv12)
        AddPlane(hasLight, kernel.arguments);
    else
        AddVideo(kernels, hasLight, kernel.arguments);
    return kernel;
}

}  // namespace detail

/// The kernels that draw a layer, or a colour, onto NV12 or P010.
inline constexpr Kernel kNv12Kernels[] = {
    {.name = Kernel::Name::FillPlane,
     .arguments = {Write("dst"), F32("pixel_value", 4), I32("dstposX"), I32("dstposY")}},
    detail::Nv12Row(kPlaneToNv12, false),
    detail::Nv12Row(kNv12ToNv12, false),
    detail::Nv12Row(kVideoToNv12, false),
    detail::Nv12Row(kYuy2ToNv12, false),
    detail::Nv12Row(kPlaneToNv12, true),
    detail::Nv12Row(kNv12ToNv12, true),
    detail::Nv12Row(kVideoToNv12, true),
    detail::Nv12Row(kYuy2ToNv12, true),
};

}  // namespace programs
