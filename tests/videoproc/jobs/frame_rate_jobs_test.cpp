#include <bit>
#include <cmath>
#include <cstring>
#include <vector>

#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/feature_bed.h"
#include "videoproc/jobs/job_executor.h"

namespace mmd::frame_rate_jobs_test {
namespace {

struct FilmBed : FeatureBed {
    using FeatureBed::FeatureBed;
    static constexpr uint32_t kBlocks = 16;

    /// Motion vectors, in half pixels.
    using Vector = std::array<int16_t, 2>;

    OwnedSurface Film(uint32_t right, uint32_t down) {
        return Paint(
            [=](uint32_t x, uint32_t y) {
                const auto wave = [](uint32_t at, float length) {
                    return std::sin(static_cast<float>(at) / length);
                };
                return 128 + static_cast<int>(60 * wave(x + 64 - right, 9) + 50 * wave(y + 64 - down, 7));
            },
            [](uint32_t, uint32_t) {
                return std::pair{128, 128};
            });
    }
    OwnedSurface Zeros(uint32_t width, uint32_t height) {
        OwnedSurface memory;
        EXPECT_EQ(EnsureSurface(device, memory, width, height, SurfaceFormat::XRGB8888, false), Status::Ok);
        return memory;
    }
    OwnedSurface Field(uint32_t block) { return Zeros(kWidth / block, kHeight / block); }
    Vector& VectorAt(const OwnedSurface& field, uint32_t x, uint32_t y) {
        return reinterpret_cast<Vector*>(Row(*field, 0, y).data())[x];
    }
    float NumberIn(const OwnedSurface& memory) {
        float number = -1;
        std::memcpy(&number, Row(*memory, 0, 0).data(), sizeof(number));
        return number;
    }
    Status Run(uint32_t job, std::initializer_list<const OwnedSurface*> surfaces,
               std::vector<uint32_t> words = {}) {
        std::vector<VideoSurface*> all;
        for (const OwnedSurface* const surface : surfaces) all.push_back(surface->get());
        return ExecuteJob({device, job, all, words});
    }
};

TEST(FrameRateJobs, FindHowBlocksMove) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface now = bed.Film(0, 0), next = bed.Film(5, 3);
    const OwnedSurface found = bed.Field(16), rest = bed.Field(16), smooth = bed.Field(16),
                       smoothRest = bed.Field(16), fine = bed.Field(8), fineRest = bed.Field(8);
    const FilmBed::Vector moved{10, 6}, wrong{-40, 30};
    const OwnedSurface none = bed.Field(16), model = bed.Zeros(4, 1), noChange = bed.Zeros(4, 1);
    ASSERT_EQ(bed.Run(153, {&now, &next, &found, &rest}), Status::Ok);
    EXPECT_EQ(bed.VectorAt(found, 9, 5), moved);
    bed.VectorAt(found, 9, 5) = wrong;
    ASSERT_EQ(bed.Run(154, {&now, &next, &found, &none, &none, &none, &none, &rest, &noChange}, {1}),
              Status::Ok);
    EXPECT_EQ(bed.VectorAt(found, 9, 5), moved);
    bed.VectorAt(found, 9, 5) = wrong;
    ASSERT_EQ(bed.Run(329, {&now, &next, &found, &model, &none, &rest, &noChange}, {0, 1, 1, 0}), Status::Ok);
    EXPECT_EQ(bed.VectorAt(found, 9, 5), moved);
    for (const uint32_t job : {155u, 330u}) {
        SCOPED_TRACE(job);
        bed.VectorAt(found, 9, 5) = wrong;
        ASSERT_EQ(bed.Run(job, {&found, &rest, &smooth, &smoothRest}), Status::Ok);
        EXPECT_EQ(bed.VectorAt(smooth, 9, 5), moved);
    }
    for (const uint32_t job : {156u, 157u, 331u}) {
        SCOPED_TRACE(job);
        bed.VectorAt(fine, 19, 11) = wrong;
        ASSERT_EQ(bed.Run(job, {&now, &next, &smooth, &smoothRest, &fine, &fineRest},
                          std::vector<uint32_t>(job == 331 ? 1 : 0, 1)),
                  Status::Ok);
        EXPECT_EQ(bed.VectorAt(fine, 19, 11), moved);
    }
}

TEST(FrameRateJobs, FindWhatMostBlocksDo) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface field = bed.Field(16), histogram = bed.Zeros(33 * 17, 1), sum = bed.Zeros(4, 1),
                       model = bed.Zeros(4, 1), zeros = bed.Zeros(256, 1), completion = bed.Zeros(4, 1),
                       noChange = bed.Zeros(4, 1);
    for (uint32_t y = 0; y < 12; ++y)
        for (uint32_t x = 0; x < 20; ++x) bed.VectorAt(field, x, y) = {12, int16_t(x < 4 ? 7 : -4)};
    const auto modelNow = [&] {
        std::array<float, 2> moved;
        std::memcpy(moved.data(), bed.Row(*model, 0, 0).data(), sizeof(moved));
        return moved;
    };
    ASSERT_EQ(bed.Run(334, {&field, &histogram, &sum}, {16, 8, 33}), Status::Ok);
    ASSERT_EQ(bed.Run(332, {&histogram, &sum, &model, &zeros, &completion}, {16, 8, 33}), Status::Ok);
    EXPECT_EQ(modelNow(), (std::array{12.0f, -4.0f}));
    ASSERT_EQ(bed.Run(333, {&model, &noChange}, {3}), Status::Ok);
    EXPECT_EQ(modelNow(), (std::array{3.0f, -1.0f}));
}

TEST(FrameRateJobs, RefuseMemoryThatIsTooSmall) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface film = bed.Film(0, 0), field = bed.Field(16), small = bed.Field(32);
    EXPECT_EQ(bed.Run(153, {&film, &film, &field, &small}), Status::Failed);
    EXPECT_EQ(bed.Run(155, {&field, &field, &small, &field}), Status::Failed);
    EXPECT_EQ(bed.Run(157, {&film, &film, &small, &small, &field, &small}), Status::Failed);
    EXPECT_EQ(bed.Run(158, {&small, &film}), Status::Failed);
    EXPECT_EQ(bed.Run(159, {&small, &small, &small, &small, &small}), Status::Failed);
    for (const uint32_t most : {64u, 0x80000000u})
        EXPECT_EQ(bed.Run(334, {&field, &small, &small}, {most, most, 129}), Status::Failed);
}

uint32_t Bits(float number) { return std::bit_cast<uint32_t>(number); }

TEST(FrameRateJobs, MakePicturesBetweenOthers) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface older = bed.Film(0, 0), newer = bed.Film(8, 4), truth = bed.Film(4, 2);
    const OwnedSurface back = bed.Field(8), ahead = bed.Field(8), still = bed.Zeros(bed.kWidth / 8, 96),
                       fallback = bed.Zeros(64, 1), statistics = bed.Zeros(64, 1), difficult = bed.Field(8);
    for (uint32_t y = 0; y < bed.kHeight / 8; ++y)
        for (uint32_t x = 0; x < bed.kWidth / 8; ++x) {
            bed.VectorAt(back, x, y) = {-16, -8};
            bed.VectorAt(ahead, x, y) = {16, 8};
        }
    const OwnedSurface forward = bed.Field(8), backward = bed.Field(8), between = bed.Target();
    const auto expectTruth = [&](uint32_t job) {
        SCOPED_TRACE(job);
        EXPECT_EQ(bed.VectorAt(forward, 3, 3), (FilmBed::Vector{-1024, -512}));
        for (uint32_t x = 20; x < 300; x += 7)
            EXPECT_NEAR(bed.At(*between, 0, x, 90), bed.At(*truth, 0, x, 90), 3) << x;
    };
    ASSERT_EQ(bed.Run(161, {&back, &ahead, &forward, &backward}, {7, Bits(2)}), Status::Ok);
    ASSERT_EQ(bed.Run(166,
                      {&older, &newer, &forward, &backward, &forward, &backward, &still, &still, &between,
                       &fallback},
                      {1, 1, 0, 0, 8, Bits(0.5f)}),
              Status::Ok);
    expectTruth(166);
    bed.VectorAt(forward, 3, 3) = {};
    ASSERT_EQ(bed.Run(337, {&back, &ahead, &forward, &backward, &statistics, &fallback, &difficult}, {6, 0}),
              Status::Ok);
    for (const uint32_t judgesBlocks : {0u, 1u}) {
        const OwnedSurface blank = bed.Dull(0, 0);
        ASSERT_EQ(bed.Run(339,
                          {&older, &newer, &blank, &still, &backward, &forward, &backward, &forward,
                           &fallback, &difficult},
                          {8, 1, 1, judgesBlocks, Bits(0.5f), 0}),
                  Status::Ok);
        EXPECT_NEAR(bed.At(*blank, 0, 150, 90), bed.At(*truth, 0, 150, 90), 3);
    }
}

TEST(FrameRateJobs, FindWhatStandsStill) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface film = bed.Film(0, 0), moved = bed.Film(9, 9), field = bed.Field(8),
                       nothing = bed.Zeros(64, 1);
    for (const uint32_t job : {162u, 336u}) {
        SCOPED_TRACE(job);
        const OwnedSurface history = bed.Dull(0, 0), parts = bed.Dull(0, 0), merged = bed.Dull(0, 0);
        const auto show = [&](const OwnedSurface& picture) {
            EXPECT_EQ(job == 162
                          ? bed.Run(job, {&film, &picture, &parts, &history})
                          : bed.Run(job, {&film, &picture, &field, &field, &history, &parts}, {Bits(2), 8}),
                      Status::Ok);
            return bed.At(*parts, 0, 100, 100);
        };
        for (int i = 0; i < 4; ++i) show(film);
        EXPECT_EQ(show(film), 255);
        EXPECT_EQ(bed.Run(164, {&film, &film, &field, &field, &parts, &merged, &nothing}, {2, Bits(0.5f), 8}),
                  Status::Ok);
        EXPECT_EQ(bed.At(*merged, 0, 100, 100), 255);
        EXPECT_EQ(show(moved), 0);
    }
}

/// Pictures are shown one pair later than they are compared.
TEST(FrameRateJobs, GiveUpWhereASceneEnds) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface in = bed.Field(8), out = bed.Field(8), statistics = bed.Zeros(64, 1),
                       spare = bed.Zeros(64, 1), change = bed.Zeros(64, 1), difficult = bed.Field(8);
    const auto judge = [&](uint32_t job, float cut) {
        const OwnedSurface result = bed.Zeros(64, 1);
        std::memcpy(bed.Row(*change, 0, 0).data(), &cut, sizeof(cut));
        EXPECT_EQ(job == 167 ? bed.Run(job,
                                       {&in, &in, &out, &out, &in, &in, &in, &spare, &statistics, &spare,
                                        &change, &result},
                                       {256, 32, 6, 7, Bits(2), 4, 50})
                             : bed.Run(job,
                                       {&in, &in, &in, &in, &out, &out, &in, &in, &in, &spare, &statistics,
                                        &spare, &change, &result, &difficult},
                                       {6, 25, 50, 256, 32, 0}),
                  Status::Ok);
        return bed.At(*result, 0, 0, 0);
    };
    for (const uint32_t job : {167u, 338u}) {
        SCOPED_TRACE(job);
        EXPECT_EQ(judge(job, 1), 0);
        EXPECT_EQ(judge(job, 0), 1);
        EXPECT_EQ(judge(job, 0), 0);
    }
}

TEST(FrameRateJobs, RefuseNumbersWithoutSense) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface film = bed.Film(0, 0), field = bed.Field(8), small = bed.Field(16);
    const OwnedSurface *const f = &film, *const v = &field;
    EXPECT_EQ(bed.Run(161, {v, v, v, v}, {40, Bits(2)}), Status::Failed);
    EXPECT_EQ(bed.Run(161, {v, v, v, v}, {7, Bits(std::nanf(""))}), Status::Failed);
    EXPECT_EQ(bed.Run(161, {v, v, v, &small}, {7, Bits(2)}), Status::Failed);
    EXPECT_EQ(bed.Run(167, {v, v, v, v, v, v, v, v, v, v, v, v}, {256, 32, 6, 7, Bits(2), 0, 50}),
              Status::Failed);
    EXPECT_EQ(bed.Run(166, {f, f, v, v, v, v, v, v, f, v}, {1, 1, 0, 0, 0, Bits(0.5f)}), Status::Failed);
    EXPECT_EQ(bed.Run(339, {f, f, v, v, v, v, v, v, v, v}, {8, 1, 1, 0, Bits(0.5f), 0}), Status::Failed);
}

TEST(FrameRateJobs, HalveAPicture) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface film = bed.Dull(90, 90), half = bed.Target(bed.kWidth / 2, bed.kHeight / 2);
    ASSERT_EQ(bed.Run(152, {&film, &half}), Status::Ok);
    EXPECT_EQ(bed.At(*half, 0, bed.kWidth / 2 - 1, bed.kHeight / 2 - 1), 90);
}

TEST(FrameRateJobs, BlurAPicture) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface lines = bed.Paint([](uint32_t x, uint32_t) { return x % 2 == 0 ? 100 : 140; },
                                         [](uint32_t, uint32_t) {
                                             return std::pair{128, 128};
                                         });
    const OwnedSurface older = bed.Target(), newer = bed.Target();
    ASSERT_EQ(bed.Run(160, {&older, &lines}), Status::Ok);
    ASSERT_EQ(bed.Run(335, {&lines, &newer}), Status::Ok);
    for (const OwnedSurface* const blurred : {&older, &newer})
        EXPECT_NEAR(bed.At(**blurred, 0, 101, 60), 120, 10);
}

TEST(FrameRateJobs, CountAndCompareLevelsByZone) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface dark = bed.Dull(20, 60), bright = bed.Dull(150, 200);
    const OwnedSurface counts = bed.Zeros(9 * 256, 1), before = bed.Zeros(9 * 256, 1),
                       result = bed.Zeros(64, 1);
    const OwnedSurface values[] = {bed.Zeros(64, 1), bed.Zeros(64, 1)};
    size_t turn = 0;
    const auto show = [&](const OwnedSurface& picture) {
        EXPECT_EQ(bed.Run(341, {&picture, &counts}, {3}), Status::Ok);
        turn = 1 - turn;
        EXPECT_EQ(bed.Run(340, {&before, &counts, &values[turn], &values[1 - turn], &result}, {256, 3, 3}),
                  Status::Ok);
        return bed.NumberIn(result);
    };
    show(dark);
    EXPECT_LT(show(dark), 0.5f);
    EXPECT_GE(show(bright), 0.5f);
    for (const uint32_t zones : {0u, 4u, 0x10000u}) {
        EXPECT_EQ(bed.Run(341, {&dark, &counts}, {zones}), Status::Failed);
        EXPECT_EQ(bed.Run(340, {&before, &counts, &values[0], &values[1], &result}, {256, 3, zones}),
                  Status::Failed);
    }
}

TEST(FrameRateJobs, TellWhereASceneEnds) {
    FilmBed bed(sim::kChip130);
    const OwnedSurface dark = bed.Dull(20, 60), bright = bed.Dull(150, 200);
    const OwnedSurface counts = bed.Zeros(2304, 1), before = bed.Zeros(2304, 1), result = bed.Zeros(3, 1);
    const OwnedSurface summaries[] = {bed.Zeros(3, 1), bed.Zeros(3, 1)};
    size_t turn = 0;
    const auto show = [&](const OwnedSurface& picture) {
        EXPECT_EQ(FillSurface(*counts, 0), Status::Ok);
        EXPECT_EQ(bed.Run(158, {&counts, &picture}), Status::Ok);
        turn = 1 - turn;
        EXPECT_EQ(bed.Run(159, {&counts, &before, &summaries[turn], &summaries[1 - turn], &result}),
                  Status::Ok);
        return bed.NumberIn(result);
    };
    show(dark);
    EXPECT_EQ(show(dark), 0);
    EXPECT_EQ(show(bright), 1);
}

}  // namespace
}  // namespace mmd::frame_rate_jobs_test
