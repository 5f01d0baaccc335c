#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Makes the luma table of dynamic contrast out of a histogram.
inline constexpr Kernel kContrastKernels[] = {
    {.name = Kernel::Name::MakeContrastTable,
     .arguments = {Buffer("pHistogram"), Buffer("pLUT", ValueType::Float), Buffer("pCurveShadowDC"),
                   Buffer("pDCAnalysisState"), U32("totalPixels"), U32("threshold"), U32("curveStart"),
                   U32("curveEnd"), U32("init")}},
};

}  // namespace programs
