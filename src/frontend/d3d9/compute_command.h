#pragma once

#include "frontend/d3d9/extension_device.h"
#include "mmd/compute_records.h"

namespace mmd {

/// The way of a Direct3D 9 application to the compute runtime.
class ComputeCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid{0x95664FF5, 0x9E03, 0x4C74, {0xBB, 0x4F, 0x91, 0x78, 0xD6, 0x03, 0x5E, 0x58}};

    explicit ComputeCommand(MmdDx9Device& device) : ExtensionDevice(device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    void MakeImage(ComputeSurfaceImage& request, const HostExtensionBlit& blit);
};

}  // namespace mmd
