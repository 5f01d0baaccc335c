// Videos that are shown at a higher frame rate than they have.

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <optional>
#include <string>

#include "frontend/d3d9/processor_player.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/thread_pool.h"

namespace mmd::smooth_films_test {
namespace {

using namespace processor_player;

// With the setting `FrameRateConv_ENABLE_DEF`, the library shows interpolated frames between the pictures of
// a video. It can make two frames for one picture, or five for two.

constexpr uint32_t kLarge = 160, kHigh = 96;  // size of the video
constexpr int64_t kPicture = 400'000;         // duration of a picture, in units of 100 ns as all times here

/// A player with a video whose pattern moves to the left by four pixels in each picture.
struct SmoothPlayer : Player {
    SmoothPlayer(const sim::Chip& chip, bool isSmoothed)
        : Player(chip, processor::kProgressive, kXrgb,
                 {{"FrameRateConv_ENABLE_DEF", isSmoothed ? "1" : "0"}}) {
        for (sim::SurfaceHandle& film : films) {
            film = dx9.CreateSurface({.width = kLarge, .height = kHigh});
            for (uint32_t y = 0; y < kHigh / 2; ++y)
                std::ranges::fill(dx9.View(film).Row(1, y), std::byte{128});
        }
    }
    /// Shows the frame that is due `time` after the picture's start, and returns a row of the window.
    std::vector<std::byte> ShowAt(uint32_t picture, int64_t time) {
        // Draws the picture: waves that have moved by four pixels since the one before.
        const sim::SurfaceHandle film = films[picture % films.size()];
        for (uint32_t y = 0; y < kHigh; ++y)
            for (uint32_t x = 0; x < kLarge; ++x) {
                const double moved = x + 4.0 * picture;
                dx9.View(film).Row(0, y)[x] =
                    std::byte(126 + 90 * std::sin(moved / 9) * std::cos((moved + y) / 31));
            }
        samples.clear();
        Add(film, kWindow);
        samples[0].source = {0, 0, kLarge, kHigh};
        samples[0].startTime = begin + (picture + 1) * kPicture;
        samples[0].endTime = samples[0].startTime + kPicture;
        blit.targetTime = samples[0].startTime + time;
        EXPECT_EQ(Show(), 0u);
        // A worker decides which features run, here before the next frame.
        PoolOf(*dx9.Library())->Flush(WorkerKind::CapabilityRequests, dx9.Library());
        const auto row = dx9.View(window).Row(0, 40);
        return {row.begin(), row.end()};
    }

    std::array<sim::SurfaceHandle, 4> films;
    int64_t begin = 0;  ///< time of one picture before the video starts
};

/// Plays a video on a display that shows `frames` frames for `pictures` pictures, and returns how many of the
/// last ten frames equal the one before. The player drops frame number `odd`, or passes a time for it that is
/// too high by `late`.
int CountRepetitions(const sim::Chip& chip, bool isSmoothed, uint32_t frames, uint32_t pictures,
                     std::optional<uint32_t> odd = {}, int64_t late = 0) {
    platform::ManualClock clock;  // with real time, a busy computer would look like a paused player
    SmoothPlayer player(chip, isSmoothed);
    constexpr uint32_t kAll = 20, kMeasured = 10;  // numbers of frames
    std::vector<std::byte> last;
    int repetitions = 0;
    for (uint32_t frame = 0; frame < kAll; ++frame) {
        const bool isOdd = frame == odd;
        if (isOdd && late == 0) continue;
        // The picture that is due, and the frame's time since the start of that picture.
        const uint32_t picture = frame * pictures / frames;
        std::vector<std::byte> shown = player.ShowAt(
            picture, frame * kPicture * pictures / frames - picture * kPicture + (isOdd ? late : 0));
        if (frame >= kAll - kMeasured) repetitions += shown == last;
        last = std::move(shown);
    }
    return repetitions;
}

TEST(FrameInterpolation, ShowsNewFramesBetweenPicturesIfTheSettingIsOn) {
    // A display with twice the video's rate, and one with five frames for two pictures (60 Hz for 24 pictures
    // a second). Without interpolation, each new picture is followed by one or two repetitions: of ten
    // frames, five or four show a new picture, and all others repeat it.
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        EXPECT_EQ(CountRepetitions(chip, /*isSmoothed=*/true, /*frames=*/2, /*pictures=*/1), 0);
        EXPECT_EQ(CountRepetitions(chip, /*isSmoothed=*/true, /*frames=*/5, /*pictures=*/2), 0);
    }
    EXPECT_EQ(CountRepetitions(sim::kChip130, /*isSmoothed=*/false, /*frames=*/2, /*pictures=*/1), 5);
    EXPECT_EQ(CountRepetitions(sim::kChip130, /*isSmoothed=*/false, /*frames=*/5, /*pictures=*/2), 6);
}

TEST(FrameInterpolation, ContinuesAfterADroppedOrLateFrame) {
    constexpr int64_t kDropped = 0, kLate = 25'000;  // 2.5 ms
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130})
        for (uint32_t odd = 11; odd < 16; ++odd)  // number of the frame
            for (const int64_t late : {kDropped, kLate}) {
                SCOPED_TRACE(std::to_string(chip.family) + " frame " + std::to_string(odd));
                EXPECT_EQ(
                    CountRepetitions(chip, /*isSmoothed=*/true, /*frames=*/2, /*pictures=*/1, odd, late), 0)
                    << late;
                EXPECT_EQ(
                    CountRepetitions(chip, /*isSmoothed=*/true, /*frames=*/5, /*pictures=*/2, odd, late), 0)
                    << late;
            }
}

TEST(FrameInterpolation, ContinuesAfterTimestampsRestart) {
    // The video begins at time 0, then at the current time as some players count it, and at the ends of the
    // type.
    constexpr int64_t kSince1601 = 134'000'000'000'000'000, kFar = 100 * kPicture,
                      kLatest = std::numeric_limits<int64_t>::max() - kFar,
                      kEarliest = std::numeric_limits<int64_t>::min() + kFar;
    // Two frames for one picture, and five for two.
    for (const uint32_t frames : {2u, 5u}) {
        platform::ManualClock clock;
        SmoothPlayer player(sim::kChip130, /*isSmoothed=*/true);
        for (const int64_t begin : {int64_t{0}, kSince1601, kLatest, kEarliest, kSince1601}) {
            player.begin = begin;
            const uint32_t pictures = frames / 2;
            // Shows 20 frames, and counts which of the last ten equal the one before.
            std::vector<std::byte> last;
            int repetitions = 0;
            for (uint32_t frame = 0; frame < 20; ++frame) {
                const uint32_t picture = frame * pictures / frames;
                std::vector<std::byte> shown =
                    player.ShowAt(picture, frame * kPicture * pictures / frames - picture * kPicture);
                if (frame >= 10) repetitions += shown == last;
                last = std::move(shown);
            }
            // No real video has times so near to the limits of the type.
            if (begin != kLatest && begin != kEarliest) {
                EXPECT_EQ(repetitions, 0) << begin;
            }
        }
    }
}

/// If the clocks of the display and the player differ a little, a picture sometimes gets one frame more or
/// fewer. That must not make other frames repeat.
TEST(FrameInterpolation, RepeatsNoFramesIfTheClocksDriftOrJitter) {
    struct Display {
        int64_t frame, begin;  ///< duration of a frame, and time of the first one, in units of 100 ns
        int repetitions;       ///< frames that equal the one before
        int64_t jitter = 0;    ///< by which the player's times deviate
    };
    // Frames of 200,000 would be two for a picture, and those of 160,000 five for two pictures. With 199,000,
    // frames come a little earlier in each picture, until one picture gets a third frame.
    constexpr std::array kJitter{0, 1, -1, 1, -1, 0, 0};  // factors of `jitter` for successive frames
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130})
        for (const auto& [length, begin, wanted, jitter] : {Display{199'000, 40'000, 1},
                                                            {159'800, 6'000, 0},
                                                            {160'200, 75'000, 0},
                                                            {200'000, 100'000, 0, 18'000},
                                                            {160'000, 40'000, 0, 18'000}}) {
            SCOPED_TRACE(std::to_string(chip.family) + " frames of " + std::to_string(length));
            platform::ManualClock clock;
            SmoothPlayer player(chip, /*isSmoothed=*/true);
            std::vector<std::byte> last;
            int repetitions = 0;
            for (int64_t frame = 0; frame < 70; ++frame) {
                const int64_t time = begin + frame * length;
                std::vector<std::byte> shown = player.ShowAt(
                    static_cast<uint32_t>(time / kPicture),
                    time % kPicture + jitter * kJitter[static_cast<size_t>(frame) % kJitter.size()]);
                if (frame >= 12) repetitions += shown == last;  // by then, the library knows the rates
                last = std::move(shown);
            }
            EXPECT_EQ(repetitions, wanted);
        }
}

/// During playback, interpolated frames are delayed. After a pause, the picture at which the player stopped
/// must be shown.
TEST(FrameInterpolation, ShowsThePausedPictureItselfNotAnInterpolatedFrame) {
    constexpr uint32_t kPause = 12;                 // picture at which the player pauses
    constexpr platform::ms kFrame{20}, kWait{300};  // between frames during playback, and in the pause
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        platform::ManualClock clock;
        // The second player shows each picture as it is, for comparison.
        SmoothPlayer smooth(chip, /*isSmoothed=*/true), plain(chip, /*isSmoothed=*/false);
        for (uint32_t frame = 0; frame <= 2 * kPause; ++frame) {  // two for each picture
            clock.Advance(kFrame);
            smooth.ShowAt(frame / 2, frame % 2 * kPicture / 2);
        }
        EXPECT_NE(smooth.ShowAt(kPause, 0), plain.ShowAt(kPause, 0)) << "still delayed";
        // The paused picture twice, and then steps from picture to picture, ahead and back.
        for (const uint32_t picture : {kPause, kPause, kPause + 1, kPause + 2, kPause + 1}) {
            clock.Advance(kWait);
            EXPECT_EQ(smooth.ShowAt(picture, 0), plain.ShowAt(picture, 0)) << picture;
        }
    }
}

}  // namespace
}  // namespace mmd::smooth_films_test
