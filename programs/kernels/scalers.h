#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Scalers of whole planes: DoubleLines and DoubleColumns double a picture along its edges, the others use
/// polyphase filters, with weights from tables.
inline constexpr Kernel kScalerKernels[] = {
    {.name = Kernel::Name::DoubleLines,
     .arguments = {Read("dataSrc"), I32("rectSrc", 4), I32("rectDst", 4), F32("gsl"), F32("goff"),
                   Write("dataDst")}},
    {.name = Kernel::Name::DoubleColumns,
     .arguments = {Read("dataSrc"), Read("dataSrcUV"), Constants("pCSCMatrix"), I32("rectSrc", 4),
                   I32("rectDst", 4), F32("gamma"), F32("gsl"), F32("goff"), F32("gbilinear"), F32("doCSC"),
                   Write("dataDst"), F32("demoSideBySide")},
     .samplers = {KernelSampler::Linear}},
    {.name = Kernel::Name::ScaleLuma,
     .arguments = {Read("dataSrc"), Constants("pCoefWideH"), Constants("pCoefWideV"), I32("rectSrc", 4),
                   I32("rectDst", 4), F32("scale", 2), I32("tapCountLuma"), I32("deltaDstY"),
                   F32("deltaSrcY"), Local("pdataTemp"), Write("dataDst")}},
    {.name = Kernel::Name::ScaleChroma,
     .arguments = {Read("dataSrcUV"), Constants("pCoefUVH"), Constants("pCoefUVV"), I32("rectSrc", 4),
                   I32("rectDst", 4), F32("scale", 2), I32("tapCountUV"), I32("deltaDstY"), F32("deltaSrcY"),
                   Local("pdataTempDstUV"), Write("dataDstUV"), F32("srcCositing", 2),
                   F32("dstCositing", 2)}},
};

}  // namespace programs
