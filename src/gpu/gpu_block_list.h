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

/// A constant of a GPU program: four values of 32 bits, and where the program expects them.
struct ConstantRegister {
    uint32_t index = 0;  ///< in units of `value`
    std::array<uint32_t, 4> value{};
};
static_assert(sizeof(ConstantRegister) == 20);
/// Has space for the constants of most programs.
using ConstantList = FixedList<ConstantRegister, 16>;

/// Returns how many registers a block needs for these constants: one more than the highest index.
size_t CountConstantRegisters(std::span<const ConstantRegister> constants);
/// Writes each constant to its register in `block`. Of several for the same register, the last one counts.
/// Registers past the end of `block` are ignored.
void WriteConstantRegisters(std::span<std::byte> block, std::span<const ConstantRegister> constants);

/// Memory blocks with the constants of draws. The current block is locked while draws fill it, one after the
/// other. When these are submitted, it goes to the end of the list, and is reused once the GPU has read it.
class GpuBlockList {
public:
    explicit GpuBlockList(CommandWriter& writer) : writer_(writer) {}

    /// Called when a sequence is announced, with its size in dwords.
    void BeginSequence(uint32_t budget);
    void EndSequence() { isActive_ = false; }
    /// Releases the current block if the draws that read it are about to be submitted.
    void BeforeSubmit();

    /// Makes sure that there is a block with some space. May submit what was committed before.
    Status Reserve();
    /// Stores both sets of constants, and binds them: `pixels` for the pixel or compute program, `corners`
    /// for the vertex program.
    Status Write(std::span<const ConstantRegister> pixels, std::span<const ConstantRegister> corners);
    /// Stores constants that are laid out already, and binds them to a slot of the compute program.
    Status Write(uint32_t slot, std::span<const std::byte> constants);

private:
    HwSurface& Plane() const { return *blocks_.back()->MainPlane(); }
    bool HasRoomFor(size_t bytes) const { return offset_ + bytes <= Plane().GetSizeBytes(); }
    Status MoveOn();
    Status TakeBlock();
    Status EnsureRoomFor(size_t bytes);
    /// Takes space in the current block, filled with zeros, as programs may read constants that weren't set.
    std::span<std::byte> Take(size_t bytes);
    /// Where a part of the current block begins, in bytes.
    uint32_t OffsetOf(std::span<const std::byte> place) const;

    CommandWriter& writer_;
    std::vector<OwnedSurface> blocks_;  ///< the current one is the last
    bool isLocked_ = false;             ///< there is a current block
    bool isActive_ = false;             ///< a sequence is announced or written
    bool isFull_ = false;               ///< the current block is done, even if a sequence is active
    uint32_t budget_ = 0;               ///< dwords of the active sequence
    uint32_t offset_ = 0;               ///< of the first free byte in the current block
};

}  // namespace mmd
