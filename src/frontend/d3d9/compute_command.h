#pragma once

#include "compute/application_calls.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/extension_device.h"
#include "mmd/compute_records.h"
#include "mmd/private_devices.h"

namespace mmd {

/// The private device through which Direct3D 9 applications reach the compute runtime
/// (mmd/compute_records.h). Several threads of the application may send commands at the same time.
class ComputeCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kCompute;

    explicit ComputeCommand(Dx9GpuDevice& device) : ExtensionDevice(device), calls_(GetTicket(), device) {}

    uint32_t Execute(const HostExtensionBlit& blit) override;
    /// A thread of the application may still run a command when the host's device ends. So this object, which
    /// waits for such threads, ends before those that their commands use.
    bool HasWorker() const override { return true; }

private:
    uint32_t Run(const HostExtensionBlit& blit);
    void MakeImage(ComputeSurfaceImage& request, const HostExtensionBlit& blit);

    /// The calls that run at the moment, whose end the destructor waits for.
    compute::ApplicationCalls calls_;
};

}  // namespace mmd
