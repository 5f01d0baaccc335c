#include "videoproc/scaling/polyphase_scaler.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

#include "services/bytes.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/scaling/picture_bed.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd::polyphase_scaler_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

constexpr uint32_t kWidth = 192, kHeight = 128;                         // of the source
constexpr float kLeastChromaPsnr = 42, kLeastChromaPsnrOfKernels = 41;  // in dB

struct Size {
    uint32_t width;
    uint32_t height;
    float leastPsnr;  ///< of luma against the exact picture, in dB
};
/// Half the size, the same, larger, and an odd size. Rounding to eight bits alone leaves 59 dB.
constexpr Size kSizes[] = {{96, 64, 43}, {192, 128, 58}, {288, 192, 55}, {137, 91, 47}};

/// Scales waves whose exact values are known, and measures the distance from these.
TEST(PolyphaseScaler, EveryFilterScalesAccuratelyOnEveryGpu) {
    using enum ScalerFilter;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        PictureBed bed(chip);
        PolyphaseScaler scaler(bed.device);
        const OwnedSurface source = bed.MakeNv12(kWidth, kHeight);
        const SurfaceRect all = WholeRect(*source);
        for (const ScalerFilter filter : {Taps22, Taps44, Taps84, Taps88, Adaptive})
            for (const auto& [width, height, leastPsnr] : kSizes) {
                SCOPED_TRACE(testing::Message() << "GPU family " << chip.family << ", filter "
                                                << static_cast<uint32_t>(filter) << ", width " << width);
                const OwnedSurface target = bed.Make(width, height, SurfaceFormat::NV12);
                EXPECT_EQ(scaler.Scale(*target, *source, WholeRect(*target), all, filter), Status::Ok);
                EXPECT_GT(bed.Quality(*target, all), leastPsnr);
                EXPECT_GT(bed.Quality(*target, all, /*plane=*/1), kLeastChromaPsnr);
                if (width != kWidth) continue;
                // Unscaled pictures are copied exactly.
                for (const uint32_t row : {0u, 77u, kHeight - 1})
                    EXPECT_TRUE(std::ranges::equal(bed.Row(*target, 0, row), bed.Row(*source, 0, row)));
            }
    }
}

TEST(PolyphaseScaler, ScalesTheSourceRectangleToTheTargetRectangle) {
    PictureBed bed(sim::kChip130);
    PolyphaseScaler scaler(bed.device);
    const OwnedSurface source = bed.MakeNv12(kWidth, kHeight);
    const OwnedSurface target = bed.Make(128, 96, SurfaceFormat::NV12);
    const SurfaceRect to{20, 10, 120, 70}, from{40, 8, 90, 38};  // twice as large
    constexpr uint32_t kRowAbove = 9;
    for (const ScalerFilter filter : {ScalerFilter::Taps22, ScalerFilter::Taps88}) {
        std::ranges::fill(bed.Row(*target, 0, kRowAbove), std::byte{1});
        EXPECT_EQ(scaler.Scale(*target, *source, to, from, filter), Status::Ok);
        EXPECT_EQ(bed.At(*target, 0, 40, kRowAbove), 1) << "wrote above the target rectangle";
        // The centre of pixel (60, 40) is 40.5 and 30.5 pixels inside the target rectangle. In the source,
        // these are half as many from its corner (40, 8). The pixel's chroma sample lies half a pixel further
        // right and down.
        EXPECT_NEAR(bed.At(*target, 0, 60, 40),
                    PictureBed::WaveAt(0, 40 + 40.5f / 2 - 0.5f, 8 + 30.5f / 2 - 0.5f), 2);
        EXPECT_NEAR(bed.At(*target, 1, 60, 20),
                    PictureBed::WaveAt(1, 40 + 41.0f / 2 - 0.5f, 8 + 31.0f / 2 - 0.5f), 2);
    }
}

/// The last pixel of an odd size has a chroma sample of its own, wherever the picture begins.
TEST(PolyphaseScaler, WritesTheLastChromaSampleOfOddTargetSizes) {
    constexpr int kChroma = 90, kOld = 7;
    const SurfaceRect to{21, 11, 61, 41};
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto filter : {ScalerFilter::Taps22, ScalerFilter::Taps44, ScalerFilter::Taps88}) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << static_cast<uint32_t>(filter));
            PictureBed bed(chip);
            const OwnedSurface source = bed.Make(64, 32, SurfaceFormat::NV12);
            for (uint32_t y = 0; y < 16; ++y) std::ranges::fill(bed.Row(*source, 1, y), std::byte{kChroma});
            // Chroma must be written inside the rectangle `to`, and kept outside of it.
            const auto check = [&](auto scale) {
                const OwnedSurface target = bed.Make(61, 41, SurfaceFormat::NV12);
                for (uint32_t y = 0; y < 21; ++y) std::ranges::fill(bed.Row(*target, 1, y), std::byte{kOld});
                if (scale(*target) == Status::NotSupported) return;  // some GPUs lack these kernels
                // In chroma samples, the rectangle ends in the middle of column 30 and line 20.
                for (const auto& [x, y] : {std::pair{30u, 9u}, {15u, 20u}, {30u, 20u}})
                    EXPECT_EQ(bed.At(*target, 1, 2 * x, y), kChroma) << x << ' ' << y;
                for (const auto& [x, y] : {std::pair{9u, 20u}, {30u, 0u}})
                    EXPECT_EQ(bed.At(*target, 1, 2 * x, y), kOld) << x << ' ' << y;
            };
            PolyphaseScaler scaler(bed.device);
            check([&](VideoSurface& target) {
                return scaler.Scale(target, *source, to, WholeRect(*source), filter);
            });
            check([&](VideoSurface& target) {
                return scaler.ScaleByKernel(target, *source, to, WholeRect(*source), /*plane=*/1);
            });
        }
}

TEST(PolyphaseScaler, ConvertsEightAndTenBitVideoToRgb) {
    constexpr int kWhite = 235, kNeutral = 128, kBluish = 200;  // studio-range luma, and chroma
    const CscMatrix matrix(ColorConversion::Bt601ToRgb);
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip141, sim::kChip143}) {
        PictureBed bed(chip);
        PolyphaseScaler scaler(bed.device);
        const OwnedSurface grey = bed.Make(64, 32, SurfaceFormat::NV12);
        for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(bed.Row(*grey, 0, y), std::byte{kWhite});
        for (uint32_t y = 0; y < 16; ++y) std::ranges::fill(bed.Row(*grey, 1, y), std::byte{kNeutral});
        const OwnedSurface deep = bed.Make(32, 16, SurfaceFormat::P010);  // the same picture in ten bits
        const OwnedSurface rgb = bed.Make(96, 48, SurfaceFormat::XRGB8888);
        for (const auto filter : {ScalerFilter::Taps22, ScalerFilter::Taps44, ScalerFilter::Adaptive}) {
            EXPECT_EQ(ScalingBlit(bed.device).Scale(*deep, *grey, WholeRect(*deep), WholeRect(*grey), filter),
                      Status::Ok);
            EXPECT_EQ(bed.At(*deep, 0, 21, 5), kWhite);  // the upper byte of a ten-bit sample
            EXPECT_EQ(bed.At(*deep, 0, 20, 5), 0);       // its lower byte
            for (VideoSurface* source : {grey.get(), deep.get()}) {
                const OwnedSurface target = bed.Make(96, 48, SurfaceFormat::XRGB8888);
                EXPECT_EQ(scaler.ScaleToRgb(*target, *source, WholeRect(*target), WholeRect(*source), filter,
                                            matrix),
                          Status::Ok);
                // All components of the second pixel are white.
                for (const uint32_t byte : {4u, 5u, 6u, 7u}) EXPECT_EQ(bed.At(*target, 0, byte, 20), 255);
            }
        }
        // More U makes the picture bluer. The bytes of a pixel are blue, green and red.
        for (uint32_t y = 0; y < 16; ++y)
            for (uint32_t x = 0; x < 64; x += 2) bed.Row(*grey, 1, y)[x] = std::byte{kBluish};
        EXPECT_EQ(scaler.ScaleToRgb(*rgb, *grey, WholeRect(*rgb), WholeRect(*grey), ScalerFilter::Taps44,
                                    CscMatrix(ColorConversion::Bt601ToStudioRgb)),
                  Status::Ok);
        EXPECT_EQ(bed.At(*rgb, 0, 0, 20), 255);  // clipped
        constexpr double kGreenPerU = -0.336;    // BT.601
        EXPECT_NEAR(bed.At(*rgb, 0, 1, 20), kWhite + kGreenPerU * (kBluish - kNeutral), 1);
        EXPECT_EQ(bed.At(*rgb, 0, 2, 20), kWhite);
    }
}

/// Compute kernels scale each plane separately.
TEST(PolyphaseScaler, ComputeKernelsScaleLumaAndChromaAccurately) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        PictureBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(kWidth, kHeight);
        const SurfaceRect all = WholeRect(*source);
        for (const auto& [width, height, leastPsnr] : kSizes) {
            const OwnedSurface target = bed.Make(width, height, SurfaceFormat::NV12);
            PolyphaseScaler scaler(bed.device);
            const auto scale = [&](size_t plane) {
                return scaler.ScaleByKernel(*target, *source, WholeRect(*target), all, plane);
            };
            const Status status = scale(/*plane=*/0);
            EXPECT_EQ(scale(/*plane=*/1), status);
            constexpr uint32_t kFamilyWithoutKernels = 125;  // it has none of these
            if (chip.family == kFamilyWithoutKernels) {
                EXPECT_EQ(status, Status::NotSupported);
                continue;
            }
            EXPECT_EQ(status, Status::Ok) << chip.family;
            EXPECT_GT(bed.Quality(*target, all), leastPsnr);
            EXPECT_GT(bed.Quality(*target, all, /*plane=*/1), kLeastChromaPsnrOfKernels);
        }
    }
}

TEST(PolyphaseScaler, ComputeKernelsKeepLeftSitedChromaInPlace) {
    PictureBed bed(sim::kChip130);
    const OwnedSurface source = bed.MakeNv12(kWidth, kHeight),
                       target = bed.Make(137, 91, SurfaceFormat::NV12);
    // Sample chroma at the left pixels instead of between the left and the right ones. The target has the
    // usual siting between them, for which `Quality` calculates the exact values.
    for (uint32_t y = 0; y < kHeight / 2; ++y)
        for (uint32_t x = 0; x < kWidth; ++x)
            bed.Row(*source, 1, y)[x] =
                PictureBed::Sample(1 + int(x % 2), float(x - x % 2), 2 * float(y) + 0.5f);
    source->SetChromaSiting(ChromaSiting::Left);
    const SurfaceRect all = WholeRect(*source);
    EXPECT_EQ(
        PolyphaseScaler(bed.device).ScaleByKernel(*target, *source, WholeRect(*target), all, /*plane=*/1),
        Status::Ok);
    EXPECT_GT(bed.Quality(*target, all, /*plane=*/1), kLeastChromaPsnrOfKernels);
}

/// GPU family 125 has no kernel for chroma and must draw it, even if the setting asks for kernels.
TEST(PolyphaseScaler, ScalesChromaWithoutLumaOnEveryGpu) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const char* const usesKernels : {"0", "1"}) {
            PictureBed bed(
                sim::HostDescription{.chip = chip, .settings = {{"EnableOCLShaders", usesKernels}}});
            const OwnedSurface source = bed.MakeNv12(kWidth, kHeight),
                               target = bed.Make(137, 91, SurfaceFormat::NV12);
            const SurfaceRect all = WholeRect(*source);
            EXPECT_EQ(PolyphaseScaler(bed.device)
                          .ScaleChroma(*FindPlane(*target, 1), *source, WholeRect(*target), all,
                                       ChromaSiting::Middle),
                      Status::Ok)
                << chip.family << ' ' << usesKernels;
            EXPECT_GT(bed.Quality(*target, all, /*plane=*/1), kLeastChromaPsnrOfKernels)
                << chip.family << ' ' << usesKernels;
        }
}

/// The GPU runs the commands of 40 pictures only after all of them were recorded. A filter table that is
/// overwritten too early would change the pictures before it.
TEST(PolyphaseScaler, ChangingTheFilterDoesNotAffectPendingPictures) {
    constexpr uint32_t kPictures = 40;
    // Each picture takes the next of these filters, so tables change all the time.
    constexpr std::array kFilters{ScalerFilter::Taps44, ScalerFilter::Taps22, ScalerFilter::Adaptive,
                                  ScalerFilter::Taps84, ScalerFilter::Taps88};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        PictureBed bed(chip);
        const OwnedSurface source = bed.MakeNv12(kWidth, kHeight);
        const auto scale = [&](PolyphaseScaler& scaler, uint32_t i) {
            OwnedSurface target = bed.Make(80 + 7 * i, 60 + 5 * i, SurfaceFormat::NV12);
            EXPECT_EQ(scaler.Scale(*target, *source, WholeRect(*target), WholeRect(*source),
                                   kFilters[i % kFilters.size()]),
                      Status::Ok);
            return target;
        };
        const auto bytesOf = [&](const VideoSurface& picture) {
            bed.device.MainWriter()->SubmitCommitted();
            std::vector<std::byte> bytes;
            for (const size_t plane : {0u, 1u})
                for (uint32_t y = 0; y < DivideUp(picture.GetHeight(), 1 + plane); ++y) {
                    const auto row = bed.Row(picture, plane, y).first(picture.GetWidth());
                    bytes.insert(bytes.end(), row.begin(), row.end());
                }
            return bytes;
        };
        // Record all pictures while the GPU is stopped, each with another filter and size.
        PolyphaseScaler scaler(bed.device);
        std::vector<OwnedSurface> targets;
        bed.bed.gpu.Hold();
        for (uint32_t i = 0; i < kPictures; ++i) targets.push_back(scale(scaler, i));
        bed.device.MainWriter()->SubmitCommitted();
        bed.bed.gpu.Release();
        // Compare each of them with the result of a new scaler that has no other work.
        for (uint32_t i = 0; i < kPictures; ++i) {
            PolyphaseScaler fresh(bed.device);
            const OwnedSurface alone = scale(fresh, i);
            EXPECT_TRUE(bytesOf(*targets[i]) == bytesOf(*alone)) << chip.family << ", picture " << i;
            // Also compare some pictures with the exact waves.
            if (i % 10 != 0) continue;
            constexpr float kLeastPsnr = 42;
            EXPECT_GT(bed.Quality(*alone, WholeRect(*source)), kLeastPsnr);
        }
    }
}

TEST(PolyphaseScaler, FailsForPackedVideoAndEmptyRectangles) {
    PictureBed bed(sim::kChip130);
    PolyphaseScaler scaler(bed.device);
    const OwnedSurface picture = bed.MakeNv12(64, 32), packed = bed.Make(64, 32, SurfaceFormat::YUY2);
    const SurfaceRect all = WholeRect(*picture);
    EXPECT_EQ(scaler.Scale(*packed, *picture, all, all, ScalerFilter::Taps44), Status::Failed);
    EXPECT_EQ(scaler.Scale(*picture, *packed, all, all, ScalerFilter::Taps44), Status::Failed);
    EXPECT_EQ(scaler.Scale(*picture, *picture, {}, all, ScalerFilter::Taps44), Status::Failed);
    EXPECT_EQ(scaler.Scale(*picture, *picture, all, {}, ScalerFilter::Taps44), Status::Failed);
}

}  // namespace
}  // namespace mmd::polyphase_scaler_test
