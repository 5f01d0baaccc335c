#include "videoproc/features/enhance/proc_amp.h"

#include <bit>

#include "videoproc/jobs/job_executor.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::proc_amp_test {
namespace {

using enum SurfaceFormat;

/// Where a component of YUV lies in a format.
struct Component {
    SurfaceFormat format;
    size_t plane;
    uint32_t byte;  ///< offset in the row, at column 8 of the picture; of ten-bit formats, the high byte
    int index;      ///< 0 is luma, 1 is U, 2 is V
};
constexpr Component kComponents[] = {{NV12, 0, 8, 0},  {NV12, 1, 8, 1},  {NV12, 1, 9, 2},  {P010, 0, 17, 0},
                                     {P010, 1, 17, 1}, {P010, 1, 19, 2}, {YUY2, 0, 16, 0}, {YUY2, 0, 17, 1},
                                     {YUY2, 0, 19, 2}, {UYVY, 0, 17, 0}, {UYVY, 0, 16, 1}, {UYVY, 0, 18, 2}};

TEST(ColorControls, AdjustLumaAndChromaOfEachYuvFormat) {
    // Brighter, with the hue rotated by 90 degrees and half the saturation.
    constexpr ColorControls kTurned{.brightness = 10, .contrast = 1.5f, .hue = 90, .saturation = 0.5f};
    constexpr std::array kHad{100, 90, 200};  // Y, U and V
    // Luma: (100 - 16) * 1.5 + 16 + 10. U and V, which are -38 and 72 from grey, get 0.75 (contrast times
    // saturation) of that distance, and change places by the rotation: 128 + 0.75 * 72 and 128 + 0.75 * 38.
    constexpr std::array kWanted{152, 182, 157};
    for (const sim::Chip& chip :
         {sim::kChip110, sim::kChip130, sim::kChip142, sim::kChip143, sim::kChip146}) {
        PictureBed bed(chip);
        for (const Component& component : kComponents) {
            SCOPED_TRACE(testing::Message()
                         << "GPU " << chip.family << ", format " << static_cast<int>(component.format)
                         << ", component " << component.index);
            const OwnedSurface source = bed.Make(64, 32, component.format),
                               target = bed.Make(64, 32, component.format);
            ASSERT_EQ(FillSurface(*target, 0), Status::Ok);
            // Fills the source with the colour.
            for (const Component& own : kComponents) {
                if (own.format != component.format) continue;
                // Bytes from one value of this component to the next.
                const uint32_t step = own.index == 0       ? own.format == NV12 ? 1 : 2
                                      : own.format == NV12 ? 2
                                                           : 4;
                for (uint32_t y = 0; y < 32u >> own.plane; ++y) {
                    const auto row = bed.Row(*source, own.plane, y);
                    for (size_t x = own.byte % step; x < row.size(); x += step)
                        row[x] = std::byte(kHad[static_cast<size_t>(own.index)]);
                }
            }
            const SurfaceRect area{8, 4, 40, 20};
            ASSERT_EQ(AdjustColors(*target, *source, area, area, kTurned), Status::Ok);
            EXPECT_NEAR(bed.At(*target, component.plane, component.byte, 6),
                        kWanted[static_cast<size_t>(component.index)], 1);
            EXPECT_LT(bed.At(*target, component.plane, component.byte % 4, 1), 17) << "outside";
        }
        // RGB isn't supported.
        const OwnedSurface rgb = bed.Make(64, 32, XRGB8888);
        EXPECT_EQ(AdjustColors(*rgb, *rgb, {0, 0, 8, 8}, {0, 0, 8, 8}, {}), Status::Failed);
    }
}

/// Jobs by which tools adjust a single plane. Their arguments are brightness, contrast, hue and saturation,
/// as floats.
constexpr uint32_t kAdjustLumaJob = 36, kAdjustChromaJob = 37;

/// Ten-bit pictures keep their precision also where the kernels for colour controls read bytes only.
TEST(ColorControls, KeepTheFullPrecisionOfTenBitVideo) {
    constexpr uint32_t kWidth = 256, kHeight = 8;
    constexpr ColorControls kControls{.brightness = 3, .contrast = 1.25f, .saturation = 0.8f};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146})
        for (const bool isJob : {false, true}) {
            SCOPED_TRACE(testing::Message() << "GPU " << chip.family << (isJob ? ", by jobs" : ""));
            PictureBed bed(chip);
            const OwnedSurface source = bed.Make(kWidth, kHeight, P010),
                               target = bed.Make(kWidth, kHeight, P010);
            const auto valuesOf = [&](const VideoSurface& picture, size_t plane) {
                const std::span<std::byte> row = bed.Row(picture, plane, 2);
                return std::span(reinterpret_cast<uint16_t*>(row.data()), kWidth);
            };
            for (size_t plane = 0; plane < 2; ++plane)
                for (uint32_t y = 0; y < kHeight >> plane; ++y) {
                    const std::span<std::byte> row = bed.Row(*source, plane, y);
                    for (uint32_t x = 0; x < kWidth; ++x) {
                        // Ten bits at the upper end of 16.
                        const uint32_t code = (plane == 0 ? 200 + x : 480 + x / 4) << 6;
                        row[2 * x] = std::byte(code);
                        row[2 * x + 1] = std::byte(code >> 8);
                    }
                }
            // Tools adjust each plane by a job, others the whole picture.
            const SurfaceRect all = WholeRect(*source);
            if (isJob) {
                std::array words{std::bit_cast<uint32_t>(kControls.brightness),
                                 std::bit_cast<uint32_t>(kControls.contrast), 0u,
                                 std::bit_cast<uint32_t>(kControls.saturation)};
                VideoSurface* const surfaces[] = {target.get(), source.get()};
                for (const uint32_t job : {kAdjustLumaJob, kAdjustChromaJob})
                    EXPECT_EQ(ExecuteJob({bed.device, job, surfaces, words}), Status::Ok);
            } else {
                EXPECT_EQ(AdjustColors(*target, *source, all, all, kControls), Status::Ok);
            }
            bed.device.MainWriter()->SubmitCommitted();
            const auto luma = valuesOf(*target, 0), chroma = valuesOf(*target, 1);
            for (uint32_t x = 0; x < kWidth; ++x) {
                // Black is 64, and a brightness of 3 adds 12 ten-bit steps. Chroma stays, as 1.25 * 0.8 is 1.
                EXPECT_NEAR(luma[x] / 64.0, 1.25 * (200.0 + x - 64) + 64 + 12, 1) << x;
                EXPECT_NEAR(chroma[x] / 64.0, 480.0 + x / 4, 1) << x;
            }
        }
}

/// Tools may convert single planes to another bit depth.
TEST(ColorControls, ConvertEightBitPlanesToTenBits) {
    constexpr uint32_t kSourceColor = 0x0064C85A;  // a byte each of Y, U and V: 100, 200 and 90
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        PictureBed bed(chip);
        const OwnedSurface source = bed.Make(64, 32, NV12), target = bed.Make(64, 32, P010);
        ASSERT_EQ(FillSurface(*source, kSourceColor), Status::Ok);
        std::array words{std::bit_cast<uint32_t>(20.0f),  // brightness
                         std::bit_cast<uint32_t>(1.0f),   // contrast
                         0u,                              // hue
                         std::bit_cast<uint32_t>(0.5f)};  // saturation
        VideoSurface* const surfaces[] = {target.get(), source.get()};
        for (const uint32_t job : {kAdjustLumaJob, kAdjustChromaJob})
            EXPECT_EQ(ExecuteJob({bed.device, job, surfaces, words}), Status::Ok) << job;
        bed.device.MainWriter()->SubmitCommitted();
        // The high bytes of the ten-bit values: luma is 20 brighter, and U and V are half as far from 128,
        // grey.
        EXPECT_NEAR(bed.At(*target, /*plane=*/0, 17, 6), 120, 1);
        EXPECT_NEAR(bed.At(*target, /*plane=*/1, 17, 6), 164, 1);
        EXPECT_NEAR(bed.At(*target, /*plane=*/1, 19, 6), 109, 1);
    }
}

TEST(ColorControls, CanScalePackedYuy2Pictures) {
    constexpr ColorControls kBrighter{.brightness = 20};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130})
        for (const auto& [width, height] : {std::pair{128u, 64u}, {32u, 16u}}) {
            SCOPED_TRACE(testing::Message() << "GPU " << chip.family << ", scaled to a width of " << width);
            PictureBed bed(chip);
            const OwnedSurface source = bed.Make(64, 32, YUY2), target = bed.Make(width, height, YUY2);
            for (uint32_t y = 0; y < 32; ++y)
                for (uint32_t x = 0; x < 64; ++x) {  // Y and U, then Y and V
                    bed.Row(*source, /*plane=*/0, y)[2 * x] = std::byte(40 + 2 * x);
                    bed.Row(*source, /*plane=*/0, y)[2 * x + 1] = std::byte(x % 2 == 0 ? 90 : 200);
                }
            ASSERT_EQ(AdjustColors(*target, *source, WholeRect(*target), WholeRect(*source), kBrighter),
                      Status::Ok);
            // Luma rises by 2 from column to column of the source, and gets 20 brighter. Chroma is the same
            // everywhere.
            const float step =
                64 / static_cast<float>(width);  // columns of the source for each of the target
            for (uint32_t x = 1; x < width; ++x) {
                EXPECT_NEAR(bed.At(*target, /*plane=*/0, 2 * x, 7),
                            60 + 2 * ((static_cast<float>(x) + 0.5f) * step - 0.5f), 3)
                    << x;
                EXPECT_EQ(bed.At(*target, /*plane=*/0, 2 * x + 1, 7), x % 2 == 0 ? 90 : 200) << x;
            }
        }
}

}  // namespace
}  // namespace mmd::proc_amp_test
