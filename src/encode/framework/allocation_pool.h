#pragma once

#include <cstdint>
#include <vector>

#include "gpu/video_surface.h"

namespace mmd {

/// Surfaces of one kind that go from user to user.
class AllocationPool {
public:
    struct Kind {
        uint32_t width = 0, height = 0;
        SurfaceFormat format = SurfaceFormat::NV12;
        SurfaceRequest request{};
        bool black = false;  ///< new ones hold a black picture
    };

    AllocationPool(MmdDeviceBase& device, const Kind& kind) : device_(device), kind_(kind) {
        free_.reserve(kMostFree);
    }

    MmdDeviceBase& Device() const { return device_; }
    /// The one that came back last, or a new one; null when there is no memory.
    OwnedSurface Take();
    /// Of those that nobody needs only a few are kept.
    void Give(OwnedSurface surface) noexcept;
    void Drain() { free_.clear(); }

private:
    static constexpr size_t kMostFree = 16;

    MmdDeviceBase& device_;
    const Kind kind_;
    std::vector<OwnedSurface> free_;
};

}  // namespace mmd
