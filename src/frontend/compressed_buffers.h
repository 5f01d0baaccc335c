#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "decode/host_buffer.h"

namespace mmd {

class VideoSurface;

/// Where a part of a picture lies in one of an application's buffers.
struct BufferRange {
    uint32_t offset = 0;
    uint32_t size = 0;
    uint32_t macroblockCount = 0;
};

/// The buffers with which an application feeds a decoder, while the decoder may read them. Keeps its memory
/// from call to call.
class CompressedBuffers {
public:
    /// False when the buffer can't be had as it is described.
    bool Lock(VideoSurface& surface, const BufferRange& range);
    void Unlock();

    std::span<const HostBuffer> All() const { return buffers_; }

private:
    std::vector<VideoSurface*> surfaces_;
    std::vector<HostBuffer> buffers_;
};

/// Unlocks the buffers at the end of a call.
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
