#include "videoproc/blit/seek_watch.h"

#include <algorithm>
#include <utility>

#include "platform/clock.h"

namespace mmd {
namespace {

constexpr int64_t kShortestPause = platform::kTicksPerSecond / 4;

}  // namespace

bool SeekWatch::HasJumped(const BlitParams& params) {
    const ShownPicture last = std::exchange(shown_, ShownPicture(params));
    const bool knowsNext = params.current + 1 < params.pictures.size(),
               knewNext = std::exchange(knewNext_, knowsNext);
    const int64_t step = shown_.start - last.start, now = platform::Ticks(), waited = now - came_;
    if (step != 0) {
        came_ = now;
        return HasMoved(step, params.Current().end - shown_.start, waited);
    }
    // Paused players may seek without telling a new time. But where the next picture is known for the first
    // time, a film only begins to come late, and shows a copy of its last one.
    const bool isOther =
        (shown_.surface != last.surface || shown_.version != last.version) && (knewNext || !knowsNext);
    if (isOther) {
        // Some players give all pictures the same time, be it 0 or another one. The first few may be sought.
        const bool hasTime = shown_.start != 0, isEarly = hasTime && waits_.back() == 0;
        const bool hasMoved = (hasTime && usualStep_ != 0) || HasMovedUntimed(now) || isEarly;
        // Whoever drags a slider sees the last place once he rests. At 0, features go on to it by themselves.
        doubtful_ = hasTime && !hasMoved ? 1 : 0;
        return hasMoved;
    }
    if (waited <= kShortestPause) return false;
    waits_.fill(1);  // whoever records a film has no use for the same picture after a while
    return std::exchange(doubtful_, 0) != 0;
}

bool SeekWatch::HasStayedLong(int64_t waited) const {
    // Recordings may take any time for each picture, one after another.
    return waited > std::max(kShortestPause, 4 * std::ranges::min(waits_));
}

bool SeekWatch::HasMovedUntimed(int64_t now) {
    const int64_t waited = now - std::exchange(came_, now), shortest = std::ranges::min(waits_);
    const bool wasPaused = waits_.back() != 0 && HasStayedLong(waited);
    std::shift_right(waits_.begin(), waits_.end(), 1);
    // However often the user looks for a place, the film plays as fast as before. Recordings may stay slow.
    waits_[0] = wasPaused ? 2 * shortest : waited;
    return wasPaused;
}

bool SeekWatch::HasMoved(int64_t step, int64_t duration, int64_t waited) {
    constexpr int64_t kMostSteps = 6, kUsualDuration = platform::kTicksPerSecond / 25;
    // Not all applications tell it, and these, too, may count in a unit of their own.
    if (duration <= 0) duration = usualStep_ == 0 ? kUsualDuration : std::min(kUsualDuration, usualStep_);
    const int64_t usual = std::max(duration, usualStep_), rounding = duration / 16;
    const bool isFar = step < 0 || step > kMostSteps * usual;
    // An average may lie between whole pictures, and times are rounded.
    const bool isUsual = !isFar && step + rounding < usual + duration;
    const bool wasPaused = HasStayedLong(waited);
    const bool hasJumped = isFar || (wasPaused && (!isUsual || doubtful_ != 0));

    if (step > 0 && !wasPaused) {
        const int64_t counted = std::min(step, kMostSteps * usual);
        usualStep_ = usualStep_ == 0 ? counted : usualStep_ + (counted - usualStep_) / 16;
    }
    std::shift_right(waits_.begin(), waits_.end(), 1);
    waits_[0] = waited;
    if (isFar) waits_ = {};
    constexpr int kMostLate = 2;  // pictures that features are behind
    doubtful_ = hasJumped ? 0 : isUsual ? std::max(doubtful_ - 1, 0) : kMostLate;
    return hasJumped;
}

}  // namespace mmd
