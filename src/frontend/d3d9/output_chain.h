#pragma once

#include <cstdint>
#include <optional>

#include "frontend/d3d9/overlay_helper.h"
#include "mmd/composition_records.h"

namespace mmd {

class MmdDx9Device;
class VideoSurface;

/// Composed frames on their way to the display's plane: one is shown, others wait, and one is drawn.
class OutputChain {
public:
    explicit OutputChain(MmdDx9Device& device);
    OutputChain(const OutputChain&) = delete;
    OutputChain& operator=(const OutputChain&) = delete;
    ~OutputChain();

    CompositionResult Open(bool neverWaits);
    /// Hides the plane.
    void Close();
    bool IsOpen() const { return length_ != 0; }
    /// Frames that may wait at once.
    uint32_t MostQueued() const;

    /// What the next frame is drawn on; null while the queue is full.
    VideoSurface* NextSurface() const;
    void SetPlace(const CompositionRect& place, bool isInterlaced);
    /// The frame is recorded.
    CompositionResult Queue();

    CompositionResult Present(CompositionPresentation& presentation);
    CompositionResult WaitIdle();

private:
    CompositionResult ShowNext(uint32_t mostTries);

    OverlayHelper& plane_;
    uint32_t length_ = 0;
    uint32_t write_ = 0;
    uint32_t read_ = 0;
    uint32_t queued_ = 0;
    bool neverWaits_ = false;
    bool isInterlaced_ = false;
};

}  // namespace mmd
