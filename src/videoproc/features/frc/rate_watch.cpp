#include "videoproc/features/frc/rate_watch.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "videoproc/features/frc/rate_converter.h"

namespace mmd {
namespace {

/// Clocks of displays aren't exact.
constexpr int64_t kTolerance = 20;  ///< parts of a picture's duration

/// The phase `frames` outputs and `pictures` inputs later. Displays and players aren't exact: a picture that
/// comes early begins with its first frame, and one that stays, as in a pause, keeps its last one.
uint32_t NextPhase(RateRatio ratio, uint32_t phase, int64_t frames, int64_t pictures) {
    for (; frames > 0; --frames) {
        const uint32_t next = phase % (ratio == RateRatio::FiveForTwo ? 5 : 2) + 1;
        if (RateConverter::IsNewInputPhase(ratio, next) && pictures-- <= 0) return phase;
        phase = next;
    }
    return pictures > 0 ? 1 : phase;
}

}  // namespace

PhaseWatch::Step PhaseWatch::Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures,
                                    ptrdiff_t present, bool isKnown) {
    const int64_t frames = rates.ratio == RateRatio::FiveForTwo ? 5 : 2, step = number - number_,
                  told = (frames + rates.phase - told_.phase) % frames;
    // Where the last list had the present picture and those before it. One may stand there twice, such as a
    // film's first picture in place of those that it lacks.
    const ptrdiff_t first = present_ - present, end = std::ssize(pictures_);
    ptrdiff_t at = first;
    while (at < end && !std::equal(pictures_.begin() + std::max<ptrdiff_t>(at, 0),
                                   pictures_.begin() + std::min(end, at + present + 1),
                                   pictures.begin() + std::max<ptrdiff_t>(-at, 0)))
        ++at;
    const int64_t moved = at < end ? at - first : 1;
    // Players may miss frames, and count only pictures. Who begins each of these with the first phase seems
    // to miss more.
    const bool isBegun = moved == 1 && rates.phase == 1 && told > 2;
    const int64_t passed = step < 0 ? step : std::max<int64_t>(step, isBegun ? 1 : told);
    // Surfaces take turns, so that a picture from elsewhere may look like the next one. Without neighbours,
    // the next one looks like any other.
    const bool mayGoOn = at < end || pictures.size() == 1,
               goesOn = isKnown && mayGoOn && rates.ratio == told_.ratio && passed >= 0 &&
                        std::abs(passed * (frames / 2) - moved * frames) <= frames;
    told_ = rates;
    number_ = number;
    pictures_ = std::move(pictures);
    present_ = present;
    if (goesOn) rates.phase = NextPhase(rates.ratio, phase_, passed, moved);
    const uint32_t last = std::exchange(phase_, rates.phase);
    return !goesOn ? Step::Jumps : moved == 0 && phase_ == last ? Step::Stays : Step::GoesOn;
}

RateConversion RateWatch::FindRates(int64_t time, int64_t start, int64_t end) {
    const int64_t duration = end - start, step = time - std::exchange(last_, time);
    const int64_t moved = start - std::exchange(start_, start);
    // Not all pictures have an end.
    if (duration < kTolerance || duration > platform::kTicksPerSecond || time < start || time >= end)
        return {.ratio = ratio_ = RateRatio::None};
    const auto lasts = [&](int64_t pictures, int64_t frames) {
        return std::abs(frames * step - pictures * duration) <= frames * duration / kTolerance;
    };
    const RateRatio before = ratio_;
    // On another target the same is due.
    if (step != 0) {
        const RateRatio found = lasts(1, 2)   ? RateRatio::TwoForOne
                                : lasts(2, 5) ? RateRatio::FiveForTwo
                                              : RateRatio::None;
        // Players may miss a frame. Each odd time that they tell makes two odd steps.
        constexpr uint32_t kMostOdd = 4;
        const bool isOdd = ratio_ != RateRatio::None && found != ratio_ && step > 0 &&
                           step <= duration + duration / kTolerance;
        oddSteps_ = isOdd ? oddSteps_ + 1 : 0;
        if (!isOdd || oddSteps_ > kMostOdd) ratio_ = found;
    }
    if (ratio_ == RateRatio::None) return {};
    // No step that fits, or is only odd, is much longer than a picture.
    const int64_t frames = ratio_ == RateRatio::FiveForTwo ? 5 : 2, pictures = frames / 2,
                  passed = (frames * step + pictures * duration / 2) / (pictures * duration);
    const auto next = static_cast<uint32_t>((phase_ + passed - 1) % frames + 1);
    if (ratio_ == before && next == NextPhase(ratio_, phase_, passed, (moved + duration / 2) / duration)) {
        phase_ = next;
    } else {
        // Where the display isn't exactly as fast, a picture gets a frame more or less now and then. One that
        // comes close to the moment of the next picture is still this one's.
        const int64_t part =
            std::min((time - start + duration / (2 * kTolerance)) * frames / duration, frames - 1);
        // Three frames fall on one picture, and two on the next.
        constexpr std::array<uint32_t, 5> kPhases{1, 4, 2, 5, 3};
        phase_ = frames == 5 ? kPhases[static_cast<size_t>(part)] : static_cast<uint32_t>(part) + 1;
    }
    return {.ratio = ratio_, .phase = phase_};
}

}  // namespace mmd
