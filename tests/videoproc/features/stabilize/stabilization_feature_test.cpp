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

StabilizerSettings SettingsFor(Method method, uint32_t delay = 1) {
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

/// Runs a video through the stabiliser, and keeps its output.
struct Cinema : FeatureBed {
    using FeatureBed::FeatureBed;

    std::vector<ShakyFilm::Place> Play(const ShakyFilm& film, const StabilizerSettings& settings, int frames,
                                       int first) {
        const FeatureSettings features(device);
        std::vector<ShakyFilm::Place> places;
        const OwnedSurface target = Target(kWidth, kHeight);
        std::vector<OwnedSurface> pictures;
        for (int frame = 0; frame < frames; ++frame) {
            if (!film.IsCycle() || frame < ShakyFilm::kCycle)
                pictures.push_back(film.Draw(*this, frame, kWidth, kHeight));
            VideoSurface* const picture =
                pictures[static_cast<size_t>(film.IsCycle() ? frame % ShakyFilm::kCycle : frame)].get();
            EXPECT_EQ(stabilizer.Process(*picture, features, settings, record, frame == 0), Status::Ok);
            EXPECT_TRUE(record.isValid);
            EXPECT_EQ(overlay.Draw(*target, *picture, record, drawing), Status::Ok);
            if (frame < first) continue;
            const int shown = frame - static_cast<int>(record.delay + record.lag);
            places.push_back(ShakyFilm::Find(*this, *target, record.zoom, film.At(shown)));
        }
        return places;
    }

    StabilizationFeature stabilizer{device};
    StabilizationOverlay overlay{device};
    StabilizationFrameRecord record;
    SteadySettings drawing;
};

TEST(StabilizationFeature, CalmsShakingFilms) {
    struct Showing {
        sim::Chip chip;
        Method method;
        uint32_t delay;
        float most;
    };
    const Showing kShowings[] = {
        {sim::kChip110, Method::Older, 1, 2.5f},
        {sim::kChip130, Method::Newer, 1, 2.5f},
        {sim::kChip130, Method::Newer, 5, 1.5f},
        {sim::kChip141, Method::Newer, 1, 2.5f},
    };
    for (const auto& [chip, method, delay, most] : kShowings) {
        SCOPED_TRACE(chip.family);
        Cinema cinema(chip);
        const ShakyFilm film;
        const auto places = cinema.Play(film, SettingsFor(method, delay), 38, 28);
        EXPECT_LT(ShakyFilm::Unrest(places), most);
    }
}

/// Thumbnails have only a few blocks for the motion search.
TEST(StabilizationFeature, CalmsThumbnails) {
    struct Thumbnail {
        Method method;
        uint32_t width, height;
    };
    constexpr Thumbnail kThumbnails[] = {{Method::Older, 64, 64},  {Method::Older, 48, 48},
                                         {Method::Older, 100, 60}, {Method::Newer, 100, 60},
                                         {Method::Newer, 160, 50}, {Method::Newer, 64, 100}};
    for (const auto& [method, width, height] : kThumbnails) {
        SCOPED_TRACE(width);
        Cinema cinema(method == Method::Older ? sim::kChip110 : sim::kChip130);
        const FeatureSettings features(cinema.device);
        const StabilizerSettings settings = SettingsFor(method);
        const ShakyFilm film{.shake = 3};
        const OwnedSurface target = cinema.Target(width, height);
        std::vector<ShakyFilm::Place> places;
        for (int frame = 0; frame < 38; ++frame) {
            const OwnedSurface picture = film.Draw(cinema, frame, width, height);
            ASSERT_EQ(cinema.stabilizer.Process(*picture, features, settings, cinema.record, frame == 0),
                      Status::Ok);
            ASSERT_TRUE(cinema.record.isValid);
            ASSERT_EQ(cinema.overlay.Draw(*target, *picture, cinema.record, cinema.drawing), Status::Ok);
            const FrameCorrection& moved = cinema.record.corrections[cinema.record.delay];
            const int shown = frame - static_cast<int>(cinema.record.delay + cinema.record.lag);
            const ShakyFilm::Place at = film.At(shown);
            if (frame >= 28)
                places.push_back(
                    {at.x + moved.x * static_cast<float>(width), at.y + moved.y * static_cast<float>(width)});
        }
        EXPECT_LT(ShakyFilm::Unrest(places), 0.5f);  // 5.3 without stabilisation
        EXPECT_TRUE(cinema.bed.gpu.TakeFaults().empty());
    }
}

/// Intended camera motion must be kept.
TEST(StabilizationFeature, FollowsPans) {
    constexpr int kFrames = 30;
    for (const auto& [chip, method] :
         {std::pair{sim::kChip110, Method::Older}, {sim::kChip130, Method::Newer}}) {
        SCOPED_TRACE(chip.family);
        Cinema cinema(chip);
        const ShakyFilm film{.shake = 0, .panX = 5};
        const auto places = cinema.Play(film, SettingsFor(method), kFrames, kFrames - 6);
        for (size_t i = 0; i < places.size(); ++i) {
            const int frame = kFrames - 6 + static_cast<int>(i);
            const int shown = frame - static_cast<int>(cinema.record.delay + cinema.record.lag);
            EXPECT_NEAR(places[i].x, film.At(shown).x, 2) << frame;
            EXPECT_NEAR(places[i].y, film.At(shown).y, 2) << frame;
        }
    }
}

/// A calm hand moves the camera by fractions of a pixel, also while a person walks through the picture.
TEST(StabilizationFeature, SeesPartsOfPixels) {
    for (const float walk : {0.0f, 6.0f})
        for (const float way : {-0.3f, 0.6f, 1.3f}) {
            SCOPED_TRACE(walk);
            Cinema cinema(sim::kChip130);
            cinema.Play({.shake = 0, .panX = way, .walk = walk}, SettingsFor(Method::Newer), 6, 6);
            const auto& corrections = cinema.record.corrections;
            EXPECT_NEAR((corrections[1].x - corrections[0].x) * Cinema::kWidth, way, 0.1f);
        }
}

/// Pictures must not be blended with earlier ones of another size or from before a restart.
TEST(StabilizationFeature, ForgetsOtherSizesAndFilms) {
    Cinema cinema(sim::kChip130);
    const FeatureSettings features(cinema.device);
    const StabilizerSettings settings = SettingsFor(Method::Newer);
    struct Film {
        uint32_t width, height;
        int luma;
    };
    for (const auto& [width, height, luma] :
         {Film{480, 272, 60}, {320, 192, 120}, {320, 192, 200}, {480, 272, 90}}) {
        const OwnedSurface picture = cinema.Dull(luma, luma, width, height),
                           target = cinema.Target(width, height);
        for (int frame = 0; frame < 4; ++frame) {
            ASSERT_EQ(cinema.stabilizer.Process(*picture, features, settings, cinema.record, frame == 0),
                      Status::Ok);
            if (frame == 0) cinema.overlay.Restart();
            ASSERT_EQ(cinema.overlay.Draw(*target, *picture, cinema.record, cinema.drawing), Status::Ok);
            for (uint32_t x = 0; x < width; x += 40)
                for (uint32_t y = 0; y < height; y += 40) EXPECT_NEAR(cinema.At(*target, 0, x, y), luma, 1);
        }
    }
}

/// Black bars stay in place while the video between them is moved.
TEST(StabilizationOverlay, LeavesBarsAlone) {
    constexpr uint32_t kBar = 34;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130}) {
        Cinema cinema(chip);
        const ShakyFilm film{.shake = 0, .bars = kBar};
        const OwnedSurface target = cinema.Target(kWidth, kHeight),
                           picture = film.Draw(cinema, 0, kWidth, kHeight);
        StabilizationFrameRecord record{.topBorder = kBar, .hasBorder = true};
        for (FrameCorrection& correction : record.corrections)
            correction = {.y = 12.0f / kWidth, .isUsable = true};
        ASSERT_EQ(cinema.overlay.Draw(*target, *picture, record, cinema.drawing), Status::Ok);
        for (uint32_t x = 0; x < kWidth; x += 40) {
            for (const uint32_t y : {0u, kBar - 1, kHeight - kBar, kHeight - 1})
                EXPECT_EQ(cinema.At(*target, 0, x, y), 16) << y;
            for (const uint32_t y : {kBar, kHeight - kBar - 1})
                EXPECT_GT(cinema.At(*target, 0, x, y), 30) << y;
            EXPECT_NEAR(cinema.At(*target, 0, x, 100), cinema.At(*picture, 0, x, 112), 2);
        }
    }
}

/// Beside the original, only the right half is drawn, whose bar stays in place, too. At its left edge, what a
/// moved frame lacks comes from another one, with its colours.
TEST(StabilizationOverlay, LeavesBarsAloneBesideTheOriginal) {
    constexpr uint32_t kMove = 32, kBar = 60, kMiddle = kWidth / 2,
                       kEdge = 8;  // frames aren't used at the edge
    Cinema cinema(sim::kChip120);
    cinema.drawing.isBesideOriginal = true;
    const auto shoot = [&](uint32_t from) {
        const auto at = [=](uint32_t x, int bar) {
            return x < kBar || x >= kWidth - kBar ? bar : static_cast<int>(40 + (x + from) / 4);
        };
        return cinema.Paint([=](uint32_t x, uint32_t) { return at(x, 16); },
                            [=](uint32_t x, uint32_t) {
                                return std::pair{at(2 * x, 128), 128};
                            },
                            kWidth, kHeight);
    };
    const OwnedSurface before = shoot(0), now = shoot(kMove), target = cinema.Target(kWidth, kHeight);
    StabilizationFrameRecord record{.leftBorder = kBar, .hasBorder = true};
    for (FrameCorrection& correction : record.corrections) correction.isUsable = true;
    const SurfaceRect half{kMiddle, 0, kWidth, kHeight};
    ASSERT_EQ(cinema.overlay.Draw(*target, *before, record, cinema.drawing, 1, half), Status::Ok);
    record.corrections[0].x = -static_cast<float>(kMove) / kWidth;
    ASSERT_EQ(cinema.overlay.Draw(*target, *now, record, cinema.drawing, 1, half), Status::Ok);
    for (uint32_t x = kMiddle + kEdge; x < kWidth; x += 4)
        for (const size_t plane : {0u, 1u})
            EXPECT_NEAR(cinema.At(*target, plane, x, 100), cinema.At(*before, plane, x, 100), 1)
                << x << ", " << plane;
}

/// If a setting asks for compute kernels, GPUs without them draw instead.
TEST(StabilizationOverlay, FusesByKernelWhereThereIsOne) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip135, sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        Cinema cinema(chip);
        cinema.drawing.byKernel = true;
        const OwnedSurface target = cinema.Target(kWidth, kHeight),
                           picture = cinema.Dull(90, 90, kWidth, kHeight);
        StabilizationFrameRecord record;
        for (FrameCorrection& correction : record.corrections) correction.isUsable = true;
        ASSERT_EQ(cinema.overlay.Draw(*target, *picture, record, cinema.drawing), Status::Ok);
        for (uint32_t x = 40; x < kWidth; x += 40) EXPECT_NEAR(cinema.At(*target, 0, x, 100), 90, 1);
        EXPECT_EQ(cinema.device.Get<KernelLibrary>()->HasContext(), chip.family == 130);
    }
}

/// A refused allocation may make one picture fail. After that, stabilisation goes on.
TEST(StabilizationFeature, SurvivesRefusals) {
    for (int refused = 1; refused <= 24; refused += 3) {
        SCOPED_TRACE(refused);
        Cinema cinema(sim::kChip130);
        const FeatureSettings features(cinema.device);
        const StabilizerSettings settings = SettingsFor(Method::Newer);
        const ShakyFilm film;
        const OwnedSurface target = cinema.Target(kWidth, kHeight),
                           picture = film.Draw(cinema, 0, kWidth, kHeight);
        const auto show = [&] {
            const Status status =
                cinema.stabilizer.Process(*picture, features, settings, cinema.record, false);
            return status == Status::Ok
                       ? cinema.overlay.Draw(*target, *picture, cinema.record, cinema.drawing)
                       : status;
        };
        cinema.bed.faults.FailAllocation(refused);
        int failures = 0;
        for (int i = 0; i < 3; ++i) failures += show() != Status::Ok;
        EXPECT_LE(failures, 1);
        EXPECT_EQ(show(), Status::Ok);
        EXPECT_TRUE(cinema.record.isValid);
    }
}

/// Memory that couldn't be locked must not count as written.
TEST(StabilizationOverlay, ShowsFilmsAfterARefusedLock) {
    using sim::Callback;
    for (const Callback lock : {Callback::LockAllocation, Callback::LockAllocationEx}) {
        Cinema cinema(sim::kChip130);
        const OwnedSurface target = cinema.Target(kWidth, kHeight),
                           picture = cinema.Dull(90, 90, kWidth, kHeight);
        StabilizationFrameRecord record;
        for (FrameCorrection& correction : record.corrections) correction.isUsable = true;
        cinema.bed.faults.Fail(lock, 1);
        for (int i = 0; i < 3; ++i) cinema.overlay.Draw(*target, *picture, record, cinema.drawing);
        EXPECT_NEAR(cinema.At(*target, 0, 200, 100), 90, 1);
    }
}

/// Also on small videos, where the finest search level is the picture itself.
TEST(StabilizationFeature, ShowsDevelopersItsBlocks) {
    for (const int finest : {0, 1}) {
        Cinema cinema(sim::kChip130);
        const FeatureSettings features(cinema.device);
        const ShakyFilm film{.shake = 0, .panX = 6};
        StabilizerSettings settings = ReadMotionFieldSettings(features);
        settings.levels.finest = finest;
        settings.view = {true, 2, 25, 40};
        for (int frame = 0; frame < 2; ++frame) {
            const OwnedSurface picture = film.Draw(cinema, frame, kWidth, kHeight);
            const std::vector<std::byte> before = cinema.BytesOf(*picture);
            ASSERT_EQ(cinema.stabilizer.Process(*picture, features, settings, cinema.record, false),
                      Status::Ok);
            EXPECT_FALSE(cinema.BytesOf(*picture) == before) << finest;
        }
    }
}

TEST(BlockSearch, HasMemoryForAllBlocks) {
    PictureBed bed;
    for (const auto& [width, height, blocks] : {std::array{1920u, 1080u, 1888u}, {64, 64, 1}, {40, 100, 2}}) {
        const OwnedSurface picture = bed.Make(width, height, SurfaceFormat::NV12);
        OwnedSurface memory;
        ASSERT_EQ(MakeVectorMemory(bed.device, memory, *picture->MainPlane()), Status::Ok);
        EXPECT_EQ(memory->GetWidth(), 1544 * blocks);
    }
}

/// Small pictures may look as if the camera had moved another way.
TEST(BlockSearch, BelievesMostBlocksMoreThanASmallerPicture) {
    FeatureBed bed(sim::kChip130);
    const ShakyFilm film{.shake = 0, .panX = 2};
    const OwnedSurface before = film.Draw(bed, 0, kWidth, kHeight), now = film.Draw(bed, 1, kWidth, kHeight);
    const SearchLevels levels = DoubleLevels({.size = {kWidth, kHeight}});
    const programs::SearchLevel& level = levels[0];
    PooledVector<programs::BlockPredictor> predictors = PredictBlocks(level, {});
    for (programs::BlockPredictor& block : predictors) block.vector = {5, 0};
    OwnedSurface places, memory;
    ASSERT_EQ(
        EnsureSharedValues<programs::BlockPredictor>(bed.device, places, predictors.size(), kWrittenByCpu),
        Status::Ok);
    ASSERT_EQ(WriteBytes(*places, std::as_bytes(std::span(predictors)), VideoSurface::kWriteOnly),
              Status::Ok);
    ASSERT_EQ(EnsureSharedValues(bed.device, memory, CountVectorWords(level), kReadByCpu), Status::Ok);
    ASSERT_EQ(
        SearchBlocks(bed.device,
                     {*memory->MainPlane(), *now->MainPlane(), *before->MainPlane(), *places->MainPlane()},
                     level, 0),
        Status::Ok);
    std::vector<programs::BlockVector> blocks(predictors.size());
    ASSERT_EQ(ReadBytes(*memory, std::as_writable_bytes(std::span(blocks))), Status::Ok);
    EXPECT_GT(std::ranges::count(blocks, 0, &programs::BlockVector::isDoubtful), std::ssize(blocks) * 9 / 10);
}

/// The bars of the last video don't apply to the next one.
TEST(BorderDetector, ForgetsBarsOfAnotherSize) {
    FeatureBed bed;
    const FeatureSettings features(bed.device);
    BorderDetector detector(bed.device);
    const auto detect = [&](uint32_t width, uint32_t height) {
        const ShakyFilm film{.bars = 16};
        const OwnedSurface picture = film.Draw(bed, 0, width, height);
        EXPECT_EQ(detector.Detect(*picture->MainPlane(), features, false), Status::Ok);
        return detector.HasBars() || detector.HasAnyBar();
    };
    for (int i = 0; i < 2; ++i) detect(256, 128);
    EXPECT_TRUE(detect(256, 128));
    EXPECT_FALSE(detect(192, 112));
}

/// Finds the motion of parts of a picture that move differently, with an accuracy of half a pixel.
TEST(StabilizationFeature, TellsHowPartsMoved) {
    for (const auto& [width, height, way] : {std::array{kWidth, kHeight, 6u}, {32, 32, 2}}) {
        SCOPED_TRACE(width);
        Cinema cinema(sim::kChip130);
        const FeatureSettings features(cinema.device);
        const ShakyFilm film{.shake = 0, .panX = static_cast<float>(way)};
        for (int frame = 0; frame < 2; ++frame) {
            const OwnedSurface picture = film.Draw(cinema, frame, width, height);
            ASSERT_EQ(cinema.stabilizer.Process(*picture, features, ReadMotionFieldSettings(features),
                                                cinema.record, false),
                      Status::Ok);
        }
        cinema.device.MainWriter()->SubmitCommitted();
        const std::optional<BlockMotion> motion = cinema.stabilizer.Motion();
        ASSERT_TRUE(motion);
        EXPECT_EQ(motion->blocksAcross, width / 16);
        std::vector<programs::BlockVector> blocks(width / 16 * height / 16);
        ASSERT_EQ(ReadBytes(motion->vectors.owner->Surface(), std::as_writable_bytes(std::span(blocks))),
                  Status::Ok);
        uint32_t wrong = 0;
        for (const programs::BlockVector& block : blocks)
            wrong += block.middle[0] < static_cast<int>(width) - 16 &&
                     (block.vector[0] != static_cast<int>(2 * way) || block.vector[1] != 0);
        EXPECT_LE(wrong, blocks.size() / 20);
        EXPECT_TRUE(cinema.bed.gpu.TakeFaults().empty());
    }
}

}  // namespace
}  // namespace mmd::stabilization_feature_test
