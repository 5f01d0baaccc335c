#include "videoproc/features/frc/rate_watch.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "videoproc/features/frc/rate_converter.h"

// Phases count the output frames of a cadence. With five frames for two pictures, the first and the fourth
// bring a new picture; with two frames for each, the first does.

namespace mmd {
namespace {

/// Times may differ by a twentieth of a picture's duration, as displays' clocks aren't exact.
constexpr int64_t kTolerance = 20;

/// Returns the phase after this many output frames and pictures. If a picture comes early, it begins with its
/// first frame; if it stays for longer, as in a pause, it keeps its last one.
uint32_t NextPhase(RateRatio ratio, uint32_t phase, int64_t frames, int64_t pictures) {
    for (; frames > 0; --frames) {
        const uint32_t next = phase % (ratio == RateRatio::FiveForTwo ? 5 : 2) + 1;
        if (RateConverter::IsNewInputPhase(ratio, next) && pictures-- <= 0) return phase;
        phase = next;
    }
    return pictures > 0 ? 1 : phase;
}

}  // namespace

/// Finds out how many pictures playback has moved, by looking for the last list in the new one, and continues
/// the phase if that fits the frames that have passed.
PhaseWatch::Step PhaseWatch::Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures,
                                    ptrdiff_t present, bool isKnown) {
    const int64_t frames = rates.ratio == RateRatio::FiveForTwo ? 5 : 2, step = number - number_,
                  told = (frames + rates.phase - told_.phase) % frames;
    // Finds the present picture and those before it in the last list. A picture may be listed twice, as when
    // the first one replaces missing ones.
    const ptrdiff_t first = present_ - present, end = std::ssize(pictures_);
    ptrdiff_t at = first;
    while (at < end && !std::equal(pictures_.begin() + std::max<ptrdiff_t>(at, 0),
                                   pictures_.begin() + std::min(end, at + present + 1),
                                   pictures.begin() + std::max<ptrdiff_t>(-at, 0)))
        ++at;
    const int64_t moved = at < end ? at - first : 1;
    // Players may miss frames. Those that begin each picture with the first phase seem to miss more than they
    // do.
    const bool isBegun = moved == 1 && rates.phase == 1 && told > 2;
    const int64_t passed = step < 0 ? step : std::max<int64_t>(step, isBegun ? 1 : told);
    // Surfaces are reused in turn, so after a seek a picture may look like the next one: its neighbours have
    // to fit, too. Without neighbours, any picture may be the next one.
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

/// Compares the time between two output frames with the duration of a picture.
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
    // The same time again means another target, for which the same frame is due.
    if (step != 0) {
        const RateRatio found = lasts(1, 2)   ? RateRatio::TwoForOne
                                : lasts(2, 5) ? RateRatio::FiveForTwo
                                              : RateRatio::None;
        // Keeps the ratio for a few odd distances, as players may miss a frame. A single wrong time makes two
        // of them.
        constexpr uint32_t kMostOdd = 4;
        const bool isOdd = ratio_ != RateRatio::None && found != ratio_ && step > 0 &&
                           step <= duration + duration / kTolerance;
        oddSteps_ = isOdd ? oddSteps_ + 1 : 0;
        if (!isOdd || oddSteps_ > kMostOdd) ratio_ = found;
    }
    if (ratio_ == RateRatio::None) return {};
    // The output frames since the last one.
    const int64_t frames = ratio_ == RateRatio::FiveForTwo ? 5 : 2, pictures = frames / 2,
                  passed = (frames * step + pictures * duration / 2) / (pictures * duration);
    const auto next = static_cast<uint32_t>((phase_ + passed - 1) % frames + 1);
    if (ratio_ == before && next == NextPhase(ratio_, phase_, passed, (moved + duration / 2) / duration)) {
        phase_ = next;
    } else {
        // Otherwise the phase follows from the frame's position within its picture. A frame just before the
        // next picture still belongs to this one.
        const int64_t part =
            std::min((time - start + duration / (2 * kTolerance)) * frames / duration, frames - 1);
        // Three frames fall on one picture, and two on the next.
        constexpr std::array<uint32_t, 5> kPhases{1, 4, 2, 5, 3};
        phase_ = frames == 5 ? kPhases[static_cast<size_t>(part)] : static_cast<uint32_t>(part) + 1;
    }
    return {.ratio = ratio_, .phase = phase_};
}

}  // namespace mmd
