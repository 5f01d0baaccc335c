#pragma once

#include "frontend/host_blit_module.h"
#include "mmd/host_records.h"

namespace mmd {

class DxxDevice;

/// The copies and fills of a Direct3D 11 host.
class DxxBlitModule final : public HostBlitModule {
public:
    explicit DxxBlitModule(DxxDevice& device) : device_(device) {}
    /// For the end of the device: copies may have had a context of their own.
    void EndContext();

    Status HostBlt(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                   const SurfaceRect& sourceRect) override;
    Status HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t color) override;
    Status HostBltEx(const CachedBlit& blit) override;

private:
    bool EnsureContext(const void* data);

    DxxDevice& device_;
    HostHandle context_ = 0;  ///< made for the first copy that needs it
};

}  // namespace mmd
