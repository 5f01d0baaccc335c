#include "frontend/d3d9/encoder_command.h"

#include <algorithm>

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"

namespace mmd {

namespace {

using namespace host_result;

}  // namespace

uint32_t EncoderCommand::Create(const HostExtensionRequest& request) {
    encoder_ = EncodeExtension::Create(Device(), request.video.width);
    return encoder_ ? kOk : kFailed;
}

uint32_t EncoderCommand::Execute(const HostExtensionBlit& blit) {
    const ClientRecord command(blit.data);
    if (!command) return kFailed;
    const std::vector<Dx9VideoSurface*> found = SurfacesOf(blit, 1);
    if (std::ranges::find(found, nullptr) != found.end()) return kFailed;
    const std::vector<VideoSurface*> surfaces(found.begin(), found.end());
    return encoder_->Execute(command, surfaces) ? kOk : kFailed;
}

}  // namespace mmd
