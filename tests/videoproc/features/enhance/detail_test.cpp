#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>

#include "gpu/surface_lock.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/drawn_detail_enhancer.h"
#include "videoproc/features/enhance/field_bed.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/enhance/surface_rect_copy.h"
#include "videoproc/features/stabilize/block_search.h"

namespace mmd::detail_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures
constexpr float kIdentical = 99;                    // `Psnr` of equal pictures, in dB

constexpr uint32_t kWidth = 136, kHeight = 96;

struct DetailBed : FieldBed {
    using FieldBed::FieldBed;

    /// Draws a grey picture with `luma` for each pixel.
    template <typename Luma>
    OwnedSurface Draw(const Luma& luma, uint32_t width = kWidth, uint32_t height = kHeight) {
        OwnedSurface picture = Make(width, height, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x)
                Row(*picture, kLumaPlane, y)[x] = std::byte(std::lround(luma(int(x), int(y))));
        for (uint32_t y = 0; y < height / 2; ++y)
            std::ranges::fill(Row(*picture, kChromaPlane, y), std::byte{128});
        return picture;
    }
    /// How much fine detail a picture has: the mean difference of neighbouring pixels.
    float Contrast(const VideoSurface& picture) {
        const std::vector<std::byte> luma = BytesOf(picture, kLumaPlane);
        float sum = 0;
        for (size_t i = 1; i < luma.size(); ++i)
            sum += std::fabs(
                static_cast<float>(std::to_integer<int>(luma[i]) - std::to_integer<int>(luma[i - 1])));
        return sum / static_cast<float>(luma.size());
    }
    EnhancementStep Step(VideoSurface& to, VideoSurface& from) { return {to, from, WholeRect(from)}; }
};

/// Fine texture of low contrast.
float Texture(int x, int y) {
    return 120 + 14 * std::sin(static_cast<float>(x)) * std::cos(static_cast<float>(y));
}

TEST(DetailEnhancer, SharpensTexturesMoreWithHigherGainButLeavesSharpEdges) {
    DetailBed bed(sim::kChip130);
    const OwnedSurface texture = bed.Draw(Texture), target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const OwnedSurface edge = bed.Draw([](int x, int) { return x < 60 ? 40 : 200; });
    DetailEnhancer enhancer(bed.device);
    for (const bool hasWideFilter : {false, true}) {
        // Each gain adds at least 5 % to the contrast of the last one.
        float last = bed.Contrast(*texture);
        for (const float gain : {2.5f, 4.0f, 6.0f}) {
            enhancer.Use({.limits = {.zeroCrossing = 10.0f / 255,
                                     .edgeStrength = 1.0f / 3,
                                     .overshoot = 0.95f,
                                     .gain = gain},
                          .hasWideFilter = hasWideFilter});
            ASSERT_EQ(enhancer.Run(bed.Step(*target, *texture)), Status::Ok);
            EXPECT_GT(bed.Contrast(*target), last * 1.05f) << gain;
            last = bed.Contrast(*target);
        }
        // With an overshoot limit of 0, a sharp edge stays as it is.
        enhancer.Use(
            {.limits = {.zeroCrossing = 10.0f / 255, .edgeStrength = 1.0f / 3, .overshoot = 0, .gain = 6},
             .hasWideFilter = hasWideFilter});
        ASSERT_EQ(enhancer.Run(bed.Step(*target, *edge)), Status::Ok);
        EXPECT_EQ(bed.Psnr(*target, *edge), kIdentical);
    }
    // The next picture may have another size.
    const OwnedSurface other = bed.Draw(Texture, 64, 48), small = bed.Make(64, 48, SurfaceFormat::NV12);
    EXPECT_EQ(enhancer.Run(bed.Step(*small, *other)), Status::Ok);
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// The luma of a natural texture: waves in all directions, the finer the weaker.
float Grain(int x, int y) {
    float value = 120;
    for (int wave = 0; wave < 24; ++wave) {
        const float length = 0.2f + 0.125f * static_cast<float>(wave),
                    angle = 2.4f * static_cast<float>(wave);
        value += 7 / std::sqrt(length) *
                 std::sin(length * (std::cos(angle) * static_cast<float>(x) +
                                    std::sin(angle) * static_cast<float>(y)) +
                          angle * angle);
    }
    return std::clamp(value, 0.0f, 255.0f);
}
/// The same texture, blurred over three by three pixels.
float SoftGrain(int x, int y) {
    float sum = 0;
    for (int i = -1; i <= 1; ++i)
        for (int j = -1; j <= 1; ++j)
            sum += static_cast<float>((2 - std::abs(i)) * (2 - std::abs(j))) * Grain(x + i, y + j);
    return sum / 16;
}

TEST(DetailEnhancer, SharpensMoreWithEachStepOfTheUsersSlider) {
    DetailBed bed(sim::kChip130);
    const FeatureSettings settings(bed.device);
    const OwnedSurface sharp = bed.Draw(Grain), soft = bed.Draw(SoftGrain),
                       target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const SurfaceRect all = WholeRect(*target);
    DetailEnhancer enhancer(bed.device);
    for (VideoSurface* const picture : {sharp.get(), soft.get()}) {
        // Each step adds at least 1 %, and all together at least 40 %.
        float last = bed.Contrast(*picture);
        for (int step = 10; step <= 100; step += 10) {
            enhancer.Use(
                {.limits = FindDetailLimits(ToFraction(static_cast<float>(step)), settings, all, all)});
            ASSERT_EQ(enhancer.Run(bed.Step(*target, *picture)), Status::Ok);
            EXPECT_GT(bed.Contrast(*target), last * 1.01f) << step;
            last = bed.Contrast(*target);
        }
        EXPECT_GT(last, bed.Contrast(*picture) * 1.4f);
    }
}

TEST(DetailEnhancer, LeavesNoDotsAlongBlurredEdges) {
    constexpr int kWide = 320, kEdge = 240;  // width of the picture, and the column of its edge
    DetailBed bed(sim::kChip130);
    // A blurred, slightly slanted edge, with grain only at the left, far from it.
    const auto edge = [](int x, int y) {
        return 150 + 50 * std::tanh((static_cast<float>(x - kEdge) - 0.3f * static_cast<float>(y)) / 8);
    };
    const auto grain = [](int x, int y) {
        return std::clamp(static_cast<float>(kWide / 2 - x) / 50, 0.0f, 0.7f) * (SoftGrain(x, y) - 120);
    };
    const OwnedSurface picture = bed.Draw([&](int x, int y) { return edge(x, y) + grain(x, y); }, kWide),
                       target = bed.Make(kWide, kHeight, SurfaceFormat::NV12);
    DetailEnhancer enhancer(bed.device);
    enhancer.Use(
        {.limits = {.zeroCrossing = 10.0f / 255, .edgeStrength = 40.0f / 255, .overshoot = 0.475f, .gain = 2},
         .hasWideFilter = true});
    ASSERT_EQ(enhancer.Run(bed.Step(*target, *picture)), Status::Ok);
    // Sharpening mustn't change the part without grain, except at the borders of the picture.
    const std::vector<std::byte> luma = bed.BytesOf(*target, kLumaPlane);
    float worst = 0;  // the largest distance to the smooth edge, in 8-bit steps
    for (int y = 8; y < int{kHeight} - 8; ++y)
        for (int x = kEdge - 40; x < kWide - 8; ++x)
            worst = std::max(worst, std::fabs(static_cast<float>(luma[size_t(y * kWide + x)]) - edge(x, y)));
    EXPECT_LT(worst, 2);
}

TEST(DetailEnhancer, SharpensLessAtLowLevelsAndForUpscaledVideo) {
    DetailBed bed(sim::kChip130);
    const FeatureSettings settings(bed.device);
    const SurfaceRect hd{0, 0, 1280, 720};
    const auto find = [&](float level, const SurfaceRect& to, const SurfaceRect& from) {
        return FindDetailLimits(level, settings, to, from);
    };
    // From level 0.1 to level 1, `zeroCrossing` rises from 10 to 25 and `edgeStrength` from 40 to 85 8-bit
    // steps, and the gain from 3 to 6.
    const DetailLimits most = find(1, hd, hd), least = find(0.1f, hd, hd);
    EXPECT_NEAR(most.zeroCrossing, 25.0f / 255, 1e-4f);
    EXPECT_NEAR(least.edgeStrength, 40.0f / 255, 1e-4f);
    EXPECT_NEAR(most.gain / least.gain, 2, 1e-3f);
    for (const float level : {0.09f, 0.3f, 0.6f})
        EXPECT_GE(find(level + 0.1f, hd, hd).overshoot, find(level, hd, hd).overshoot) << level;
    // Below 0.09, the gain lies on the line from 1.5 at level 0.1 to 6 at level 1.
    EXPECT_NEAR(find(0.05f, hd, hd).gain / most.gain, 1.25f / 6, 1e-3f);
    // Enlarged videos are sharpened less (by 30 % at twice the size), extremely enlarged ones not at all.
    const SurfaceRect twiceAsLarge{0, 0, 2560, 1440}, twentyTimesAsWide{0, 0, 25600, 720};
    EXPECT_NEAR(find(1, twiceAsLarge, hd).gain / most.gain, 0.7f, 1e-3f);
    EXPECT_EQ(find(1, twentyTimesAsWide, hd).gain, 0);
    // Videos of standard definition are sharpened less, too. If they are enlarged to more than full HD, also
    // smaller steps of luma count as edges.
    const SurfaceRect sd{0, 0, 768, 576}, uhd{0, 0, 3840, 2160};
    EXPECT_NEAR(find(1, sd, sd).gain / most.gain, 0.65f, 1e-3f);
    EXPECT_NEAR(find(1, uhd, sd).edgeStrength / most.edgeStrength, 0.55f, 1e-3f);
}

TEST(LaplacianFilter, WeightsAddUpToZeroSoFlatAreasStayUnchanged) {
    constexpr size_t kCentre = 60;  // of 11 by 11 weights
    for (const float sigma : {0.35f, 1.4f}) {
        const LaplacianFilter filter = BuildLaplacianFilter(sigma);
        float absoluteSum = 0;
        for (const float weight : filter) absoluteSum += std::fabs(weight);
        EXPECT_NEAR(std::accumulate(filter.begin(), filter.end(), 0.0f), 0, 1e-5f);
        EXPECT_NEAR(absoluteSum, 1, 1e-5f);
        EXPECT_LT(filter[kCentre], -0.05f);
    }
}

/// The luma of a bright bar, with ringing next to it as compression leaves it. `ringing`: its strength in
/// 8-bit steps.
float Bar(int x, int y, float ringing) {
    const int distance = std::min(std::abs(x - 50), std::abs(x - 70));
    const float ring = x >= 50 && x <= 70 ? 0 : (distance + y) % 2 == 0 ? ringing : -ringing;
    return (x >= 50 && x < 70 ? 200 : 80) + (distance > 1 && distance < 7 ? ring : 0);
}

TEST(MosquitoNoiseReducer, LeavesLessRingingWithHigherStrength) {
    DetailBed bed(sim::kChip130);
    constexpr uint32_t kNoDebanding = 0;
    const OwnedSurface truth = bed.Draw([](int x, int y) { return Bar(x, y, 0); });
    const OwnedSurface rings = bed.Draw([](int x, int y) { return Bar(x, y, 6); });
    const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    MosquitoNoiseReducer reducer(bed.device);
    // Each strength brings the picture closer to the one without ringing, by at least 0.3 dB.
    float last = bed.Psnr(*rings, *truth);
    for (const uint32_t strength : {30u, 60u, 100u}) {
        reducer.Use(strength, kNoDebanding);
        ASSERT_EQ(reducer.Run(bed.Step(*target, *rings)), Status::Ok);
        EXPECT_GT(bed.Psnr(*target, *truth), last + 0.3f) << strength;
        last = bed.Psnr(*target, *truth);
    }
    // Faint texture far from edges isn't ringing.
    const OwnedSurface texture = bed.Draw([](int x, int y) { return std::lerp(120, Grain(x, y), 0.2f); });
    ASSERT_EQ(reducer.Run(bed.Step(*target, *texture)), Status::Ok);
    EXPECT_EQ(bed.Psnr(*target, *texture), kIdentical);
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// The picture has a sky with visible banding, above a landscape of fine texture, which must stay.
TEST(MosquitoNoiseReducer, SmoothsBandingButNotCleanGradients) {
    DetailBed bed(sim::kChip120);
    const auto sky = [](int x, int y) {
        return y < 60 ? 60 + 0.3f * static_cast<float>(x + y) : Grain(x, y);
    };
    const OwnedSurface truth = bed.Draw(sky), target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    // In the sky, only every fourth luma is left.
    const OwnedSurface picture = bed.Draw([&](int x, int y) {
        const float luma = sky(x, y);
        return y < 60 ? 4 * std::floor(luma / 4) + 2 : luma;
    });
    MosquitoNoiseReducer reducer(bed.device);
    constexpr uint32_t kAgainstRinging = 0, kAgainstBanding = 50;  // percent
    reducer.Use(kAgainstRinging, kAgainstBanding);
    ASSERT_EQ(reducer.Run(bed.Step(*target, *picture)), Status::Ok);
    EXPECT_GT(bed.Psnr(*target, *truth), bed.Psnr(*picture, *truth) + 2);  // PSNR in dB
    for (const uint32_t x : {0u, 40u, 90u})                                // pixels of the landscape
        EXPECT_EQ(bed.At(*target, kLumaPlane, x, 80), bed.At(*picture, kLumaPlane, x, 80));

    // A clean gradient has steps from one value to the next, however far apart, and must not be changed.
    const OwnedSurface clean = bed.Draw([](int x, int y) { return 60 + 0.06f * static_cast<float>(x + y); });
    ASSERT_EQ(reducer.Run(bed.Step(*target, *clean)), Status::Ok);
    EXPECT_EQ(bed.Psnr(*target, *clean), kIdentical);
}

TEST(DetailEnhancerForOlderGpus, SharpensTexturesMoreWithHigherLevels) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141}) {
        DetailBed bed(chip);
        const OwnedSurface texture = bed.Draw(Texture),
                           target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        DrawnDetailEnhancer enhancer(bed.device);
        // Each level adds at least 4 % to the contrast of the last one.
        float last = bed.Contrast(*texture);
        for (const float level : {0.5f, 1.0f}) {
            enhancer.Use(/*detail=*/level, /*artefacts=*/{});
            ASSERT_EQ(enhancer.Run(bed.Step(*target, *texture)), Status::Ok);
            EXPECT_GT(bed.Contrast(*target), last * 1.04f);
            last = bed.Contrast(*target);
        }
        EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
    }
}

/// The shader reads dwords of four pixels, the last of which is incomplete for most widths.
TEST(DetailEnhancerForOlderGpus, SharpensPicturesOfAnyWidthAlike) {
    constexpr uint32_t kNarrowest = 853;
    DetailBed bed(sim::kChip110);
    DrawnDetailEnhancer enhancer(bed.device);
    enhancer.Use(/*detail=*/1, /*artefacts=*/{});
    // Returns the first columns of a sharpened row.
    const auto enhance = [&](uint32_t width) {
        const OwnedSurface picture = bed.Make(width, kHeight, SurfaceFormat::NV12),
                           target = bed.Make(width, kHeight, SurfaceFormat::NV12);
        // A texture up to column 848. The columns after it are equal, so the ends of all pictures should look
        // alike.
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < width; ++x)
                bed.Row(*picture, kLumaPlane, y)[x] = std::byte(100 + std::min(x, 848u) * 7 % 19);
        EXPECT_EQ(enhancer.Run(bed.Step(*target, *picture)), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        const auto row = bed.Row(*target, kLumaPlane, 9);
        return std::vector(row.begin(), row.begin() + kNarrowest);
    };
    // A width of 856 is a multiple of four, so its last dword is complete.
    const std::vector<std::byte> wanted = enhance(856);
    for (const uint32_t width : {kNarrowest, 854u, 855u}) EXPECT_TRUE(enhance(width) == wanted) << width;
}

/// Sharpening would amplify compression artefacts, so these are removed before it.
TEST(DetailEnhancerForOlderGpus, RemovesRingingAndBlocking) {
    DetailBed bed(sim::kChip110);
    const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    // Expects that the damaged picture gets more similar to the clean one, the more so the higher the level.
    const auto expectCleaner = [&](const auto& clean, const auto& damaged, ArtefactSettings settings) {
        const OwnedSurface truth = bed.Draw(clean), picture = bed.Draw(damaged);
        float last = bed.Psnr(*picture, *truth);
        for (const float level : {0.4f, 1.0f}) {
            settings.ringing = settings.blocks = level;
            DrawnDetailEnhancer enhancer(bed.device);
            enhancer.Use(/*detail=*/{}, settings);
            EXPECT_EQ(enhancer.Run(bed.Step(*target, *picture)), Status::Ok);
            EXPECT_GT(bed.Psnr(*target, *truth), last + 0.2f) << level;  // dB
            last = bed.Psnr(*target, *truth);
        }
    };
    // A bar without and with ringing.
    expectCleaner([](int x, int y) { return Bar(x, y, 0); }, [](int x, int y) { return Bar(x, y, 6); },
                  {.removesRinging = true});
    // A gradient of which only the mean of each block, eight pixels wide, is left.
    expectCleaner([](int x, int) { return 40 + static_cast<float>(x); },
                  [](int x, int) { return 40 + static_cast<float>(x / 8 * 8) + 3.5f; },
                  {.removesBlocks = true});
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST(DetailEnhancerForOlderGpus, TreatsLargerDifferencesAsRingingAtHigherLevels) {
    const auto find = [](float ringing) {
        return FindArtefactWeights({.removesRinging = true, .ringing = ringing});
    };
    const ArtefactWeights none = find(0), half = find(0.5f), all = find(1);
    // Higher levels accept larger differences as ringing, and smooth them more. Each weight lies on two lines
    // that meet at 0.5: `width` goes from 0.005 to 0.04 and 0.09, `edge` from 0.27 to 0.21 and 0.1, `ringing`
    // from 0.01 to 0.03 and 0.05, and `sharpness` from 3 to 0 and 0.
    EXPECT_FLOAT_EQ(none.width, 0.005f);
    EXPECT_FLOAT_EQ(none.sharpness, 3);
    EXPECT_FLOAT_EQ(half.width, 0.04f);
    EXPECT_FLOAT_EQ(half.edge, 0.21f);
    EXPECT_FLOAT_EQ(half.sharpness, 0);
    EXPECT_FLOAT_EQ(all.width, 0.09f);
    EXPECT_FLOAT_EQ(all.ringing, 0.05f);
    EXPECT_EQ(all.blockPart, 0);  // blocking wasn't to be removed
}

/// A smooth sky of integer values has visible steps, which aren't detail and mustn't be sharpened.
TEST(SuperResolution, DoesNotAmplifyBandingInSkies) {
    DetailBed bed(sim::kChip130);
    const auto sky = [](int x, int y) {
        const double grain = (x * 7 + y * 13) % 5 / 5.0;  // noise of the camera
        return static_cast<float>(std::floor(100 + 20 * std::sin(x / 60.0) + 9 * std::cos(y / 45.0) + grain));
    };
    const OwnedSurface plain = bed.Draw(sky), picture = bed.Draw(sky);
    SuperResolution feature(bed.device);
    ASSERT_EQ(
        feature.Enhance(*picture, {.bands = FindDetailBands(/*level=*/6, /*width=*/1280, /*enlargement=*/1)}),
        Status::Ok);
    EXPECT_LT(bed.Contrast(*picture), 1.3 * bed.Contrast(*plain));  // the steps grow by less than 30 %
}

/// The bands of detail depend on the video's width and its enlargement: small videos that are enlarged much
/// are sharpened more. These are those of a video that the test doesn't play; its own pictures are just
/// small.
TEST(SuperResolution, SharpensMoreAtHigherLevelsAndOffersSideBySideComparison) {
    DetailBed bed(sim::kChip130);
    SuperResolution feature(bed.device);
    const OwnedSurface plain = bed.Draw(Texture);
    float last = bed.Contrast(*plain);
    for (const uint32_t level : {2u, 10u, 25u}) {  // 10 is the highest; 25 must do the same
        const OwnedSurface picture = bed.Draw(Texture);
        ASSERT_EQ(
            feature.Enhance(*picture, {.bands = FindDetailBands(level, /*width=*/1280, /*enlargement=*/1)}),
            Status::Ok);
        EXPECT_GT(bed.Contrast(*picture), last * (level > 10 ? 0.999f : 1.02f)) << level;
        last = bed.Contrast(*picture);
    }
    // Developers can compare the original with the sharpened picture side by side. Each half is 64 pixels
    // wide.
    constexpr uint32_t kHalf = 64, kRow = 30;
    const OwnedSurface enhanced = bed.Draw(Texture, 2 * kHalf);
    // `enhanced` is sharpened as a whole. The layouts must consist of parts of it and of the original.
    SuperResolutionSettings settings{.bands =
                                         FindDetailBands(/*level=*/10, /*width=*/640, /*enlargement=*/2.5f)};
    ASSERT_EQ(feature.Enhance(*enhanced, settings), Status::Ok);
    struct Halves {
        DetailComparison layout;
        uint32_t from;       ///< column of the original with which the left half begins
        uint32_t rightFrom;  ///< column of the sharpened picture with which the right half begins
    };
    using enum DetailComparison;
    for (const auto& [layout, from, rightFrom] :
         {Halves{RightHalf, 0, kHalf}, Halves{LeftHalfTwice, 0, 0}, Halves{RightHalfTwice, kHalf, kHalf},
          Halves{MiddleTwice, kHalf / 2, kHalf / 2}}) {
        const OwnedSurface picture = bed.Draw(Texture, 2 * kHalf), original = bed.Draw(Texture, 2 * kHalf);
        settings.comparison = layout;
        ASSERT_EQ(feature.Enhance(*picture, settings), Status::Ok);
        for (const uint32_t x : {5u, 40u}) {  // columns in each half
            EXPECT_EQ(bed.At(*picture, kLumaPlane, x, kRow), bed.At(*original, kLumaPlane, from + x, kRow))
                << "layout " << int(layout);
            EXPECT_EQ(bed.At(*picture, kLumaPlane, kHalf + x, kRow),
                      bed.At(*enhanced, kLumaPlane, rightFrom + x, kRow))
                << "layout " << int(layout);
        }
    }
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST(MotionSearch, ReplacesOutlierVectorsByThoseOfNeighbouringBlocks) {
    constexpr uint32_t kAcross = 17, kDown = 5;  // blocks
    constexpr uint32_t kRecordDwords = 8;        // for each block
    constexpr uint32_t kVectorDword = 4;         // of a record: how far the block has moved horizontally
    constexpr int kUsual = 6, kOutlier = -90;    // vectors
    constexpr uint32_t kOutlierBlock = 2 * kAcross + 8;
    DetailBed bed(sim::kChip130);
    const OwnedSurface vectors = bed.Make(kAcross * kDown * kRecordDwords, 1, SurfaceFormat::XRGB8888);
    const auto writeVector = [&](uint32_t block, int value) {
        std::memcpy(&bed.Row(*vectors, 0, 0)[4 * (kRecordDwords * block + kVectorDword)], &value,
                    sizeof(value));
    };
    for (uint32_t i = 0; i < kAcross * kDown; ++i) writeVector(i, kUsual);
    writeVector(kOutlierBlock, kOutlier);
    OwnedSurface scratch;
    EXPECT_EQ(SmoothVectors(*vectors, scratch, kAcross, kDown), Status::Ok);
    for (const uint32_t block : {0u, kOutlierBlock, kAcross * kDown - 1})
        EXPECT_EQ(bed.At(*vectors, 0, 4 * (kRecordDwords * block + kVectorDword), 0), kUsual);
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST(SurfaceCopy, UsesAKernelOnlyIfRowsConsistOfWholeDwords) {
    DetailBed bed(sim::kChip130);
    const OwnedSurface source = bed.Film(64, 32, {0, 1}, /*isMoving=*/true),
                       target = bed.Make(64, 32, SurfaceFormat::NV12);
    EXPECT_EQ(CopyPlanesByKernel(*target, *source), Status::Ok);
    EXPECT_EQ(bed.Psnr(*target, *source) + bed.Psnr(*target, *source, kChromaPlane), 2 * kIdentical);
    // The kernel copies neither between different sizes nor rows with a partial dword at the end.
    EXPECT_EQ(CopyPlanesByKernel(*bed.Make(66, 32, SurfaceFormat::NV12), *source), Status::NotSupported);
    const OwnedSurface odd = bed.Film(66, 32, {0, 1}, /*isMoving=*/true),
                       copy = bed.Make(66, 32, SurfaceFormat::NV12);
    EXPECT_EQ(CopyPlanesByKernel(*copy, *odd), Status::NotSupported);
    EXPECT_EQ(CopyPicture(*copy, *odd), Status::Ok);  // by a blit instead
    EXPECT_EQ(bed.Psnr(*copy, *odd), kIdentical);
}

}  // namespace
}  // namespace mmd::detail_test
