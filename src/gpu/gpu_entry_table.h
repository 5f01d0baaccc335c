#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "services/status.h"

namespace mmd {

class MmdDeviceBase;
class VideoSurface;

/// 32 entries of 16 bytes in GPU memory: the border colours of samplers. Every graphics stream tells the GPU
/// where they lie. The memory is taken on first use.
class GpuEntryTable {
public:
    static constexpr uint32_t kEntries = 32;
    using Entry = std::array<uint32_t, 4>;

    explicit GpuEntryTable(MmdDeviceBase& device);
    GpuEntryTable(const GpuEntryTable&) = delete;
    GpuEntryTable& operator=(const GpuEntryTable&) = delete;
    ~GpuEntryTable();

    /// Writes the table's address into the graphics stream.
    Status BindTable();
    /// Changes an entry from the graphics stream on.
    Status WriteEntry(uint32_t index, const Entry& entry);
    /// Gives the memory back; the device calls it while surfaces can still be released.
    void ReleaseHeldAllocation();

private:
    Status Allocate();

    MmdDeviceBase& device_;
};

}  // namespace mmd
