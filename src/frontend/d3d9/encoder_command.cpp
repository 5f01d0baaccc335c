#include "frontend/d3d9/encoder_command.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"

namespace mmd {
namespace {

using namespace host_result;

}  // namespace

uint32_t EncoderCommand::Create(const HostExtensionRequest& request) {
    encoder_ = InterfaceHandler::Create(Device(), request.video.width);
    return encoder_ ? kOk : kFailed;
}

/// Passes the blit's command to the encoder, with the surfaces that the command is about: those of all
/// samples from the second on.
uint32_t EncoderCommand::Execute(const HostExtensionBlit& blit) {
    const ClientRecord command(blit.data);
    if (!command) return kFailed;
    surfaces_.clear();
    for (uint32_t i = 1; blit.samples && i < blit.sampleCount; ++i) {
        const HostVideoSample& sample = blit.samples[i];
        surfaces_.push_back(
            Dx9VideoSurface::ResolveHostSurface(Device(), sample.resource, sample.subresource));
        if (!surfaces_.back()) return kFailed;
    }
    return encoder_->Execute(command, surfaces_) ? kOk : kFailed;
}

}  // namespace mmd
