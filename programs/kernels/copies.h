#pragma once

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Copies and fills of the compute runtime (src/compute). Offsets, sizes and pitches of memory count 32-bit
/// values, those of FillBufferBytes bytes. Positions and sizes of images are {x, y}.
inline constexpr Kernel kBuiltInKernels[] = {
    {.name = Kernel::Name::CopyImage,
     .arguments = {Read("source"), Write("target"), U32("from", 2), U32("to", 2), U32("size", 2)}},
    {.name = Kernel::Name::CopyBuffer,
     .arguments = {Buffer("source"), Buffer("target"), U32("from"), U32("to"), U32("count")}},
    {.name = Kernel::Name::CopyBufferRect,
     .arguments = {Buffer("source"), Buffer("target"), U32("from", 2), U32("to", 2), U32("size", 2),
                   U32("sourcePitch"), U32("targetPitch")}},
    {.name = Kernel::Name::CopyBufferRectToBuffer,
     .arguments = {Buffer("source"), Buffer("target"), U32("offset"), U32("origin", 2), U32("pitch"),
                   U32("size", 2)}},
    {.name = Kernel::Name::CopyBufferToBufferRect,
     .arguments = {Buffer("source"), Buffer("target"), U32("offset"), U32("origin", 2), U32("pitch"),
                   U32("size", 2)}},
    {.name = Kernel::Name::FillImageFloat, .arguments = {Write("target"), U32("end", 2), F32("colour", 4)}},
    {.name = Kernel::Name::FillImageInt, .arguments = {Write("target"), U32("end", 2), I32("colour", 4)}},
    {.name = Kernel::Name::FillImageUint, .arguments = {Write("target"), U32("end", 2), U32("colour", 4)}},
    {.name = Kernel::Name::FillBufferBytes,
     .arguments = {Buffer("target", ValueType::Uchar), Constants("pattern", ValueType::Uchar, 16),
                   U32("offset"), U32("patternSize"), U32("count")}},
    {.name = Kernel::Name::FillBufferWords,
     .arguments = {Buffer("target"), Constants("pattern", ValueType::Uint, 4), U32("offset"),
                   U32("patternSize"), U32("count")}},
};

}  // namespace programs
