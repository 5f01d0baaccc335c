#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd {

/// Runs the commands of `write` as a sequence of their own.
void RunCommands(PacketWriter& writer, const std::function<void(PacketWriter&)>& write, bool wantPreamble);

/// Calls `visit` for each write to successive registers in the submitted commands.
void ForEachRegisterWrite(const sim::SentWork& sent,
                          const std::function<void(uint32_t first, std::span<const uint32_t> values)>& visit);

/// A device as the host opens it, with surfaces. Its graphics stream runs on the host's GPU.
struct DeviceStream : SurfaceBed {
    explicit DeviceStream(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    void Run(const std::function<void(PacketWriter&)>& write, bool wantPreamble = false) {
        RunCommands(writer, write, wantPreamble);
    }

    /// The values that the last submission writes to register `first` and those after it; empty if there are
    /// none.
    std::vector<uint32_t> RegistersFrom(uint32_t first) const;
    /// GPU memory from this address on.
    std::span<const uint32_t> WordsAt(uint64_t address, size_t count);

    const platform::Locked<PacketWriter> lockedWriter = device.MainWriter();
    PacketWriter& writer = *lockedWriter;
};

}  // namespace mmd
