#pragma once

#include <optional>
#include <vector>

#include "simulator/player/surface_plan.h"

namespace sim {

/// The frames of an MPEG-2 or MPEG-4 film in decoding order, as their types place them: a B picture is shown
/// at once, any other one when the next comes that is no B picture.
class MpegFrames {
public:
    struct References {
        std::optional<size_t> forward, backward;  // frames
    };

    /// Those that a frame of this kind may refer to.
    References ReferencesOf(bool isBetween) const {
        return isBetween ? References{older_, newer_} : References{newer_, {}};
    }
    void Add(bool isBetween);
    /// The last frame that is no B picture stands for another one, too.
    void Repeat();
    /// No later frame refers to one before it.
    void Forget() { older_ = newer_ = {}; }

    std::vector<PlannedPicture> Plan() const;
    /// The frames as they are shown.
    std::vector<size_t> Order() const;

private:
    std::vector<size_t> order_, lastUse_;
    std::optional<size_t> older_, newer_;
    std::optional<size_t> waiting_;  // to be shown
};

}  // namespace sim
