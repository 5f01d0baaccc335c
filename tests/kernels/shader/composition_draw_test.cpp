#include <bit>
#include <gtest/gtest.h>

#include "kernels/shader/draw_bed.h"
#include "kernels/shader/vertex_layout.h"

namespace mmd::composition_draw_test {
namespace {

constexpr uint32_t kWidth = 40, kHeight = 24;

constexpr sim::Chip kComposingChips[] = {sim::kChip110, sim::kChip120, sim::kChip125, sim::ChipFor(130, 0),
                                         sim::kChip130, sim::kChip135, sim::kChip141, sim::kChip142};

/// A position in the target, and the texture coordinates in all layers.
struct LayerVertex {
    std::array<int16_t, 2> position;
    std::array<std::array<float, 2>, 7> layers;  ///< x and y in each of the seven
};
static_assert(sizeof(LayerVertex) == 60);

/// How `LayerVertex` lies in memory, for the GPU: two 16-bit values, then two floats for each layer.
constexpr std::array<VertexElement, 8> kLayout = [] {
    std::array<VertexElement, 8> layout{{{.type = VertexType::Short2}}};
    for (uint32_t i = 1; i < layout.size(); ++i)
        layout[i] = {.type = VertexType::Float2, .offset = 8 * i - 4};
    return layout;
}();

ConstantRegister Constant(uint32_t index, const std::array<float, 4>& value) {
    return {index, std::bit_cast<std::array<uint32_t, 4>>(value)};
}

/// Draws with the shaders that compose up to seven layers.
struct ComposeBed : DrawBed {
    explicit ComposeBed(const sim::Chip& chip) : DrawBed(chip) {
        vertices = Make(4 * sizeof(LayerVertex), 1, SurfaceFormat::X8);
    }

    /// Places all layers over the whole target. The samples start in the centre of the first texel.
    void PlaceLayers(uint32_t width, uint32_t height) {
        const std::array<std::array<int16_t, 2>, 4> corners{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
        std::array<LayerVertex, 4> all;
        for (size_t i = 0; i < all.size(); ++i) {
            const auto [x, y] = corners[i];
            all[i].position = {static_cast<int16_t>(x * width), static_cast<int16_t>(y * height)};
            all[i].layers.fill({x + 0.5f / kWidth, y + 0.5f / kHeight});
        }
        std::memcpy(Row(*vertices, 0, 0).data(), all.data(), sizeof(all));
    }
    /// Draws all layers with the bound shader.
    Status Draw(PacketWriter& writer) {
        constexpr uint32_t kFirst[] = {0};  // the vertex with which the only rectangle begins
        return shaders.DrawRectangles(writer, {*vertices->MainPlane(), 4, sizeof(LayerVertex) / 4}, kFirst);
    }

    OwnedSurface vertices;
};

// Registers of the composing shaders' constants. Each row of a matrix has one.
constexpr uint32_t kAlphas = 0;           // of the layers
constexpr uint32_t kMatrixToRgb = 3;      // of the video
constexpr uint32_t kProgramAndGamma = 9;  // number of the shader's mode, and the exponent; 1 changes nothing
constexpr uint32_t kMatrixToYuv = 10;     // for YUV targets
constexpr uint32_t kPixelSize = 13;       // of the picture, whose width and height are 1
constexpr uint32_t kBilinear = 1;         // filter of a texture

/// Converts an NV12 picture to RGB.
void DrawVideo(ComposeBed& bed, VideoSurface& video, VideoSurface& target) {
    const CommandScope scope(bed.device);
    EXPECT_EQ(bed.shaders.BindShader(*scope, Shader::ComposeVideoUnbent, kLayout), Status::Ok);
    const SurfaceView& frame = *video.GetPlane(PlaneRole::Frame);
    // Layer 0 reads luma into the first component, layer 1 reads V and U.
    using enum ComponentSelect;
    frame.GetPlaneResource(0)->BindTexture(
        scope->Bindings(), /*slot=*/0,
        {.selects = {X, Zero, Zero, Zero}, .format = HwFormat::R8, .filter = kBilinear});
    frame.GetPlaneResource(1)->BindTexture(
        scope->Bindings(), /*slot=*/1,
        {.selects = {Y, X, Zero, Zero}, .format = HwFormat::R8G8, .filter = kBilinear});
    // Luma from 16 to 235 becomes 0 to 255, and chroma of 128 becomes 0.
    constexpr float kLuma = 1.1643835f, kOffset = -16 * kLuma / 255, kHalf = -128.0f / 255;
    const ConstantRegister constants[] = {
        Constant(kAlphas, {1, 0, 0, 0}),
        // The matrix from studio-range BT.601 to RGB.
        Constant(kMatrixToRgb, {kLuma, 0, 1.5960271f, kOffset + kHalf * 1.5960271f}),
        Constant(kMatrixToRgb + 1,
                 {kLuma, -0.3917616f, -0.812968f, kOffset - kHalf * (0.3917616f + 0.812968f)}),
        Constant(kMatrixToRgb + 2, {kLuma, 2.017231f, 0, kOffset + kHalf * 2.017231f}),
        Constant(kProgramAndGamma, {1, 1, 0, 0}),
    };
    EXPECT_EQ(scope->WriteConstantData(constants), Status::Ok);
    target.MainPlane()->BindRenderTarget(*scope, 0, HwFormat::R8G8B8A8);
    EXPECT_EQ(bed.Draw(*scope), Status::Ok);
}

/// Draws an NV12 picture to an RGB target, converted with the matrix of BT.601.
std::vector<uint8_t> ShowVideo(const sim::Chip& chip) {
    ComposeBed bed(chip);
    const OwnedSurface video = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
    const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::ARGB8888);
    // Luma rises to the right and downwards. U is 200 everywhere, and V is 90.
    for (uint32_t y = 0; y < kHeight; ++y)
        for (uint32_t x = 0; x < kWidth; ++x) {
            bed.Row(*video, /*plane=*/0, y)[x] = std::byte(16 + 5 * x + y);
            bed.Row(*video, /*plane=*/1, y / 2)[x] = std::byte(x % 2 ? 90 : 200);
        }
    bed.PlaceLayers(kWidth, kHeight);
    DrawVideo(bed, *video, *target);
    bed.Submit();
    return bed.Pixels(*target, 0, kHeight);
}

TEST(CompositionShader, ConvertsNv12VideoToTheSameRgbOnAllGpus) {
    const std::vector<uint8_t> expected = ShowVideo(kComposingChips[0]);
    ASSERT_EQ(expected.size(), 4 * kWidth * kHeight);
    // The first GPU converts by the formula of BT.601, and the others in the same way.
    constexpr size_t kColumn = 12;  // of the first row
    constexpr int kY = 76, kU = 200, kV = 90;
    const uint8_t* const pixel = &expected[4 * kColumn];
    EXPECT_NEAR(pixel[0], 1.164 * (kY - 16) + 2.017 * (kU - 128), 1) << "blue";
    EXPECT_NEAR(pixel[1], 1.164 * (kY - 16) - 0.392 * (kU - 128) - 0.813 * (kV - 128), 1) << "green";
    EXPECT_NEAR(pixel[2], 1.164 * (kY - 16) + 1.596 * (kV - 128), 1) << "red";
    for (const sim::Chip& chip : kComposingChips)
        EXPECT_EQ(ShowVideo(chip), expected) << "GPU " << chip.family;
}

/// Converts an RGB picture to NV12.
void DrawOnNv12(ComposeBed& bed, VideoSurface& picture, VideoSurface& target) {
    const CommandScope scope(bed.device);
    EXPECT_EQ(bed.shaders.BindShader(*scope, Shader::ComposePlaneToNv12, kLayout), Status::Ok);
    picture.MainPlane()->BindTexture(scope->Bindings(), /*slot=*/0,
                                     {.format = HwFormat::R8G8B8A8, .filter = kBilinear});
    const ConstantRegister constants[] = {
        Constant(kAlphas, {1, 0, 0, 0}),
        // The matrix from RGB to studio-range BT.601.
        Constant(kMatrixToYuv, {0.257f, 0.504f, 0.098f, 0.0625f}),
        Constant(kMatrixToYuv + 1, {-0.148f, -0.291f, 0.439f, 0.5f}),
        Constant(kMatrixToYuv + 2, {0.439f, -0.368f, -0.071f, 0.5f}),
        Constant(kPixelSize, {1.0f / kWidth, 1.0f / kHeight, 0, 0}),
    };
    EXPECT_EQ(scope->WriteConstantData(constants), Status::Ok);
    // The shader writes even lines, odd lines and chroma at once, two bytes of each: so it draws half of the
    // width and height.
    target.GetPlane(PlaneRole::TopField)->GetPlaneResource(0)->BindRenderTarget(*scope, 0, HwFormat::R8G8);
    target.GetPlane(PlaneRole::BottomField)->GetPlaneResource(0)->BindRenderTarget(*scope, 1, HwFormat::R8G8);
    target.GetPlane(PlaneRole::Frame)->GetPlaneResource(1)->BindRenderTarget(*scope, 2, HwFormat::R8G8);
    EXPECT_EQ(bed.Draw(*scope), Status::Ok);
}

TEST(CompositionShader, ConvertsRgbPicturesToNv12Planes) {
    for (const sim::Chip& chip : kComposingChips) {
        SCOPED_TRACE(testing::Message() << "GPU " << chip.family);
        ComposeBed bed(chip);
        const OwnedSurface picture = bed.Make(kWidth, kHeight, SurfaceFormat::ARGB8888);
        const OwnedSurface target = bed.Make(kWidth, kHeight, SurfaceFormat::NV12);
        // Black and white columns on even lines, red on odd ones.
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                const uint32_t color = y % 2 ? 0xFFFF0000 : x % 2 ? 0xFFFFFFFF : 0xFF000000;
                std::memcpy(&bed.Row(*picture, 0, y)[4 * x], &color, 4);
            }
        bed.PlaceLayers(kWidth / 2, kHeight / 2);
        DrawOnNv12(bed, *picture, *target);
        bed.Submit();
        for (const uint32_t x : {0u, 20u, kWidth - 2}) {  // even columns, which are black on even lines
            const auto at = [&](uint32_t plane, uint32_t row, uint32_t column) {
                return std::to_integer<int>(bed.Row(*target, plane, row)[column]);
            };
            constexpr int kBlack = 16, kWhite = 235, kRed = 81;  // luma
            EXPECT_NEAR(at(0, 10, x), kBlack, 1);
            EXPECT_NEAR(at(0, 10, x + 1), kWhite, 1);
            EXPECT_NEAR(at(0, 11, x), kRed, 1);
            EXPECT_NEAR(at(0, 11, x + 1), kRed, 1);
            // U and V are the mean of two grey and two red pixels.
            EXPECT_NEAR(at(1, 5, x), 128 - 0.148 * 255 / 2, 2);
            EXPECT_NEAR(at(1, 5, x + 1), 128 + 0.439 * 255 / 2, 2);
        }
    }
}

}  // namespace
}  // namespace mmd::composition_draw_test
