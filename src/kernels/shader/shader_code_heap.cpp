#include "kernels/shader/shader_code_heap.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

uint32_t AlignTo(std::span<const uint32_t> code, uint32_t alignment) {
    return static_cast<uint32_t>(AlignUp(code.size_bytes(), alignment));
}

void WritePieces(std::span<const std::span<const uint32_t>> pieces, uint32_t alignment, std::byte* to) {
    for (const std::span<const uint32_t> piece : pieces) {
        if (!piece.empty()) std::memcpy(to, piece.data(), piece.size_bytes());
        to += AlignTo(piece, alignment);
    }
}

}  // namespace

Status ShaderCodeHeap::TakeBlock(OwnedSurface& block, HeapType heapType) {
    return CreateSurface(device_, block, kAlignment, kBlockRows, SurfaceFormat::X8, {.heapType = heapType});
}

Status ShaderCodeHeap::Upload(std::span<const std::span<const uint32_t>> pieces,
                              std::span<CodePlace> places) {
    uint32_t bytes = 0;
    for (const std::span<const uint32_t> piece : pieces) bytes += AlignTo(piece, kAlignment);
    if (bytes > kBlockBytes) return Status::Failed;
    if (blocks_.empty() || used_ + bytes > kBlockBytes) {
        OwnedSurface block;
        const Status status = TakeBlock(block, gpuCopies_ ? HeapType::GpuOnly : HeapType::Cached);
        if (status != Status::Ok) return status;
        blocks_.push_back(std::move(block));
        used_ = 0;
    }
    const Status status = gpuCopies_ ? Copy(pieces, bytes) : Write(pieces);
    if (status != Status::Ok) return status;

    const HwSurface& plane = *blocks_.back()->MainPlane();
    for (size_t i = 0; i < pieces.size(); ++i) {
        places[i] = {plane.allocation, plane.GetGpuAddress() + used_};
        used_ += AlignTo(pieces[i], kAlignment);
    }
    return Status::Ok;
}

Status ShaderCodeHeap::Write(std::span<const std::span<const uint32_t>> pieces) {
    VideoSurface& block = *blocks_.back();
    if (const Status status = block.Lock(0); status != Status::Ok) return status;
    WritePieces(pieces, kAlignment, block.MainPlane()->cpuAddress + used_);
    return block.Unlock();
}

Status ShaderCodeHeap::Copy(std::span<const std::span<const uint32_t>> pieces, uint32_t bytes) {
    constexpr uint32_t kCopyDwords = 7;
    if (!staging_) {
        if (const Status status = TakeBlock(staging_, HeapType::Cached); status != Status::Ok) return status;
    }
    PacketWriter& writer = *device_.MainWriter();
    // The lock sends all sequences that have ended, and waits for their copies. One that is open keeps its
    // code.
    const uint32_t start = writer.IsStreamOpen() ? staged_ : 0;
    if (start + bytes > kBlockBytes) return Status::Failed;
    if (const Status status = staging_->Lock(0); status != Status::Ok) return status;
    const HwSurface &from = *staging_->MainPlane(), &to = *blocks_.back()->MainPlane();
    const bool hasRoom = writer.EnsureRoom(kCopyDwords);
    if (hasRoom) {
        WritePieces(pieces, kAlignment, from.cpuAddress + start);
        writer.WriteCpDma({.destination = to.allocation,
                           .destinationAddress = to.GetGpuAddress() + used_,
                           .source = from.allocation,
                           .sourceAddress = from.GetGpuAddress() + start,
                           .bytes = bytes});
        staged_ = start + bytes;
    }
    const Status status = staging_->Unlock();
    return hasRoom ? status : Status::Failed;
}

}  // namespace mmd
