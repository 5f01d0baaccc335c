#pragma once

#include <cstdint>

#include "programs/shaders/names.h"

/// What the GPU programs are, for everybody who handles them: the packer that writes them into the library
/// and the simulated GPU that runs them.
namespace programs {

/// The top byte of an instruction word. Fetch subroutines, which the library generates, never use these.
enum class Code : uint8_t {
    Nop = 0x40,
    Program = 0x41,       ///< a stage; the program's number follows in a word of its own
    CallFetch = 0x42,     ///< the vertex program's inputs come from a subroutine
    UserData = 0x43,      ///< what lies in some of the stage's user registers
    Sample = 0x44,        ///< one texel: unit << 8 | channels
    Pack = 0x45,          ///< brings a colour into the form of its export: target << 8 | format
    Export = 0x46,        ///< last << 16 | target << 8 | format; a zero word follows
    SharedMemory = 0x47,  ///< bytes that the threads of a group share
    End = 0x4F,
};

constexpr uint32_t Word(Code code, uint32_t operands = 0) { return uint32_t{uint8_t(code)} << 24 | operands; }
constexpr Code CodeOf(uint32_t word) { return Code(word >> 24); }
constexpr uint32_t OperandsOf(uint32_t word) { return word & 0xFFFFFF; }

enum class Stage : uint8_t { Vertex, Pixel, Compute };

// Numbers of programs: kernels have their id, pixel programs and compute shaders theirs from kFirstShader
// on, vertex programs 1 to 4.
constexpr uint32_t kFirstShader = 1000;
constexpr uint32_t CodeNumberOf(Shader shader) { return kFirstShader + NumberOf(shader); }

/// What a stage finds in its user registers: an entry itself, or the address of a table of them.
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
    ComputeBufferTable = 24,
};

/// One range of user registers. Only entries have a slot.
struct UserDataRange {
    UserData kind{};
    uint8_t firstRegister = 0;
    uint8_t slot = 0;

    constexpr uint32_t ToWord() const {
        return Word(Code::UserData, uint32_t{uint8_t(kind)} << 16 | uint32_t{firstRegister} << 8 | slot);
    }
    static constexpr UserDataRange FromWord(uint32_t word) {
        return {UserData(word >> 16 & 0xFF), uint8_t(word >> 8), uint8_t(word)};
    }
};

}  // namespace programs
