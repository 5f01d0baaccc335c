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
        int64_t start, end;        ///< of the picture, as the player says; 400 is the duration of one
        bool isRepeated;           ///< expected
        bool isImmediate = false;  ///< expected
        int wait = 40;             ///< time since the last blit, in ms
        bool showsOddField = false;
        bool isInterpolated = false;  ///< a second frame for the same picture
        bool showsField = true;       ///< false: the whole frame
        uint32_t player = 0;          ///< which of two players shows it
    };
    // picture, start, end, isRepeated, isImmediate, wait, showsOddField, isInterpolated, showsField, player
    const Blit blits[] = {
        {*surface, 0, 400, false},  // the first picture
        {*surface, 0, 400, true},
        {*surface, 0, 400, true},
        {*surface, 0, 400, false},  // all times are equal, so it may be a new picture
        {*surface, 400, 800, false},
        {*surface, 400, 800, true},
        {*surface, 400, 800, false, false, 40, true},  // its second field
        {*surface, 400, 800, true, false, 40, true},
        {*other, 400, 800, false},  // a new picture with the time of the last one
        {*other, 800, 1200, false},
        {*other, 1200, 1600, true, false, 40, false, true},  // an interpolated frame, which has its own time
        {*surface, 1600, 2000, false, false, 40, false, true},  // another surface, so a new picture
        {*surface, 2000, 2400, false, false, 40, false, false, false},
        {*surface, 2000, 2400, true, false, 40, true, false, false},  // shown as a whole, not by fields
        {*surface, 2000, 2400, true, true, 400},                      // paused
        {*surface, 2000, 2400, true, false, 400},                     // only one blit of a pause is immediate
        {*other, 2400, 2800, false, true, 1},                         // the first picture after the pause
        {*surface, 2800, 3200, false},
        {*other, 3200, 3600, false, true, 400},  // the picture before had stayed for long
        {*other, 3600, 4000, false},
        {*other, 4000, 40'000'000, false, true},      // a still, which lasts for four seconds
        {*surface, 0, 400, false},                    // a loop back to the beginning isn't a seek
        {*other, 3'000'000, 3'000'400, false, true},  // thumbnails, which skip pictures
        {*surface, 6'000'000, 6'000'400, false, true},
        {*other, 6'000'400, 6'000'800, false},
        {*surface, 6'000'800, 6'001'200, false, true, 40, false, false, true, 1},  // the other player
        {*other, 6'001'200, 6'001'600, false, false, 40, false, false, true, 1},
        {*surface, 6'001'600, 6'002'000, false, false, 40, false, false, true, 1},
        {*other, 6'001'200, 6'001'600, false, true, 40, false, false, true, 1},     // a short step back
        {*surface, 6'000'800, 6'001'200, false, false, 40, false, false, true, 1},  // the next one: reversed
        {*surface, 6'001'200, 6'001'600, true, false, 40, false, true, true, 1},    // an interpolated frame
        // redrawn after a seek
        {*surface, 90'000'000, 90'000'400, false, true, 40, false, true, true, 1}};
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
    PictureRecordOf(*surface)[kDecodedByte] = std::byte{1};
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
    for (const int wait : {2000, 3000}) {
        platform::ManualClock clock;
        PlaybackWatch watch;
        for (int64_t i = 0; i < 12; ++i) {
            clock.Advance(platform::ms(wait));
            const PlaybackStep playback = watch.Follow(
                {.pictures = {{.start = i * 400, .end = (i + 1) * 400, .surface = &*pictures[i % 2]}}});
            // The second picture comes before the player's pace is known.
            constexpr int kSlides = 3000;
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
            constexpr size_t kPause = 12, kFew = 2;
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
