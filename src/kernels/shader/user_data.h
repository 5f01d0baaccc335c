#pragma once

#include <array>
#include <cstdint>

// User-data registers are filled before a GPU program starts, and tell it where to find what it reads and
// writes. The device's binding table holds what is bound at present.

namespace mmd {

class PacketWriter;

/// A GPU register and its value.
struct RegisterValue {
    uint32_t number = 0;
    uint32_t value = 0;
};

/// What a program finds in some of its user-data registers: an entry of the binding table itself or, where
/// there are many, the address of a table with all entries of that kind.
enum class UserDataKind : uint32_t {
    Resource = 0,
    Sampler = 1,
    Buffer = 2,
    VertexBuffer = 3,
    WritableResource = 4,
    FetchAddress = 16,  ///< the subroutine that loads a vertex program's inputs
    ResourceTable = 17,
    SamplerTable = 19,
    BufferTable = 20,
    VertexBufferTable = 21,
    WritableResourceTable = 23,
    ScratchTable = 24,  ///< buffers with memory for each thread; 0 for programs that draw
};

/// What goes into a range of user-data registers. Containers of kernels have the same record.
struct UserDataEntry {
    UserDataKind kind{};
    std::array<uint32_t, 2> reserved{};
    uint32_t slot = 0;           ///< of the entry in the binding table
    uint32_t firstRegister = 0;  ///< counted from the first one of the program's stage
    uint32_t registers = 0;
};
static_assert(sizeof(UserDataEntry) == 24);

/// The stages of the GPU's graphics engine that have user-data registers.
enum class ProgramStage : uint8_t { Vertex, Pixel, Compute };

/// Writes what `entry` asks for into the stage's registers. Kinds that the stage doesn't have are left out.
void WriteUserData(PacketWriter& writer, ProgramStage stage, const UserDataEntry& entry);

/// Whether the address of the open command buffer is known. Programs find their tables in it.
bool KnowsCommandBuffer(const PacketWriter& writer);

}  // namespace mmd
