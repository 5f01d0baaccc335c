#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "decode/decode_buffer_ring.h"
#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

/// Bitstream buffers in four sizes, so that small pictures need not wait until the engine is done with a
/// large one.
class BitstreamPool {
public:
    struct Sizes {
        uint32_t maximum = 0;
        uint32_t base = 0;  ///< the smaller ones are larger than this by one, two and three steps
        uint32_t step = 0;
    };

    explicit BitstreamPool(const DecodeEnvironment& environment) : environment_(environment) {}

    /// Spreads `count` distinct buffers over the sizes, or makes one renamed buffer of each.
    Status Create(DecodeBufferRing::Kind kind, uint32_t count, const Sizes& sizes, HeapType heap);
    void Release();

    /// Opens a buffer for `bytes`, waiting until the engine gives one back. Too large a size fails.
    Status Acquire(uint32_t bytes);
    /// Moves what was written on to a larger buffer unless `bytes` fit into the present one.
    Status Reserve(uint32_t bytes);
    /// The ring with the buffer that was taken last.
    DecodeBufferRing* Current() const { return current_; }

private:
    static constexpr size_t kSizes = 4;

    Status Find(uint32_t bytes, DecodeBufferRing*& found);

    DecodeEnvironment environment_;
    std::array<std::optional<DecodeBufferRing>, kSizes> rings_;
    DecodeBufferRing* current_ = nullptr;
};

}  // namespace mmd
