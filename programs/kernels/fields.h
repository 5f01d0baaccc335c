#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Deinterlacing. `rect`: bytes of a line, and lines of the frame. `MM`: maps of where fields differ.
inline constexpr Kernel kFieldKernels[] = {
    // Measures combing between a field and its neighbours, to find pulldown.
    {.name = Kernel::Name::CompareFields,
     .arguments = {Read("prev_"), Read("curr_"), Read("next_"), I32("width"), I32("height"),
                   U32("isOddField"), Buffer("output")}},
    // Makes the missing lines from those above and below.
    {.name = Kernel::Name::DeintBob,
     .arguments = {Read("inputYUV"), Write("outputYUV"), I32("rect", 4), U32("isOddField"),
                   U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
    // Takes missing lines from the other field, except where something moves.
    {.name = Kernel::Name::DeintMotionChroma,
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), Write("output"), I32("rect", 4),
                   U32("isOddField"), U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
    {.name = Kernel::Name::UpdateMotionMap,
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), I32("rect", 4), U32("isOddField"),
                   U32("interleavedFields"), U32("nextLine")}},
    // The same, and follows edges where something moves.
    {.name = Kernel::Name::DeintEdges,
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), Write("output"), I32("rect", 4),
                   U32("isOddField"), U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
    // Only needs the field before.
    {.name = Kernel::Name::DeintPrevious,
     .arguments = {Read("inputPrev"), Read("inputCurr"), Write("output"), I32("rect", 4), F32("dst_posX"),
                   F32("dst_posY"), U32("isOddField"), U32("interleavedFields"), U32("nextLine")}},
    {.name = Kernel::Name::DeintMotion,
     .arguments = {Read("inputPrev"), Read("inputCurr"), Read("inputNext"), Read("inputPrevMM"),
                   Read("inputCurrMM"), Write("inputCurrNewMM"), Write("output"), I32("rect", 4),
                   U32("isOddField"), U32("interleavedFields"), U32("nextLine"), F32("dstX"), F32("dstY")}},
};

}  // namespace programs
