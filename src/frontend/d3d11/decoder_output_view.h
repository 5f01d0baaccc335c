#pragma once

#include "frontend/d3d11/dxx_surface.h"
#include "mmd/dxx_records.h"
#include "module/hosted_object.h"

namespace mmd {

/// The object whose ticket lies at `place` in the host's memory; null if there is none of this type.
template <typename T>
T* FindAt(const Ticket* place) {
    return place ? Find<T>(*place) : nullptr;
}

/// The target of a decoder: one slice of a resource.
class DecoderOutputView final : public HostedObject {
public:
    explicit DecoderOutputView(const DxxOutputViewArguments& arguments)
        : resource_(FindAt<DxxVideoSurface>(arguments.resource)), slice_(arguments.slice) {}

    /// Null if the resource has ended, or has no such slice.
    DxxVideoSurface* Surface() const { return resource_ ? resource_->Slice(slice_) : nullptr; }

private:
    const Ref<DxxVideoSurface> resource_;
    const uint32_t slice_;
};

}  // namespace mmd
