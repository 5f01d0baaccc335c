#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "gpu/surface_format.h"
#include "mmd/overlay_records.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class DisplayPlane;
class VideoSurface;

/// Shows an overlay's pictures once more, on the plane below the desktop, while the user wants it. The device
/// has one such plane, which may outlast the overlay.
class OverlayMirror {
public:
    explicit OverlayMirror(GpuDevice& device);
    OverlayMirror(const OverlayMirror&) = delete;
    OverlayMirror& operator=(const OverlayMirror&) = delete;
    ~OverlayMirror();

    /// For an overlay that begins with such a picture. The driver learns how large the underlay would be.
    void Begin(const VideoSurface& picture);
    /// Skips pictures that the display has no room for. Nothing that fails here concerns the overlay.
    void Show(VideoSurface& picture);
    /// The driver may refuse, and then goes on showing the surfaces: they stay until it has hidden them.
    void Hide();

private:
    Status CreateUnderlay();
    bool Notify(OverlayNotice::State state);

    GpuDevice& device_;
    SurfaceFormat format_{};
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    std::unique_ptr<DisplayPlane> underlay_;  ///< only while it is on
    bool isShown_ = false;                    ///< as the driver said
    bool isLeft_ = false;                     ///< shown for nobody
    size_t buffer_ = 0;
};

}  // namespace mmd
