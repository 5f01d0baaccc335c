#pragma once

#include <cstdint>

#include "decode/bitstream_pool.h"
#include "decode/decode_buffer_ring.h"
#include "decode/decode_environment.h"
#include "services/status.h"

namespace mmd {

/// The buffer for most of a picture's data. It comes from a ring of buffers for the largest pictures, or from
/// a pool, as the configuration says.
class PictureData {
public:
    explicit PictureData(const DecodeEnvironment& environment)
        : environment_(environment), ring_(environment), pool_(environment) {}

    Status Create(DecodeBufferRing::Kind kind, uint32_t count, const BitstreamPool::Sizes& sizes);
    void Release();

    /// The present picture has no buffer yet.
    Status BeginPicture();
    /// Opens a buffer for so many bytes, or moves to a larger one.
    Status Reserve(uint64_t bytes);

    explicit operator bool() const { return present_ != nullptr; }
    DecodeBufferRing* operator->() const { return present_; }
    DecodeBufferRing& operator*() const { return *present_; }

private:
    DecodeEnvironment environment_;
    DecodeBufferRing ring_;
    BitstreamPool pool_;
    DecodeBufferRing* present_ = nullptr;  // the one that has a buffer for the present picture
};

}  // namespace mmd
