// Graphics layers, such as subtitles, that are scaled. `SetAlpha` also makes the alpha channel of their
// pixels count, so the tests call it with 1.

#include <array>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "frontend/d3d11/processor_application.h"

namespace mmd::text_edges_test {
namespace {

constexpr uint32_t kHalfFloat = 113;  // format with 16-bit floats
constexpr uint32_t kWidth = ProcessorApplication::kWidth;

// Colour spaces, by their numbers in Direct3D 11.
constexpr uint32_t kLinearRgb = 1, kBt709 = 8, kPqRgb = 12, kStudioPq = 13;

struct Output {
    uint32_t format, space;  // `space` is a colour space
};
constexpr Output kOutputs[]{{sim::kArgb8888, kSdrRgb},  {sim::kRgb2101010, kSdrRgb},
                            {sim::kRgb2101010, kPqRgb}, {kHalfFloat, kLinearRgb},
                            {sim::kNv12, kBt709},       {sim::kP010, kStudioPq}};

/// Green or luma of pixel `x` in line 20, in 8-bit steps. Linear light gets a gamma of 2.2.
double CodeAt(ProcessorApplication& app, sim::SurfaceHandle screen, uint32_t format, uint32_t x) {
    const auto row = app.device.View(screen).Row(0, 20);
    const auto load = [&]<typename T>(size_t index, T value) {
        std::memcpy(&value, &row[index * sizeof(T)], sizeof(T));
        return value;
    };
    switch (format) {
        case kHalfFloat: {
            // A half float has ten bits of mantissa, and then five of exponent.
            const uint16_t bits = load(4 * x + 1, uint16_t{});
            return 255 * std::pow(std::ldexp(1 + (bits & 0x3FF) / 1024.0, (bits >> 10 & 0x1F) - 15), 1 / 2.2);
        }
        case sim::kRgb2101010: return (load(x, uint32_t{}) >> 10 & 0x3FF) / 4.0;
        case sim::kNv12: return load(x, uint8_t{});
        case sim::kP010: return load(x, uint16_t{}) / 256.0;
        default: return load(4 * x + 1, uint8_t{});
    }
}

/// The left half of the layer is white, and the right half is transparent. The layer is upscaled to the whole
/// output. From left to right, the brightness must fall from white to the video's, and not below.
TEST(GraphicsLayers, FadeIntoTheVideoWithoutADarkEdgeWhenUpscaled) {
    // Width and height of the layer, a quarter of the output's, and the number of its white columns.
    constexpr uint32_t kTextWidth = 16, kTextHeight = 12, kLetter = 8;
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const Output& output : kOutputs) {
            SCOPED_TRACE(testing::Message() << chip.family << ' ' << output.format << ' ' << output.space);
            ProcessorApplication app(chip);
            const sim::SurfaceHandle layer = app.device.CreateSurface(
                {.width = kTextWidth, .height = kTextHeight, .format = sim::kArgb8888});
            for (uint32_t y = 0; y < kTextHeight; ++y)
                std::ranges::fill(app.device.View(layer).Row(0, y).subspan(0, 4 * kLetter), std::byte(255));
            const sim::SurfaceHandle screen = app.device.CreateSurface(
                {.width = kWidth, .height = ProcessorApplication::kHeight, .format = output.format});
            app.Set(&DxxFunctionTable::SetOutputColorSpace, output.space);
            app.Set(&DxxFunctionTable::SetAlpha, kStream1, kOn, 1.0f);
            ASSERT_EQ(
                app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 180)), app.Input(layer)}),
                0u);
            // The last pixel is the video alone, and the first one the white layer.
            const double video = CodeAt(app, screen, output.format, kWidth - 1);
            double last = CodeAt(app, screen, output.format, 0);
            EXPECT_GT(last, video + 3) << "there is no edge to examine";
            // Each pixel is at most as bright as the one before, and at least as bright as the video. One
            // step of 255 is allowed for rounding.
            for (uint32_t x = 0; x < kWidth; ++x) {
                const double code = CodeAt(app, screen, output.format, x);
                EXPECT_LE(code, last + 1) << x;
                EXPECT_GE(code, video - 1) << x;
                last = code;
            }
        }
}

TEST(GraphicsLayers, FadeIntoTheVideoWithoutADarkEdgeWhenUpscaledInHalfFloat) {
    // Width and height of the layer, a quarter of the output's, and the number of its white columns.
    constexpr uint32_t kTextWidth = 16, kTextHeight = 12, kLetter = 8;
    constexpr uint16_t kOne = 0x3C00;  // 1.0 as a half float
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        ProcessorApplication app(chip);
        const sim::SurfaceHandle layer =
            app.device.CreateSurface({.width = kTextWidth, .height = kTextHeight, .format = kHalfFloat});
        for (uint32_t y = 0; y < kTextHeight; ++y)
            for (size_t i = 0; i < 4 * kLetter; ++i)
                std::memcpy(&app.device.View(layer).Row(0, y)[2 * i], &kOne, sizeof(kOne));
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        app.Set(&DxxFunctionTable::SetAlpha, kStream1, kOn, 1.0f);
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 180)), app.Input(layer)}),
                  0u);
        // The last pixel is the video alone, and the first one the white layer.
        const double video = CodeAt(app, screen, sim::kArgb8888, kWidth - 1);
        double last = CodeAt(app, screen, sim::kArgb8888, 0);
        EXPECT_GT(last, video + 3) << "there is no edge to examine";
        // Each pixel is at most as bright as the one before, and at least as bright as the video. One step of
        // 255 is allowed for rounding.
        for (uint32_t x = 0; x < kWidth; ++x) {
            const double code = CodeAt(app, screen, sim::kArgb8888, x);
            EXPECT_LE(code, last + 1) << x;
            EXPECT_GE(code, video - 1) << x;
            last = code;
        }
    }
}

/// The layer has one column in four with four times the brightness of white; the others are invisible.
/// Downscaled 4:1, this is white all over.
TEST(GraphicsLayers, KeepTheBrightnessOfFineLinesWhenDownscaledInHalfFloat) {
    constexpr uint32_t kRatio = 4;
    // Red, green and blue of 4.0, and an alpha of 1.0, as half floats.
    constexpr std::array<uint16_t, 4> kLamp{0x4400, 0x4400, 0x4400, 0x3C00};
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        ProcessorApplication app(chip);
        const sim::SurfaceHandle layer =
            app.device.CreateSurface({.width = kRatio * kWidth,
                                      .height = kRatio * ProcessorApplication::kHeight,
                                      .format = kHalfFloat});
        for (uint32_t y = 0; y < kRatio * ProcessorApplication::kHeight; ++y)
            for (uint32_t x = 0; x < kRatio * kWidth; x += kRatio)
                std::memcpy(&app.device.View(layer).Row(0, y)[sizeof(kLamp) * x], &kLamp, sizeof(kLamp));
        const sim::SurfaceHandle screen = app.device.CreateSurface(
            {.width = kWidth, .height = ProcessorApplication::kHeight, .format = kHalfFloat});
        app.Set(&DxxFunctionTable::SetOutputColorSpace, kLinearRgb);
        app.Set(&DxxFunctionTable::SetAlpha, kStream1, kOn, 1.0f);
        ASSERT_EQ(app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 16)), app.Input(layer)}),
                  0u);
        for (uint32_t x = 2; x + 2 < kWidth; ++x)  // without the edges
            EXPECT_NEAR(CodeAt(app, screen, kHalfFloat, x), 255, 3) << chip.family << ", " << x;
    }
}

/// In 4:2:0 outputs four pixels share a chroma sample. At odd positions some of them belong to the video, and
/// others to the red layer. Fails if a sample isn't the mean of its pixels. Where the colour space has
/// left-sited chroma (`isLeft`), the pixel before the pair contributes, too.
void ExpectSharedColors(uint32_t space, bool isLeft, uint32_t quarters = 0) {
    constexpr int kSide = 5;    // width and height of the layer
    constexpr int kFilm = 128;  // Cr of the grey video
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [left, top] : {std::pair{20, 10}, {21, 11}, {22, 13}, {59, 27}, {0, 0}, {1, 2}}) {
            SCOPED_TRACE(testing::Message()
                         << chip.family << " at " << left << ", " << top << ", turned " << quarters);
            ProcessorApplication app(chip);
            app.Set(&DxxFunctionTable::SetRotation, kStream1, kOn, quarters);
            app.Set(&DxxFunctionTable::SetOutputColorSpace, space);
            app.Set(&DxxFunctionTable::SetColorSpace, kStream0, space);
            const sim::SurfaceHandle layer = app.Surface(sim::kArgb8888, 0),
                                     screen = app.Surface(sim::kNv12, 0);
            for (uint32_t y = 0; y < kSide; ++y)
                for (uint32_t x = 0; x < kSide; ++x)
                    for (const uint32_t byte : {2u, 3u})  // red and alpha
                        app.device.View(layer).Row(0, y)[4 * x + byte] = std::byte(255);
            const HostRect part{0, 0, kSide, kSide}, place{left, top, left + kSide, top + kSide};
            app.Set(&DxxFunctionTable::SetAlpha, kStream1, kOn, 1.0f);
            app.Set(&DxxFunctionTable::SetSourceRect, kStream1, kOn, &part);
            app.Set(&DxxFunctionTable::SetDestinationRect, kStream1, kOn, &place);
            ASSERT_EQ(
                app.Blit(app.Output(screen), {app.Input(app.Surface(sim::kNv12, 100)), app.Input(layer)}),
                0u);
            // How many of two pixels, from `pixel` on, belong to the layer, which begins at `first`.
            const auto overlap = [](int pixel, int first) {
                return std::max(std::min(pixel + 2, first + kSide) - std::max(pixel, first), 0);
            };
            const auto redOf = [&](int x, int y) {
                return std::to_integer<int>(app.device.View(screen).Row(1, uint32_t(y))[2 * size_t(x) + 1]);
            };
            // A sample in the middle of the layer has its full colour.
            const int full = redOf((left + 2) / 2, (top + 2) / 2);
            EXPECT_GT(full, 200) << "red has a high Cr";
            // All chroma samples of the lines 0 to 35, of which the lowest layer ends in line 31.
            for (int y = 0; y < 18; ++y)
                for (int x = 0; x < 32; ++x) {
                    // A sample is made of two pairs of pixels in each of two lines, so 8 pixels count. With
                    // left siting, the first pair begins one pixel earlier: the pixel in the middle counts
                    // twice. Else both pairs are the same.
                    int before = overlap(2 * x - isLeft, left);
                    // At the frame's edge, its first pixel is repeated for the missing one before it.
                    if (x == 0 && isLeft) before = left == 0 ? 2 : 0;
                    const int across = before + overlap(2 * x, left);
                    EXPECT_NEAR(redOf(x, y), kFilm + across * overlap(2 * y, top) * (full - kFilm) / 8, 1)
                        << x << ", " << y;
                }
        }
}

TEST(GraphicsLayers, BlendSharedChromaSamplesWithTheVideoAtOddPositions) {
    constexpr uint32_t kInTheMiddle = 5, kOnTheLeft = 6;  // colour spaces, by their chroma siting
    ExpectSharedColors(kInTheMiddle, /*isLeft=*/false);
    for (const uint32_t quarters : {0u, 1u, 2u}) ExpectSharedColors(kOnTheLeft, /*isLeft=*/true, quarters);
}

/// Several scaled layers share an intermediate surface. Pixels next to each layer may hold anything, and must
/// not bleed into it.
TEST(GraphicsLayers, LookTheSameWhenAnotherUpscaledLayerIsAdded) {
    constexpr uint32_t kSide = 24;  // of each layer on the output: twice that of its source rectangle
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146})
        for (const uint32_t format : {sim::kArgb8888, sim::kNv12})
            for (const HostRect& part : {HostRect{0, 0, 12, 12}, {20, 9, 32, 21}}) {
                ProcessorApplication app(chip);
                const sim::SurfaceHandle letters = app.Surface(sim::kArgb8888, 0),
                                         screen = app.Surface(format, 0);
                std::minstd_rand random(5);
                // Fills all pixels outside `kept` with random values.
                const auto paint = [&](const HostRect& kept) {
                    for (int y = 0; y < int(ProcessorApplication::kHeight); ++y)
                        for (int x = 0; x < int(kWidth); ++x)
                            for (int i = 0; i < 4; ++i)
                                if (x < kept.left || x >= kept.right || y < kept.top || y >= kept.bottom)
                                    app.device.View(letters).Row(0, uint32_t(y))[size_t(4 * x + i)] =
                                        std::byte(random() >> 8);
                };
                paint({});
                std::vector<const Ticket*> shown{app.Input(app.Surface(sim::kNv12, 90))};
                std::array<std::vector<std::byte>, 2> layers;  // the first layer, as each frame shows it
                // The first frame has one layer, and the second frame two next to each other.
                for (uint32_t i = 0; i < layers.size(); ++i) {
                    const auto left = int32_t(2 + 30 * i);
                    const HostRect place{left, 4, left + int32_t(kSide), 4 + int32_t(kSide)};
                    app.Set(&DxxFunctionTable::SetAlpha, i + 1, kOn, 1.0f);
                    app.Set(&DxxFunctionTable::SetSourceRect, i + 1, kOn, &part);
                    app.Set(&DxxFunctionTable::SetDestinationRect, i + 1, kOn, &place);
                    shown.push_back(app.Input(letters));
                    ASSERT_EQ(app.Blit(app.Output(screen), shown), 0u);
                    // The second frame has the same first layer, but other pixels around it.
                    paint(part);
                    for (uint32_t y = 0; y < kSide + 8; ++y) {
                        const auto row = app.device.View(screen).Row(0, y);
                        // The part of the output with the first layer.
                        const auto first = row.first((kSide + 4) * (format == sim::kNv12 ? 1 : 4));
                        layers[i].insert(layers[i].end(), first.begin(), first.end());
                    }
                }
                for (size_t i = 0; i < layers[0].size(); ++i)
                    ASSERT_NEAR(std::to_integer<int>(layers[0][i]), std::to_integer<int>(layers[1][i]), 1)
                        << chip.family << ' ' << format << " from " << part.left << ", byte " << i;
            }
}

/// Each layer is downscaled horizontally only, and stored below the one before. Nothing of the wider layer
/// may bleed into the narrower one.
TEST(GraphicsLayers, ContainNoPixelsOfWiderLayersWhenDownscaled) {
    // Source and destination rectangles: 6 columns become 1, and 24 become 3.
    constexpr HostRect kParts[]{{0, 0, 6, 1}, {0, 0, 24, 1}}, kPlaces[]{{10, 2, 11, 8}, {4, 10, 7, 46}};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        ProcessorApplication app(chip);
        const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
        std::vector<const Ticket*> shown{app.Input(app.Surface(sim::kNv12, 16))};
        for (uint32_t i = 0; i < 2; ++i) {
            app.Set(&DxxFunctionTable::SetAlpha, i + 1, kOn, 1.0f);
            app.Set(&DxxFunctionTable::SetSourceRect, i + 1, kOn, &kParts[i]);
            app.Set(&DxxFunctionTable::SetDestinationRect, i + 1, kOn, &kPlaces[i]);
            shown.push_back(app.Input(app.Surface(sim::kArgb8888, 255)));
        }
        ASSERT_EQ(app.Blit(app.Output(screen), shown), 0u);
        // The second layer is white from top to bottom.
        for (const uint32_t y : {10u, 20u, 45u}) EXPECT_GT(app.PixelAt(screen, 5, y)[1], 250) << chip.family;
    }
}

}  // namespace
}  // namespace mmd::text_edges_test
