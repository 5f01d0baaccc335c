#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd {

/// A device as the host opens it, surfaces and all. Its graphics stream runs on the host's GPU.
class DeviceStream {
public:
    explicit DeviceStream(const sim::Chip& chip) : bed({.chip = chip}) {}

    /// Runs `write` as a sequence of its own.
    void Run(const std::function<void(PacketWriter&)>& write, bool wantPreamble = false);

    /// What the last submission sets a register and its neighbours to; empty when it doesn't.
    std::vector<uint32_t> RegistersFrom(uint32_t first) const;
    std::span<const uint32_t> WordsAt(uint64_t address, size_t count);

    sim::Testbed bed;
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    PacketWriter& writer = *device.MainWriter();
};

}  // namespace mmd
