#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "services/status.h"

namespace mmd {

class VideoSurface;
enum class HeapType : uint32_t;
enum class SurfaceFormat : uint32_t;
struct SurfaceRequest;

/// Counts the bytes of GPU memory that a device's surfaces take: in total, by their use, and by their heap.
/// Several threads may create and release surfaces.
class SurfaceMemoryStats {
public:
    static constexpr size_t kCounters = 11;
    enum Counter : size_t {
        kTotal = 0,
        kDecode = 1,     ///< surfaces of decoders
        kShared = 2,     ///< surfaces that the host made for an application's resource
        kOther = 3,      ///< all other surfaces
        kFirstHeap = 4,  ///< from here to 9, a counter for each `HeapType` from `System` to `GpuOnly`
        kOtherHeaps = 10
    };

    static Counter CounterOf(HeapType heapType);

    int64_t operator[](size_t counter) const { return counters_[counter]; }
    /// Adds to a counter, or subtracts. A value below 0 is logged, but kept.
    void Add(Counter counter, int64_t bytes);

private:
    std::array<std::atomic<int64_t>, kCounters> counters_{};
};

/// Creates and destroys the surfaces that a device needs for itself. The host makes them; each front end asks
/// it in its own way.
class ResourceModule {
public:
    virtual ~ResourceModule() = default;

    /// Creates a surface as `request` says. On failure, `surface` stays as it is.
    virtual Status CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height,
                                 SurfaceFormat format, const SurfaceRequest& request) = 0;
    /// Has the host destroy the surface and its memory.
    virtual void DestroySurface(VideoSurface& surface) = 0;

    SurfaceMemoryStats& Stats() { return stats_; }

protected:
    static void Adopt(VideoSurface& created, uint32_t width, SurfaceFormat format,
                      const SurfaceRequest& request, HeapType heapType);

private:
    SurfaceMemoryStats stats_;
};

}  // namespace mmd
