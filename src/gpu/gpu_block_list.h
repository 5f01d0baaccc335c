#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "services/fixed_list.h"
#include "services/status.h"

namespace mmd {

class CommandWriter;

/// Four words for the place `index` among a program's constants.
struct ConstantRegister {
    uint32_t index = 0;
    std::array<uint32_t, 4> value{};
};
static_assert(sizeof(ConstantRegister) == 20);
/// As many as most programs take.
using ConstantList = FixedList<ConstantRegister, 16>;

/// How many places a block needs for these constants.
size_t CountConstantRegisters(std::span<const ConstantRegister> constants);
/// Puts each constant at its place; the last one of a place stays. Places behind the block don't exist.
void WriteConstantRegisters(std::span<std::byte> block, std::span<const ConstantRegister> constants);

/// Blocks of GPU memory for the constants of draws. The present block stays locked while draws fill it. Once
/// they are submitted it queues up behind the others, and is taken again when the GPU has read it.
class GpuBlockList {
public:
    explicit GpuBlockList(CommandWriter& writer) : writer_(writer) {}

    void BeginSequence(uint32_t budget);
    void EndSequence() { isActive_ = false; }
    /// The draws that read the present block are about to go to the GPU.
    void BeforeSubmit();

    /// Makes sure that there is a block with room. May submit what was committed.
    Status Reserve();
    /// Stores both sets and binds them, the first for pixel programs and the second for vertex programs.
    Status Write(std::span<const ConstantRegister> first, std::span<const ConstantRegister> second);
    /// Stores whole places and binds them for the compute program at this slot.
    Status Write(uint32_t slot, std::span<const std::byte> constants);

private:
    HwSurface& Plane() const { return *blocks_.back()->MainPlane(); }
    bool HasRoomFor(size_t bytes) const { return offset_ + bytes <= Plane().GetSizeBytes(); }
    /// Leaves the present block, and submits the draws that read it unless their stream is still open.
    Status MoveOn();
    Status TakeBlock();
    Status EnsureRoomFor(size_t bytes);
    /// Takes room for so many bytes in the present block. It holds zeros, as programs may read places that
    /// nobody sets.
    std::span<std::byte> Take(size_t bytes);
    uint32_t OffsetOf(std::span<const std::byte> place) const;

    CommandWriter& writer_;
    std::vector<OwnedSurface> blocks_;  ///< the present one is the last
    bool isLocked_ = false;             ///< there is a present block
    bool isActive_ = false;
    bool isFull_ = false;
    uint32_t budget_ = 0;
    uint32_t offset_ = 0;  ///< of the first free byte
};

}  // namespace mmd
