#pragma once

#include <array>
#include <cstdint>

#include "mmd/host_interface.h"

namespace mmd {

class GpuDevice;
enum class HeapType : uint32_t;

/// The host's heaps for a surface, the preferred one first.
struct HeapPreference {
    uint32_t count = 0;
    std::array<uint32_t, HostCreateRecord::kHeaps> heaps{};
};

/// Decides in which of the host's heaps a device's surfaces go.
class HeapTypeModule {
public:
    explicit HeapTypeModule(const GpuDevice& device) : device_(device) {}

    /// For surfaces that nobody has a wish for.
    HeapType DefaultHeapType() const;
    /// Some GPUs have all surfaces in one kind of heap, unless a setting forbids it or `isFixed`.
    HeapPreference GetHeapPreference(HeapType heapType, bool isFixed = false) const;

private:
    const GpuDevice& device_;
};

}  // namespace mmd
