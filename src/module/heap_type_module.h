#pragma once

#include <array>
#include <cstdint>

#include "mmd/host_interface.h"

namespace mmd {

class MmdDeviceBase;
enum class HeapType : uint32_t;
struct AllocationDesc;

/// The host's heaps for a surface, the preferred one first.
struct HeapPreference {
    uint32_t count = 0;
    std::array<uint32_t, HostCreateRecord::kHeaps> heaps{};
};

/// Decides in which of the host's heaps a device's surfaces go.
class HeapTypeModule {
public:
    explicit HeapTypeModule(MmdDeviceBase& device) : device_(device) {}

    /// Some GPUs have all surfaces of the library in one kind of heap, unless a setting forbids it.
    HeapType OverrideHeapType(HeapType heapType) const;
    HeapPreference GetHeapPreference(HeapType heapType) const;
    /// Writes the heaps for `heapType` into the record for the host.
    void SetHeapPreference(HeapType heapType, AllocationDesc& desc) const;

private:
    MmdDeviceBase& device_;
};

}  // namespace mmd
