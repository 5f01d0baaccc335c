#pragma once

#include <array>
#include <cstdint>

namespace mmd {

class GpuDevice;
class PacketWriter;

struct RegisterValue {
    uint32_t number = 0;
    uint32_t value = 0;
};

/// What a GPU program finds in its user-data registers. Entries of the binding table stand there themselves
/// or, where there are many, the address of the table that holds them.
enum class UserDataKind : uint32_t {
    Resource = 0,
    Sampler = 1,
    Buffer = 2,
    VertexBuffer = 3,
    WritableResource = 4,
    FetchAddress = 16,  ///< of the subroutine that loads a vertex program's inputs
    ResourceTable = 17,
    SamplerTable = 19,
    BufferTable = 20,
    VertexBufferTable = 21,
    WritableResourceTable = 23,
    ComputeBufferTable = 24,  ///< zeros for programs that draw
};

/// A range of user-data registers, counted from the first one of the program's stage. Containers of kernels
/// hold such entries as they are.
struct UserDataEntry {
    UserDataKind kind{};
    std::array<uint32_t, 2> reserved{};
    uint32_t slot = 0;  ///< of the entry in its table
    uint32_t firstRegister = 0;
    uint32_t registers = 0;
};
static_assert(sizeof(UserDataEntry) == 24);

/// The stages of the graphics engine that have user-data registers.
enum class ProgramStage : uint8_t { Vertex, Pixel, Compute };

/// Brings what an entry names from the device's binding table into the stage's registers. An entry that the
/// stage doesn't know is traced and left out.
void WriteUserData(PacketWriter& writer, ProgramStage stage, const UserDataEntry& entry);

/// Programs find their tables in the open command stream. False when the host didn't tell where that lies.
bool KnowsStream(const PacketWriter& writer);

}  // namespace mmd
