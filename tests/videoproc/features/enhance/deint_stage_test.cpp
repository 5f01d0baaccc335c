#include "videoproc/features/enhance/fields/deint_stage.h"

#include <gtest/gtest.h>

#include "videoproc/features/blit_params.h"
#include "videoproc/features/enhance/field_bed.h"
#include "videoproc/features/enhance/fields/deint_pass.h"
#include "videoproc/features/film_noise.h"

namespace mmd::deint_stage_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures
constexpr float kIdentical = 99;                    // `Psnr` of equal pictures, in dB

// `Bob` interpolates the missing lines of a field. The other modes take them from the fields around it, where
// nothing moves: `MA1` from the field before, `MA2` and `EdgeAdaptive` from one on each side, `FiveFields`
// from two on each side.
using enum DeintMode;

constexpr uint32_t kWidth = 130, kHeight = 96;  // the last group of four pixels in a row is incomplete

/// Three interlaced pictures of a scene, with the six fields of the times 0 to 5.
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
    std::array<OwnedSurface, 2>
        truth;  ///< progressive frames at the times of the second picture's two fields
};

struct DeinterlacerOnEachGpu : testing::TestWithParam<sim::Chip> {
    FieldBed bed{GetParam()};
    DeintStage stage{bed.device};
};
INSTANTIATE_TEST_SUITE_P(Gpus, DeinterlacerOnEachGpu,
                         testing::Values(sim::kChip110, sim::kChip130, sim::kChip141, sim::kChip143,
                                         sim::kChip146));

TEST_P(DeinterlacerOnEachGpu, RestoresStaticScenesAndLeavesNoCombingInMovingOnes) {
    const Scene still(bed, /*isMoving=*/false), moving(bed, /*isMoving=*/true);
    const OwnedSurface frame = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    // Deinterlaces one field, and returns the PSNR against the progressive frame, in dB.
    const auto run = [&](const Scene& scene, DeintMode mode, bool isOdd) {
        const FieldWindow window = scene.Around(isOdd);
        stage.Restart();
        EXPECT_EQ(stage.Choose(mode, window), mode);
        EXPECT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
        return bed.Psnr(*frame, *scene.truth[isOdd]);
    };
    for (const bool isOdd : {false, true}) {
        // Bob loses the detail of a static scene, so its PSNR is low. The adaptive modes restore the scene:
        // equal pictures have 99 dB.
        EXPECT_LT(run(still, Bob, isOdd), 30);
        for (const DeintMode mode : {MA2, EdgeAdaptive}) {
            EXPECT_GT(run(still, mode, isOdd), 98) << int(mode);
            EXPECT_GT(bed.Psnr(*frame, *still.truth[isOdd], kChromaPlane), 98);
        }
        // In a moving scene, weaving leaves combs. The adaptive modes must be better than both weaving and
        // bob, by 3 dB.
        const float woven = bed.Psnr(*moving.pictures[1], *moving.truth[isOdd]);
        const float bob = run(moving, Bob, isOdd);
        EXPECT_LT(woven, 26);  // dB: the combs are there, or the test would be too easy
        // `MA1` also reads the field before, which mustn't make the result worse than that of bob.
        EXPECT_GT(run(moving, MA1, isOdd), bob - 0.5f) << (isOdd ? "odd field" : "even field");
        for (const DeintMode mode : {MA2, EdgeAdaptive}) {
            EXPECT_GT(run(moving, mode, isOdd), std::max(woven, bob) + 3)
                << "mode " << int(mode) << (isOdd ? ", odd field" : ", even field");
        }
    }
}

TEST_P(DeinterlacerOnEachGpu, OutputIsIndependentOfGpuDelayAndPicturesOfOtherSizes) {
    const Scene small(bed, /*isMoving=*/true), large(bed, /*isMoving=*/true, 200, 112);
    const auto show = [&](DeintStage& with, const Scene& scene, bool isOdd) {
        OwnedSurface frame =
            bed.Make(scene.truth[0]->GetWidth(), scene.truth[0]->GetHeight(), SurfaceFormat::NV12);
        EXPECT_EQ(with.Deinterlace(MA2, *frame, scene.Around(isOdd)), Status::Ok);
        return frame;
    };
    // While the GPU is stopped, both fields of the small video are queued, then a large video, and the small
    // one again.
    bed.bed.gpu.Hold();
    const OwnedSurface first = show(stage, small, /*isOdd=*/false),
                       second = show(stage, small, /*isOdd=*/true);
    const OwnedSurface other = show(stage, large, /*isOdd=*/false),
                       again = show(stage, small, /*isOdd=*/false);
    bed.device.MainWriter()->SubmitCommitted();
    bed.bed.gpu.Release();

    // A new deinterlacer, whose GPU isn't late, must draw the same frames.
    DeintStage fresh(bed.device);
    EXPECT_EQ(bed.Psnr(*show(fresh, small, /*isOdd=*/false), *first), kIdentical);
    EXPECT_EQ(bed.Psnr(*first, *again), kIdentical);
    // The second field needs the motion map of the first one. `UpdateMotion`, for fields that aren't shown,
    // makes it, too.
    EXPECT_EQ(bed.Psnr(*show(fresh, small, /*isOdd=*/true), *second), kIdentical);
    fresh.Restart();
    EXPECT_EQ(fresh.UpdateMotion(MA2, small.Around(/*isOdd=*/false)), Status::Ok);
    EXPECT_EQ(bed.Psnr(*show(fresh, small, /*isOdd=*/true), *second), kIdentical);
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// If the GPU can't access the single fields of a surface, the programs write the whole frame. Both ways must
/// give nearly the same picture.
TEST(DeinterlacingShaders, DrawTheSamePictureIntoWholeFramesAndSeparateFields) {
    using enum DeintProgram;
    FieldBed bed(sim::kChip110);
    const Scene scene(bed, /*isMoving=*/true);
    const auto make = [&] { return bed.Make(kWidth, kHeight, SurfaceFormat::NV12); };
    for (const DeintProgram program : {Bob, Previous, Motion, MotionChroma, Edges}) {
        const size_t plane = program == MotionChroma ? 1 : 0;
        const OwnedSurface whole = make(), joined = make(), wholeMap = make();
        std::array maps{make(), make(), make()};  // motion maps of the last three fields
        for (const bool isOdd : {false, true}) {
            SCOPED_TRACE(testing::Message() << "program " << static_cast<int>(program)
                                            << (isOdd ? ", odd field" : ", even field"));
            const FieldWindow window = scene.Around(isOdd);
            const auto planeOf = [plane](const SurfaceView* view) { return view->GetPlaneResource(plane); };
            DeintPlanes planes{.present = planeOf(window.At(0)),
                               .previous = planeOf(window.At(-1)),
                               .next = planeOf(window.At(1)),
                               .newMap = wholeMap->MainPlane(),
                               .frame = FindPlane(*whole, plane)};
            // First, the program writes all lines of `whole`.
            const FieldArea all{{0, 0, static_cast<float>(planes.present->width),
                                 static_cast<float>(planes.present->height)}};
            EXPECT_EQ(RunDeintProgram(bed.device, program, planes, all, isOdd), Status::Ok);
            // Then it writes the same field into the two fields of `joined`: `own` gets the field's own
            // lines, `missing` the others. This way also reads the motion maps of the last two fields.
            std::ranges::rotate(maps, maps.end() - 1);
            planes.newMap = maps[0]->MainPlane();
            planes.maps = {maps[2]->MainPlane(), maps[1]->MainPlane()};
            planes.frame = nullptr;
            planes.own = planeOf(joined->GetPlane(isOdd ? PlaneRole::BottomField : PlaneRole::TopField));
            planes.missing = planeOf(joined->GetPlane(isOdd ? PlaneRole::TopField : PlaneRole::BottomField));
            EXPECT_EQ(RunDeintProgram(bed.device, program, planes, all, isOdd), Status::Ok);
            EXPECT_GT(bed.Psnr(*whole, *joined, plane), 60);  // dB: hardly any difference
        }
    }
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

/// Draws an interlaced picture. `lumaAt(x, y, time)` returns the luma of a pixel; `times` are those of the
/// even and the odd lines, counted in fields.
template <typename LumaAt>
OwnedSurface Shoot(FieldBed& bed, uint32_t width, std::array<int, 2> times, const LumaAt& lumaAt) {
    OwnedSurface picture = bed.Make(width, kHeight, SurfaceFormat::NV12);
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < width; ++x)
            bed.Row(*picture, kLumaPlane, y)[x] =
                std::byte(std::lround(lumaAt(static_cast<float>(x), static_cast<float>(y), times[y % 2])));
    return picture;
}

/// Deinterlaces the second field of the second one of three pictures: the field of time 3, with those of the
/// times 0 to 5 around it. `draw` draws each picture for the times of its two fields.
template <typename Draw>
OwnedSurface DeinterlaceMiddle(FieldBed& bed, DeintMode mode, const Draw& draw) {
    const std::array pictures{draw({0, 1}), draw({2, 3}), draw({4, 5})};
    OwnedSurface frame = bed.Make(pictures[0]->GetWidth(), kHeight, SurfaceFormat::NV12);
    DeintStage stage(bed.device);
    for (const bool isOdd : {false, true}) {
        const FieldWindow window =
            FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd);
        EXPECT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
    }
    return frame;
}

TEST(Deinterlacer, MotionAdaptiveModeKeepsMoreDetailThanBobInStaticScenes) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip143}) {
        FieldBed bed(chip);
        const auto draw = [&](std::array<int, 2> times) {
            return Shoot(bed, kWidth, times, [](float x, float y, int) {
                return 120 + 25 * std::sin(x / 4) * std::sin(y / 1.5f);
            });
        };
        const OwnedSurface truth = draw({3, 3});  // the progressive frame of the field's time
        EXPECT_GT(bed.Psnr(*DeinterlaceMiddle(bed, MA1, draw), *truth),
                  bed.Psnr(*DeinterlaceMiddle(bed, Bob, draw), *truth) + 3);  // dB
    }
}

/// Raindrops fall in front of a static scene whose detail is finer than the lines of a field.
TEST(Deinterlacer, LeavesNoDotsWhereRaindropsCrossStaticTexture) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        FieldBed bed(chip);
        const auto draw = [&](std::array<int, 2> times) {
            return Shoot(bed, kWidth, times, [](float x, float y, int time) {
                // Each third column has drops of 20 lines, which move by 40 lines from field to field.
                const float drop =
                    std::fmod(y + 31 * std::floor(x / 3) + 40 * static_cast<float>(time), 200.0f);
                return drop < 20 && std::fmod(x, 3.0f) == 0 ? 200 : 60 + 60 * FilmNoise(x, y);
            });
        };
        const OwnedSurface truth = draw({3, 3});  // the progressive frame of the field's time
        const float bob = bed.Psnr(*DeinterlaceMiddle(bed, Bob, draw), *truth);
        for (const DeintMode mode : {MA2, EdgeAdaptive, FiveFields}) {
            if (mode == FiveFields && chip.family == 143) continue;  // these GPUs lack its programs
            EXPECT_GT(bed.Psnr(*DeinterlaceMiddle(bed, mode, draw), *truth), bob + 5) << "mode " << int(mode);
        }
    }
}

/// Two raindrops at the same position in successive fields of the same parity look like a static line of that
/// field. The deinterlacer must still draw the lines between.
TEST(Deinterlacer, DrawsAllLinesOfObjectsThatReappearAtTheSamePosition) {
    constexpr uint32_t kColumn = 21;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const DeintMode mode : {MA2, EdgeAdaptive, FiveFields}) {
            if (mode == FiveFields && chip.family == 143) continue;  // these GPUs lack its programs
            FieldBed bed(chip);
            std::vector<OwnedSurface> pictures;
            for (int time = 0; time < 8; time += 2)
                pictures.push_back(Shoot(bed, kWidth, {time, time + 1}, [](float x, float y, int shown) {
                    // The drop is in the odd fields 3 and 5, but not in the even one between them.
                    const bool isDrop = (shown == 3 || shown == 5) && x == kColumn && y > 10 && y < 40;
                    return isDrop ? 200.0f : 60.0f;
                }));
            const OwnedSurface frame = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
            DeintStage stage(bed.device);
            for (size_t field = 2; field < 6; ++field) {
                const size_t i = field / 2;
                const FieldWindow window = FieldBed::Around(
                    {pictures[i - 1].get(), pictures[i].get(), pictures[i + 1].get()}, field % 2 != 0);
                ASSERT_EQ(stage.Deinterlace(mode, *frame, window), Status::Ok);
            }
            const std::vector<std::byte> luma = bed.BytesOf(*frame, kLumaPlane);
            // The last field, 5, has only the odd lines, but all lines of the drop must be bright.
            for (const uint32_t y : {20u, 21u, 30u})
                EXPECT_NEAR(std::to_integer<int>(luma[size_t{y} * kWidth + kColumn]), 200, 4)
                    << "GPU " << chip.family << ", mode " << int(mode) << ", line " << y;
        }
}

TEST(Deinterlacer, EdgeAdaptiveModeBeatsMotionAdaptiveModeOnMovingDiagonalEdges) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        FieldBed bed(chip);
        const auto draw = [&](std::array<int, 2> times) {
            return Shoot(bed, kWidth, times, [](float x, float y, int time) {
                // Bright and dark diagonal stripes, which move by 9 pixels from field to field.
                const float side = 9 * std::sin((x + y - 9 * static_cast<float>(time)) / 6);
                return 120 + 90 * std::clamp(side, -1.0f, 1.0f);
            });
        };
        const OwnedSurface truth = draw({3, 3});  // the progressive frame of the field's time
        EXPECT_GT(bed.Psnr(*DeinterlaceMiddle(bed, EdgeAdaptive, draw), *truth),
                  bed.Psnr(*DeinterlaceMiddle(bed, MA2, draw), *truth) + 3);  // dB
    }
}

TEST(Deinterlacer, FiveFieldModeRestoresStaticScenesAfterMotionEnds) {
    FieldBed bed(sim::kChip130);
    DeintStage stage(bed.device);
    constexpr uint32_t kLargeWidth = 900, kLargeHeight = 600;  // for which the GPU has separate programs
    for (const uint32_t width : {kWidth, kLargeWidth}) {
        const uint32_t height = width == kWidth ? kHeight : kLargeHeight;
        const Scene still(bed, /*isMoving=*/false, width, height),
            moving(bed, /*isMoving=*/true, width, height);
        const OwnedSurface frame = bed.Make(width, height, SurfaceFormat::NV12);
        // Deinterlaces the next field, and returns the PSNR against the progressive frame, in dB.
        const auto run = [&](const Scene& scene, int field) {
            const bool isOdd = field % 2 != 0;
            EXPECT_EQ(stage.Choose(FiveFields, scene.Around(isOdd)), FiveFields);
            EXPECT_EQ(stage.Deinterlace(FiveFields, *frame, scene.Around(isOdd)), Status::Ok);
            return bed.Psnr(*frame, *scene.truth[isOdd]);
        };
        EXPECT_EQ(run(still, 0), kIdentical);
        EXPECT_EQ(bed.Psnr(*frame, *still.truth[0], kChromaPlane), kIdentical);
        // While things move, each frame is better than a woven one by 3 dB.
        for (int i = 1; i < 7; ++i)
            EXPECT_GT(run(moving, i), bed.Psnr(*moving.pictures[1], *moving.truth[i % 2]) + 3);
        // Two fields after the motion has ended, the static scene is complete again.
        run(still, 7);
        run(still, 8);
        EXPECT_EQ(run(still, 9), kIdentical);
    }
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST(Deinterlacer, FallsBackToSimplerModesForOtherFormatsOrMissingFields) {
    FieldBed bed(sim::kChip130);
    const DeintStage stage(bed.device);
    const auto choose = [&](SurfaceFormat format, bool hasNext) {
        const OwnedSurface a = bed.Make(64, 32, format), b = bed.Make(64, 32, format);
        return stage.Choose(
            EdgeAdaptive, FieldBed::Around({a.get(), b.get(), hasNext ? a.get() : nullptr}, /*isOdd=*/true));
    };
    // The wanted mode needs the next field, and is for NV12 only. P010 isn't supported at all.
    EXPECT_EQ(choose(SurfaceFormat::NV12, /*hasNext=*/true), EdgeAdaptive);
    EXPECT_EQ(choose(SurfaceFormat::NV12, /*hasNext=*/false), MA1);
    EXPECT_EQ(choose(SurfaceFormat::YUY2, /*hasNext=*/true), MA1);
    EXPECT_EQ(choose(SurfaceFormat::P010, /*hasNext=*/true), None);
}

TEST(FieldWindow, ListsFiveNeighbouringFieldsInTimeOrder) {
    FieldBed bed(sim::kChip130);
    std::array<OwnedSurface, 3> surfaces;
    BlitParams params;
    for (OwnedSurface& surface : surfaces) {
        surface = bed.Make(64, 32, SurfaceFormat::NV12);
        params.pictures.push_back({.surface = surface.get()});
    }
    params.current = 1;
    struct Case {
        std::array<HostSampleFormat, 3> formats;  ///< of the three pictures
        bool isOdd;                               ///< the blit shows the odd field of the second one
        std::array<std::pair<size_t, PlaneRole>, 5>
            fields;  ///< expected: index of the picture, and its field
    };
    using enum HostSampleFormat;
    using enum PlaneRole;
    // Fields are in the order of time, and the shown one is in the middle. The last case has pictures of
    // different field orders: that of the second picture holds for all.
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
            EXPECT_EQ(window.fields[i], surfaces[c.fields[i].first]->GetPlane(c.fields[i].second))
                << "case " << &c - cases << ", field " << i;
    }
    // The first picture has no earlier fields, so later ones with the same lines replace them: of the fields
    // 0 to 3, where 0 is shown, the window has 2, 1, 0, 3 and none.
    for (BlitSample& picture : params.pictures) picture.format.fields = EvenFieldFirst;
    params.current = 0;
    const auto fieldOf = [&](size_t picture, PlaneRole role) { return surfaces[picture]->GetPlane(role); };
    params.showsOddField = false;
    EXPECT_EQ(FindFields(params).fields,
              (std::array{fieldOf(1, TopField), fieldOf(0, BottomField), fieldOf(0, TopField),
                          fieldOf(1, BottomField), static_cast<SurfaceView*>(nullptr)}));
    // For its second field, only the last but one is missing.
    params.showsOddField = true;
    EXPECT_EQ(FindFields(params).At(-2), fieldOf(1, BottomField));
    params.pictures.resize(1);  // now there are no later fields either
    EXPECT_EQ(FindFields(params).At(-2), nullptr);
}

}  // namespace
}  // namespace mmd::deint_stage_test
