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

/// The bytes of GPU memory that a device's surfaces take: by what they are for, and by their heap. Surfaces
/// may come and go on several threads.
class SurfaceMemoryStats {
public:
    static constexpr size_t kCounters = 11;
    enum Counter : size_t {
        kTotal = 0,
        kDecode = 1,
        kShared = 2,
        kOther = 3,
        kFirstHeap = 4,
        kOtherHeaps = 10
    };

    static Counter CounterOf(HeapType heapType);

    int64_t operator[](size_t counter) const { return counters_[counter]; }
    /// Counters that go below 0 are noted and kept.
    void Add(Counter counter, int64_t bytes);

private:
    std::array<std::atomic<int64_t>, kCounters> counters_{};
};

/// Gets a device's own surfaces from the host, and gives them back.
class ResourceModule {
public:
    virtual ~ResourceModule() = default;

    /// A failure leaves `surface` as it is.
    virtual Status CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height,
                                 SurfaceFormat format, const SurfaceRequest& request) = 0;
    /// The host destroys the surface with its memory.
    virtual void DestroySurface(VideoSurface& surface) = 0;

    SurfaceMemoryStats& Stats() { return stats_; }

protected:
    /// Makes what the host has created for a request the surface that was asked for.
    static void Adopt(VideoSurface& created, uint32_t width, SurfaceFormat format,
                      const SurfaceRequest& request, HeapType heapType);

private:
    SurfaceMemoryStats stats_;
};

}  // namespace mmd
