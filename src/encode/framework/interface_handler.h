#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "encode/framework/client_record.h"
#include "mmd/encoder_records.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class VideoSurface;

inline ClientStatus ClientStatusOf(Status status) {
    if (status == Status::Ok) return ClientStatus::Ok;
    return status == Status::Busy ? ClientStatus::Busy : ClientStatus::Failed;
}

/// An encoder interface of its own numbers and records. The destructor ends what the application has left.
class InterfaceHandler {
public:
    /// Null when there is no such interface.
    static std::unique_ptr<InterfaceHandler> Create(GpuDevice& device, uint32_t interfaceId);

    InterfaceHandler() = default;
    InterfaceHandler(const InterfaceHandler&) = delete;
    InterfaceHandler& operator=(const InterfaceHandler&) = delete;
    virtual ~InterfaceHandler() = default;

    /// Carries a command out and answers in its record. False when the interface has no such command.
    virtual bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) = 0;
};

}  // namespace mmd
