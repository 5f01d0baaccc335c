#pragma once

#include "programs/kernels/kernel.h"

namespace programs {

/// Frames from fields. Rectangles count bytes of a line and lines of a frame.
inline constexpr Kernel kFieldKernels[] = {
    {.id = 28,
     .name = "CalcDiffAndWave",
     .arguments = {Read("prev_"), Read("curr_"), Read("next_"), I32("width"), I32("height"),
                   U32("isOddField"), Buffer("output")}},
    {.id = 52,
     .name = "BobDeintOCL",
     .arguments = {Read("inputYUV"), Write("outputYUV"), I32("rect", 4), U32("isOddField"),
                   U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
    {.id = 53,
     .name = "MA2UVDeintOCL",
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), Write("output"), I32("rect", 4),
                   U32("isOddField"), U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
    {.id = 54,
     .name = "UpdateMotionMapOCL",
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), I32("rect", 4), U32("isOddField"),
                   U32("interleavedFields"), U32("nextLine")}},
    {.id = 55,
     .name = "CAF7YDeintOCL",
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), Write("output"), I32("rect", 4),
                   U32("isOddField"), U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
    {.id = 142,
     .name = "MA1DeintOCL",
     .arguments = {Read("inputPrev"), Read("inputCurr"), Write("output"), I32("rect", 4), F32("dst_posX"),
                   F32("dst_posY"), U32("isOddField"), U32("interleavedFields"), U32("nextLine")}},
    {.id = 143,
     .name = "MA2DeintOCL",
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), Write("output"), I32("rect", 4),
                   U32("isOddField"), U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
};

}  // namespace programs
