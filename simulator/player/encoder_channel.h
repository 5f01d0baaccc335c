#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "simulator/host/dx11_device.h"
#include "simulator/host/dx9_device.h"

namespace sim {

/// The way of an application's commands to one of the private encoder interfaces, through either host.
class EncoderChannel {
public:
    EncoderChannel(Dx9Device& device, uint32_t interfaceId);
    EncoderChannel(Dx11Device& device, uint32_t interfaceId);
    EncoderChannel(const EncoderChannel&) = delete;
    EncoderChannel& operator=(const EncoderChannel&) = delete;
    ~EncoderChannel();

    /// False when the library has no such interface.
    explicit operator bool() const { return send_ != nullptr; }
    /// What the host's entry answers; everything else stands in the command's record.
    uint32_t Send(void* command, std::span<const SurfaceHandle> surfaces) const;

    /// The host's name for the interface, on Direct3D 9.
    mmd::HostHandle Extension() const { return extension_; }

private:
    std::function<uint32_t(void* command, std::span<const SurfaceHandle> surfaces)> send_;
    std::function<void()> close_;
    mmd::HostHandle extension_ = 0;
    mmd::Ticket decoder_{};  ///< on Direct3D 11, where encoders come in the place of a decoder
};

}  // namespace sim
