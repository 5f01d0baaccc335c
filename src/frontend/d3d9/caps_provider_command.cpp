#include "frontend/d3d9/caps_provider_command.h"

#include "capability/provider_requests.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/host_result.h"

namespace mmd {

uint32_t CapsProviderCommand::Execute(const HostExtensionBlit& blit) {
    constexpr uint32_t kDone = 1;
    // Direct3D 9 has no number for the video processor that asks.
    return HandleCapabilityProviderRequest(blit.data, Device(), 0) == kDone ? host_result::kOk
                                                                            : host_result::kFailed;
}

}  // namespace mmd
