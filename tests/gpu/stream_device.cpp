/*
 * Executes command sequences on a simulated GPU without submitting them to a host. The writer
 * fills a buffer inside the GPU's chunk, commits add up how much of it is used, and a release
 * copies that part and runs it with its relocations. The copy and the reported faults stay in the
 * context, where tests can read them.
 */
#include "gpu/stream_device.h"

#include <utility>

#include "module/adapter_core.h"
#include "module/adapter_info.h"

namespace mmd {

Status StreamContext::AcquireBuffer(uint32_t count, uint32_t) {
    requestedDwords = count;
    DropBuffer();
    if (acquireStatus != Status::Ok) return acquireStatus;
    // Commands that are committed but not released stay in front: with 100 dwords used, the buffer
    // begins at byte 400 of the chunk.
    buffer_ = reinterpret_cast<uint32_t*>(stream_.chunk.bytes.data()) + used_;
    capacity_ = capacity;
    streamStart_ = reinterpret_cast<uintptr_t>(stream_.chunk.bytes.data());
    streamAddress_ = stream_.chunk.address;
    return Status::Ok;
}

/// Keeps the commands that were written since the last call for the next submission.
void StreamContext::Commit() {
    used_ += pending_;
    committed_ += pending_;  // the base class counts how much of the buffer is written
    pending_ = 0;
}

/// Runs the commands that were written since the last call, unless the test wants them to be dropped.
bool StreamContext::ReleaseBuffer() {
    ++submissions;
    if (discards) {
        used_ = 0;
        DropBuffer();
        return true;
    }
    const auto* const first = reinterpret_cast<const uint32_t*>(stream_.chunk.bytes.data());
    // The count goes back to 0, so the next buffer overwrites the chunk from its beginning. The
    // copy keeps these commands.
    dwords.assign(first, first + std::exchange(used_, 0));
    relocations = std::exchange(notes_, {});
    if (spoil) spoil(*this);
    // Commands for other engines are only recorded, and `faults` keeps its value.
    if (Kind() == EngineKind::Graphics) faults = stream_.Run(dwords, relocations);
    DropBuffer();
    return true;
}

void StreamContext::AddAllocation(const Relocation& r) {
    if (discards) return;
    // Positions count from the start of the chunk, as in the copy that is run: with 100 dwords
    // used and 5 pending, a `lowDword` of 1 becomes 106.
    const uint32_t next = used_ + pending_;
    notes_.push_back({.allocation = static_cast<uint32_t>(r.allocation),
                      .low = {r.lowValue, r.lowKind, next + r.lowDword},
                      .high = {r.highValue, r.highKind, next + r.highDword},
                      .lastValue = r.lastValue});
}

// `prepare` must run before the adapter is opened, because the engine instance of `gpu` is taken
// from the adapter's information. The writer owns the context, and `context` only refers to it.
StreamDevice::StreamDevice(const sim::Chip& chip, EngineKind kind,
                           const std::function<void(sim::Testbed&)>& prepare)
    : bed_({.chip = chip}),
      adapter_((prepare ? prepare(bed_) : void(), *bed_.OpenAdapter())),
      gpu({.family = chip.family,
           .revision = chip.revision,
           .engineInstance = adapter_.Info().Hardware().decodeInstance == 1}),
      device(adapter_),
      writer(device, std::make_unique<StreamContext>(device, kind, gpu)),
      context(static_cast<StreamContext&>(writer.Context())) {}

std::vector<sim::Fault> StreamDevice::Run(const std::function<void(PacketWriter&)>& write,
                                          bool wantPreamble) {
    writer.BeginCommands(/*dwords=*/5000, wantPreamble);
    write(writer);
    writer.EndCommands();
    writer.SubmitCommitted();
    return context.faults;
}

// The plane is a single row, and its pitch counts elements, not bytes: 256 words take 1024 bytes.
HwSurface StreamDevice::CreatePlane(uint32_t words) {
    const sim::Allocation memory = gpu.Allocate(words * sizeof(uint32_t));
    HwSurface plane(device);
    plane.width = plane.pitch = words;
    plane.height = plane.paddedHeight = 1;
    plane.bytesPerElement = sizeof(uint32_t);
    plane.allocation = memory.id;
    plane.gpuBase = memory.address;
    plane.cpuAddress = memory.bytes.data();
    return plane;
}

std::span<uint32_t> WordsOf(const HwSurface& plane) {
    return {reinterpret_cast<uint32_t*>(plane.cpuAddress), plane.width};
}

}  // namespace mmd
