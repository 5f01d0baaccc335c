#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "gpu/video_surface.h"

namespace mmd {

class AllocationPool;

/// A surface from a pool, to which it goes back. The pool must last as long.
class AllocationRef {
public:
    AllocationRef() = default;
    AllocationRef(AllocationPool& pool, OwnedSurface surface) : pool_(&pool), surface_(std::move(surface)) {}
    AllocationRef(AllocationRef&& other) noexcept = default;
    AllocationRef& operator=(AllocationRef&& other) noexcept;
    ~AllocationRef() { Release(); }

    explicit operator bool() const { return surface_ != nullptr; }
    VideoSurface* Surface() const { return surface_.get(); }
    void Release();

private:
    AllocationPool* pool_ = nullptr;
    OwnedSurface surface_;
};

/// Surfaces of one kind that go from user to user.
class AllocationPool {
public:
    struct Kind {
        uint32_t width = 0, height = 0;
        SurfaceFormat format = SurfaceFormat::NV12;
        SurfaceRequest request{};
        bool black = false;  ///< new ones hold a black picture
    };

    AllocationPool(GpuDevice& device, const Kind& kind) : device_(device), kind_(kind) {
        free_.reserve(kMostFree);
    }

    GpuDevice& Device() const { return device_; }
    /// The one that came back last, or a new one; empty when there is no memory.
    AllocationRef Take();
    void Drain() { free_.clear(); }

private:
    friend AllocationRef;

    static constexpr size_t kMostFree = 16;

    /// Of those that nobody needs only a few are kept.
    void Give(OwnedSurface surface) noexcept;

    GpuDevice& device_;
    const Kind kind_;
    std::vector<OwnedSurface> free_;
};

}  // namespace mmd
