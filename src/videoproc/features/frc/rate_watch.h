#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "mmd/host_handle.h"
#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {

/// Of the frame that comes so many frames and pictures later. Displays and players aren't exact: a picture
/// that comes early begins with its first frame, and one that stays, as in a pause, keeps its last one.
uint32_t NextPhase(Cadence cadence, uint32_t phase, int64_t frames, int64_t pictures);

/// Finds out which frame is due of a film whose pictures come with their neighbours. Applications tell
/// phases, but some count what they show and pick pictures by a clock.
class CadenceWatch {
public:
    using Picture = std::pair<Ticket, uint32_t>;  ///< its surface, and the version of what that holds

    /// How a film came to a frame: it may begin there, too.
    enum class Step : uint8_t { Jumps, Stays, GoesOn };

    /// Changes the phase to what is due.
    /// `number`: of the frame, if the application tells. `isKnown`: the present picture can be told from a
    /// new one in the same surface.
    Step Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures, size_t present,
                bool isKnown = true);

private:
    /// By how many pictures. Empty if none of the last ones is there any more.
    std::optional<int64_t> FindMoved(const std::vector<Picture>& pictures, size_t present) const;

    std::vector<Picture> pictures_;  ///< of the last frame
    size_t present_ = 0;
    int64_t number_ = 0;
    RateConversion told_;
    uint32_t phase_ = 0;
};

/// Finds out at which rate an application shows a film that it doesn't tell: many show each picture for
/// several frames, and tell when each is due.
class RateWatch {
public:
    /// `time` is that of the frame, the others are those of its picture.
    RateConversion FindRates(int64_t time, int64_t start, int64_t end);

private:
    int64_t last_ = 0;
    int64_t start_ = 0;
    Cadence cadence_{};
    uint32_t phase_ = 0;
    uint32_t oddSteps_ = 0;  ///< that didn't fit the cadence, one after another
};

}  // namespace mmd
