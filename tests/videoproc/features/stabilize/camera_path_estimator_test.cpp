#include "videoproc/features/stabilize/camera_path_estimator.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <utility>

#include "support/tweak_tool.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/stabilize/border_detector.h"
#include "videoproc/features/stabilize/search_levels.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::camera_path_estimator_test {
namespace {

constexpr float kWidth = 1920;  // of the video, in pixels

/// A camera whose pictures move as a whole, by whole pixels.
struct Camera {
    explicit Camera(PathSettings::Kind kind) {
        settings.kind = kind;
        settings.reportsShake = true;
    }
    /// Adds a picture whose contents have moved by `x` and `y` since the last one. `restarts`: it begins
    /// another video. `crowd`: half of the blocks move in directions of their own. `cut`: only a single block
    /// seems to match.
    void Move(int x, int y, bool restarts = false, bool crowd = false, bool cut = false) {
        std::vector<programs::BlockVector> vectors;
        for (uint32_t row = 0; row < level.down; ++row)
            for (uint32_t column = 0; column < level.across; ++column) {
                const bool isPerson = crowd && (row + column) % 2 == 0;
                const std::array own{int32_t(column % 3 + 1), -int32_t(row % 3 + 1)};
                // Other positions match much worse than the best one. Vectors count half pixels.
                vectors.push_back({.next = 4000,
                                   .most = 9000,
                                   .isDoubtful = cut && row + column != 0,
                                   .vector = {2 * (isPerson ? own[0] : x), 2 * (isPerson ? own[1] : y)},
                                   .middle = {int32_t(32 * column + 32), int32_t(32 * row + 32)}});
            }
        estimator.Estimate({.vectors = vectors, .level = level, .width = kWidth, .restarts = restarts},
                           settings, record);
    }
    /// How far the shown frame is moved by the correction, in pixels of the search level.
    float CorrectionLength() const {
        const FrameCorrection& shown = record.corrections[record.delay];
        return std::hypot(shown.x, shown.y) * static_cast<float>(level.width);
    }

    const programs::SearchLevel level = DoubleLevels({.size = {1920, 1080}})[2];  // a quarter of the size
    PathSettings settings;
    CameraPathEstimator estimator;
    StabilizationFrameRecord record;
};

TEST(CameraPathEstimator, CorrectsShakingButNotPans) {
    for (const auto kind : {PathSettings::Kind::SeparateParts, PathSettings::Kind::SharedMotion}) {
        SCOPED_TRACE(testing::Message() << "kind of path " << static_cast<int>(kind));
        Camera pan(kind), shake(kind);
        constexpr int kLearnt = 40;  // frames until the path is known
        float most = 0;              // the longest correction
        for (int frame = 0; frame < 80; ++frame) {
            // One camera pans to the right, the other one jumps to the left and right, and up and down.
            pan.Move(6, 0, frame == 0);
            shake.Move(frame % 2 == 0 ? 6 : -6, frame % 4 < 2 ? 4 : -4, frame == 0);
            if (frame < kLearnt) continue;
            EXPECT_LT(pan.CorrectionLength(), 0.3f) << frame;
            EXPECT_FALSE(pan.record.isShaking);
            most = std::max(most, shake.CorrectionLength());
        }
        EXPECT_GT(most, 2.5f);  // the camera is 3 pixels beside its mean position
    }
}

/// Hands not only tremble, but also sway. A stabilised video never sways more than before, and doesn't jump.
TEST(CameraPathEstimator, ReducesSlowSwayingWithoutSuddenJumps) {
    constexpr float kSway = 12;  // in pixels to each side
    // The camera's position. `period` counts frames.
    const auto at = [&](int frame, int period) {
        return static_cast<int>(
            std::lround(kSway * std::sin(2 * std::numbers::pi * static_cast<double>(frame) /
                                         static_cast<double>(period))));
    };
    for (const auto kind : {PathSettings::Kind::SeparateParts, PathSettings::Kind::SharedMotion})
        for (const auto& [period, mostLeft] :  // the share of the swaying that may be left
             {std::pair{12, 0.25f}, {24, 0.5f}, {36, 1.0f}, {48, 1.0f}}) {
            SCOPED_TRACE(testing::Message() << "period of " << period << " frames");
            Camera camera(kind);
            float farthest = 0, last = 0,
                  fastest = 0;  // position in the output, and speed in pixels for each frame
            // The position in the output is that of the shown frame, plus its correction. It's measured once
            // the path is known, from frame 101 on.
            for (int frame = 1; frame < 200; ++frame) {
                camera.Move(at(frame, period) - at(frame - 1, period), 0, frame == 1);
                const auto delay = static_cast<int>(camera.record.delay);
                const float place =
                    static_cast<float>(at(frame - delay, period)) +
                    camera.record.corrections[camera.record.delay].x * static_cast<float>(camera.level.width);
                const float way = std::fabs(place - std::exchange(last, place));
                if (frame <= 100) continue;
                farthest = std::max(farthest, std::fabs(place));
                fastest = std::max(fastest, way);
            }
            EXPECT_LT(farthest, mostLeft * kSway);
            EXPECT_LT(fastest, 3) << "pixels for each frame";
        }
}

/// If a crowd moves in half of the picture, the rest isn't enough to find the camera's motion.
TEST(CameraPathEstimator, CorrectsNothingIfHalfOfThePictureMovesOnItsOwn) {
    Camera camera(PathSettings::Kind::SeparateParts);
    for (int frame = 0; frame < 60; ++frame) {
        camera.Move(frame % 2 == 0 ? 6 : -6, frame % 4 < 2 ? 4 : -4, frame == 0, /*crowd=*/true);
        EXPECT_LT(camera.CorrectionLength(), 0.1f) << frame;
    }
}

/// There is no earlier frame to compare with, so there is no motion to correct.
TEST(CameraPathEstimator, OnlyZoomsTheFirstFrameOfANewVideo) {
    // A shaking video, then the first frame of another one.
    Camera camera(PathSettings::Kind::SharedMotion);
    for (int frame = 0; frame < 40; ++frame) camera.Move(frame % 2 == 0 ? 6 : -6, 0, frame == 0);
    camera.Move(-300, 80, /*restarts=*/true);
    for (const FrameCorrection& correction : camera.record.corrections) {
        EXPECT_FLOAT_EQ(correction.xx, camera.settings.zoom);
        EXPECT_EQ(correction.x, 0);
        EXPECT_FALSE(correction.isUsable);
    }
}

/// A cut looks like a sudden large motion. In the last frames, noise hides all motion, and random vectors are
/// found.
TEST(CameraPathEstimator, DoesNotMistakeSceneCutsForCameraShake) {
    constexpr int kCut = 40, kNoise = 50;  // the frames with which the other scene and the noise begin
    constexpr int kShake = 6;              // in pixels
    for (const auto kind : {PathSettings::Kind::SeparateParts, PathSettings::Kind::SharedMotion}) {
        Camera camera(kind);
        for (int frame = 0; frame < 60; ++frame) {
            if (frame == kCut)
                camera.Move(-40, 30, /*restarts=*/false, /*crowd=*/false, /*cut=*/true);
            else if (frame >= kNoise)  // random vectors
                camera.Move(frame * 37 % 80 - 40, frame * 53 % 60 - 30, /*restarts=*/false, /*crowd=*/false,
                            /*cut=*/true);
            else
                camera.Move(frame % 2 == 0 ? kShake : -kShake, 0, frame == 0);
            EXPECT_LT(camera.CorrectionLength(), kShake) << frame;
        }
    }
}

TEST(BlackBarDetector, FindsTheEdgesOfThePictureBetweenBars) {
    struct Case {
        std::vector<uint8_t>
            marks;  ///< of each line: 1 has picture, 2 and 4 are the last lines of a bar, 0 is inside one
        BarEdges edges;  ///< expected: the first and the last line of the picture, and whether there are bars
    };
    // A mark of 2 says that the picture begins with the next line, 4 that it does after one more. At an edge,
    // 1 is a bar of no width. Without the end of any bar, the edges are those of the picture.
    const Case kCases[] = {
        {{1, 1, 1, 1, 1, 1, 1, 1}, {0, 7, true}},  {{0, 2, 1, 1, 1, 1, 2, 0}, {2, 5, true}},
        {{4, 2, 1, 1, 1, 1, 1, 0}, {2, 6, true}},  {{0, 1, 1, 1, 1, 1, 1, 0}, {0, 7, false}},
        {{0, 0, 0, 0, 0, 0, 0, 0}, {0, 7, false}},
    };
    for (const auto& [marks, edges] : kCases) {
        const BarEdges found = FindBarEdges(marks);
        EXPECT_EQ(found.first, edges.first);
        EXPECT_EQ(found.last, edges.last);
        EXPECT_EQ(found.areFound, edges.areFound);
    }
}

TEST(SceneChangeMeter, RatesChangesOfMeanAndVarianceOfLuma) {
    TweakTool tool;
    PictureBed bed(sim::HostDescription{.chip = sim::kChip130, .settings = {{"TPActive", "1"}}});
    // Returns how much a picture differs from one whose luma has mean and variance 100, from 0 to 1023.
    const auto measure = [&](uint32_t mean, uint32_t variance) {
        ChangeMeter meter;
        const FeatureSettings settings(bed.device);
        meter.Add(100, 100, settings);
        EXPECT_EQ(meter.Level(), 1023u);  // the first picture is a new scene
        meter.Add(mean, variance, settings);
        return meter.Level();
    };
    // A change of the mean counts 7 times, one of the standard deviation (10 for a variance of 100, 14 for
    // 196) 15 times, both less a difference of 1, which is noise: 4 * 7 = 28, and 3 * 15 = 45.
    tool.Set(0, "ShakeLargerChange", 1);  // the larger one of both changes counts
    EXPECT_EQ(measure(105, 100), 28u);
    EXPECT_EQ(measure(105, 196), 45u);
    EXPECT_EQ(measure(101, 100), 0u);
    tool.Set(0, "ShakeLargerChange", 0);  // both changes are added: 28 - 15, and 28 + 45
    EXPECT_EQ(measure(105, 100), 13u);
    EXPECT_EQ(measure(105, 196), 73u);
    EXPECT_EQ(measure(101, 100), 0u);
}

constexpr uint32_t kBrightness = 100;  // mean luma; in dark pictures, bars aren't looked for

/// The confidence that there are bars moves by 2 % of the way to 1 with each frame that has some, and to 0
/// with each one that has none. Bars are reported from 0.8 on, after 80 frames, until it falls below 0.5,
/// after 35.
TEST(BlackBarDetector, ReportsBarsOnlyAfterTheyHaveLastedForManyFrames) {
    PictureBed bed;
    const FeatureSettings settings(bed.device);
    BarKeeper keeper;
    constexpr ActiveArea kBetweenBars{.left = 0, .right = 255, .top = 18, .bottom = 125},
        kWhole{.left = 0, .right = 255, .top = 0, .bottom = 143};
    uint32_t first = 0, gone = 0;  // frames until the bars are reported, and until they aren't any more
    const auto add = [&](const ActiveArea& area, bool hasBars) {
        const BlackBars sure = keeper.Add({area, hasBars}, kBrightness, {256, 144}, settings);
        return sure.exist ? sure.active : ActiveArea{};
    };
    for (uint32_t frame = 1; frame <= 300; ++frame) {
        const ActiveArea area = add(kBetweenBars, true);
        if (first == 0 && area.bottom != 0) {
            first = frame;
            EXPECT_EQ(area, kBetweenBars);
        }
    }
    for (uint32_t frame = 1; gone == 0 && frame < 100; ++frame)
        if (add(kWhole, false).bottom == 0) gone = frame;
    EXPECT_EQ(first, 80u);
    EXPECT_EQ(gone, 35u);
}

TEST(BlackBarDetector, FindsNewBarsEquallyFastWhateverBarsCameBefore) {
    constexpr int32_t kColumns = 240, kRows = 128;
    // Cinema has bars at the top and the bottom, an old film at the left and the right.
    constexpr ActiveArea kCinema{.left = 0, .right = kColumns - 1, .top = 2, .bottom = kRows - 3},
        kOldFilm{.left = 30, .right = kColumns - 31, .top = 0, .bottom = kRows - 1};
    PictureBed bed;
    const FeatureSettings settings(bed.device);
    // Returns after how many frames bars at the left and the right are found, if there were other bars
    // `before`.
    const auto findAfter = [&](const ActiveArea& before) {
        BarKeeper keeper;
        const auto add = [&](const ActiveArea& area, bool hasBars) {
            return keeper.Add({area, hasBars}, kBrightness, {kColumns, kRows}, settings);
        };
        // The first bars last until they are reported, then there are none until that ends.
        for (uint32_t frame = 0; frame < 100; ++frame) add(before, true);
        for (uint32_t frame = 0; frame < 40; ++frame) add({0, kColumns - 1, 0, kRows - 1}, false);
        uint32_t frames = 1;
        while (frames < 200 && !add(kOldFilm, true).exist) ++frames;
        return frames;
    };
    EXPECT_EQ(findAfter(kCinema), findAfter(kOldFilm));
}

}  // namespace
}  // namespace mmd::camera_path_estimator_test
