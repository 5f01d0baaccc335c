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
    Performance = 5,  ///< performance of the GPU, with the setting "RealTimeMonitoring"; see below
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

// Messages of the kind `Performance` are JSON texts in ASCII, without white space. A device sends one at the
// start of each frame of its video processors, about what it has done since the last one. They go to port
// 5555 of this computer, or where the settings "RealTimeMonitorIP" and "RealTimeMonitorPort" say. Each device
// has a link of its own, which tools recognise by the port that its datagrams come from.
//
// The text has these keys, in this order; their types stand in place of the values. All are always there,
// except where a comment says when. Integers have 32 bits and a sign; 2,147,483,647 also stands for larger
// values. "frame" is how many frames of the device had ended by then. Times are in seconds: those of the CPU
// since the first one that the device has reported, and those of the GPU since its first one, which can make
// them negative. The two clocks can't be compared.
//
//     {
//       "jsonrpc": "2.0",
//       "method": "reportPerformance",
//       "id": integer,                  // number of the report, from 1 on
//       "params": {
//         "frame": integer,
//         "memory": {                   // bytes of the device's surfaces
//           "total": integer,
//           // The same bytes by use.
//           "decoder": integer,         // targets and input buffers of decoders
//           "external": integer,        // others of the application; with Direct3D 11, only those that
//                                       // other devices may use, too
//           "internal": integer,        // all others
//           // The same bytes by kind of memory.
//           "system": integer,          // system memory
//           "agp": integer,             // video memory that the CPU can access
//           "local": integer,           // any video memory
//           "nonLocal": integer,        // memory that the CPU writes and the GPU reads
//           "pciGart": integer,         // memory that both access
//           "localInvisible": integer,  // memory that only the GPU accesses
//           "other": integer            // all other memory
//         },
//         "host": [                     // moments on the CPU: the first 1,024 since the last report
//           {
//             "frame": integer,
//             "submission": integer,    // number of this "Flush", or of the next one, from 0 on
//             "id": integer,            // 0: "BeginFrame", 1: "EndFrame", 2: "Flush"
//             "timestamp": number,      // time of the CPU
//             "name": string            // what `id` stands for. "Flush": graphics commands were submitted,
//           },                          // or there were none to submit
//           ...
//         ],
//         "compute": [                  // draws and kernels that the GPU has completed, up to 1,024
//           {
//             "frame": integer,         // when the commands were written
//             "submission": integer,    // number of the "Flush" that submitted them
//             "id": integer,            // number of the event, as in thread traces; -1: the work has none
//             "begin": number,          // time of the GPU. Work of one command sequence has the same times:
//             "end": number,            // those of its last draw or kernel
//             "name": "Invalid"         // only there if `id` is -1
//           },
//           ...
//         ],
//         "completeFrame": boolean,     // false: some work is missing in "compute". It comes with a later
//                                       // report, unless its times were lost
//         "cac": {                      // only there with the setting "RealTimeCacMonitoring". Empty in the
//                                       // first report, and if the driver doesn't return these values
//           "frame": integer,
//           "total": integer,           // load of the GPU; the driver chooses the unit of all loads
//           "gpu": integer,             // load by graphics
//           "wim": integer,             // load by video
//           "sclk": integer,            // clock of the shader units, in MHz
//           "dclk": integer,            // clock of the engine that decodes, in MHz
//           "vclk": integer,            // clock of the engine that processes video, in MHz
//           "start": number,            // time of the GPU when the measurement began
//           "end": number               // time of the GPU when it ended
//         }
//       }
//     }

}  // namespace mmd
