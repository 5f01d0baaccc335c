#pragma once

#include "frontend/d3d9/display_requests.h"
#include "frontend/d3d9/extension_device.h"
#include "frontend/d3d9/output_chain.h"
#include "mmd/private_devices.h"
#include "videoproc/frames/composition_session.h"

namespace mmd {

/// Takes commands of Direct3D 9 applications that have several videos and graphics composed into a frame
/// (mmd/composition_records.h). Applications create it like a video processor, with the GUID `kGuid`.
/// `CompositionSession` composes; this class finds the surfaces and, for applications that want it, shows the
/// frames on the display's overlay (`OutputChain`).
class CompositionCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kComposition;

    explicit CompositionCommand(Dx9GpuDevice& device);

    /// Runs a `CompositionCall`. Its outcome is written to the call.
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    CompositionResult Run(CompositionCall& call, const HostExtensionBlit& blit);
    /// Each of these answers or runs one `CompositionFunction`.
    CompositionResult Describe(CompositionQuery& query);
    CompositionResult OpenSession(const CompositionOpening& opening, CompositionOpened& opened);
    CompositionResult SetTarget(const CompositionOutput& output, VideoSurface* target);
    CompositionResult Compose(const CompositionRequest& request);
    CompositionResult Finish();

    CompositionSession session_;
    OutputChain overlay_;
    DisplayRequests display_;
    bool isDeep_ = false;  ///< the overlay's frames are YUV with ten bits
};

}  // namespace mmd
