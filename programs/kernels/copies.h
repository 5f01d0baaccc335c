#pragma once

#include "programs/kernels/kernel.h"

namespace programs {

/// What the compute runtime itself copies and fills with. Pairs are {x, y}; memory is counted in dwords but
/// for `fillBufferUchar`.
inline constexpr Kernel kBuiltInKernels[] = {
    {.id = 1,
     .name = "copyImage",
     .arguments = {Read("source"), Write("target"), U32("from", 2), U32("to", 2), U32("size", 2)}},
    {.id = 2,
     .name = "copyBuffer",
     .arguments = {Buffer("source"), Buffer("target"), U32("from"), U32("to"), U32("count")}},
    {.id = 3,
     .name = "copyBufferRect",
     .arguments = {Buffer("source"), Buffer("target"), U32("from", 2), U32("to", 2), U32("size", 2),
                   U32("sourcePitch"), U32("targetPitch")}},
    {.id = 4,
     .name = "copyBufferRectToBuffer",
     .arguments = {Buffer("source"), Buffer("target"), U32("offset"), U32("origin", 2), U32("pitch"),
                   U32("size", 2)}},
    {.id = 5,
     .name = "copyBufferToBufferRect",
     .arguments = {Buffer("source"), Buffer("target"), U32("offset"), U32("origin", 2), U32("pitch"),
                   U32("size", 2)}},
    {.id = 6, .name = "fillImageFloat", .arguments = {Write("target"), U32("end", 2), F32("colour", 4)}},
    {.id = 7, .name = "fillImageInt", .arguments = {Write("target"), U32("end", 2), I32("colour", 4)}},
    {.id = 8, .name = "fillImageUint", .arguments = {Write("target"), U32("end", 2), U32("colour", 4)}},
    {.id = 9,
     .name = "fillBufferUchar",
     .arguments = {Buffer("target", ValueType::Uchar), Constants("pattern", ValueType::Uchar, 16),
                   U32("offset"), U32("patternSize"), U32("count")}},
    {.id = 10,
     .name = "fillBufferUint",
     .arguments = {Buffer("target"), Constants("pattern", ValueType::Uint, 4), U32("offset"),
                   U32("patternSize"), U32("count")}},
};

}  // namespace programs
