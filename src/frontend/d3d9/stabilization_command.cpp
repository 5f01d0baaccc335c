#include "frontend/d3d9/stabilization_command.h"

#include "capability/queue_pause.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/host_result.h"

namespace mmd {

StabilizationCommand::StabilizationCommand(Dx9GpuDevice& device) : ExtensionDevice(device), runner_(device) {}

uint32_t StabilizationCommand::Execute(const HostExtensionBlit& blit) {
    const QueuePause pause(Device());  // the host's events could change features during the step
    const Status status = runner_.Run(SteadyingStep{blit.function}, SurfacesOf(blit), blit.data);
    // Applications get the same code for every failure; why this one isn't known.
    return status == Status::Ok ? host_result::kOk : host_result::kOutOfMemory;
}

}  // namespace mmd
