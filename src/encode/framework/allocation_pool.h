#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "gpu/video_surface.h"

namespace mmd {

class AllocationPool;

/// Owns a surface of an `AllocationPool` and returns it to the pool at its end. The pool must outlive it.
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

/// Surfaces of one size and format for repeated use, such as copies of pictures. It has no lock.
class AllocationPool {
public:
    struct Kind {
        uint32_t width = 0, height = 0;
        SurfaceFormat format = SurfaceFormat::NV12;
        SurfaceRequest request{};
        bool black = false;  ///< new surfaces are filled with black
    };

    AllocationPool(GpuDevice& device, const Kind& kind) : device_(device), kind_(kind) {
        free_.reserve(kMostFree);
    }

    GpuDevice& Device() const { return device_; }
    /// Takes the surface that was returned last, or creates one. Empty if there is no memory.
    AllocationRef Take();
    /// Frees the surfaces that nothing uses.
    void Drain() { free_.clear(); }

private:
    friend AllocationRef;

    static constexpr size_t kMostFree = 16;

    /// Takes a surface back; frees it if `kMostFree` are unused already.
    void Give(OwnedSurface surface) noexcept;

    GpuDevice& device_;
    const Kind kind_;
    std::vector<OwnedSurface> free_;
};

}  // namespace mmd
