#pragma once

#include <cstdint>

#include "frontend/d3d9/overlay_frames.h"
#include "gpu/surface_rect.h"
#include "mmd/overlay_records.h"
#include "module/hosted_object.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class Dx9GpuDevice;
class DisplayPlane;
class OverlayMirror;
class VideoSurface;

/// An application's video on the device's display plane. Each picture is copied into the next surface of the
/// plane's ring that the display has done with; while there is none, pictures are skipped, unless they move.
class Dx9Overlay final : public HostedObject {
public:
    explicit Dx9Overlay(Dx9GpuDevice& device);
    /// Hides it.
    ~Dx9Overlay() override;

    Dx9GpuDevice& Device() const { return device_; }

    /// The display has one plane. What the host refused to hide gives way to who needs the plane next.
    static bool IsPlaneFree(GpuDevice& device);
    /// An overlay that the application is done with, but that the host refused to hide.
    void Leave();

    Status Show(uint32_t displaySource, const HostOverlayPicture& picture);
    /// Another picture, at another place.
    Status Update(const HostOverlayPicture& picture);
    /// The next picture, or one field of it: `fields` as in `HostFlipOverlayRequest`.
    Status Flip(HostHandle resource, uint32_t subresource, uint32_t fields = 0);
    /// False when the display refuses. The overlay then stays as it is.
    bool Hide();

private:
    /// Shows `picture_`.
    Status Begin();
    /// Whether the picture's new place lies on a part of the displays that they didn't have before.
    bool IsBeyondPlane(const HostOverlayPicture& picture) const;
    /// The one that is shown, as far as it lies on the display.
    void SetPlace(const HostOverlayPicture& picture);
    void SetColorKeys(const HostOverlayPicture& picture);
    /// Brings the picture into a buffer of the plane, and queues its flip if it's the next one.
    Status Present(size_t buffer, bool isNext, HostHandle resource, uint32_t subresource,
                   uint32_t fields = 0);
    Status Copy(VideoSurface& target, VideoSurface& source) const;

    platform::Locked<DisplayPlane> Plane() const;
    platform::Locked<OverlayMirror> Mirror() const;

    Dx9GpuDevice& device_;
    OverlayFrames frames_;
    bool usesPlane_ = false;  ///< not while a display that changed has no room for the film
    uint32_t displaySource_ = 0;
    HostOverlayPicture picture_;  ///< the last one
    SurfaceRect destination_;
    SurfaceRect source_;
    size_t backBuffer_ = 0;  ///< with the last picture
    bool isMoved_ = false;   ///< since then
};

}  // namespace mmd
