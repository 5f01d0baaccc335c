#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "mmd/host_handle.h"
#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {

/// Finds out which frame is due of a film at another rate. Applications tell phases, but some count what they
/// show and pick pictures by a clock.
class PhaseWatch {
public:
    using Picture = std::pair<Ticket, uint32_t>;  ///< its surface, and the version of what that holds

    /// How a film came to a frame: it may begin there, too.
    enum class Step : uint8_t { Jumps, Stays, GoesOn };

    /// Changes the phase to what is due. `number`: of the frame, if the application tells. `isKnown`: the
    /// present picture can be told from a new one in the same surface.
    Step Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures, ptrdiff_t present,
                bool isKnown = true);

private:
    std::vector<Picture> pictures_;  ///< of the last frame
    ptrdiff_t present_ = 0;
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
    RateRatio ratio_{};
    uint32_t phase_ = 0;
    uint32_t oddSteps_ = 0;  ///< that didn't fit the cadence, one after another
};

}  // namespace mmd
