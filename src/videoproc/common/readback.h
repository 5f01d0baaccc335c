#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <source_location>
#include <span>
#include <type_traits>
#include <utility>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// Memory that the GPU and the CPU share unless it is protected, filled with zeros when it is made. It stays
/// while its size does. The log tells of failures by the caller's place.
Status EnsureSharedMemory(GpuDevice& device, OwnedSurface& memory, size_t bytes,
                          const SurfaceRequest& request,
                          const std::source_location& place = std::source_location::current());
/// The same for so many values.
template <typename Value = uint32_t>
Status EnsureSharedValues(GpuDevice& device, OwnedSurface& memory, size_t count,
                          const SurfaceRequest& request,
                          const std::source_location& place = std::source_location::current()) {
    return EnsureSharedMemory(device, memory, count * sizeof(Value), request, place);
}

/// Fills a surface of one plane with zeros, or with another word. The GPU does that when it gets there, so
/// nobody waits, while a host that fills surfaces itself may have to.
Status ClearOnGpu(VideoSurface& surface, uint32_t word = 0);

/// Two small areas of memory that take turns: the GPU counts into one while the CPU reads the other.
class ReadbackMemory {
public:
    ReadbackMemory(GpuDevice& device, uint32_t bytes, HeapType heapType = HeapType::Dynamic)
        : device_(device), bytes_(bytes), heapType_(heapType) {}

    /// Where the present picture's numbers go. They start as zeros. Null when there is no memory.
    HwSurface* Target(bool isProtected);
    /// For pictures of another size. What was counted so far is lost.
    void Resize(uint32_t bytes) {
        if (bytes != bytes_) areas_ = {};
        bytes_ = bytes;
    }
    /// Ends the present picture, and copies and clears the numbers of the one before, for which it may have
    /// to wait. Fails if there was none.
    Status Next(std::span<std::byte> numbers);
    /// Where the numbers of the last picture that ended lie, for the GPU. Null without one.
    const HwSurface* Last() const;
    /// Nothing that was counted so far comes out.
    void Reset() {
        for (Area& area : areas_) area.isOld = std::exchange(area.isCounted, false) || area.isOld;
    }

private:
    struct Area {
        OwnedSurface memory;
        bool isCounted = false;
        bool isOld = false;  ///< it still holds numbers that nobody wants
    };

    GpuDevice& device_;
    uint32_t bytes_;
    const HeapType heapType_;
    std::array<Area, 2> areas_;
    size_t present_ = 0;
};

/// Numbers that the GPU counts in a picture, and the CPU needs for the next but one:
///
///     ComputePass(device, Shader::CountLumas).Writes(*counts.Target())...
///     Status status = counts.Next(last);
template <typename Numbers>
class Readback {
    static_assert(std::is_trivially_copyable_v<Numbers>);

public:
    /// What lies behind the numbers belongs to the GPU alone.
    explicit Readback(GpuDevice& device, uint32_t bytes = sizeof(Numbers)) : memory_(device, bytes) {}

    HwSurface* Target(bool isProtected) { return memory_.Target(isProtected); }
    /// Empty for the first picture, for protected ones, and after a failure.
    std::optional<Numbers> Next() {
        Numbers numbers{};
        if (memory_.Next(std::as_writable_bytes(std::span(&numbers, 1))) != Status::Ok) return {};
        return numbers;
    }
    const HwSurface* Last() const { return memory_.Last(); }
    void Reset() { memory_.Reset(); }

private:
    ReadbackMemory memory_;
};

}  // namespace mmd
