#include "kernels/shader/shader_code_heap.h"

#include <algorithm>
#include <utility>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "services/bytes.h"

namespace mmd {
namespace {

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
    SurfaceLock lock(*blocks_.back());
    if (lock.Result() != Status::Ok) return lock.Result();
    WritePieces(pieces, kAlignment, lock.Bytes().subspan(used_));
    return lock.Unlock();
}

Status ShaderCodeHeap::Copy(std::span<const std::span<const uint32_t>> pieces, uint32_t bytes) {
    constexpr uint32_t kCopyDwords = 7;
    if (!staging_) {
        if (const Status status = TakeBlock(staging_, HeapType::Cached); status != Status::Ok) return status;
    }
    PacketWriter& writer = *device_.MainWriter();
    // The lock sends all sequences that have ended, and waits for their copies. One that is open keeps its
    // code, and so do those that the host doesn't let run yet.
    const uint32_t start = writer.IsStreamOpen() ? staged_ : 0;
    if (start + bytes > kBlockBytes) return Status::Failed;
    const SequenceWatch watch(device_);
    SurfaceLock lock(*staging_);
    if (const Status status = watch.Judge(lock.Result()); status != Status::Ok) return status;
    const HwSurface &from = *staging_->MainPlane(), &to = *blocks_.back()->MainPlane();
    if (!writer.EnsureRoom(kCopyDwords)) return Status::Failed;
    WritePieces(pieces, kAlignment, lock.Bytes().subspan(start));
    writer.WriteCpDma({.destination = to.allocation,
                       .destinationAddress = to.GetGpuAddress() + used_,
                       .source = from.allocation,
                       .sourceAddress = from.GetGpuAddress() + start,
                       .bytes = bytes});
    staged_ = start + bytes;
    return lock.Unlock();
}

}  // namespace mmd
