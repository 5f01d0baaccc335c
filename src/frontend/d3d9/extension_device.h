#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mmd/extension_records.h"
#include "module/hosted_object.h"

namespace mmd {

class Dx9VideoSurface;
class Dx9GpuDevice;
class VideoSurface;

/// What an application creates through the host's entries for video processors: a processor, or a private
/// device that takes commands (mmd/private_devices.h). Each operation is one of the entries
/// (mmd/extension_records.h), and returns a code of host_result.h. The destructor ends everything.
class ExtensionDevice : public HostedObject {
public:
    Dx9GpuDevice& Device() const { return device_; }

    /// Called once, directly after the constructor. If it fails, the device is destroyed.
    virtual uint32_t Create(const HostExtensionRequest& /*request*/) { return 0; }
    virtual uint32_t BeginFrame() { return 0; }
    virtual uint32_t EndFrame(const HostExtensionFrame& /*frame*/) { return 0; }
    virtual uint32_t SetRenderTarget(const HostExtensionTarget& /*target*/) { return 0; }
    /// Runs a blit or a command.
    virtual uint32_t Execute(const HostExtensionBlit& blit) = 0;

protected:
    explicit ExtensionDevice(Dx9GpuDevice& device) : device_(device) {}

    /// The surface of each sample; null if the library has none. The list is valid until the next call.
    std::span<VideoSurface*> SurfacesOf(const HostExtensionBlit& blit);
    Dx9VideoSurface* SurfaceOf(const HostVideoSample& sample) const;

private:
    Dx9GpuDevice& device_;
    std::vector<VideoSurface*> surfaces_;
};

}  // namespace mmd
