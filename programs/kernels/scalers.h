#pragma once

#include "programs/kernels/kernel.h"

namespace programs {

/// Scalers of whole planes: one that follows edges and doubles a picture, and one by tables of weights.
inline constexpr Kernel kScalerKernels[] = {
    {.id = 50,
     .name = "dir_vert_scale",
     .arguments = {Read("dataSrc"), I32("rectSrc", 4), I32("rectDst", 4), F32("gsl"), F32("goff"),
                   Write("dataDst")}},
    {.id = 51,
     .name = "dir_horz_scale_csc",
     .arguments = {Read("dataSrc"), Read("dataSrcUV"), Constants("pCSCMatrix"), I32("rectSrc", 4),
                   I32("rectDst", 4), F32("gamma"), F32("gsl"), F32("goff"), F32("gbilinear"), F32("doCSC"),
                   Write("dataDst"), F32("demoSideBySide")},
     .samplers = {KernelSampler::Linear}},
    {.id = 164,
     .name = "PolyphaseFilterY",
     .arguments = {Read("dataSrc"), Constants("pCoefWideH"), Constants("pCoefWideV"), I32("rectSrc", 4),
                   I32("rectDst", 4), F32("scale", 2), I32("tapCountLuma"), I32("deltaDstY"),
                   F32("deltaSrcY"), Local("pdataTemp"), Write("dataDst")}},
    {.id = 165,
     .name = "PolyphaseFilterUV",
     .arguments = {Read("dataSrcUV"), Constants("pCoefUVH"), Constants("pCoefUVV"), I32("rectSrc", 4),
                   I32("rectDst", 4), F32("scale", 2), I32("tapCountUV"), I32("deltaDstY"), F32("deltaSrcY"),
                   Local("pdataTempDstUV"), Write("dataDstUV"), F32("srcCositing", 2),
                   F32("dstCositing", 2)}},
};

}  // namespace programs
