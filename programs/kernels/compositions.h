#pragma once

#include "programs/kernels/kernel.h"

namespace programs {

/// One video layer on an RGB target.
constexpr Kernel ComposedVideo(uint32_t id, std::string_view name) {
    return {.id = id,
            .name = name,
            .arguments = {Read("srcY"), Read("srcUV"), Write("dst"), F32("alpha"), F32("gamma"),
                          F32("approxGamma"), F32("cscRmatrix", 4), F32("cscGmatrix", 4),
                          F32("cscBmatrix", 4), I32("dstposX"), I32("dstposY"), F32("width_offset"),
                          F32("height_offset"), F32("xScaler"), F32("yScaler"), I32("sinneg"), I32("cosneg")},
            .samplers = {KernelSampler::Linear}};
}

inline constexpr Kernel kCompositionKernels[] = {
    ComposedVideo(80, "PCOM_VideoNV12_NoGamma"),
};

}  // namespace programs
