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

uint32_t NextPhase(Cadence cadence, uint32_t phase, int64_t frames, int64_t pictures) {
    const uint32_t phases = cadence == Cadence::FiveForTwo ? 5 : 2;
    for (; frames > 0; --frames) {
        const uint32_t next = phase % phases + 1;
        if (VideoFilter::IsNewInputPhase(cadence, next) && pictures-- <= 0) return phase;
        phase = next;
    }
    return pictures > 0 ? 1 : phase;
}

CadenceWatch::Step CadenceWatch::Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures,
                                        size_t present, bool isKnown) {
    const int64_t frames = rates.cadence == Cadence::FiveForTwo ? 5 : 2, perCycle = frames / 2;
    const RateConversion last = std::exchange(told_, rates);
    const int64_t step = number - std::exchange(number_, number),
                  counted = (frames + rates.phase - last.phase) % frames, passed = step != 0 ? step : counted;
    const std::optional<int64_t> moved = isKnown ? FindMoved(pictures, present) : std::nullopt;
    pictures_ = std::move(pictures);
    present_ = present;
    // Surfaces take turns, so that a picture from elsewhere may look like the next one.
    const bool goesOn = moved && rates.cadence == last.cadence && passed >= 0 &&
                        std::abs(passed * perCycle - *moved * frames) <= frames;
    if (goesOn) rates.phase = NextPhase(rates.cadence, phase_, passed, *moved);
    const bool stays = goesOn && *moved == 0 && rates.phase == phase_;
    phase_ = rates.phase;
    return stays ? Step::Stays : goesOn ? Step::GoesOn : Step::Jumps;
}

std::optional<int64_t> CadenceWatch::FindMoved(const std::vector<Picture>& pictures, size_t present) const {
    const auto last = static_cast<ptrdiff_t>(pictures_.size()), all = static_cast<ptrdiff_t>(pictures.size());
    // What both lists hold lies at the same places then.
    const ptrdiff_t first = static_cast<ptrdiff_t>(present_) - static_cast<ptrdiff_t>(present);
    for (ptrdiff_t at = first; at < last; ++at) {
        const ptrdiff_t begin = std::max<ptrdiff_t>(at, 0), end = std::min(last, at + all);
        if (begin < end &&
            std::equal(pictures_.begin() + begin, pictures_.begin() + end, pictures.begin() + begin - at))
            return at - first;
    }
    return {};
}

RateConversion RateWatch::FindRates(int64_t time, int64_t start, int64_t end) {
    const int64_t duration = end - start, step = time - std::exchange(last_, time);
    const int64_t moved = start - std::exchange(start_, start);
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
    const int64_t frames = cadence_ == Cadence::FiveForTwo ? 5 : 2, pictures = frames / 2,
                  passed = (frames * step + pictures * duration / 2) / (pictures * duration);
    const auto next = static_cast<uint32_t>((phase_ + passed - 1) % frames + 1);
    if (cadence_ == before &&
        next == NextPhase(cadence_, phase_, passed, (moved + duration / 2) / duration)) {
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
    return {.cadence = cadence_, .phase = phase_};
}

}  // namespace mmd
