#pragma once

#include <algorithm>
#include <array>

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
};

inline constexpr ComposingKernel kComposingKernels[] = {
    {204, 0, 73, 79},   {204, 1, 74, 80}, {205, 0, 75, 81}, {205, 1, 76, 82}, {206, 0, 77, 83},
    {206, 1, 78, 84},   {208, 0, 89, 89}, {208, 2, 90, 90}, {208, 1, 93, 93}, {208, 3, 94, 94},
    {209, 0, 91, 91},   {209, 2, 92, 92}, {209, 1, 95, 95}, {209, 3, 96, 96}, {212, 0, 101, 101},
    {212, 1, 102, 102}, {216, 0, 85, 85}, {216, 1, 86, 86}, {217, 0, 87, 87}, {217, 1, 88, 88},
    {220, 0, 69, 69},   {221, 0, 71, 71}, {222, 0, 72, 72}, {224, 0, 67, 67}, {225, 0, 68, 68},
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

/// Whether the picture is a video.
constexpr bool IsVideo(const ComposedLayers& layers, uint32_t picture) {
    return picture >= layers.planesBelow && picture < uint32_t{layers.planesBelow} + layers.videos;
}

/// These tell their steps before their place.
constexpr bool HasStepsFirst(uint32_t mode) { return mode == 221 || mode == 224; }

constexpr Kernel ComposingRow(uint32_t id, std::string_view name, uint32_t mode) {
    const ComposedLayers layers = LayersOf(mode);
    const uint32_t pictures = layers.Planes() + layers.videos;
    Kernel kernel{.id = id, .name = name};
    auto& arguments = kernel.arguments;
    for (uint32_t i = 0; i < pictures; ++i) {
        arguments.Add(Read(kLumaNames[i]));
        if (IsVideo(layers, i)) arguments.Add(Read(kChromaNames[i]));
    }
    arguments.Add(Write("dst"));
    if (layers.hasColour) arguments.Add(U8("background", 4));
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
    return kernel;
}

inline constexpr uint32_t kFirstComposition = 67, kLastComposition = 102;

/// 0 for a kernel that composes otherwise.
constexpr uint32_t ComposedModeOf(uint32_t id) {
    for (const ComposingKernel& kernel : kComposingKernels) {
        if (kernel.withCurve == id || kernel.plain == id) return kernel.mode;
    }
    return 0;
}

constexpr size_t CountComposingRows() {
    size_t count = 0;
    for (uint32_t id = kFirstComposition; id <= kLastComposition; ++id) count += ComposedModeOf(id) != 0;
    return count;
}

inline constexpr auto kCompositionKernels = [] {
    std::array<Kernel, CountComposingRows() + 1> rows{};
    size_t next = 0;
    for (uint32_t id = kFirstComposition; id <= kLastComposition; ++id) {
        const auto name = std::ranges::find(kKernelNames, id, &KernelId::id)->name;
        if (const uint32_t mode = ComposedModeOf(id)) rows[next++] = ComposingRow(id, name, mode);
    }
    rows[next] = {
        .id = 97,
        .name = "PCOM_RGB1_NV12",
        .arguments = {Read("src"), Write("dstY"), Write("dstUV_w"), Read("dstUV_r"), F32("alpha"),
                      F32("cscRmatrix", 4), F32("cscGmatrix", 4), F32("cscBmatrix", 4), I32("dstposX"),
                      I32("dstposY"), F32("width_offset"), F32("height_offset"), F32("xScaler"),
                      F32("yScaler"), I32("sinneg"), I32("cosneg"), U32("dstCositing")},
        .samplers = {KernelSampler::Linear}};
    return rows;
}();

}  // namespace programs
