#pragma once

#include <span>
#include <vector>

#include "decode/host_buffer.h"

namespace mmd {

class MmdDeviceBase;
class VideoSurface;
struct HostCompressedBuffer;

/// The buffers with which an application feeds a decoder, while the decoder may read them. Keeps its memory
/// from call to call.
class CompressedBuffers {
public:
    /// False when one of them can't be had as it is described. `Unlock` must follow either way.
    bool Lock(MmdDeviceBase& device, std::span<const HostCompressedBuffer> descriptions);
    void Unlock();

    std::span<const HostBuffer> All() const { return buffers_; }

private:
    std::vector<VideoSurface*> surfaces_;
    std::vector<HostBuffer> buffers_;
};

}  // namespace mmd
