#pragma once

#include "frontend/d3d9/display_requests.h"
#include "frontend/d3d9/extension_device.h"
#include "frontend/d3d9/output_chain.h"
#include "mmd/private_devices.h"
#include "videoproc/frames/composition_session.h"

namespace mmd {

/// The way of a Direct3D 9 application to the video processor that lays streams over each other.
class CompositionCommand final : public ExtensionDevice {
public:
    static constexpr Guid kGuid = private_device::kComposition;

    explicit CompositionCommand(Dx9GpuDevice& device);

    /// The result goes into the command.
    uint32_t Execute(const HostExtensionBlit& blit) override;

private:
    CompositionResult Run(CompositionCall& call, const HostExtensionBlit& blit);
    CompositionResult Describe(CompositionQuery& query);
    CompositionResult OpenSession(const CompositionOpening& opening, CompositionOpened& opened);
    CompositionResult SetTarget(const CompositionOutput& output, Dx9VideoSurface* target);
    CompositionResult Compose(const CompositionRequest& request);
    CompositionResult Finish();

    CompositionSession session_;
    OutputChain overlay_;
    DisplayRequests display_;
    bool isDeep_ = false;  ///< the overlay's frames are YUV of ten bits
};

}  // namespace mmd
