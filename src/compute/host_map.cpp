#include "compute/host_map.h"

#include <utility>

namespace mmd::compute {

bool HostMap::Begin(bool isLater) {
    const std::scoped_lock lock(lock_);
    const SurfaceUse use = window_.Object().Use();
    if (!use || !(isLater ? window_.OpenEmpty() : window_.Open())) return false;
    isMapped_ = true;       // so that `End` closes the window, also if this fails below
    if (part_.size != 0) {  // a buffer
        const std::span<std::byte> bytes = window_.Bytes(part_.offset, part_.size);
        address_ = bytes.data();
        return bytes.size() == part_.size;  // a tiled surface's linear copy can be too short
    }
    const ImagePlane& first = window_.Object().Planes().front();
    const HostWindow::Plane place = window_.PlaneOf(first);
    pitch_ = place.pitch;
    address_ = place.data + part_.rects[0].origin[1] * pitch_ + part_.rects[0].origin[0];
    return true;
}

bool HostMap::Fetch() {
    const std::scoped_lock lock(lock_);
    if (!isMapped_) return true;
    const SurfaceUse use = window_.Object().Use();
    return use && window_.Fetch();
}

bool HostMap::End() {
    const std::scoped_lock lock(lock_);
    if (!std::exchange(isMapped_, false)) return true;
    const SurfaceUse use = window_.Object().Use();
    return window_.Close(writes_ ? &part_ : nullptr, use != nullptr);
}

}  // namespace mmd::compute
