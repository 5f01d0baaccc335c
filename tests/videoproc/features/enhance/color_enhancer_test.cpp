#include "videoproc/features/enhance/color_enhancer.h"

#include <climits>
#include <random>

#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/passes/plane_part.h"

namespace mmd::color_enhancer_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures
constexpr float kIdentical = 99;                    // `Psnr` of equal pictures, in dB

using Pair = std::pair<int, int>;

/// U and V of the test colours, from left to right.
constexpr Pair kSkin{117, 153}, kRed{105, 190}, kBlue{190, 115}, kGreen{80, 80}, kGrey{128, 128};
constexpr std::array kColors{kSkin, kRed, kBlue, kGreen, kGrey};

/// Indices in `kColors`.
enum : size_t { Skin, Red, Blue, Green, Grey };

struct ColorBed : FeatureBed {
    using FeatureBed::FeatureBed;

    /// A picture with five vertical bars in the test colours.
    OwnedSurface Colors(int luma) {
        return Paint([=](uint32_t, uint32_t) { return luma; },
                     [](uint32_t x, uint32_t) { return kColors[x / 32]; });
    }
    /// U and V in the middle of a bar.
    Pair ColorOf(const VideoSurface& picture, size_t color) {
        const auto x = static_cast<uint32_t>(64 * color + 32);
        return {At(picture, kChromaPlane, x, 40), At(picture, kChromaPlane, x + 1, 40)};
    }
};

/// The distance of a colour from grey.
double Saturation(const Pair& color) { return std::hypot(color.first - 128, color.second - 128); }

TEST(ColorEnhancer, RaisesSaturationButSparesSkinTones) {
    std::mt19937 random(1);
    std::normal_distribution<double> hue(1.98, 0.1), saturation(27, 5);  // of skin, the hue in radians
    ColorBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    // Skin fills the first two bars, with random hue and saturation, as in real videos. The other bars have
    // the test colours.
    const OwnedSurface picture = bed.Paint([](uint32_t, uint32_t) { return 110; },
                                           [&](uint32_t x, uint32_t) {
                                               if (x >= 64) return kColors[x / 32];
                                               const double angle = hue(random), length = saturation(random);
                                               return Pair(128 + std::lround(length * std::cos(angle)),
                                                           128 + std::lround(length * std::sin(angle)));
                                           });
    // The mean saturation of the skin: 96 rows of 64 samples.
    const auto skinSaturation = [&](const VideoSurface& surface) {
        bed.device.MainWriter()->SubmitCommitted();
        double sum = 0;
        for (uint32_t y = 0; y < 96; ++y)
            for (uint32_t x = 0; x < 128; x += 2) {
                const auto row = bed.Row(surface, kChromaPlane, y);
                sum +=
                    Saturation({std::to_integer<int>(row[x]), std::to_integer<int>(row[x + 1])}) / (64 * 96);
            }
        return sum;
    };
    const double natural = skinSaturation(*picture);
    for (const bool learnsOnCpu : {false, true}) {
        // `plainChange` is how much more saturated skin gets without protection (`skin` is 0).
        double lastGreen = Saturation(kGreen), plainChange = 0;
        for (const float gain : {1.2f, 1.4f}) {
            for (const float skin : {0.0f, 1.0f}) {
                // The enhancer learns the video's skin tones from the first pictures.
                ColorEnhancer enhancer(bed.device);
                for (int i = 0; i < 3; ++i)
                    ASSERT_EQ(
                        enhancer.Process(
                            *target, *picture, WholeRect(*picture),
                            {.sectors = MakeUniformSectors(gain), .skin = skin, .learnsOnCpu = learnsOnCpu}),
                        Status::Ok);
                // Protected skin changes by at most 40 % of what it would otherwise.
                const double change = skinSaturation(*target) - natural;
                if (skin == 0) plainChange = change;
                EXPECT_GT(plainChange, 0.5);
                EXPECT_LE(change, skin == 0 ? change : 0.4 * plainChange);
                EXPECT_EQ(bed.ColorOf(*target, Grey), kGrey);
                EXPECT_EQ(bed.At(*target, kLumaPlane, 100, 100), 110);
            }
            EXPECT_GT(Saturation(bed.ColorOf(*target, Green)), lastGreen + 1);
            lastGreen = Saturation(bed.ColorOf(*target, Green));
        }
    }
}

/// Colours that are already saturated would clip, and so would very dark and very bright ones.
TEST(ColorEnhancer, RaisesSaturationMostForUnsaturatedColors) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    // Asks for twice the saturation, and returns the factor by which that of a bluish colour grows.
    // `distance`: U - 128.
    const auto gainOf = [&](int luma, int distance) {
        const OwnedSurface picture = bed.Paint([=](uint32_t, uint32_t) { return luma; },
                                               [=](uint32_t, uint32_t) { return Pair(128 + distance, 128); });
        ColorEnhancer enhancer(bed.device);
        EXPECT_EQ(
            enhancer.Process(*target, *picture, WholeRect(*picture), {.sectors = MakeUniformSectors(2)}),
            Status::Ok);
        return static_cast<double>(bed.At(*target, kChromaPlane, 80, 40) - 128) / distance;
    };
    constexpr int kDark = 20, kMedium = 150, kBright = 250;  // luma
    // Only unsaturated colours of medium luma get all of the wanted saturation.
    EXPECT_NEAR(gainOf(kMedium, 20), 2, 0.1);
    EXPECT_NEAR(gainOf(kMedium, 40), 2, 0.1);
    EXPECT_LT(gainOf(kMedium, 80), 1.4);
    EXPECT_LT(gainOf(kDark, 20), 1.3);
    EXPECT_EQ(gainOf(kBright, 20), 1);
}

/// A step of the user's slider changes colours by less than an 8-bit step, so the mean of many pixels must be
/// right.
TEST(ColorEnhancer, RaisesSaturationInProportionToItsGain) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target(),
                       picture = bed.Paint([](uint32_t, uint32_t) { return 150; },
                                           [](uint32_t, uint32_t) { return Pair(139, 118); });
    ColorEnhancer enhancer(bed.device);
    for (int step = 0; step <= 10; ++step) {
        const double gain = 1 + 0.025 * step;
        ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture),
                                   {.sectors = MakeUniformSectors(static_cast<float>(gain))}),
                  Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        double u = 0, v = 0;  // means of 64 rows with 32 samples each
        for (uint32_t y = 0; y < 64; ++y)
            for (uint32_t x = 0; x < 64; x += 2) {
                u += bed.At(*target, kChromaPlane, x, y) / 2048.0;
                v += bed.At(*target, kChromaPlane, x + 1, y) / 2048.0;
            }
        // The picture's U and V are 11 above and 10 below 128, which is grey.
        EXPECT_NEAR(u, 128 + 11 * gain, 0.07) << step;
        EXPECT_NEAR(v, 128 - 10 * gain, 0.07) << step;
    }
}

TEST(ColorEnhancer, ShiftsTheHueOfRedsWithoutChangingOtherColors) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142}) {
        ColorBed bed(chip);
        const OwnedSurface picture = bed.Colors(110), target = bed.Target();
        ColorEnhancer enhancer(bed.device);
        std::array<SectorAdjustment, 6> adjustments;
        constexpr size_t kReds = 0;  // the first of six sectors of hue
        adjustments[kReds] = {.degrees = 20, .gain = 1};
        ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture),
                                   {.sectors = MakeOwnSectors(adjustments)}),
                  Status::Ok);
        // Red, whose U and V are -23 and 62 from grey, turns by 20 degrees.
        const auto [u, v] = bed.ColorOf(*target, Red);
        EXPECT_NEAR(std::atan2(v - 128, u - 128) - std::atan2(62, -23), 20 * 3.1416 / 180, 0.02);
        EXPECT_NEAR(Saturation({u, v}), Saturation(kRed), 1);
        for (const size_t other : {Blue, Green, Grey}) EXPECT_EQ(bed.ColorOf(*target, other), kColors[other]);
    }
}

TEST(ColorEnhancer, MovesTintedSkinTowardsItsNaturalHue) {
    constexpr double kNatural = 2.122;  // the hue that skin should have: the angle around grey, in radians
    std::mt19937 random(2);
    std::normal_distribution<double> near(0, 0.08), strength(27, 4);
    for (const double hue : {1.9, 2.35}) {  // of skin in a tinted video
        ColorBed bed(sim::kChip130);
        const OwnedSurface target = bed.Target();
        // Skin of about this hue fills the first two bars. The other ones have the test colours.
        const OwnedSurface picture = bed.Paint([](uint32_t, uint32_t) { return 110; },
                                               [&](uint32_t x, uint32_t) {
                                                   if (x >= 64) return kColors[x / 32];
                                                   const double angle = hue + near(random),
                                                                length = strength(random);
                                                   return Pair(128 + std::lround(length * std::cos(angle)),
                                                               128 + std::lround(length * std::sin(angle)));
                                               });
        // How far the mean hue of skin is from the natural one, by 16 rows of 64 samples.
        const auto distance = [&](const VideoSurface& surface) {
            bed.device.MainWriter()->SubmitCommitted();
            double sum = 0;
            for (uint32_t y = 40; y < 56; ++y)
                for (uint32_t x = 0; x < 128; x += 2)
                    sum += std::atan2(bed.At(surface, kChromaPlane, x + 1, y) - 128,
                                      bed.At(surface, kChromaPlane, x, y) - 128) /
                           1024;
            return std::abs(sum - kNatural);
        };
        double last = distance(*picture);
        for (const float skin : {0.4f, 1.0f}) {
            // The enhancer learns the video's skin tones from the first pictures.
            ColorEnhancer enhancer(bed.device);
            for (int i = 0; i < 3; ++i)
                ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture), {.skin = skin}),
                          Status::Ok);
            // Each strength removes at least 15 % of what the last one has left.
            EXPECT_LT(distance(*target), 0.85 * last) << "hue " << hue << ", strength " << skin;
            last = distance(*target);
            for (const size_t other : {Blue, Green, Grey})
                EXPECT_EQ(bed.ColorOf(*target, other), kColors[other]);
        }
    }
}

TEST(ColorEnhancer, DoesNotMistakeOrangeFlowersForSkin) {
    ColorBed bed(sim::kChip130);
    const auto flower = [](uint32_t x, uint32_t y) {
        return Pair(82 + int(x % 5), 178 + int((x + 3 * y) % 7));  // orange
    };
    const OwnedSurface target = bed.Target(),
                       picture = bed.Paint([](uint32_t, uint32_t) { return 130; }, flower);
    ColorEnhancer enhancer(bed.device);
    for (int i = 0; i < 30; ++i)  // enough to learn the hue, if it were taken for skin
        ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture), {.skin = 1}), Status::Ok);
    EXPECT_GT(bed.Psnr(*target, *picture, kChromaPlane), 55);  // PSNR in dB: hardly any change
}

TEST(ColorEnhancer, AddsBlueToBrightGreysOnly) {
    ColorBed bed(sim::kChip130);
    ColorEnhancer enhancer(bed.device);
    constexpr int kBright = 240;
    const OwnedSurface target = bed.Target();
    for (const int luma : {100, kBright}) {
        const OwnedSurface picture = bed.Colors(luma);
        ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture), {.stretchesWhite = true}),
                  Status::Ok);
        constexpr Pair kBluish{128 + 10, 128 - 5};  // bright greys gain 10 in U, and lose 5 in V
        EXPECT_EQ(bed.ColorOf(*target, Grey), luma == kBright ? kBluish : kGrey);
        EXPECT_EQ(bed.ColorOf(*target, Blue), kBlue);
    }
}

TEST(ColorEnhancer, OutputIsIndependentOfGpuDelayAndEarlierVideos) {
    ExpectReproducibleOutput(sim::kChip130, [](FeatureBed& bed) {
        return
            [enhancer = std::make_unique<ColorEnhancer>(bed.device)](VideoSurface& to, VideoSurface& from) {
                return enhancer->Process(to, from, WholeRect(from),
                                         {.sectors = MakeUniformSectors(1.2f), .skin = 1});
            };
    });
}

TEST(ColorEnhancer, DrawsIdenticalPicturesToSeveralTargets) {
    // The light changes, and with it the skin tones.
    const auto shoot = [](FeatureBed& bed, int i) {
        std::mt19937 random(3);
        std::normal_distribution<double> hue(1.9 + 0.1 * i, 0.08), strength(24 + 2 * i, 4);
        return bed.Paint([](uint32_t, uint32_t) { return 110; },
                         [&](uint32_t, uint32_t) {
                             const double angle = hue(random), length = strength(random);
                             return Pair(128 + std::lround(length * std::cos(angle)),
                                         128 + std::lround(length * std::sin(angle)));
                         });
    };
    for (const bool learnsOnCpu : {false, true})
        ExpectSamePictureOnEachTarget(
            sim::kChip130,
            [learnsOnCpu](FeatureBed& bed) {
                return [learnsOnCpu, enhancer = std::make_unique<ColorEnhancer>(bed.device)](
                           VideoSurface& to, VideoSurface& from, bool isRepeated) {
                    return enhancer->Process(
                        to, from, WholeRect(from),
                        {.sectors = MakeUniformSectors(1.4f), .skin = 1, .learnsOnCpu = learnsOnCpu},
                        isRepeated);
                };
            },
            shoot);
}

/// The hue of brown wood is close to that of skin.
TEST(ColorEnhancer, DoesNotMistakeBrownWoodForSkin) {
    FeatureBed bed(sim::kChip120);
    const OwnedSurface wood = bed.Paint([](uint32_t x, uint32_t) { return 70 + int(x % 40); },
                                        [](uint32_t x, uint32_t y) {
                                            return Pair(128 - 30 - int(x % 5), 128 + 26 + int((x + y) % 5));
                                        }),
                       target = bed.Target();
    ColorEnhancer enhancer(bed.device);
    for (int i = 0; i < 8; ++i)  // enough to learn the hue, if it were taken for skin
        ASSERT_EQ(enhancer.Process(*target, *wood, WholeRect(*wood), {.skin = 1}), Status::Ok);
    EXPECT_GT(bed.Psnr(*target, *wood, kChromaPlane), 45);  // PSNR in dB: hardly any change
}

/// Colours that lose all of their saturation mustn't turn into their opposite.
TEST(ColorEnhancer, NeverInvertsColorsWhenSaturationIsRemoved) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface colors = bed.Paint([](uint32_t, uint32_t) { return 110; },
                                          [](uint32_t x, uint32_t) {
                                              // All hues from left to right, equally saturated.
                                              const double angle = x * 0.04;
                                              return Pair(128 + std::lround(40 * std::cos(angle)),
                                                          128 + std::lround(40 * std::sin(angle)));
                                          }),
                       target = bed.Target();
    std::array<SectorAdjustment, programs::kColorSectors> none;  // for each sector of hue
    none.fill({.degrees = 0, .gain = 0});                        // no saturation is left
    ColorEnhancer enhancer(bed.device);
    ASSERT_EQ(enhancer.Process(*target, *colors, WholeRect(*colors), {.sectors = MakeOwnSectors(none)}),
              Status::Ok);
    for (uint32_t x = 0; x < FeatureBed::kWidth; x += 2) {
        const int u = bed.At(*target, kChromaPlane, x, 9) - 128,
                  v = bed.At(*target, kChromaPlane, x + 1, 9) - 128;
        const int oldU = bed.At(*colors, kChromaPlane, x, 9) - 128,
                  oldV = bed.At(*colors, kChromaPlane, x + 1, 9) - 128;
        // The dot product is positive for similar colours. Rounding may make it slightly negative near grey.
        EXPECT_GE(u * oldU + v * oldV, -60) << x;
    }
}

/// The GPU computes a table of new colours once. If the host refuses to reference its memory, or drops the
/// commands, the next picture must compute it again.
TEST(ColorEnhancer, RecomputesItsColorTablesAfterTheHostDroppedCommands) {
    constexpr int kReferences = 48, kCommits = 4;  // calls to the host for each picture
    ColorBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Colors(110), wanted = bed.Target(), target = bed.Target();
    const auto show = [&](ColorEnhancer& enhancer, VideoSurface& to) {
        return enhancer.Process(to, *picture, WholeRect(*picture), {.sectors = MakeUniformSectors(1.2f)});
    };
    ColorEnhancer usual(bed.device);
    ASSERT_EQ(show(usual, *wanted), Status::Ok);
    for (const auto& [callback, calls] : {std::pair{sim::Callback::AddAllocationRefEx, kReferences},
                                          {sim::Callback::CommitCommandBuffer, kCommits}})
        for (int call = 0; call < calls; ++call) {
            // One call fails while the first picture is drawn. The second picture must have the usual
            // colours.
            ColorEnhancer enhancer(bed.device);
            bed.bed.faults.Fail(callback, /*times=*/1, /*after=*/call);
            show(enhancer, *target);
            bed.device.MainWriter()->SubmitCommitted();
            bed.bed.faults.Fail(callback, /*times=*/1, /*after=*/INT_MAX);  // never
            ASSERT_EQ(show(enhancer, *target), Status::Ok);
            EXPECT_EQ(bed.Psnr(*target, *wanted, kChromaPlane), kIdentical)
                << sim::NameOf(callback) << " failed at call " << call;
        }
}

/// The table of new colours lies in protected memory for protected pictures, and must be made again for
/// others.
TEST(ColorEnhancer, GivesTheSameColorsAfterAProtectedPicture) {
    ColorBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Colors(110), wanted = bed.Target(), target = bed.Target();
    std::array<OwnedSurface, 2> secret;
    for (OwnedSurface& surface : secret)
        ASSERT_EQ(CreateSurface(bed.device, surface, ColorBed::kWidth, ColorBed::kHeight, SurfaceFormat::NV12,
                                PictureRequest(true)),
                  Status::Ok);
    ColorEnhancer enhancer(bed.device);
    for (const auto& [to, from] : {std::pair{wanted.get(), picture.get()},
                                   {secret[0].get(), secret[1].get()},
                                   {target.get(), picture.get()}})
        ASSERT_EQ(enhancer.Process(*to, *from, WholeRect(*from), {.sectors = MakeUniformSectors(1.2f)}),
                  Status::Ok);
    EXPECT_EQ(bed.Psnr(*target, *wanted, kChromaPlane), kIdentical);
}

/// The corrector takes levels from 0 to 10.
constexpr uint32_t kHighestLevel = 10;

TEST(ChromaCorrector, KeepsTheChromaAtBothPictureBorders) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Paint([](uint32_t, uint32_t) { return 100; },
                                           [](uint32_t, uint32_t) { return Pair(90, 170); }),
                       target = bed.Target();
    const HwSurface &from = *FindPlane(*picture, kChromaPlane), &to = *FindPlane(*target, kChromaPlane);
    ASSERT_EQ(CorrectChroma(to, *picture->MainPlane(), from, FindPlanePart(from, to, WholeRect(*picture)),
                            kHighestLevel),
              Status::Ok);
    for (const uint32_t x : {0u, 1u, FeatureBed::kWidth - 2, FeatureBed::kWidth - 1})
        EXPECT_EQ(bed.At(*target, kChromaPlane, x, 7), x % 2 == 0 ? 90 : 170) << x;
}

TEST(ChromaCorrector, MovesNoisyChromaBackToTheEdgesOfLuma) {
    FeatureBed bed(sim::kChip130);
    // The edge of chroma is one sample too far right, and its V is noisy. Luma has a texture.
    const auto luma = [](uint32_t x, uint32_t y) {
        return (x < 160 ? 60 : 180) + 6 * int((x / 2 + y / 2 * 3) % 4);
    };
    const auto paint = [&](uint32_t edge, int noise) {
        return bed.Paint(luma, [=](uint32_t x, uint32_t y) {
            return Pair(x < edge ? 100 : 150, 128 + ((x * 7 + y * 5) % 3 == 0 ? noise : 0));
        });
    };
    const OwnedSurface truth = paint(/*edge=*/80, /*noise=*/0), picture = paint(/*edge=*/81, /*noise=*/6),
                       target = bed.Target();
    // Each level brings chroma closer to the truth, by at least 1 dB.
    double last = bed.Psnr(*picture, *truth, kChromaPlane);
    for (const uint32_t level : {2u, kHighestLevel}) {
        const HwSurface &from = *FindPlane(*picture, kChromaPlane), &to = *FindPlane(*target, kChromaPlane);
        ASSERT_EQ(CorrectChroma(to, *picture->MainPlane(), from, FindPlanePart(from, to, WholeRect(*picture)),
                                level),
                  Status::Ok);
        EXPECT_GT(bed.Psnr(*target, *truth, kChromaPlane), last + 1) << level;
        last = bed.Psnr(*target, *truth, kChromaPlane);
    }
}

/// Fine chroma detail isn't an error, and must stay. Chroma that bleeds over the edges of luma is moved back,
/// the more so the higher the level.
TEST(ChromaCorrector, SharpensBlurredChromaAndMovesShiftedChromaBack) {
    FeatureBed bed(sim::kChip130);
    // Whether a pixel belongs to the bright squares.
    const auto thing = [](uint32_t x, uint32_t y) { return (x / 24 + y / 20) % 2 != 0; };
    // A chequerboard whose chroma is blurred by `smear` samples in both directions, and shifted to the right.
    const auto paint = [&](int smear, int shift = 0) {
        return bed.Paint([=](uint32_t x, uint32_t y) { return thing(x, y) ? 170 : 70; },
                         [=](uint32_t x, uint32_t y) {
                             int sum = 0;
                             const int count = 2 * smear + 1;
                             for (int i = -smear; i <= smear; ++i)
                                 sum += thing(2 * uint32_t(std::clamp(int(x) + i - shift, 0,
                                                                      int(FeatureBed::kWidth) / 2 - 1)),
                                              2 * y);
                             return Pair(100 + 50 * sum / count, 128 + 30 * sum / count);
                         });
    };
    const OwnedSurface truth = paint(0), soft = paint(1), target = bed.Target();
    // Corrects a picture's chroma, and returns its PSNR against the true chroma, in dB.
    const auto correct = [&](VideoSurface& picture, uint32_t level) {
        const HwSurface &from = *FindPlane(picture, kChromaPlane), &to = *FindPlane(*target, kChromaPlane);
        EXPECT_EQ(
            CorrectChroma(to, *picture.MainPlane(), from, FindPlanePart(from, to, WholeRect(picture)), level),
            Status::Ok);
        return bed.Psnr(*target, *truth, kChromaPlane);
    };
    double last = bed.Psnr(*soft, *truth, kChromaPlane);
    for (const uint32_t level : {1u, 4u, 7u, kHighestLevel}) {
        EXPECT_GT(correct(*truth, level), 50) << level;  // correct chroma hardly changes
        const double now = correct(*soft, level);
        EXPECT_GT(now, last + 0.1) << level;
        last = now;
    }
    const OwnedSurface shifted = paint(/*smear=*/0, /*shift=*/2);
    EXPECT_LT(bed.Psnr(*shifted, *truth, kChromaPlane), 30);
    EXPECT_GT(correct(*shifted, kHighestLevel), 40);
}

TEST(ChromaCorrector, MovesShiftedChromaBackWhereLumaIsBlurred) {
    FeatureBed bed(sim::kChip130);
    // Draws soft shapes, whose chroma is shifted to the right by `shift` samples.
    const auto paint = [&](float shift) {
        const auto thing = [](float x, uint32_t y) {
            const float near = std::sin(x / 31 + float(y) / 40), far = std::sin(x / 11 - float(y) / 23);
            return std::tanh(3 * near) + far / 3;
        };
        return bed.Paint([=](uint32_t x, uint32_t y) { return std::lround(120 + 50 * thing(float(x), y)); },
                         [=](uint32_t x, uint32_t y) {
                             const float color = thing(2 * (float(x) - shift) + 0.5f, 2 * y);
                             return Pair(std::lround(128 - 30 * color), std::lround(128 + 40 * color));
                         });
    };
    const OwnedSurface truth = paint(0), shifted = paint(1), target = bed.Target();
    // Corrects a picture's chroma, and returns its PSNR against the true chroma, in dB.
    const auto correct = [&](VideoSurface& picture) {
        const HwSurface &from = *FindPlane(picture, kChromaPlane), &to = *FindPlane(*target, kChromaPlane);
        EXPECT_EQ(CorrectChroma(to, *picture.MainPlane(), from, FindPlanePart(from, to, WholeRect(picture)),
                                kHighestLevel),
                  Status::Ok);
        return bed.Psnr(*target, *truth, kChromaPlane);
    };
    EXPECT_GT(correct(*truth), 45);
    EXPECT_GT(correct(*shifted), bed.Psnr(*shifted, *truth, kChromaPlane) + 6);
}

}  // namespace
}  // namespace mmd::color_enhancer_test
