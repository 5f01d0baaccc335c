#include "videoproc/features/enhance/fields/deint_stage.h"

#include <gtest/gtest.h>

#include "videoproc/blit/blit_params.h"
#include "videoproc/features/enhance/field_bed.h"
#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/features/film_noise.h"

namespace mmd::deint_stage_test {
namespace {

using enum DeintMode;

constexpr uint32_t kWidth = 130, kHeight = 96;  // not all of it in whole words

/// Three pictures of the scene, six fields.
struct Scene {
    Scene(FieldBed& bed, bool isMoving, uint32_t width = kWidth, uint32_t height = kHeight)
        : pictures{bed.Film(width, height, {0, 1}, isMoving), bed.Film(width, height, {2, 3}, isMoving),
                   bed.Film(width, height, {4, 5}, isMoving)} {
        for (int i = 0; i < 2; ++i)
            truth[static_cast<size_t>(i)] = bed.Film(width, height, {2 + i, 2 + i}, isMoving);
    }
    FieldWindow Around(bool isOdd) const {
        return FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd);
    }

    std::array<OwnedSurface, 3> pictures;
    std::array<OwnedSurface, 2> truth;
};

struct DeintStageTest : testing::TestWithParam<sim::Chip> {
    FieldBed bed{GetParam()};
    DeintStage stage{bed.device};
};
INSTANTIATE_TEST_SUITE_P(Gpus, DeintStageTest,
                         testing::Values(sim::kChip110, sim::kChip130, sim::kChip141, sim::kChip143,
                                         sim::kChip146));

TEST_P(DeintStageTest, KeepsStillScenesWholeAndMovingOnesFreeOfCombs) {
    const Scene still(bed, false), moving(bed, true);
    const OwnedSurface frame = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const auto run = [&](const Scene& scene, DeintMode mode, bool isOdd) {
        const FieldWindow window = scene.Around(isOdd);
        stage.Restart();
        EXPECT_EQ(stage.Choose(mode, window), mode);
        EXPECT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
        return bed.Likeness(*frame, *scene.truth[isOdd]);
    };
    for (const bool isOdd : {false, true}) {
        EXPECT_LT(run(still, Bob, isOdd), 30);
        for (const DeintMode mode : {MA1, MA2, CAF7Y}) {
            EXPECT_GT(run(still, mode, isOdd), mode == MA1 ? 40 : 98) << int(mode);
            EXPECT_GT(bed.Likeness(*frame, *still.truth[isOdd], 1), mode == MA1 ? 50 : 98);
        }
        const float woven = bed.Likeness(*moving.pictures[1], *moving.truth[isOdd]);
        const float bob = run(moving, Bob, isOdd);
        EXPECT_LT(woven, 26);
        EXPECT_GT(run(moving, MA1, isOdd), bob - 0.5f) << isOdd;  // no worse for knowing one more picture
        for (const DeintMode mode : {MA2, CAF7Y}) {
            EXPECT_GT(run(moving, mode, isOdd), std::max(woven, bob) + 3) << int(mode) << isOdd;
        }
    }
}

TEST_P(DeintStageTest, FollowsMotionThroughOtherFramesSizesAndABusyGpu) {
    const Scene small(bed, true), large(bed, true, 200, 112);
    const auto show = [&](DeintStage& with, const Scene& scene, bool isOdd) {
        OwnedSurface frame =
            bed.Make(scene.truth[0]->GetWidth(), scene.truth[0]->GetHeight(), SurfaceFormat::NV12);
        EXPECT_EQ(with.Deinterlace(MA2, *frame, scene.Around(isOdd)), Status::Ok);
        return frame;
    };
    bed.bed.gpu.Hold();
    const OwnedSurface first = show(stage, small, false), second = show(stage, small, true);
    const OwnedSurface other = show(stage, large, false), again = show(stage, small, false);
    bed.device.MainWriter()->SubmitAndTime();
    bed.bed.gpu.Release();

    DeintStage fresh(bed.device);
    EXPECT_EQ(bed.Likeness(*show(fresh, small, false), *first), 99);
    EXPECT_EQ(bed.Likeness(*first, *again), 99);
    // What moved a field ago is remembered, however the frame was made.
    EXPECT_EQ(bed.Likeness(*show(fresh, small, true), *second), 99);
    fresh.Restart();
    EXPECT_EQ(fresh.UpdateMotion(MA2, small.Around(false)), Status::Ok);
    EXPECT_EQ(bed.Likeness(*show(fresh, small, true), *second), 99);
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// Frames whose fields can't be reached are drawn as a whole, which gives the same picture.
TEST(DeintPass, DrawsWholeFramesLikeTheirFields) {
    using enum DeintProgram;
    FieldBed bed(sim::kChip110);
    const Scene scene(bed, true);
    const auto make = [&] { return bed.Make(kWidth, kHeight, SurfaceFormat::NV12); };
    for (const DeintProgram program : {Bob, Previous, Motion, MotionChroma, Edges}) {
        const size_t plane = program == MotionChroma ? 1 : 0;
        const OwnedSurface whole = make(), joined = make(), wholeMap = make();
        std::array maps{make(), make(), make()};
        for (const bool isOdd : {false, true}) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(program) << isOdd);
            const FieldWindow window = scene.Around(isOdd);
            const auto planeOf = [plane](const SurfaceView* view) { return view->GetPlaneResource(plane); };
            DeintPlanes planes{.present = planeOf(window.At(0)),
                               .previous = planeOf(window.At(-1)),
                               .next = planeOf(window.At(1)),
                               .newMap = wholeMap->MainPlane(),
                               .frame = FindPlane(*whole, plane)};
            const FieldArea all{{0, 0, static_cast<float>(planes.present->width),
                                 static_cast<float>(planes.present->height)}};
            EXPECT_EQ(RunDeintProgram(bed.device, program, planes, all, isOdd), Status::Ok);
            std::ranges::rotate(maps, maps.end() - 1);
            planes.newMap = maps[0]->MainPlane();
            planes.maps = {maps[2]->MainPlane(), maps[1]->MainPlane()};
            planes.frame = nullptr;
            planes.own = planeOf(joined->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField));
            planes.missing = planeOf(joined->GetPlane(isOdd ? PlaneRole::TopField : PlaneRole::BottomField));
            EXPECT_EQ(RunDeintProgram(bed.device, program, planes, all, isOdd), Status::Ok);
            EXPECT_GT(bed.Likeness(*whole, *joined, plane), 60);
        }
    }
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// `lumaAt` tells what is to be seen at a pixel and a time: that of its line's field.
template <typename LumaAt>
OwnedSurface Shoot(FieldBed& bed, uint32_t width, std::array<int, 2> times, const LumaAt& lumaAt) {
    OwnedSurface picture = bed.Make(width, kHeight, SurfaceFormat::NV12);
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < width; ++x)
            bed.Row(*picture, 0, y)[x] =
                std::byte(std::lround(lumaAt(static_cast<float>(x), static_cast<float>(y), times[y % 2])));
    return picture;
}

/// The second of three pictures, which `film` makes for the times of both their fields.
template <typename Film>
OwnedSurface DeinterlaceMiddle(FieldBed& bed, DeintMode mode, const Film& film) {
    const std::array pictures{film({0, 1}), film({2, 3}), film({4, 5})};
    OwnedSurface frame = bed.Make(pictures[0]->GetWidth(), kHeight, SurfaceFormat::NV12);
    DeintStage stage(bed.device);
    const FieldWindow window =
        FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, false);
    EXPECT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
    return frame;
}

/// Bars that lean and move fast, where the other fields don't help.
TEST(DeintStage, DrawsNoDotsAlongDiagonals) {
    for (const auto& [chip, mode] : {std::pair{sim::kChip130, MA2},
                                     {sim::kChip130, CAF7Y},
                                     {sim::kChip130, FiveFields},
                                     {sim::kChip143, MA2},
                                     {sim::kChip143, CAF7Y}}) {
        FieldBed bed(chip);
        const auto film = [&](std::array<int, 2> times) {
            return Shoot(bed, kWidth, times, [](float x, float y, int time) {
                const float side = 3 * std::sin((x + 1.5f * y - 9 * static_cast<float>(time)) / 6);
                return 120 + 90 * std::clamp(side, -1.0f, 1.0f);
            });
        };
        const OwnedSurface frame = DeinterlaceMiddle(bed, mode, film);
        EXPECT_GT(bed.Likeness(*frame, *film({2, 2})), 32) << chip.family << " " << int(mode);
    }
}

/// Their stems are as far from each other as they move in two fields, so nothing seems to have changed.
TEST(DeintStage, KeepsRunningLettersWhole) {
    constexpr int kStem = 8;  // to the next one
    const auto letters = [](int x, int y) {
        const bool isLetter = x / kStem % 3 != 2 && y % 32 >= 8;
        return isLetter && (x % kStem < 3 || (y % 32 >= 18 && y % 32 < 21)) ? 235 : 40;
    };
    for (const auto& [chip, mode] : {std::pair{sim::kChip110, MA1},
                                     {sim::kChip143, MA1},
                                     {sim::kChip130, MA2},
                                     {sim::kChip130, CAF7Y},
                                     {sim::kChip130, FiveFields},
                                     {sim::kChip143, MA2},
                                     {sim::kChip143, CAF7Y}})
        for (const int speed : {1, kStem / 2, kStem}) {
            FieldBed bed(chip);
            const auto film = [&](std::array<int, 2> times) {
                return Shoot(bed, kWidth, times, [&](float x, float y, int time) {
                    return letters(static_cast<int>(x) + speed * time, static_cast<int>(y));
                });
            };
            const OwnedSurface frame = DeinterlaceMiddle(bed, mode, film);
            int torn = 0;
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 16; x < kWidth - 16; ++x)  // at the edges, letters come and go
                    torn += std::abs(bed.At(*frame, 0, x, y) -
                                     letters(static_cast<int>(x) + 2 * speed, static_cast<int>(y))) > 60;
            EXPECT_LT(torn, 50) << chip.family << " " << int(mode) << ": " << speed;
        }
}

TEST(DeintStage, FiveFieldsKeepStillScenesAndForgetMotion) {
    FieldBed bed(sim::kChip130);
    DeintStage stage(bed.device);
    for (const uint32_t width : {kWidth, 900u}) {  // there are programs for large pictures
        const uint32_t height = width == kWidth ? kHeight : 600;
        const Scene still(bed, false, width, height), moving(bed, true, width, height);
        const OwnedSurface frame = bed.Make(width, height, SurfaceFormat::NV12);
        const auto run = [&](const Scene& scene, int picture) {
            const bool isOdd = picture % 2 != 0;
            EXPECT_EQ(stage.Choose(FiveFields, scene.Around(isOdd)), FiveFields);
            EXPECT_EQ(stage.Deinterlace(FiveFields, *frame, scene.Around(isOdd)), Status::Ok);
            return bed.Likeness(*frame, *scene.truth[isOdd]);
        };
        EXPECT_EQ(run(still, 0), 99);
        EXPECT_EQ(bed.Likeness(*frame, *still.truth[0], 1), 99);
        for (int i = 1; i < 7; ++i)
            EXPECT_GT(run(moving, i), bed.Likeness(*moving.pictures[1], *moving.truth[i % 2]) + 3);
        run(still, 7);
        run(still, 8);
        EXPECT_EQ(run(still, 9), 99);
    }
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// Slow cameras leave each line to the neighbouring fields, which have it on either side, and so do those
/// that go up or down by two lines or four, as credits do. Where fast ones also go by one line, no other
/// field has it, and taking it from there would blur what the present one shows.
TEST(DeintStage, KeepsTheLinesOfPans) {
    constexpr uint32_t kWide = 320;
    struct Case {
        float right, down;  // from field to field
        double least;       // dB
    };
    for (const auto& [right, down, least] :
         {Case{0.7f, 0, 49}, Case{4.7f, 1.1f, 27.5}, Case{0, 2, 29}, Case{0, 3, 27}, Case{0, 4, 29}}) {
        FieldBed bed(sim::kChip130);
        const auto shoot = [&](std::array<int, 2> times) {
            return Shoot(bed, kWide, times, [&](float x, float y, int field) {
                const auto time = static_cast<float>(field);
                return 60 + std::floor(120 * FilmNoise((x + right * time) / 12, (y + down * time) / 1.5f));
            });
        };
        const OwnedSurface truth = shoot({2, 2});
        for (const DeintMode mode : {MA2, CAF7Y, FiveFields})
            EXPECT_GT(bed.Likeness(*DeinterlaceMiddle(bed, mode, shoot), *truth), least)
                << static_cast<int>(mode) << " " << right << " " << down;
    }
}

/// Both fields of a film's picture show one moment, whatever has been found out about its rhythm. News that
/// run over it have a moment for each field.
TEST(DeintStage, PutsTheFieldsOfFilmsTogether) {
    constexpr uint32_t kWide = 320;
    constexpr float kNews = 72;
    for (const auto& [chip, mode] : {std::pair{sim::kChip110, MA2},
                                     {sim::kChip130, CAF7Y},
                                     {sim::kChip130, FiveFields},
                                     {sim::kChip143, MA2}})
        for (const bool hasNews : {false, true}) {
            FieldBed bed(chip);
            const auto shoot = [&](std::array<int, 2> times) {
                return Shoot(bed, kWide, times, [&](float x, float y, int time) {
                    if (hasNews && y >= kNews)
                        return (static_cast<int>(x) + 2 * time) / 12 % 3 == 0 ? 220.0f : 40.0f;
                    const auto picture = static_cast<float>(time / 2);
                    return 60 + 120 * FilmNoise((x + 7 * picture) / 9, y / 2);
                });
            };
            const std::array pictures{shoot({0, 1}), shoot({2, 3}), shoot({4, 5})};
            const OwnedSurface frame = bed.Make(kWide, kHeight, SurfaceFormat::NV12);
            for (const bool isOdd : {false, true}) {
                DeintStage stage(bed.device);
                const FieldWindow window =
                    FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd);
                ASSERT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
                const int time = isOdd ? 3 : 2;
                EXPECT_GT(bed.Likeness(*frame, *shoot({time, time})), 40)
                    << chip.family << " " << static_cast<int>(mode) << hasNews << isOdd;
            }
        }
}

/// Before the first field of a film there is none, so both of its neighbours come later. As long as light
/// comes up, they are brighter, too.
TEST(DeintStage, DrawsNoCombsOnFirstPictures) {
    constexpr uint32_t kWide = 320;
    struct Case {
        float dark, contrast, height, growth;
        double least;  // dB
    };
    for (const Case& scene : {Case{60, 120, 2, 0, 38}, Case{70, 60, 12, 0.02f, 47}}) {
        FieldBed bed(sim::kChip130);
        const auto shoot = [&](std::array<int, 2> times) {
            return Shoot(bed, kWide, times, [&](float x, float y, int field) {
                const auto time = static_cast<float>(field);
                const float texture = FilmNoise((x + 1.2f * time) / 6, y / scene.height);
                return (scene.dark + scene.contrast * texture) * (1 + scene.growth * time);
            });
        };
        const OwnedSurface first = shoot({0, 1}), second = shoot({2, 3}), truth = shoot({0, 0}),
                           frame = bed.Make(kWide, kHeight, SurfaceFormat::NV12);
        const FieldWindow window{
            .fields = {second->GetPlane(PlaneRole::TopField), first->GetPlane(PlaneRole::BottomField),
                       first->GetPlane(PlaneRole::TopField), second->GetPlane(PlaneRole::BottomField),
                       nullptr},
            .isOdd = false};
        for (const DeintMode mode : {MA2, CAF7Y}) {
            DeintStage stage(bed.device);
            ASSERT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
            EXPECT_GT(bed.Likeness(*frame, *truth), scene.least) << static_cast<int>(mode);
        }
    }
}

/// Then one neighbour is nearer to the present field than the other one is, as with films.
TEST(DeintStage, DrawsNoLinesWhereLampsFlicker) {
    constexpr uint32_t kWide = 320;
    FieldBed bed(sim::kChip130);
    const auto film = [&](std::array<int, 2> times) {
        return Shoot(bed, kWide, times, [](float x, float y, int field) {
            constexpr std::array<float, 3> kLight{6, 18, 0};
            const float texture =
                x < 90 ? FilmNoise((x + 1.2f * static_cast<float>(field)) / 6, y / 4) : 0.5f;
            return 60 + kLight[static_cast<size_t>(field % 3)] + 45 * texture;
        });
    };
    const std::array pictures{film({0, 1}), film({2, 3}), film({4, 5})};
    const OwnedSurface truth = film({2, 2}), frame = bed.Make(kWide, kHeight, SurfaceFormat::NV12);
    for (const DeintMode mode : {MA2, CAF7Y, FiveFields}) {
        DeintStage stage(bed.device);
        ASSERT_EQ(stage.Deinterlace(
                      mode, *frame,
                      FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, false)),
                  Status::Ok);
        EXPECT_GT(bed.Likeness(*frame, *truth), 40) << static_cast<int>(mode);
    }
}

/// The first fields of a new scene are more like each other than like the last one of the old scene, but a
/// camera's all the same.
TEST(DeintStage, DrawsNoCombsAfterCuts) {
    constexpr uint32_t kWide = 320;
    FieldBed bed(sim::kChip130);
    const auto shoot = [&](std::array<int, 2> times) {
        return Shoot(bed, kWide, times, [&](float x, float y, int time) {
            return time < 2 ? 30.0f : 90 + 120 * FilmNoise((x + 1.5f * static_cast<float>(time)) / 9, y / 6);
        });
    };
    const OwnedSurface truth = shoot({2, 2}), woven = shoot({2, 3});
    for (const DeintMode mode : {MA2, CAF7Y, FiveFields})
        EXPECT_GT(bed.Likeness(*DeinterlaceMiddle(bed, mode, shoot), *truth),
                  1 + bed.Likeness(*woven, *truth))
            << static_cast<int>(mode);
}

/// Arms that swing are where no other field has them, before things that stand still.
TEST(DeintStage, DrawsNoCombsOnDancers) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        FieldBed bed(chip);
        const auto shoot = [&](std::array<int, 2> times) {
            return Shoot(bed, kWidth, times, [](float x, float y, int time) {
                const float curtain = 70 + 45 * std::sin(x / 3.5f),
                            arm = 20 + 9 * static_cast<float>(time) + 0.6f * x,
                            part = std::clamp(4.5f - std::abs(y - arm), 0.0f, 1.0f);
                return std::lerp(curtain, 200.0f, part);
            });
        };
        const std::array pictures{shoot({0, 1}), shoot({2, 3}), shoot({4, 5})};
        const OwnedSurface truth = shoot({3, 3}), frame = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        for (const DeintMode mode : {MA2, CAF7Y}) {
            DeintStage stage(bed.device);
            for (const bool isOdd : {false, true})
                ASSERT_EQ(
                    stage.Deinterlace(
                        mode, *frame,
                        FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd)),
                    Status::Ok);
            EXPECT_GT(bed.Likeness(*frame, *truth), 25) << chip.family << " " << static_cast<int>(mode);
        }
    }
}

/// A ball that leaves the picture makes the next field look like the present one, but for the ball.
TEST(DeintStage, DrawsNoCombsOnBalls) {
    FieldBed bed(sim::kChip130);
    const auto shoot = [&](std::array<int, 2> times) {
        OwnedSurface picture = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                const auto right = static_cast<float>(x), down = static_cast<float>(y),
                           ball = 60 * static_cast<float>(times[y % 2]) - 95,
                           part = std::clamp(14.5f - std::hypot(right - ball, down - 50), 0.0f, 1.0f);
                bed.Row(*picture, 0, y)[x] =
                    std::byte(std::lround(std::lerp(90 + 30 * std::sin(right / 9 + down / 3), 230.0f, part)));
            }
        return picture;
    };
    const std::array pictures{shoot({0, 1}), shoot({2, 3}), shoot({4, 5})};
    const OwnedSurface truth = shoot({3, 3}), frame = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    for (const DeintMode mode : {MA2, CAF7Y, FiveFields}) {
        DeintStage stage(bed.device);
        for (const bool isOdd : {false, true})
            ASSERT_EQ(stage.Deinterlace(
                          mode, *frame,
                          FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd)),
                      Status::Ok);
        EXPECT_GT(bed.Likeness(*frame, *truth), 30) << static_cast<int>(mode);
    }
}

/// Coding makes smooth things a step brighter or darker from picture to picture.
TEST(DeintStage, DrawsNoLinesWhereLightHardlyChanges) {
    FieldBed bed(sim::kChip130);
    const auto fill = [&](int light) {
        OwnedSurface picture = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < kHeight; ++y) std::ranges::fill(bed.Row(*picture, 0, y), std::byte(light));
        return picture;
    };
    const OwnedSurface dark = fill(100), bright = fill(101), frame = fill(0);
    for (const bool isOdd : {false, true})
        for (const auto& [own, other] : {std::pair{dark.get(), bright.get()}, {bright.get(), dark.get()}})
            for (const DeintMode mode : {MA2, CAF7Y, FiveFields}) {
                DeintStage stage(bed.device);
                const FieldWindow window = FieldBed::Around({other, own, other}, isOdd);
                ASSERT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
                EXPECT_EQ(bed.Likeness(*frame, *own), 99) << isOdd << (own == dark.get()) << int(mode);
            }
}

TEST(DeintStage, DoesWhatFormatAndFieldsAllow) {
    FieldBed bed(sim::kChip130);
    const DeintStage stage(bed.device);
    const auto choose = [&](SurfaceFormat format, bool hasNext) {
        const OwnedSurface a = bed.Make(64, 32, format), b = bed.Make(64, 32, format);
        return stage.Choose(CAF7Y, FieldBed::Around({a.get(), b.get(), hasNext ? a.get() : nullptr}, true));
    };
    EXPECT_EQ(choose(SurfaceFormat::NV12, true), CAF7Y);
    EXPECT_EQ(choose(SurfaceFormat::NV12, false), MA1);
    EXPECT_EQ(choose(SurfaceFormat::YUY2, true), MA1);
    EXPECT_EQ(choose(SurfaceFormat::P010, true), None);
}

TEST(FieldWindow, PutsTheFieldsOfABlitInOrder) {
    FieldBed bed(sim::kChip130);
    std::array<OwnedSurface, 3> surfaces;
    BlitParams params;
    for (OwnedSurface& surface : surfaces) {
        surface = bed.Make(64, 32, SurfaceFormat::NV12);
        params.pictures.push_back({.surface = surface.get()});
    }
    params.current = 1;
    struct Case {
        std::array<HostSampleFormat, 3> formats;
        bool isOdd;
        std::array<std::pair<size_t, PlaneRole>, 5> fields;
    };
    using enum HostSampleFormat;
    using enum PlaneRole;
    const Case cases[] = {
        {{EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         false,
         {{{0, TopField}, {0, BottomField}, {1, TopField}, {1, BottomField}, {2, TopField}}}},
        {{EvenFieldFirst, EvenFieldFirst, EvenFieldFirst},
         true,
         {{{0, BottomField}, {1, TopField}, {1, BottomField}, {2, TopField}, {2, BottomField}}}},
        {{OddFieldFirst, OddFieldFirst, OddFieldFirst},
         true,
         {{{0, BottomField}, {0, TopField}, {1, BottomField}, {1, TopField}, {2, BottomField}}}},
        {{EvenFieldFirst, OddFieldFirst, EvenFieldFirst},
         false,
         {{{0, TopField}, {1, BottomField}, {1, TopField}, {2, BottomField}, {2, TopField}}}},
    };
    for (const Case& c : cases) {
        for (size_t i = 0; i < 3; ++i) params.pictures[i].format.fields = c.formats[i];
        params.showsOddField = c.isOdd;
        const FieldWindow window = FindFields(params);
        EXPECT_EQ(window.isOdd, c.isOdd);
        for (size_t i = 0; i < 5; ++i)
            EXPECT_EQ(window.fields[i], surfaces[c.fields[i].first]->GetPlane(c.fields[i].second)) << i;
    }
    // Later fields stand for those before the first picture.
    for (BlitSample& picture : params.pictures) picture.format.fields = EvenFieldFirst;
    params.current = 0;
    const auto place = [&](size_t picture, PlaneRole role) { return surfaces[picture]->GetPlane(role); };
    params.showsOddField = false;
    EXPECT_EQ(FindFields(params).fields,
              (std::array{place(1, TopField), place(0, BottomField), place(0, TopField),
                          place(1, BottomField), static_cast<SurfaceView*>(nullptr)}));
    params.showsOddField = true;
    EXPECT_EQ(FindFields(params).At(-2), place(1, BottomField));
    params.pictures.resize(1);
    EXPECT_EQ(FindFields(params).At(-2), nullptr);
}

}  // namespace
}  // namespace mmd::deint_stage_test
