#include "videoproc/features/enhance/denoiser.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "gpu/surface_lock.h"
#include "programs/block_search.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/field_bed.h"
#include "videoproc/features/enhance/fields/deint_stage.h"
#include "videoproc/features/enhance/temporal_blend.h"
#include "videoproc/features/film_noise.h"

namespace mmd::denoiser_test {
namespace {

constexpr size_t kLumaPlane = 0;  // of NV12 pictures
constexpr float kIdentical = 99;  // `Psnr` of equal pictures, in dB

constexpr uint32_t kWidth = 132, kHeight = 96;
constexpr DenoiseSettings kUsual{.isOn = true, .level = 0.64f};

// The denoiser averages static parts of a picture with the pictures before. It returns null, or leaves fields
// as they are, if there is nothing to compare with.

/// Makes noisy test videos.
struct DenoiserBed : FieldBed {
    using FieldBed::FieldBed;

    /// Adds random noise to both planes. `strength`: its standard deviation, in 8-bit steps.
    void AddNoise(const VideoSurface& picture, float strength = 4) {
        std::normal_distribution<float> noise;  // with a standard deviation of 1
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < picture.GetHeight() >> plane; ++y)
                for (std::byte& value : Row(picture, plane, y).first(picture.GetWidth()))
                    value = std::byte(std::clamp(
                        std::to_integer<int>(value) + int(std::lround(strength * noise(random))), 0, 255));
    }
    /// A noisy progressive picture of the scene, through which a square may move.
    OwnedSurface Noisy(int time, bool isMoving, float strength = 4, uint32_t width = kWidth) {
        OwnedSurface picture = Film(width, kHeight, {time, time}, isMoving);
        AddNoise(*picture, strength);
        return picture;
    }

    /// A grey picture of a part of a scene. `scene(x, y)` returns its luma; the first pixel shows `left`,
    /// `top`.
    template <typename Scene>
    OwnedSurface View(uint32_t width, uint32_t height, const Scene& scene, float left, float top) {
        OwnedSurface picture = Make(width, height, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x)
                Row(*picture, kLumaPlane, y)[x] =
                    std::byte(std::lround(scene(static_cast<float>(x) + left, static_cast<float>(y) + top)));
        return picture;
    }

    std::mt19937 random{7};
};

struct DenoiserOnEachGpu : testing::TestWithParam<sim::Chip> {
    DenoiserBed bed{GetParam()};
    Denoiser denoiser{bed.device};
};
INSTANTIATE_TEST_SUITE_P(Gpus, DenoiserOnEachGpu,
                         testing::Values(sim::kChip110, sim::kChip130, sim::kChip141, sim::kChip143));

TEST_P(DenoiserOnEachGpu, LeavesLessNoiseInStaticScenesWithHigherLevels) {
    const OwnedSurface truth = bed.Film(kWidth, kHeight, {0, 0}, /*isMoving=*/false);
    // Level 0 may leave the noise as it is. The usual level, 0.64, and the highest one remove at least 1.5
    // dB, and each level more than the one before.
    float last = 0;  // PSNR of the last level against the clean picture, in dB
    for (const float level : {0.0f, 0.64f, 1.0f}) {
        denoiser.Restart();
        float noisy = 0, denoised = 0;
        for (int i = 0; i < 30; ++i) {
            const OwnedSurface picture = bed.Noisy(i, /*isMoving=*/false);
            VideoSurface* const result = denoiser.DenoiseFrame(*picture, {.isOn = true, .level = level});
            EXPECT_EQ(result != nullptr, i != 0);  // the first picture has none to compare with
            noisy = bed.Psnr(*picture, *truth);
            if (result) denoised = bed.Psnr(*result, *truth);
        }
        EXPECT_GT(denoised, std::max(last, noisy - 0.1f)) << level;
        last = denoised + 0.1f;  // the next level must be better by more than that
        EXPECT_GT(denoised, noisy + (level > 0 ? 1.5f : -0.1f));
    }
}

TEST_P(DenoiserOnEachGpu, RemovesStrongNoiseButLeavesCleanPansUnchanged) {
    // A picture of the static scene, moved to the left by `way` pixels.
    const auto shoot = [&](int way) {
        OwnedSurface picture = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        for (int plane = 0; plane < 2; ++plane)
            for (int y = 0; y < static_cast<int>(kHeight) >> plane; ++y)
                for (int x = 0; x < static_cast<int>(kWidth); ++x)
                    bed.Row(*picture, static_cast<size_t>(plane),
                            static_cast<uint32_t>(y))[static_cast<size_t>(x)] =
                        FieldBed::SceneAt(plane, x + way, y, /*time=*/0, /*isMoving=*/false);
        return picture;
    };
    // Denoises a pan, and returns by how many dB the last picture's PSNR against the clean one rises.
    // `speed`: pixels from picture to picture.
    const auto gainOf = [&](float noise, int speed) {
        denoiser.Restart();
        float gain = 0;
        for (int i = 0; i < 9; ++i) {
            const OwnedSurface truth = shoot(speed * i), picture = shoot(speed * i);
            if (noise > 0) bed.AddNoise(*picture, noise);
            if (VideoSurface* const denoised = denoiser.DenoiseFrame(*picture, kUsual))
                gain = bed.Psnr(*denoised, *truth) - bed.Psnr(*picture, *truth);
        }
        return gain;
    };
    EXPECT_GT(gainOf(/*noise=*/11, /*speed=*/0), 4);  // dB
    EXPECT_EQ(gainOf(/*noise=*/0, /*speed=*/2), 0);
}

/// Two takes of the same place look alike in many regions, so the cut is hard to notice.
TEST(Denoiser, DoesNotMixPicturesAcrossASceneCut) {
    constexpr uint32_t kAcross = 640, kDown = 360;
    constexpr int kCut = 5;  // the first picture of the second take
    const auto place = [](float x, float y) {
        return 40 + 50 * FilmNoise(x / 60, y / 60) + 40 * FilmNoise(x / 3, y / 3);
    };
    DenoiserBed bed(sim::kChip130);
    Denoiser denoiser(bed.device);
    for (int time = 0; time <= kCut; ++time) {
        // The camera pans by 3 pixels for each picture. The second take shows a part 700 pixels farther
        // right.
        const float x = 3 * static_cast<float>(time) + (time == kCut ? 700.0f : 0.0f);
        const OwnedSurface truth = bed.View(kAcross, kDown, place, x, 0),
                           noisy = bed.View(kAcross, kDown, place, x, 0);
        bed.AddNoise(*noisy, 2);
        const VideoSurface* const denoised = denoiser.DenoiseFrame(*noisy, kUsual);
        if (time < kCut) continue;
        // The first picture after the cut must be no worse than without denoising.
        ASSERT_TRUE(denoised);
        EXPECT_GT(bed.Psnr(*denoised, *truth), bed.Psnr(*noisy, *truth) - 0.1f);
    }
}

TEST_P(DenoiserOnEachGpu, ReducesNoiseInMovingScenesAndRestartsWhenTheSizeChanges) {
    OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const SurfaceRect all = WholeRect(*target);
    for (int i = 0; i < 5; ++i) {
        const OwnedSurface picture = bed.Noisy(i, /*isMoving=*/true);
        const OwnedSurface truth = bed.Film(kWidth, kHeight, {i, i}, /*isMoving=*/true);
        const Status status = denoiser.DenoiseFrame(*target, all, *picture, all, kUsual);
        EXPECT_EQ(status, i == 0 ? Status::NotSupported : Status::Ok);  // the first one has no history
        if (i < 2) continue;
        EXPECT_GT(bed.Psnr(*target, *truth), bed.Psnr(*picture, *truth));
    }
    // A picture of another size has no history, so it isn't denoised. Neither is the first one after the
    // denoiser was off.
    const OwnedSurface wide = bed.Noisy(0, /*isMoving=*/false, /*strength=*/4, /*width=*/200);
    EXPECT_EQ(denoiser.DenoiseFrame(*wide, kUsual), nullptr);
    ASSERT_TRUE(denoiser.DenoiseFrame(*wide, kUsual));
    // Averaged with itself, a picture stays the same.
    EXPECT_EQ(bed.Psnr(*denoiser.DenoiseFrame(*wide, kUsual), *wide), kIdentical);
    EXPECT_EQ(denoiser.DenoiseFrame(*wide, {}), nullptr);
    EXPECT_EQ(denoiser.DenoiseFrame(*wide, kUsual), nullptr);
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST_P(DenoiserOnEachGpu, ImprovesDeinterlacedVideoByDenoisingItsFields) {
    const OwnedSurface truth = bed.Film(kWidth, kHeight, {0, 0}, /*isMoving=*/false);
    std::array<OwnedSurface, 8> pictures;
    for (OwnedSurface& picture : pictures) picture = bed.Noisy(0, /*isMoving=*/false, /*strength=*/2);
    DeintStage stage(bed.device);
    const OwnedSurface frame = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    // Deinterlaces the present field, and returns the PSNR against the clean picture, in dB.
    const auto deinterlace = [&](const FieldWindow& window) {
        stage.Restart();
        EXPECT_EQ(stage.Deinterlace(DeintMode::MA2, *frame, window), Status::Ok);
        return bed.Psnr(*frame, *truth);
    };
    // Some players show only one field of each picture. Denoising raises the PSNR of deinterlaced frames by 1
    // dB.
    for (const std::vector<bool>& shown : {std::vector{false, true}, {false}, {true}}) {
        denoiser.Restart();
        size_t calls = 0;
        for (size_t i = 1; i + 1 < pictures.size(); ++i)
            for (const bool isOdd : shown) {
                const FieldWindow window = FieldBed::Around(
                    {pictures[i - 1].get(), pictures[i].get(), pictures[i + 1].get()}, isOdd);
                FieldWindow denoised = window;
                EXPECT_EQ(denoiser.DenoiseFields(denoised, kUsual), Status::Ok);
                // The fields of the first two pictures only become the history.
                EXPECT_EQ(denoised.fields != window.fields, ++calls > 2 * shown.size());
                if (i < 6) continue;  // noise shrinks with each picture that is averaged
                EXPECT_GT(deinterlace(denoised), deinterlace(window) + 1);
            }
    }
    // After skipped pictures, the fields stay as they are.
    FieldWindow window =
        FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, /*isOdd=*/true);
    const FieldWindow before = window;
    EXPECT_EQ(denoiser.DenoiseFields(window, kUsual), Status::Ok);
    EXPECT_EQ(window.fields, before.fields);
}

/// Each field lacks the lines of the other one, so fine texture that moves looks different in each of them.
/// The denoiser mustn't take that for noise.
TEST_P(DenoiserOnEachGpu, KeepsFineTextureOfInterlacedPans) {
    constexpr uint32_t kAcross = 320, kDown = 180;
    constexpr double kInvisible = 0.7 * kAcross * kDown / 2;  // squared errors of a field, 0.7 for each pixel
    const auto bark = [](float x, float y) {
        return 60 + 40 * FilmNoise(x / 60, y / 60) + 30 * FilmNoise(x / 1.5f, y / 1.5f);
    };
    for (const float noise : {0.0f, 2.0f}) {
        denoiser.Restart();
        std::array<OwnedSurface, 3> truths, pictures;
        for (int time = 0; time < 9; ++time) {
            std::ranges::rotate(truths, truths.begin() + 1);
            std::ranges::rotate(pictures, pictures.begin() + 1);
            // The camera pans by 1.35 pixels to the right and 0.4 down for each picture.
            const auto elapsed = static_cast<float>(time);  // pictures
            for (auto* const video : {&truths, &pictures})
                video->back() = bed.View(kAcross, kDown, bark, 1.35f * elapsed, 0.4f * elapsed);
            if (noise > 0) bed.AddNoise(*pictures.back(), noise);
            for (const bool isOdd : {false, true}) {
                if (!pictures[0]) continue;
                FieldWindow window =
                    FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd);
                EXPECT_EQ(denoiser.DenoiseFields(window, kUsual), Status::Ok);
                if (time < 6) continue;        // the filter has reached its full effect by then
                double before = 0, after = 0;  // squared errors without and with denoising
                for (uint32_t y = 0; y < kDown / 2; ++y)
                    for (uint32_t x = 0; x < kAcross; ++x) {
                        const uint32_t line = 2 * y + uint32_t(isOdd);
                        const int truth = bed.At(*truths[1], kLumaPlane, x, line);
                        before += std::pow(bed.At(*pictures[1], kLumaPlane, x, line) - truth, 2);
                        after += std::pow(bed.At(window.At(0)->Surface(), kLumaPlane, x, y) - truth, 2);
                    }
                EXPECT_LE(after, 1.1 * before + kInvisible) << "noise " << noise << ", picture " << time;
            }
        }
    }
}

/// The picture is static random texture, whose lines all differ. Denoised fields must have exactly their own
/// lines.
TEST_P(DenoiserOnEachGpu, NeverMixesTopAndBottomFields) {
    const OwnedSurface picture = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    uint32_t random = 1;
    for (uint32_t y = 0; y < kHeight; ++y)
        for (std::byte& pixel : bed.Row(*picture, kLumaPlane, y)) {
            random = random * 1664525 + 1013904223;
            pixel = std::byte(100 + (random >> 24) % 24);
        }
    for (size_t field = 0; field < 8; ++field) {
        const FieldWindow window =
            FieldBed::Around({picture.get(), picture.get(), picture.get()}, field % 2 != 0);
        FieldWindow denoised = window;
        EXPECT_EQ(denoiser.DenoiseFields(denoised, kUsual), Status::Ok);
        if (denoised.fields == window.fields) continue;  // the first fields only become the history
        int differences = 0;
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                differences += bed.At(denoised.At(0)->Surface(), kLumaPlane, x, y) !=
                               bed.At(*picture, kLumaPlane, x, 2 * y + uint32_t(field % 2));
        EXPECT_EQ(differences, 0) << "field " << field;
    }
}

/// The host refuses some call while the tenth field is denoised. Later fields must still have the luma of
/// their own lines.
TEST_P(DenoiserOnEachGpu, DoesNotMixTopAndBottomFieldsAfterAFailedCall) {
    constexpr size_t kFailing = 9;                               // the field in which a call fails
    constexpr std::array kLines{std::byte{60}, std::byte{180}};  // luma of even and odd lines
    std::array<OwnedSurface, 3> pictures;
    for (OwnedSurface& picture : pictures) {
        picture = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::fill(bed.Row(*picture, kLumaPlane, y), kLines[y % 2]);
    }
    for (int refused = 0; refused < 8; ++refused) {  // calls in that field that succeed before
        denoiser.Restart();
        int replaced = 0;
        for (size_t field = 0; field < 20; ++field) {
            if (field > 0 && field % 2 == 0) std::ranges::rotate(pictures, pictures.begin() + 1);
            const FieldWindow window =
                FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, field % 2 != 0);
            FieldWindow denoised = window;
            if (field == kFailing)
                bed.bed.faults.Fail(sim::Callback::QueryContextInfo, /*times=*/1, /*after=*/refused);
            denoiser.DenoiseFields(denoised, kUsual);
            bed.bed.faults = {};
            if (denoised.fields == window.fields) continue;
            ++replaced;
            EXPECT_EQ(bed.At(denoised.At(0)->Surface(), kLumaPlane, 20, 20), int(kLines[field % 2]))
                << "call " << refused << " failed, field " << field;
        }
        // Four fields have to follow each other before one is replaced, at the start and after the failure.
        EXPECT_GE(replaced, 11) << "call " << refused << " failed; too few fields were denoised";
    }
}

TEST(Denoiser, GivesIdenticalPicturesByComputeKernelsAndByPixelShaders) {
    constexpr uint32_t kOddWidth = 134;  // the last group of four pixels in a row is incomplete
    std::array<std::vector<std::vector<std::byte>>, 2>
        made;  // planes of all output, by shaders and by kernels
    // This GPU has both kinds of programs, and a setting chooses between them.
    for (size_t byKernels = 0; byKernels < made.size(); ++byKernels) {
        DenoiserBed bed(sim::HostDescription{.chip = sim::kChip120,
                                             .settings = {{"EnableOCLShaders", byKernels != 0 ? "1" : "0"}}});
        Denoiser frames(bed.device), fields(bed.device);
        std::array<OwnedSurface, 3> pictures;
        // Denoises a video as progressive frames, and by another denoiser as fields.
        for (int i = 0; i < 12; ++i) {
            std::ranges::rotate(pictures, pictures.begin() + 1);
            pictures[2] = bed.Noisy(i, /*isMoving=*/true, /*strength=*/4, kOddWidth);
            const auto keep = [&](VideoSurface* denoised) {
                for (size_t plane = 0; denoised && plane < 2; ++plane)
                    made[byKernels].push_back(bed.BytesOf(*denoised, plane));
            };
            keep(frames.DenoiseFrame(*pictures[2], kUsual));
            for (const bool isOdd : {false, true}) {
                if (!pictures[0]) continue;
                FieldWindow window =
                    FieldBed::Around({pictures[0].get(), pictures[1].get(), pictures[2].get()}, isOdd);
                EXPECT_EQ(fields.DenoiseFields(window, kUsual), Status::Ok);
                if (i > 6) keep(&window.At(0)->Surface());  // all fields are denoised by then
            }
        }
    }
    EXPECT_GT(made[0].size(), 30u);  // 11 frames and 10 fields have two planes each
    EXPECT_TRUE(made[0] == made[1]);
}

/// Protected video must not get into memory that the CPU can read.
TEST(Denoiser, NeverMixesProtectedAndUnprotectedPictures) {
    DenoiserBed bed(sim::kChip130);
    Denoiser denoiser(bed.device);
    const OwnedSurface picture = bed.Noisy(0, /*isMoving=*/false);
    std::array<OwnedSurface, 3> secret;
    for (OwnedSurface& copy : secret) {
        ASSERT_EQ(CreateSurface(bed.device, copy, kWidth, kHeight, SurfaceFormat::NV12,
                                {.flags = SurfaceRequest::kProtected}),
                  Status::Ok);
        ASSERT_EQ(BlitSurface(*copy, *picture), Status::Ok);
    }
    // The history of an unprotected picture doesn't count for a protected one.
    EXPECT_EQ(denoiser.DenoiseFrame(*picture, kUsual), nullptr);
    EXPECT_EQ(denoiser.DenoiseFrame(*secret[0], kUsual), nullptr);
    VideoSurface* const result = denoiser.DenoiseFrame(*secret[0], kUsual);
    ASSERT_TRUE(result);
    EXPECT_TRUE(result->IsProtected());
    EXPECT_EQ(bed.Psnr(*result, *picture), kIdentical);

    // The same for interlaced video, of which the fifth field is denoised.
    FieldWindow window, denoised;
    for (size_t i = 0; i < 5; ++i) {
        std::ranges::rotate(secret, secret.begin() + (i > 0 && i % 2 == 0));
        window = FieldBed::Around({secret[0].get(), secret[1].get(), secret[2].get()}, i % 2 != 0);
        denoised = window;
        EXPECT_EQ(denoiser.DenoiseFields(denoised, kUsual), Status::Ok);
    }
    EXPECT_NE(denoised.fields, window.fields);  // the denoiser's own surfaces have replaced them
    EXPECT_TRUE(denoised.At(1)->Surface().IsProtected());
}

TEST(Denoiser, ReturnsTheSamePausedPictureAfterBeingSwitchedOffAndOn) {
    DenoiserBed bed(sim::kChip130);
    Denoiser denoiser(bed.device);
    const OwnedSurface first = bed.Noisy(0, /*isMoving=*/false), second = bed.Noisy(1, /*isMoving=*/false),
                       before = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    denoiser.DenoiseFrame(*first, kUsual);
    VideoSurface* const denoised = denoiser.DenoiseFrame(*second, kUsual);
    ASSERT_TRUE(denoised);
    ASSERT_EQ(BlitSurface(*before, *denoised), Status::Ok);
    // The paused picture is drawn again, first without denoising.
    EXPECT_FALSE(denoiser.DenoiseFrame(*second, {}, /*isRepeated=*/true));
    VideoSurface* const again = denoiser.DenoiseFrame(*second, kUsual, /*isRepeated=*/true);
    ASSERT_TRUE(again);
    EXPECT_EQ(bed.Psnr(*again, *before), kIdentical);
}

TEST(Denoiser, ForgetsTheMeasuredNoiseWhenSwitchedOff) {
    DenoiserBed bed(sim::kChip130);
    Denoiser denoiser(bed.device), other(bed.device);
    // Denoises a picture of a moving scene with this much noise, in 8-bit steps.
    const auto show = [&](Denoiser& shown, int time, float noise, const DenoiseSettings& settings) {
        shown.DenoiseFrame(*bed.Noisy(time, /*isMoving=*/true, noise), settings);
    };
    constexpr DenoiseSettings kMeasured{.isOn = true, .measures = true, .level = 0.64f};
    constexpr float kNoisy = 20, kClean = 0;
    // `denoiser` has seen a noisy video before it was off, `other` hasn't. Then both see the same clean
    // video.
    for (int i = 0; i < 4; ++i) show(denoiser, i, kNoisy, kMeasured);
    show(denoiser, 4, kClean, {});  // off
    for (int i = 5; i < 9; ++i) {
        show(denoiser, i, kClean, kMeasured);
        show(other, i, kClean, kMeasured);
    }
    EXPECT_EQ(denoiser.NoiseLevel(), other.NoiseLevel());
}

TEST(NoiseEstimator, MeasuresNoiseIndependentlyOfMotion) {
    DenoiserBed bed(sim::kChip130);
    NoiseEstimator noise(bed.device);
    std::vector<float> levels;  // the estimated strengths of denoising, one for each video
    constexpr int kPictures = 24;
    // Measured noise asks for a strength from 0.32 (none) to 1 (3 steps). The estimate starts with 0, and
    // moves by 2 / 11 of the way to it with each measurement, of which the third picture brings the first.
    // `part` is how much of the way is done after the last picture.
    const float part = 1 - std::pow(9.0f / 11, kPictures - 2.0f);
    for (const float strength : {0.0f, 1.5f, 3.0f, 0.0f}) {  // of the noise, in 8-bit steps
        noise.Restart();
        for (int i = 0; i < kPictures; ++i) {
            const OwnedSurface picture = bed.Noisy(i, /*isMoving=*/true, strength);
            EXPECT_EQ(noise.Measure(*picture->MainPlane()), Status::Ok);
            EXPECT_EQ(noise.Level().has_value(), i > 1);
            EXPECT_EQ(noise.GetLevelBuffer() != nullptr, i > 0);
            if (i == 2) {
                // The first measurement: 2 / 11 of 1 for the noisiest video, and of 0.32 for the others.
                EXPECT_NEAR(noise.Level().value_or(0), levels.size() == 2 ? 0.1818f : 0.0582f, 0.02f);
            }
            // Measurements of a late GPU aren't lost.
            if (i == 10) bed.bed.gpu.Hold();
            if (i == 11) bed.bed.gpu.Release();
        }
        levels.push_back(noise.Level().value_or(0));
    }
    EXPECT_NEAR(levels[0], 0.32f * part, 1e-4f) << "of a clean video in which things move";
    EXPECT_GT(levels[1], levels[0] + 0.02f);
    EXPECT_NEAR(levels[2], part, 0.05f);
    EXPECT_EQ(levels[3], levels[0]);
}

TEST(MotionCompensatedDenoiser, LeavesLessNoiseWithHigherLevels) {
    DenoiserBed bed(sim::kChip130);
    const OwnedSurface truth = bed.Film(kWidth, kHeight, {0, 0}, /*isMoving=*/false);
    const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    OwnedSurface vectors;  // all zero: nothing has moved
    ASSERT_EQ(EnsureSurface(bed.device, vectors, 64, 1, SurfaceFormat::XRGB8888, false), Status::Ok);
    const BlockMotion motion{
        .vectors = *vectors->MainPlane(), .blocksAcross = 4, .last = *target->MainPlane()};
    float last = 0;  // PSNR of the last level, in dB
    for (const float level : {0.0f, 0.1f, 0.5f, 1.0f}) {
        BlockDenoiser denoiser(bed.device);
        for (int i = 0; i < 12; ++i)
            EXPECT_EQ(denoiser.Denoise(*target, *bed.Noisy(0, /*isMoving=*/false), FindBlockWeights(level),
                                       &motion),
                      Status::Ok);
        const float likeness = bed.Psnr(*target, *truth);
        EXPECT_GT(likeness, last + 1) << level;
        last = likeness;
    }
    // Without motion vectors, pictures are copied.
    const OwnedSurface picture = bed.Noisy(0, /*isMoving=*/false);
    EXPECT_EQ(BlockDenoiser(bed.device).Denoise(*target, *picture, FindBlockWeights(/*level=*/1), nullptr),
              Status::Ok);
    EXPECT_EQ(bed.Psnr(*target, *picture), kIdentical);
    EXPECT_TRUE(bed.bed.gpu.TakeFaults().empty());
}

TEST(MotionCompensatedDenoiser, LeavesCleanVideoUnchangedSoonAfterNoisyVideo) {
    DenoiserBed bed(sim::kChip120);
    const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    OwnedSurface vectors;  // all zero: nothing has moved
    ASSERT_EQ(EnsureSurface(bed.device, vectors, 64, 1, SurfaceFormat::XRGB8888, false), Status::Ok);
    const BlockMotion motion{
        .vectors = *vectors->MainPlane(), .blocksAcross = 4, .last = *target->MainPlane()};
    BlockDenoiser denoiser(bed.device);
    // Denoises a picture, and returns how similar the result is to it: the PSNR in dB.
    const auto show = [&](VideoSurface& picture) {
        EXPECT_EQ(denoiser.Denoise(*target, picture, FindBlockWeights(/*level=*/1), &motion), Status::Ok);
        return bed.Psnr(*target, picture);
    };
    for (int i = 0; i < 12; ++i) show(*bed.Noisy(0, /*isMoving=*/false));  // until the full effect
    const OwnedSurface clean = bed.Film(kWidth, kHeight, {0, 0}, /*isMoving=*/false);
    show(*clean);                                                  // may still be mixed with noise
    for (int i = 0; i < 6; ++i) EXPECT_GT(show(*clean), 50) << i;  // dB: hardly any change
}

constexpr uint32_t kBlocksAcross = 9;

/// The result of a motion search in which all blocks have moved by `way`, in half pixels.
OwnedSurface MakeMotionVectors(DenoiserBed& bed, const std::array<int32_t, 2>& way) {
    constexpr size_t kBlocksDown = 6;
    const std::vector<programs::BlockVector> blocks(kBlocksAcross * kBlocksDown, {.vector = way});
    const auto bytes = std::as_bytes(std::span(blocks));
    OwnedSurface vectors;
    EXPECT_EQ(CreateSurface(bed.device, vectors, static_cast<uint32_t>(bytes.size() / 4), 1,
                            SurfaceFormat::XRGB8888, {.heapType = HeapType::Dynamic}),
              Status::Ok);
    EXPECT_EQ(WriteBytes(*vectors, bytes), Status::Ok);
    return vectors;
}

/// A meadow in a slow pan. It moves by fractions of a pixel, while the motion search finds half pixels only.
TEST(MotionCompensatedDenoiser, KeepsFineTextureInSlowPans) {
    DenoiserBed bed(sim::kChip120);
    const auto meadow = [](float x, float y) {
        float value = 120;
        for (int wave = 0; wave < 24; ++wave) {
            const float length = 0.3f + 0.11f * static_cast<float>(wave),
                        angle = 2.4f * static_cast<float>(wave);
            value += 3 * std::sin(length * (std::cos(angle) * x + std::sin(angle) * y) + angle * angle);
        }
        return std::clamp(value, 0.0f, 255.0f);
    };
    // The camera moves by 1.3 pixels to the right and 0.6 down, which the search rounds to 3 and 1 half
    // pixels.
    const OwnedSurface vectors = MakeMotionVectors(bed, {3, 1});
    const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const BlockMotion motion{
        .vectors = *vectors->MainPlane(), .blocksAcross = kBlocksAcross, .last = *target->MainPlane()};
    BlockDenoiser denoiser(bed.device);
    float gain = 0;  // of the PSNR by denoising, in dB, for the last picture
    for (int time = 0; time < 8; ++time) {
        const auto elapsed = static_cast<float>(time);  // pictures
        const OwnedSurface truth = bed.View(kWidth, kHeight, meadow, 1.3f * elapsed, 0.6f * elapsed),
                           noisy = bed.View(kWidth, kHeight, meadow, 1.3f * elapsed, 0.6f * elapsed);
        bed.AddNoise(*noisy);
        ASSERT_EQ(denoiser.Denoise(*target, *noisy, FindBlockWeights(/*level=*/1), &motion), Status::Ok);
        gain = bed.Psnr(*target, *truth) - bed.Psnr(*noisy, *truth);
    }
    // The texture can hardly be told from noise, so up to 3 dB may be lost. Only the last picture counts: by
    // then, errors of the earlier ones have added up.
    EXPECT_GT(gain, -3);
}

/// In smooth noisy regions, a motion search may return any vector, also one that leads outside the picture.
TEST(MotionCompensatedDenoiser, RemovesNoiseEvenIfVectorsLeadOutsideThePicture) {
    DenoiserBed bed(sim::kChip120);
    // All vectors lead up by the whole height of the picture.
    const OwnedSurface vectors = MakeMotionVectors(bed, {0, -2 * int32_t{kHeight}});
    const auto sky = [](float, float y) { return 100 + y / 2; };
    const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12),
                       truth = bed.View(kWidth, kHeight, sky, /*left=*/0, /*top=*/0);
    const BlockMotion motion{
        .vectors = *vectors->MainPlane(), .blocksAcross = kBlocksAcross, .last = *target->MainPlane()};
    BlockDenoiser denoiser(bed.device);
    float gain = 0;  // of the PSNR by denoising, in dB, for the last picture
    for (int time = 0; time < 12; ++time) {
        const OwnedSurface noisy = bed.View(kWidth, kHeight, sky, /*left=*/0, /*top=*/0);
        bed.AddNoise(*noisy);
        ASSERT_EQ(denoiser.Denoise(*target, *noisy, FindBlockWeights(/*level=*/1), &motion), Status::Ok);
        gain = bed.Psnr(*target, *truth) - bed.Psnr(*noisy, *truth);
    }
    // The mean of all twelve pictures would have 10 * log10(12) = 10.8 dB less noise.
    EXPECT_GT(gain, 7);
}

TEST(LcdOverdriveBlend, BlendsEachPictureWithThePreviousOnes) {
    FieldBed bed(sim::kChip110);
    TemporalBlend blend(bed.device);
    // Blends a grey picture with the last ones, and returns the result. The new one has a weight of a
    // quarter.
    const auto show = [&](uint32_t value, uint32_t width) {
        const OwnedSurface picture = bed.Make(width, 16, SurfaceFormat::XRGB8888);
        EXPECT_EQ(FillSurface(*picture, value * 0x010101), Status::Ok);
        EXPECT_EQ(blend.Blend(*picture, 0.25f), Status::Ok);
        return bed.At(*picture, 0, 4, 8);
    };
    EXPECT_EQ(show(200, 32), 200);
    EXPECT_EQ(show(100, 32), 175);       // 0.75 * 200 + 0.25 * 100
    EXPECT_NEAR(show(100, 32), 156, 1);  // 0.75 * 175 + 0.25 * 100
    EXPECT_EQ(show(100, 64), 100);       // another size begins anew
    blend.Restart();
    EXPECT_EQ(show(40, 64), 40);
}

}  // namespace
}  // namespace mmd::denoiser_test
