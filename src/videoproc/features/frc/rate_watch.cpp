#include "videoproc/features/frc/rate_watch.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "videoproc/features/frc/rate_converter.h"

// Phases count a cadence's output frames. Of five for two pictures, 1 and 4 bring a new one; of two, 1 does.

namespace mmd {
namespace {

/// Times may differ by a twentieth of a picture's duration, as displays' clocks aren't exact.
constexpr int64_t kToleranceDivisor = 20;

/// Returns the phase that follows `phase` after `frames` output frames, with which `pictures` new ones came.
/// A picture that comes early begins with phase 1; one that stays for longer, as in a pause, keeps the last.
uint32_t NextPhase(RateRatio ratio, uint32_t phase, int64_t frames, int64_t pictures) {
    for (; frames > 0; --frames) {
        const uint32_t next = phase % (ratio == RateRatio::FiveForTwo ? 5 : 2) + 1;
        if (RateConverter::IsNewInputPhase(ratio, next) && pictures-- <= 0) return phase;
        phase = next;
    }
    return pictures > 0 ? 1 : phase;
}

}  // namespace

/// Finds the present picture in the last call's list, and so by how many pictures playback has advanced. If
/// as many output frames have passed as these pictures need, the phase continues; else playback has jumped.
PhaseWatch::Step PhaseWatch::Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures,
                                    ptrdiff_t present, bool isKnown) {
    const int64_t frames = rates.ratio == RateRatio::FiveForTwo ? 5 : 2, step = number - number_,
                  toldFrames = (frames + rates.phase - told_.phase) % frames;
    // Finds the present picture and those before it in the last list, which may have some twice.
    const ptrdiff_t first = present_ - present, end = std::ssize(pictures_);
    ptrdiff_t at = first;
    while (at < end && !std::equal(pictures_.begin() + std::max<ptrdiff_t>(at, 0),
                                   pictures_.begin() + std::min(end, at + present + 1),
                                   pictures.begin() + std::max<ptrdiff_t>(-at, 0)))
        ++at;
    const int64_t movedPictures = at < end ? at - first : 1;
    // The frames since the last call, as players may miss some. Those that begin each picture with phase 1
    // seem to have missed several, though it is only the next frame.
    const bool isBegun = movedPictures == 1 && rates.phase == 1 && toldFrames > 2;
    const int64_t passed = step < 0 ? step : std::max<int64_t>(step, isBegun ? 1 : toldFrames);
    // Surfaces are reused in turn, so after a seek a picture may look like the next one: its neighbours have
    // to fit, too. Without neighbours, any picture may be the next one. Frames may differ by one picture.
    const bool mayGoOn = at < end || pictures.size() == 1,
               goesOn = isKnown && mayGoOn && rates.ratio == told_.ratio && passed >= 0 &&
                        std::abs(passed * (frames / 2) - movedPictures * frames) <= frames;
    told_ = rates;
    number_ = number;
    pictures_ = std::move(pictures);
    present_ = present;
    if (goesOn) rates.phase = NextPhase(rates.ratio, phase_, passed, movedPictures);
    const uint32_t last = std::exchange(phase_, rates.phase);
    return !goesOn ? Step::Jumps : movedPictures == 0 && phase_ == last ? Step::Stays : Step::GoesOn;
}

/// Finds the ratio by the time between output frames and the duration of a picture, and then the phase.
RateConversion RateWatch::FindRates(int64_t time, int64_t start, int64_t end) {
    const int64_t duration = end - start, step = time - std::exchange(last_, time);
    const int64_t sinceLastStart = start - std::exchange(start_, start);
    // Some applications don't tell when a picture ends, or pass frames outside its time.
    if (duration < kToleranceDivisor || duration > platform::kTicksPerSecond || time < start || time >= end)
        return {.ratio = ratio_ = RateRatio::None};
    // Whether so many pictures last as long as so many output frames.
    const auto lasts = [&](int64_t pictures, int64_t frames) {
        return std::abs(frames * step - pictures * duration) <= frames * duration / kToleranceDivisor;
    };
    const RateRatio before = ratio_;
    // The same time again means another target, for which the same frame is due.
    if (step != 0) {
        const RateRatio found = lasts(1, 2)   ? RateRatio::TwoForOne
                                : lasts(2, 5) ? RateRatio::FiveForTwo
                                              : RateRatio::None;
        // Keeps the ratio for a few odd distances, as players may miss frames. A wrong time makes two.
        constexpr uint32_t kMostOdd = 4;
        const bool isOdd = ratio_ != RateRatio::None && found != ratio_ && step > 0 &&
                           step <= duration + duration / kToleranceDivisor;
        oddSteps_ = isOdd ? oddSteps_ + 1 : 0;
        if (!isOdd || oddSteps_ > kMostOdd) ratio_ = found;
    }
    if (ratio_ == RateRatio::None) return {};
    // How many output frames have passed since the last call, rounded.
    const int64_t frames = ratio_ == RateRatio::FiveForTwo ? 5 : 2, pictures = frames / 2,
                  passed = (frames * step + pictures * duration / 2) / (pictures * duration);
    const auto next = static_cast<uint32_t>((phase_ + passed - 1) % frames + 1);
    if (ratio_ == before &&
        next == NextPhase(ratio_, phase_, passed, (sinceLastStart + duration / 2) / duration)) {
        phase_ = next;
    } else {
        // Playback doesn't continue, so the phase follows from the frame's position within its picture, in
        // fifths or halves. A frame just before the next picture still belongs to this one.
        const int64_t position =
            std::min((time - start + duration / (2 * kToleranceDivisor)) * frames / duration, frames - 1);
        // Phases 1 to 3 begin at the fifths 0, 2 and 4 of a picture, phases 4 and 5 at 1 and 3 of the next.
        constexpr std::array<uint32_t, 5> kPhases{1, 4, 2, 5, 3};
        phase_ = frames == 5 ? kPhases[static_cast<size_t>(position)] : static_cast<uint32_t>(position) + 1;
    }
    return {.ratio = ratio_, .phase = phase_};
}

}  // namespace mmd
