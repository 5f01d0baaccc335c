#include "encode/newer/engine/encode_rings.h"

#include <algorithm>
#include <cstring>

#include "encode/framework/shared_ring.h"

namespace mmd {
namespace {

/// What the ring of reports begins with: how far the library has read, and the engine written.
enum RingIndex : size_t { kRead = 0, kWritten = 1 };
constexpr uint32_t kRingHeaderBytes = 8;

std::byte* CreateShared(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                        const SurfaceRequest& request) {
    if (CreateEngineBuffer(device, buffer, bytes, request) != Status::Ok) return nullptr;
    return buffer->Lock(0) == Status::Ok ? buffer->MainPlane()->cpuAddress : nullptr;
}

}  // namespace

Status EncodeRings::Create(GpuDevice& device, const Sizes& sizes, const EngineMemory& memory) {
    sizes_ = sizes;
    const uint64_t outputBytes = uint64_t{sizes.pictureBytes} * sizes.pictures;
    const uint64_t feedbackBytes = uint64_t{sizes.records} * sizes.recordBytes + kRingHeaderBytes;
    // A full ring of reports would look empty.
    if (sizes.recordsPerPicture >= sizes.records || outputBytes > UINT32_MAX) return Status::Failed;
    reports_ = CreateShared(device, feedback_, feedbackBytes, memory.feedback);
    if (!reports_) return Status::Failed;
    std::memset(reports_, 0, kRingHeaderBytes);
    pictures_ = CreateShared(device, output_, outputBytes, memory.output);
    return pictures_ ? Status::Ok : Status::Failed;
}

std::atomic_ref<uint32_t> EncodeRings::Index(size_t which) const {
    return std::atomic_ref(*reinterpret_cast<uint32_t*>(reports_ + which * sizeof(uint32_t)));
}

std::optional<FeedbackRecord> EncodeRings::Peek() const {
    const uint32_t read = Index(kRead).load(std::memory_order_relaxed) % sizes_.records;
    if (read == Index(kWritten).load(std::memory_order_acquire) % sizes_.records) return {};
    FeedbackRecord record;
    const size_t bytes = std::min<size_t>(sizes_.recordBytes, sizeof record.words);
    std::memcpy(record.words.data(), reports_ + kRingHeaderBytes + size_t{read} * sizes_.recordBytes, bytes);
    return record;
}

void EncodeRings::Take() {
    const uint32_t read = Index(kRead).load(std::memory_order_relaxed) % sizes_.records;
    // Whoever no longer finds the report has to find this.
    if (Word(read, FeedbackRecord::kIsLast) == 1) lastReported_ = Word(read, FeedbackRecord::kTask);
    Index(kRead).store((read + 1) % sizes_.records, std::memory_order_release);
}

uint32_t EncodeRings::Word(uint32_t place, FeedbackRecord::Word word) const {
    std::byte* const report = reports_ + kRingHeaderBytes + size_t{place} * sizes_.recordBytes;
    return std::atomic_ref(*reinterpret_cast<uint32_t*>(report + word * sizeof(uint32_t)))
        .load(std::memory_order_acquire);
}

bool EncodeRings::IsReported(uint32_t task) const {
    // The engine works in order. Where it writes a report anew while this looks, that is about a later task.
    const uint32_t written = Index(kWritten).load(std::memory_order_acquire) % sizes_.records;
    uint32_t place = Index(kRead).load(std::memory_order_acquire) % sizes_.records;
    for (; place != written; place = (place + 1) % sizes_.records) {
        const auto age = static_cast<int32_t>(Word(place, FeedbackRecord::kTask) - task);
        if (age > 0 || (age == 0 && Word(place, FeedbackRecord::kIsLast) == 1)) return true;
    }
    return static_cast<int32_t>(lastReported_ - task) >= 0;
}

std::span<std::byte> EncodeRings::Piece(uint32_t offset, uint32_t bytes,
                                        std::vector<std::byte>& joined) const {
    if (offset >= OutputBytes() || bytes > sizes_.pictureBytes) return {};
    return ReadRing({pictures_, OutputBytes()}, offset, bytes, joined);
}

}  // namespace mmd
