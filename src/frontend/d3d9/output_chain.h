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

/// What the frames of a chain are.
struct OutputChainRequest {
    uint32_t display = 0;
    uint32_t desktopKey = 0;  ///< they are seen where the desktop has this colour
    bool isDeep = false;      ///< YUV of ten bits in place of RGB
    bool hasPairs = false;    ///< a picture for each eye
    bool neverWaits = false;
    bool tellsFlips = false;
};

/// Composed frames on their way to the display's plane: one is shown, others wait, and one is drawn.
class OutputChain {
public:
    explicit OutputChain(Dx9GpuDevice& device);
    OutputChain(const OutputChain&) = delete;
    OutputChain& operator=(const OutputChain&) = delete;
    ~OutputChain();

    CompositionResult Open(const OutputChainRequest& request);
    /// Hides the plane.
    void Close();
    bool IsOpen() const { return isOpen_; }
    /// For the next frame: displays turn and change their modes while a film runs. Frames that wait were made
    /// for the old one, so the next frame takes their place.
    void FollowDisplay();
    /// Frames that may wait at once.
    uint32_t MostQueued() const;

    /// What the next frame is drawn on; null while the queue is full.
    VideoSurface* NextSurface(bool second = false) const;
    /// The display that shows the frames is turned clockwise by so many degrees.
    uint32_t GetRotation() const { return display_.rotation; }
    /// Where the next frame is shown, and what the display learns of it.
    void SetPicture(const SurfaceRect& place, const OverlayPresentation& presentation);
    /// The frame is recorded.
    CompositionResult Queue();

    CompositionResult Present(CompositionPresentation& presentation);
    CompositionResult WaitIdle();

private:
    struct Frame {
        SurfaceRect place;
        OverlayPresentation presentation;
    };

    CompositionResult Begin();
    CompositionResult ShowNext(uint32_t mostTries);

    platform::Locked<DisplayPlane> Plane() const;

    GpuDevice& device_;
    OutputChainRequest request_;
    DisplayTarget display_{};  ///< when it began
    bool isOpen_ = false;
    std::array<Frame, PlaneRing::kMostSurfaces> frames_;  ///< by their place in the ring
    std::optional<SurfaceRect> shownPlace_;
    uint32_t length_ = 0;  ///< 0 also while the open chain finds no surfaces
    uint32_t write_ = 0;
    uint32_t read_ = 0;
    uint32_t queued_ = 0;
    uint32_t leftOut_ = 0;  ///< frames that a display didn't wait for, and the application may still present
};

}  // namespace mmd
