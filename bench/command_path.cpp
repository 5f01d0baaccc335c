/*
 * Measures the CPU time that it takes to write GPU commands into a buffer and to submit them to a
 * host that ignores them. IdleContext gives the packet writer the same block of memory again and
 * again, and Bench puts writer, context and device together on a simulated adapter.
 * CommandRegisterRange fills that block packet by packet and then starts over, and CommandCopy
 * does the bare memory copies for comparison. CommandSequence goes through a whole small draw,
 * from beginning to submission.
 */
#include <benchmark/benchmark.h>
#include <cstring>
#include <memory>
#include <vector>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace {

using namespace mmd;

constexpr size_t kRegisters = 1000;
constexpr size_t kPackets = 8;  // fit into the command buffer
// Each packet has two words ahead of its 1000 values, so eight of them take 8 * 1002 = 8016 words.
constexpr size_t kCapacity = kPackets * (kRegisters + 2);

/// A host that accepts all commands and does nothing.
class IdleContext : public GpuJobContext {
public:
    explicit IdleContext(GpuDevice& device) : GpuJobContext(device, EngineKind::Graphics) {}

    Status Open(const EngineRequest&, EngineStream&) override { return Status::Ok; }
    void Close(const EngineStream&) override {}
    // Ignores the requested sizes and offers the whole memory from its start, so each new buffer
    // overwrites the last one.
    Status AcquireBuffer(uint32_t, uint32_t) override {
        DropBuffer();
        buffer_ = memory_.data();
        capacity_ = kCapacity;
        return Status::Ok;
    }
    void Commit() override { pending_ = 0; }
    bool ReleaseBuffer() override {
        DropBuffer();
        return true;
    }
    uint32_t Room() override { return kCapacity; }
    void AddAllocation(const Relocation&) override {}
    void AddMarker(uint32_t) override {}
    void FlushEngineValues() override {}
    uint32_t SetWorkload(const EngineStream&, uint32_t) const override { return 0; }
    uint32_t ClearWorkload(const EngineStream&) const override { return 0; }
    Status QueryEngineWords(uint32_t&, uint32_t&) const override { return Status::Ok; }
    uint32_t SendEscape(uint32_t, std::span<const std::byte>, std::span<std::byte>) const override {
        return 0;
    }

private:
    // The buffer pointer of the base class points into this vector, so it must not be resized.
    std::vector<uint32_t> memory_ = std::vector<uint32_t>(kCapacity);
};

struct Device : GpuDevice {
    using GpuDevice::GpuDevice;
    uint32_t Escape(uint32_t, std::span<const std::byte>, std::span<std::byte>, EscapeOptions) override {
        return 1;
    }
};

// The order of the members matters: each is built from those above it, and the writer is destroyed
// before the device and the testbed that it uses.
struct Bench {
    sim::Testbed bed{{.chip = sim::kChip143}};
    AdapterCore& adapter = *bed.OpenAdapter();
    Device device{adapter};
    std::unique_ptr<PacketWriter> writer =
        std::make_unique<PacketWriter>(device, std::make_unique<IdleContext>(device));
};

/// For comparison with CommandRegisterRange: writes the same bytes to the same places directly.
void CommandCopy(benchmark::State& state) {
    std::vector<uint32_t> values(kRegisters, 1), memory(kCapacity);
    size_t packet = 0;
    for (auto _ : state) {
        // Packet 3 starts at word 3 * 1002 = 3006, and its values at 3008.
        std::memcpy(memory.data() + packet * (kRegisters + 2) + 2, values.data(),
                    kRegisters * sizeof(uint32_t));
        benchmark::ClobberMemory();
        packet = (packet + 1) % kPackets;
    }
}
BENCHMARK(CommandCopy);

void CommandRegisterRange(benchmark::State& state) {
    Bench bench;
    PacketWriter& writer = *bench.writer;
    const std::vector<uint32_t> values(kRegisters, 1);
    writer.BeginCommands(kCapacity, false);
    size_t packet = 0;
    for (auto _ : state) {
        writer.SetContextRegRange(0xA000, values);
        benchmark::ClobberMemory();
        // After the eighth packet the buffer is full. Aborting drops the commands without
        // submitting them, and this cost is spread over eight iterations.
        if (++packet < kPackets) continue;
        packet = 0;
        writer.AbortCommands();
        writer.BeginCommands(kCapacity, false);
    }
    // The loop can stop with a partly filled buffer, so the commands are still open here.
    writer.AbortCommands();
}
BENCHMARK(CommandRegisterRange);

/// A small draw, including all state that is set for it.
void CommandSequence(benchmark::State& state) {
    Bench bench;
    PacketWriter& writer = *bench.writer;
    for (auto _ : state) {
        // Asks for less than the 8016 words that the context has.
        writer.BeginCommands(5000, true);
        writer.SetContextReg(0xA206, 768);
        writer.SetPrimitiveType(17);
        writer.WriteIndexType();
        writer.WriteDrawIndexAuto(4);
        writer.EndCommands();
        writer.SubmitCommitted();
    }
}
BENCHMARK(CommandSequence);

}  // namespace
