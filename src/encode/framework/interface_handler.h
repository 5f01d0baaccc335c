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

/// The status that the application gets for a result of the library.
inline ClientStatus ClientStatusOf(Status status) {
    if (status == Status::Ok) return ClientStatus::Ok;
    return status == Status::Busy ? ClientStatus::Busy : ClientStatus::Failed;
}

/// Executes the commands of one encoder interface. Applications choose an interface by its number
/// (`EncoderInterface`); each has commands and records of its own. Destruction closes the open sessions.
class InterfaceHandler {
public:
    /// Creates the handler for an `EncoderInterface`. Null if the number isn't one.
    static std::unique_ptr<InterfaceHandler> Create(GpuDevice& device, uint32_t interfaceId);

    InterfaceHandler() = default;
    InterfaceHandler(const InterfaceHandler&) = delete;
    InterfaceHandler& operator=(const InterfaceHandler&) = delete;
    virtual ~InterfaceHandler() = default;

    /// Executes the command in the application's record `command` and writes its status there. `surfaces`:
    /// those that came with it. Returns false if the interface has no such command.
    virtual bool Execute(ClientRecord command, std::span<VideoSurface* const> surfaces) = 0;
};

}  // namespace mmd
