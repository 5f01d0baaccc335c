#include "decode/decode_buffer_ring.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "gpu/gpu_hang_watch.h"
#include "module/device_base.h"

namespace mmd {
namespace {

constexpr uint32_t kMiB = 0x100000;

/// Copies data to memory that takes no writes wider than aligned 32-bit words: single bytes up to the first
/// aligned address, then words, then the bytes that are left.
void CopyWords(std::byte* destination, std::span<const std::byte> data) {
    constexpr size_t kWord = sizeof(uint32_t);
    const size_t untilAligned = -reinterpret_cast<uintptr_t>(destination) % kWord;
    const auto copyBytes = [](std::byte* to, std::span<const std::byte> bytes) {
        for (const std::byte byte : bytes) const_cast<volatile std::byte&>(*to++) = byte;
    };
    const std::span head = data.first(std::min(data.size(), untilAligned));
    copyBytes(destination, head);

    // Use the processor's instruction that copies words. Compilers may merge the writes of a loop into wider
    // ones; a loop where they must not takes many times as long.
    std::byte* to = destination + head.size();
    const std::byte* from = data.data() + head.size();
    size_t words = (data.size() - head.size()) / kWord;
    asm volatile("rep movsl" : "+D"(to), "+S"(from), "+c"(words) : : "memory");
    copyBytes(to, {from, data.data() + data.size()});
}

}  // namespace

Status AllocateDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                            OwnedSurface& buffer) {
    // Buffers are surfaces of one-byte elements. Make the surface nearly square, since each side has a limit:
    // the width is the next multiple of 1024 above the square root, so that it is never 0.
    constexpr uint32_t kWidthStep = 1024;
    const auto root = static_cast<uint32_t>(std::sqrt(static_cast<double>(request.bytes)));
    const uint32_t width = (root + kWidthStep) / kWidthStep * kWidthStep;
    const uint32_t height = request.bytes / width + (request.bytes % width != 0);

    constexpr uint32_t kHostFlag = 0x400, kAlignment = 1;  // only the host knows what they do
    uint32_t flags = SurfaceRequest::kUseHeapType | kHostFlag | request.flags;
    if (environment.caps.Has(DecodeFeature::PhysicalAccess)) flags |= SurfaceRequest::kPhysicalAccess;
    return CreateSurface(environment.device, buffer, width, height, SurfaceFormat::X8,
                         {.heapType = request.heap,
                          .flags = flags,
                          .layoutOrAlignment = kAlignment,
                          .cpuUse = request.cpuUse});
}

/// `kDoNotFlush`: pending graphics commands needn't be submitted first, as they don't use the buffer.
Status LockDecodeBuffer(const DecodeEnvironment& environment, const DecodeBufferRequest& request,
                        OwnedSurface& buffer) {
    GpuHangWatch& hangWatch = environment.device.Get<GpuHangWatch>();
    const Status status =
        buffer->Lock(VideoSurface::kDoNotFlush | hangWatch.LockFlags(SyncSide::VideoEngines));
    // `Failed` most likely means that the engine hangs, so that the wait has timed out. This call fails, too,
    // but the next one gets a new buffer. `hangWatch` keeps the old buffer, which the engine may still use:
    // as soon as the CPU can lock it, the engine works again.
    OwnedSurface replacement;
    if (status == Status::Failed && AllocateDecodeBuffer(environment, request, replacement) == Status::Ok) {
        OwnedSurface stuck = std::exchange(buffer, std::move(replacement));
        hangWatch.NoteHang(SyncSide::VideoEngines, std::move(stuck));
    }
    return status;
}

uint32_t GetBufferBytes(VideoSurface& buffer) {
    const HwSurface* plane = buffer.MainPlane();
    const uint32_t allocated = plane ? plane->GetAllocSizeBytes() : 0;
    return allocated != 0 ? allocated : buffer.GetWidth() * buffer.GetHeight();
}

void CopyToBuffer(const DecodeEnvironment& environment, std::byte* destination,
                  std::span<const std::byte> data) {
    if (environment.config.copiesWords) return CopyWords(destination, data);
    std::memcpy(destination, data.data(), data.size());
}

Status DecodeBufferRing::Create(Kind kind, uint32_t count, const DecodeBufferRequest& request,
                                bool growable) {
    Release();
    kind_ = kind;
    request_ = request;
    growable_ = growable;
    std::vector<OwnedSurface> buffers(kind == Kind::RoundRobin ? count : 1);
    for (OwnedSurface& buffer : buffers) {
        if (const Status status = AllocateDecodeBuffer(environment_, request, buffer); status != Status::Ok) {
            return status;
        }
    }
    buffers_ = std::move(buffers);
    current_ = 0;
    used_ = 0;
    capacity_ = IsReady() ? GetBufferBytes(*Current()) : 0;
    return IsReady() ? Status::Ok : Status::Failed;
}

void DecodeBufferRing::Release() {
    buffers_.clear();
    open_ = false;
}

/// Locks the present buffer, unless it is locked already. Only a `RoundRobin` one may have to wait for
/// the engine: for a `Renamed` one, `kDiscard` has the host provide other memory.
Status DecodeBufferRing::Lock() {
    if (open_) return Status::Ok;
    const Status status = kind_ == Kind::Renamed
                              ? Current()->Lock(VideoSurface::kDoNotFlush | VideoSurface::kDiscard)
                              : LockDecodeBuffer(environment_, request_, buffers_[current_]);
    open_ = status == Status::Ok;
    capacity_ = GetBufferBytes(*Current());  // buffers that have grown are larger than others
    return status;
}

Status DecodeBufferRing::Open() {
    if (!IsReady()) return Status::Failed;
    if (!open_) {
        current_ = (current_ + 1) % buffers_.size();
        if (const Status status = Lock(); status != Status::Ok) return status;
    }
    used_ = 0;
    return Status::Ok;
}

Status DecodeBufferRing::Close() {
    if (!open_) return Status::Ok;
    const Status status = Current()->Unlock();
    if (status == Status::Ok) open_ = false;
    return status;
}

/// Writes data to the present buffer, whose contents end after the data then.
Status DecodeBufferRing::WriteAt(uint32_t offset, std::span<const std::byte> data) {
    if (!IsReady()) return Status::Failed;
    if (data.empty()) return Status::Ok;
    const uint64_t end = uint64_t{offset} + data.size();
    const Status status = EnsureCapacity(end, /*keepContents=*/offset != 0);
    if (status != Status::Ok) return status;
    CopyToBuffer(environment_, Data() + offset, data);
    used_ = static_cast<uint32_t>(end);
    return Status::Ok;
}

Status DecodeBufferRing::PadTo(uint32_t bytes) {
    if (!IsReady()) return Status::Failed;
    if (bytes <= used_) return Status::Ok;
    if (const Status status = EnsureCapacity(bytes, /*keepContents=*/true); status != Status::Ok)
        return status;
    static constexpr std::array<std::byte, 128> kZeros{};
    while (used_ < bytes) {
        const auto part = std::span(kZeros).first(std::min<size_t>(bytes - used_, kZeros.size()));
        CopyToBuffer(environment_, Data() + used_, part);
        used_ += static_cast<uint32_t>(part.size());
    }
    return Status::Ok;
}

std::byte* DecodeBufferRing::Data() const { return Current()->MainPlane()->cpuAddress; }

/// Locks the present buffer, and replaces it if it is smaller than `bytes` and the ring is growable.
Status DecodeBufferRing::EnsureCapacity(uint64_t bytes, bool keepContents) {
    if (const Status status = Lock(); status != Status::Ok) return status;
    if (bytes <= capacity_) return Status::Ok;
    if (!growable_ || bytes > UINT32_MAX - kMiB) return Status::Failed;
    return Grow(static_cast<uint32_t>(bytes), keepContents);
}

/// Replaces the present buffer by one that is larger by whole MiB, and has more than `bytes`.
Status DecodeBufferRing::Grow(uint32_t bytes, bool keepContents) {
    DecodeBufferRequest request = request_;
    request.bytes = capacity_ + ((bytes - capacity_) / kMiB + 1) * kMiB;
    OwnedSurface larger;
    Status status = AllocateDecodeBuffer(environment_, request, larger);
    if (status != Status::Ok) return status;
    status = larger->Lock(VideoSurface::kDoNotFlush);
    if (status != Status::Ok) return status;

    if (keepContents) CopyToBuffer(environment_, larger->MainPlane()->cpuAddress, Contents());
    buffers_[current_] = std::move(larger);
    capacity_ = GetBufferBytes(*Current());
    return Status::Ok;
}

Status DecodeBufferRing::IsNextFree(bool& isFree) {
    isFree = true;
    if (kind_ == Kind::Renamed) return Status::Ok;  // the host provides other memory, so nothing has to wait
    const size_t next = (current_ + 1) % buffers_.size();
    if (next == current_ && open_) {  // the only buffer, which the CPU is writing
        isFree = false;
        return Status::Ok;
    }
    VideoSurface& candidate = *buffers_[next];
    isFree = candidate.Lock(VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush) == Status::Ok;
    return isFree ? candidate.Unlock() : Status::Ok;
}

}  // namespace mmd
