#include "videoproc/blit/playback_watch.h"

#include <algorithm>
#include <array>

#include "gpu/picture_flags.h"
#include "platform/clock.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::film_watch_test {
namespace {

/// Follows a sequence of blits. `isRepeated`: the blit must count as the same picture as before.
/// `isImmediate`: it must be shown without the delay that some features have, because the player is paused or
/// has made a seek.
TEST(PauseAndSeekDetection, RecognizesRepeatedPicturesPausesAndSeeks) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12),
                       other = bed.Make(64, 32, SurfaceFormat::NV12);
    struct Blit {
        VideoSurface& picture;
        int64_t start, end;        ///< of the picture, as the player says, in units of 100 ns
        bool isRepeated = false;   ///< expected
        bool isImmediate = false;  ///< expected
        int wait = 40;             ///< time since the last blit, in ms
        bool showsOddField = false;
        bool isInterpolated = false;  ///< a second frame for the same picture
        bool showsField = true;       ///< false: the whole frame
        uint32_t player = 0;          ///< which of two players shows it
    };
    // A picture that stays for a quarter of a second is paused, or a still. A jump forwards by as much is a
    // seek, and so is a step back, except to the beginning (a loop) or at the same pace (reverse playback).
    // Usual pictures are only 400 units long here, as no shorter time than a quarter of a second matters.
    const Blit blits[] = {
        // The first picture.
        {.picture = *surface, .start = 0, .end = 400},
        {.picture = *surface, .start = 0, .end = 400, .isRepeated = true},
        {.picture = *surface, .start = 0, .end = 400, .isRepeated = true},
        // Some players pass no real times, and write new pictures to the same surface. So as long as the time
        // has never changed, only two repetitions are believed.
        {.picture = *surface, .start = 0, .end = 400},
        {.picture = *surface, .start = 400, .end = 800},
        {.picture = *surface, .start = 400, .end = 800, .isRepeated = true},
        // The second field of the same picture isn't a repetition.
        {.picture = *surface, .start = 400, .end = 800, .showsOddField = true},
        {.picture = *surface, .start = 400, .end = 800, .isRepeated = true, .showsOddField = true},
        // A new picture with the time of the last one.
        {.picture = *other, .start = 400, .end = 800},
        {.picture = *other, .start = 800, .end = 1200},
        // An interpolated frame, which has its own time.
        {.picture = *other, .start = 1200, .end = 1600, .isRepeated = true, .isInterpolated = true},
        // An interpolated frame of another surface, so of a new picture.
        {.picture = *surface, .start = 1600, .end = 2000, .isInterpolated = true},
        // The next picture is shown as a whole frame. Then another field doesn't make another picture.
        {.picture = *surface, .start = 2000, .end = 2400, .showsField = false},
        {.picture = *surface,
         .start = 2000,
         .end = 2400,
         .isRepeated = true,
         .showsOddField = true,
         .showsField = false},
        // Paused.
        {.picture = *surface,
         .start = 2000,
         .end = 2400,
         .isRepeated = true,
         .isImmediate = true,
         .wait = 400},
        // Only one blit of a pause is immediate.
        {.picture = *surface, .start = 2000, .end = 2400, .isRepeated = true, .wait = 400},
        // The first picture after the pause.
        {.picture = *other, .start = 2400, .end = 2800, .isImmediate = true, .wait = 1},
        {.picture = *surface, .start = 2800, .end = 3200},
        // A picture that comes after 400 ms instead of 40 ends a pause, too.
        {.picture = *other, .start = 3200, .end = 3600, .isImmediate = true, .wait = 400},
        {.picture = *other, .start = 3600, .end = 4000},
        // A still, which lasts for four seconds.
        {.picture = *other, .start = 4000, .end = 40'000'000, .isImmediate = true},
        // A loop back to the beginning isn't a seek.
        {.picture = *surface, .start = 0, .end = 400},
        // Thumbnails, which skip pictures.
        {.picture = *other, .start = 3'000'000, .end = 3'000'400, .isImmediate = true},
        {.picture = *surface, .start = 6'000'000, .end = 6'000'400, .isImmediate = true},
        {.picture = *other, .start = 6'000'400, .end = 6'000'800},
        // The other player.
        {.picture = *surface, .start = 6'000'800, .end = 6'001'200, .isImmediate = true, .player = 1},
        {.picture = *other, .start = 6'001'200, .end = 6'001'600, .player = 1},
        {.picture = *surface, .start = 6'001'600, .end = 6'002'000, .player = 1},
        // A short step back.
        {.picture = *other, .start = 6'001'200, .end = 6'001'600, .isImmediate = true, .player = 1},
        // The next one: reversed.
        {.picture = *surface, .start = 6'000'800, .end = 6'001'200, .player = 1},
        // An interpolated frame.
        {.picture = *surface,
         .start = 6'001'200,
         .end = 6'001'600,
         .isRepeated = true,
         .isInterpolated = true,
         .player = 1},
        // The surface is the same, but its time is eight seconds later: a new picture after a seek.
        {.picture = *surface,
         .start = 90'000'000,
         .end = 90'000'400,
         .isImmediate = true,
         .isInterpolated = true,
         .player = 1}};
    platform::ManualClock clock;
    PlaybackWatch watch;
    for (const Blit& blit : blits) {
        clock.Advance(platform::ms(blit.wait));
        blit.picture.SetStream(blit.player);
        BlitParams params{.pictures = {{.start = blit.start, .end = blit.end, .surface = &blit.picture}},
                          .deinterlacer = blit.showsField ? DeintMode::Bob : DeintMode::None,
                          .showsOddField = blit.showsOddField};
        params.pictures[0].format.fields = HostSampleFormat::EvenFieldFirst;
        if (blit.isInterpolated) params.rates = {.ratio = RateRatio::FiveForTwo, .phase = 2};
        const PlaybackStep playback = watch.Follow(params);
        EXPECT_EQ(playback.isRepeated, blit.isRepeated) << "blit " << &blit - blits;
        EXPECT_EQ(playback.isImmediate, blit.isImmediate) << "blit " << &blit - blits;
    }
}

/// Some players pass the time of the display's frame instead of the picture's. Decoders say when they write a
/// surface.
TEST(PauseAndSeekDetection, RecognizesDecodedPicturesDespiteNewTimes) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, SurfaceFormat::NV12);
    PictureRecordOf(*surface)[kDecodedByte] = std::byte{1};  // marks it as decoded
    PlaybackWatch watch;
    for (int64_t frame = 0; frame < 6; ++frame) {
        const bool isNew = frame % 2 == 0;
        if (isNew) surface->MarkWritten();
        const BlitParams params{
            .pictures = {{.start = frame * 400, .end = (frame + 1) * 400, .surface = &*surface}}};
        EXPECT_EQ(watch.Follow(params).isRepeated, !isNew) << "frame " << frame;
    }
}

/// If a feature held back a picture until the next one comes, it would appear half a second late.
TEST(PauseAndSeekDetection, AsksForImmediateDisplayAtTwoPicturesPerSecond) {
    PictureBed bed(sim::kChip130);
    const std::array pictures{bed.Make(64, 32, SurfaceFormat::NV12), bed.Make(64, 32, SurfaceFormat::NV12)};
    platform::ManualClock clock;
    PlaybackWatch watch;
    for (int64_t i = 0; i < 12; ++i) {
        clock.Advance(platform::ms(500));
        // The application passes the duration of a display frame.
        const int64_t start = i * platform::kTicksPerSecond / 2, frame = platform::kTicksPerSecond / 60;
        const PlaybackStep playback = watch.Follow(
            {.pictures = {{.start = start, .end = start + frame, .surface = &*pictures[i % 2]}}});
        EXPECT_TRUE(i == 0 || playback.isImmediate) << "picture " << i;  // nothing is known of the first one
    }
}

/// A feature that delays a video by one picture has to show the last one when no other follows.
TEST(PauseAndSeekDetection, MeasuresPausesFromTheLastNewPicture) {
    PictureBed bed(sim::kChip130);
    const std::array pictures{bed.Make(64, 32, SurfaceFormat::NV12), bed.Make(64, 32, SurfaceFormat::NV12)};
    platform::ManualClock clock;
    PlaybackWatch watch;
    int64_t lastNewPictureTime = 0;  // as the feature reports it
    for (int64_t i = 0; i < 20; ++i) {
        clock.Advance(platform::ms(40));
        constexpr int64_t kLast = 8;  // the last picture that comes
        if (i <= kLast) lastNewPictureTime = platform::Ticks();
        // The ninth picture is the last one, and is shown three blits late.
        const int64_t shown = std::min(i, i < kLast + 3 ? kLast - 1 : kLast);
        const PlaybackStep playback = watch.Follow(
            {.pictures = {{.start = shown * 400, .end = (shown + 1) * 400, .surface = &*pictures[shown % 2]}},
             .lastNewPictureTime = lastNewPictureTime});
        // Pictures that stay for a quarter of a second are paused: 7 * 40 ms.
        constexpr int64_t kBlitsUntilPause = 7;
        EXPECT_EQ(playback.isImmediate, i == kLast + kBlitsUntilPause) << "blit " << i;
    }
}

/// Both show a sequence of pictures for seconds each. Slides must be shown without delay. When recording, two
/// seconds are just the time that a picture takes, so it may be delayed.
TEST(PauseAndSeekDetection, DistinguishesSlidesFromSlowRecordings) {
    PictureBed bed(sim::kChip130);
    const std::array pictures{bed.Make(64, 32, SurfaceFormat::NV12), bed.Make(64, 32, SurfaceFormat::NV12)};
    constexpr int kRecording = 2000, kSlides = 3000;  // time from one picture to the next, in ms
    for (const int wait : {kRecording, kSlides}) {
        platform::ManualClock clock;
        PlaybackWatch watch;
        for (int64_t i = 0; i < 12; ++i) {
            clock.Advance(platform::ms(wait));
            const PlaybackStep playback = watch.Follow(
                {.pictures = {{.start = i * 400, .end = (i + 1) * 400, .surface = &*pictures[i % 2]}}});
            // The second picture comes before the player's pace is known.
            EXPECT_EQ(playback.isImmediate, i == 1 || (i > 1 && wait == kSlides)) << "picture " << i;
        }
    }
}

/// If the player passes the next picture, too, each repetition is recognised. If all pictures come in one
/// surface, only the first repetitions are, and only if their times are equal.
TEST(PauseAndSeekDetection, DetectsPausesOfInterlacedVideo) {
    PictureBed bed(sim::kChip130);
    const std::array pictures{bed.Make(64, 32, SurfaceFormat::NV12), bed.Make(64, 32, SurfaceFormat::NV12),
                              bed.Make(64, 32, SurfaceFormat::NV12)};
    for (const bool hasNext : {false, true})
        for (const int64_t timeStep : {0, 400}) {
            platform::ManualClock clock;
            PlaybackWatch watch;
            constexpr size_t kPause = 12, kFew = 2;  // the last field; repetitions that are still recognised
            for (size_t i = 0; i < 24; ++i) {
                clock.Advance(platform::ms(20));
                const size_t field = std::min(i, kPause);  // no new fields come after the twelfth
                const int64_t start = static_cast<int64_t>(i) * timeStep;
                const auto pictureAt = [&](size_t picture) {
                    BlitSample sample{.start = start,
                                      .end = start + 400,
                                      .surface = &*pictures[hasNext ? picture % pictures.size() : 0]};
                    sample.format.fields = HostSampleFormat::EvenFieldFirst;
                    return sample;
                };
                BlitParams params{.pictures = {pictureAt(field / 2)},
                                  .deinterlacer = DeintMode::Bob,
                                  .showsOddField = field % 2 != 0};
                if (hasNext) params.pictures.push_back(pictureAt(field / 2 + 1));
                const bool isPause = i > kPause && (hasNext || (timeStep == 0 && i <= kPause + kFew));
                EXPECT_EQ(watch.Follow(params).isRepeated, isPause) << "blit " << i;
            }
        }
}

}  // namespace
}  // namespace mmd::film_watch_test
