#pragma once

#include <cstdint>

// The container of kernels that `ComputeCreateProgram` (compute_records.h) takes. Compilers write it; for the
// simulated GPU `sim::Compile` does (simulator/host/outside_kernel.h).
//
// It consists of chunks: a name of four letters, the size of the contents in bytes (32 bits), and the
// contents, filled up with zeros to a multiple of four bytes. The size doesn't include these zeros. Contents
// are other chunks, a 32-bit number, or a string with its terminator. Chunks with unknown names are skipped.
// Chunks that an argument doesn't need may be missing.
//
//   FILE              the container
//     PROG            a program
//       KERN          a kernel; kernels with the same name are one
//         KNAM        its name; the first chunk of KERN
//         CSDA        its code
//           SCRA      dwords of private memory of each thread
//           REGS      five numbers: both resource registers of compute programs, and the size of a group
//           UECO      number of entries of UETA
//           UETA      what the user registers hold. Each entry has six numbers: kind, 0, slot, 0, first
//                     register, number of registers. Addresses of descriptor tables take two registers and
//                     have slot 0: kind 17 of images that are read, 19 of samplers, 20 of constants, 23 of
//                     written images and buffers
//           ISAB      machine code
//         LDSS        bytes of memory that the threads of a group share
//         WGRO        three numbers: the required size of a group
//         KARG        an argument, in the order of the arguments
//           ANAM      its name
//           ATYP      its type: `ComputeArgumentType`
//           AACC      of an image: 2: the kernel reads it, 3: it writes it
//           ASIZ      components of a vector, or bytes of a structure; else 1
//           ASID      of an image: its slot among those that are read, or among those that are written
//           CBOF      offset in the block of arguments, a multiple of 16 bytes
//           MEMT      where the value lies: `ComputeArgumentMemory`
//           BUFN      slot of its buffer: from 12 on, of constants from 2 on
//           DALG      bytes of an element of the buffer
//           POIN      1 for buffers
//         SAAI        a sampler
//           SANA      its name
//           SAID      its slot
//           SALO      0: the argument with that name sets it; 1: it always has the value SAVA
//           SAVA      coordinates in elements: 20 nearest, 36 linear filter; 37 normalised coordinates,
//           linear
//         DSUA        slot of the program's data
//       DSIN          data that all kernels of the program read
//         DSLO        1: as constants, 2: as a buffer
//         DSCB        slot of the constants
//         DASE        the data

namespace mmd {

/// Where an argument's value lies (MEMT).
enum class ComputeArgumentMemory : uint32_t {
    Value = 0,           ///< nowhere else: the argument is the value itself
    Global = 4,          ///< in a buffer
    TypedConstants = 5,  ///< a kind of constants that compilers distinguish
    Local = 7,           ///< in memory that the threads of a group share
    Constants = 9,       ///< in a buffer that the kernel reads as constants
};

/// Type of an argument, or of the values in its memory (ATYP).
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
