#include "videoproc/passes/shader_pass.h"

#include <bit>
#include <cstring>
#include <functional>
#include <gtest/gtest.h>
#include <vector>

#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/substream_blend.h"

namespace mmd::shader_pass_test {
namespace {

constexpr uint32_t kWidth = 32, kHeight = 16;
constexpr SurfaceRect kAll{0, 0, kWidth, kHeight};

constexpr sim::Chip kChips[] = {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip135, sim::kChip141};

/// The same value in all components of a constant.
std::array<float, 4> Grey(float value) { return {value, value, value, value}; }

/// Puts the values into the shader's constant registers, from the first one on.
std::vector<ConstantRegister> Constants(const std::vector<std::array<float, 4>>& values) {
    std::vector<ConstantRegister> constants;
    for (const auto& value : values)
        constants.push_back(
            {static_cast<uint32_t>(constants.size()), std::bit_cast<std::array<uint32_t, 4>>(value)});
    return constants;
}

/// The matrix from studio-range YCbCr (BT.601) to RGB.
std::vector<ConstantRegister> RgbMatrix() {
    constexpr float kLuma = 1.1643835f, kOffset = -16 * kLuma / 255, kHalf = -128.0f / 255;
    return Constants({{kLuma, 0, 1.5960271f, kOffset + kHalf * 1.5960271f},
                      {kLuma, -0.3917616f, -0.812968f, kOffset - kHalf * (0.3917616f + 0.812968f)},
                      {kLuma, 2.017231f, 0, kOffset + kHalf * 2.017231f},
                      {1, 0, 0, 0}});
}

/// Runs passes on surfaces whose bytes a test chooses.
struct PassBed : SurfaceBed {
    explicit PassBed(const sim::Chip& chip) : SurfaceBed({.chip = chip}) {}

    /// `paint` returns each byte of a plane.
    OwnedSurface Make(SurfaceFormat format, uint32_t width = kWidth, uint32_t height = kHeight,
                      const std::function<int(size_t plane, uint32_t x, uint32_t y)>& paint = {}) {
        OwnedSurface surface;
        EXPECT_EQ(CreateSurface(device, surface, width, height, format, {.heapType = HeapType::Visible}),
                  Status::Ok);
        for (size_t plane = 0; paint && plane < (format == SurfaceFormat::NV12 ? 2 : 1); ++plane)
            for (uint32_t y = 0; y < height / (plane + 1); ++y) {
                const auto row = Row(*surface, plane, y);
                for (uint32_t x = 0; x < row.size(); ++x) row[x] = std::byte(paint(plane, x, y));
            }
        return surface;
    }
    void Run(const ShaderPass& pass, const PassWork& work) {
        EXPECT_EQ(RunPass(device, pass, work), Status::Ok);
        device.MainWriter()->SubmitCommitted();
    }
};

/// A plane of an NV12 picture: 0 is luma, 1 is chroma.
const HwSurface* Plane(const OwnedSurface& surface, size_t index) {
    return surface->GetPlane(PlaneRole::Frame)->GetPlaneResource(index);
}

TEST(ShaderPass, ConvertsUnscaledVideoToRgbWithoutBlurringColumns) {
    for (const sim::Chip& chip : kChips) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        PassBed bed(chip);
        // Black and white columns alternate.
        constexpr int kBlack = 16, kWhite = 235, kGrey = 128;
        const auto columns = [](size_t plane, uint32_t x, uint32_t) {
            return plane == 1 ? kGrey : x % 2 ? kWhite : kBlack;
        };
        const OwnedSurface nv12 = bed.Make(SurfaceFormat::NV12, kWidth, kHeight, columns);
        // In YUY2, even bytes are luma and odd ones chroma.
        const OwnedSurface yuy2 =
            bed.Make(SurfaceFormat::YUY2, kWidth, kHeight, [](size_t, uint32_t x, uint32_t) {
                return x % 2 ? kGrey : x % 4 ? kWhite : kBlack;
            });
        const OwnedSurface target = bed.Make(SurfaceFormat::ARGB8888);
        const std::vector<ConstantRegister> matrix = RgbMatrix();
        // Black and white columns must not have become grey. Each pixel has four bytes, of which the last is
        // alpha.
        const auto expectColumns = [&] {
            for (uint32_t x = 0; x < 4 * kWidth; ++x) {
                const bool isAlpha = x % 4 == 3, isWhite = x / 4 % 2;
                ASSERT_EQ(bed.At(*target, 0, x, 5), isAlpha || isWhite ? 255 : 0) << "byte " << x;
            }
        };
        bed.Run(passes::kNv12ToRgb, {.targets = {target->MainPlane()},
                                     .images = {Plane(nv12, 0), Plane(nv12, 1)},
                                     .to = kAll,
                                     .from = kAll,
                                     .constants = matrix});
        expectColumns();
        // The same from YUY2, where two pixels share an element, after the target was cleared.
        const HwSurface* const packed = yuy2->MainPlane();
        const float width = static_cast<float>(packed->width);
        bed.Run(passes::kFill,
                {.targets = {target->MainPlane()}, .to = kAll, .constants = Constants({Grey(0)})});
        bed.Run(passes::kYuy2ToRgb, {.targets = {target->MainPlane()},
                                     .images = {packed, packed},
                                     .to = kAll,
                                     .from = {0, 0, width, kHeight},
                                     .constants = matrix});
        expectColumns();
    }
}

TEST(ShaderPass, RotatesAndDownscalesPictures) {
    PassBed bed(sim::kChip130);
    const OwnedSurface source = bed.Make(SurfaceFormat::ARGB8888, 8, 8, [](size_t, uint32_t x, uint32_t y) {
        return x / 4 * 16 + y;  // in hexadecimal, the column and the row
    });
    const struct {
        uint32_t rotation;      ///< clockwise, in degrees
        int topLeft, topRight;  ///< expected pixels
    } kRotations[] = {{0, 0x00, 0x70}, {90, 0x07, 0x00}, {180, 0x77, 0x07}, {270, 0x70, 0x77}};
    for (const auto& [rotation, topLeft, topRight] : kRotations) {
        SCOPED_TRACE(testing::Message() << rotation << " degrees");
        const OwnedSurface target = bed.Make(SurfaceFormat::ARGB8888, 8, 8);
        const SurfaceRect all{0, 0, 8, 8};
        bed.Run(passes::Copy(), {.targets = {target->MainPlane()},
                                 .images = {source->MainPlane()},
                                 .to = all,
                                 .from = all,
                                 .rotation = rotation});
        EXPECT_EQ(bed.At(*target, 0, 0, 0), topLeft);
        EXPECT_EQ(bed.At(*target, 0, 4 * 7, 0), topRight);
    }
    // At half the size, each pixel is the mean of four.
    const OwnedSurface small = bed.Make(SurfaceFormat::ARGB8888, 4, 4);
    bed.Run(passes::Copy(), {.targets = {small->MainPlane()},
                             .images = {source->MainPlane()},
                             .to = {0, 0, 4, 4},
                             .from = {0, 0, 8, 8}});
    // The second pixel of the second row covers the columns and rows 2 and 3.
    EXPECT_NEAR(bed.At(*small, 0, 4, 1), (0x22 + 0x23 + 0x32 + 0x33) / 4, 1);
}

TEST(ShaderPass, ScalesByATableOfFilterWeights) {
    PassBed bed(sim::kChip141);
    const auto ramp = [](size_t, uint32_t x, uint32_t y) { return 4 * x + 3 * y; };
    const OwnedSurface source = bed.Make(SurfaceFormat::NV12, kWidth, kHeight, ramp);
    // A row for each direction, with four weights for each phase. Here they interpolate linearly.
    constexpr uint32_t kPhases = 128;
    const OwnedSurface weights = bed.Make(SurfaceFormat::XRGB8888, 4 * kPhases, 2);
    for (uint32_t row = 0; row < 2; ++row)
        for (uint32_t phase = 0; phase < kPhases; ++phase) {
            const float t = static_cast<float>(phase) / kPhases;
            const std::array<float, 4> taps{0, 1 - t, t, 0};
            std::memcpy(&bed.Row(*weights, 0, row)[16 * phase], taps.data(), sizeof(taps));
        }
    const OwnedSurface target = bed.Make(SurfaceFormat::NV12, 2 * kWidth, 2 * kHeight);
    // The shader's constants are the size of the source and that of its pixels.
    const auto constants = Constants({{kWidth, kHeight, 0, 0}, {1.0f / kWidth, 1.0f / kHeight, 0, 0}});
    const auto scale = [&](float factor) {
        bed.Run(passes::kScalePlane, {.targets = {Plane(target, 0)},
                                      .images = {Plane(source, 0), weights->MainPlane()},
                                      .to = {0, 0, factor * kWidth, factor * kHeight},
                                      .from = kAll,
                                      .constants = constants});
    };
    scale(1);
    EXPECT_EQ(bed.At(*target, 0, 10, 5), ramp(0, 10, 5));
    scale(2);
    // At twice the size, pixels lie a quarter of a source pixel beside those of the source: 20 at 9.75, and
    // 21 at 10.25.
    EXPECT_NEAR(bed.At(*target, 0, 20, 10), 4 * 9.75 + 3 * 4.75, 1);
    EXPECT_NEAR(bed.At(*target, 0, 21, 11), 4 * 10.25 + 3 * 5.25, 1);
}

TEST(ShaderPass, DrawsOverlaysIntoLumaAndChromaAtTheirPosition) {
    PassBed bed(sim::kChip120);
    constexpr int kLuma = 40, kGrey = 128, kV = 90, kU = 200, kY = 160;
    const OwnedSurface target =
        bed.Make(SurfaceFormat::NV12, kWidth, kHeight,
                 [](size_t plane, uint32_t, uint32_t) { return plane ? kGrey : kLuma; });
    const OwnedSurface overlay = bed.Make(SurfaceFormat::AYUV8888, 8, 8, [](size_t, uint32_t x, uint32_t) {
        constexpr int kVuya[] = {kV, kU, kY, 255};
        return kVuya[x % 4];
    });
    // The overlay covers columns and rows 4 to 11 of luma, which are 2 to 5 of chroma.
    const SurfaceRect all{0, 0, 8, 8};
    bed.Run(passes::OverlayOnLuma(), {.targets = {Plane(target, 0)},
                                      .images = {Plane(target, 0), overlay->MainPlane()},
                                      .to = {4, 4, 12, 12},
                                      .from = all});
    bed.Run(passes::OverlayOnChroma(), {.targets = {Plane(target, 1)},
                                        .images = {Plane(target, 1), overlay->MainPlane()},
                                        .to = {2, 2, 6, 6},
                                        .from = all});
    // Luma to the left of the overlay, in it and to the right of it; then chroma in it and to the right of
    // it.
    EXPECT_EQ(bed.At(*target, 0, 3, 4), kLuma);
    EXPECT_EQ(bed.At(*target, 0, 4, 4), kY);
    EXPECT_EQ(bed.At(*target, 0, 12, 11), kLuma);
    EXPECT_EQ(bed.At(*target, 1, 4, 2), kU);
    EXPECT_EQ(bed.At(*target, 1, 5, 2), kV);
    EXPECT_EQ(bed.At(*target, 1, 12, 2), kGrey);
}

TEST(OverlayBlend, DrawsTheOverlayOverVideoAndBackground) {
    for (const sim::Chip& chip : kChips) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        PassBed bed(chip);
        const OwnedSurface video =
            bed.Make(SurfaceFormat::NV12, kWidth, kHeight,
                     [](size_t plane, uint32_t, uint32_t) { return plane == 0 ? 235 : 128; });
        const OwnedSurface overlay =
            bed.Make(SurfaceFormat::AYUV8888, 8, 8, [](size_t, uint32_t x, uint32_t) {
                constexpr int kVuya[] = {128, 128, 100, 255};
                return kVuya[x % 4];
            });
        const OwnedSurface target = bed.Make(SurfaceFormat::ARGB8888);
        // The first four columns are background, and the overlay covers the columns 12 to 19.
        constexpr uint32_t kBlackYuv = 0x108080;
        constexpr int kOverlayGrey = 98;  // luma 100 as RGB
        EXPECT_EQ(BlendToRgb(*target, kAll, {*video, kAll, {4, 0, kWidth + 4, kHeight}},
                             {*overlay, {0, 0, 8, 8}, {12, 4, 20, 12}}, kBlackYuv,
                             CscMatrix(ColorConversion::Bt601ToRgb), /*gamma=*/1),
                  Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        EXPECT_NEAR(bed.At(*target, 0, 4 * 1, 8), 0, 1) << "background";
        EXPECT_EQ(bed.At(*target, 0, 4 * 6, 8), 255) << "video";
        // The first and the last column of the overlay, and the video next to it: blue or red of each pixel.
        EXPECT_EQ(bed.At(*target, 0, 4 * 12, 8), kOverlayGrey);
        EXPECT_EQ(bed.At(*target, 0, 4 * 12 + 2, 8), kOverlayGrey);
        EXPECT_EQ(bed.At(*target, 0, 4 * 19 + 2, 11), kOverlayGrey);
        EXPECT_EQ(bed.At(*target, 0, 4 * 20 + 2, 11), 255);
    }
}

TEST(ShaderPass, FailsOnGpusWithoutPixelShaders) {
    PassBed bed(sim::kChip146);  // has only compute shaders
    const OwnedSurface target = bed.Make(SurfaceFormat::ARGB8888);
    EXPECT_EQ(RunPass(bed.device, passes::kFill, {.targets = {target->MainPlane()}, .to = kAll}),
              Status::Failed);
}

}  // namespace
}  // namespace mmd::shader_pass_test
