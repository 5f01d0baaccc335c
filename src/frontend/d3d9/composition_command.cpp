#include "frontend/d3d9/composition_command.h"

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/host_result.h"

namespace mmd {
namespace {

/// The record that a call carries.
template <typename Record>
Record& At(CompositionCall& call, size_t offset = 0) {
    return *reinterpret_cast<Record*>(call.record.data() + offset);
}

}  // namespace

CompositionCommand::CompositionCommand(MmdDx9Device& device) : ExtensionDevice(device), session_(device) {}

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
        case Open:
            return session_.Open(At<CompositionOpening>(call),
                                 At<CompositionOpened>(call, sizeof(CompositionOpening)));
        case SetOutput: {
            const auto& output = At<CompositionOutput>(call);
            return session_.SetOutput(output,
                                      output.surface != 0 && !surfaces.empty() ? surfaces[0] : nullptr);
        }
        case SetStreams:
        case SetSecondStreams:
            return session_.SetStreams(At<CompositionStreams>(call), call.function == SetStreams ? 0 : 1,
                                       surfaces);
        case Blt:
            return session_.Blt(At<CompositionRequest>(call));
        case Present:
        case WaitIdle:
            return CompositionResult::Refused;  // only for what goes to an overlay
    }
    return CompositionResult::Invalid;
}

}  // namespace mmd
