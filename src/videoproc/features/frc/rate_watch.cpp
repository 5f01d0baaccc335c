#include "videoproc/features/frc/rate_watch.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>

#include "platform/clock.h"
#include "videoproc/features/frc/rate_converter.h"

// Phases number output frames, from 1 on. Of five for two pictures, 1 and 4 bring a new one; of two, 1 does.

namespace mmd {
namespace {

/// Times may differ by a twentieth of a picture's duration, as displays' clocks aren't exact.
constexpr int64_t kToleranceDivisor = 20;

/// Returns the phase that follows `phase` after `frames` output frames, with which `pictures` new ones came.
/// If a picture stays for longer than its frames, as in a pause, so does its last phase (3 or 5 of five). If
/// the next picture comes early, that begins with phase 1.
uint32_t NextPhase(RateRatio ratio, uint32_t phase, int64_t frames, int64_t pictures) {
    for (; frames > 0; --frames) {
        const uint32_t next = phase % CountPhases(ratio) + 1;
        if (RateConverter::IsNewInputPhase(ratio, next)) {
            if (pictures <= 0) return phase;
            --pictures;
        }
        phase = next;
    }
    return pictures > 0 ? 1 : phase;
}

/// Returns the phase of a frame that comes so long after the start of its picture.
uint32_t PhaseAt(RateRatio ratio, int64_t sinceStart, int64_t duration) {
    // The position in fifths or halves of the picture. The tolerance is for frames that come a little early.
    const int64_t parts = CountPhases(ratio), tolerance = duration / (2 * kToleranceDivisor),
                  position = std::min((sinceStart + tolerance) * parts / duration, parts - 1);
    // Phases 1 to 3 begin at the fifths 0, 2 and 4 of a picture, phases 4 and 5 at 1 and 3 of the next.
    constexpr std::array<uint32_t, 5> kPhases{1, 4, 2, 5, 3};
    return parts == 5 ? kPhases[static_cast<size_t>(position)] : static_cast<uint32_t>(position) + 1;
}

/// Returns how many pictures have come since the last frame: 1 if that showed B of the pictures A, B and C,
/// and this one shows C of B, C and D. Empty if the lists don't overlap, as after a seek. All pictures up to
/// the present one are compared: surfaces are reused in turn, so a single one could match by accident.
std::optional<int64_t> CountNewPictures(const std::vector<PhaseWatch::Picture>& last, ptrdiff_t lastPresent,
                                        const std::vector<PhaseWatch::Picture>& pictures, ptrdiff_t present) {
    const ptrdiff_t unmoved = lastPresent - present, end = std::ssize(last);
    for (ptrdiff_t begin = unmoved; begin < end; ++begin)  // index in `last` where the new list begins
        if (std::equal(last.begin() + std::max<ptrdiff_t>(begin, 0),
                       last.begin() + std::min(end, begin + present + 1),
                       pictures.begin() + std::max<ptrdiff_t>(-begin, 0)))
            return begin - unmoved;
    return {};
}

/// Finds the ratio by the time between two output frames, `step`, and the duration of a picture.
RateRatio FindRatio(int64_t step, int64_t duration) {
    // Whether so many pictures last as long as so many output frames.
    const auto lasts = [&](int64_t pictures, int64_t frames) {
        return std::abs(frames * step - pictures * duration) <= frames * duration / kToleranceDivisor;
    };
    return lasts(1, 2) ? RateRatio::TwoForOne : lasts(2, 5) ? RateRatio::FiveForTwo : RateRatio::None;
}

}  // namespace

/// Corrects `rates.phase`: it continues from the last corrected phase if about as many pictures have come as
/// these output frames take. Otherwise, playback has jumped, and the application's phase stays.
PhaseWatch::Step PhaseWatch::Follow(RateConversion& rates, int64_t number, std::vector<Picture> pictures,
                                    ptrdiff_t present, bool isKnown) {
    const std::optional<int64_t> found = CountNewPictures(pictures_, present_, pictures, present);
    const int64_t newPictures = found.value_or(1), phases = CountPhases(rates.ratio);
    // Players may miss frames, which shows in the numbers of the frames or in their phases. Some begin each
    // picture with phase 1: they skip phases, such as 4 and 5 after 3, but no frame.
    const int64_t byNumber = number - number_, byPhase = (phases + rates.phase - told_.phase) % phases;
    const bool skipsPhases = newPictures == 1 && rates.phase == 1 && byPhase > 2;
    const int64_t frames = byNumber < 0 ? byNumber : std::max<int64_t>(byNumber, skipsPhases ? 1 : byPhase);
    // A cadence has `phases / 2` pictures. The frames may take one picture more or less than have come.
    const bool fit = frames >= 0 && std::abs(frames * (phases / 2) - newPictures * phases) <= phases;
    const bool mayBeNext = found || pictures.size() == 1;  // a single picture has no others to compare
    const bool goesOn = isKnown && mayBeNext && rates.ratio == told_.ratio && fit;
    told_ = rates;
    number_ = number;
    pictures_ = std::move(pictures);
    present_ = present;
    if (goesOn) rates.phase = NextPhase(rates.ratio, phase_, frames, newPictures);
    const uint32_t last = std::exchange(phase_, rates.phase);
    return !goesOn ? Step::Jumps : newPictures == 0 && phase_ == last ? Step::Stays : Step::GoesOn;
}

/// Finds the ratio by the time between two output frames. The phase continues from the last one if the
/// pictures fit that, or else follows from the frame's position in its picture.
RateConversion RateWatch::FindRates(int64_t time, int64_t start, int64_t end) {
    const int64_t duration = end - start, step = time - std::exchange(last_, time);
    const int64_t sinceLastStart = start - std::exchange(start_, start);
    // Some applications don't tell when a picture ends, or pass frames outside its time.
    if (duration < kToleranceDivisor || duration > platform::kTicksPerSecond || time < start || time >= end)
        return {.ratio = ratio_ = RateRatio::None};
    const RateRatio before = ratio_;
    // The same time again means another target, for which the same frame is due.
    if (step != 0) {
        const RateRatio found = FindRatio(step, duration);
        // Keep the ratio for a few steps that don't fit it, as players may miss frames. A single wrong time
        // makes two such steps: the one before its frame, and the one after it.
        constexpr uint32_t kMostOddSteps = 4;
        const bool isOdd = ratio_ != RateRatio::None && found != ratio_ && step > 0 &&
                           step <= duration + duration / kToleranceDivisor;
        oddSteps_ = isOdd ? oddSteps_ + 1 : 0;
        if (!isOdd || oddSteps_ > kMostOddSteps) ratio_ = found;
    }
    if (ratio_ == RateRatio::None) return {};
    // How many output frames and pictures have come since the last call, both rounded.
    const int64_t phases = CountPhases(ratio_), cycleDuration = phases / 2 * duration,
                  frames = (phases * step + cycleDuration / 2) / cycleDuration,
                  newPictures = (sinceLastStart + duration / 2) / duration;
    const auto next = static_cast<uint32_t>((phase_ + frames - 1) % phases + 1);
    const bool goesOn = ratio_ == before && next == NextPhase(ratio_, phase_, frames, newPictures);
    phase_ = goesOn ? next : PhaseAt(ratio_, time - start, duration);
    return {.ratio = ratio_, .phase = phase_};
}

}  // namespace mmd
