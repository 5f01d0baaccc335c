#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "gpu/picture_flags.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "support/composing_application.h"

// Videos below a graphics layer, on Direct3D 9. Players pass one picture at a time, so the library shows such
// videos with a delay: one picture if they are interlaced, some frames if the frame rate is converted. After
// a pause, a step or a seek, the requested picture must be seen at once.

namespace mmd::composed_walks_test {
namespace {

constexpr int kWidth = 96, kHeight = 64;
constexpr CompositionRect kWhole{0, 0, kWidth, kHeight}, kText{0, 0, 16, 16};

/// The luma of the test pattern at a pixel. `time` counts fields, of which a picture has two.
double LumaAt(double time, int x, int y) {
    const double across = x + 1.5 * time, down = y;
    return 120 + 40 * std::sin(across / 5) * std::cos(down / 3) + 40 * std::sin((across + 2 * down) / 11);
}

/// A kind of video, and at which rate a display shows it.
struct VideoKind {
    const char* name;
    int frames = 1;  ///< output frames for each `pictures` pictures
    int pictures = 1;
    uint32_t firstField = 0;  ///< 1: even lines, 2: odd lines, 0: progressive
    uint32_t firstPhase = 0;  ///< the application's number for the first of the interpolated frames; 0: none

    // The time of an output frame in fields, and the picture that is due in it.
    double TimeOf(int frame) const { return 2.0 * frame * pictures / frames; }
    int PictureAt(int frame) const { return frame * pictures / frames; }
};
constexpr std::array<VideoKind, 5> kVideoKinds{{{"progressive"},
                                                {.name = "even field first", .frames = 2, .firstField = 1},
                                                {.name = "odd field first", .frames = 2, .firstField = 2},
                                                {.name = "twice the rate", .frames = 2, .firstPhase = 17},
                                                {"five frames for two pictures", 5, 2, 0, 1}}};

/// The green values of a shown frame, which tell the time of the pattern in it.
class ShownFrame {
public:
    explicit ShownFrame(std::vector<int> green) : green_(std::move(green)) {}

    /// Finds the time whose pattern is nearest to the frame, among multiples of `step`. Returns it with the
    /// mean difference of the pixels, in 8-bit steps.
    std::pair<double, double> Find(double step) const {
        std::pair<double, double> best{-1, 1e9};
        for (int i = 0; i * step < kLatest; ++i)
            if (const double error = ErrorAt(i * step); error < best.second) best = {i * step, error};
        return best;
    }

private:
    static constexpr int kLatest = 100, kEdge = 4;

    double ErrorAt(double time) const {
        // The pattern's luma at each time, converted from studio range to RGB, is calculated only once.
        static std::map<double, std::vector<double>> known;
        std::vector<double>& wanted = known[time];
        const bool isNew = wanted.empty();
        double sum = 0;
        size_t count = 0;
        // Filters mix colours at the window's edges, and the graphics layer covers the left columns.
        for (int y = kEdge; y < kHeight - kEdge; ++y)
            for (int x = kText.right + kEdge; x < kWidth - kEdge; ++x, ++count) {
                if (isNew) wanted.push_back((LumaAt(time, x, y) - 16) * 255 / 219);
                sum += std::abs(green_[size_t(y * kWidth + x)] - wanted[count]);
            }
        return sum / double(count);
    }

    std::vector<int> green_;
};

/// Shows the video below a graphics layer. `clock` is the time of the first picture, and `picture` the
/// duration of each, both in units of 100 ns.
class Player {
public:
    Player(const sim::Chip& chip, const VideoKind& film, int64_t clock, double picture, bool isInTiles,
           bool isDecoded = false)
        : film_(film),
          isDecoded_(isDecoded),
          clock_(clock),
          picture_(picture),
          bed_({.chip = chip,
                // The second setting replaces the user's choices by settings.
                .settings = {{"FrameRateConv_ENABLE_DEF", film.firstPhase != 0 ? "1" : "0"},
                             {"QMXNextVideoSettings_NA", "1"}},
                .tilesPictures = isInTiles}) {
        EXPECT_TRUE(app_.Open());
    }

    /// Advances the clock by whole milliseconds, and carries the rest over to the next call.
    void Wait(double ms) {
        owed_ += ms;
        time_.Advance(platform::ms(int(owed_)));
        owed_ -= int(owed_);
    }
    /// Composes an output frame, and returns what the window shows.
    ShownFrame Show(int frame) {
        const int picture = film_.PictureAt(frame);
        // The field of the picture, or the phase of an interpolated frame.
        const uint32_t part = uint32_t(frame % film_.frames);
        const sim::SurfaceHandle surface = surfaces_[size_t(picture) % surfaces_.size()];
        Paint(surface, picture);
        // Mark the surface as the decoder would, once for each picture.
        if (isDecoded_ && std::exchange(last_, picture) != picture) {
            VideoSurface& decoded =
                *Dx9VideoSurface::FindForGpu(*dx9_.Library(), surface.resource, surface.subresource);
            PictureRecordOf(decoded)[kDecodedByte] = std::byte{1};
            decoded.MarkWritten();
        }
        const auto timeOf = [&](int which) { return uint64_t(clock_ + std::llround(which * picture_)); };
        CompositionStreams streams;
        streams.count = 2;
        // The video is the lowest layer. Interlaced videos alternate between both fields.
        streams.views[0][0] = {
            .field = film_.firstField != 0 ? (film_.firstField - 1 + part) % 2 + 1 : 0,
            .flags = CompositionStream::kHasTimes,
            .surface = 1,
            .source = kWhole,
            .destination = kWhole,
            .startTime = timeOf(picture),
            .endTime = isDecoded_ ? timeOf(picture + 1) : timeOf(picture) + uint64_t(std::llround(picture_)),
            .ratePhase = film_.firstPhase != 0 ? film_.firstPhase + part : 0};
        streams.views[0][1] = {
            .kind = CompositionStream::kPlane, .surface = 1, .source = kText, .destination = kText};
        EXPECT_TRUE(app_.Show(screen_, kWhole, streams, {surface, text_}));
        // The library decides on another thread which features run.
        dx9_.Library()->Adapter().Pool()->Flush(WorkerKind::CapabilityRequests, dx9_.Library());
        std::vector<int> green;
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                green.push_back(std::to_integer<int>(dx9_.View(screen_).Row(0, y)[4 * x + 1]));
        return ShownFrame(std::move(green));
    }

private:
    /// Draws the pattern. The lines of the second field are one field later.
    void Paint(sim::SurfaceHandle surface, int picture) {
        const auto view = dx9_.View(surface);
        for (int y = 0; y < kHeight; ++y) {
            const bool isSecond = film_.firstField != 0 && uint32_t(y % 2 + 1) != film_.firstField;
            for (int x = 0; x < kWidth; ++x)
                view.Row(0, uint32_t(y))[size_t(x)] =
                    std::byte(std::lround(LumaAt(2 * picture + isSecond, x, y)));
            std::ranges::fill(view.Row(1, uint32_t(y / 2)), std::byte{128});
        }
    }
    sim::SurfaceHandle Make(uint32_t format, int width = kWidth, int height = kHeight) {
        return dx9_.CreateSurface({.width = uint32_t(width), .height = uint32_t(height), .format = format});
    }

    const VideoKind& film_;
    const bool isDecoded_;  ///< by the GPU; then each picture ends where the next one begins
    int last_ = -1;
    const int64_t clock_;
    const double picture_;  ///< its duration, in units of 100 ns
    platform::ManualClock time_;
    double owed_ = 0;
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    ComposingApplication app_{dx9_};
    const sim::SurfaceHandle screen_ = Make(sim::kXrgb8888), text_ = Make(sim::kArgb8888, 16, 16);
    const std::array<sim::SurfaceHandle, 4> surfaces_{Make(sim::kNv12), Make(sim::kNv12), Make(sim::kNv12),
                                                      Make(sim::kNv12)};
};

/// Plays, pauses, steps and seeks at random, and checks each shown frame.
class RandomPlayback {
public:
    RandomPlayback(const sim::Chip& chip, uint32_t seed)
        : random_(seed),
          film_(kVideoKinds[seed % kVideoKinds.size()]),
          // Durations for 25, 29.97 and 23.976 pictures a second, in units of 100 ns, rounded.
          picture_(std::array{400'000.0, 333'666.667, 417'083.333}[Pick(3)]),
          // Players count time from the beginning of the video, from the start of the computer, or from the
          // year 1601.
          player_(chip, film_, std::array<int64_t, 3>{0, 86'400'000'000, 134'000'000'000'000'000}[Pick(3)],
                  picture_, /*isInTiles=*/seed / 4 % 2 != 0),
          unpunctual_(Pick(2) == 0 ? 0 : 0.9) {}

    void Run() {
        constexpr double kSlow = 600;           // milliseconds after which a player counts as paused
        constexpr int kRounds = 7, kLast = 45;  // the video's last frame
        // Begin with steady playback, so that delayed features are at work.
        for (int i = 0; i < 12; ++i) ShowAndCheck(frame_++, /*isExact=*/false), Tick();
        for (int round = 0; round < kRounds; ++round) {
            enum : size_t { Play, Pause, Race, Jump, StepBack, Step, kWays };
            constexpr std::array kSteps{1, 0, 3, 0, -1, 1};  // frames, for each way
            // Each round goes on in another way: it shows the next frames, the same one, every third one, or
            // one after a seek; or slowly, as if the player was paused, the frames before, or the next ones.
            const size_t way = Pick(kWays), steps = way == Jump ? 1 : 1 + Pick(8);
            const bool isSlow = way >= StepBack;  // each frame stays so long that it must be exact
            if (way == Jump) frame_ = int(Pick(kLast));
            if (isSlow) player_.Wait(kSlow);
            for (size_t i = 0; i < steps; ++i) {
                const int next = frame_ + kSteps[way];
                if (next < 0 || next > kLast) break;
                ShowAndCheck(frame_ = next, isSlow);
                isSlow ? player_.Wait(kSlow) : Tick();
            }
        }
    }

private:
    size_t Pick(size_t count) { return random_() % count; }
    /// Waits until the next frame is due. An unpunctual player is late by a random time, for which it makes
    /// up in the next frame.
    void Tick() {
        const double period = picture_ / 10'000 * film_.pictures / film_.frames,
                     late = unpunctual_ * period * double(Pick(101)) / 100;
        player_.Wait(period + late - std::exchange(late_, late));
    }
    /// `isExact`: the frame must show the requested picture or field; else features may show it later.
    void ShowAndCheck(int frame, bool isExact) {
        const int picture = film_.PictureAt(frame);
        if (picture != picturesDue_[0]) picturesDue_ = {picture, picturesDue_[0]};
        const double asked = film_.TimeOf(frame);
        // Interpolated frames lie between two pictures, in fifths of a field.
        const auto [shown, error] = player_.Show(frame).Find(film_.firstPhase != 0 ? 0.2 : 1);
        SCOPED_TRACE(testing::Message() << shown << " for " << asked << ", which came after " << asked_);
        EXPECT_LT(error, 2) << "the frame shows no picture of the video";
        EXPECT_LE(shown, asked);
        const int seen = int(shown / 2);  // the picture: times count fields, of which each picture has two
        if (isExact) {
            EXPECT_EQ(seen, picture);
            if (film_.firstField != 0) {
                EXPECT_EQ(shown, asked) << "an interlaced video shows the requested field of the picture";
            }
        } else if (film_.firstPhase != 0) {
            // Converted frames are two pictures late, and up to one more: by their distance from the picture
            // before them. Where a player skips frames, up to two more pictures may be missed, which makes
            // five. A whole picture may then follow a frame that lay up to a third of the way further, so the
            // video may go back by that.
            constexpr double kPicture = 2, kLatest = 5 * kPicture, kFurthestBack = kPicture / 3;  // in fields
            EXPECT_GT(shown, asked - kLatest);
            if (asked >= asked_) {
                EXPECT_GE(shown, shown_ - kFurthestBack);
            }
        } else {
            // Only interlaced videos may show the picture that was due before this one.
            EXPECT_TRUE(seen == picture || (film_.firstField != 0 && seen == picturesDue_[1]));
            if (asked >= asked_) {
                EXPECT_GE(shown, shown_);
            }
        }
        asked_ = asked;
        shown_ = shown;
    }

    std::mt19937 random_;
    const VideoKind& film_;
    const double picture_;
    Player player_;
    const double unpunctual_;  ///< greatest delay of a frame, as a part of its duration
    double late_ = 0;
    int frame_ = 0;
    std::array<int, 2> picturesDue_{-1, -1};  ///< the latest one first
    double asked_ = -1, shown_ = -1;
};

/// MMD_WALKS sets the number of random walks.
TEST(ComposedPlayback, ShowsTheRequestedPictureAfterSeeksPausesAndSteps) {
    constexpr std::array kChips{sim::kChip130, sim::kChip143, sim::kChip120, sim::kChip125};
    const char* const wanted = std::getenv("MMD_WALKS");
    const uint32_t count = wanted ? uint32_t(std::strtoul(wanted, nullptr, 10)) : 10;
    for (uint32_t seed = 0; seed < count; ++seed) {
        const sim::Chip& chip = kChips[seed % kChips.size()];
        SCOPED_TRACE(testing::Message() << "seed " << seed << " on " << chip.family << ", "
                                        << kVideoKinds[seed % kVideoKinds.size()].name);
        RandomPlayback(chip, seed).Run();
    }
}

/// Rate conversion shows a new position in each frame, however the pictures' times are rounded.
TEST(ComposedPlayback, MovesInEachFrameWhenTheFrameRateIsConverted) {
    constexpr int kFirst = 16, kFrames = 48;  // frame rate conversion needs some frames before it starts
    // The two kinds whose frame rate is converted, with 29.97 and 23.976 pictures a second.
    for (const VideoKind* const film : {&kVideoKinds[3], &kVideoKinds[4]})
        for (const double picture : {333'666.667, 417'083.333})
            // Times from the beginning of the video, from the start of the computer, and from the year 1601.
            for (const int64_t clock : {0L, 86'400'000'000, 134'000'000'000'000'000}) {
                Player player(sim::kChip130, *film, clock, picture, /*isInTiles=*/false, /*isDecoded=*/true);
                double last = -1;
                int moved = 0;
                for (int frame = 0; frame < kFrames; ++frame) {
                    const double shown = player.Show(frame).Find(/*step=*/0.2).first;
                    moved += frame >= kFirst && shown > last;
                    last = shown;
                    player.Wait(picture / 10'000 * film->pictures / film->frames);
                }
                EXPECT_EQ(moved, kFrames - kFirst) << film->name << ", " << picture << " from " << clock;
            }
}

}  // namespace
}  // namespace mmd::composed_walks_test
