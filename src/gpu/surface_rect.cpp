#include "gpu/surface_rect.h"

#include <algorithm>
#include <cstdint>

#include "mmd/host_records.h"

namespace mmd {

/// Limits coordinates to those that 32 bits can hold.
HostRect Truncated(const SurfaceRect& rect) {
    const auto whole = [](float coordinate) {
        constexpr float kMost = 0x7FFFFF80;  // the largest float that an int32_t can hold
        return static_cast<int32_t>(std::clamp(coordinate, -kMost, kMost));
    };
    return {whole(rect.left), whole(rect.top), whole(rect.right), whole(rect.bottom)};
}

}  // namespace mmd
