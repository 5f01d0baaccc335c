#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "programs/composition.h"
#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_ids.h"

namespace programs {

/// The kernels that compose a mode onto RGB. Videos of two planes and packed ones have kernels of their own.
struct ComposingKernel {
    uint32_t mode = 0;
    uint32_t planarVideos = 0;  ///< a bit for each video that has two planes
    uint32_t withCurve = 0;     ///< ids
    uint32_t plain = 0;
    uint32_t withLight = 0;  ///< converts between light curves and gamuts
};

inline constexpr ComposingKernel kComposingKernels[] = {
    {204, 0, 73, 79, 111}, {204, 1, 74, 80, 110}, {205, 0, 75, 81, 119},   {205, 1, 76, 82, 118},
    {206, 0, 77, 83, 121}, {206, 1, 78, 84, 120}, {208, 0, 89, 89, 129},   {208, 2, 90, 90, 128},
    {208, 1, 93, 93, 127}, {208, 3, 94, 94, 126}, {209, 0, 91, 91, 135},   {209, 2, 92, 92, 132},
    {209, 1, 95, 95, 131}, {209, 3, 96, 96, 130}, {212, 0, 101, 101, 139}, {212, 1, 102, 102, 138},
    {216, 0, 85, 85, 123}, {216, 1, 86, 86, 122}, {217, 0, 87, 87, 125},   {217, 1, 88, 88, 124},
    {220, 0, 69, 69, 114}, {221, 0, 71, 71, 116}, {222, 0, 72, 72, 117},   {224, 0, 67, 67, 112},
    {225, 0, 68, 68, 113},
};

// The arguments of all of them follow one rule. Pictures are counted from the lowest one.
inline constexpr std::string_view kLumaNames[] = {"srcY0", "srcY1", "srcY2"};  // or the plane itself
inline constexpr std::string_view kChromaNames[] = {"srcUV0", "srcUV1", "srcUV2"};
inline constexpr std::string_view kAlphaNames[] = {"alpha0", "alpha1", "alpha2"};
inline constexpr std::string_view kRowNames[][3] = {{"cscRmatrix0", "cscGmatrix0", "cscBmatrix0"},
                                                    {"cscRmatrix1", "cscGmatrix1", "cscBmatrix1"}};
inline constexpr std::string_view kStartNames[][2] = {{"width_offset0", "height_offset0"},
                                                      {"width_offset1", "height_offset1"},
                                                      {"width_offset2", "height_offset2"}};
inline constexpr std::string_view kStepNames[][2] = {
    {"xScaler0", "yScaler0"}, {"xScaler1", "yScaler1"}, {"xScaler2", "yScaler2"}};

// What kernels learn about light: of the colour below and of each picture from the lowest one on.
inline constexpr std::string_view kGamutNames[][3] = {
    {"csc1_twist_Rmatrix", "csc1_twist_Gmatrix", "csc1_twist_Bmatrix"},
    {"csc2_twist_Rmatrix", "csc2_twist_Gmatrix", "csc2_twist_Bmatrix"},
    {"csc3_twist_Rmatrix", "csc3_twist_Gmatrix", "csc3_twist_Bmatrix"}};
inline constexpr std::string_view kCurveNames[] = {"input1_nonlinear_type", "input2_nonlinear_type",
                                                   "input3_nonlinear_type"};
inline constexpr std::string_view kOutputCurveName = "output_nonlinear_type";
// The light of planes is divided by theirs, that of videos with two planes multiplied.
inline constexpr std::string_view kPlaneFactorNames[] = {"norm_factor_in0", "norm_factor_in1",
                                                         "norm_factor_in2"};
inline constexpr std::string_view kVideoFactorNames[] = {"norm_factor_out0", "norm_factor_out1"};
inline constexpr std::string_view kDepthNames[] = {"valNv12_P010_0", "valNv12_P010_1"};

/// Whether the picture is a video.
constexpr bool IsVideo(const ComposedLayers& layers, uint32_t picture) {
    return picture >= layers.planesBelow && picture < uint32_t{layers.planesBelow} + layers.videos;
}

/// These tell their steps before their place.
constexpr bool HasStepsFirst(uint32_t mode) { return mode == 221 || mode == 224; }

constexpr void AddLight(const ComposingKernel& row, List<Argument, 54>& arguments) {
    const ComposedLayers layers = LayersOf(row.mode);
    const uint32_t pictures = layers.Planes() + layers.videos, lights = pictures + layers.hasColor;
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

constexpr Kernel ComposingRow(uint32_t id, std::string_view name, const ComposingKernel& composing) {
    const uint32_t mode = composing.mode;
    const ComposedLayers layers = LayersOf(mode);
    const uint32_t pictures = layers.Planes() + layers.videos;
    Kernel kernel{.id = id, .name = name};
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
    if (id == composing.withLight) AddLight(composing, arguments);
    return kernel;
}

inline constexpr uint32_t kFirstComposition = 67, kLastComposition = 139;

/// Empty for a kernel that composes otherwise.
constexpr std::optional<ComposingKernel> FindComposition(uint32_t id) {
    for (const ComposingKernel& kernel : kComposingKernels) {
        if (kernel.withCurve == id || kernel.plain == id || kernel.withLight == id) return kernel;
    }
    return {};
}

constexpr size_t CountComposingRows() {
    size_t count = 0;
    for (uint32_t id = kFirstComposition; id <= kLastComposition; ++id)
        count += FindComposition(id).has_value();
    return count;
}

inline constexpr auto kCompositionKernels = [] {
    std::array<Kernel, CountComposingRows()> rows{};
    size_t next = 0;
    for (uint32_t id = kFirstComposition; id <= kLastComposition; ++id) {
        const auto name = std::ranges::find(kKernelNames, id, &KernelId::id)->name;
        if (const std::optional<ComposingKernel> row = FindComposition(id))
            rows[next++] = ComposingRow(id, name, *row);
    }
    return rows;
}();

}  // namespace programs
