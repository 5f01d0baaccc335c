#pragma once

#include <cstdint>
#include <vector>

#include "mmd/extension_records.h"
#include "module/hosted_object.h"

namespace mmd {

class Dx9VideoSurface;
class Dx9GpuDevice;

/// What an application makes through the host's entries for video processors: a processor, or a device that
/// takes private commands. All operations answer 0 or one of the host's error codes. Its end is the
/// destructor's matter.
class ExtensionDevice : public HostedObject {
public:
    Dx9GpuDevice& Device() const { return device_; }

    /// A device that fails here is never used.
    virtual uint32_t Create(const HostExtensionRequest& /*request*/) { return 0; }
    virtual uint32_t BeginFrame() { return 0; }
    virtual uint32_t EndFrame(const HostExtensionFrame& /*frame*/) { return 0; }
    virtual uint32_t SetRenderTarget(const HostExtensionTarget& /*target*/) { return 0; }
    virtual uint32_t Execute(const HostExtensionBlit& blit) = 0;

protected:
    explicit ExtensionDevice(Dx9GpuDevice& device) : device_(device) {}

    /// The surfaces of a blit's samples; null where the library has none. The list lasts until the next one.
    const std::vector<Dx9VideoSurface*>& SurfacesOf(const HostExtensionBlit& blit);
    Dx9VideoSurface* SurfaceOf(const HostVideoSample& sample) const;

private:
    Dx9GpuDevice& device_;
    std::vector<Dx9VideoSurface*> surfaces_;
};

}  // namespace mmd
