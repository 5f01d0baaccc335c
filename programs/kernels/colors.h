#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Changes the colours of pictures with luma and chroma in two planes.
inline constexpr Kernel kColorKernels[] = {
    {.name = Kernel::Name::Gamma,
     .arguments = {Read("inImageY"), Read("inImageUV"), Constants("pInNV12ToRGBCoeffs"),
                   Constants("pInRGBToNV12Coeffs"), F32("gamma"), Write("outImageY"), Write("outImageUV")}},
};

}  // namespace programs
