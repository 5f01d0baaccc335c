#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Copies a rectangle, and can scale it. A frame type of 1 or 2 stands for the even or odd lines of an image.
inline constexpr Kernel kBlitKernels[] = {
    {.name = Kernel::Name::CopyRect,
     .arguments = {Read("input"), Write("output"), I32("dst_posX"), I32("dst_posY"), F32("xscaler"),
                   F32("yscaler"), I32("src_width"), I32("src_height"), F32("posxscaler"), F32("posyscaler"),
                   I32("src_plane_width"), I32("src_plane_height"), I32("src_frame_type"),
                   I32("dst_frame_type")},
     .samplers = {KernelSampler::LinearTexel}},
};

}  // namespace programs
