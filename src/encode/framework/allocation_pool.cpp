/*
 * Recycles surfaces: a reference hands its surface back when it ends, and the pool gives that out
 * again before it creates another.
 */
#include "encode/framework/allocation_pool.h"

#include "gpu/blit_module.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {

AllocationRef& AllocationRef::operator=(AllocationRef&& other) noexcept {
    if (this == &other) return *this;
    // The old surface must go back before `pool_` changes, or it would land in the other pool.
    Release();
    pool_ = other.pool_;
    surface_ = std::move(other.surface_);
    return *this;
}

void AllocationRef::Release() {
    if (surface_) pool_->Give(std::move(surface_));
}

/// Takes the surface that was returned last, or creates one.
AllocationRef AllocationPool::Take() {
    if (!free_.empty()) {
        AllocationRef last(*this, std::move(free_.back()));
        free_.pop_back();
        return last;
    }
    OwnedSurface surface;
    const Status status =
        CreateSurface(device_, surface, kind_.width, kind_.height, kind_.format, kind_.request);
    if (status != Status::Ok) return {};
    // Reused surfaces skip this and keep their last contents.
    if (kind_.black) {
        FillSurface(*surface, surface->GetClearValue());
        device_.MainWriter()->SubmitCommitted();  // before an encode engine reads it
    }
    return {*this, std::move(surface)};
}

void AllocationPool::Give(OwnedSurface surface) noexcept {
    // The constructor reserves 16 places, so this never reallocates; a seventeenth surface is
    // freed with the parameter.
    if (free_.size() < kMostFree) free_.push_back(std::move(surface));
}

}  // namespace mmd
