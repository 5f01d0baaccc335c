#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "encode/framework/client_record.h"
#include "mmd/encoder_records.h"

namespace mmd {

class MmdDeviceBase;
class VideoSurface;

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
