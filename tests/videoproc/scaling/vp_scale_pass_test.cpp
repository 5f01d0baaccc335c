#include "videoproc/scaling/vp_scale_pass.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"

namespace mmd::vp_scale_pass_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

constexpr int kU = 200, kV = 90;

/// A device with a `VpScalePass`, which scales with six taps.
struct ScaleBed : SurfaceBed {
    explicit ScaleBed(const sim::Chip& chip = sim::kChip130) : SurfaceBed({.chip = chip}) {}

    /// Luma is a gradient to the right and down; chroma is constant.
    OwnedSurface MakePicture(uint32_t width, uint32_t height) {
        OwnedSurface picture = Make(width, height, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x) {
                Row(*picture, 0, y)[x] = std::byte(LumaAt(static_cast<float>(x), static_cast<float>(y)));
                Row(*picture, 1, y / 2)[x] = std::byte(x % 2 ? kV : kU);
            }
        return picture;
    }
    static int LumaAt(float x, float y) { return static_cast<int>(20 + x + y + 0.5f); }

    VpScalePass scaler{device};
};

TEST(SixTapScaler, DoesNotShiftPicturesAtAnyRatio) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141}) {
        ScaleBed bed(chip);
        const OwnedSurface source = bed.MakePicture(96, 64);
        for (const float ratio : {1.0f, 0.5f, 1.5f, 2.0f, 4.0f}) {
            SCOPED_TRACE(ratio);
            const float width = 96 / ratio, height = 64 / ratio;  // of the target
            const OwnedSurface target =
                bed.Make(static_cast<uint32_t>(width), static_cast<uint32_t>(height), SurfaceFormat::NV12);
            EXPECT_EQ(bed.scaler.Run(*target, *source, {0, 0, width, height}, {0, 0, 96, 64}), Status::Ok);
            const uint32_t x = target->GetWidth() / 2, y = target->GetHeight() / 2;
            // The middle pixel must have the luma that the source has at its position.
            const auto sourceOf = [&](uint32_t at) { return (static_cast<float>(at) + 0.5f) * ratio - 0.5f; };
            EXPECT_NEAR(bed.At(*target, 0, x, y), ScaleBed::LumaAt(sourceOf(x), sourceOf(y)), 1);
            EXPECT_EQ(bed.At(*target, 1, x / 2 * 2, y / 2), kU);
            EXPECT_EQ(bed.At(*target, 1, x / 2 * 2 + 1, y / 2), kV);
        }
    }
}

/// A filter that took a rotated picture for a downscaled one would lose lines of one pixel.
TEST(SixTapScaler, KeepsThinLinesWhenRotatingBy90Degrees) {
    constexpr uint32_t kAcross = 96, kDown = 32;
    ScaleBed bed;
    const OwnedSurface source = bed.MakePicture(kAcross, kDown),
                       target = bed.Make(kDown, kAcross, SurfaceFormat::NV12);
    const auto lumaAt = [](uint32_t x) { return x % 8 == 0 ? 200 : 60; };
    for (uint32_t y = 0; y < kDown; ++y)
        for (uint32_t x = 0; x < kAcross; ++x) bed.Row(*source, 0, y)[x] = std::byte(lumaAt(x));
    const SurfaceRect from{0, 0, kAcross, kDown}, to{0, 0, kDown, kAcross};
    ASSERT_EQ(bed.scaler.Run(*target, *source, to, from, /*rotation=*/90), Status::Ok);
    for (uint32_t y = 8; y < kAcross - 8; ++y) EXPECT_NEAR(bed.At(*target, 0, 16, y), lumaAt(y), 3) << y;
}

/// The last chroma sample of an odd height belongs to a single line.
TEST(SixTapScaler, DoesNotShiftChromaAtOddTargetHeights) {
    constexpr float kSourceRows = 32, kLines = 13;  // chroma lines of the source, and lines of the target
    ScaleBed bed;
    const OwnedSurface source = bed.MakePicture(80, 64), target = bed.Make(20, 13, SurfaceFormat::NV12);
    const auto chromaAt = [](float row) { return 40 + 5 * row; };
    for (uint32_t row = 0; row < 32; ++row)
        std::ranges::fill(bed.Row(*source, 1, row), std::byte(chromaAt(static_cast<float>(row))));
    ASSERT_EQ(bed.scaler.Run(*target, *source, {0, 0, 20, kLines}, {0, 0, 80, 64}), Status::Ok);
    // The centre of a chroma sample is 2 * row + 1 lines below the upper edge, of 13. The same share of the
    // source's 32 rows is where its value comes from.
    for (uint32_t row = 1; row < 6; ++row)
        EXPECT_NEAR(bed.At(*target, 1, 10, row),
                    chromaAt(static_cast<float>(2 * row + 1) * kSourceRows / kLines - 0.5f), 2)
            << row;
}

TEST(SixTapScaler, WritesYuy2AndYv12Targets) {
    ScaleBed bed;
    const OwnedSurface source = bed.MakePicture(64, 32);
    const SurfaceRect all{0, 0, 64, 32};
    const OwnedSurface packed = bed.Make(64, 32, SurfaceFormat::YUY2);
    EXPECT_EQ(bed.scaler.Run(*packed, *source, all, all), Status::Ok);
    // Luma is 20 + x + y.
    EXPECT_EQ(bed.At(*packed, 0, 2 * 10, 5), 35);
    EXPECT_EQ(bed.At(*packed, 0, 2 * 10 + 1, 5), kU);
    EXPECT_EQ(bed.At(*packed, 0, 2 * 11, 5), 36);
    EXPECT_EQ(bed.At(*packed, 0, 2 * 11 + 1, 5), kV);

    const OwnedSurface planes = bed.Make(64, 32, SurfaceFormat::YV12);
    EXPECT_EQ(bed.scaler.Run(*planes, *source, all, all), Status::Ok);
    EXPECT_EQ(bed.At(*planes, 0, 10, 5), 35);
    EXPECT_EQ(bed.At(*planes, 1, 10, 5), kV);
    EXPECT_EQ(bed.At(*planes, 2, 10, 5), kU);

    // It can't read YV12, or an empty rectangle.
    EXPECT_EQ(bed.scaler.Run(*source, *planes, all, all), Status::Failed);
    EXPECT_EQ(bed.scaler.Run(*planes, *source, all, {}), Status::Failed);
}

TEST(SixTapScaler, WorksAgainAfterAFailedAllocation) {
    // Another of the scaler's first three allocations fails each time.
    for (int refused = 1; refused <= 3; ++refused) {
        ScaleBed bed;
        const OwnedSurface source = bed.MakePicture(64, 32);
        const OwnedSurface target = bed.Make(16, 8, SurfaceFormat::NV12);
        bed.bed.faults.FailAllocation(refused);
        EXPECT_NE(bed.scaler.Run(*target, *source, {0, 0, 16, 8}, {0, 0, 64, 32}), Status::Ok);
        EXPECT_EQ(bed.scaler.Run(*target, *source, {0, 0, 16, 8}, {0, 0, 64, 32}), Status::Ok);
        // The centre of pixel (8, 4) is at (33.5, 17.5) in the source, where luma is 20 + x + y.
        EXPECT_NEAR(bed.At(*target, 0, 8, 4), 20 + 33.5 + 17.5, 1);
    }
}

}  // namespace
}  // namespace mmd::vp_scale_pass_test
