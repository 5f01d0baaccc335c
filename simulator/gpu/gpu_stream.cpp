/*
 * Puts dwords into one fixed chunk of GPU memory and describes them as a submission, which `Run`
 * gives to the GPU and `Touch` turns into work that no engine runs.
 */
#include "simulator/gpu/gpu_stream.h"

#include <cstring>
#include <utility>

namespace sim {

Allocation GpuStream::Allocate(uint64_t bytes) {
    const Allocation allocation = gpu.GetMemory().Allocate(bytes);
    allocated_.push_back(allocation.id);
    return allocation;
}

Submission GpuStream::Put(std::span<const uint32_t> dwords, Engine engine) {
    // Uses `memmove` since the dwords may already be in the chunk. An empty span may have a null
    // pointer, which mustn't be passed on.
    if (!dwords.empty()) std::memmove(chunk.bytes.data(), dwords.data(), dwords.size_bytes());
    Submission submission;
    submission.engine = engine;
    submission.address = submission.streamAddress = chunk.address;
    submission.dwords = uint32_t(dwords.size());
    return submission;
}

std::vector<Fault> GpuStream::Run(std::span<const uint32_t> dwords, std::vector<Relocation> relocations,
                                  Engine engine) {
    Submission submission = Put(dwords, engine);
    submission.relocations = std::move(relocations);
    gpu.Submit(std::move(submission));
    return gpu.TakeFaults();
}

Work& GpuStream::Touch(std::span<const uint32_t> dwords, Engine engine) {
    Submission submission = Put(dwords, engine);
    for (const uint32_t id : allocated_)
        submission.relocations.push_back({.allocation = id, .low = {0, 149, 0}});
    // The GPU's numbers start at 1, so 0 can't be confused with a real submission.
    touching_ = std::make_unique<Work>(gpu.GetModel(), gpu.GetMemory(), faults, 0, std::move(submission));
    return *touching_;
}

std::vector<FaultKind> KindsOf(const std::vector<Fault>& faults) {
    std::vector<FaultKind> kinds;
    for (const Fault& fault : faults) kinds.push_back(fault.kind);
    return kinds;
}

}  // namespace sim
