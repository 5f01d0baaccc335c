#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "kernels/shader/user_data.h"
#include "services/status.h"

// Runs compute programs on the GPU: code that many threads run at once, in groups that can share memory.

namespace mmd {

class GpuDevice;
class PacketWriter;

/// A compute program whose code lies in GPU memory, and what the GPU has to know to run it.
struct ComputeState {
    HostHandle allocation = 0;
    uint64_t address = 0;
    std::span<const RegisterValue> registers;
    std::span<const UserDataEntry> userData;  ///< what the program finds in its user-data registers
    uint32_t localBytes = 0;                  ///< memory that each group of threads shares
    uint32_t scratchDwords = 0;               ///< memory that each thread has for itself
};

/// Writes the commands that make this the program of the next dispatch. What it uses must be bound already.
Status WriteComputeState(PacketWriter& writer, const ComputeState& state);

/// A compute program as it stands in a kernel's container.
struct ComputeProgramCode {
    std::vector<std::byte> code;
    std::array<uint32_t, 5> registers{};  ///< resources, limits and the size of a group
    std::vector<UserDataEntry> userData;
    uint32_t scratchDwords = 0;
};

/// How many threads run a program.
struct DispatchSize {
    std::array<uint32_t, 3> groups{1, 1, 1};
    std::array<uint32_t, 3> threads{1, 1, 1};  ///< of a group
    uint32_t localBytes = 0;                   ///< memory that each group shares
};

/// The most memory that a group of threads can share on the device's GPU.
uint32_t MostLocalBytes(const GpuDevice& device);

/// Dispatches the program in the open sequence of commands. `uploaded` gets the code on the first run.
Status RunComputeProgram(PacketWriter& writer, const ComputeProgramCode& program, OwnedSurface& uploaded,
                         const DispatchSize& size);

}  // namespace mmd
