#pragma once

#include <cstdint>
#include <span>

#include "mmd/capability_record.h"

namespace mmd {

struct GpuFacts;

/// Tells which records of one table are for a GPU. A table that names the GPU's device or the maker of its
/// board is meant for these alone: its general records count no more.
class RecordMatch {
public:
    RecordMatch(std::span<const CapabilityRecord> table, const GpuFacts& gpu);

    /// The GPU, its memory and the system are as the record wants them.
    bool IsForHardware(const CapabilityRecord& record) const;
    bool HasMemoryWidth(const CapabilityRecord& record) const;
    /// With a little tolerance.
    bool HasClocks(const CapabilityRecord& record) const;
    /// The present engine clock, and as much bandwidth as the record's memory would have.
    bool HasBandwidth(const CapabilityRecord& record) const;

private:
    bool IsForPlatform(const ModePart& mode) const;
    bool IsForSystem(uint32_t mask) const;
    bool IsForMemoryType(const ModePart& mode) const;

    const GpuFacts& gpu_;
    bool namesDevice_;
    bool namesSubvendor_;
};

}  // namespace mmd
