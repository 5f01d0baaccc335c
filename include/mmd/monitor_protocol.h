#pragma once

#include <cstdint>

/// What the library sends to performance tools, in UDP datagrams. All datagrams of a link have the same size:
/// the header, then a part of the message, then zeros.
namespace mmd {

struct MonitorDatagramHeader {
    uint32_t message = 0;  ///< counts the messages of the link from 0
    uint32_t count = 0;    ///< the message's datagrams
    uint32_t index = 0;
    uint32_t bytes = 0;  ///< of the message in this datagram
};
static_assert(sizeof(MonitorDatagramHeader) == 16);

/// What a link is for. Others than these send their messages as they are.
enum class MonitorMessageKind : uint32_t {
    SystemState = 1,  ///< what "GeneratePAMessages" gives
    Second = 2,
    Fourth = 4,
    Performance = 5,  ///< what "RealTimeMonitoring" gives
    First65536 = 65537,
    Second65536 = 65538,
};

/// Messages are scrambled as 32-bit words, the last one filled up with zeros: each is XORed with the key,
/// which then grows by the step. Every message begins with the first key.
struct MonitorScramble {
    uint32_t key = 0;
    uint32_t step = 0;
};

constexpr MonitorScramble MonitorScrambleOf(MonitorMessageKind kind) {
    switch (kind) {
        case MonitorMessageKind::SystemState:
        case MonitorMessageKind::Fourth:
            return {0x6B1F3C5D, 0x1D872B41};
        case MonitorMessageKind::Second:
            return {0x2E94A7C3, 0x3F58D46B};
        case MonitorMessageKind::Performance:
            return {0x93D2E817, 0x5A3C96E5};
        case MonitorMessageKind::First65536:
            return {0xC47B590F, 0x0B65F2A9};
        case MonitorMessageKind::Second65536:
            return {0x58E60DB1, 0x7719C38D};
    }
    return {};
}

}  // namespace mmd
