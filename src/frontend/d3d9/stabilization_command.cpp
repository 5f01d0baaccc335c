#include "frontend/d3d9/stabilization_command.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"
#include "gpu/packet_writer.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

StabilizationCommand::StabilizationCommand(MmdDx9Device& device)
    : ExtensionDevice(device), stabiliser_(device), overlay_(device) {}

Status StabilizationCommand::Steady(VideoSurface& target, VideoSurface& picture, bool restarts) {
    const FeatureSettings features(Device());
    // Whoever asks in person needn't have chosen it in the control panel.
    const Status status =
        stabiliser_.Process(picture, features, ReadStabiliserSettings(features, true), record_, restarts);
    if (status != Status::Ok) return status;
    if (!record_.isValid) return BlitSurface(target, picture);
    return overlay_.Draw(target, picture, record_, ReadSteadySettings(features, 0xFF108080));
}

uint32_t StabilizationCommand::Execute(const HostExtensionBlit& blit) {
    const std::vector<Dx9VideoSurface*> surfaces = SurfacesOf(blit);
    if (surfaces.size() < 2 || !surfaces[0] || !surfaces[1]) return host_result::kOutOfMemory;
    VideoSurface &target = *surfaces[0], &picture = *surfaces[1];
    if (&target == &picture || target.GetFormat() != picture.GetFormat() ||
        target.GetWidth() != picture.GetWidth() || target.GetHeight() != picture.GetHeight())
        return host_result::kOutOfMemory;
    if (blit.function != 0) overlay_.Restart();
    if (Steady(target, picture, blit.function != 0) != Status::Ok) return host_result::kOutOfMemory;
    Device().MainWriter()->SubmitAndTime();
    return host_result::kOk;
}

}  // namespace mmd
