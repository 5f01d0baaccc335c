#include "kernels/shader/shader_code_heap.h"

#include <algorithm>
#include <utility>

#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr size_t kMostCopyDwords = 32;  // of all commands that copy a block

/// Memory that the CPU writes, and where it can read the GPU's confirmation.
constexpr SurfaceRequest kCode{.heapType = HeapType::Cached, .cpuUse = CpuUse::Reads};

uint32_t AlignTo(std::span<const uint32_t> code, uint32_t alignment) {
    return static_cast<uint32_t>(AlignUp(code.size_bytes(), alignment));
}

void WritePieces(std::span<const std::span<const uint32_t>> pieces, uint32_t alignment,
                 std::span<std::byte> to) {
    for (const std::span<const uint32_t> piece : pieces) {
        std::ranges::copy(std::as_bytes(piece), to.first(piece.size_bytes()).begin());
        to = to.subspan(AlignTo(piece, alignment));
    }
}

}  // namespace

std::atomic_ref<uint32_t> ShaderCodeHeap::Block::ArrivedWord() const {
    return std::atomic_ref(*reinterpret_cast<uint32_t*>(source->MainPlane()->cpuAddress + kBlockBytes));
}

/// Makes a block, and locks what the CPU writes. If the GPU copies the code, the block gets a source, which
/// has a further row for `ArrivedWord`.
Status ShaderCodeHeap::AddBlock() {
    blocks_.reserve(blocks_.size() + 1);  // so that adding the block can't fail
    Block block;
    Status status = CreateSurface(device_, block.code, kAlignment, kBlockRows, SurfaceFormat::X8,
                                  gpuCopies_ ? PictureRequest(/*isProtected=*/false) : kCode);
    if (status == Status::Ok && gpuCopies_)
        status = CreateSurface(device_, block.source, kAlignment, kBlockRows + 1, SurfaceFormat::X8, kCode);
    if (status == Status::Ok) status = WrittenOf(block).Lock(VideoSurface::kDoNotFlush);
    if (status != Status::Ok) return status;
    if (gpuCopies_) block.ArrivedWord().store(0, std::memory_order_release);
    blocks_.push_back(std::move(block));
    return Status::Ok;
}

/// Writes a program's code to the last block, or to a new one if it has no room.
Status ShaderCodeHeap::Upload(std::span<const std::span<const uint32_t>> pieces,
                              std::span<CodePlace> places) {
    uint32_t bytes = 0;
    for (const std::span<const uint32_t> piece : pieces) bytes += AlignTo(piece, kAlignment);
    if (bytes > kBlockBytes) return Status::Failed;
    if (blocks_.empty() || blocks_.back().used + bytes > kBlockBytes)
        if (const Status status = AddBlock(); status != Status::Ok) return status;

    Block& block = blocks_.back();
    std::byte* const memory = WrittenOf(block).MainPlane()->cpuAddress;
    WritePieces(pieces, kAlignment, std::span(memory, kBlockBytes).subspan(block.used));
    const HwSurface& plane = *block.code->MainPlane();
    for (size_t i = 0; i < pieces.size(); ++i) {
        places[i] = {plane.allocation, plane.GetGpuAddress() + block.used};
        block.used += AlignTo(pieces[i], kAlignment);
    }
    return Status::Ok;
}

/// Has the next copy repeat what an earlier sequence copied but the GPU hasn't confirmed, as the host may
/// have dropped that sequence. If not, its draws may still run the code: lets them finish first.
void ShaderCodeHeap::RepeatLostCopies(PacketWriter& writer, Block& block) {
    const bool copiesAgain = block.copied > block.arrived;
    block.copied = block.arrived;
    if (copiesAgain && writer.EnsureRoom(kMostCopyDwords)) writer.WriteIdleSync();
}

/// Has the GPU copy a block's code from byte `copied` to byte `used`, and then write the number `used` after
/// the block's source, where the CPU reads it (`ArrivedWord`). A sequence is what one `CommandScope` writes.
Status ShaderCodeHeap::Copy(Block& block) {
    const auto writer = device_.MainWriter();
    block.arrived = block.ArrivedWord().load(std::memory_order_acquire);
    const bool isFirstOfSequence =
        std::exchange(block.sequence, writer->SequenceNumber()) != writer->SequenceNumber();
    if (isFirstOfSequence) RepeatLostCopies(*writer, block);
    if (block.copied == block.used) return Status::Ok;
    if (!writer->EnsureRoom(kMostCopyDwords)) return Status::Failed;
    const HwSurface &from = *block.source->MainPlane(), &to = *block.code->MainPlane();
    writer->WriteCpDma({.destination = to.allocation,
                        .destinationAddress = to.GetGpuAddress() + block.copied,
                        .source = from.allocation,
                        .sourceAddress = from.GetGpuAddress() + block.copied,
                        .bytes = block.used - block.copied});
    writer->WriteEventWriteEop({.event = kTimestampEvent,
                                .select = EndOfPipeData::Word,
                                .data = block.used,
                                .allocation = from.allocation,
                                .address = from.GetGpuAddress() + kBlockBytes});
    block.copied = block.used;
    return writer->EnsureStreamOpen() ? Status::Ok : Status::Failed;
}

}  // namespace mmd
