#include "frontend/d3d9/caps_provider_command.h"

#include "capability/provider_requests.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/host_result.h"

namespace mmd {

/// Passes on the request of a program that chooses video features, or asks which ones run.
uint32_t CapsProviderCommand::Execute(const HostExtensionBlit& blit) {
    constexpr uint32_t kDone = 1;
    // On Direct3D 9 no video processor belongs to the request, so the program gets 0 as its number.
    return HandleCapabilityProviderRequest(blit.data, Device(), /*processor=*/0) == kDone
               ? host_result::kOk
               : host_result::kFailed;
}

}  // namespace mmd
