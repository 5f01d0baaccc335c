#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <utility>

#include "simulator/host/testbed.h"

/// Engine and memory clock in units of 10 kHz.
using DriverClocks = std::pair<uint32_t, uint32_t>;

/// The engine and memory clock that the library last requested from the driver for graphics and video. The
/// record is updated while `bed` runs.
inline std::shared_ptr<const DriverClocks> WatchClocks(sim::Testbed& bed) {
    constexpr uint32_t kEngineMessage = 0x00400160, kGraphics = 0, kWish = 1;
    const auto clocks = std::make_shared<DriverClocks>();
    bed.faults.Reply(kEngineMessage, [clocks](std::span<const std::byte> request, std::span<std::byte>) {
        const auto word = [&](size_t offset) {
            uint32_t value = 0;
            std::memcpy(&value, &request[offset], sizeof(value));
            return value;
        };
        if (word(36) == kGraphics && word(40) == kWish) *clocks = {word(52), word(56)};
        return 0u;
    });
    return clocks;
}
