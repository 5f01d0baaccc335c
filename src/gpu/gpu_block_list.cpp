#include "gpu/gpu_block_list.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "gpu/command_writer.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr size_t kPlaceBytes = sizeof(ConstantRegister::value);  // bytes of a constant
constexpr size_t kAlignment = 256;  // of the blocks that programs can bind, in bytes
constexpr size_t kLeastRoom = 512;  // bytes; a block with less is left before a draw
constexpr uint32_t kBlockWidth = 256;
constexpr uint32_t kBlockHeight = 72;  // 18 KiB

uint32_t SizeOf(std::span<const ConstantRegister> constants) {
    return static_cast<uint32_t>(CountConstantRegisters(constants) * kPlaceBytes);
}

size_t AlignedBytes(std::span<const ConstantRegister> constants) {
    return AlignUp(size_t{SizeOf(constants)}, kAlignment);
}

}  // namespace

size_t CountConstantRegisters(std::span<const ConstantRegister> constants) {
    size_t count = 0;
    for (const ConstantRegister& constant : constants) count = std::max(count, size_t{constant.index} + 1);
    return count;
}

/// Puts each constant where the program expects it; those past the end of `block` are ignored.
void WriteConstantRegisters(std::span<std::byte> block, std::span<const ConstantRegister> constants) {
    for (const auto& [index, value] : constants) {
        const size_t offset = index * kPlaceBytes;
        if (offset + kPlaceBytes <= block.size()) std::memcpy(&block[offset], value.data(), kPlaceBytes);
    }
}

void GpuBlockList::BeginSequence(uint32_t budget) {
    isActive_ = true;
    budget_ = budget;
}

/// Unlocks the current block, unless a sequence may still put constants into it.
void GpuBlockList::BeforeSubmit() {
    if (!isLocked_ || (isActive_ && !isFull_)) return;
    blocks_.back()->Unlock();
    isLocked_ = isFull_ = false;
    offset_ = 0;
}

/// Makes sure of a block with space. If the command buffer lacks room for the sequence, submits it first.
Status GpuBlockList::Reserve() {
    if (!isLocked_) return TakeBlock();
    if (!HasRoomFor(kLeastRoom)) return MoveOn();
    const uint32_t room = writer_.Context().Room();
    if (room == 0 || room >= budget_) return Status::Ok;  // 0: the host doesn't say
    isFull_ = true;
    writer_.SubmitCommitted();  // `BeforeSubmit` also releases the block, as it's marked as full
    return isLocked_ ? Status::Ok : TakeBlock();
}

/// Submits the draws that read the current block, unless their stream is still open, and goes to another one.
/// `BeforeSubmit` only releases the block in the middle of a sequence if it's marked as full.
Status GpuBlockList::MoveOn() {
    isFull_ = true;
    writer_.SubmitCommitted();
    return TakeBlock();
}

/// Makes the oldest block the current one or, if the GPU still reads it, a new one.
Status GpuBlockList::TakeBlock() {
    // While a block is locked, its stream is still open. That stream's draws may read earlier blocks, too, so
    // none can be reused.
    if (!isLocked_ && !blocks_.empty() && blocks_.front()->Lock(VideoSurface::kDoNotWait) == Status::Ok) {
        std::ranges::rotate(blocks_, blocks_.begin() + 1);
    } else {
        blocks_.reserve(blocks_.size() + 1);  // so that adding the block can't fail
        OwnedSurface block;
        Status status = CreateSurface(writer_.Device(), block, kBlockWidth, kBlockHeight, SurfaceFormat::X8,
                                      {.heapType = HeapType::Upload, .cpuUse = CpuUse::Writes});
        if (status == Status::Ok) status = block->Lock(0);
        if (status != Status::Ok) {
            TraceFailure(TraceCategory::ConstantBlocks);
            if (!isLocked_) blocks_.clear();  // gives memory back
            return status;
        }
        if (isLocked_) blocks_.back()->Unlock();
        blocks_.push_back(std::move(block));
    }
    isLocked_ = true;
    isFull_ = false;
    offset_ = 0;
    return Status::Ok;
}

/// Goes to another block if the current one has too little space.
Status GpuBlockList::EnsureRoomFor(size_t bytes) {
    if (!isLocked_) return Status::Failed;
    if (HasRoomFor(bytes)) return Status::Ok;
    if (const Status status = MoveOn(); status != Status::Ok) return status;
    return HasRoomFor(bytes) ? Status::Ok : Status::Failed;
}

Status GpuBlockList::Write(std::span<const ConstantRegister> pixels,
                           std::span<const ConstantRegister> corners) {
    const Status status = EnsureRoomFor(AlignedBytes(pixels) + AlignedBytes(corners));
    if (status != Status::Ok) return status;
    const auto store = [this](std::span<const ConstantRegister> constants) {
        const std::span<std::byte> place = Take(SizeOf(constants));
        WriteConstantRegisters(place, constants);
        return OffsetOf(place);
    };
    if (!pixels.empty()) Plane().BindConstants(writer_.Bindings(), SizeOf(pixels), store(pixels), /*slot=*/0);
    if (!corners.empty()) Plane().BindVertexConstants(writer_.Bindings(), SizeOf(corners), store(corners));
    return Status::Ok;
}

/// Stores constants for a compute program, and binds them to `slot`.
Status GpuBlockList::Write(uint32_t slot, std::span<const std::byte> constants) {
    const Status status = EnsureRoomFor(AlignUp(constants.size(), kAlignment));
    if (status != Status::Ok) return status;
    const std::span<std::byte> place = Take(constants.size());
    std::ranges::copy(constants, place.begin());
    Plane().BindConstants(writer_.Bindings(), static_cast<uint32_t>(constants.size()), OffsetOf(place), slot);
    return Status::Ok;
}

/// Constants begin at multiples of `kAlignment`.
std::span<std::byte> GpuBlockList::Take(size_t bytes) {
    const std::span<std::byte> place{Plane().cpuAddress + offset_, AlignUp(bytes, kAlignment)};
    std::ranges::fill(place, std::byte{});
    offset_ += static_cast<uint32_t>(place.size());
    return place;
}

uint32_t GpuBlockList::OffsetOf(std::span<const std::byte> place) const {
    return static_cast<uint32_t>(place.data() - Plane().cpuAddress);
}

}  // namespace mmd
