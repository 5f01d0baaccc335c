#pragma once

#include <cstdint>
#include <span>

#include "mmd/capability_record.h"

namespace mmd {

struct GpuFacts;

/// Finds out which use cases of a table a GPU can run. If some are for the GPU's device id or for the maker
/// of its board, the table's general use cases don't count.
class RecordMatch {
public:
    RecordMatch(std::span<const CapabilityRecord> table, const GpuFacts& gpu);

    /// Whether GPU, board and operating system are those that the use case is for.
    bool IsForHardware(const CapabilityRecord& record) const;
    /// Whether the memory bus is wide enough.
    bool HasMemoryWidth(const CapabilityRecord& record) const;
    /// Whether the GPU's clocks are high enough, within 2.5 %, and the memory has the right type.
    bool HasClocks(const CapabilityRecord& record) const;
    /// Like `HasClocks`, but any memory will do that has the same bandwidth.
    bool HasBandwidth(const CapabilityRecord& record) const;

private:
    bool IsForPlatform(const ModePart& mode) const;
    bool IsForSystem(uint32_t mask) const;
    bool IsForMemoryType(const ModePart& mode) const;

    const GpuFacts& gpu_;
    bool hasOwnDevice_;     ///< the table has use cases for the GPU's device id
    bool hasOwnSubvendor_;  ///< the table has use cases for the maker of the board
};

}  // namespace mmd
