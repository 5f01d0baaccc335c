#pragma once

#include <algorithm>

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_ids.h"

namespace programs {

/// The kernels that draw one picture, or a colour, onto two planes.
struct Nv12Kernels {
    uint32_t plain = 0;
    uint32_t withLight = 0;  ///< converts between light curves and gamuts, or at least between depths

    constexpr bool Has(uint32_t id) const { return id == plain || id == withLight; }
};

inline constexpr uint32_t kFillPlane = 70;
inline constexpr Nv12Kernels kPlaneToNv12{97, 133};
inline constexpr Nv12Kernels kNv12ToNv12{98, 134};  ///< keeps colours as they are
inline constexpr Nv12Kernels kVideoToNv12{99, 136};
inline constexpr Nv12Kernels kYuy2ToNv12{100, 137};

/// What they learn about light.
inline constexpr std::string_view kTwistNames[] = {"csc_twist_Rmatrix", "csc_twist_Gmatrix",
                                                   "csc_twist_Bmatrix"};
inline constexpr std::string_view kOutputRowNames[] = {"outcscRmatrix", "outcscGmatrix", "outcscBmatrix"};

namespace detail {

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

constexpr void AddPlane(uint32_t id, List<Argument, 54>& arguments) {
    for (const Argument& image : {Read("src"), Write("dstY"), Write("dstUV_w"), Read("dstUV_r")})
        arguments.Add(image);
    AddNumbers(arguments, "alpha");
    AddRows(arguments, kOutputRowNames);
    AddCounts(arguments, "dstposX", "dstposY");
    AddNumbers(arguments, "width_offset", "height_offset", "xScaler", "yScaler");
    AddCounts(arguments, "sinneg", "cosneg", "dstCositing");
    if (id == kPlaneToNv12.plain) return;
    AddTwist(arguments);
    AddNumbers(arguments, "norm_factor_in");
    AddCounts(arguments, "valNv12_P010");
}

constexpr void AddVideo(uint32_t id, List<Argument, 54>& arguments) {
    constexpr std::string_view kRows[] = {"cscRmatrix", "cscGmatrix", "cscBmatrix"};
    const bool keepsColors = kNv12ToNv12.Has(id), isPacked = kYuy2ToNv12.Has(id);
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
    if (!isPacked) AddNumbers(arguments, "posXScalarUV", "posYScalarUV");
    AddNumbers(arguments, "xScaler", "yScaler");
    AddCounts(arguments, "sinneg", "cosneg", "xpos", "ypos", "sample_type");
    AddNumbers(arguments, "src1posX", "src1posY", "x_ratio", "y_ratio");
    if (!keepsColors) AddCounts(arguments, "dstCositing");
    if (id < kPlaneToNv12.withLight) return;
    if (!keepsColors) AddTwist(arguments);
    if (!isPacked) AddCounts(arguments, "valNv12_P010_src");
    AddCounts(arguments, "valNv12_P010_dst");
}

constexpr Kernel Nv12Row(uint32_t id) {
    Kernel kernel{.id = id, .name = std::ranges::find(kKernelNames, id, &KernelId::id)->name};
    if (id == kFillPlane) {
        kernel.arguments = {Write("dst"), F32("pixel_value", 4), I32("dstposX"), I32("dstposY")};
        return kernel;
    }
    if (kPlaneToNv12.Has(id))
        AddPlane(id, kernel.arguments);
    else
        AddVideo(id, kernel.arguments);
    kernel.samplers.Add(KernelSampler::Linear);
    return kernel;
}

}  // namespace detail

inline constexpr Kernel kNv12Kernels[] = {
    detail::Nv12Row(kFillPlane),
    detail::Nv12Row(kPlaneToNv12.plain),
    detail::Nv12Row(kNv12ToNv12.plain),
    detail::Nv12Row(kVideoToNv12.plain),
    detail::Nv12Row(kYuy2ToNv12.plain),
    detail::Nv12Row(kPlaneToNv12.withLight),
    detail::Nv12Row(kNv12ToNv12.withLight),
    detail::Nv12Row(kVideoToNv12.withLight),
    detail::Nv12Row(kYuy2ToNv12.withLight),
};

}  // namespace programs
