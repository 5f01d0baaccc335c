#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "frontend/d3d9/display_plane.h"
#include "mmd/composition_records.h"
#include "module/adapter_info.h"
#include "platform/sync.h"

namespace mmd {

class Dx9GpuDevice;
class VideoSurface;

/// How an `OutputChain` shows its frames.
struct OutputChainRequest {
    uint32_t display = 0;     ///< number of the display
    uint32_t desktopKey = 0;  ///< frames are visible where the desktop has this colour
    bool isDeep = false;      ///< frames are YUV with ten bits, not RGB
    bool hasPairs = false;    ///< frames have a picture for each eye
    bool neverWaits = false;  ///< `Present` tries once, and then returns `Busy` or `Waiting`
    bool tellsFlips = false;  ///< `Present` returns what the display reports about the flip
};

/// Shows composed frames on the display's plane. Its surfaces are a ring: one is shown, some wait to be
/// presented, and one is being drawn. For each frame the caller asks for `NextSurface`, draws, and calls
/// `SetPicture` and `Queue`; `Present` shows the frames in order.
class OutputChain {
public:
    explicit OutputChain(Dx9GpuDevice& device);
    OutputChain(const OutputChain&) = delete;
    OutputChain& operator=(const OutputChain&) = delete;
    ~OutputChain();

    /// Fails if something else has the plane.
    CompositionResult Open(const OutputChainRequest& request);
    /// Hides the plane. If the display refuses, the plane is given up, and hidden later.
    void Close();
    bool IsOpen() const { return isOpen_; }
    /// Makes new surfaces if the display's size or rotation has changed. Called before each frame. Frames
    /// that still wait are dropped, since they suited the old display.
    void FollowDisplay();
    /// Frames that may wait at the same time.
    uint32_t MostQueued() const;

    /// The surface for the next frame; `second`: that for the other eye. Null if too many frames wait.
    VideoSurface* NextSurface(bool second = false) const;
    /// As it was when the ring was made.
    uint32_t GetRotation() const { return display_.rotation; }
    /// Sets where the next frame is shown, and what the display has to know about it.
    void SetPicture(const SurfaceRect& place, const OverlayPresentation& presentation);
    /// The next frame is drawn: submits it to the GPU, and has it wait for `Present`.
    CompositionResult Queue();

    /// Shows the next frame that waits.
    CompositionResult Present(CompositionPresentation& presentation);
    /// Shows all frames that wait, each as soon as the display is ready.
    CompositionResult WaitIdle();

private:
    /// What belongs to a surface of the ring.
    struct Frame {
        SurfaceRect place;
        OverlayPresentation presentation;
    };

    CompositionResult Begin();
    CompositionResult ShowNext(uint32_t mostTries);

    platform::Locked<DisplayPlane> Plane() const;

    GpuDevice& device_;
    OutputChainRequest request_;
    DisplayTarget display_{};  ///< as it was when the ring was made
    bool isOpen_ = false;
    std::array<Frame, PlaneRing::kMostSurfaces> frames_;  ///< by index in the ring
    std::optional<SurfaceRect> shownPlace_;               ///< where the plane is shown; empty: nowhere yet
    /// Surfaces of the ring; 0 if it is closed, or there was no memory for the display's new size.
    uint32_t length_ = 0;
    uint32_t write_ = 0;   ///< index of the surface that is drawn next
    uint32_t read_ = 0;    ///< index of the frame that is shown next
    uint32_t queued_ = 0;  ///< frames that wait
    /// Frames dropped for a changed display. The application still presents them, which does nothing.
    uint32_t leftOut_ = 0;
};

}  // namespace mmd
