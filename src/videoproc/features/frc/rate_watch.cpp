#include "videoproc/features/frc/rate_watch.h"

#include <array>
#include <cstdlib>
#include <utility>

namespace mmd {

RateConversion RateWatch::FindRates(int64_t time, int64_t start, int64_t end) {
    // Clocks of displays aren't exact.
    constexpr int64_t kTolerance = 20;  // parts of a picture's duration
    const int64_t duration = end - start, step = time - std::exchange(last_, time);
    const bool isNew = start != std::exchange(start_, start);
    if (duration < kTolerance || time < start || time >= end) return {.cadence = cadence_ = Cadence::None};
    const auto lasts = [&](int64_t pictures, int64_t frames) {
        return std::abs(frames * step - pictures * duration) <= frames * duration / kTolerance;
    };
    // On another target the same is due.
    if (step != 0) {
        const Cadence found = lasts(1, 2)   ? Cadence::TwoForOne
                              : lasts(2, 5) ? Cadence::FiveForTwo
                                            : Cadence::None;
        // Players may miss a frame, or tell an odd time, which makes two odd steps.
        constexpr uint32_t kMostOdd = 2;
        const bool isOdd = cadence_ != Cadence::None && found != cadence_ && step > 0 &&
                           step <= duration + duration / kTolerance;
        oddSteps_ = isOdd ? oddSteps_ + 1 : 0;
        if (!isOdd || oddSteps_ > kMostOdd) cadence_ = found;
    }
    const auto part = [&](int64_t parts) {
        return static_cast<size_t>((time - start + duration / (2 * kTolerance)) * parts / duration);
    };
    if (cadence_ == Cadence::TwoForOne) {
        // Where the display isn't exactly twice as fast, frames come close to the moment of the next picture.
        // Then the pictures tell which frame it is.
        if (step != 0) half_ = oddSteps_ != 0 ? part(2) % 2 : isNew ? 0 : 1;
        return {.cadence = cadence_, .phase = static_cast<uint32_t>(half_ + 1)};
    }
    // Three frames fall on one picture, and two on the next.
    constexpr std::array<uint32_t, 5> kPhases{1, 4, 2, 5, 3};
    if (cadence_ == Cadence::FiveForTwo) return {.cadence = cadence_, .phase = kPhases[part(5) % 5]};
    return {};
}

}  // namespace mmd
