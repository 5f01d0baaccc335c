#pragma once

#include <array>
#include <cstdint>

#include "mmd/host_interface.h"

namespace mmd {

class GpuDevice;
enum class HeapType : uint32_t;

/// The host's heaps for a surface, by the host's numbers, the preferred one first.
struct HeapPreference {
    uint32_t count = 0;
    std::array<uint32_t, HostCreateRecord::kHeaps> heaps{};
};

/// Decides in which of the host's heaps a device's surfaces are allocated.
class HeapTypeModule {
public:
    explicit HeapTypeModule(const GpuDevice& device) : device_(device) {}

    /// The type for surfaces that don't ask for one.
    HeapType DefaultHeapType() const;
    /// Returns the heaps for a type. On GPUs whose surfaces lie in system memory, all types but `HostsChoice`
    /// get the heaps for uploads, unless `isFixed` is set or the setting for that is off.
    HeapPreference GetHeapPreference(HeapType heapType, bool isFixed = false) const;

private:
    const GpuDevice& device_;
};

}  // namespace mmd
