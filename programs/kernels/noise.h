#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Denoising with the picture before. `rect` counts bytes; each thread does four of them. `c0` to `c2`: how
/// fast a pixel follows changes.
inline constexpr Kernel kNoiseKernels[] = {
    {.name = Kernel::Name::DenoiseField,
     .arguments = {Read("inputPrev"), Read("inputCurr"), Write("dstref"), I32("rect", 4), F32("c0"),
                   F32("c1"), F32("c2"), I32("isOddField"), I32("nextLine")}},
    {.name = Kernel::Name::DenoiseFrame,
     .arguments = {Read("inputPrev"), Read("inputCurr"), Write("dstRef"), Write("dstOut"), I32("rect", 4),
                   F32("c0"), F32("c1"), F32("c2")}},
};

}  // namespace programs
