#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class PacketWriter;

/// 32 entries of 16 bytes in GPU memory: the border colours of samplers. Every graphics stream tells the GPU
/// where they lie. The memory is taken on first use. The table must go while surfaces can still be released.
class GpuEntryTable {
public:
    static constexpr uint32_t kEntries = 32;
    using Entry = std::array<uint32_t, 4>;

    explicit GpuEntryTable(GpuDevice& device) : device_(device) {}

    /// Writes the table's address into the graphics stream.
    Status BindTable(PacketWriter& writer);
    /// Changes an entry for what the graphics stream holds from here on.
    Status WriteEntry(uint32_t index, const Entry& entry);

private:
    Status Allocate();

    GpuDevice& device_;
    OwnedSurface table_;
    bool isBound_ = false;  ///< in the stream that is open
};

}  // namespace mmd
