#pragma once

#include <string_view>

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {
namespace detail {

/// Rotates and shifts a plane, with bicubic weights from a table.
constexpr Kernel Warp(Kernel::Name name) {
    return {.name = name,
            .arguments = {Read("input"), Write("output"), F32("rotation", 4), F32("translation", 2),
                          F32("globalSize", 2), Read("bicubicCoeffs"), F32("rectSize", 4), F32("clamp", 4),
                          F32("demoOffset")},
            .groupSize = {8, 8, 1}};
}

}  // namespace detail

/// Stabilisation: move a picture against the camera's motion.
inline constexpr Kernel kWarpKernels[] = {
    detail::Warp(Kernel::Name::WarpLuma),
    detail::Warp(Kernel::Name::WarpChroma),
};

}  // namespace programs
