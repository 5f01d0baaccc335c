#include <random>

#include "programs/histogram_spikes.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/holistic/debander.h"
#include "videoproc/features/enhance/holistic/deblocker.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"

namespace mmd::holistic_test {
namespace {

std::pair<int, int> Grey(uint32_t, uint32_t) { return {128, 128}; }

/// Smooth waves with a sharp vertical edge.
int Scene(uint32_t x, uint32_t y) {
    return int(std::lround(100 + 30 * std::sin(x / 23.0) + 20 * std::cos(y / 17.0))) + (x > 150 ? 60 : 0);
}

struct BlockScene {
    explicit BlockScene(FeatureBed& bed, int depth = 4) : truth(bed.Paint(Scene, Grey)) {
        const auto step = [=](uint32_t x, uint32_t y) {
            return int(x / 8 * 5 + y / 8 * 3) % (2 * depth + 1) - depth;
        };
        picture = bed.Paint([=](uint32_t x, uint32_t y) { return Scene(x, y) + step(x, y); },
                            [=](uint32_t x, uint32_t y) {
                                return std::pair{128 + step(x, y), 128 - step(x, y)};
                            });
    }
    OwnedSurface truth, picture;
};

TEST(Deblocker, SmoothsBlocksTheMoreTheStrongerItIs) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141}) {
        FeatureBed bed(chip);
        const BlockScene scene(bed);
        const OwnedSurface target = bed.Target();
        Deblocker analyzer(bed.device);
        double last = bed.Likeness(*scene.picture, *scene.truth);
        for (const float strength : {0.05f, 0.5f}) {
            ASSERT_EQ(analyzer.Analyze(*scene.picture, WholeRect(*target), strength), Status::Ok);
            ASSERT_EQ(analyzer.Run(*target, *scene.picture, WholeRect(*target)), Status::Ok);
            EXPECT_GT(bed.Likeness(*target, *scene.truth), last + 0.1);
            last = bed.Likeness(*target, *scene.truth);
        }
        // The edge of the scene is as sharp as before.
        EXPECT_GT(bed.At(*target, 0, 152, 50) - bed.At(*target, 0, 149, 50), 45);
    }
}

/// Higher strengths of the slider must do more, also near its end.
TEST(Deblocker, DoesMoreWithEachStrength) {
    FeatureBed bed(sim::kChip130);
    const BlockScene scene(bed, 8);
    const OwnedSurface target = bed.Target();
    Deblocker analyzer(bed.device);
    double last = 200;
    for (const float strength : {0.1f, 0.3f, 0.5f, 0.7f, 0.9f, 1.0f}) {
        ASSERT_EQ(analyzer.Analyze(*scene.picture, WholeRect(*target), strength), Status::Ok);
        ASSERT_EQ(analyzer.Run(*target, *scene.picture, WholeRect(*target)), Status::Ok);
        EXPECT_LT(bed.Likeness(*target, *scene.picture), last - 0.05) << strength;
        last = bed.Likeness(*target, *scene.picture);
    }
}

/// Also if neighbouring blocks differ by only one or two values, as in skies.
TEST(Deblocker, SmoothsFaintBlocksABitMoreWithEachStrength) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target(),
                       sky = bed.Paint(
                           [](uint32_t x, uint32_t y) { return 90 + 2 * int((x / 8 + y / 8) % 2); }, Grey);
    Deblocker analyzer(bed.device);
    const auto steps = [&](const VideoSurface& picture) {
        double sum = 0;
        for (uint32_t y = 16; y < 80; ++y)
            for (uint32_t x = 16; x < 144; x += 8)
                sum += (bed.At(picture, 0, x, y) - bed.At(picture, 0, x - 1, y)) *
                       ((x / 8 + y / 8) % 2 != 0 ? 1 : -1) / 1024.0;
        return sum;
    };
    double last = steps(*sky);
    for (int strength = 10; strength <= 100; strength += 10) {
        ASSERT_EQ(analyzer.Analyze(*sky, WholeRect(*target), static_cast<float>(strength) / 100), Status::Ok);
        ASSERT_EQ(analyzer.Run(*target, *sky, WholeRect(*target)), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        EXPECT_LT(steps(*target), last) << strength;
        last = steps(*target);
    }
    EXPECT_LT(last, 0.8);
}

/// Blocks are aligned to the original picture, not to the visible part.
TEST(Deblocker, SoftensStrongBlocksAlsoInCrops) {
    FeatureBed bed(sim::kChip120);
    const BlockScene scene(bed, 8);
    const OwnedSurface target = bed.Target();
    // The sum of the differences between neighbouring blocks, compared with those of the scene.
    const auto blocks = [&](const VideoSurface& picture) {
        float sum = 0;
        for (uint32_t x = 32; x < 144; x += 8)
            for (uint32_t y = 32; y < 160; ++y)
                sum += std::fabs(float(bed.At(picture, 0, x, y) - bed.At(picture, 0, x - 1, y)) -
                                 float(Scene(x, y) - Scene(x - 1, y)));
        return sum;
    };
    // Chroma blocks have the same size in samples, but cover four times as many pixels.
    const auto chromaBlocks = [&](const VideoSurface& picture) {
        float sum = 0;
        for (uint32_t x = 32; x < 144; x += 16)
            for (uint32_t y = 16; y < 80; ++y)
                sum += std::fabs(float(bed.At(picture, 1, x, y) - bed.At(picture, 1, x - 2, y)));
        for (uint32_t y = 16; y < 80; y += 8)
            for (uint32_t x = 32; x < 144; ++x)
                sum += std::fabs(float(bed.At(picture, 1, x, y) - bed.At(picture, 1, x, y - 1)));
        return sum;
    };
    for (const float edge : {0.0f, 4.0f, 13.0f}) {
        const SurfaceRect part{edge, edge, FeatureBed::kWidth - edge, FeatureBed::kHeight - edge};
        Deblocker analyzer(bed.device);
        ASSERT_EQ(analyzer.Analyze(*scene.picture, part, 1), Status::Ok);
        ASSERT_EQ(analyzer.Run(*target, *scene.picture, part), Status::Ok);
        EXPECT_LT(blocks(*target), blocks(*scene.picture) / 3) << edge;
        EXPECT_LT(chromaBlocks(*target), chromaBlocks(*scene.picture) / 2) << edge;
    }
}

TEST(Deblocker, KeepsTheLastColorOfOddPictures) {
    FeatureBed bed(sim::kChip120);
    constexpr uint32_t kOdd = FeatureBed::kWidth - 1;
    const OwnedSurface source = bed.Make(kOdd, FeatureBed::kHeight, SurfaceFormat::NV12),
                       target = bed.Make(kOdd, FeatureBed::kHeight, SurfaceFormat::NV12);
    for (uint32_t y = 0; y < FeatureBed::kHeight / 2; ++y)
        for (uint32_t x = 0; x <= kOdd; ++x) bed.Row(*source, 1, y)[x] = std::byte(x % 2 == 0 ? 90 : 170);
    Deblocker analyzer(bed.device);
    ASSERT_EQ(analyzer.Analyze(*source, WholeRect(*source), 0.5f), Status::Ok);
    ASSERT_EQ(analyzer.Run(*target, *source, WholeRect(*source)), Status::Ok);
    EXPECT_EQ(bed.At(*target, 1, kOdd - 1, 5), 90);
    EXPECT_EQ(bed.At(*target, 1, kOdd, 5), 170);
}

/// The picture has more blocks than a surface can be wide.
TEST(Deblocker, SmoothsLargeFilmsToTheirEnd) {
    constexpr uint32_t kAcross = 1920, kDown = 1080;
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target(kAcross, kDown),
                       film = bed.Paint([](uint32_t x, uint32_t) { return 90 + 4 * int(x / 8 % 2); }, Grey,
                                        kAcross, kDown);
    const auto step = [&](const VideoSurface& picture, uint32_t x, uint32_t y) {
        return std::abs(bed.At(picture, 0, x, y) - bed.At(picture, 0, x - 1, y));
    };
    Deblocker deblocker(bed.device);
    ASSERT_EQ(deblocker.Analyze(*film, WholeRect(*film), 0.5f), Status::Ok);
    ASSERT_EQ(deblocker.Run(*target, *film, WholeRect(*film)), Status::Ok);
    for (const uint32_t y : {20u, kDown - 20})
        for (const uint32_t x : {16u, kAcross - 16}) EXPECT_LT(step(*target, x, y), step(*film, x, y));
}

TEST(Deblocker, FindsItsStrengthInThePictures) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    std::optional<uint32_t> last;
    for (const int depth : {0, 3, 12}) {
        const BlockScene scene(bed, depth);
        Deblocker analyzer(bed.device);
        for (int i = 0; i < 2; ++i) {
            EXPECT_FALSE(analyzer.Strength());
            ASSERT_EQ(analyzer.Analyze(*scene.picture, WholeRect(*target), {}), Status::Ok);
        }
        ASSERT_EQ(analyzer.Run(*target, *scene.picture, WholeRect(*target)), Status::Ok);
        const bool isSame = bed.BytesOf(*target) == bed.BytesOf(*scene.picture);
        EXPECT_EQ(isSame, depth == 0);
        EXPECT_EQ(analyzer.Strength().has_value(), depth != 0);
        EXPECT_GE(analyzer.Strength(), last);
        last = analyzer.Strength();
    }
}

TEST(Deblocker, GoesOnWhileAPictureIsZoomed) {
    FeatureBed bed(sim::kChip130);
    const BlockScene scene(bed, 12);
    Deblocker still(bed.device), zoomed(bed.device);
    for (int i = 0; i < 5; ++i) {
        const auto edge = static_cast<float>(8 * i);
        const SurfaceRect part{edge, edge, FeatureBed::kWidth - edge, FeatureBed::kHeight - edge};
        ASSERT_EQ(still.Analyze(*scene.picture, WholeRect(*scene.picture), {}), Status::Ok);
        ASSERT_EQ(zoomed.Analyze(*scene.picture, part, {}), Status::Ok);
        if (i == 0) continue;
        ASSERT_TRUE(zoomed.Strength()) << i;
        EXPECT_NEAR(*zoomed.Strength(), *still.Strength(), 5) << i;
    }
}

TEST(EdgeNoiseFilter, RemovesNoiseAroundEdgesOnly) {
    FeatureBed bed(sim::kChip130);
    std::mt19937 random(3);
    std::uniform_int_distribution<int> noise(-6, 6);
    const auto clean = [](uint32_t x, uint32_t y) { return x % 80 < 40 ? 60 : 190 + int(y % 2); };
    const OwnedSurface truth = bed.Paint(clean, Grey), target = bed.Target();
    const OwnedSurface picture = bed.Paint(
        [&](uint32_t x, uint32_t y) {
            const int value = clean(x, y), ringing = noise(random);
            const uint32_t fromEdge = std::min(x % 40, 39 - x % 40);
            return fromEdge > 0 && fromEdge < 5 ? value + ringing : value;
        },
        Grey);
    double last = bed.Likeness(*picture, *truth);
    for (const float strength : {0.2f, 0.6f, 1.0f}) {
        EdgeNoiseFilter estimator(bed.device);
        ASSERT_EQ(estimator.Estimate(*picture, strength), Status::Ok);
        ASSERT_EQ(estimator.Apply(*target, *picture, WholeRect(*target)), Status::Ok);
        EXPECT_GT(bed.Likeness(*target, *truth), last + 0.2) << strength;
        last = bed.Likeness(*target, *truth);
    }
    EXPECT_EQ(bed.At(*target, 0, 20, 21), clean(20, 21));
    EXPECT_EQ(bed.At(*target, 0, 60, 21), clean(60, 21));  // texture far from edges

    // Each step of the slider does more than the last one, and none adds more than a third of the full
    // effect.
    std::vector<double> removed{0};
    for (int step = 1; step <= 10; ++step) {
        EdgeNoiseFilter filter(bed.device);
        ASSERT_EQ(filter.Estimate(*picture, static_cast<float>(step) / 10), Status::Ok);
        ASSERT_EQ(filter.Apply(*target, *picture, WholeRect(*target)), Status::Ok);
        double sum = 0;
        for (uint32_t x = 0; x < FeatureBed::kWidth; ++x)
            sum += std::abs(bed.At(*target, 0, x, 50) - bed.At(*picture, 0, x, 50));
        removed.push_back(sum);
    }
    for (size_t step = 1; step < removed.size(); ++step) {
        EXPECT_GT(removed[step], removed[step - 1]) << step;
        EXPECT_LT(removed[step] - removed[step - 1], removed.back() / 3) << step;
    }
}

TEST(EdgeNoiseFilter, TakesNoEndOfThePictureForAnEdge) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    const OwnedSurface picture =
        bed.Paint([](uint32_t x, uint32_t y) { return 150 + int((x * 7 + y * 13) % 9); }, Grey);
    EdgeNoiseFilter estimator(bed.device);
    ASSERT_EQ(estimator.Estimate(*picture, 0.7f), Status::Ok);
    ASSERT_EQ(estimator.Apply(*target, *picture, WholeRect(*target)), Status::Ok);
    EXPECT_EQ(bed.Likeness(*target, *picture), 99);
}

TEST(EdgeNoiseFilter, InterpolatesItsParameters) {
    const EdgeNoiseParams params = InterpolateStrengthParams(0.25f, 1920, 1080);
    EXPECT_EQ(params.edgeThresholds, (std::array<int32_t, 3>{25, 45, 6}));
    EXPECT_EQ(params.spread, 4);
    EXPECT_EQ(params.gain, 15);
    EXPECT_EQ(InterpolateStrengthParams(0, 1920, 1080), EdgeNoiseParams());
    EXPECT_EQ(BuildRangeWeights(0, {})[0], 0);
}

TEST(Debander, SmoothsStepsButNotDrawings) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface steps = bed.Paint([](uint32_t x, uint32_t) { return int(60 + x / 20 * 2); }, Grey);
    const OwnedSurface drawing = bed.Paint(
        [](uint32_t x, uint32_t y) { return (x / 24 + y / 24) % 2 != 0 ? 100 : 110 + 40 * int(x / 160); },
        Grey);
    const OwnedSurface target = bed.Target();
    // The largest difference between the means of neighbouring columns.
    const auto largestStep = [&](const VideoSurface& picture) {
        bed.device.MainWriter()->SubmitCommitted();
        std::vector<double> means(FeatureBed::kWidth);
        for (uint32_t y = 0; y < FeatureBed::kHeight; ++y)
            for (uint32_t x = 0; x < means.size(); ++x)
                means[x] += std::to_integer<int>(bed.Row(picture, 0, y)[x]) / double{FeatureBed::kHeight};
        double largest = 0;
        for (size_t x = 21; x < 300; ++x) largest = std::max(largest, means[x] - means[x - 1]);
        return largest;
    };
    EXPECT_NEAR(largestStep(*steps), 2, 1e-6);
    for (const bool usesCpu : {false, true}) {
        Debander stage(bed.device);
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(stage.Run(*target, *steps, WholeRect(*target), {50, usesCpu}), Status::Ok);
        EXPECT_LT(largestStep(*target), 1);
        for (int i = 0; i < 6; ++i) {
            ASSERT_EQ(stage.Run(*target, *drawing, WholeRect(*target), {50, usesCpu}), Status::Ok);
            EXPECT_LT(bed.Likeness(*target, *drawing), i == 0 ? 60 : 200);
        }
        EXPECT_EQ(bed.Likeness(*target, *drawing), 99) << usesCpu;
    }
}

TEST(Debander, DoesMoreWithEachStrengthButNothingToTextures) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface steps = bed.Paint([](uint32_t x, uint32_t) { return int(60 + x / 20 * 6); }, Grey);
    std::mt19937 random(3);
    std::uniform_int_distribution<int> grain(0, 5);
    const OwnedSurface texture =
        bed.Paint([&](uint32_t x, uint32_t) { return int(60 + x / 4) + grain(random); }, Grey);
    const OwnedSurface target = bed.Target();
    Debander stage(bed.device);
    double last = 200;
    for (const uint32_t strength : {10u, 30u, 50u, 70u, 90u, 100u}) {
        ASSERT_EQ(stage.Run(*target, *steps, WholeRect(*target), {strength}), Status::Ok);
        EXPECT_LT(bed.Likeness(*target, *steps), last - 0.05) << strength;
        last = bed.Likeness(*target, *steps);
        ASSERT_EQ(stage.Run(*target, *texture, WholeRect(*target), {strength}), Status::Ok);
        EXPECT_GT(bed.Likeness(*target, *texture), 60) << strength;
    }
}

TEST(LowDetailDetector, KnowsPicturesThatWereScaledUp) {
    FeatureBed bed(sim::kChip130);
    std::mt19937 random(5);
    std::normal_distribution<float> noise(0, 25);
    const auto paint = [&](uint32_t zoom) {
        // Texture whose finest detail is one pixel wide, or as many as the upscaling makes of it.
        std::vector<float> texture(400 * 300);
        for (float& value : texture) value = noise(random);
        return bed.Paint(
            [=](uint32_t x, uint32_t y) {
                const float atX = float(x) / float(zoom), atY = float(y) / float(zoom);
                const auto left = uint32_t(atX), top = uint32_t(atY);
                const float right = (1 - std::cos((atX - float(left)) * 3.14159f)) / 2;
                const float a = texture[top * 400 + left], b = texture[top * 400 + left + 1];
                return 128 + int(a + (b - a) * right);
            },
            Grey, 640, 288);
    };
    for (const uint32_t zoom : {1u, 5u}) {
        const OwnedSurface picture = paint(zoom);
        EdgeNoiseRemover noiseFilter(bed.device);
        for (int i = 0; i < 4; ++i)
            ASSERT_EQ(noiseFilter.Estimate(*picture, WholeRect(*picture), {.findsLowDetail = true}),
                      Status::Ok);
        EXPECT_EQ(noiseFilter.HasLowDetail(), zoom > 1) << zoom;
    }
}

/// The noise of an upscaled video is as coarse as the pixels of its small original.
TEST(EdgeNoiseRemover, CleansFilmsThatWereScaledUpAsTheyWere) {
    FeatureBed bed(sim::kChip130);
    std::mt19937 random(3);
    std::uniform_int_distribution<int> noise(-12, 12);
    const auto clean = [](uint32_t x, uint32_t) { return x % 120 < 60 ? 60 : 190; };
    const auto ringing = [&](uint32_t x, uint32_t y) {
        const uint32_t fromEdge = std::min(x % 60, 59 - x % 60);
        return clean(x, y) + (fromEdge > 0 && fromEdge < 5 ? noise(random) : 0);
    };
    const OwnedSurface truth = bed.Target(1920, 1080), picture = bed.Target(1920, 1080),
                       target = bed.Target(1920, 1080);
    ASSERT_EQ(BlitSurface(*truth, *bed.Paint(clean, Grey, 720, 480)), Status::Ok);
    ASSERT_EQ(BlitSurface(*picture, *bed.Paint(ringing, Grey, 720, 480)), Status::Ok);
    const double before = bed.Likeness(*picture, *truth);
    for (const bool hasLowDetail : {false, true}) {
        EdgeNoiseRemover filter(bed.device);
        ASSERT_EQ(filter.Estimate(*picture, WholeRect(*picture),
                                  {.removesNoise = true, .strength = 1, .hasLowDetail = hasLowDetail}),
                  Status::Ok);
        ASSERT_EQ(filter.Apply(*target, *picture, WholeRect(*picture)), Status::Ok);
        EXPECT_GE(bed.Likeness(*target, *truth), before + (hasLowDetail ? 3 : 0));
    }
}

/// For developers, a light frame with a dark centre marks such pictures. Chroma stays that of the video.
TEST(EdgeNoiseRemover, MarksPicturesThatWereScaledUp) {
    FeatureBed bed(sim::kChip130);
    for (const uint32_t height : {FeatureBed::kHeight, 140u}) {
        const OwnedSurface picture = bed.Dull(90, 150, FeatureBed::kWidth, height),
                           target = bed.Target(FeatureBed::kWidth, height);
        EdgeNoiseRemover noise(bed.device);
        ASSERT_EQ(noise.Estimate(*picture, WholeRect(*picture),
                                 {.removesNoise = true, .hasLowDetail = true, .showsLowDetail = true}),
                  Status::Ok);
        ASSERT_EQ(BlitSurface(*target, *picture), Status::Ok);
        ASSERT_EQ(noise.Apply(*target, *picture, WholeRect(*picture)), Status::Ok);
        EXPECT_EQ(bed.At(*target, 0, 129, 138), 0xE0);
        EXPECT_EQ(bed.At(*target, 0, 140, 138), 0x20);
        EXPECT_EQ(bed.At(*target, 1, 140, 68), bed.At(*picture, 1, 140, 68));
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

TEST(Adaptation, KnowsNothingOfOtherPictures) {
    ExpectOwnPicturesOnly(sim::kChip130, [](FeatureBed& bed) {
        return [blocks = std::make_unique<Deblocker>(bed.device)](VideoSurface& to, VideoSurface& from) {
            const Status status = blocks->Analyze(from, WholeRect(from), {});
            return status == Status::Ok ? blocks->Run(to, from, WholeRect(from)) : status;
        };
    });
    ExpectOwnPicturesOnly(sim::kChip130, [](FeatureBed& bed) {
        return [noise = std::make_unique<EdgeNoiseRemover>(bed.device),
                contours = std::make_unique<Debander>(bed.device)](VideoSurface& to, VideoSurface& from) {
            Status status = noise->Estimate(from, WholeRect(from),
                                            {.removesNoise = true, .findsLowDetail = true, .strength = 0.7f});
            if (status == Status::Ok) status = noise->Apply(to, from, WholeRect(from));
            return status == Status::Ok ? contours->Run(to, from, WholeRect(from), {50}) : status;
        };
    });
}

}  // namespace
}  // namespace mmd::holistic_test
