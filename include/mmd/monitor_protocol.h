#pragma once

#include <cstdint>

/// Messages of the library to performance tools, as UDP datagrams. A link has one `MonitorMessageKind`, and
/// all its datagrams have the same size: the header, a part of the message, and zeros.
namespace mmd {

/// The start of each datagram.
struct MonitorDatagramHeader {
    uint32_t message = 0;  ///< number of the message, counted from 0 on each link
    uint32_t count = 0;    ///< datagrams of the message
    uint32_t index = 0;    ///< of this datagram in the message, from 0 on
    uint32_t bytes = 0;    ///< bytes of the message in this datagram
};
static_assert(sizeof(MonitorDatagramHeader) == 16);

/// What the messages of a link are about. Kinds without a comment are known to tools only. Messages of other
/// kinds aren't scrambled.
enum class MonitorMessageKind : uint32_t {
    SystemState = 1,  ///< state of the video features, with the setting "GeneratePAMessages"
    Second = 2,
    Fourth = 4,
    Performance = 5,  ///< performance of the GPU, with the setting "RealTimeMonitoring"
    First65536 = 65537,
    Second65536 = 65538,
};

/// How messages are scrambled: each 32-bit value is XORed with `key`, which then grows by `step`. Every
/// message begins with the first key; zeros fill up its last value.
struct MonitorScramble {
    uint32_t key = 0;
    uint32_t step = 0;
};

/// Key and step for a kind of messages; both 0 if they aren't scrambled.
constexpr MonitorScramble MonitorScrambleOf(MonitorMessageKind kind) {
    switch (kind) {
        case MonitorMessageKind::SystemState:
        case MonitorMessageKind::Fourth: return {0x6B1F3C5D, 0x1D872B41};
        case MonitorMessageKind::Second: return {0x2E94A7C3, 0x3F58D46B};
        case MonitorMessageKind::Performance: return {0x93D2E817, 0x5A3C96E5};
        case MonitorMessageKind::First65536: return {0xC47B590F, 0x0B65F2A9};
        case MonitorMessageKind::Second65536: return {0x58E60DB1, 0x7719C38D};
    }
    return {};
}

}  // namespace mmd
