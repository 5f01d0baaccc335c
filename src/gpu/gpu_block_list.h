#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <span>

#include "services/status.h"

namespace mmd {

class CommandWriter;
class HwSurface;
class VideoSurface;

/// Four words for the place `index` among a program's constants.
struct ConstantRegister {
    uint32_t index = 0;
    std::array<uint32_t, 4> value{};
};
static_assert(sizeof(ConstantRegister) == 20);

/// How many places a block needs for these constants.
size_t CountConstantRegisters(std::span<const ConstantRegister> constants);
/// Puts each constant at its place; the last one of a place stays. Places behind the block don't exist.
void WriteConstantRegisters(std::span<std::byte> block, std::span<const ConstantRegister> constants);

/// Blocks of GPU memory for the constants of draws, taken in turn. A block is written while it is locked, and
/// comes round again once the GPU has read it.
class GpuBlockList {
public:
    explicit GpuBlockList(CommandWriter& writer) : writer_(writer) {}

    void BeginSequence(uint32_t budget) { active_ = true, budget_ = budget; }
    void EndSequence() { active_ = false; }

private:
    CommandWriter& writer_;
    std::deque<VideoSurface*> blocks_;  ///< the one that was used last comes last
    bool active_ = false;
    uint32_t budget_ = 0;
};

}  // namespace mmd
