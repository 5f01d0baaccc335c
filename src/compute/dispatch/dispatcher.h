#pragma once

#include <cstdint>
#include <span>

namespace mmd {
class GpuDevice;
}

namespace mmd::compute {

struct CommandRow;

/// The one entry of the compute runtime for applications: runs `command` with the parameters in `block`,
/// which gets the answer. Returns false if there is no such command.
bool Dispatch(const GpuDevice* device, uint32_t command, void* block);

// The commands, by what they are about.
extern const std::span<const CommandRow> kObjectRows;
extern const std::span<const CommandRow> kMemoryRows;
extern const std::span<const CommandRow> kProgramRows;
extern const std::span<const CommandRow> kEventRows;

}  // namespace mmd::compute
