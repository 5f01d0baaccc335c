#pragma once

#include <cstdint>
#include <span>

namespace mmd {
class GpuDevice;
}

namespace mmd::compute {

struct CommandRow;

/// Applications' entry: runs `command` on `block`, which also gets the answer. False for unknown commands.
bool Dispatch(const GpuDevice* device, uint32_t command, void* block);

// The commands, by what they are about.
extern const std::span<const CommandRow> kObjectRows;
extern const std::span<const CommandRow> kMemoryRows;
extern const std::span<const CommandRow> kProgramRows;
extern const std::span<const CommandRow> kEventRows;

}  // namespace mmd::compute
