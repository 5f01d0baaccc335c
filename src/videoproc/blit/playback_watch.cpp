#include "videoproc/blit/playback_watch.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/features/frc/rate_converter.h"

namespace mmd {
namespace {

constexpr int64_t kLongestGap = platform::kTicksPerSecond, kShortestPause = platform::kTicksPerSecond / 4,
                  kShortestSlide = 5 * platform::kTicksPerSecond / 2;

}  // namespace

PlaybackWatch::Picture::Picture(const BlitParams& params)
    : surface(params.Current().surface ? params.Current().surface->Original() : Ref<VideoSurface>()),
      version(surface ? surface->Version() : 0),
      stream(surface ? surface->Stream() : 0),
      start(params.Current().start),
      isOddField(params.ShowsField() && params.showsOddField) {}

PlaybackStep PlaybackWatch::Follow(const BlitParams& params) {
    const Picture last = std::exchange(shown_, Picture(params));
    const bool isFirst = came_ == 0;
    PlaybackStep playback{.time = isFirst ? 0 : shown_.start - last.start};
    hasClock_ = hasClock_ || playback.time != 0;
    const bool isSame = shown_.surface && shown_.surface == last.surface && shown_.version == last.version;
    playback.isRepeated = IsRepeated(params, last, isSame);
    const int64_t now = platform::Ticks(), came = params.lastNewPictureTime.value_or(now),
                  waited = came - came_;
    const bool standsStill = params.lastNewPictureTime ? came == came_ : isSame,
               stays = standsStill && now - came_ >= kShortestPause, stayed = std::exchange(stays_, stays);
    if (stays) waits_.fill(1);  // whoever records a film has no use for the same picture after a while
    if (playback.isRepeated) {
        playback.isImmediate = stays && !stayed;
    } else {
        came_ = came;
        // Players that share a processor may share a window, too, as thumbnails do.
        const SurfaceRect place = std::exchange(place_, params.Current().destination);
        const bool isBeside = !IsEmpty(place) && IsEmpty(Clipped(place, place_)),
                   isOther = !isFirst && (shown_.stream != last.stream || isBeside);
        playback.isDiscontinuous = playback.time < 0 || playback.time > kLongestGap || isOther;
        if (playback.time != 0) {
            const int64_t before = std::exchange(step_, playback.time);
            // Cinema films on television show pictures for two fields and for three.
            playback.keepsPace =
                !isOther && std::abs(step_ - before) <= std::max(std::abs(step_), std::abs(before)) / 2;
        }
        const int64_t duration = params.Current().end - shown_.start,
                      lastDuration = std::exchange(duration_, duration);
        // Some applications tell of all pictures that they are long, others of none.
        const bool isStill =
                       (std::max(duration, playback.time) >= kShortestPause && waited >= kShortestPause) ||
                       (duration >= kShortestPause && duration / 2 > lastDuration),
                   wasPaused = !isFirst && waited > 0 && WasPaused(waited);
        if (isFirst || isOther) beginning_ = shown_.start;
        // Thumbnails leave pictures out. Loops show all of theirs, so that the last ones come first where a
        // film begins again. Another one begins where it doesn't go on and the last picture's surface has
        // gone with its player.
        const bool isSought = playback.time > kLongestGap ||
                              (playback.time < 0 && shown_.start != beginning_ && !playback.keepsPace) ||
                              (lastDuration > 0 && playback.time - lastDuration >= kShortestPause) ||
                              (playback.time <= 0 && !isFirst && !last.surface);
        playback.isImmediate = isOther || isSought || stays || stayed || wasPaused || isStill;
        beginning_ = std::min(beginning_, shown_.start);
    }
    return playback;
}

bool PlaybackWatch::IsRepeated(const BlitParams& params, const Picture& last, bool isSame) {
    // Without a clock, all pictures may lie in the same surface, too.
    constexpr uint32_t kMostWithoutClock = 2;
    // Where surfaces take turns, a picture from elsewhere may look the same.
    const int64_t step = shown_.start - last.start;
    const bool isNear = step >= 0 && step < kShortestPause;
    // Films at another rate show a picture for several frames, which have times of their own.
    if (params.rates.IsWanted() && !RateConverter::IsNewInputPhase(params.rates.ratio, params.rates.phase))
        return isSame && isNear;
    // Direct3D 11 tells the time of each frame of the display. Pictures that come beside others have surfaces
    // of their own.
    const bool isPaused = isNear && params.pictures.size() > 1;
    if (isSame && shown_.isOddField == last.isOddField && (isPaused || IsOfDecoder(*shown_.surface.Get())))
        return true;
    repetitions_ = shown_ == last && shown_.surface ? repetitions_ + 1 : 0;
    const bool isFew = repetitions_ <= kMostWithoutClock && params.Current().end != shown_.start;
    return repetitions_ != 0 && (hasClock_ || isFew);
}

bool PlaybackWatch::WasPaused(int64_t waited) {
    const int64_t shortest = std::ranges::min(waits_);
    // Recordings may take long for each picture, one after another, but slides stay for longer.
    const bool wasPaused = waited >= std::clamp(4 * shortest, kShortestPause, kShortestSlide);
    if (shortest == 0) waits_.fill(waited);
    std::shift_right(waits_.begin(), waits_.end(), 1);
    // However often the user looks for a place, the film plays as fast as before.
    waits_[0] = std::max(wasPaused && shortest != 0 ? std::min(2 * shortest, waited) : waited, int64_t{1});
    return wasPaused;
}

}  // namespace mmd
