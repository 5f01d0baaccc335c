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

// Pictures further apart than `kLongestGap` don't follow each other. One that stays for `kShortestPause` is
// paused or still; in slow recordings, only one that stays for up to `kShortestSlide`.
constexpr int64_t kLongestGap = platform::kTicksPerSecond, kShortestPause = platform::kTicksPerSecond / 4,
                  kShortestSlide = 5 * platform::kTicksPerSecond / 2;

}  // namespace

PlaybackWatch::Picture::Picture(const BlitParams& params)
    : surface(params.Current().surface ? params.Current().surface->Original() : Ref<VideoSurface>()),
      version(surface ? surface->Version() : 0),
      stream(surface ? surface->Stream() : 0),
      start(params.Current().start),
      isOddField(params.ShowsField() && params.showsOddField) {}

/// Finds out how playback came to this picture: whether it is the last one again, how long that one stayed,
/// and for a new one, whether the player paused or sought.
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
    // An application that shows the same picture for long isn't recording: further long waits are pauses.
    if (stays) waits_.fill(1);
    if (playback.isRepeated) {
        playback.isImmediate = stays && !stayed;
    } else {
        came_ = came;
        // Another player may use the same processor: then the stream is another one, or the picture lies
        // beside the last one, as thumbnails do.
        const SurfaceRect place = std::exchange(place_, params.Current().destination);
        const bool isBeside = !IsEmpty(place) && IsEmpty(Clipped(place, place_)),
                   isOther = !isFirst && (shown_.stream != last.stream || isBeside);
        playback.isDiscontinuous = playback.time < 0 || playback.time > kLongestGap || isOther;
        if (playback.time != 0) {
            const int64_t before = std::exchange(step_, playback.time);
            // Steps may differ by half: film on television has two and three fields a picture in turn.
            playback.keepsPace =
                !isOther && std::abs(step_ - before) <= std::max(std::abs(step_), std::abs(before)) / 2;
        }
        const int64_t duration = params.Current().end - shown_.start,
                      lastDuration = std::exchange(duration_, duration);
        // A long duration alone says nothing, as some applications give it for all pictures. So it has to be
        // true of the time that has passed, too, or be much longer than the last one.
        const bool isStill =
                       (std::max(duration, playback.time) >= kShortestPause && waited >= kShortestPause) ||
                       (duration >= kShortestPause && duration / 2 > lastDuration),
                   wasPaused = !isFirst && waited > 0 && WasPaused(waited);
        if (isFirst || isOther) beginning_ = shown_.start;
        // It's a seek if the time jumps by more than a second, or back (but not to the beginning, as in a
        // loop, and not in reverse playback), if pictures are left out, as for thumbnails, or if the time
        // doesn't go on and the last surface is gone: then another video begins.
        const bool isSought = playback.time > kLongestGap ||
                              (playback.time < 0 && shown_.start != beginning_ && !playback.keepsPace) ||
                              (lastDuration > 0 && playback.time - lastDuration >= kShortestPause) ||
                              (playback.time <= 0 && !isFirst && !last.surface);
        playback.isImmediate = isOther || isSought || stays || stayed || wasPaused || isStill;
        beginning_ = std::min(beginning_, shown_.start);
    }
    return playback;
}

/// Whether the blit shows the last picture again. `isSame`: the surface is the same, with the same version.
bool PlaybackWatch::IsRepeated(const BlitParams& params, const Picture& last, bool isSame) {
    // If an application gives no times, it may also have all pictures in the same surface without a sign. So
    // after that many repetitions they count as new ones.
    constexpr uint32_t kMostWithoutClock = 2;
    // Applications reuse surfaces, so the same one much later may be another picture.
    const int64_t step = shown_.start - last.start;
    const bool isNear = step >= 0 && step < kShortestPause;
    // With frame rate conversion, each picture is shown for several frames, which have times of their own.
    if (params.rates.IsWanted() && !RateConverter::IsNewInputPhase(params.rates.ratio, params.rates.phase))
        return isSame && isNear;
    // Direct3D 11 gives a new time with each frame of the display, so the time doesn't tell. But pictures
    // that come with neighbours have surfaces of their own.
    const bool isPaused = isNear && params.pictures.size() > 1;
    if (isSame && shown_.isOddField == last.isOddField && (isPaused || IsOfDecoder(*shown_.surface.Get())))
        return true;
    repetitions_ = shown_ == last && shown_.surface ? repetitions_ + 1 : 0;
    const bool isFew = repetitions_ <= kMostWithoutClock && params.Current().end != shown_.start;
    return repetitions_ != 0 && (hasClock_ || isFew);
}

/// Whether the last picture stayed so long that the player must have been paused: four times as long as the
/// shortest of the pictures before. Call it once for each new picture.
bool PlaybackWatch::WasPaused(int64_t waited) {
    const int64_t shortest = std::ranges::min(waits_);
    // In recordings, each picture may take long. But beyond `kShortestSlide`, it's a slide show.
    const bool wasPaused = waited >= std::clamp(4 * shortest, kShortestPause, kShortestSlide);
    if (shortest == 0) waits_.fill(waited);
    std::shift_right(waits_.begin(), waits_.end(), 1);
    // A pause counts as a short wait, so that several of them in a row don't pass for slow playback.
    waits_[0] = std::max(wasPaused && shortest != 0 ? std::min(2 * shortest, waited) : waited, int64_t{1});
    return wasPaused;
}

}  // namespace mmd
