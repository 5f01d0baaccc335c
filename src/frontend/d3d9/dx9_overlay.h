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

/// An application's video on the display's plane (`DisplayPlane`). Each picture is copied to the plane's next
/// surface that the display has finished with. Without one, pictures are skipped, unless the video has moved.
class Dx9Overlay final : public HostedObject {
public:
    explicit Dx9Overlay(Dx9GpuDevice& device);
    /// Hides the overlay. If the display refuses, the plane is given up, and hidden later.
    ~Dx9Overlay() override;

    Dx9GpuDevice& Device() const { return device_; }

    /// Calls for overlays hold this lock, so that `IsPlaneFree` on another thread doesn't destroy their
    /// overlay. It's locked before all others.
    static platform::Mutex& CallLock(GpuDevice& device);
    /// Whether a new overlay can have the plane. First retries to hide one that the display refused to hide.
    static bool IsPlaneFree(GpuDevice& device);
    /// Remembers the overlay for `IsPlaneFree`: the application is done, but the display refused to hide it.
    void HideLater();

    /// Begins to show a picture on a display. Fails if something else has the plane.
    Status Show(uint32_t displaySource, const HostOverlayPicture& picture);
    /// Shows another picture, at another place.
    Status Update(const HostOverlayPicture& picture);
    /// Shows the next picture at the same place, or one of its fields. `fields` are flags of
    /// `HostFlipOverlayRequest`; 0: the whole frame.
    Status Flip(HostHandle resource, uint32_t subresource, uint32_t fields = 0);
    /// Hides the video and releases the plane. If the display refuses, returns false and keeps the plane.
    bool Hide();

private:
    Status Begin();
    bool IsBeyondPlane(const HostOverlayPicture& picture) const;
    void SetPlace(const HostOverlayPicture& picture);
    void SetColorKeys(const HostOverlayPicture& picture);
    Status Present(size_t buffer, bool isNext, HostHandle resource, uint32_t subresource,
                   uint32_t fields = 0);
    Status Copy(VideoSurface& target, VideoSurface& source) const;

    platform::Locked<DisplayPlane> Plane() const;
    platform::Locked<OverlayMirror> Mirror() const;  ///< shows the video once more, below the desktop

    Dx9GpuDevice& device_;
    OverlayFrames frames_;
    /// The plane has surfaces for this video. False before `Show`, or if there was no memory for larger ones.
    bool usesPlane_ = false;
    uint32_t displaySource_ = 0;
    HostOverlayPicture picture_;  ///< as the application has described it last
    SurfaceRect destination_;     ///< on the display, clipped to its size
    SurfaceRect source_;          ///< the part of the picture that is visible there
    size_t backBuffer_ = 0;       ///< index of the plane's surface with the last picture
    bool isMoved_ = false;        ///< since the last picture was drawn
};

}  // namespace mmd
