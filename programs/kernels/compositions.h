#pragma once

#include <algorithm>
#include <array>

#include "programs/composition.h"
#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_ids.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// The kernels that draw the layers of a mode (`LayersOf`) onto RGB, for one combination of video formats.
struct ComposingKernel {
    uint32_t mode = 0;
    uint32_t planarVideos = 0;  ///< a bit for each video that is NV12, the lowest first
    Kernel::Name withCurve{};   ///< applies the display's gamma
    Kernel::Name plain{};       ///< without gamma; `withCurve` again where there is no other kernel
    Kernel::Name withLight{};   ///< converts transfer functions and gamuts

    constexpr bool Has(Kernel::Name name) const {
        return name == withCurve || name == plain || name == withLight;
    }
};

/// Columns: the fields of `ComposingKernel`.
inline constexpr auto kComposingKernels = [] {
    using enum KernelName;
    return std::to_array<ComposingKernel>({
        {204, 0, ComposeYuy2, ComposeYuy2Plain, ComposeYuy2Light},
        {204, 1, ComposeNv12, ComposeNv12Plain, ComposeNv12Light},
        {205, 0, ComposeYuy2Rgb1, ComposeYuy2Rgb1Plain, ComposeYuy2Rgb1Light},
        {205, 1, ComposeNv12Rgb1, ComposeNv12Rgb1Plain, ComposeNv12Rgb1Light},
        {206, 0, ComposeYuy2Rgb2, ComposeYuy2Rgb2Plain, ComposeYuy2Rgb2Light},
        {206, 1, ComposeNv12Rgb2, ComposeNv12Rgb2Plain, ComposeNv12Rgb2Light},
        {208, 0, ComposeYuy2Yuy2, ComposeYuy2Yuy2, ComposeYuy2Yuy2Light},
        {208, 2, ComposeYuy2Nv12, ComposeYuy2Nv12, ComposeYuy2Nv12Light},
        {208, 1, ComposeNv12Yuy2, ComposeNv12Yuy2, ComposeNv12Yuy2Light},
        {208, 3, ComposeNv12Nv12, ComposeNv12Nv12, ComposeNv12Nv12Light},
        {209, 0, ComposeYuy2Yuy2Rgb1, ComposeYuy2Yuy2Rgb1, ComposeYuy2Yuy2Rgb1Light},
        {209, 2, ComposeYuy2Nv12Rgb1, ComposeYuy2Nv12Rgb1, ComposeYuy2Nv12Rgb1Light},
        {209, 1, ComposeNv12Yuy2Rgb1, ComposeNv12Yuy2Rgb1, ComposeNv12Yuy2Rgb1Light},
        {209, 3, ComposeNv12Nv12Rgb1, ComposeNv12Nv12Rgb1, ComposeNv12Nv12Rgb1Light},
        {212, 0, ComposeRgb1Yuy2, ComposeRgb1Yuy2, ComposeRgb1Yuy2Light},
        {212, 1, ComposeRgb1Nv12, ComposeRgb1Nv12, ComposeRgb1Nv12Light},
        {216, 0, ComposeBackgroundYuy2, ComposeBackgroundYuy2, ComposeBackgroundYuy2Light},
        {216, 1, ComposeBackgroundNv12, ComposeBackgroundNv12, ComposeBackgroundNv12Light},
        {217, 0, ComposeBackgroundYuy2Rgb1, ComposeBackgroundYuy2Rgb1, ComposeBackgroundYuy2Rgb1Light},
        {217, 1, ComposeBackgroundNv12Rgb1, ComposeBackgroundNv12Rgb1, ComposeBackgroundNv12Rgb1Light},
        {220, 0, ComposeBackground, ComposeBackground, ComposeBackgroundLight},
        {221, 0, ComposeBackgroundRgb1, ComposeBackgroundRgb1, ComposeBackgroundRgb1Light},
        {222, 0, ComposeBackgroundRgb2, ComposeBackgroundRgb2, ComposeBackgroundRgb2Light},
        {224, 0, ComposeRgb1, ComposeRgb1, ComposeRgb1Light},
        {225, 0, ComposeRgb2, ComposeRgb2, ComposeRgb2Light},
    });
}();

// Names of the arguments, for each picture from the lowest on: images, alpha, conversion to RGB, and where in
// the picture the first pixel is (`Start`) and how far the next one (`Step`).
inline constexpr std::string_view kLumaNames[] = {"srcY0", "srcY1", "srcY2"};  // also of graphics
inline constexpr std::string_view kChromaNames[] = {"srcUV0", "srcUV1", "srcUV2"};
inline constexpr std::string_view kAlphaNames[] = {"alpha0", "alpha1", "alpha2"};
inline constexpr std::string_view kRowNames[][3] = {{"cscRmatrix0", "cscGmatrix0", "cscBmatrix0"},
                                                    {"cscRmatrix1", "cscGmatrix1", "cscBmatrix1"}};
inline constexpr std::string_view kStartNames[][2] = {{"width_offset0", "height_offset0"},
                                                      {"width_offset1", "height_offset1"},
                                                      {"width_offset2", "height_offset2"}};
inline constexpr std::string_view kStepNames[][2] = {
    {"xScaler0", "yScaler0"}, {"xScaler1", "yScaler1"}, {"xScaler2", "yScaler2"}};

// Names of the arguments of `withLight`, for the colour and for each picture from the lowest on: gamuts,
// transfer functions, and factors between SDR white and nits.
inline constexpr std::string_view kGamutNames[][3] = {
    {"csc1_twist_Rmatrix", "csc1_twist_Gmatrix", "csc1_twist_Bmatrix"},
    {"csc2_twist_Rmatrix", "csc2_twist_Gmatrix", "csc2_twist_Bmatrix"},
    {"csc3_twist_Rmatrix", "csc3_twist_Gmatrix", "csc3_twist_Bmatrix"}};
inline constexpr std::string_view kCurveNames[] = {"input1_nonlinear_type", "input2_nonlinear_type",
                                                   "input3_nonlinear_type"};
inline constexpr std::string_view kOutputCurveName = "output_nonlinear_type";
// Linear light of graphics is divided by their factor, that of NV12 videos multiplied.
inline constexpr std::string_view kPlaneFactorNames[] = {"norm_factor_in0", "norm_factor_in1",
                                                         "norm_factor_in2"};
inline constexpr std::string_view kVideoFactorNames[] = {"norm_factor_out0", "norm_factor_out1"};
inline constexpr std::string_view kDepthNames[] = {"valNv12_P010_0", "valNv12_P010_1"};

/// Whether a picture is a video; else it is graphics.
constexpr bool IsVideo(const ComposedLayers& layers, uint32_t picture) {
    return picture >= layers.graphicsBelow && picture < uint32_t{layers.graphicsBelow} + layers.videos;
}

/// In the kernels of these modes, steps come before starts: their code expects that.
constexpr bool HasStepsFirst(uint32_t mode) { return mode == 221 || mode == 224; }

/// Adds the arguments that only `withLight` has.
constexpr void AddLight(const ComposingKernel& row, List<Argument, 54>& arguments) {
    const ComposedLayers layers = LayersOf(row.mode);
    const uint32_t pictures = layers.CountGraphics() + layers.videos, lights = pictures + layers.hasColor;
    for (uint32_t i = 0; i < lights; ++i)
        for (const std::string_view name : kGamutNames[i]) arguments.Add(F32(name, 4));
    for (uint32_t i = 0; i < lights; ++i) arguments.Add(I32(kCurveNames[i]));
    arguments.Add(I32(kOutputCurveName));
    for (uint32_t i = 0; i < pictures; ++i)
        if (!IsVideo(layers, i)) arguments.Add(F32(kPlaneFactorNames[i]));
    for (uint32_t i = 0; i < 2; ++i)
        if ((row.planarVideos >> i & 1) != 0) arguments.Add(F32(kVideoFactorNames[i]));
    if (row.planarVideos == 0) arguments.Add(F32(kVideoFactorNames[0]));
    for (uint32_t i = 0; i < 2; ++i)
        if ((row.planarVideos >> i & 1) != 0) arguments.Add(I32(kDepthNames[i]));
}

/// Declares a kernel: the arguments follow from the layers.
constexpr Kernel ComposingRow(Kernel::Name name, const ComposingKernel& composing) {
    const uint32_t mode = composing.mode;
    const ComposedLayers layers = LayersOf(mode);
    const uint32_t pictures = layers.CountGraphics() + layers.videos;
    Kernel kernel{.name = name};
    auto& arguments = kernel.arguments;
    for (uint32_t i = 0; i < pictures; ++i) {
        arguments.Add(Read(kLumaNames[i]));
        if (IsVideo(layers, i)) arguments.Add(Read(kChromaNames[i]));
    }
    arguments.Add(Write("dst"));
    if (layers.hasColor) arguments.Add(U8("background", 4));
    for (uint32_t i = 0; i < pictures; ++i) arguments.Add(F32(kAlphaNames[i]));
    if (layers.HasKeyedVideo()) {
        arguments.Add(I32("lumaFlag"));
        arguments.Add(F32("minLumaKey"));
        arguments.Add(F32("maxLumaKey"));
    }
    if (layers.videos != 0) {
        arguments.Add(F32("gamma"));
        arguments.Add(F32("approxGamma"));
    }
    for (uint32_t i = 0; i < layers.videos; ++i)
        for (const std::string_view row : kRowNames[i]) arguments.Add(F32(row, 4));
    const auto addPairs = [&](const auto& names) {
        for (uint32_t i = 0; i < pictures; ++i)
            for (const std::string_view pair : names[i]) arguments.Add(F32(pair));
    };
    if (HasStepsFirst(mode)) addPairs(kStepNames);
    arguments.Add(I32("dstposX"));
    arguments.Add(I32("dstposY"));
    addPairs(kStartNames);
    if (!HasStepsFirst(mode)) addPairs(kStepNames);
    if (pictures != 0) {
        arguments.Add(I32("sinneg"));
        arguments.Add(I32("cosneg"));
        kernel.samplers.Add(KernelSampler::Linear);
    }
    if (name == composing.withLight) AddLight(composing, arguments);
    return kernel;
}

/// Whether the kernel is in `kComposingKernels`.
constexpr bool IsComposing(Kernel::Name name) {
    return std::ranges::any_of(kComposingKernels, [&](const ComposingKernel& row) { return row.Has(name); });
}
constexpr const ComposingKernel& FindComposition(Kernel::Name name) {
    return *std::ranges::find_if(kComposingKernels,
                                 [&](const ComposingKernel& row) { return row.Has(name); });
}

/// The declarations of all kernels that compose onto RGB, in the order of their numbers.
inline constexpr auto kCompositionKernels = [] {
    constexpr auto count = std::ranges::count_if(
        kListedKernels, [](const ListedKernel& kernel) { return IsComposing(kernel.name); });
    std::array<Kernel, count> rows{};
    size_t next = 0;
    for (const ListedKernel& kernel : kListedKernels)
        if (IsComposing(kernel.name)) rows[next++] = ComposingRow(kernel.name, FindComposition(kernel.name));
    return rows;
}();

}  // namespace programs
