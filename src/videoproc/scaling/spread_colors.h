#pragma once

#include <cstddef>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compose/layer.h"

namespace mmd {

/// For texts that are to be scaled. Filters mix what nobody sees into the edges of letters, most often black,
/// so this makes a copy in which invisible pixels have the colours of those beside them. `text` then is the
/// copy, which holds no more than the part, or stays where its format has no such pixels.
Status SpreadColors(VideoSurface*& text, const SurfaceRect& part, OwnedSurface& copy, bool isProtected);

/// The same for all texts of a frame. Those of one format come together on a sheet, which takes hardly more
/// passes than a text alone.
class SpreadTexts {
public:
    explicit SpreadTexts(GpuDevice& device) : device_(device) {}

    /// Each frame begins so: memory may have run out between the last one's first text and its end.
    void Begin() { texts_.clear(); }
    /// Notes a text for `Spread`. `whole`: what programs are to see of the picture; if empty, all of it.
    void Add(VideoSurface*& picture, SurfaceRect& part, SurfaceRect* whole = nullptr) {
        texts_.push_back({picture, part, whole});
    }
    /// All that were noted then tell the part of a copy, which holds until the next time.
    Status Spread(bool areProtected);

private:
    struct Text {
        VideoSurface*& picture;
        SurfaceRect& part;
        SurfaceRect* whole;
        PixelRect place{};  ///< on the sheet
    };

    /// Gives places to those that come together. Returns where the sheet ends.
    PixelRect Arrange();
    Status SpreadTogether(const PixelRect& sheet, bool isProtected);

    GpuDevice& device_;
    std::vector<Text> texts_;
    OwnedSurface sheet_, spread_;
    std::vector<OwnedSurface> copies_;  ///< of the others
};

}  // namespace mmd
