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
    if (step != 0) phase_ = FindPhase(cadence_ != before, isNew, step, time - start, duration);
    return {.cadence = cadence_, .phase = phase_};
}

uint32_t RateWatch::FindPhase(bool isFirst, bool isNew, int64_t step, int64_t place, int64_t duration) const {
    const bool isFiveForTwo = cadence_ == Cadence::FiveForTwo;
    const int64_t frames = isFiveForTwo ? 5 : 2, pictures = isFiveForTwo ? 2 : 1;
    // Players may miss frames.
    const int64_t passed =
        std::clamp<int64_t>((frames * step + pictures * duration / 2) / (pictures * duration), 1, frames);
    uint32_t phase = phase_;
    bool bringsNew = false;
    for (int64_t i = 0; i < passed; ++i) {
        phase = phase % static_cast<uint32_t>(frames) + 1;
        bringsNew = bringsNew || VideoFilter::IsNewInputPhase(cadence_, phase);
    }
    if (!isFirst && bringsNew == isNew) return phase;
    // Where the display isn't exactly as fast, a picture gets a frame more or less now and then. One that
    // comes close to the moment of the next picture is still this one's.
    const int64_t part = std::min((place + duration / (2 * kTolerance)) * frames / duration, frames - 1);
    // Three frames fall on one picture, and two on the next.
    constexpr std::array<uint32_t, 5> kPhases{1, 4, 2, 5, 3};
    return isFiveForTwo ? kPhases[static_cast<size_t>(part)] : static_cast<uint32_t>(part) + 1;
}

}  // namespace mmd
