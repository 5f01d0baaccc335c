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

// Playback has jumped between pictures whose times are more than `kLongestGap` apart. A picture that stays
// for `kShortestPause` is paused or a still. Where pictures always stay long, as in slow recordings, that
// limit rises (`WasPaused`), but only up to `kShortestSlide`.
constexpr int64_t kLongestGap = platform::kTicksPerSecond, kShortestPause = platform::kTicksPerSecond / 4,
                  kShortestSlide = 5 * platform::kTicksPerSecond / 2;

}  // namespace

PlaybackWatch::Picture::Picture(const BlitParams& params)
    : surface(params.Current().surface ? params.Current().surface->Original() : Ref<VideoSurface>()),
      version(surface ? surface->Version() : 0),
      stream(surface ? surface->Stream() : 0),
      start(params.Current().start),
      isOddField(params.ShowsField() && params.showsOddField) {}

/// Finds out whether the blit repeats the last picture or, if not, whether the player has paused or sought.
PlaybackStep PlaybackWatch::Follow(const BlitParams& params) {
    const Picture last = std::exchange(shown_, Picture(params));
    PlaybackStep playback{.time = shownSince_ == 0 ? 0 : shown_.start - last.start};
    hasClock_ = hasClock_ || playback.time != 0;
    const bool isSame = shown_.surface && shown_.surface == last.surface && shown_.version == last.version;
    playback.isRepeated = IsRepeated(params, last, isSame);
    // With delayed output, the caller tells when the last new picture came, as the shown one still changes.
    const int64_t now = platform::Ticks(), came = params.lastNewPictureTime.value_or(now);
    const bool noneCame = params.lastNewPictureTime ? came == shownSince_ : isSame,
               staysLong = noneCame && now - shownSince_ >= kShortestPause,
               stayedLong = std::exchange(staysLong_, staysLong);
    // Slow recordings show each picture once. This one is repeated, so further long waits are pauses, too.
    if (staysLong) waits_.fill(1);
    if (playback.isRepeated)
        playback.isImmediate = staysLong && !stayedLong;  // once for each pause
    else
        playback.isImmediate = FollowNew(params, last, came, playback) || staysLong || stayedLong;
    return playback;
}

/// Compares a new picture, which `came` at this time, with the last one. Returns whether it has to be shown
/// without delay: after a pause or a seek, and if it is a still or of another player.
bool PlaybackWatch::FollowNew(const BlitParams& params, const Picture& last, int64_t came,
                              PlaybackStep& playback) {
    const bool isFirst = shownSince_ == 0;
    const int64_t waited = came - std::exchange(shownSince_, came);
    // Another player may use the same processor: then the stream is another one, or the picture lies beside
    // the last one, as thumbnails do.
    const SurfaceRect place = std::exchange(destination_, params.Current().destination);
    const bool isBeside = !IsEmpty(place) && IsEmpty(Clipped(place, destination_)),
               isOtherVideo = !isFirst && (shown_.stream != last.stream || isBeside);
    playback.isDiscontinuous = playback.time < 0 || playback.time > kLongestGap || isOtherVideo;
    if (playback.time != 0) {
        const int64_t before = std::exchange(lastStep_, playback.time);
        // Steps may differ by half, as with 3:2 pulldown pictures take two and three fields by turns.
        playback.keepsPace = !isOtherVideo && std::abs(lastStep_ - before) <=
                                                  std::max(std::abs(lastStep_), std::abs(before)) / 2;
    }
    const int64_t duration = params.Current().end - shown_.start,
                  lastDuration = std::exchange(duration_, duration);
    // A long duration alone says nothing, as some applications give it for all pictures. So it has to be true
    // of the time that has passed, too, or be much longer than the last one.
    const bool isStill = (std::max(duration, playback.time) >= kShortestPause && waited >= kShortestPause) ||
                         (duration >= kShortestPause && duration / 2 > lastDuration),
               wasPaused = !isFirst && waited > 0 && WasPaused(waited);
    if (!earliestStart_ || isOtherVideo) earliestStart_ = shown_.start;
    // Not seeks: a jump back to the beginning, which is a loop, and steps back at the same pace, in reverse
    // playback. Like seeks: skipped pictures, as for thumbnails, and another video, which begins if time
    // doesn't advance and the last surface is gone.
    const int64_t time = playback.time;
    const bool jumpsBack = time < 0 && shown_.start != earliestStart_ && !playback.keepsPace,
               skipsPictures = lastDuration > 0 && time - lastDuration >= kShortestPause,
               beginsVideo = time <= 0 && !isFirst && !last.surface,
               hasSought = time > kLongestGap || jumpsBack || skipsPictures || beginsVideo;
    earliestStart_ = std::min(*earliestStart_, shown_.start);
    return isOtherVideo || hasSought || wasPaused || isStill;
}

/// Whether the blit shows the last picture again. `isSame`: the surface is the same, with the same version.
bool PlaybackWatch::IsRepeated(const BlitParams& params, const Picture& last, bool isSame) {
    // Applications that give no times may write new pictures to the same surface without a sign. So after
    // this many repetitions, blits count as new pictures.
    constexpr uint32_t kMostWithoutClock = 2;
    // Applications reuse surfaces, so the same one much later may be another picture.
    const int64_t step = shown_.start - last.start;
    const bool isNear = step >= 0 && step < kShortestPause;
    // With frame rate conversion, each picture is shown for several frames, which have times of their own.
    if (params.rates.IsWanted() && !RateConverter::IsNewInputPhase(params.rates.ratio, params.rates.phase))
        return isSame && isNear;
    // Direct3D 11 gives each frame of the display a new time, even if the picture stays, so times don't show
    // repetitions. But pictures that come with neighbours have surfaces of their own.
    const bool hasOwnSurface = isNear && params.pictures.size() > 1;
    if (isSame && shown_.isOddField == last.isOddField &&
        (hasOwnSurface || IsOfDecoder(*shown_.surface.Get())))
        return true;
    repetitions_ = shown_ == last && shown_.surface ? repetitions_ + 1 : 0;
    const bool hasDuration = params.Current().end != shown_.start;  // else the blit has no times at all
    return repetitions_ != 0 && (hasClock_ || (hasDuration && repetitions_ <= kMostWithoutClock));
}

/// Whether the last picture stayed so long that the player must have been paused: four times as long as the
/// shortest of the pictures before. Call it once for each new picture.
bool PlaybackWatch::WasPaused(int64_t waited) {
    const int64_t shortest = std::ranges::min(waits_);
    // In recordings, each picture may take long. But beyond `kShortestSlide`, it's a slide show.
    const bool wasPaused = waited >= std::clamp(4 * shortest, kShortestPause, kShortestSlide);
    if (shortest == 0) waits_.fill(waited);  // none is known yet, so the first one stands for all
    std::shift_right(waits_.begin(), waits_.end(), 1);
    // A pause counts as a short wait, so that several of them in a row don't pass for slow playback.
    // Twice the shortest lets the limit rise if all pictures stay longer from now on.
    waits_[0] = std::max(wasPaused && shortest != 0 ? std::min(2 * shortest, waited) : waited, int64_t{1});
    return wasPaused;
}

}  // namespace mmd
