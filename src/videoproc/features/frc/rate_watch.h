#pragma once

#include <cstdint>

#include "videoproc/features/frc/rate_conversion.h"

namespace mmd {

/// Finds out at which rate an application shows a film that it doesn't tell: many show each picture for
/// several frames, and tell when each is due.
class RateWatch {
public:
    /// `time` is that of the frame, the others are those of its picture.
    RateConversion FindRates(int64_t time, int64_t start, int64_t end);

private:
    /// `place`: of the frame within its picture.
    uint32_t FindPhase(bool isFirst, bool isNew, int64_t step, int64_t place, int64_t duration) const;

    int64_t last_ = 0;
    int64_t start_ = 0;
    Cadence cadence_{};
    uint32_t phase_ = 0;
    uint32_t oddSteps_ = 0;  ///< that didn't fit the cadence, one after another
};

}  // namespace mmd
