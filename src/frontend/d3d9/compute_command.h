#pragma once

#include "compute/application_calls.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/extension_device.h"
#include "mmd/compute_records.h"
#include "mmd/private_devices.h"

namespace mmd {

/// Takes commands of Direct3D 9 applications for the compute runtime (mmd/compute_records.h). Applications
/// create it like a video processor, with the GUID `kGuid`. Several threads may send commands at a time.
class ComputeCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCompute;

    explicit ComputeCommand(Dx9GpuDevice& device) : ExtensionDevice(device), calls_(GetTicket(), device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
    /// A thread of the application may still run a command when the host's device ends. The destructor waits
    /// for it, so the device has to end this object first, and then those that the command uses.
    bool MustEndFirst() const override { return true; }

private:
    uint32_t Run(const HostExtensionBlit& blit);
    void MakeImage(ComputeSurfaceImage& request, const HostExtensionBlit& blit);

    /// The calls that run at the moment, whose end the destructor waits for.
    compute::ApplicationCalls calls_;
};

}  // namespace mmd
