#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "simulator/gpu/gpu.h"

namespace sim {

/// A simulated GPU without a host, to test code that writes command buffers: it runs dwords with their
/// references, changes memory and returns faults.
class GpuStream {
public:
    explicit GpuStream(const GpuModel& model = {}) : gpu(model), chunk(gpu.GetMemory().Allocate(0x40000)) {}

    Gpu gpu;
    /// Memory from which the dwords run. Code that needs the address of its own command buffer gets this one.
    /// It may also write here directly, and pass that memory to `Run`.
    const Allocation chunk;

    Allocation Allocate(uint64_t bytes);

    /// Runs the dwords, at most 65,536, as one submission, and returns its faults.
    std::vector<Fault> Run(std::span<const uint32_t> dwords, std::vector<Relocation> relocations = {},
                           Engine engine = Engine::Graphics);

    /// Returns a submission that may access everything allocated here, to read descriptors as a GPU program
    /// would: `ReadImage(stream.Touch(), words)`. It is valid until the next call, and reports to `faults`.
    Work& Touch(std::span<const uint32_t> dwords = {}, Engine engine = Engine::Graphics);
    FaultLog faults;

private:
    Submission Put(std::span<const uint32_t> dwords, Engine engine);

    std::vector<uint32_t> allocated_;
    std::unique_ptr<Work> touching_;
};

inline std::vector<Fault> NoFaults() { return {}; }

/// A reference that only keeps the allocation in memory, without an address in the commands.
inline Relocation InUse(const Allocation& allocation) {
    return {.allocation = allocation.id, .low = {0, 149, 0}};
}

std::vector<FaultKind> KindsOf(const std::vector<Fault>& faults);

}  // namespace sim
