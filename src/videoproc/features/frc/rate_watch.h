#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "mmd/host_handle.h"
#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {

/// Finds the phase of an output frame of a converted video: its number, from 1 on, among five frames for two
/// pictures, or two for one. Applications tell it, but some only count the frames that they show, and choose
/// pictures by a clock: then the phase has to follow the pictures.
class PhaseWatch {
public:
    using Picture = std::pair<Ticket, uint32_t>;  ///< its surface, and the version of what that holds

    /// How playback came to a frame: by a seek or a new video; by repeating it; or from the frame before.
    enum class Step : uint8_t { Jumps, Stays, GoesOn };

    /// Corrects `rates.phase`. `number`: the output frame's, from any start, with missed frames counted by
    /// their times. `pictures`: all that the application passed, of which the one at the index `present` is
    /// shown. `isKnown`: `pictures` differ if a new one has come; else each frame counts as a jump.
    Step Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures, ptrdiff_t present,
                bool isKnown = true);

private:
    // All of the last frame.
    std::vector<Picture> pictures_;
    ptrdiff_t present_ = 0;
    int64_t number_ = 0;
    RateConversion told_;  ///< what the application passed
    uint32_t phase_ = 0;   ///< the corrected phase
};

/// Finds the ratio and phase by times, for applications that don't tell them and may repeat each picture.
class RateWatch {
public:
    /// `time` is that of the output frame, `start` and `end` are those of its picture.
    RateConversion FindRates(int64_t time, int64_t start, int64_t end);

private:
    int64_t last_ = 0;   ///< time of the last frame
    int64_t start_ = 0;  ///< start of its picture
    RateRatio ratio_{};
    uint32_t phase_ = 0;
    uint32_t oddSteps_ = 0;  ///< frames in a row whose distance in time didn't fit the ratio
};

}  // namespace mmd
