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
/// value changes with each request while `bed` exists.
inline std::shared_ptr<const DriverClocks> WatchClocks(sim::Testbed& bed) {
    constexpr uint32_t kEngineMessage = 0x00400160, kGraphics = 0, kClockRequest = 1;
    constexpr size_t kEngine = 36, kKind = 40, kEngineClock = 52, kMemoryClock = 56;  // offsets
    const auto clocks = std::make_shared<DriverClocks>();
    bed.faults.Reply(kEngineMessage, [clocks](std::span<const std::byte> request, std::span<std::byte>) {
        const auto word = [&](size_t offset) {
            uint32_t value = 0;
            std::memcpy(&value, &request[offset], sizeof(value));
            return value;
        };
        if (word(kEngine) == kGraphics && word(kKind) == kClockRequest)
            *clocks = {word(kEngineClock), word(kMemoryClock)};
        return 0u;
    });
    return clocks;
}
