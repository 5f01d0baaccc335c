#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "decode/decode_buffer_ring.h"
#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

/// Bitstream buffers in four sizes. Most pictures are small, and needn't wait for the one largest buffer.
class BitstreamPool {
public:
    /// The sizes in bytes: `base` plus one, two and three times `step`, and `maximum`.
    struct Sizes {
        uint32_t maximum = 0;
        uint32_t base = 0;
        uint32_t step = 0;
    };

    explicit BitstreamPool(const DecodeEnvironment& environment) : environment_(environment) {}

    /// Makes `count` distinct buffers, most of them small, or one of each size: see `DecodeBufferRing::Kind`.
    Status Create(DecodeBufferRing::Kind kind, uint32_t count, const Sizes& sizes, HeapType heap);
    void Release();

    /// Opens a buffer for a new picture with `bytes`. May wait for the engine. Fails if `bytes` are too many.
    Status Acquire(uint32_t bytes);
    /// If the present picture's buffer is smaller than `bytes`, copies its contents to a larger one.
    Status Reserve(uint32_t bytes);
    /// Returns the ring whose present buffer is that of the present picture, or null before `Acquire`.
    DecodeBufferRing* Current() const { return current_; }

private:
    static constexpr size_t kSizes = 4;

    Status Find(uint32_t bytes, DecodeBufferRing*& found);

    DecodeEnvironment environment_;
    /// By size, smallest first. Some may be missing.
    std::array<std::optional<DecodeBufferRing>, kSizes> rings_;
    DecodeBufferRing* current_ = nullptr;  ///< see `Current`
};

}  // namespace mmd
