#pragma once

#include <cstddef>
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
    int64_t last_ = 0;
    int64_t start_ = 0;
    Cadence cadence_{};
    size_t half_ = 0;        ///< of a picture that gets two frames
    uint32_t oddSteps_ = 0;  ///< that didn't fit the cadence, one after another
};

}  // namespace mmd
