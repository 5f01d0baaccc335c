#include "frontend/d3d9/compute_command.h"

#include "compute/dispatch/dispatcher.h"
#include "compute/sharing.h"
#include "frontend/compute_devices.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"

namespace mmd {

uint32_t ComputeCommand::Execute(const HostExtensionBlit& blit) {
    return compute::ApplicationCalls::Run(host_result::kFailed, [&] { return Run(blit); });
}

/// Runs the blit's command in the compute runtime (`compute::Dispatch`). The three commands with a `case` are
/// done here instead, as they need the host's device or surfaces, which the runtime doesn't know.
uint32_t ComputeCommand::Run(const HostExtensionBlit& blit) {
    // Applications also send these, without a record. They succeed and do nothing.
    constexpr uint32_t kFirstIgnored = 0x3E80016, kLastIgnored = 0x3E80017;
    const auto* const envelope = static_cast<const ComputeEnvelope*>(blit.data);
    if (!envelope || envelope->size != sizeof(*envelope)) return host_result::kFailed;
    if (envelope->command >= kFirstIgnored && envelope->command <= kLastIgnored) return host_result::kOk;
    void* const arguments = envelope->arguments;
    if (!arguments) return host_result::kFailed;
    switch (envelope->command) {
        case ComputeDeviceList::kCommand:
            ListComputeDevices(Device(), *static_cast<ComputeDeviceList*>(arguments));
            return host_result::kOk;
        case ComputeAdapterDeviceList::kCommand:  // the same list in another record
            ListComputeDevices(Device(), *static_cast<ComputeAdapterDeviceList*>(arguments));
            return host_result::kOk;
        case ComputeSurfaceImage::kCommand:
            MakeImage(*static_cast<ComputeSurfaceImage*>(arguments), blit);
            return host_result::kOk;
        default:
            return compute::Dispatch(&Device(), envelope->command, arguments) ? host_result::kOk
                                                                              : host_result::kFailed;
    }
}

/// Makes an image of the blit's first surface. The application has to release it.
void ComputeCommand::MakeImage(ComputeSurfaceImage& request, const HostExtensionBlit& blit) {
    const HostVideoSample sample = blit.samples && blit.sampleCount > 0 ? blit.samples[0] : HostVideoSample{};
    compute::Result<compute::MemObject> image = compute::CreateMemFromDx9Surface(
        compute::Resolve<compute::Context>(static_cast<compute::Object*>(request.context)), SurfaceOf(sample),
        sample.resource, request.flags, request.plane);
    if (request.status) *request.status = image.status;
    request.image = image.object.GiveToApplication();
}

}  // namespace mmd
