#pragma once

#include "frontend/d3d11/output_view.h"
#include "mmd/dxx_processor_records.h"

namespace mmd {

/// The slices of a resource that a video processor reads or writes.
class ProcessorView final : public HostedObject {
public:
    template <typename Arguments>
    explicit ProcessorView(const Arguments& arguments)
        : resource_(FindAt<DxxVideoSurface>(arguments.resource)),
          slice_(arguments.slice),
          count_(arguments.count) {}

    /// Null once the surface is gone, and for slices that don't exist.
    DxxVideoSurface* Surface(uint32_t next = 0) const {
        return resource_ ? resource_->Slice(slice_ + next) : nullptr;
    }
    uint32_t Count() const { return count_; }

private:
    const Ref<DxxVideoSurface> resource_;
    const uint32_t slice_;
    const uint32_t count_;
};

}  // namespace mmd
