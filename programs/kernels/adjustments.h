#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Brightness, contrast, hue and saturation of luma, of chroma and of packed pictures.
inline constexpr Kernel kAdjustmentKernels[] = {
    {.name = Kernel::Name::AdjustLuma,
     .arguments = {Read("input"), Write("output"), F32("brightness"), F32("contrast"), I32("dst_posX"),
                   I32("dst_posY"), I32("src_posX"), I32("src_posY"), I32("dst_width"), I32("dst_height"),
                   I32("src_width"), I32("src_height"), I32("src_plane_width"), I32("src_plane_height")},
     .samplers = {KernelSampler::LinearTexel}},
    {.name = Kernel::Name::AdjustChroma,
     .arguments = {Read("input"), Write("output"), F32("hue"), F32("contrast"), F32("saturation"),
                   I32("dst_posX"), I32("dst_posY"), I32("src_posX"), I32("src_posY"), I32("dst_width"),
                   I32("dst_height"), I32("src_width"), I32("src_height"), I32("src_plane_width"),
                   I32("src_plane_height")},
     .samplers = {KernelSampler::LinearTexel}},
    {.name = Kernel::Name::AdjustYuy2,
     .arguments = {Read("input"), Write("output"), F32("hue"), F32("contrast"), F32("saturation"),
                   F32("brightness"), I32("dst_posX"), I32("dst_posY"), I32("src_posX"), I32("src_posY"),
                   I32("dst_width"), I32("dst_height"), I32("src_width"), I32("src_height"), I32("isUyvy"),
                   I32("src_plane_width"), I32("src_plane_height")},
     .samplers = {KernelSampler::LinearTexel}},
};

}  // namespace programs
