#include "decode/bitstream_pool.h"

namespace mmd {

Status BitstreamPool::Create(DecodeBufferRing::Kind kind, uint32_t count, const Sizes& sizes, HeapType heap) {
    Release();
    // How many buffers each size gets if they are used in turn. Most pictures are small, so the smallest size
    // gets all that the other three leave. Renamed rings ignore the count: they always have one buffer.
    constexpr uint32_t kMediumPercent = 28, kLargePercent = 4, kLargestCount = 1;
    const uint32_t medium = count * kMediumPercent / 100, large = count * kLargePercent / 100;
    const std::array<uint32_t, kSizes> counts{count - medium - large - kLargestCount, medium, large,
                                              kLargestCount};
    for (uint32_t i = 0; i < kSizes; ++i) {
        if (kind == DecodeBufferRing::Kind::RoundRobin && counts[i] == 0) continue;
        const bool isLargest = i + 1 == kSizes;
        const uint32_t bytes = isLargest ? sizes.maximum : sizes.base + (i + 1) * sizes.step;
        DecodeBufferRing& ring = rings_[i].emplace(environment_);
        const Status status = ring.Create(kind, counts[i], {.bytes = bytes, .heap = heap});
        if (status != Status::Ok) {
            Release();
            return status;
        }
    }
    return Status::Ok;
}

void BitstreamPool::Release() {
    for (auto& ring : rings_) ring.reset();
    current_ = nullptr;
}

/// Finds the smallest sufficient buffer that the engine doesn't use. If it uses all of them, returns the
/// smallest sufficient one; opening that waits for the engine. Fails if `bytes` fit into none.
Status BitstreamPool::Find(uint32_t bytes, DecodeBufferRing*& found) {
    found = nullptr;
    for (auto& ring : rings_) {
        if (!ring || ring->Capacity() < bytes) continue;
        if (!found) found = &*ring;
        bool isFree = false;
        if (const Status status = ring->IsNextFree(isFree); status != Status::Ok) return status;
        if (!isFree) continue;
        found = &*ring;
        break;
    }
    return found ? Status::Ok : Status::Failed;
}

Status BitstreamPool::Acquire(uint32_t bytes) {
    // The last picture's buffer is still open if that picture never ended.
    if (current_) {
        if (const Status status = current_->Close(); status != Status::Ok) return status;
    }
    DecodeBufferRing* ring = nullptr;
    Status status = Find(bytes, ring);
    if (status == Status::Ok) status = ring->Open();
    if (status == Status::Ok) current_ = ring;
    return status;
}

Status BitstreamPool::Reserve(uint32_t bytes) {
    if (!current_) return Status::Failed;
    if (bytes <= current_->Capacity()) return Status::Ok;
    DecodeBufferRing* larger = nullptr;
    Status status = Find(bytes, larger);
    if (status == Status::Ok) status = larger->Open();
    if (status == Status::Ok) status = larger->Append(current_->Contents());
    if (status == Status::Ok) status = current_->Close();
    if (status == Status::Ok) current_ = larger;
    return status;
}

}  // namespace mmd
