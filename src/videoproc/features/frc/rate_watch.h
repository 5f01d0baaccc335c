#pragma once

#include <cstdint>

#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {

/// Of the frame that comes so many later. Displays and players aren't exact, and others pick pictures by a
/// clock: where one stays for longer or shorter than is usual, the cadence goes on from there.
uint32_t NextPhase(Cadence cadence, uint32_t phase, uint32_t passed, bool isNew);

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
