#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/private_devices.h"

// How applications reach encoders. They make the private device `private_device::kEncoders`, with the number
// of an interface as the width of the video, and send it commands. A command is a record of the
// application's:
//
// - On Direct3D 9 it is the `data` of a `HostExtensionBlit`. Surfaces that it is about are the blit's samples
//   from the second on.
// - On Direct3D 11 the input of a `DxxDecoderExtension` is an `EncodeInput`, and its resources are the
//   surfaces.
//
// Its `function` doesn't count. Entries answer whether the interface has such a command; how it went stands
// in the command.

namespace mmd {

/// All can be reached on each GPU. Where it has no such encoder, or settings forbid it, the command that
/// makes a session answers `Failed`. GPUs are named by family and revision here.
enum class EncoderInterface : uint32_t {
    Libraries = 1,    ///< loads an encoder library for the application
    FirstH264 = 101,  ///< where `CountCodecs` finds some: h264_encoder_records.h, and what a display shows
    /// 130 from revision 80 on, 141, 142, 143 but for revisions 70 to 191, and 146:
    /// property_encoder_records.h, as are the next two and `Analysis`.
    Hevc = 102,
    H264 = 103,              ///< the same from 142 on
    DecodeEngineHevc = 106,  ///< only where the setting `HevcEncEnable` is 1; `Hevc` can do more
    Analysis = 108,          ///< as `H264`, but for 142 below revision 145. For encoders on the processor
    Simple = 104,            ///< pictures in one size, without any choices: engine_job_records.h
    Messages = 105,          ///< jobs of single engines, on Direct3D 11: the same, as is the next
    Registers = 107,
    External = 201,  ///< for applications with an encoder library of their own: external_encoder_records.h
};

/// A command's outcome.
enum class ClientStatus : uint32_t {
    Ok = 0,
    NothingYet = 1,
    /// There is no such command or property.
    Unknown = 0x40000000,
    Failed = 0x80000000,
    OutOfMemory = 0x80000001,
    InvalidArgument = 0x80000002,
    UnknownCommand = 0x80000004,
    Busy = 0x80000005,  ///< the same command may work later
    WrongVersion = 0x80000006,
    UnsupportedVersion = 0x80000007,
    ArrayTooSmall = 0x80000008,
    NotAllowed = 0x80000009,  ///< not in the session's present state
};

/// What the commands of all interfaces with sessions begin with.
struct EncodeCommand {
    uint32_t number = 0;
    uint32_t reserved4 = 0;
    uint64_t session = 0;
    ClientStatus status{};  ///< out
    uint32_t reserved20 = 0;
};
static_assert(sizeof(EncodeCommand) == 24 && offsetof(EncodeCommand, status) == 16);

struct EncodeInput {
    void* command = nullptr;
    const uint32_t* slices = nullptr;  ///< of each surface; null without any
};

}  // namespace mmd
