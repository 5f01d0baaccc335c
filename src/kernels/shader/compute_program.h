#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "kernels/shader/user_data.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class PacketWriter;

/// A compute program that lies in GPU memory.
struct ComputeState {
    HostHandle allocation = 0;
    uint64_t address = 0;
    std::span<const RegisterValue> registers;
    std::span<const UserDataEntry> userData;
    uint32_t localBytes = 0;     ///< memory that a group of threads shares
    uint32_t scratchDwords = 0;  ///< memory of each thread
};

/// Makes it the program of the next dispatch. What it reads and writes must have been bound.
Status WriteComputeState(PacketWriter& writer, const ComputeState& state);

/// A compute program as the container of a kernel brings it.
struct ComputeProgramCode {
    std::vector<std::byte> code;
    std::array<uint32_t, 5> registers{};  ///< resources, limits and the size of a group
    std::vector<UserDataEntry> userData;
    uint32_t scratchDwords = 0;
};

struct DispatchSize {
    std::array<uint32_t, 3> groups{1, 1, 1};
    std::array<uint32_t, 3> threads{1, 1, 1};  ///< of a group
    uint32_t localBytes = 0;
};

/// The most memory that a group of threads can share.
uint32_t MostLocalBytes(const GpuDevice& device);

/// Dispatches the program inside the open sequence of commands. The first time brings the code into GPU
/// memory, which stays in `uploaded`.
Status RunComputeProgram(PacketWriter& writer, const ComputeProgramCode& program, OwnedSurface& uploaded,
                         const DispatchSize& size);

}  // namespace mmd
