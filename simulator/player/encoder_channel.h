#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "simulator/host/dx11_device.h"
#include "simulator/host/dx9_device.h"

namespace sim {

/// Sends an application's commands to one of the library's private encoder interfaces, on Direct3D 9 or 11.
class EncoderChannel {
public:
    EncoderChannel(Dx9Device& device, uint32_t interfaceId);
    EncoderChannel(Dx11Device& device, uint32_t interfaceId);
    EncoderChannel(const EncoderChannel&) = delete;
    EncoderChannel& operator=(const EncoderChannel&) = delete;
    ~EncoderChannel();

    /// False if the library has no such interface.
    explicit operator bool() const { return send_ != nullptr; }
    /// Returns what the host's entry returns. The encoder's own status is in the command's record.
    uint32_t Send(void* command, std::span<const SurfaceHandle> surfaces) const;

    /// Direct3D 9: the host's handle of the interface.
    mmd::HostHandle Extension() const { return extension_; }

private:
    std::function<uint32_t(void* command, std::span<const SurfaceHandle> surfaces)> send_;
    std::function<void()> close_;
    mmd::HostHandle extension_ = 0;
    mmd::Ticket decoder_{};  ///< Direct3D 11: applications reach encoders as a decoder
};

}  // namespace sim
