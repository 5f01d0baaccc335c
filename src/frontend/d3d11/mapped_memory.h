#pragma once

#include <cstdint>
#include <vector>

#include "mmd/dxx_records.h"
#include "services/status.h"

namespace mmd {

class DxxDevice;

/// Memory of the library's own that only the GPU accesses: pieces of equal size, mapped one after the other
/// to a range of GPU addresses. So a large surface fits even if no heap has enough memory in one place.
class MappedMemory {
public:
    static constexpr uint32_t kPieceBytes = 4'096'000;  ///< 1000 pages of 4 KiB

    explicit MappedMemory(const DxxDevice& device) : device_(device) {}
    MappedMemory(const MappedMemory&) = delete;
    MappedMemory& operator=(const MappedMemory&) = delete;
    ~MappedMemory();

    /// Must be called only once. After a failure there is no memory.
    Status Allocate(uint64_t bytes, const DxxPlacement& placement);

    /// Handle and address of the whole range.
    HostHandle Allocation() const { return range_.allocation; }
    uint64_t GpuAddress() const { return range_.gpuAddress; }

private:
    bool Take(uint32_t bytes, uint32_t flags, const DxxPlacement& placement, DxxMemory& memory);
    bool Map(size_t pieces);
    void Free();

    const DxxDevice& device_;
    std::vector<HostHandle> allocations_;  ///< the pieces, and then the range
    DxxMemory range_;
};

}  // namespace mmd
