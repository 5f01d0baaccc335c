#include "frontend/d3d9/composition_command.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"
#include "videoproc/device/caps/composition_caps.h"

namespace mmd {
namespace {

/// The record that a call carries.
template <typename Record>
Record& At(CompositionCall& call, size_t offset = 0) {
    return *reinterpret_cast<Record*>(call.record.data() + offset);
}

}  // namespace

CompositionCommand::CompositionCommand(MmdDx9Device& device)
    : ExtensionDevice(device), session_(device), overlay_(device) {}

uint32_t CompositionCommand::Execute(const HostExtensionBlit& blit) {
    auto* const call = static_cast<CompositionCall*>(blit.data);
    if (call && call->size == sizeof(*call)) call->result = Run(*call, blit);
    return host_result::kOk;
}

CompositionResult CompositionCommand::Run(CompositionCall& call, const HostExtensionBlit& blit) {
    using enum CompositionFunction;
    const std::vector<Dx9VideoSurface*> found = SurfacesOf(blit);
    std::vector<VideoSurface*> surfaces(found.begin(), found.end());
    switch (call.function) {
        case QueryCaps: {
            constexpr uint32_t kQuery = 16;
            auto& caps = At<CompositionCaps>(call, kQuery);
            if (At<uint32_t>(call) != kQuery || caps.size != sizeof(caps)) return CompositionResult::Invalid;
            caps = DescribeComposition(Device());
            return CompositionResult::Ok;
        }
        case CompositionFunction::Open:
            return OpenSession(At<CompositionOpening>(call),
                               At<CompositionOpened>(call, sizeof(CompositionOpening)));
        case CompositionFunction::SetOutput: {
            const auto& output = At<CompositionOutput>(call);
            return SetTarget(output, output.surface != 0 && !surfaces.empty() ? surfaces[0] : nullptr);
        }
        case SetStreams:
        case SetSecondStreams:
            return session_.SetStreams(At<CompositionStreams>(call), call.function == SetStreams ? 0 : 1,
                                       surfaces);
        case CompositionFunction::Blt:
            return Compose(At<CompositionRequest>(call));
        case Present:
            return overlay_.Present(At<CompositionPresentation>(call));
        case WaitIdle:
            return overlay_.WaitIdle();
    }
    return CompositionResult::Invalid;
}

CompositionResult CompositionCommand::OpenSession(const CompositionOpening& opening,
                                                  CompositionOpened& opened) {
    constexpr uint32_t kToOverlay = CompositionOpening::kDrawsToOverlay,
                       kToHost = CompositionOpening::kDrawsToHostSurfaces;
    const bool toOverlay = (opening.flags & (kToOverlay | kToHost)) == kToOverlay;
    // To the session, the overlay's surfaces are like any others.
    CompositionOpening plain = opening;
    if (toOverlay) plain.flags = (opening.flags & ~(kToOverlay | CompositionOpening::kOverlayOnly)) | kToHost;
    CompositionResult result = session_.Open(plain, opened);
    if (result != CompositionResult::Ok) return result;
    overlay_.Close();
    if (toOverlay) {
        result = overlay_.Open((opening.flags & CompositionOpening::kNeverWaits) != 0);
        opened.queuedFrames = overlay_.MostQueued();
    }
    return result;
}

CompositionResult CompositionCommand::SetTarget(const CompositionOutput& output, VideoSurface* target) {
    if (!overlay_.IsOpen()) return session_.SetOutput(output, target);
    if (output.surface != 0) return CompositionResult::Invalid;
    VideoSurface* const next = overlay_.NextSurface();
    if (!next) return CompositionResult::QueueIsFull;
    CompositionOutput plain = output;
    plain.flags &= ~uint32_t{CompositionOutput::kInterlaced};
    const CompositionResult result = session_.SetOutput(plain, next);
    if (result == CompositionResult::Ok)
        overlay_.SetPlace(output.target, (output.flags & CompositionOutput::kInterlaced) != 0);
    return result;
}

CompositionResult CompositionCommand::Compose(const CompositionRequest& request) {
    const CompositionResult result = session_.Blt(request);
    const bool hasPicture =
        result == CompositionResult::Ok && (request.flags & CompositionRequest::kDrawsNothing) == 0;
    return hasPicture && overlay_.IsOpen() ? overlay_.Queue() : result;
}

}  // namespace mmd
