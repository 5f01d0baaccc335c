#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "simulator/gpu/gpu.h"

namespace sim {

/// A GPU without a host, for tests of whatever writes command buffers: dwords and notes about addresses go
/// in, memory changes, faults come out.
///
///     GpuStream stream({.family = 143, .revision = 0});
///     const Allocation target = stream.Allocate(4096);
///     EXPECT_EQ(stream.Run(dwords, {{.allocation = target.id, .low = {...}, .high = {...}}}), NoFaults());
class GpuStream {
public:
    explicit GpuStream(const GpuModel& model = {}) : gpu(model), chunk(gpu.GetMemory().Allocate(0x40000)) {}

    Gpu gpu;
    /// Where the dwords lie when they run. Code that asks for the stream's own address gets this one; it may
    /// also write its dwords here itself and pass them to Run.
    const Allocation chunk;

    Allocation Allocate(uint64_t bytes);

    /// Runs the dwords, at most 65,536, as one submission.
    std::vector<Fault> Run(std::span<const uint32_t> dwords, std::vector<Relocation> relocations = {},
                           Engine engine = Engine::Graphics);

    /// For reading descriptors as a GPU program would: ReadImage(stream.Touch(), words). May touch all that
    /// was allocated here. Lives until the next call; its faults are in `faults`.
    Work& Touch(std::span<const uint32_t> dwords = {}, Engine engine = Engine::Graphics);
    FaultLog faults;

private:
    Submission Put(std::span<const uint32_t> dwords, Engine engine);

    std::vector<uint32_t> allocated_;
    std::unique_ptr<Work> touching_;
};

inline std::vector<Fault> NoFaults() { return {}; }

/// A reference that names no field: the allocation is only in use.
inline Relocation InUse(const Allocation& allocation) {
    return {.allocation = allocation.id, .low = {0, 149, 0}};
}

std::vector<FaultKind> KindsOf(const std::vector<Fault>& faults);

}  // namespace sim
