#include "encode/framework/allocation_pool.h"

#include "gpu/blit_module.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {

OwnedSurface AllocationPool::Take() {
    if (!free_.empty()) {
        OwnedSurface surface = std::move(free_.back());
        free_.pop_back();
        return surface;
    }
    OwnedSurface surface;
    const Status status =
        CreateSurface(device_, surface, kind_.width, kind_.height, kind_.format, kind_.request);
    if (status != Status::Ok) return {};
    if (kind_.black) {
        surface->EnsureAuxObject();
        FillSurface(*surface, surface->GetClearValue());
        device_.MainWriter()->SubmitAndTime();
    }
    return surface;
}

void AllocationPool::Give(OwnedSurface surface) noexcept {
    if (surface && free_.size() < kMostFree) free_.push_back(std::move(surface));
}

}  // namespace mmd
