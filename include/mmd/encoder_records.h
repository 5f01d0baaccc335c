#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/private_devices.h"

// How applications reach encoders. They make the private device `private_device::kEncoders`, with the number
// of an `EncoderInterface` as the width of the video, and send it commands. A command is a record of the
// application's:
//
// - On Direct3D 9 it is the `data` of a `HostExtensionBlit`. Surfaces that it is about are the blit's samples
//   from the second on.
// - On Direct3D 11 the input of a `DxxDecoderExtension` is an `EncodeInput`, and its resources are the
//   surfaces.
//
// The `function` of the call is ignored. The host's entry returns an error only if the interface has no such
// command; otherwise the outcome is in the command's `status`.

namespace mmd {

/// The encoders, and the headers with their commands. Each interface can be reached on each GPU. If the GPU
/// has no such encoder, or settings forbid it, the command that creates a session returns `Failed`. GPUs are
/// given by family and revision.
enum class EncoderInterface : uint32_t {
    Libraries = 1,  ///< loads an encoder library for the application
    /// GPUs for which `CountCodecs` isn't 0: h264_encoder_records.h; also encodes what a display shows
    /// (display_encoder_records.h).
    FirstH264 = 101,
    /// Family 130 from revision 80 on, 141, 142, 143 except revisions 70 to 191, and 146:
    /// property_encoder_records.h, as are the next two and `Analysis`.
    Hevc = 102,
    H264 = 103,  ///< the same GPUs from family 142 on
    /// HEVC on a decode engine; only if the setting `HevcEncEnable` is 1. `Hevc` can do more.
    DecodeEngineHevc = 106,
    /// Finds motion and costs of pictures for encoders on the CPU; GPUs of `H264`, but not 142 below revision
    /// 145.
    Analysis = 108,
    Simple = 104,    ///< encodes pictures of one size, without further choices: engine_job_records.h
    Messages = 105,  ///< jobs of single engines, Direct3D 11 only: engine_job_records.h, as is the next one
    Registers = 107,
    External = 201,  ///< for applications with an encoder library of their own: external_encoder_records.h
};

/// The outcome of a command.
enum class ClientStatus : uint32_t {
    Ok = 0,
    NothingYet = 1,        ///< there is no result yet: ask again later
    Unknown = 0x40000000,  ///< there is no such command or property
    Failed = 0x80000000,
    OutOfMemory = 0x80000001,
    InvalidArgument = 0x80000002,
    UnknownCommand = 0x80000004,
    Busy = 0x80000005,  ///< not at this moment: the same command may succeed later
    WrongVersion = 0x80000006,
    UnsupportedVersion = 0x80000007,
    ArrayTooSmall = 0x80000008,  ///< the application's array has too few entries
    NotAllowed = 0x80000009,     ///< not in the session's present state
};

/// The start of each command of an interface with sessions.
struct EncodeCommand {
    uint32_t number = 0;  ///< command, by the interface's numbers
    uint32_t reserved4 = 0;
    uint64_t session = 0;   ///< handle that the command which has created the session returned
    ClientStatus status{};  ///< out
    uint32_t reserved20 = 0;
};
static_assert(sizeof(EncodeCommand) == 24 && offsetof(EncodeCommand, status) == 16);

/// Direct3D 11: how a command is passed. Its surfaces are the call's resources.
struct EncodeInput {
    void* command = nullptr;           ///< address of the command
    const uint32_t* slices = nullptr;  ///< slice of each resource; may be null if there are no resources
};

}  // namespace mmd
