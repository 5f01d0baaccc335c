#include <algorithm>
#include <array>
#include <gtest/gtest.h>

#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/field_bed.h"
#include "videoproc/features/enhance/fields/deint_stage.h"

namespace mmd::planar_video_test {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kFill = 0x00102030;  // Y = 0x10, U = 0x20, V = 0x30

struct Size {
    uint32_t width, height;
};
/// In both sizes, chroma has an odd number of lines, each an odd multiple of 128 bytes long.
constexpr Size kSizes[] = {{720, 486}, {64, 70}};

/// Makes pictures of waves in YV12, which has three planes: Y, V and U.
struct Yv12Video : testing::TestWithParam<sim::Chip> {
    /// The component of the test wave that each plane has: Y, V and U.
    static constexpr std::array<int, 3> kComponents{0, 2, 1};

    OwnedSurface MakePlanes(const Size& size) {
        OwnedSurface video = bed.Make(size.width, size.height, YV12);
        for (size_t plane = 0; plane < 3; ++plane)
            for (uint32_t y = 0; y < size.height >> (plane != 0); ++y)
                for (uint32_t x = 0; x < size.width >> (plane != 0); ++x)
                    bed.Row(*video, plane, y)[x] = SampleAt(plane, x, y);
        return video;
    }
    /// The exact value of a sample. Those of chroma lie between four pixels.
    static std::byte SampleAt(size_t plane, uint32_t x, uint32_t y) {
        const auto left = static_cast<float>(x), top = static_cast<float>(y);
        return plane == 0 ? PictureBed::Sample(0, left, top)
                          : PictureBed::Sample(kComponents[plane], 2 * left + 0.5f, 2 * top + 0.5f);
    }

    FieldBed bed{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Gpus, Yv12Video, testing::ValuesIn(sim::kChipOfEachFamily));

TEST_P(Yv12Video, ConvertsFromNv12AndFillsRectanglesExactly) {
    if (GetParam().family >= kFirstKernelOnlyFamily) return;  // the host converts these formats there
    // Convert waves from NV12, then fill a rectangle at the lower edge, and compare each pixel.
    for (const Size& size : kSizes) {
        SCOPED_TRACE(size.width);
        const OwnedSurface video = bed.MakeNv12(size.width, size.height),
                           planes = bed.Make(size.width, size.height, YV12);
        ASSERT_EQ(BlitSurface(*planes, *video), Status::Ok);
        // Each sample must have the fill colour if `isFilled` returns true for it, and else the wave's value.
        const auto expectPlanes = [&](auto isFilled) {
            bed.device.MainWriter()->SubmitCommitted();
            for (size_t plane = 0; plane < 3; ++plane)
                for (uint32_t y = 0; y < size.height >> (plane != 0); ++y) {
                    const auto row = bed.Row(*planes, plane, y);
                    for (uint32_t x = 0; x < size.width >> (plane != 0); ++x) {
                        // Y, V and U.
                        constexpr std::array kFilled{std::byte{0x10}, std::byte{0x30}, std::byte{0x20}};
                        const std::byte wanted =
                            isFilled(plane, x, y) ? kFilled[plane] : SampleAt(plane, x, y);
                        ASSERT_EQ(row[x], wanted) << "plane " << plane << ": " << x << ", " << y;
                    }
                }
        };
        expectPlanes([](size_t, uint32_t, uint32_t) { return false; });  // nothing is filled yet

        const float bottom = static_cast<float>(size.height);
        ASSERT_EQ(FillByDrawing(*planes, {8, bottom - 6, 40, bottom}, kFill), Status::Ok);
        expectPlanes([&](size_t plane, uint32_t x, uint32_t y) {
            const uint32_t half = plane != 0;
            return y >= (size.height - 6) >> half && x >= 8u >> half && x < 40u >> half;
        });
    }
}

/// The last plane may be filled in a temporary copy. If the host refuses commands on the way, the copy must
/// not overwrite the plane.
TEST_P(Yv12Video, KeepsPixelsOutsideTheRectangleWhenAFillFails) {
    constexpr Size kSize{64, 70};
    constexpr std::byte kOld{0x5A};
    for (const sim::Callback callback :
         {sim::Callback::AcquireCommandBuffer, sim::Callback::AddAllocationRefEx,
          sim::Callback::AddAllocationRefEx2})
        // Another call fails each time, until the fill makes too few calls for the failure to happen, so that
        // it is `left`.
        for (int refused = 0, left = 0; left == 0; ++refused) {
            SCOPED_TRACE(testing::Message() << callback << " fails after " << refused << " calls");
            const OwnedSurface planes = bed.Make(kSize.width, kSize.height, YV12);
            std::ranges::fill(bed.Look(*planes).bytes, kOld);
            bed.device.MainWriter()->SubmitCommitted();
            bed.bed.faults.Fail(callback, /*times=*/1, /*after=*/refused);
            FillByDrawing(*planes, {8, 60, 40, 70}, kFill);
            bed.device.MainWriter()->SubmitCommitted();
            left = bed.bed.faults.TakeFailure(callback);
            bed.bed.faults = {};
            // The rectangle begins at line 60, which is line 30 of the U plane.
            for (uint32_t y = 0; y < 30; ++y) {
                const auto row = bed.Row(*planes, 2, y);
                ASSERT_EQ(std::ranges::count(row, kOld), std::ssize(row)) << y;
            }
        }
}

TEST_P(Yv12Video, ConvertsToRgbAndAyuv) {
    if (GetParam().family >= kFirstKernelOnlyFamily) return;
    for (const Size& size : kSizes)
        for (const SurfaceFormat format : {XRGB8888, AYUV8888}) {
            SCOPED_TRACE(testing::Message() << size.width << ' ' << static_cast<uint32_t>(format));
            const OwnedSurface video = MakePlanes(size), target = bed.Make(size.width, size.height, format);
            ASSERT_EQ(BlitSurface(*target, *video), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            const CscMatrix matrix(*video);
            for (uint32_t y = 4; y < size.height - 4; ++y) {
                const auto row = bed.Row(*target, 0, y);
                for (uint32_t x = 4; x < size.width - 4; ++x) {
                    uint32_t color = 0;  // Y, U and V, and later red, green and blue; the last one is lowest
                    for (const size_t plane : {0, 2, 1}) {  // Y, U, V
                        const uint32_t half = plane != 0;
                        color = color << 8 | std::to_integer<uint32_t>(SampleAt(plane, x >> half, y >> half));
                    }
                    if (format == XRGB8888) color = matrix.ConvertPacked(color);
                    // AYUV gets interpolated chroma, which differs more from the nearest sample.
                    for (uint32_t i = 0; i < 3; ++i)
                        ASSERT_NEAR(std::to_integer<int>(row[4 * x + i]),
                                    static_cast<int>(color >> 8 * i & 255), format == XRGB8888 ? 2 : 16)
                            << x << ", " << y;
                }
            }
        }
}

/// The odd chroma lines begin at addresses that aren't aligned enough for a GPU's image.
TEST_P(Yv12Video, IsDeinterlacedByInterpolatingMissingLines) {
    // The first size has an even number of chroma lines, the others an odd one.
    for (const Size& size : {Size{64, 72}, kSizes[1], kSizes[0]})
        for (const bool isOdd : {false, true}) {
            SCOPED_TRACE(testing::Message() << size.height << ' ' << isOdd);
            const OwnedSurface video = MakePlanes(size), frame = bed.Make(size.width, size.height, YV12);
            // The pictures before and after this one are the same.
            const FieldWindow window = FieldBed::Around({video.get(), video.get(), video.get()}, isOdd);
            ASSERT_EQ(DeintStage(bed.device).Deinterlace(DeintMode::Bob, *frame, window), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            for (size_t plane = 0; plane < 3; ++plane)
                for (uint32_t y = 2; y + 3 < size.height >> (plane != 0); ++y) {
                    // The field's own lines stay, those between them are the mean of both neighbours.
                    const bool isShown = y % 2 == uint32_t{isOdd};
                    for (uint32_t x = 0; x < size.width >> (plane != 0); ++x) {
                        const auto at = [&](uint32_t line) {
                            return std::to_integer<int>(SampleAt(plane, x, line));
                        };
                        const int wanted = isShown ? at(y) : (at(y - 1) + at(y + 1)) / 2;
                        ASSERT_NEAR(std::to_integer<int>(bed.Row(*frame, plane, y)[x]), wanted,
                                    isShown ? 0 : 2)
                            << "plane " << plane << ": " << x << ", " << y;
                    }
                }
        }
}

}  // namespace
}  // namespace mmd::planar_video_test
