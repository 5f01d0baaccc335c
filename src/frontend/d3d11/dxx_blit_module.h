#pragma once

#include "frontend/host_blit_module.h"
#include "mmd/host_records.h"

namespace mmd {

class DxxDevice;

/// Copies and fills of a Direct3D 11 host.
class DxxBlitModule final : public HostBlitModule {
public:
    explicit DxxBlitModule(DxxDevice& device) : device_(device) {}
    /// Ends the context of `HostBltEx`. Called before the device ends.
    void EndContext();

    Status HostBlt(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                   const SurfaceRect& sourceRect) override;
    Status HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) override;
    /// Repeats a copy that the host has prepared, on a context that is only for such copies.
    Status HostBltEx(const PreparedBlit& blit) override;

private:
    bool EnsureContext(const void* copyData);

    DxxDevice& device_;
    HostHandle context_ = 0;  ///< 0: none yet
};

}  // namespace mmd
