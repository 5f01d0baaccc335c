#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "gpu/gpu_variant.h"
#include "gpu/hw_surface.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/gpu_job_context.h"
#include "simulator/gpu/gpu_stream.h"
#include "simulator/host/testbed.h"

namespace mmd {

/// A context without a host. Released commands run at once on a simulated GPU, with their relocations.
class StreamContext : public GpuJobContext {
public:
    StreamContext(GpuDevice& device, EngineKind kind, sim::GpuStream& stream)
        : GpuJobContext(device, kind), stream_(stream) {}

    uint32_t capacity = 0x10000;  ///< dwords of a buffer
    Status acquireStatus = Status::Ok;
    uint32_t requestedDwords = 0;          ///< of the last buffer
    uint32_t submissions = 0;              ///< so far
    std::vector<uint32_t> markers{};       ///< fence markers, so far
    std::vector<uint64_t> registerTags{};  ///< a bit for each tagged pass, for each submission
    bool discards = false;                 ///< released commands are dropped
    /// The last submission, and the faults that the GPU has reported for it.
    std::vector<uint32_t> dwords{};
    std::vector<sim::Relocation> relocations{};
    std::vector<sim::Fault> faults{};
    /// Changes a submission before the GPU gets it.
    std::function<void(StreamContext&)> spoil{};

    Status Open(const EngineRequest&, EngineStream&) override { return Status::Ok; }
    void Close(const EngineStream&) override {}
    Status AcquireBuffer(uint32_t count, uint32_t) override;
    void Commit() override;
    bool ReleaseBuffer() override;
    uint32_t Room() override { return capacity; }
    void AddAllocation(const Relocation& relocation) override;
    void AddMarker(uint32_t value) override { markers.push_back(value); }
    void FlushEngineValues() override {}
    uint32_t SetWorkload(const EngineStream&, uint32_t) const override { return 0; }
    uint32_t ClearWorkload(const EngineStream&) const override { return 0; }
    Status QueryEngineWords(uint32_t&, uint32_t&) const override { return Status::Ok; }
    uint32_t SendEscape(uint32_t, std::span<const std::byte>, std::span<std::byte>) const override {
        return 0;
    }
    void SendPassTags(uint64_t tag) override {
        if (!discards) registerTags.push_back(tag);
    }

private:
    sim::GpuStream& stream_;
    uint32_t used_ = 0;  // dwords that aren't released yet
    std::vector<sim::Relocation> notes_{};
};

/// A simulated GPU, a device that knows its model, and a writer for one of its engines.
class StreamDevice {
    struct Device : GpuDevice {
        using GpuDevice::GpuDevice;
        uint32_t Escape(uint32_t, std::span<const std::byte>, std::span<std::byte>, EscapeOptions) override {
            return 1;
        }
    };

    sim::Testbed bed_;
    AdapterCore& adapter_;

public:
    /// `prepare` may change the host's description of the GPU.
    explicit StreamDevice(const sim::Chip& chip, EngineKind kind = EngineKind::Graphics,
                          const std::function<void(sim::Testbed&)>& prepare = {});

    sim::GpuStream gpu;
    Device device;
    PacketWriter writer;
    StreamContext& context;

    /// Runs the commands of `write` as a sequence of their own.
    std::vector<sim::Fault> Run(const std::function<void(PacketWriter&)>& write, bool wantPreamble = false);

    /// Creates a plane in new memory.
    HwSurface CreatePlane(uint32_t words);
};

/// The contents of a plane, as the GPU has written them.
std::span<uint32_t> WordsOf(const HwSurface& plane);

}  // namespace mmd
