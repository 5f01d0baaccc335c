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

/// Shows an overlay's video once more on the underlay, a plane below the desktop, if the user has chosen
/// that. The device has one underlay, which may outlast the overlay.
class OverlayMirror {
public:
    explicit OverlayMirror(GpuDevice& device);
    OverlayMirror(const OverlayMirror&) = delete;
    OverlayMirror& operator=(const OverlayMirror&) = delete;
    ~OverlayMirror();

    /// Tells the driver how large the underlay for such pictures would be. Called when an overlay begins.
    void Begin(const VideoSurface& picture);
    /// Shows the overlay's next picture. Skips it while the display still uses all surfaces. Failures don't
    /// affect the overlay.
    void Show(VideoSurface& picture);
    /// Hides the underlay. The driver may refuse: the surfaces then stay until a later call succeeds.
    void Hide();

private:
    Status CreateUnderlay();
    bool Notify(OverlayNotice::State state);

    GpuDevice& device_;
    SurfaceFormat format_{};
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    std::unique_ptr<DisplayPlane> underlay_;  ///< null while the underlay is off
    bool isShown_ = false;                    ///< the driver has switched it on
    bool isHideDue_ = false;                  ///< it should be hidden, but the driver has refused
    size_t buffer_ = 0;
};

}  // namespace mmd
