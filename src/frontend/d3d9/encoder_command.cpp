#include "frontend/d3d9/encoder_command.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"

namespace mmd {

uint32_t EncoderCommand::Create(const HostExtensionRequest& request) {
    // The device processes no video. Applications pass the number of an encoder interface as its width.
    const uint32_t interfaceId = request.video.width;
    encoder_ = InterfaceHandler::Create(Device(), interfaceId);
    return encoder_ ? host_result::kOk : host_result::kFailed;
}

/// Passes the blit's command to the encoder, with the surfaces that the command is about. These are in all
/// samples but the first one, which is the host's own.
uint32_t EncoderCommand::Execute(const HostExtensionBlit& blit) {
    const ClientRecord command(blit.data);
    if (!command) return host_result::kFailed;
    surfaces_.clear();
    for (uint32_t i = 1; blit.samples && i < blit.sampleCount; ++i) {
        const HostVideoSample& sample = blit.samples[i];
        surfaces_.push_back(Dx9VideoSurface::FindForGpu(Device(), sample.resource, sample.subresource));
        if (!surfaces_.back()) return host_result::kFailed;
    }
    return encoder_->Execute(command, surfaces_) ? host_result::kOk : host_result::kFailed;
}

}  // namespace mmd
