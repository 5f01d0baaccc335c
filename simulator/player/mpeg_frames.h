#pragma once

#include <optional>
#include <vector>

#include "simulator/player/surface_plan.h"

namespace sim {

/// Derives the output order of an MPEG-2 or MPEG-4 stream from its picture types: a B picture is shown at
/// once, any other picture when the next one that isn't a B picture comes.
class MpegFrames {
public:
    struct References {
        std::optional<size_t> forward, backward;  // indices of frames
    };

    /// The references of a frame; `isBetween`: a B picture.
    References ReferencesOf(bool isBetween) const {
        return isBetween ? References{older_, newer_} : References{newer_, {}};
    }
    void Add(bool isBetween);
    /// The last reference frame is shown once more.
    void Repeat();
    /// Later frames don't refer to earlier ones.
    void Forget() { older_ = newer_ = {}; }

    std::vector<PlannedPicture> Plan() const;
    /// Indices of the frames in output order.
    std::vector<size_t> Order() const;

private:
    std::vector<size_t> order_, lastUse_;
    std::optional<size_t> older_, newer_;
    std::optional<size_t> waiting_;  // decoded, but not shown yet
};

}  // namespace sim
