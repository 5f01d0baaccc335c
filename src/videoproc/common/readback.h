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

/// Makes sure that `memory`, which the GPU and, unless protected, the CPU can access, has this size, or
/// replaces it by new memory filled with zeros. After a failure, it is empty, and `place` is logged.
Status EnsureSharedMemory(GpuDevice& device, OwnedSurface& memory, size_t bytes,
                          const SurfaceRequest& request,
                          const std::source_location& place = std::source_location::current());
template <typename Value = uint32_t>
Status EnsureSharedValues(GpuDevice& device, OwnedSurface& memory, size_t count,
                          const SurfaceRequest& request,
                          const std::source_location& place = std::source_location::current()) {
    return EnsureSharedMemory(device, memory, count * sizeof(Value), request, place);
}

/// Lets the GPU fill a one-plane surface with a 32-bit value. The thread doesn't wait for that.
Status ClearOnGpu(VideoSurface& surface, uint32_t word = 0);

/// Lets the CPU read what GPU programs measure in pictures, such as histograms. Two areas alternate: the GPU
/// writes the present picture's numbers to one while the CPU reads the last picture's from the other.
class ReadbackMemory {
public:
    ReadbackMemory(GpuDevice& device, uint32_t bytes, HeapType heapType = HeapType::Dynamic)
        : device_(device), bytes_(bytes), heapType_(heapType) {}

    /// Returns the area for the present picture's numbers, which are 0 at first. Null if there is no memory.
    HwSurface* Target(bool isProtected);
    /// Changes the size of both areas. Numbers that weren't read yet are lost.
    void Resize(uint32_t bytes) {
        if (bytes != bytes_) areas_ = {};
        bytes_ = bytes;
    }
    /// Ends a picture. Moves the numbers of the one before to `numbers`, or fails if there is none. May wait.
    Status Next(std::span<std::byte> numbers);
    /// Returns the area of the last picture that `Next` has ended, for GPU programs. Null if there is none.
    const HwSurface* Last() const;
    /// Drops all numbers that weren't read yet, for example after a seek.
    void Reset() {
        for (Area& area : areas_)
            area.needsClearing = std::exchange(area.hasUnreadNumbers, false) || area.needsClearing;
    }

private:
    struct Area {
        OwnedSurface memory;
        bool hasUnreadNumbers = false;  ///< the GPU writes or has written numbers that weren't read yet
        bool needsClearing = false;     ///< still holds numbers that `Reset` has dropped without reading them
    };

    GpuDevice& device_;
    uint32_t bytes_;
    const HeapType heapType_;
    std::array<Area, 2> areas_;
    size_t present_ = 0;  ///< index of the area for the present picture
};

/// As `ReadbackMemory`, for a record of numbers. The CPU gets a picture's numbers one picture later, when the
/// GPU has most likely written them:
///
///     ComputePass(device, Shader::CountLumas).Writes(*counts.Target(isProtected))...
///     const std::optional<Numbers> last = counts.Next();
template <typename Numbers>
class Readback {
    static_assert(std::is_trivially_copyable_v<Numbers>);

public:
    /// `bytes`: size of the memory; the GPU may use what follows the numbers for itself.
    explicit Readback(GpuDevice& device, uint32_t bytes = sizeof(Numbers)) : memory_(device, bytes) {}

    HwSurface* Target(bool isProtected) { return memory_.Target(isProtected); }
    /// As `ReadbackMemory::Next`. Returns nothing for the first picture, protected ones, and after a failure.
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
