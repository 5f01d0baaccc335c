#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/jobs/job_bed.h"

namespace mmd::adaptation_jobs_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kWidth = 256, kHeight = 64;

using AdaptationJobBed = JobBed<FeatureBed>;

TEST(ArtifactRemovalJobs, SmoothChromaBandingButNotStripes) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        AdaptationJobBed bed(chip);
        // U has banding, V has stripes.
        const OwnedSurface picture =
            bed.Paint([](uint32_t, uint32_t) { return 0; },
                      [](uint32_t x, uint32_t) {
                          return std::pair{100 + static_cast<int>(x / 16 * 4), x % 4 < 2 ? 20 : 200};
                      },
                      kWidth, kHeight);
        const OwnedSurface target = bed.Target(kWidth, kHeight);
        // A map of smooth blocks, which the first job makes for the second one, and no noise.
        const OwnedSurface map = bed.Make(64 * 8, 1, XRGB8888), noise = bed.Make(256, 1, XRGB8888);
        ASSERT_EQ(bed.Run(jobs::kFindChromaBanding, {picture.get(), map.get()}), Status::Ok);
        constexpr size_t kPitch = 2;  // index of the map's pitch
        std::vector<uint32_t> words{0, 0, /*pitch=*/64, 0, 0, 0, /*strength=*/100};
        ASSERT_EQ(
            bed.Run(jobs::kSmoothChromaBanding, {picture.get(), map.get(), noise.get(), target.get()}, words),
            Status::Ok);
        // `part` is 0 for U and 1 for V.
        const auto at = [&](uint32_t pair, uint32_t part) { return bed.At(*target, 1, 2 * pair + part, 9); };
        // U has a step from 100 to 104 at the 16th sample, which becomes a slope. The stripes of V stay.
        EXPECT_EQ(at(8, 0), 100);
        EXPECT_EQ(at(15, 0), 102);
        EXPECT_EQ(at(16, 0), 103);
        EXPECT_EQ(at(24, 0), 104);
        for (uint32_t pair = 0; pair < 8; ++pair) EXPECT_EQ(at(pair, 1), pair % 4 < 2 ? 20 : 200);
        for (const uint32_t pitch : {63u, 74u, ~0u}) {  // too short, and beyond the surface
            words[kPitch] = pitch;
            EXPECT_EQ(bed.Run(jobs::kSmoothChromaBanding,
                              {picture.get(), map.get(), noise.get(), target.get()}, words),
                      Status::Failed);
        }
    }
}

TEST(ArtifactRemovalJobs, SmoothLumaBandingButNotStripes) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        AdaptationJobBed bed(chip);
        // Banding above, stripes below.
        const OwnedSurface picture = bed.Paint(
            [](uint32_t x, uint32_t y) { return static_cast<int>(y < 32 ? 100 + x / 32 * 4 : x % 4 * 50); },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            },
            kWidth, kHeight);
        const OwnedSurface target = bed.Target(kWidth, kHeight);
        const OwnedSurface map = bed.Make(64 * 16, 1, XRGB8888), smooth = bed.Make(64 * 16, 1, XRGB8888),
                           noise = bed.Make(256, 1, XRGB8888), strength = bed.Make(1, 1, XRGB8888);
        constexpr uint32_t kFullStrength = 100;
        std::memcpy(bed.Row(*strength, 0, 0).data(), &kFullStrength, sizeof(kFullStrength));
        // Find smooth areas, smooth the map of these, and smooth the picture by it.
        ASSERT_EQ(bed.Run(jobs::kFindLumaBanding, {picture.get(), map.get(), strength.get()},
                          std::vector<uint32_t>(6)),
                  Status::Ok);
        ASSERT_EQ(bed.Run(jobs::kSmoothBandingMap, {map.get(), smooth.get()},
                          {0, /*across=*/64, /*down=*/16, /*pitch=*/64}),
                  Status::Ok);
        ASSERT_EQ(bed.Run(jobs::kSmoothLumaBanding,
                          {picture.get(), smooth.get(), noise.get(), target.get(), strength.get()},
                          {0, 0, /*pitch=*/64, 0, 0, 0, 0}),
                  Status::Ok);
        const auto at = [&](uint32_t x, uint32_t y) { return bed.At(*target, 0, x, y); };
        // The step from 100 to 104 at column 32 becomes a slope. The stripes stay.
        EXPECT_EQ(at(16, 9), 100);
        EXPECT_EQ(at(31, 9), 102);
        EXPECT_EQ(at(48, 9), 104);
        for (uint32_t x = 64; x < 72; ++x) EXPECT_EQ(at(x, 50), x % 4 * 50);
    }
}

TEST(ArtifactRemovalJobs, CopyLumaToLinearMemory) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        AdaptationJobBed bed(chip);
        const OwnedSurface picture =
            bed.Paint([](uint32_t x, uint32_t y) { return static_cast<int>((x + 3 * y) % 251); },
                      [](uint32_t, uint32_t) {
                          return std::pair{1, 2};
                      });
        const OwnedSurface copy = bed.Make(picture->GetWidth(), picture->GetHeight(), X8);
        EXPECT_EQ(bed.Run(jobs::kCopyLumaToMemory, {copy.get(), picture.get()}), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        for (uint32_t y = 0; y < picture->GetHeight(); y += 7)
            EXPECT_TRUE(std::ranges::equal(bed.Row(*copy, 0, y).first(bed.kWidth),
                                           bed.Row(*picture, 0, y).first(bed.kWidth)));
    }
}

TEST(ArtifactRemovalJobs, FindTheFrequencyOfStripes) {
    // Periods in 256 pixels, frequencies of a spectrum, and values of 128 spectra, which are complex numbers.
    constexpr uint32_t kFrequency = 40, kLevels = 256, kSpectra = 2 * 128 * kLevels;
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        AdaptationJobBed bed(chip);
        // Each row is a wave with 40 periods in 256 pixels.
        const OwnedSurface picture = bed.Paint(
            [](uint32_t x, uint32_t) {
                const double turns = double{kFrequency} * x / kLevels;
                return static_cast<int>(std::lround(128 + 90 * std::cos(2 * std::numbers::pi * turns)));
            },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            },
            2 * kWidth, kHeight);
        // Take samples, transform them, and average the power of each frequency.
        const OwnedSurface samples = bed.Make(kSpectra, 1, XRGB8888),
                           spectra = bed.Make(kSpectra, 1, XRGB8888), power = bed.Make(kLevels, 1, XRGB8888);
        ASSERT_EQ(bed.Run(jobs::kTakeSamples, {samples.get(), picture.get()}), Status::Ok);
        ASSERT_EQ(bed.Run(jobs::kFindSpectra, {spectra.get(), samples.get()}), Status::Ok);
        ASSERT_EQ(bed.Run(jobs::kFindMeanPower, {power.get(), spectra.get()}), Status::Ok);
        std::array<float, kLevels> levels;
        std::memcpy(&levels, bed.Row(*power, 0, 0).data(), sizeof(levels));
        // The mean is at index 0, and the spectrum of a real signal is symmetric. Frequencies that aren't
        // next to the stripes' one must have less than a thousandth of its power.
        for (uint32_t i = 2; i < kLevels / 2; ++i) {
            const bool isNear = i + 1 >= kFrequency && i <= kFrequency + 1;
            EXPECT_LT(isNear ? 0 : 1000 * levels[i], levels[kFrequency]) << i;
            EXPECT_NEAR(levels[i], levels[kLevels - i], levels[kFrequency] / 1000) << i;
        }
    }
}

TEST(ArtifactRemovalJobs, SmoothBlockingButNotTheEdgesOfObjects) {
    constexpr uint32_t kBlocks = kWidth / 8 * (kHeight / 8);  // of 8 x 8 pixels
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        AdaptationJobBed bed(chip);
        const OwnedSurface luma = bed.Make(kWidth, kHeight, X8), chroma = bed.Make(kWidth, kHeight / 2, X8);
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                bed.Row(*luma, 0, y)[x] =
                    std::byte(100 + (x / 8 + y / 8) % 2 * 8 + (x < kWidth / 2 ? 0 : 100));
        // The first job writes four maps: limits for left and for upper edges, and then artefacts of both.
        // The others smooth by these.
        const std::array maps{bed.Make(kBlocks, 1, XRGB8888), bed.Make(kBlocks, 1, XRGB8888),
                              bed.Make(kBlocks, 1, XRGB8888), bed.Make(kBlocks, 1, XRGB8888)};
        ASSERT_EQ(bed.Run(jobs::kFindBlocking,
                          {luma.get(), maps[0].get(), maps[1].get(), maps[2].get(), maps[3].get()},
                          {/*strength=*/100}),
                  Status::Ok);
        ASSERT_EQ(
            bed.Run(jobs::kSmoothLeftBlockEdges, {luma.get(), chroma.get(), maps[0].get(), maps[2].get()}),
            Status::Ok);
        // Blocks of 8 x 8 pixels differ by 8, and the object in the right half by 100. The first job smooths
        // the blocks' left edges, the second one their upper edges.
        const auto stepFromLeft = [&](uint32_t x, uint32_t y) {
            return std::abs(bed.At(*luma, 0, x, y) - bed.At(*luma, 0, x - 1, y));
        };
        const auto stepFromAbove = [&](uint32_t x, uint32_t y) {
            return std::abs(bed.At(*luma, 0, x, y) - bed.At(*luma, 0, x, y - 1));
        };
        EXPECT_LE(stepFromLeft(16, 20), 2);
        EXPECT_EQ(stepFromAbove(20, 16), 8);
        EXPECT_GE(stepFromLeft(kWidth / 2, 20), 90);  // the object's edge
        ASSERT_EQ(
            bed.Run(jobs::kSmoothUpperBlockEdges, {luma.get(), chroma.get(), maps[1].get(), maps[3].get()}),
            Status::Ok);
        EXPECT_LE(stepFromAbove(20, 16), 2);
    }
}

TEST(ArtifactRemovalJobs, RemoveMosquitoNoiseAroundEdges) {
    constexpr uint32_t kEdge = kWidth / 2;  // first column of the object
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip141}) {
        AdaptationJobBed bed(chip);
        // The picture's luma, maps that the jobs pass to each other, and the result: a byte for each pixel.
        const auto map = [&] { return bed.Make(kWidth, kHeight, X8); };
        const OwnedSurface luma = map(), edges = map(), half = map(), spread = map(), noisy = map(),
                           texture = map(), between = map(), target = map(),
                           statistics = bed.Make(16, 1, XRGB8888);
        // An edge with noise next to it, and texture with the same pattern further away. Blocks of 8 x 8
        // pixels differ a little, as in compressed pictures.
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                const bool isTexture = x / 8 == kEdge / 8 - 5 || x / 8 == kEdge / 8 - 1 || x / 8 == kEdge / 8;
                bed.Row(*luma, 0, y)[x] = std::byte((x < kEdge ? 40 : 200) + (x / 8 * 5 + y / 8 * 3) % 3 +
                                                    (isTexture ? (x + y) % 2 * 6 : 0));
            }
        // The strength in percent, a reserved value, and the picture's size.
        const std::vector<uint32_t> words{100, 0, kWidth, kHeight};
        // Find edges, spread them to their surroundings, tell noise from texture there, and average the
        // noise.
        ASSERT_EQ(bed.Run(jobs::kFindEdges, {luma.get(), edges.get(), half.get()}, words), Status::Ok);
        ASSERT_EQ(bed.Run(jobs::kSpreadEdges, {half.get(), spread.get()}, words), Status::Ok);
        ASSERT_EQ(bed.Run(jobs::kFindMosquitoNoise,
                          {edges.get(), spread.get(), noisy.get(), texture.get(), statistics.get()}, words),
                  Status::Ok);
        ASSERT_EQ(bed.Run(jobs::kAverageMosquitoNoise, {luma.get(), noisy.get(), between.get(), target.get()},
                          words),
                  Status::Ok);
        // How much a pixel differs from the next one. Noise and texture had 6.
        const auto step = [&](uint32_t x) {
            return std::abs(bed.At(*target, 0, x, 20) - bed.At(*target, 0, x + 1, 20));
        };
        EXPECT_LE(step(kEdge - 4), 2);    // noise next to the edge
        EXPECT_EQ(step(kEdge - 40), 6);   // texture far away from it
        EXPECT_GE(step(kEdge - 1), 140);  // the edge itself
    }
}

}  // namespace
}  // namespace mmd::adaptation_jobs_test
