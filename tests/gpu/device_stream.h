#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd {

/// Runs `write` as a sequence of its own.
void RunCommands(PacketWriter& writer, const std::function<void(PacketWriter&)>& write, bool wantPreamble);

/// What was sent to the GPU sets these registers, one behind the other.
void ForEachRegisterWrite(const sim::SentWork& sent,
                          const std::function<void(uint32_t first, std::span<const uint32_t> values)>& visit);

/// A device as the host opens it, surfaces and all. Its graphics stream runs on the host's GPU.
struct DeviceStream : SurfaceBed {
    explicit DeviceStream(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    void Run(const std::function<void(PacketWriter&)>& write, bool wantPreamble = false) {
        RunCommands(writer, write, wantPreamble);
    }

    /// What the last submission sets a register and its neighbours to; empty when it doesn't.
    std::vector<uint32_t> RegistersFrom(uint32_t first) const;
    std::span<const uint32_t> WordsAt(uint64_t address, size_t count);

    const platform::Locked<PacketWriter> lockedWriter = device.MainWriter();
    PacketWriter& writer = *lockedWriter;
};

}  // namespace mmd
