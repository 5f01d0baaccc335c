#include "videoproc/features/frc/rate_watch.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "videoproc/features/frc/video_filter.h"

namespace mmd {
namespace {

/// Clocks of displays aren't exact.
constexpr int64_t kTolerance = 20;  ///< parts of a picture's duration

}  // namespace

RateConversion RateWatch::FindRates(int64_t time, int64_t start, int64_t end) {
    const int64_t duration = end - start, step = time - std::exchange(last_, time);
    const bool isNew = start != std::exchange(start_, start);
    // Not all pictures have an end.
    if (duration < kTolerance || duration > platform::kTicksPerSecond || time < start || time >= end)
        return {.cadence = cadence_ = Cadence::None};
    const auto lasts = [&](int64_t pictures, int64_t frames) {
        return std::abs(frames * step - pictures * duration) <= frames * duration / kTolerance;
    };
    const Cadence before = cadence_;
    // On another target the same is due.
    if (step != 0) {
        const Cadence found = lasts(1, 2)   ? Cadence::TwoForOne
                              : lasts(2, 5) ? Cadence::FiveForTwo
                                            : Cadence::None;
        // Players may miss a frame. Each odd time that they tell makes two odd steps.
        constexpr uint32_t kMostOdd = 4;
        const bool isOdd = cadence_ != Cadence::None && found != cadence_ && step > 0 &&
                           step <= duration + duration / kTolerance;
        oddSteps_ = isOdd ? oddSteps_ + 1 : 0;
        if (!isOdd || oddSteps_ > kMostOdd) cadence_ = found;
    }
    if (cadence_ == Cadence::None) return {};
    const int64_t frames = cadence_ == Cadence::FiveForTwo ? 5 : 2, pictures = frames / 2;
    if (cadence_ != before) {
        // Clocks that aren't exact may come close to the next picture. Three frames fall on one, and two on
        // the next.
        constexpr std::array<uint32_t, 5> kPhases{1, 4, 2, 5, 3};
        const int64_t part =
            std::min((time - start + duration / (2 * kTolerance)) * frames / duration, frames - 1);
        phase_ = pictures == 2 ? kPhases[static_cast<size_t>(part)] : static_cast<uint32_t>(part) + 1;
    } else if (step != 0) {
        // Players may miss frames.
        const int64_t passed = (frames * step + pictures * duration / 2) / (pictures * duration);
        phase_ =
            NextPhase(cadence_, phase_, static_cast<uint32_t>(std::clamp<int64_t>(passed, 1, frames)), isNew);
    }
    return {.cadence = cadence_, .phase = phase_};
}

uint32_t NextPhase(Cadence cadence, uint32_t phase, uint32_t passed, bool isNew) {
    const bool isFiveForTwo = cadence == Cadence::FiveForTwo;
    bool isDue = false;
    for (; passed > 0; --passed) {
        phase = phase % (isFiveForTwo ? 5 : 2) + 1;
        isDue = isDue || VideoFilter::IsNewInputPhase(cadence, phase);
    }
    if (isDue == isNew) return phase;
    return isNew ? 1 : isFiveForTwo ? 3 : 2;
}

}  // namespace mmd
