#pragma once

#include <cstdint>

#include "programs/shaders/names.h"

/// The code of the GPU programs that the library contains: rows of 32-bit words, which name a program's stage
/// and number and say which resources it uses. tools/progpack writes it; the simulated GPU reads it, and runs
/// its own implementation of that program.
namespace programs {

/// The top byte of a word: what it says. Operands are in the lower bits. Fetch subroutines, which the library
/// generates itself, use other codes.
enum class Code : uint8_t {
    Nop = 0x40,
    Program = 0x41,       ///< the stage; the program's number is the next word
    CallFetch = 0x42,     ///< a fetch subroutine reads the inputs of a vertex program
    UserData = 0x43,      ///< a `UserDataRange`
    Sample = 0x44,        ///< reads a texel: unit << 8 | channels
    Pack = 0x45,          ///< converts a colour for its render target: target << 8 | format
    Export = 0x46,        ///< writes it: last << 16 | target << 8 | format; a word of 0 follows
    SharedMemory = 0x47,  ///< bytes that the threads of a group share
    End = 0x4F,
};

constexpr uint32_t Word(Code code, uint32_t operands = 0) { return uint32_t{uint8_t(code)} << 24 | operands; }
constexpr Code CodeOf(uint32_t word) { return Code(word >> 24); }
constexpr uint32_t OperandsOf(uint32_t word) { return word & 0xFFFFFF; }

enum class Stage : uint8_t { Vertex, Pixel, Compute };

// Numbers of programs: 1 to 4 are vertex programs. Shaders follow from `kFirstShader` on; kernels have
// numbers of their own (`kKernelPrograms`).
constexpr uint32_t kFirstShader = 1000;
constexpr uint32_t CodeNumberOf(Shader shader) { return kFirstShader + NumberOf(shader); }

/// What user registers contain. These are the registers that the library sets before a draw or dispatch: an
/// entry that describes a resource, or the address of a table of such entries.
enum class UserData : uint8_t {
    Resource = 0,
    Sampler = 1,
    Buffer = 2,
    VertexBuffer = 3,
    WritableResource = 4,
    FetchSubroutine = 16,
    ResourceTable = 17,
    SamplerTable = 19,
    BufferTable = 20,
    VertexBufferTable = 21,
    WritableResourceTable = 23,
    ScratchTable = 24,
};

/// What is in the user registers from `firstRegister` on.
struct UserDataRange {
    UserData kind{};
    uint8_t firstRegister = 0;
    uint8_t slot = 0;  ///< which resource it is; 0 for tables

    constexpr uint32_t ToWord() const {
        return Word(Code::UserData, uint32_t{uint8_t(kind)} << 16 | uint32_t{firstRegister} << 8 | slot);
    }
    static constexpr UserDataRange FromWord(uint32_t word) {
        return {UserData(word >> 16 & 0xFF), uint8_t(word >> 8), uint8_t(word)};
    }
};

}  // namespace programs
