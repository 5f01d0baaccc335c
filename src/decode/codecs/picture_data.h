#pragma once

#include <cstdint>

#include "decode/bitstream_pool.h"
#include "decode/decode_buffer_ring.h"
#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

/// The GPU buffer for the largest part of a picture's data: its bitstream, or the coefficients where the
/// application parses the bitstream itself. `DecodeConfig::bitstreamBufferType` says whether it comes from a
/// ring of equally large buffers, or from a pool with smaller ones for small pictures.
///
/// For each picture, call `BeginPicture`, then `Reserve` before each write. Write with `->` or `*`, which
/// return the ring with the picture's buffer.
class PictureData {
public:
    explicit PictureData(const DecodeEnvironment& environment)
        : environment_(environment), ring_(environment), pool_(environment) {}

    /// Makes the ring or the pool, with `count` buffers if these are distinct ones.
    Status Create(DecodeBufferRing::Kind kind, uint32_t count, const BitstreamPool::Sizes& sizes);
    void Release();

    /// Forgets the buffer of the last picture. The new one has none until `Reserve`.
    Status BeginPicture();
    /// Finds a buffer for a picture with `bytes` in all. If the present one is too small, the pool moves what
    /// was written to a larger one; the ring keeps its buffer, which refuses data that don't fit.
    Status Reserve(uint64_t bytes);

    /// Whether the present picture has a buffer.
    explicit operator bool() const { return present_ != nullptr; }
    DecodeBufferRing* operator->() const { return present_; }
    DecodeBufferRing& operator*() const { return *present_; }

private:
    DecodeEnvironment environment_;
    DecodeBufferRing ring_;
    BitstreamPool pool_;
    DecodeBufferRing* present_ = nullptr;  ///< `ring_`, or the pool's ring that has the picture's buffer
};

}  // namespace mmd
