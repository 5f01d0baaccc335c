#pragma once

#include <cstdint>

// The container in which `ComputeCreateProgram` (compute_records.h) takes kernels. Compilers write it; for
// the simulated GPU `sim::Compile` does (simulator/host/outside_kernel.h).
//
// It is made of chunks: four letters, a size in bytes of 32 bits, and contents, behind which zeros fill whole
// groups of four bytes. The size doesn't count those. Contents are other chunks, a number of 32 bits, or a
// text with the zero that ends it. Chunks of other letters are passed over, and those that an argument
// doesn't need may be missing.
//
//   FILE              all
//     PROG            a program
//       KERN          a kernel; all of one name are one
//         KNAM        its name, first
//         CSDA        its code
//           SCRA      dwords of its own memory for each thread
//           REGS      five numbers: the two resource registers of compute programs, and the size of a group
//           UECO      how many entries UETA has
//           UETA      what its user registers hold: kind, 0, slot, 0, first register and their number each.
//                     Addresses of tables take two registers and have slot 0: kind 17 is that of images to
//                     read, 19 of samplers, 20 of constants, 23 of written images and memory
//           ISAB      machine code
//         LDSS        bytes of memory that the threads of a group share
//         WGRO        three numbers: the size of a group, if it must have one
//         KARG        an argument, in their order
//           ANAM      its name
//           ATYP      a `ComputeArgumentType`
//           AACC      2 for an image that the kernel reads, 3 for one that it writes
//           ASIZ      how many values a vector has, 1 for others
//           ASID      the slot of an image, among those that are read or written
//           CBOF      where it lies in the block of arguments: each begins with a multiple of 16
//           MEMT      a `ComputeArgumentMemory`
//           BUFN      the slot of memory: from 12 on, and of constants from 2 on
//           DALG      bytes of an element of that memory
//           POIN      1 for memory
//         SAAI        a sampler
//           SANA      its name
//           SAID      its slot
//           SALO      0: it is the argument of that name; 1: it always has the value
//           SAVA      which is 20 or 36 to count elements, from the nearest or between them, and 37 for parts
//         DSUA        the slot of the program's data
//       DSIN          data that all its kernels read
//         DSLO        1: as constants, 2: as memory
//         DSCB        the slot of constants
//         DASE        the data

namespace mmd {

enum class ComputeArgumentMemory : uint32_t {
    Value = 0,  ///< none: the argument itself
    Global = 4,
    TypedConstants = 5,
    Local = 7,  ///< that the threads of a group share
    Constants = 9,
};

/// Of a value, or of what lies in memory.
enum class ComputeArgumentType : uint32_t {
    Bool = 1,
    Char = 2,
    Short = 3,
    Int = 4,
    Long = 5,
    Uchar = 6,
    Ushort = 7,
    Uint = 8,
    Ulong = 9,
    Float = 10,
    Double = 11,
    Struct = 12,
    Union = 13,
    Image1dBuffer = 18,
    Image2d = 19,
    Sampler = 22,
};

}  // namespace mmd
