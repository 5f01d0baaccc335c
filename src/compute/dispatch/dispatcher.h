#pragma once

#include <cstdint>
#include <span>

namespace mmd {

class MmdDeviceBase;
struct ZupCommandRow;

/// The compute runtime's one entry for applications. `block` holds the parameters of the command and gets its
/// answer. False when there is no such command.
bool ZupDispatch(const MmdDeviceBase* device, uint32_t command, void* block);

// The commands, by what they are about.
extern const std::span<const ZupCommandRow> kZupObjectCommands;
extern const std::span<const ZupCommandRow> kZupMemoryCommands;
extern const std::span<const ZupCommandRow> kZupProgramCommands;
extern const std::span<const ZupCommandRow> kZupEventCommands;

}  // namespace mmd
