#pragma once

#include "compute/application_calls.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/extension_device.h"
#include "mmd/compute_records.h"
#include "mmd/private_devices.h"

namespace mmd {

/// The way of a Direct3D 9 application to the compute runtime. It may take several commands at a time.
class ComputeCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCompute;

    explicit ComputeCommand(Dx9GpuDevice& device) : ExtensionDevice(device), calls_(GetTicket(), device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
    /// The application's.
    bool HasWorker() const override { return true; }

private:
    uint32_t Run(const HostExtensionBlit& blit);
    void MakeImage(ComputeSurfaceImage& request, const HostExtensionBlit& blit);

    compute::ApplicationCalls calls_;
};

}  // namespace mmd
