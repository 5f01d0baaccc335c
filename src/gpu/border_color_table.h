#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class PacketWriter;

/// The border colours of samplers: 32 entries in GPU memory, four floats each. A sampler's descriptor says
/// which one it uses. The memory is made on first use, and must be released while surfaces still can be.
class BorderColorTable {
public:
    static constexpr uint32_t kEntries = 32;
    using Entry = std::array<uint32_t, 4>;  ///< the bits of the four floats

    explicit BorderColorTable(GpuDevice& device) : device_(device) {}

    /// Tells the GPU where the table is. Every graphics stream begins with it.
    Status BindTable(PacketWriter& writer);
    /// Sets an entry, for the commands that follow in the graphics stream.
    Status WriteEntry(uint32_t index, const Entry& entry);

private:
    /// Makes the table's memory, unless it exists.
    Status Allocate();

    GpuDevice& device_;
    OwnedSurface table_;
    bool isBound_ = false;  ///< the open stream has the table's address
};

}  // namespace mmd
