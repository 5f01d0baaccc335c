#include <random>

#include "programs/histogram_spikes.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/features/enhance/holistic/debander.h"
#include "videoproc/features/enhance/holistic/deblocker.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"

namespace mmd::holistic_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures
constexpr float kIdentical = 99;                    // `Psnr` of equal pictures, in dB

/// U and V of grey pictures.
std::pair<int, int> Grey(uint32_t, uint32_t) { return {128, 128}; }

/// The luma of smooth waves with a sharp vertical edge at column 151.
int Scene(uint32_t x, uint32_t y) {
    return int(std::lround(100 + 30 * std::sin(x / 23.0) + 20 * std::cos(y / 17.0))) + (x > 150 ? 60 : 0);
}

/// The scene with compression artefacts: the mean of each block of 8 by 8 pixels is wrong by up to `depth`.
struct BlockScene {
    explicit BlockScene(FeatureBed& bed, int depth = 4) : truth(bed.Paint(Scene, Grey)) {
        // The error of a block, from -`depth` to `depth`.
        const auto error = [=](uint32_t x, uint32_t y) {
            return int(x / 8 * 5 + y / 8 * 3) % (2 * depth + 1) - depth;
        };
        picture = bed.Paint([=](uint32_t x, uint32_t y) { return Scene(x, y) + error(x, y); },
                            [=](uint32_t x, uint32_t y) {
                                return std::pair{128 + error(x, y), 128 - error(x, y)};
                            });
    }
    OwnedSurface truth;    ///< without artefacts
    OwnedSurface picture;  ///< with artefacts
};

// `Analyze` finds the edges between blocks, and `Run` smooths them by a strength from 0 to 1.

TEST(Deblocker, SmoothsBlockEdgesButKeepsEdgesOfTheScene) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141}) {
        FeatureBed bed(chip);
        const BlockScene scene(bed);
        const OwnedSurface target = bed.Target();
        Deblocker deblocker(bed.device);
        double last = bed.Psnr(*scene.picture, *scene.truth);
        for (const float strength : {0.05f, 0.5f}) {
            ASSERT_EQ(deblocker.Analyze(*scene.picture, WholeRect(*target), strength), Status::Ok);
            ASSERT_EQ(deblocker.Run(*target, *scene.picture, WholeRect(*target)), Status::Ok);
            // The PSNR against the clean scene rises.
            EXPECT_GT(bed.Psnr(*target, *scene.truth), last + 0.1);
            last = bed.Psnr(*target, *scene.truth);
        }
        // The edge of the scene, a step of about 60 at column 151, is still sharp.
        EXPECT_GT(bed.At(*target, kLumaPlane, 152, 50) - bed.At(*target, kLumaPlane, 149, 50), 45);
    }
}

/// Users expect that each step of the slider has an effect, also near its end.
TEST(Deblocker, SmoothsMoreWithEachStepOfItsStrength) {
    FeatureBed bed(sim::kChip130);
    const BlockScene scene(bed, 8);
    const OwnedSurface target = bed.Target();
    Deblocker deblocker(bed.device);
    double last = 200;  // PSNR against the source, in dB; more than that of equal pictures
    for (const float strength : {0.1f, 0.3f, 0.5f, 0.7f, 0.9f, 1.0f}) {
        ASSERT_EQ(deblocker.Analyze(*scene.picture, WholeRect(*target), strength), Status::Ok);
        ASSERT_EQ(deblocker.Run(*target, *scene.picture, WholeRect(*target)), Status::Ok);
        EXPECT_LT(bed.Psnr(*target, *scene.picture), last - 0.05) << "strength " << strength;
        last = bed.Psnr(*target, *scene.picture);
    }
}

/// In skies, neighbouring blocks differ by only one or two values, so a step of the slider changes few
/// pixels. Here, dark and bright blocks alternate.
TEST(Deblocker, SmoothsFaintBlockEdgesMoreWithEachStepOfItsStrength) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target(),
                       sky = bed.Paint(
                           [](uint32_t x, uint32_t y) { return 90 + 2 * int((x / 8 + y / 8) % 2); }, Grey);
    Deblocker deblocker(bed.device);
    // The mean step from a dark to a bright block, over 64 lines of 16 edges, which makes 1024.
    const auto meanStep = [&](const VideoSurface& picture) {
        double sum = 0;
        for (uint32_t y = 16; y < 80; ++y)
            for (uint32_t x = 16; x < 144; x += 8)
                sum += (bed.At(picture, kLumaPlane, x, y) - bed.At(picture, kLumaPlane, x - 1, y)) *
                       ((x / 8 + y / 8) % 2 != 0 ? 1 : -1) / 1024.0;
        return sum;
    };
    double last = meanStep(*sky);
    for (int strength = 10; strength <= 100; strength += 10) {
        ASSERT_EQ(deblocker.Analyze(*sky, WholeRect(*target), static_cast<float>(strength) / 100),
                  Status::Ok);
        ASSERT_EQ(deblocker.Run(*target, *sky, WholeRect(*target)), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        EXPECT_LT(meanStep(*target), last) << strength;
        last = meanStep(*target);
    }
    EXPECT_LT(last, 0.8);  // at first, it was 2
}

/// Players crop videos. Blocks are aligned to the original picture, not to the visible part.
TEST(Deblocker, FindsBlockEdgesInCroppedPictures) {
    FeatureBed bed(sim::kChip120);
    const BlockScene scene(bed, 8);
    const OwnedSurface target = bed.Target();
    // How visible the blocks are: the sum of the steps between them, without those of the scene.
    const auto blocks = [&](const VideoSurface& picture) {
        float sum = 0;
        for (uint32_t x = 32; x < 144; x += 8)
            for (uint32_t y = 32; y < 160; ++y)
                sum += std::fabs(
                    float(bed.At(picture, kLumaPlane, x, y) - bed.At(picture, kLumaPlane, x - 1, y)) -
                    float(Scene(x, y) - Scene(x - 1, y)));
        return sum;
    };
    // Chroma blocks have the same size in samples, but cover four times as many pixels.
    const auto chromaBlocks = [&](const VideoSurface& picture) {
        float sum = 0;
        for (uint32_t x = 32; x < 144; x += 16)
            for (uint32_t y = 16; y < 80; ++y)
                sum += std::fabs(
                    float(bed.At(picture, kChromaPlane, x, y) - bed.At(picture, kChromaPlane, x - 2, y)));
        for (uint32_t y = 16; y < 80; y += 8)
            for (uint32_t x = 32; x < 144; ++x)
                sum += std::fabs(
                    float(bed.At(picture, kChromaPlane, x, y) - bed.At(picture, kChromaPlane, x, y - 1)));
        return sum;
    };
    // Whatever is cropped, smoothing must remove most of the steps.
    for (const float edge : {0.0f, 4.0f, 13.0f}) {  // pixels that are cropped at each side
        const SurfaceRect part{edge, edge, FeatureBed::kWidth - edge, FeatureBed::kHeight - edge};
        Deblocker deblocker(bed.device);
        ASSERT_EQ(deblocker.Analyze(*scene.picture, part, 1), Status::Ok);
        ASSERT_EQ(deblocker.Run(*target, *scene.picture, part), Status::Ok);
        EXPECT_LT(blocks(*target), blocks(*scene.picture) / 3) << "cropped by " << edge;
        EXPECT_LT(chromaBlocks(*target), chromaBlocks(*scene.picture) / 2) << "cropped by " << edge;
    }
}

TEST(Deblocker, KeepsTheLastChromaSampleOfPicturesWithOddWidth) {
    FeatureBed bed(sim::kChip120);
    // Its chroma rows have a byte more than luma: the V of the last sample.
    constexpr uint32_t kOdd = FeatureBed::kWidth - 1;
    const OwnedSurface source = bed.Make(kOdd, FeatureBed::kHeight, SurfaceFormat::NV12),
                       target = bed.Make(kOdd, FeatureBed::kHeight, SurfaceFormat::NV12);
    constexpr int kU = 90, kV = 170;
    for (uint32_t y = 0; y < FeatureBed::kHeight / 2; ++y)
        for (uint32_t x = 0; x <= kOdd; ++x)
            bed.Row(*source, kChromaPlane, y)[x] = std::byte(x % 2 == 0 ? kU : kV);
    Deblocker deblocker(bed.device);
    ASSERT_EQ(deblocker.Analyze(*source, WholeRect(*source), 0.5f), Status::Ok);
    ASSERT_EQ(deblocker.Run(*target, *source, WholeRect(*source)), Status::Ok);
    EXPECT_EQ(bed.At(*target, kChromaPlane, kOdd - 1, 5), kU);
    EXPECT_EQ(bed.At(*target, kChromaPlane, kOdd, 5), kV);
}

/// Such pictures have more blocks than a surface can be wide, so the values of all blocks don't fit into one
/// row.
TEST(Deblocker, SmoothsAllBlocksOfFullHdVideo) {
    constexpr uint32_t kAcross = 1920, kDown = 1080;
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target(kAcross, kDown),
                       video = bed.Paint([](uint32_t x, uint32_t) { return 90 + 4 * int(x / 8 % 2); }, Grey,
                                         kAcross, kDown);
    const auto stepAt = [&](const VideoSurface& picture, uint32_t x, uint32_t y) {
        return std::abs(bed.At(picture, kLumaPlane, x, y) - bed.At(picture, kLumaPlane, x - 1, y));
    };
    Deblocker deblocker(bed.device);
    ASSERT_EQ(deblocker.Analyze(*video, WholeRect(*video), 0.5f), Status::Ok);
    ASSERT_EQ(deblocker.Run(*target, *video, WholeRect(*video)), Status::Ok);
    for (const uint32_t y : {20u, kDown - 20})
        for (const uint32_t x : {16u, kAcross - 16})
            EXPECT_LT(stepAt(*target, x, y), stepAt(*video, x, y)) << x << ' ' << y;
}

TEST(Deblocker, DerivesItsStrengthFromThePictureIfNoneIsSet) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    std::optional<uint32_t> last;
    for (const int depth : {0, 3, 12}) {  // of the artefacts; 0: none
        const BlockScene scene(bed, depth);
        Deblocker deblocker(bed.device);
        // The strength is measured in the first picture, and known with the second one.
        for (int i = 0; i < 2; ++i) {
            EXPECT_FALSE(deblocker.Strength());
            ASSERT_EQ(deblocker.Analyze(*scene.picture, WholeRect(*target), {}), Status::Ok);
        }
        ASSERT_EQ(deblocker.Run(*target, *scene.picture, WholeRect(*target)), Status::Ok);
        // Without artefacts, there is no strength, and the picture stays as it is. Deeper ones raise it.
        const bool isSame = bed.BytesOf(*target) == bed.BytesOf(*scene.picture);
        EXPECT_EQ(isSame, depth == 0);
        EXPECT_EQ(deblocker.Strength().has_value(), depth != 0);
        EXPECT_GE(deblocker.Strength(), last);
        last = deblocker.Strength();
    }
}

TEST(Deblocker, KeepsItsMeasuredStrengthWhileThePictureIsZoomed) {
    FeatureBed bed(sim::kChip130);
    const BlockScene scene(bed, 12);
    // `zoomed` gets 8 pixels less at each side of each further picture. Both measure a strength of 1 to 100,
    // from the second picture on.
    Deblocker whole(bed.device), zoomed(bed.device);
    for (int i = 0; i < 5; ++i) {
        const auto edge = static_cast<float>(8 * i);
        const SurfaceRect part{edge, edge, FeatureBed::kWidth - edge, FeatureBed::kHeight - edge};
        ASSERT_EQ(whole.Analyze(*scene.picture, WholeRect(*scene.picture), {}), Status::Ok);
        ASSERT_EQ(zoomed.Analyze(*scene.picture, part, {}), Status::Ok);
        if (i == 0) continue;
        ASSERT_TRUE(zoomed.Strength()) << i;
        EXPECT_NEAR(*zoomed.Strength(), *whole.Strength(), 5) << i;
    }
}

TEST(MosquitoNoiseFilter, RemovesNoiseAroundEdgesButNotTextureElsewhere) {
    FeatureBed bed(sim::kChip130);
    std::mt19937 random(3);
    std::uniform_int_distribution<int> noise(-6, 6);
    // Dark bars, and bright ones with a faint texture.
    const auto clean = [](uint32_t x, uint32_t y) { return x % 80 < 40 ? 60 : 190 + int(y % 2); };
    const OwnedSurface truth = bed.Paint(clean, Grey), target = bed.Target();
    const OwnedSurface picture = bed.Paint(
        [&](uint32_t x, uint32_t y) {
            const int value = clean(x, y), ringing = noise(random);
            // The bars are 40 pixels wide. Up to 4 pixels from their edges, there is noise.
            const uint32_t fromEdge = std::min(x % 40, 39 - x % 40);
            return fromEdge > 0 && fromEdge < 5 ? value + ringing : value;
        },
        Grey);
    // Each strength brings the picture closer to the one without noise, by at least 0.2 dB.
    double last = bed.Psnr(*picture, *truth);
    for (const float strength : {0.2f, 0.6f, 1.0f}) {
        EdgeNoiseFilter filter(bed.device);
        ASSERT_EQ(filter.Estimate(*picture, strength), Status::Ok);
        ASSERT_EQ(filter.Apply(*target, *picture, WholeRect(*target)), Status::Ok);
        EXPECT_GT(bed.Psnr(*target, *truth), last + 0.2) << strength;
        last = bed.Psnr(*target, *truth);
    }
    // The middle of a dark bar (columns 0 to 39) and of a bright one (40 to 79), with its texture, stay as
    // they were.
    EXPECT_EQ(bed.At(*target, kLumaPlane, 20, 21), clean(20, 21));
    EXPECT_EQ(bed.At(*target, kLumaPlane, 60, 21), clean(60, 21));

    // Each step of the slider does more than the last one, and none adds more than a third of the full
    // effect.
    std::vector<double> removed{0};  // by each step: how much a row changes
    for (int step = 1; step <= 10; ++step) {
        EdgeNoiseFilter filter(bed.device);
        ASSERT_EQ(filter.Estimate(*picture, static_cast<float>(step) / 10), Status::Ok);
        ASSERT_EQ(filter.Apply(*target, *picture, WholeRect(*target)), Status::Ok);
        double sum = 0;
        for (uint32_t x = 0; x < FeatureBed::kWidth; ++x)
            sum += std::abs(bed.At(*target, kLumaPlane, x, 50) - bed.At(*picture, kLumaPlane, x, 50));
        removed.push_back(sum);
    }
    for (size_t step = 1; step < removed.size(); ++step) {
        EXPECT_GT(removed[step], removed[step - 1]) << step;
        EXPECT_LT(removed[step] - removed[step - 1], removed.back() / 3) << step;
    }
}

TEST(MosquitoNoiseFilter, DoesNotTreatPictureBordersAsEdges) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    const OwnedSurface picture =
        bed.Paint([](uint32_t x, uint32_t y) { return 150 + int((x * 7 + y * 13) % 9); }, Grey);
    EdgeNoiseFilter filter(bed.device);
    ASSERT_EQ(filter.Estimate(*picture, 0.7f), Status::Ok);
    ASSERT_EQ(filter.Apply(*target, *picture, WholeRect(*target)), Status::Ok);
    EXPECT_EQ(bed.Psnr(*target, *picture), kIdentical);
}

TEST(MosquitoNoiseFilter, InterpolatesItsParametersFromTheStrength) {
    const EdgeNoiseParams params = InterpolateStrengthParams(/*strength=*/0.25f, 1920, 1080);
    EXPECT_EQ(params.edgeThresholds, (std::array<int32_t, 3>{25, 45, 6}));
    EXPECT_EQ(params.spread, 4);
    EXPECT_EQ(params.gain, 15);
    EXPECT_EQ(InterpolateStrengthParams(/*strength=*/0, 1920, 1080), EdgeNoiseParams());
    EXPECT_EQ(BuildRangeWeights(/*spread=*/0, {})[0], 0);
}

TEST(Debander, SmoothsBandingButLeavesDrawnImagesUnchanged) {
    FeatureBed bed(sim::kChip130);
    // A gradient in steps of 2, each 20 columns wide, and a chequerboard of even areas, which is a drawing.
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
                means[x] +=
                    std::to_integer<int>(bed.Row(picture, kLumaPlane, y)[x]) / double{FeatureBed::kHeight};
        double largest = 0;
        for (size_t x = 21; x < 300; ++x) largest = std::max(largest, means[x] - means[x - 1]);
        return largest;
    };
    constexpr uint32_t kStrength = 50;  // percent
    EXPECT_NEAR(largestStep(*steps), 2, 1e-6);
    for (const bool usesCpu : {false, true}) {
        // The steps of the gradient are smoothed to at most half of their height.
        Debander stage(bed.device);
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(stage.Run(*target, *steps, WholeRect(*target), {kStrength, usesCpu}), Status::Ok);
        EXPECT_LT(largestStep(*target), 1);
        // A drawing is recognised by earlier pictures, so the first one is still smoothed.
        for (int i = 0; i < 6; ++i) {
            ASSERT_EQ(stage.Run(*target, *drawing, WholeRect(*target), {kStrength, usesCpu}), Status::Ok);
            EXPECT_LT(bed.Psnr(*target, *drawing), i == 0 ? 60 : 200);  // dB; 200: any result will do
        }
        EXPECT_EQ(bed.Psnr(*target, *drawing), kIdentical) << (usesCpu ? "on the CPU" : "on the GPU");
    }
}

TEST(Debander, SmoothsMoreWithHigherStrengthButKeepsTexture) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface steps = bed.Paint([](uint32_t x, uint32_t) { return int(60 + x / 20 * 6); }, Grey);
    std::mt19937 random(3);
    std::uniform_int_distribution<int> grain(0, 5);
    const OwnedSurface texture =
        bed.Paint([&](uint32_t x, uint32_t) { return int(60 + x / 4) + grain(random); }, Grey);
    const OwnedSurface target = bed.Target();
    Debander stage(bed.device);
    double last = 200;  // PSNR against the source, in dB; more than that of equal pictures
    for (const uint32_t strength : {10u, 30u, 50u, 70u, 90u, 100u}) {
        // Each strength changes the gradient more, but hardly the texture, whose PSNR stays above 60 dB.
        ASSERT_EQ(stage.Run(*target, *steps, WholeRect(*target), {strength}), Status::Ok);
        EXPECT_LT(bed.Psnr(*target, *steps), last - 0.05) << strength;
        last = bed.Psnr(*target, *steps);
        ASSERT_EQ(stage.Run(*target, *texture, WholeRect(*target), {strength}), Status::Ok);
        EXPECT_GT(bed.Psnr(*target, *texture), 60) << strength;
    }
}

TEST(LowDetailDetector, RecognisesVideoThatWasUpscaledBeforeEncoding) {
    FeatureBed bed(sim::kChip130);
    std::mt19937 random(5);
    std::normal_distribution<float> noise(0, 25);
    const auto paint = [&](uint32_t zoom) {
        // Texture whose finest detail is one pixel wide, or as many as the upscaling makes of it.
        constexpr uint32_t kColumns = 400, kRows = 300;
        std::vector<float> texture(kColumns * kRows);
        for (float& value : texture) value = noise(random);
        return bed.Paint(
            [=](uint32_t x, uint32_t y) {
                // Interpolates horizontally between neighbouring values of the texture.
                const float atX = float(x) / float(zoom), atY = float(y) / float(zoom);
                const auto left = uint32_t(atX), top = uint32_t(atY);
                const float rightShare = (1 - std::cos((atX - float(left)) * 3.14159f)) / 2;
                const float a = texture[top * kColumns + left], b = texture[top * kColumns + left + 1];
                return 128 + int(a + (b - a) * rightShare);
            },
            Grey, 640, 288);
    };
    for (const uint32_t zoom : {1u, 5u}) {
        const OwnedSurface picture = paint(zoom);
        // The result is that of earlier pictures, so it takes some of them.
        EdgeNoiseRemover noiseFilter(bed.device);
        for (int i = 0; i < 4; ++i)
            ASSERT_EQ(noiseFilter.Estimate(*picture, WholeRect(*picture), {.findsLowDetail = true}),
                      Status::Ok);
        EXPECT_EQ(noiseFilter.HasLowDetail(), zoom > 1) << "upscaled " << zoom << " times";
    }
}

/// The noise of an upscaled video is as coarse as the pixels of its small original.
TEST(MosquitoNoiseRemover, RemovesMoreNoiseFromVideoMarkedAsUpscaled) {
    FeatureBed bed(sim::kChip130);
    std::mt19937 random(3);
    std::uniform_int_distribution<int> noise(-12, 12);
    // Dark and bright bars, 60 pixels wide. Up to 4 pixels from their edges, there is noise.
    const auto clean = [](uint32_t x, uint32_t) { return x % 120 < 60 ? 60 : 190; };
    const auto ringing = [&](uint32_t x, uint32_t y) {
        const uint32_t fromEdge = std::min(x % 60, 59 - x % 60);
        return clean(x, y) + (fromEdge > 0 && fromEdge < 5 ? noise(random) : 0);
    };
    // The original of 720 by 480 pixels is upscaled to full HD, with its noise.
    const OwnedSurface truth = bed.Target(1920, 1080), picture = bed.Target(1920, 1080),
                       target = bed.Target(1920, 1080);
    ASSERT_EQ(BlitSurface(*truth, *bed.Paint(clean, Grey, 720, 480)), Status::Ok);
    ASSERT_EQ(BlitSurface(*picture, *bed.Paint(ringing, Grey, 720, 480)), Status::Ok);
    // If the filter doesn't know, the picture mustn't get worse; if it does, the PSNR rises by 3 dB.
    const double before = bed.Psnr(*picture, *truth);
    for (const bool hasLowDetail : {false, true}) {
        EdgeNoiseRemover filter(bed.device);
        ASSERT_EQ(filter.Estimate(*picture, WholeRect(*picture),
                                  {.removesNoise = true, .strength = 1, .hasLowDetail = hasLowDetail}),
                  Status::Ok);
        ASSERT_EQ(filter.Apply(*target, *picture, WholeRect(*picture)), Status::Ok);
        EXPECT_GE(bed.Psnr(*target, *truth), before + (hasLowDetail ? 3 : 0));
    }
}

/// The square covers the columns and lines 128 to 159. It has a light border, 4 pixels wide, and a dark
/// centre. Chroma stays that of the video.
TEST(MosquitoNoiseRemover, MarksUpscaledVideoWithASquareForDevelopers) {
    FeatureBed bed(sim::kChip130);
    for (const uint32_t height : {FeatureBed::kHeight, 140u}) {  // 140: the square is cut off
        const OwnedSurface picture = bed.MakeLowContrast(90, 150, FeatureBed::kWidth, height),
                           target = bed.Target(FeatureBed::kWidth, height);
        EdgeNoiseRemover noise(bed.device);
        ASSERT_EQ(noise.Estimate(*picture, WholeRect(*picture),
                                 {.removesNoise = true, .hasLowDetail = true, .showsLowDetail = true}),
                  Status::Ok);
        ASSERT_EQ(BlitSurface(*target, *picture), Status::Ok);
        ASSERT_EQ(noise.Apply(*target, *picture, WholeRect(*picture)), Status::Ok);
        constexpr int kLight = 0xE0, kDark = 0x20;
        constexpr uint32_t kBorder = 129, kCentre = 140;  // columns
        constexpr uint32_t kLine = 138;                   // also in the lower picture
        EXPECT_EQ(bed.At(*target, kLumaPlane, kBorder, kLine), kLight);
        EXPECT_EQ(bed.At(*target, kLumaPlane, kCentre, kLine), kDark);
        EXPECT_EQ(bed.At(*target, kChromaPlane, kCentre, 68), bed.At(*picture, kChromaPlane, kCentre, 68));
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

TEST(ArtefactRemoval, OutputIsIndependentOfGpuDelayAndEarlierVideos) {
    ExpectReproducibleOutput(sim::kChip130, [](FeatureBed& bed) {
        return [blocks = std::make_unique<Deblocker>(bed.device)](VideoSurface& to, VideoSurface& from) {
            const Status status = blocks->Analyze(from, WholeRect(from), {});
            return status == Status::Ok ? blocks->Run(to, from, WholeRect(from)) : status;
        };
    });
    ExpectReproducibleOutput(sim::kChip130, [](FeatureBed& bed) {
        return [noise = std::make_unique<EdgeNoiseRemover>(bed.device),
                contours = std::make_unique<Debander>(bed.device)](VideoSurface& to, VideoSurface& from) {
            Status status = noise->Estimate(from, WholeRect(from),
                                            {.removesNoise = true, .findsLowDetail = true, .strength = 0.7f});
            if (status == Status::Ok) status = noise->Apply(to, from, WholeRect(from));
            return status == Status::Ok ? contours->Run(to, from, WholeRect(from), {.strength = 50}) : status;
        };
    });
}

}  // namespace
}  // namespace mmd::holistic_test
