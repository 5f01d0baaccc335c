#include <array>

#include "decode/decode_output_converter.h"
#include "videoproc/blit/video_process.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::field_colors_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kBlackYuv = 0xFF108080;  ///< alpha, Y, U, V

constexpr uint32_t kWidth = 64, kHeight = 32;
constexpr std::array kBlue{90, 170};  ///< U of the upper and of the lower field

/// A device with a grey interlaced video whose fields have different U.
struct FieldBed : PictureBed {
    explicit FieldBed(const sim::Chip& chip) : PictureBed(chip) {
        for (uint32_t y = 0; y < kHeight; ++y) {
            std::ranges::fill(Row(*video, 0, y), std::byte{126});
            for (uint32_t x = 0; x < kWidth && y < kHeight / 2; ++x)
                Row(*video, 1, y)[x] = std::byte(x % 2 == 0 ? kBlue[y % 2] : 128);
        }
    }
    const OwnedSurface video = Make(kWidth, kHeight, NV12);
};

/// Players that show interlaced videos without deinterlacing show the lines of both fields.
TEST(InterlacedVideo, ShowsChromaOfEachFieldInItsOwnLines) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {XRGB8888, YUY2}) {
            FieldBed bed(chip);
            VideoProcess process(bed.device);
            const OwnedSurface window = bed.Make(kWidth, kHeight, format);
            BlitParams params{.target = WholeRect(*window), .background = kBlackYuv};
            BlitSample sample{0, 400, bed.video.get(), WholeRect(*bed.video), WholeRect(*window)};
            sample.format.fields = HostSampleFormat::EvenFieldFirst;
            AddSamples(params, {sample});
            ASSERT_EQ(process.Blit(*window, params), Status::Ok);
            for (uint32_t y = 0; y < kHeight; ++y) {
                // Byte 41 is U of a pixel pair in YUY2, byte 80 is blue of pixel 20. Each line must have the
                // U of its field, or the blue that BT.601 makes of it, for a luma of 126.
                const double wanted =
                    format == YUY2 ? kBlue[y % 2] : 1.164 * (126 - 16) + 2.017 * (kBlue[y % 2] - 128);
                EXPECT_NEAR(bed.At(*window, 0, format == YUY2 ? 41 : 80, y), wanted, 1.5)
                    << chip.family << ' ' << GetSurfaceFormatName(format) << ' ' << y;
            }
        }
}

/// Decoders write one field after the other, and convert each to YUY2 (`pack`). The first one must not change
/// when the second is written.
TEST(InterlacedVideo, PackingOneFieldDoesNotChangeTheOther) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        FieldBed bed(chip);
        const OwnedSurface packed = bed.Make(kWidth, kHeight, YUY2);
        // Checks U of the even and of the odd lines. Byte 41 is U of a pixel pair.
        const auto expectLines = [&](std::array<int, 2> wanted) {
            for (uint32_t y = 0; y < kHeight; ++y)
                EXPECT_EQ(bed.At(*packed, 0, /*byte=*/41, y), wanted[y % 2]) << chip.family << ' ' << y;
        };
        ASSERT_EQ(kOutputPasses.pack(*packed, *bed.video, PlaneRole::TopField), Status::Ok);
        expectLines({kBlue[0], 0});  // the lower field isn't written yet
        ASSERT_EQ(kOutputPasses.pack(*packed, *bed.video, PlaneRole::BottomField), Status::Ok);
        expectLines(kBlue);
    }
}

}  // namespace
}  // namespace mmd::field_colors_test
