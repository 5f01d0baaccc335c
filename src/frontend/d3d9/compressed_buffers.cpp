#include "frontend/d3d9/compressed_buffers.h"

#include "decode/decode_buffer_ring.h"
#include "frontend/d3d9/dx9_surface.h"
#include "mmd/decode_records.h"

namespace mmd {

bool CompressedBuffers::Lock(MmdDeviceBase& device, std::span<const HostCompressedBuffer> descriptions) {
    for (const HostCompressedBuffer& description : descriptions) {
        VideoSurface* const surface =
            Dx9VideoSurface::ResolveHostSurface(device, description.resource, description.subresource);
        if (!surface) return false;
        surfaces_.push_back(surface);
        if (surface->Lock(VideoSurface::kDoNotFlush) != Status::Ok) {
            surfaces_.pop_back();
            return false;
        }

        const HwSurface* const plane = surface->MainPlane();
        const uint64_t end = uint64_t{description.dataOffset} + description.dataSize;
        if (!plane || end > GetBufferBytes(*surface)) return false;
        buffers_.push_back({surface->GetFormat(),
                            {plane->cpuAddress + description.dataOffset, description.dataSize},
                            description.macroblockCount});
    }
    return true;
}

void CompressedBuffers::Unlock() {
    for (VideoSurface* surface : surfaces_) surface->Unlock();
    surfaces_.clear();
    buffers_.clear();
}

}  // namespace mmd
