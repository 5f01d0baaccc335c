#include "videoproc/features/stabilize/stabilization_feature.h"

#include <gtest/gtest.h>

#include "gpu/surface_lock.h"
#include "kernels/library/kernel_library.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/stabilize/block_search.h"
#include "videoproc/features/stabilize/shaky_film.h"
#include "videoproc/features/stabilize/stabilization_overlay.h"

namespace mmd::stabilization_feature_test {
namespace {

using Method = StabilizerSettings::Method;

constexpr uint32_t kWidth = 480, kHeight = 272;
constexpr int kLearnt = 28, kFrames = 38;  // frames until the camera's path is known, and of a whole test

/// The settings by which users get this method. `delay`: frames after the shown one that the camera's path
/// considers.
StabilizerSettings SettingsFor(Method method, uint32_t delay = 1) {
    // The older method gives up to two parts of the picture a motion each. The CPU waits for the vectors of
    // each search, to predict those of the next one. The newer method finds the motion that up to four parts
    // share, and leaves the rest to the GPU.
    StabilizerSettings settings{.method = method};
    settings.path.kind =
        method == Method::Older ? PathSettings::Kind::SeparateParts : PathSettings::Kind::SharedMotion;
    if (method == Method::Older) {
        settings.path.models.count = 2;
        settings.predictsOnGpu = settings.readsWithNextFrame = false;
        settings.predictor = PredictorSource::Model;
    } else {
        settings.path.models.count = 4;
    }
    settings.path.delay = delay;
    return settings;
}

/// Stabilises a video.
struct StabilizerBed : FeatureBed {
    using FeatureBed::FeatureBed;

    /// Returns the positions of the camera that the output shows from frame `first` on.
    std::vector<ShakyVideo::Position> Play(const ShakyVideo& video, const StabilizerSettings& settings,
                                           int frames, int first) {
        const FeatureSettings features(device);
        std::vector<ShakyVideo::Position> positions;
        const OwnedSurface target = Target(kWidth, kHeight);
        std::vector<OwnedSurface> pictures;
        for (int frame = 0; frame < frames; ++frame) {
            // If the video repeats the same few pictures, they are drawn only once.
            if (!video.IsCycle() || frame < ShakyVideo::kCycle)
                pictures.push_back(video.Draw(*this, frame, kWidth, kHeight));
            VideoSurface* const picture =
                pictures[static_cast<size_t>(video.IsCycle() ? frame % ShakyVideo::kCycle : frame)].get();
            EXPECT_EQ(stabilizer.Process(*picture, features, settings, record, frame == 0), Status::Ok);
            EXPECT_TRUE(record.isValid);
            EXPECT_EQ(overlay.Draw(*target, *picture, record, drawing), Status::Ok);
            if (frame < first) continue;
            // The output is delayed. To know where the camera goes, the shown frame is `delay` frames older
            // than the newest one whose motion is known. That one is `lag` frames old.
            const int shown = frame - static_cast<int>(record.delay + record.lag);
            positions.push_back(ShakyVideo::FindPosition(*this, *target, record.zoom, video.At(shown)));
        }
        return positions;
    }

    StabilizationFeature stabilizer{device};
    StabilizationOverlay overlay{device};
    StabilizationFrameRecord record;
    SteadySettings drawing;
};

TEST(Stabilizer, ReducesCameraShakeOnOlderAndNewerGpus) {
    struct Showing {
        sim::Chip chip;
        Method method;
        uint32_t delay;  ///< in frames
        float most;      ///< how much the output may still shake, in pixels
    };
    // Without stabilisation, the video shakes by more than 10 pixels.
    const Showing kShowings[] = {
        {sim::kChip110, Method::Older, 1, 2.5f},
        {sim::kChip130, Method::Newer, 1, 2.5f},
        {sim::kChip130, Method::Newer, 5, 1.5f},
        {sim::kChip141, Method::Newer, 1, 2.5f},
    };
    for (const auto& [chip, method, delay, most] : kShowings) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        StabilizerBed bed(chip);
        const ShakyVideo video;
        const auto positions = bed.Play(video, SettingsFor(method, delay), kFrames, kLearnt);
        EXPECT_LT(ShakyVideo::Jitter(positions), most);
    }
}

/// Such pictures have only a few blocks for the motion search.
TEST(Stabilizer, ReducesCameraShakeInTinyPictures) {
    struct Thumbnail {
        Method method;
        uint32_t width, height;
    };
    constexpr Thumbnail kThumbnails[] = {{Method::Older, 64, 64},  {Method::Older, 48, 48},
                                         {Method::Older, 100, 60}, {Method::Newer, 100, 60},
                                         {Method::Newer, 160, 50}, {Method::Newer, 64, 100}};
    for (const auto& [method, width, height] : kThumbnails) {
        SCOPED_TRACE(testing::Message() << width << " by " << height);
        StabilizerBed bed(method == Method::Older ? sim::kChip110 : sim::kChip130);
        const FeatureSettings features(bed.device);
        const StabilizerSettings settings = SettingsFor(method);
        const ShakyVideo video{.shake = 3};
        const OwnedSurface target = bed.Target(width, height);
        std::vector<ShakyVideo::Position> positions;
        for (int frame = 0; frame < kFrames; ++frame) {
            const OwnedSurface picture = video.Draw(bed, frame, width, height);
            ASSERT_EQ(bed.stabilizer.Process(*picture, features, settings, bed.record, frame == 0),
                      Status::Ok);
            ASSERT_TRUE(bed.record.isValid);
            ASSERT_EQ(bed.overlay.Draw(*target, *picture, bed.record, bed.drawing), Status::Ok);
            // The pictures are too small to find the position in the output, so it's computed from that of
            // the shown frame and its correction, which counts in widths of the picture. Corrections begin
            // with the newest frame whose motion is known, and the shown one is `delay` frames older.
            const FrameCorrection& moved = bed.record.corrections[bed.record.delay];
            const int shown = frame - static_cast<int>(bed.record.delay + bed.record.lag);
            const ShakyVideo::Position at = video.At(shown);
            if (frame >= kLearnt)
                positions.push_back(
                    {at.x + moved.x * static_cast<float>(width), at.y + moved.y * static_cast<float>(width)});
        }
        EXPECT_LT(ShakyVideo::Jitter(positions), 0.5f);  // 5.3 without stabilisation
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

/// The user has moved the camera on purpose.
TEST(Stabilizer, LeavesPansUnchanged) {
    constexpr int kShown = 30, kFirst = 24;  // frames, and the first one that is examined
    for (const auto& [chip, method] :
         {std::pair{sim::kChip110, Method::Older}, {sim::kChip130, Method::Newer}}) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        StabilizerBed bed(chip);
        const ShakyVideo video{.shake = 0, .panX = 5};
        const auto positions = bed.Play(video, SettingsFor(method), kShown, kFirst);
        for (size_t i = 0; i < positions.size(); ++i) {
            const int frame = kFirst + static_cast<int>(i);
            const int shown = frame - static_cast<int>(bed.record.delay + bed.record.lag);
            EXPECT_NEAR(positions[i].x, video.At(shown).x, 2) << "frame " << frame;
            EXPECT_NEAR(positions[i].y, video.At(shown).y, 2) << "frame " << frame;
        }
    }
}

/// A calm hand moves the camera by fractions of a pixel, also while a person walks through the picture.
TEST(Stabilizer, MeasuresCameraMotionToATenthOfAPixel) {
    for (const float walk : {0.0f, 6.0f})
        for (const float speed : {-0.3f, 0.6f, 1.3f}) {  // in pixels for each frame
            SCOPED_TRACE(testing::Message() << (walk != 0 ? "with a person, " : "") << speed);
            StabilizerBed bed(sim::kChip130);
            bed.Play({.shake = 0, .panX = speed, .walk = walk}, SettingsFor(Method::Newer), /*frames=*/6,
                     /*first=*/6);
            // Corrections lead from one output picture to each of the last frames, the newest first, so those
            // of two frames differ by the camera's motion between them.
            const auto& corrections = bed.record.corrections;
            EXPECT_NEAR((corrections[1].x - corrections[0].x) * StabilizerBed::kWidth, speed, 0.1f);
        }
}

/// Each video has a grey of its own, so a blend with an earlier one would show.
TEST(Stabilizer, DoesNotBlendPicturesOfDifferentVideosOrSizes) {
    StabilizerBed bed(sim::kChip130);
    const FeatureSettings features(bed.device);
    const StabilizerSettings settings = SettingsFor(Method::Newer);
    struct Video {
        uint32_t width, height;
        int luma;
    };
    for (const auto& [width, height, luma] :
         {Video{480, 272, 60}, {320, 192, 120}, {320, 192, 200}, {480, 272, 90}}) {
        const OwnedSurface picture = bed.MakeLowContrast(luma, luma, width, height),
                           target = bed.Target(width, height);
        for (int frame = 0; frame < 4; ++frame) {
            ASSERT_EQ(bed.stabilizer.Process(*picture, features, settings, bed.record, frame == 0),
                      Status::Ok);
            if (frame == 0) bed.overlay.Restart();
            ASSERT_EQ(bed.overlay.Draw(*target, *picture, bed.record, bed.drawing), Status::Ok);
            for (uint32_t x = 0; x < width; x += 40)
                for (uint32_t y = 0; y < height; y += 40)
                    EXPECT_NEAR(bed.At(*target, /*plane=*/0, x, y), luma, 1);
        }
    }
}

/// Only the video between the bars may move.
TEST(StabilizedPicture, KeepsBlackBarsInPlace) {
    constexpr uint32_t kBar = 34;  // height of the bars
    constexpr int kBlack = 16;     // luma
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        StabilizerBed bed(chip);
        const ShakyVideo video{.shake = 0, .bars = kBar};
        const OwnedSurface target = bed.Target(kWidth, kHeight),
                           picture = video.Draw(bed, 0, kWidth, kHeight);
        // All between the bars is moved up.
        constexpr uint32_t kMove = 12;
        StabilizationFrameRecord record{.topBorder = kBar, .hasBorder = true};
        for (FrameCorrection& correction : record.corrections)
            correction = {.y = float{kMove} / kWidth, .isUsable = true};
        ASSERT_EQ(bed.overlay.Draw(*target, *picture, record, bed.drawing), Status::Ok);
        for (uint32_t x = 0; x < kWidth; x += 40) {
            // First and last lines of both bars, then those of the picture between them.
            for (const uint32_t y : {0u, kBar - 1, kHeight - kBar, kHeight - 1})
                EXPECT_EQ(bed.At(*target, /*plane=*/0, x, y), kBlack) << "line " << y;
            for (const uint32_t y : {kBar, kHeight - kBar - 1})
                EXPECT_GT(bed.At(*target, /*plane=*/0, x, y), kBlack + 14) << "line " << y;
            EXPECT_NEAR(bed.At(*target, /*plane=*/0, x, 100), bed.At(*picture, /*plane=*/0, x, 100 + kMove),
                        2);
        }
    }
}

/// Beside the original, only the right half of a stabilised picture is drawn. The bar at its right must stay
/// in place. What a moved frame lacks at its left edge must come from the frame before, in luma and chroma.
TEST(StabilizedPicture, KeepsBlackBarsInPlaceInTheSideBySideView) {
    constexpr uint32_t kMove = 32;            // by which the camera has moved
    constexpr uint32_t kBar = 60;             // width of the bars
    constexpr uint32_t kMiddle = kWidth / 2;  // where the right half begins
    constexpr uint32_t kEdge = 8;             // columns that aren't taken from other frames
    StabilizerBed bed(sim::kChip120);
    bed.drawing.isBesideOriginal = true;
    // Draws a horizontal gradient between the bars, which begins `from` pixels farther right.
    const auto shoot = [&](uint32_t from) {
        const auto at = [=](uint32_t x, int bar) {
            return x < kBar || x >= kWidth - kBar ? bar : static_cast<int>(40 + (x + from) / 4);
        };
        return bed.Paint([=](uint32_t x, uint32_t) { return at(x, 16); },
                         [=](uint32_t x, uint32_t) {
                             return std::pair{at(2 * x, 128), 128};
                         },
                         kWidth, kHeight);
    };
    const OwnedSurface before = shoot(0), now = shoot(kMove), target = bed.Target(kWidth, kHeight);
    StabilizationFrameRecord record{.leftBorder = kBar, .hasBorder = true};
    for (FrameCorrection& correction : record.corrections) correction.isUsable = true;
    const SurfaceRect half{kMiddle, 0, kWidth, kHeight};
    // The second frame is moved back by as much as the camera has moved, so it must look like the first one.
    ASSERT_EQ(bed.overlay.Draw(*target, *before, record, bed.drawing, /*taken=*/1, half), Status::Ok);
    record.corrections[0].x = -static_cast<float>(kMove) / kWidth;
    ASSERT_EQ(bed.overlay.Draw(*target, *now, record, bed.drawing, /*taken=*/1, half), Status::Ok);
    for (uint32_t x = kMiddle + kEdge; x < kWidth; x += 4)
        for (const size_t plane : {0u, 1u})
            EXPECT_NEAR(bed.At(*target, plane, x, 100), bed.At(*before, plane, x, 100), 1)
                << "column " << x << ", plane " << plane;
}

/// A setting asks for the compute kernel, which only GPUs of family 130 have.
TEST(StabilizedPicture, IsDrawnByShadersIfTheGpuLacksTheComputeKernel) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip135, sim::kChip141}) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        StabilizerBed bed(chip);
        bed.drawing.byKernel = true;
        const OwnedSurface target = bed.Target(kWidth, kHeight),
                           picture = bed.MakeLowContrast(90, 90, kWidth, kHeight);
        StabilizationFrameRecord record;
        for (FrameCorrection& correction : record.corrections) correction.isUsable = true;
        ASSERT_EQ(bed.overlay.Draw(*target, *picture, record, bed.drawing), Status::Ok);
        for (uint32_t x = 40; x < kWidth; x += 40) EXPECT_NEAR(bed.At(*target, /*plane=*/0, x, 100), 90, 1);
        EXPECT_EQ(bed.device.Get<KernelLibrary>()->HasContext(), chip.family == 130)
            << "whether kernels were used";
    }
}

/// The picture for which there is no memory may fail, but none after it.
TEST(Stabilizer, ContinuesAfterAFailedAllocation) {
    for (int refused = 1; refused <= 24; refused += 3) {  // every third allocation
        SCOPED_TRACE(testing::Message() << "allocation " << refused << " fails");
        StabilizerBed bed(sim::kChip130);
        const FeatureSettings features(bed.device);
        const StabilizerSettings settings = SettingsFor(Method::Newer);
        const ShakyVideo video;
        const OwnedSurface target = bed.Target(kWidth, kHeight),
                           picture = video.Draw(bed, 0, kWidth, kHeight);
        const auto show = [&] {
            const Status status =
                bed.stabilizer.Process(*picture, features, settings, bed.record, /*restarts=*/false);
            return status == Status::Ok ? bed.overlay.Draw(*target, *picture, bed.record, bed.drawing)
                                        : status;
        };
        bed.bed.faults.FailAllocation(refused);
        int failures = 0;
        for (int i = 0; i < 3; ++i) failures += show() != Status::Ok;
        EXPECT_LE(failures, 1);
        EXPECT_EQ(show(), Status::Ok);
        EXPECT_TRUE(bed.record.isValid);
    }
}

/// The CPU writes some memory for the shaders only once. If the host refuses access, it must be written
/// later.
TEST(StabilizedPicture, IsDrawnAfterAFailedMemoryLock) {
    using sim::Callback;
    for (const Callback lock : {Callback::LockAllocation, Callback::LockAllocationEx}) {
        // Only the first picture may be wrong. The third one must have the luma of the video.
        StabilizerBed bed(sim::kChip130);
        const OwnedSurface target = bed.Target(kWidth, kHeight),
                           picture = bed.MakeLowContrast(90, 90, kWidth, kHeight);
        StabilizationFrameRecord record;
        for (FrameCorrection& correction : record.corrections) correction.isUsable = true;
        bed.bed.faults.Fail(lock, /*times=*/1);
        for (int i = 0; i < 3; ++i) bed.overlay.Draw(*target, *picture, record, bed.drawing);
        EXPECT_NEAR(bed.At(*target, /*plane=*/0, 200, 100), 90, 1);
    }
}

/// This must also work for small videos, which are searched in their full size (level 0) instead of half of
/// it.
TEST(Stabilizer, DrawsItsSearchBlocksIntoThePictureForDevelopers) {
    for (const int finest : {0, 1}) {  // the finest search level
        StabilizerBed bed(sim::kChip130);
        const FeatureSettings features(bed.device);
        const ShakyVideo video{.shake = 0, .panX = 6};
        StabilizerSettings settings = ReadMotionFieldSettings(features);
        settings.levels.finest = finest;
        // Draws the blocks on grey. The last two are the costs from which on a block counts as doubtful or
        // lost.
        settings.view = {.isOn = true, .mode = 2, .doubtful = 25, .lost = 40};
        for (int frame = 0; frame < 2; ++frame) {
            const OwnedSurface picture = video.Draw(bed, frame, kWidth, kHeight);
            const std::vector<std::byte> before = bed.BytesOf(*picture);
            ASSERT_EQ(bed.stabilizer.Process(*picture, features, settings, bed.record, /*restarts=*/false),
                      Status::Ok);
            EXPECT_FALSE(bed.BytesOf(*picture) == before) << "finest level " << finest;
        }
    }
}

/// Blocks have 32 by 32 pixels. In each direction there is one less than fit into the picture, but at least
/// one: 59 by 32 in full HD.
TEST(MotionSearch, AllocatesVectorMemoryForEachBlock) {
    PictureBed bed;
    for (const auto& [width, height, blocks] : {std::array{1920u, 1080u, 1888u}, {64, 64, 1}, {40, 100, 2}}) {
        const OwnedSurface picture = bed.Make(width, height, SurfaceFormat::NV12);
        OwnedSurface memory;
        ASSERT_EQ(MakeVectorMemory(bed.device, memory, *picture->MainPlane()), Status::Ok);
        constexpr uint32_t kDwordsForEachBlock = 1544;
        EXPECT_EQ(memory->GetWidth(), kDwordsForEachBlock * blocks);
    }
}

/// Predictions come from a search in a smaller picture, which may look as if the camera had moved in another
/// direction.
TEST(MotionSearch, FindsClearMatchesDespiteWrongPredictions) {
    FeatureBed bed(sim::kChip130);
    const ShakyVideo video{.shake = 0, .panX = 2};
    const OwnedSurface before = video.Draw(bed, 0, kWidth, kHeight),
                       now = video.Draw(bed, 1, kWidth, kHeight);
    const SearchLevels levels = DoubleLevels({.size = {kWidth, kHeight}});
    const programs::SearchLevel& level = levels[0];
    PooledVector<programs::BlockPredictor> predictors = PredictBlocks(level, {});
    for (programs::BlockPredictor& block : predictors) block.vector = {5, 0};  // wrong: the camera moves by 2
    // The GPU reads the predictions from `predictions`, and writes the vectors into `memory`.
    OwnedSurface predictions, memory;
    ASSERT_EQ(EnsureSharedValues<programs::BlockPredictor>(bed.device, predictions, predictors.size(),
                                                           kWrittenByCpu),
              Status::Ok);
    ASSERT_EQ(WriteBytes(*predictions, std::as_bytes(std::span(predictors)), VideoSurface::kWriteOnly),
              Status::Ok);
    ASSERT_EQ(EnsureSharedValues(bed.device, memory, CountVectorWords(level), kReadByCpu), Status::Ok);
    ASSERT_EQ(SearchBlocks(
                  bed.device,
                  {*memory->MainPlane(), *now->MainPlane(), *before->MainPlane(), *predictions->MainPlane()},
                  level, 0),
              Status::Ok);
    std::vector<programs::BlockVector> blocks(predictors.size());
    ASSERT_EQ(ReadBytes(*memory, std::as_writable_bytes(std::span(blocks))), Status::Ok);
    const auto clear = std::ranges::count(blocks, 0, &programs::BlockVector::isDoubtful);
    EXPECT_GT(clear, std::ssize(blocks) * 9 / 10) << "at least 90 % must have a clear match";
}

/// A new size means a new video, which may have no bars.
TEST(BlackBarDetector, ForgetsBarsWhenThePictureSizeChanges) {
    FeatureBed bed;
    const FeatureSettings features(bed.device);
    BorderDetector detector(bed.device);
    // Measures a picture with black bars. The result is that of the pictures before, as the GPU needs time.
    const auto detect = [&](uint32_t width, uint32_t height) {
        const ShakyVideo video{.bars = 16};
        const OwnedSurface picture = video.Draw(bed, 0, width, height);
        EXPECT_EQ(detector.Detect(*picture->MainPlane(), features, false), Status::Ok);
        return detector.HasBars() || detector.HasAnyBar();
    };
    for (int i = 0; i < 2; ++i) detect(256, 128);
    EXPECT_TRUE(detect(256, 128));
    EXPECT_FALSE(detect(192, 112));  // another size, for which nothing is measured yet
}

/// Other features, such as the denoiser, need these vectors. They count half pixels.
TEST(Stabilizer, FindsTheMotionVectorOfEachBlock) {
    constexpr int kBlock = 16;  // width and height, in pixels
    for (const auto& [width, height, speed] : {std::array{kWidth, kHeight, 6u}, {32, 32, 2}}) {
        SCOPED_TRACE(testing::Message() << width << " by " << height);
        StabilizerBed bed(sim::kChip130);
        const FeatureSettings features(bed.device);
        const ShakyVideo video{.shake = 0, .panX = static_cast<float>(speed)};
        for (int frame = 0; frame < 2; ++frame) {
            const OwnedSurface picture = video.Draw(bed, frame, width, height);
            ASSERT_EQ(bed.stabilizer.Process(*picture, features, ReadMotionFieldSettings(features),
                                             bed.record, /*restarts=*/false),
                      Status::Ok);
        }
        bed.device.MainWriter()->SubmitCommitted();
        const std::optional<BlockMotion> motion = bed.stabilizer.Motion();
        ASSERT_TRUE(motion);
        EXPECT_EQ(motion->blocksAcross, width / kBlock);
        std::vector<programs::BlockVector> blocks(width / kBlock * height / kBlock);
        ASSERT_EQ(ReadBytes(motion->vectors.owner->Surface(), std::as_writable_bytes(std::span(blocks))),
                  Status::Ok);
        // The camera pans to the right. Blocks at the right edge weren't in the picture before.
        uint32_t wrong = 0;
        for (const programs::BlockVector& block : blocks)
            wrong += block.middle[0] < static_cast<int>(width) - kBlock &&
                     (block.vector[0] != static_cast<int>(2 * speed) || block.vector[1] != 0);
        EXPECT_LE(wrong, blocks.size() / 20) << "at most 5 %";
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

}  // namespace
}  // namespace mmd::stabilization_feature_test
