#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "decode/host_buffer.h"

namespace mmd {

class VideoSurface;

/// Where data of a picture lie in one of the application's input buffers.
struct BufferRange {
    uint32_t offset = 0;           ///< bytes from the start of the buffer
    uint32_t size = 0;             ///< bytes
    uint32_t macroblockCount = 0;  ///< for decoders whose application parses the stream
};

/// The input buffers of a decode call, locked so that the decoder can read them. The object lives as long as
/// the decoder, to reuse its lists' memory.
class CompressedBuffers {
public:
    /// Locks a buffer and adds its range to `All`. False if it can't be locked, or the range ends after it.
    bool Lock(VideoSurface& surface, const BufferRange& range);
    /// Unlocks all buffers, and empties the lists.
    void Unlock();

    std::span<const HostBuffer> All() const { return buffers_; }

private:
    std::vector<VideoSurface*> surfaces_;  ///< that are locked
    std::vector<HostBuffer> buffers_;
};

/// Unlocks all buffers at the end of a decode call.
class CompressedBuffersUse {
public:
    explicit CompressedBuffersUse(CompressedBuffers& buffers) : buffers_(buffers) {}
    CompressedBuffersUse(const CompressedBuffersUse&) = delete;
    CompressedBuffersUse& operator=(const CompressedBuffersUse&) = delete;
    ~CompressedBuffersUse() { buffers_.Unlock(); }

private:
    CompressedBuffers& buffers_;
};

}  // namespace mmd
