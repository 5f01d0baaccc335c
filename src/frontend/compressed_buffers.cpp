#include "frontend/compressed_buffers.h"

#include "decode/decode_buffer_ring.h"
#include "gpu/video_surface.h"

namespace mmd {

bool CompressedBuffers::Lock(VideoSurface& surface, const BufferRange& range) {
    // Listed before it is locked: if the list can't grow, nothing stays locked.
    surfaces_.push_back(&surface);
    if (surface.Lock(VideoSurface::kDoNotFlush) != Status::Ok) {
        surfaces_.pop_back();
        return false;
    }
    const HwSurface* const plane = surface.MainPlane();
    const uint64_t end = uint64_t{range.offset} + range.size;
    if (!plane || end > GetBufferBytes(surface)) return false;  // locked until `Unlock`
    buffers_.push_back(
        {surface.GetFormat(), {plane->cpuAddress + range.offset, range.size}, range.macroblockCount});
    return true;
}

void CompressedBuffers::Unlock() {
    for (VideoSurface* surface : surfaces_) surface->Unlock();
    surfaces_.clear();
    buffers_.clear();
}

}  // namespace mmd
