#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "decode/decode_buffer_ring.h"
#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

/// Buffers for the bitstreams of pictures, in four sizes. Each picture gets a buffer of the smallest size
/// that fits it, or of a larger one if the engine still reads all of that size.
class BitstreamPool {
public:
    /// In bytes. The four sizes are `base + step`, `base + 2 * step`, `base + 3 * step` and `maximum`.
    struct Sizes {
        uint32_t maximum = 0;
        uint32_t base = 0;
        uint32_t step = 0;
    };

    explicit BitstreamPool(const DecodeEnvironment& environment) : environment_(environment) {}

    /// Makes `count` buffers of `Kind::RoundRobin`, most of them small, or one `Kind::Renamed` of each size.
    Status Create(DecodeBufferRing::Kind kind, uint32_t count, const Sizes& sizes, HeapType heap);
    void Release();

    /// Opens a buffer for a new picture of `bytes`. Waits if the engine uses all buffers that are large
    /// enough. Fails if `bytes` is more than the largest size.
    Status Acquire(uint32_t bytes);
    /// If the present picture's buffer is smaller than `bytes`, copies its contents to a larger one.
    Status Reserve(uint32_t bytes);
    /// Returns the ring that the present picture's buffer belongs to, or null before `Acquire`.
    DecodeBufferRing* Current() const { return current_; }

private:
    static constexpr size_t kSizes = 4;

    Status Find(uint32_t bytes, DecodeBufferRing*& found);

    DecodeEnvironment environment_;
    /// A ring of buffers for each size, smallest first. Sizes that got no buffers have no ring.
    std::array<std::optional<DecodeBufferRing>, kSizes> rings_;
    DecodeBufferRing* current_ = nullptr;  ///< see `Current`
};

}  // namespace mmd
