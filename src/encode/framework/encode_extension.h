#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "encode/framework/client_record.h"
#include "mmd/private_devices.h"

namespace mmd {

class MmdDeviceBase;
class VideoSurface;

/// A command's outcome, which the application finds in its record.
enum class ClientStatus : uint32_t {
    Ok = 0,
    NothingYet = 1,
    /// There is no such command or property.
    Unknown = 0x40000000,
    Failed = 0x80000000,
    OutOfMemory = 0x80000001,
    InvalidArgument = 0x80000002,
    UnknownCommand = 0x80000004,
    Busy = 0x80000005,
    WrongVersion = 0x80000006,
    UnsupportedVersion = 0x80000007,
    ArrayTooSmall = 0x80000008,
    NotAllowed = 0x80000009,
};

/// An encoder interface of its own numbers and records. The destructor ends what the application has left.
class EncodeExtension {
public:
    /// Null when there is no such interface.
    static std::unique_ptr<EncodeExtension> Create(MmdDeviceBase& device, uint32_t interfaceId);

    EncodeExtension() = default;
    EncodeExtension(const EncodeExtension&) = delete;
    EncodeExtension& operator=(const EncodeExtension&) = delete;
    virtual ~EncodeExtension() = default;

    /// Carries a command out and answers in its record. False when the interface has no such command.
    virtual bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) = 0;
};

}  // namespace mmd
