#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "frontend/shader_test.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/jobs/job_bed.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::blit_jobs_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kWidth = 64, kHeight = 32;

struct BlitJobBed : JobBed<PictureBed> {
    using JobBed::JobBed;

    /// Makes a surface whose bytes all have this value.
    OwnedSurface PaintAll(SurfaceFormat format, int value, uint32_t width = kWidth,
                          uint32_t height = kHeight) {
        OwnedSurface surface = Make(width, height, format);
        for (size_t plane = 0; FindPlane(*surface, plane); ++plane)
            for (uint32_t y = 0; y < FindPlane(*surface, plane)->height; ++y)
                std::ranges::fill(Row(*surface, plane, y), std::byte(value));
        return surface;
    }
    /// Converts the semi-planar picture to the planar format YV12.
    OwnedSurface Divide(const VideoSurface& picture) {
        OwnedSurface planes = Make(kWidth, kHeight, YV12);
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::copy(Row(picture, 0, y), Row(*planes, 0, y).begin());
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            for (uint32_t x = 0; x < kWidth / 2; ++x)
                for (const uint32_t part : {0u, 1u})
                    Row(*planes, 2 - part, y)[x] = Row(picture, 1, y)[2 * x + part];
        return planes;
    }
};

uint32_t Word(float value) { return std::bit_cast<uint32_t>(value); }

// Many jobs have a list of parameters that begins with the rectangles to read and to write. Each has top,
// bottom, left and right as floats, and a reserved value. Then come:
constexpr size_t kBottom = 1, kRight = 3;      // offsets in a rectangle
constexpr size_t kSecondRect = 5;              // offset of the rectangle to write
constexpr size_t kRotation = 10, kGamma = 16;  // in degrees; an exponent

constexpr int kUntouched = 7;  ///< the value of all bytes of a target before a job

// With the setting `EnableOCLShaders`, older GPUs prefer compute kernels to shaders.

/// The picture keeps its size, and a larger target keeps its contents around it.
TEST(VideoConversionJobs, ConvertPicturesWithoutScalingThem) {
    BlitJobBed bed(sim::kChip120);
    const OwnedSurface video = bed.MakeNv12(kWidth, kHeight), planes = bed.Divide(*video);
    for (const auto& [job, source] :
         {std::pair{jobs::kNv12ToAyuv, video.get()}, {jobs::kYv12ToAyuv, planes.get()}})
        for (const SurfaceFormat format : {AYUV8888, XRGB8888}) {
            SCOPED_TRACE(job);
            const OwnedSurface target = bed.PaintAll(format, kUntouched, kWidth + 16, kHeight + 16);
            ASSERT_EQ(bed.Run(job, {target.get(), source}), Status::Ok);
            for (const uint32_t y : {0u, 9u, kHeight - 1})
                // Luma is the third byte of AYUV.
                for (const uint32_t x : {0u, 21u, kWidth - 1})
                    EXPECT_EQ(bed.At(*target, 0, 4 * x + 2, y), bed.At(*video, 0, x, y)) << x << ' ' << y;
            // V and U, interpolated between four samples.
            for (const uint32_t part : {0u, 1u})
                EXPECT_NEAR(bed.At(*target, 0, 4 * 21 + part, 9),
                            PictureBed::WaveAt(2 - static_cast<int>(part), 21, 9), 3);
            EXPECT_EQ(bed.At(*target, 0, 4 * kWidth + 2, 9), kUntouched);
            EXPECT_EQ(bed.At(*target, 0, 2, kHeight), kUntouched);
        }

    // This job converts only chroma to separate planes.
    const OwnedSurface divided = bed.PaintAll(YV12, kUntouched);
    ASSERT_EQ(bed.Run(jobs::kNv12ToYv12Chroma, {divided.get(), video.get()}), Status::Ok);
    EXPECT_EQ(bed.At(*divided, 0, 20, 9), kUntouched) << "luma has changed, too";
    for (const size_t plane : {1u, 2u})
        for (uint32_t y = 0; y < kHeight / 2; ++y)
            EXPECT_TRUE(std::ranges::equal(bed.Row(*divided, plane, y).first(kWidth / 2),
                                           bed.Row(*planes, plane, y).first(kWidth / 2)))
                << plane << ' ' << y;

    const OwnedSurface packed = bed.PaintAll(YUY2, kUntouched, kWidth + 16, kHeight);
    ASSERT_EQ(bed.Run(jobs::kNv12ToYuy2, {packed.get(), video.get()}), Status::Ok);
    for (const uint32_t x : {0u, 21u, kWidth - 1})
        EXPECT_EQ(bed.At(*packed, 0, 2 * x, 9), bed.At(*video, 0, x, 9));
    EXPECT_EQ(bed.At(*packed, 0, 2 * kWidth, 9), kUntouched);
    // The target must be YUY2.
    EXPECT_EQ(bed.Run(jobs::kNv12ToYuy2, {planes.get(), video.get()}), Status::Failed);
}

/// An overlay of half the size isn't scaled. The exception is the job that also converts the video to RGB,
/// which scales the overlay to the video's size on older GPUs.
TEST(VideoConversionJobs, BlendAnOverlayOntoVideo) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143}) {
        SCOPED_TRACE(chip.family);
        BlitJobBed bed(chip);
        const OwnedSurface overlay = bed.PaintAll(AYUV8888, 255, kWidth / 2, kHeight / 2);
        for (const auto& [job, format, bytes] :
             {std::tuple{jobs::kOverlayOnNv12, NV12, 1u}, {jobs::kOverlayOnYuy2, YUY2, 2u}}) {
            const OwnedSurface video = bed.PaintAll(format, 80);
            ASSERT_EQ(bed.Run(job, {video.get(), overlay.get()}), Status::Ok);
            // The overlay ends with the pixel (31, 15).
            EXPECT_EQ(bed.At(*video, 0, bytes * 31, 15), 255) << job;
            EXPECT_EQ(bed.At(*video, 0, bytes * 32, 15), 80) << job;
            EXPECT_EQ(bed.At(*video, 0, bytes * 31, 16), 80) << job;
        }
        const OwnedSurface video = bed.PaintAll(NV12, 128),
                           rgb = bed.PaintAll(XRGB8888, kUntouched, kWidth + 8, kHeight);
        // Now an opaque white overlay, over a grey video that is converted to RGB.
        for (uint32_t y = 0; y < overlay->GetHeight(); ++y)
            for (uint32_t x = 0; x < overlay->GetWidth(); ++x)
                std::ranges::copy(std::array{std::byte{128}, std::byte{128}, std::byte{235}, std::byte{255}},
                                  &bed.Row(*overlay, 0, y)[4 * x]);
        std::vector<uint32_t> words(12, Word(1));  // the first one is the gamma, the others are reserved
        ASSERT_EQ(bed.Run(jobs::kToRgbWithOverlay, {rgb.get(), video.get(), overlay.get()}, words),
                  Status::Ok);
        EXPECT_NEAR(bed.At(*rgb, 0, 4 * 30, 14), 255, 1);
        // Outside the unscaled overlay, the video's luma of 128 is (128 - 16) * 255 / 219 = 130 in RGB.
        const bool scalesOverlay = chip.family != 143;
        EXPECT_NEAR(bed.At(*rgb, 0, 4 * 60, 28), scalesOverlay ? 255 : 130, 1);
        // The target is wider than the video. Newer GPUs also change the pixels there.
        EXPECT_EQ(bed.At(*rgb, 0, 4 * kWidth, 9) == kUntouched, scalesOverlay);
    }
}

/// A quarter of one picture is blended with three quarters of the other. The result also replaces the
/// history, which was the last result. Both surfaces are larger than the picture, and keep their other
/// pixels.
TEST(VideoConversionJobs, BlendAPictureWithTheLastResult) {
    BlitJobBed bed(sim::kChip120);
    const OwnedSurface target = bed.PaintAll(XRGB8888, kUntouched, kWidth + 8, kHeight),
                       now = bed.PaintAll(XRGB8888, 100),
                       history = bed.PaintAll(XRGB8888, 200, kWidth, kHeight + 8);
    ASSERT_EQ(bed.Run(jobs::kBlendWithHistory, {target.get(), now.get(), history.get()}, {Word(0.25f)}),
              Status::Ok);
    const int mixed = bed.At(*target, 0, 9, 9);
    // The table of jobs doesn't tell tools which picture gets the share of a quarter.
    EXPECT_TRUE(mixed == 125 || mixed == 175) << mixed;
    EXPECT_EQ(bed.At(*history, 0, 9, 9), mixed);
    EXPECT_EQ(bed.At(*target, 0, 4 * kWidth, 9), kUntouched);
    EXPECT_EQ(bed.At(*history, 0, 9, kHeight), 200);
}

/// The filter has six taps for each of 64 phases. These weights interpolate between the two nearest samples,
/// so at half the width, each pixel is the mean of two.
TEST(VideoConversionJobs, ScaleByTheGivenFilterWeights) {
    BlitJobBed bed(sim::kChip120);
    const OwnedSurface weights = bed.Make(64, 4, X32B32G32R32F), video = bed.MakeNv12(kWidth, kHeight);
    for (const uint32_t row : {0u, 2u})  // the first four taps horizontally, and vertically
        for (uint32_t phase = 0; phase < 64; ++phase) {
            const float second = static_cast<float>(phase) / 64;
            const std::array<float, 4> taps{0, 0, 1 - second,
                                            second};  // the third and fourth tap are nearest
            std::memcpy(&bed.Row(*weights, 0, row)[phase * sizeof(taps)], taps.data(), sizeof(taps));
        }
    const OwnedSurface half = bed.Make(kWidth / 2, kHeight, NV12);
    for (const uint32_t job : {jobs::kScaleLumaByPhases, jobs::kScaleChromaByPhases})
        ASSERT_EQ(bed.Run(job, {half.get(), video.get(), weights.get()}), Status::Ok);
    for (const uint32_t x : {0u, 10u, 30u}) {
        const int luma = bed.At(*video, 0, 2 * x, 9) + bed.At(*video, 0, 2 * x + 1, 9);
        EXPECT_NEAR(2 * bed.At(*half, 0, x, 9), luma, 2);
        const int chroma = bed.At(*video, 1, 2 * x, 9) + bed.At(*video, 1, 2 * x + 2, 9);  // x is even
        EXPECT_NEAR(2 * bed.At(*half, 1, x, 9), chroma, 2);
    }
}

/// Each sample is moved away from its neighbours by a part of the difference: horizontally by 0.5, vertically
/// by 1.
TEST(VideoConversionJobs, SharpenByTheGivenStrengths) {
    BlitJobBed bed(sim::kChip120);
    const OwnedSurface video = bed.MakeNv12(kWidth, kHeight),
                       luma = bed.PaintAll(NV12, kUntouched, kWidth / 2, kHeight),
                       packed = bed.PaintAll(YUY2, kUntouched, kWidth + 16, kHeight);
    const std::vector<uint32_t> strengths{Word(0.5f), Word(1)};
    ASSERT_EQ(bed.Run(jobs::kSharpenLuma, {luma.get(), video.get()}, strengths), Status::Ok);
    ASSERT_EQ(bed.Run(jobs::kSharpenToYuy2, {packed.get(), video.get()}, strengths), Status::Ok);
    for (const uint32_t x : {5u, 20u, 30u}) {
        const auto at = [&](uint32_t column, uint32_t row) {
            return static_cast<float>(bed.At(*video, 0, column, row));
        };
        // Both differences are those to the mean of two neighbours.
        const float wanted = at(x, 9) + 0.25f * (2 * at(x, 9) - at(x - 1, 9) - at(x + 1, 9)) +
                             0.5f * (2 * at(x, 9) - at(x, 8) - at(x, 10));
        EXPECT_NEAR(bed.At(*luma, 0, x, 9), wanted, 1);
        EXPECT_NEAR(bed.At(*packed, 0, 2 * x, 9), wanted, 1);
    }
    EXPECT_EQ(bed.At(*packed, 0, 2 * kWidth, 9), kUntouched);
}

TEST(VideoConversionJobs, CopyEightBitRgbToTenBitRgb) {
    BlitJobBed bed(sim::kChip120);
    const OwnedSurface rgb = bed.PaintAll(XRGB8888, 128), deep = bed.Make(kWidth, kHeight, RGB2101010);
    std::vector<uint32_t> words(11);
    for (const size_t first : {size_t{0}, kSecondRect}) {
        words[first + kBottom] = Word(kHeight);
        words[first + kRight] = Word(kWidth);
    }
    ASSERT_EQ(bed.Run(jobs::kCopy, {deep.get(), rgb.get()}, words), Status::Ok);
    // 128 of 255 is 514 (0x202) of 1023. Of three such components, the second byte has bits 8 to 15.
    constexpr uint32_t kGrey = 0x202 | 0x202 << 10 | 0x202 << 20;
    EXPECT_EQ(bed.At(*deep, 0, 9, 9), kGrey >> 8 & 0xFF);
}

/// Tools may pass any number, also infinite ones, as an edge of a rectangle.
TEST(VideoConversionJobs, FailForInfiniteOrHugeRectangles) {
    constexpr float kInfinite = std::numeric_limits<float>::infinity();
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip143}) {
        BlitJobBed bed(chip);
        const OwnedSurface video = bed.PaintAll(NV12, 90), target = bed.PaintAll(NV12, 7),
                           rgb = bed.PaintAll(XRGB8888, kUntouched);
        // `second`: where the parameters of the target's rectangle begin.
        for (const auto& [job, second] :
             {std::pair{jobs::kCopy, 5u}, {jobs::kToRgb, 5u}, {jobs::kScaleByTaps, 4u}}) {
            // Jobs that scale by taps have integers, the others floats.
            const bool isWhole = job == jobs::kScaleByTaps;
            const auto edgeAt = [&](uint32_t value) { return isWhole ? value : Word(float(value)); };
            std::vector<uint32_t> words(18);
            for (const size_t first : {0u, second}) {
                words[first + kBottom] = edgeAt(kHeight);
                words[first + kRight] = edgeAt(kWidth);
            }
            constexpr size_t kFilter = 8;  // of jobs that scale by taps; 44: 4 x 4 taps
            if (isWhole)
                words[kFilter] = 44;
            else
                words[kGamma] = Word(1);
            // Replace one edge of a rectangle at a time. With the right one, the job succeeds.
            const auto run = [&] {
                return bed.Run(job, {job == jobs::kToRgb ? rgb.get() : target.get(), video.get()}, words);
            };
            // The upper and the right edge of each rectangle.
            for (const size_t edge : {size_t{0}, kRight, size_t{second}, second + kRight})
                for (const uint32_t value : {Word(1e20f), Word(-kInfinite), Word(NAN), 0x7FFFFFFFu}) {
                    const uint32_t old = std::exchange(words[edge], value);
                    EXPECT_EQ(run(), Status::Failed) << chip.family << ", " << job << ": " << edge;
                    words[edge] = old;
                }
            EXPECT_EQ(run(), Status::Ok) << chip.family << ", " << job;
        }
    }
}

/// Jobs that convert to RGB return the matrix, and deinterlacing jobs return whether kernels were used. Here,
/// all of them fail, as surfaces are missing.
TEST(VideoConversionJobs, ReturnTheirAnswersEvenIfTheyFail) {
    BlitJobBed bed(sim::HostDescription{.chip = sim::kChip130, .settings = {{"EnableOCLShaders", "1"}}});
    const OwnedSurface video = bed.Make(kWidth, kHeight, NV12);
    const std::array surfaces{video.get()};
    for (const uint32_t job : {jobs::kApplyRgbCurveToLuma, jobs::kApplyRgbCurveToChroma, jobs::kToRgb,
                               jobs::kToRgbByWeights, jobs::kToRgbWithOverlay, jobs::kUnscaledToRgb}) {
        std::vector<uint32_t> words(20);
        EXPECT_EQ(ExecuteJob({bed.device, job, surfaces, words}), Status::Failed);
        EXPECT_NE(words[0], 0u) << job;
    }
    for (const uint32_t job :
         {jobs::kDeinterlaceLuma, jobs::kDeinterlaceChroma, jobs::kDeinterlaceAlongEdges}) {
        // The parameters are bytes, the lowest first: whether the field is odd (1), whether a program for
        // whole frames is wanted, and the answer, whether kernels were used. It becomes 1. The last byte,
        // 0x22, isn't a parameter and must not change.
        for (const uint32_t wholeFrame : {0u, 0x100u}) {
            std::array words{0x22020001 | wholeFrame};
            EXPECT_EQ(ExecuteJob({bed.device, job, surfaces, words}), Status::Failed);
            EXPECT_EQ(words[0], 0x22010001 | wholeFrame) << job;
        }
    }
}

/// Some jobs have only one to three bytes of parameters. The tool's memory may end right after them.
TEST(VideoConversionJobs, AccessOnlyTheirOwnParameterBytes) {
    BlitJobBed bed(sim::HostDescription{.chip = sim::kChip130, .settings = {{"EnableOCLShaders", "1"}}});
    const OwnedSurface frame = bed.PaintAll(NV12, 7), video = bed.PaintAll(NV12, 90);
    const std::vector<VideoSurface*> pair{frame.get(), video.get()}, fields(6, video.get());
    using Bytes = std::array<uint8_t, 4>;
    // Tools may say how many bytes they pass, or not.
    for (const std::optional<size_t> size : {std::optional<size_t>(), {1}}) {
        // The job has a single byte: 1, as the field is odd. So line 9 comes from the video. The bytes after
        // it, here 5, must not change.
        std::ranges::fill(bed.Row(*frame, 0, 9), std::byte{7});
        Bytes bytes{1, 5, 5, 5};
        EXPECT_TRUE(
            RepeatVideoJob(bed.device, jobs::kBobByKernel, pair, {.data = bytes.data(), .bytes = size}));
        EXPECT_EQ(bed.At(*frame, 0, 9, 9), 90);
        EXPECT_EQ(bytes, (Bytes{1, 5, 5, 5}));
    }
    // This job has three bytes. The last one is its answer: whether kernels were used.
    Bytes bytes{1, 0, 5, 5};
    RepeatVideoJob(bed.device, jobs::kDeinterlaceLuma, fields, {.data = bytes.data(), .bytes = 3});
    EXPECT_EQ(bytes, (Bytes{1, 0, 1, 5}));
    // Two bytes are too few.
    EXPECT_FALSE(
        RepeatVideoJob(bed.device, jobs::kDeinterlaceLuma, fields, {.data = bytes.data(), .bytes = 2}));
}

/// Compute kernels can't rotate pictures, but older GPUs can draw instead.
TEST(VideoConversionJobs, RotatePicturesEvenIfKernelsArePreferred) {
    for (const char* const usesKernels : {"0", "1"}) {
        BlitJobBed bed(
            sim::HostDescription{.chip = sim::kChip130, .settings = {{"EnableOCLShaders", usesKernels}}});
        const OwnedSurface video = bed.PaintAll(NV12, 128), rgb = bed.Make(kWidth, kHeight, XRGB8888);
        for (uint32_t y = 0; y < kHeight; ++y)
            std::ranges::fill(bed.Row(*video, 0, y).first(kWidth / 2), std::byte{235});
        std::vector<uint32_t> words(18);
        for (const size_t first : {size_t{0}, kSecondRect}) {
            words[first + kBottom] = Word(kHeight);
            words[first + kRight] = Word(kWidth);
        }
        words[kRotation] = Word(180);
        words[kGamma] = Word(1);
        ASSERT_EQ(bed.Run(jobs::kToRgb, {rgb.get(), video.get()}, words), Status::Ok);
        // The white left half is on the right after half a turn.
        EXPECT_LT(bed.At(*rgb, 0, 4 * 9, 9), 140) << usesKernels;
        EXPECT_EQ(bed.At(*rgb, 0, 4 * 55, 9), 255) << usesKernels;
    }
}

/// Newer GPUs have only compute kernels here, so they refuse any rotation.
TEST(VideoConversionJobs, FailToRotateOnGpusWithoutShaders) {
    BlitJobBed bed(sim::kChip143);
    const OwnedSurface video = bed.PaintAll(NV12, 128), rgb = bed.Make(kWidth, kHeight, XRGB8888),
                       copy = bed.Make(kWidth, kHeight, NV12);
    std::vector<uint32_t> words(18);
    for (const size_t first : {size_t{0}, kSecondRect}) {
        words[first + kBottom] = Word(kHeight);
        words[first + kRight] = Word(kWidth);
    }
    words[kGamma] = Word(1);
    // Without a rotation, the same jobs succeed.
    for (const float degrees : {0.0f, 90.0f}) {
        words[kRotation] = Word(degrees);
        for (const auto& [job, target] : {std::pair{jobs::kCopy, copy.get()}, {jobs::kToRgb, rgb.get()}}) {
            const std::array surfaces{target, video.get()};
            EXPECT_EQ(RepeatVideoJob(bed.device, job, surfaces, {.data = std::vector(words).data()}),
                      degrees == 0)
                << job;
        }
    }
}

/// The job returns the conversion matrix in place of its first parameter, which is the gamma. When a tool has
/// it run three times, each run must get the original gamma.
TEST(VideoConversionJobs, UseTheOriginalParametersInEachRepetition) {
    BlitJobBed bed(sim::kChip120);
    const OwnedSurface video = bed.PaintAll(YV12, 128), rgb = bed.Make(kWidth, kHeight, XRGB8888);
    std::vector<uint32_t> words(12, Word(1));  // a gamma of 1, and room for the rest of the matrix
    const std::array surfaces{rgb.get(), video.get()};
    ASSERT_TRUE(
        RepeatVideoJob(bed.device, jobs::kUnscaledToRgb, surfaces, {.data = words.data()}, /*repeat=*/3));
    constexpr float kLumaFactor = 1.164f;  // of the matrix: 255 / 219
    EXPECT_NEAR(bed.At(*rgb, 0, 20, 9), (128 - 16) * 1.164, 1);
    EXPECT_NEAR(std::bit_cast<float>(words[0]), kLumaFactor, 0.001f);
}

struct FieldJob {
    uint32_t job = 0;
    uint32_t surfaces = 0;  ///< their number
    bool intoFrame =
        false;  ///< by a program that writes whole frames, not the lines of both fields separately
    bool ownLines = false;  ///< neighbouring fields are read at the current field's lines
    size_t map = 0;         ///< index of the surface for the motion map; 0 if there is none
};

/// Each line has a luma of 100 plus its number, so the result shows where it came from.
TEST(VideoConversionJobs, DeinterlaceTheGivenFields) {
    // Shaders change the motion map in place (surface 4), kernels write a new one (surface 5).
    constexpr FieldJob kDrawn[] = {
        {.job = jobs::kDeinterlaceLuma, .surfaces = 6, .ownLines = true, .map = 4},
        {.job = jobs::kDeinterlaceLuma, .surfaces = 6, .intoFrame = true, .ownLines = true, .map = 4},
        {.job = jobs::kDeinterlaceAlongEdges, .surfaces = 6, .map = 4},
        {.job = jobs::kDeinterlaceAlongEdges, .surfaces = 6, .intoFrame = true, .ownLines = true, .map = 4},
        {.job = jobs::kWeaveWithLastField, .surfaces = 3},
        {.job = jobs::kWeaveWithLastField, .surfaces = 3, .intoFrame = true},
        {.job = jobs::kBob, .surfaces = 2},
        {.job = jobs::kBob, .surfaces = 2, .intoFrame = true}};
    constexpr FieldJob kComputed[] = {{.job = jobs::kDeinterlaceLuma, .surfaces = 6, .map = 5},
                                      {.job = jobs::kDeinterlaceAlongEdges, .surfaces = 6, .map = 5},
                                      {.job = jobs::kWeaveWithLastField, .surfaces = 3}};
    const auto check = [](const sim::Chip& chip, const FieldJob& row, uint32_t isOdd) {
        SCOPED_TRACE(testing::Message()
                     << chip.family << " job " << row.job << (row.intoFrame ? ", whole frame" : ", field")
                     << (isOdd ? ", odd" : ", even"));
        BlitJobBed bed(chip);
        std::vector<OwnedSurface> owned;
        for (uint32_t i = 0; i < row.surfaces; ++i) owned.push_back(bed.PaintAll(NV12, 0));
        // The target, surface 0, stays black. The fields follow it.
        for (const size_t i : {1u, 2u, 3u})
            for (uint32_t y = 0; y < kHeight && i < row.surfaces; ++y)
                std::ranges::fill(bed.Row(*owned[i], 0, y), std::byte(100 + y));
        // The field after the current one has a bright column: something moves on all lines.
        if (row.map != 0)
            for (uint32_t y = 0; y < kHeight; ++y) bed.Row(*owned[3], 0, y)[40] = std::byte(200);
        std::vector<VideoSurface*> surfaces;
        for (const OwnedSurface& surface : owned) surfaces.push_back(surface.get());
        std::array<uint32_t, 1> words{isOdd | uint32_t{row.intoFrame} << 8};
        ASSERT_EQ(ExecuteJob({bed.device, row.job, surfaces, words}), Status::Ok);
        EXPECT_EQ(words[0] >> 16, row.map == 5 ? 1u : 0u)
            << "whether kernels were used, which write another map";
        // The field's own lines stay. A missing line has the luma of the same line in another field, or with
        // `ownLines`, of the line next to it.
        for (const uint32_t line : {10u, 11u}) {
            const bool isOwn = line % 2 == isOdd;
            const int from = isOwn || !row.ownLines ? int(line) : isOdd ? int(line) + 1 : int(line) - 1;
            EXPECT_EQ(bed.At(*owned[0], 0, 20, line), 100 + from);
        }
        // Only the map that the job writes may show the motion in column 40.
        for (const size_t map : {4u, 5u}) {
            if (row.map == 0) continue;
            int moved = 0;
            for (uint32_t y = 0; y < kHeight; ++y) moved += bed.At(*owned[map], 0, 40, y) != 0;
            EXPECT_EQ(moved != 0, map == row.map) << map;
        }
    };
    for (const uint32_t isOdd : {0u, 1u}) {
        for (const FieldJob& row : kDrawn) check(sim::kChip120, row, isOdd);
        for (const FieldJob& row : kComputed) check(sim::kChip143, row, isOdd);
    }
}

}  // namespace
}  // namespace mmd::blit_jobs_test
