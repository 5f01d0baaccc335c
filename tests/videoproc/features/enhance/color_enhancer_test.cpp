#include "videoproc/features/enhance/color_enhancer.h"

#include <climits>
#include <random>

#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/passes/plane_part.h"

namespace mmd::color_enhancer_test {
namespace {

using Pair = std::pair<int, int>;

/// U and V of the test colours, from left to right.
constexpr Pair kSkin{117, 153}, kRed{105, 190}, kBlue{190, 115}, kGreen{80, 80}, kGrey{128, 128};
constexpr std::array kColors{kSkin, kRed, kBlue, kGreen, kGrey};

struct ColorBed : FeatureBed {
    using FeatureBed::FeatureBed;

    OwnedSurface Colors(int luma) {
        return Paint([=](uint32_t, uint32_t) { return luma; },
                     [](uint32_t x, uint32_t) { return kColors[x / 32]; });
    }
    Pair ColorOf(const VideoSurface& picture, size_t color) {
        const auto x = static_cast<uint32_t>(64 * color + 32);
        return {At(picture, 1, x, 40), At(picture, 1, x + 1, 40)};
    }
};

double Strength(const Pair& color) { return std::hypot(color.first - 128, color.second - 128); }

TEST(ColorEnhancer, StrengthensAllColorsButTheFilmsSkin) {
    std::mt19937 random(1);
    std::normal_distribution<double> hue(1.98, 0.1), strength(27, 5);
    ColorBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    const OwnedSurface picture = bed.Paint([](uint32_t, uint32_t) { return 110; },
                                           [&](uint32_t x, uint32_t) {
                                               if (x >= 64) return kColors[x / 32];
                                               const double angle = hue(random), length = strength(random);
                                               return Pair(128 + std::lround(length * std::cos(angle)),
                                                           128 + std::lround(length * std::sin(angle)));
                                           });
    const auto skinStrength = [&](const VideoSurface& surface) {
        bed.device.MainWriter()->SubmitCommitted();
        double sum = 0;
        for (uint32_t y = 0; y < 96; ++y)
            for (uint32_t x = 0; x < 128; x += 2) {
                const auto row = bed.Row(surface, 1, y);
                sum += Strength({std::to_integer<int>(row[x]), std::to_integer<int>(row[x + 1])}) / (64 * 96);
            }
        return sum;
    };
    const double natural = skinStrength(*picture);
    for (const bool learnsOnCpu : {false, true}) {
        double lastGreen = Strength(kGreen), plainChange = 0;
        for (const float gain : {1.2f, 1.4f}) {
            for (const float skin : {0.0f, 1.0f}) {
                ColorEnhancer enhancer(bed.device);
                for (int i = 0; i < 3; ++i)
                    ASSERT_EQ(
                        enhancer.Process(
                            *target, *picture, WholeRect(*picture),
                            {.sectors = MakeUniformSectors(gain), .skin = skin, .learnsOnCpu = learnsOnCpu}),
                        Status::Ok);
                const double change = skinStrength(*target) - natural;
                if (skin == 0) plainChange = change;
                EXPECT_GT(plainChange, 0.5);
                EXPECT_LE(change, skin == 0 ? change : 0.4 * plainChange);
                EXPECT_EQ(bed.ColorOf(*target, 4), kGrey);
                EXPECT_EQ(bed.At(*target, 0, 100, 100), 110);
            }
            EXPECT_GT(Strength(bed.ColorOf(*target, 3)), lastGreen + 1);
            lastGreen = Strength(bed.ColorOf(*target, 3));
        }
    }
}

/// Colours that are already saturated would clip, and so would very dark and very bright ones.
TEST(ColorEnhancer, HelpsDullColorsMost) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface target = bed.Target();
    const auto gainOf = [&](int luma, int distance) {
        const OwnedSurface picture = bed.Paint([=](uint32_t, uint32_t) { return luma; },
                                               [=](uint32_t, uint32_t) { return Pair(128 + distance, 128); });
        ColorEnhancer enhancer(bed.device);
        EXPECT_EQ(
            enhancer.Process(*target, *picture, WholeRect(*picture), {.sectors = MakeUniformSectors(2)}),
            Status::Ok);
        return static_cast<double>(bed.At(*target, 1, 80, 40) - 128) / distance;
    };
    EXPECT_NEAR(gainOf(150, 20), 2, 0.1);
    EXPECT_NEAR(gainOf(150, 40), 2, 0.1);
    EXPECT_LT(gainOf(150, 80), 1.4);
    EXPECT_LT(gainOf(20, 20), 1.3);
    EXPECT_EQ(gainOf(250, 20), 1);
}

/// Also if a step of the slider changes a colour by less than an 8-bit step.
TEST(ColorEnhancer, MakesDullColorsMoreVividWithEachStep) {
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
        double u = 0, v = 0;
        for (uint32_t y = 0; y < 64; ++y)
            for (uint32_t x = 0; x < 64; x += 2) {
                u += bed.At(*target, 1, x, y) / 2048.0;
                v += bed.At(*target, 1, x + 1, y) / 2048.0;
            }
        EXPECT_NEAR(u, 128 + 11 * gain, 0.07) << step;
        EXPECT_NEAR(v, 128 - 10 * gain, 0.07) << step;
    }
}

TEST(ColorEnhancer, TurnsOneHueAndLeavesTheOthers) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip142}) {
        ColorBed bed(chip);
        const OwnedSurface picture = bed.Colors(110), target = bed.Target();
        ColorEnhancer enhancer(bed.device);
        std::array<SectorAdjustment, 6> adjustments;
        adjustments[0] = {.degrees = 20, .gain = 1};
        ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture),
                                   {.sectors = MakeOwnSectors(adjustments)}),
                  Status::Ok);
        const auto [u, v] = bed.ColorOf(*target, 1);
        EXPECT_NEAR(std::atan2(v - 128, u - 128) - std::atan2(62, -23), 20 * 3.1416 / 180, 0.02);
        EXPECT_NEAR(Strength({u, v}), Strength(kRed), 1);
        for (const size_t other : {2u, 3u, 4u}) EXPECT_EQ(bed.ColorOf(*target, other), kColors[other]);
    }
}

TEST(ColorEnhancer, BringsSkinBackToItsHueAndLeavesOtherColors) {
    constexpr double kNatural = 2.122;  // the natural hue of skin, in radians
    std::mt19937 random(2);
    std::normal_distribution<double> near(0, 0.08), strength(27, 4);
    for (const double hue : {1.9, 2.35}) {
        ColorBed bed(sim::kChip130);
        const OwnedSurface target = bed.Target();
        const OwnedSurface picture = bed.Paint([](uint32_t, uint32_t) { return 110; },
                                               [&](uint32_t x, uint32_t) {
                                                   if (x >= 64) return kColors[x / 32];
                                                   const double angle = hue + near(random),
                                                                length = strength(random);
                                                   return Pair(128 + std::lround(length * std::cos(angle)),
                                                               128 + std::lround(length * std::sin(angle)));
                                               });
        const auto distance = [&](const VideoSurface& surface) {
            bed.device.MainWriter()->SubmitCommitted();
            double sum = 0;
            for (uint32_t y = 40; y < 56; ++y)
                for (uint32_t x = 0; x < 128; x += 2)
                    sum +=
                        std::atan2(bed.At(surface, 1, x + 1, y) - 128, bed.At(surface, 1, x, y) - 128) / 1024;
            return std::abs(sum - kNatural);
        };
        double last = distance(*picture);
        for (const float skin : {0.4f, 1.0f}) {
            ColorEnhancer enhancer(bed.device);
            for (int i = 0; i < 3; ++i)
                ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture), {.skin = skin}),
                          Status::Ok);
            EXPECT_LT(distance(*target), 0.85 * last) << hue << " " << skin;
            last = distance(*target);
            for (const size_t other : {2u, 3u, 4u}) EXPECT_EQ(bed.ColorOf(*target, other), kColors[other]);
        }
    }
}

TEST(ColorEnhancer, TakesNoFlowersForSkin) {
    ColorBed bed(sim::kChip130);
    const auto flower = [](uint32_t x, uint32_t y) {
        return Pair(82 + int(x % 5), 178 + int((x + 3 * y) % 7));  // orange
    };
    const OwnedSurface target = bed.Target(),
                       picture = bed.Paint([](uint32_t, uint32_t) { return 130; }, flower);
    ColorEnhancer enhancer(bed.device);
    for (int i = 0; i < 30; ++i)
        ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture), {.skin = 1}), Status::Ok);
    EXPECT_GT(bed.Likeness(*target, *picture, 1), 55);
}

TEST(ColorEnhancer, MakesOnlyBrightGreysBluer) {
    ColorBed bed(sim::kChip130);
    ColorEnhancer enhancer(bed.device);
    const OwnedSurface target = bed.Target();
    for (const int luma : {100, 240}) {
        const OwnedSurface picture = bed.Colors(luma);
        ASSERT_EQ(enhancer.Process(*target, *picture, WholeRect(*picture), {.stretchesWhite = true}),
                  Status::Ok);
        EXPECT_EQ(bed.ColorOf(*target, 4), luma == 240 ? Pair(138, 123) : kGrey);
        EXPECT_EQ(bed.ColorOf(*target, 2), kBlue);
    }
}

TEST(ColorEnhancer, KnowsNothingOfOtherPictures) {
    ExpectOwnPicturesOnly(sim::kChip130, [](FeatureBed& bed) {
        return
            [enhancer = std::make_unique<ColorEnhancer>(bed.device)](VideoSurface& to, VideoSurface& from) {
                return enhancer->Process(to, from, WholeRect(from),
                                         {.sectors = MakeUniformSectors(1.2f), .skin = 1});
            };
    });
}

TEST(ColorEnhancer, ShowsTheSameOnASecondTarget) {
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
        ExpectSameOnSecondTarget(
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
TEST(ColorEnhancer, LeavesWoodBrown) {
    FeatureBed bed(sim::kChip120);
    const OwnedSurface wood = bed.Paint([](uint32_t x, uint32_t) { return 70 + int(x % 40); },
                                        [](uint32_t x, uint32_t y) {
                                            return Pair(128 - 30 - int(x % 5), 128 + 26 + int((x + y) % 5));
                                        }),
                       target = bed.Target();
    ColorEnhancer enhancer(bed.device);
    for (int i = 0; i < 8; ++i)
        ASSERT_EQ(enhancer.Process(*target, *wood, WholeRect(*wood), {.skin = 1}), Status::Ok);
    EXPECT_GT(bed.Likeness(*target, *wood, 1), 45);
}

/// Colours that lose all of their saturation mustn't turn into their opposite.
TEST(ColorEnhancer, TakesColorAwayDownToGrey) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface colors = bed.Paint([](uint32_t, uint32_t) { return 110; },
                                          [](uint32_t x, uint32_t) {
                                              const double angle = x * 0.04;
                                              return Pair(128 + std::lround(40 * std::cos(angle)),
                                                          128 + std::lround(40 * std::sin(angle)));
                                          }),
                       target = bed.Target();
    std::array<SectorAdjustment, programs::kColorSectors> none;
    none.fill({0, 0});
    ColorEnhancer enhancer(bed.device);
    ASSERT_EQ(enhancer.Process(*target, *colors, WholeRect(*colors), {.sectors = MakeOwnSectors(none)}),
              Status::Ok);
    for (uint32_t x = 0; x < FeatureBed::kWidth; x += 2) {
        const int u = bed.At(*target, 1, x, 9) - 128, v = bed.At(*target, 1, x + 1, 9) - 128;
        const int oldU = bed.At(*colors, 1, x, 9) - 128, oldV = bed.At(*colors, 1, x + 1, 9) - 128;
        EXPECT_GE(u * oldU + v * oldV, -60) << x;
    }
}

/// If the host refuses to reference memory, or silently drops commands, the table must be calculated again.
TEST(ColorEnhancer, MakesLostTablesAnew) {
    constexpr int kNames = 48;  // references while a picture is shown
    ColorBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Colors(110), wanted = bed.Target(), target = bed.Target();
    const auto show = [&](ColorEnhancer& enhancer, VideoSurface& to) {
        return enhancer.Process(to, *picture, WholeRect(*picture), {.sectors = MakeUniformSectors(1.2f)});
    };
    ColorEnhancer usual(bed.device);
    ASSERT_EQ(show(usual, *wanted), Status::Ok);
    for (const auto& [callback, calls] :
         {std::pair{sim::Callback::AddAllocationRefEx, kNames}, {sim::Callback::CommitCommandBuffer, 4}})
        for (int call = 0; call < calls; ++call) {
            ColorEnhancer enhancer(bed.device);
            bed.bed.faults.Fail(callback, 1, call);
            show(enhancer, *target);
            bed.device.MainWriter()->SubmitCommitted();
            bed.bed.faults.Fail(callback, 1, INT_MAX);
            ASSERT_EQ(show(enhancer, *target), Status::Ok);
            EXPECT_EQ(bed.Likeness(*target, *wanted, 1), 99) << sim::NameOf(callback) << ' ' << call;
        }
}

/// Tables have the protection of their picture, so both kinds of pictures have tables of their own.
TEST(ColorEnhancer, ColorsPicturesAfterProtectedOnes) {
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
    EXPECT_EQ(bed.Likeness(*target, *wanted, 1), 99);
}

TEST(ChromaCorrector, KeepsTheColorsOfBothSides) {
    FeatureBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Paint([](uint32_t, uint32_t) { return 100; },
                                           [](uint32_t, uint32_t) { return Pair(90, 170); }),
                       target = bed.Target();
    const HwSurface &from = *FindPlane(*picture, 1), &to = *FindPlane(*target, 1);
    ASSERT_EQ(
        CorrectChroma(to, *picture->MainPlane(), from, FindPlanePart(from, to, WholeRect(*picture)), 10),
        Status::Ok);
    for (const uint32_t x : {0u, 1u, FeatureBed::kWidth - 2, FeatureBed::kWidth - 1})
        EXPECT_EQ(bed.At(*target, 1, x, 7), x % 2 == 0 ? 90 : 170) << x;
}

TEST(ChromaCorrector, BringsColorsBackToTheirEdge) {
    FeatureBed bed(sim::kChip130);
    // Chroma is shifted by one pair against its object, and noisy. The object has a texture.
    const auto luma = [](uint32_t x, uint32_t y) {
        return (x < 160 ? 60 : 180) + 6 * int((x / 2 + y / 2 * 3) % 4);
    };
    const auto paint = [&](uint32_t edge, int noise) {
        return bed.Paint(luma, [=](uint32_t x, uint32_t y) {
            return Pair(x < edge ? 100 : 150, 128 + ((x * 7 + y * 5) % 3 == 0 ? noise : 0));
        });
    };
    const OwnedSurface truth = paint(80, 0), picture = paint(81, 6), target = bed.Target();
    double last = bed.Likeness(*picture, *truth, 1);
    for (const uint32_t level : {2u, 10u}) {
        const HwSurface &from = *FindPlane(*picture, 1), &to = *FindPlane(*target, 1);
        ASSERT_EQ(CorrectChroma(to, *picture->MainPlane(), from, FindPlanePart(from, to, WholeRect(*picture)),
                                level),
                  Status::Ok);
        EXPECT_GT(bed.Likeness(*target, *truth, 1), last + 1) << level;
        last = bed.Likeness(*target, *truth, 1);
    }
}

/// Fine chroma detail isn't an error. Chroma that bleeds over luma edges is moved back, more so at higher
/// levels.
TEST(ChromaCorrector, MendsSoftAndLateColorsAndLeavesSharpOnes) {
    FeatureBed bed(sim::kChip130);
    const auto thing = [](uint32_t x, uint32_t y) { return (x / 24 + y / 20) % 2 != 0; };
    // Equally wide on both sides of edges, in pairs of pixels.
    const auto paint = [&](int smear, int delay = 0) {
        return bed.Paint([=](uint32_t x, uint32_t y) { return thing(x, y) ? 170 : 70; },
                         [=](uint32_t x, uint32_t y) {
                             int sum = 0;
                             const int count = 2 * smear + 1;
                             for (int i = -smear; i <= smear; ++i)
                                 sum += thing(2 * uint32_t(std::clamp(int(x) + i - delay, 0,
                                                                      int(FeatureBed::kWidth) / 2 - 1)),
                                              2 * y);
                             return Pair(100 + 50 * sum / count, 128 + 30 * sum / count);
                         });
    };
    const OwnedSurface truth = paint(0), soft = paint(1), target = bed.Target();
    const auto correct = [&](VideoSurface& picture, uint32_t level) {
        const HwSurface &from = *FindPlane(picture, 1), &to = *FindPlane(*target, 1);
        EXPECT_EQ(
            CorrectChroma(to, *picture.MainPlane(), from, FindPlanePart(from, to, WholeRect(picture)), level),
            Status::Ok);
        return bed.Likeness(*target, *truth, 1);
    };
    double last = bed.Likeness(*soft, *truth, 1);
    for (const uint32_t level : {1u, 4u, 7u, 10u}) {
        EXPECT_GT(correct(*truth, level), 50) << level;
        const double now = correct(*soft, level);
        EXPECT_GT(now, last + 0.1) << level;
        last = now;
    }
    const OwnedSurface late = paint(0, 2);
    EXPECT_LT(bed.Likeness(*late, *truth, 1), 30);
    EXPECT_GT(correct(*late, 10), 40);
}

TEST(ChromaCorrector, MendsLateColorsOfThingsOutOfFocus) {
    FeatureBed bed(sim::kChip130);
    const auto paint = [&](float delay) {
        const auto thing = [](float x, uint32_t y) {
            const float near = std::sin(x / 31 + float(y) / 40), far = std::sin(x / 11 - float(y) / 23);
            return std::tanh(3 * near) + far / 3;
        };
        return bed.Paint([=](uint32_t x, uint32_t y) { return std::lround(120 + 50 * thing(float(x), y)); },
                         [=](uint32_t x, uint32_t y) {
                             const float color = thing(2 * (float(x) - delay) + 0.5f, 2 * y);
                             return Pair(std::lround(128 - 30 * color), std::lround(128 + 40 * color));
                         });
    };
    const OwnedSurface truth = paint(0), late = paint(1), target = bed.Target();
    const auto correct = [&](VideoSurface& picture) {
        const HwSurface &from = *FindPlane(picture, 1), &to = *FindPlane(*target, 1);
        EXPECT_EQ(
            CorrectChroma(to, *picture.MainPlane(), from, FindPlanePart(from, to, WholeRect(picture)), 10),
            Status::Ok);
        return bed.Likeness(*target, *truth, 1);
    };
    EXPECT_GT(correct(*truth), 45);
    EXPECT_GT(correct(*late), bed.Likeness(*late, *truth, 1) + 6);
}

}  // namespace
}  // namespace mmd::color_enhancer_test
