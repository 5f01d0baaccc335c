#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <string>

#include "videoproc/compose/frame_composer.h"
#include "videoproc/compositor/compose_plan.h"
#include "videoproc/compositor/kernel_compositor.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::compositor_test {
namespace {

constexpr uint32_t kWidth = 96, kHeight = 64;

using enum FrameLayer::Kind;

/// A device that makes videos and graphics of several formats, and draws them on a target of one format.
struct Scene : PictureBed {
    Scene(const sim::Chip& chip, SurfaceFormat targetFormat) : PictureBed(chip), format(targetFormat) {}

    VideoSurface& Video(uint32_t width, uint32_t height, SurfaceFormat videoFormat = SurfaceFormat::NV12) {
        return Keep(videoFormat, width, height, [&](VideoSurface& surface) {
            if (videoFormat == SurfaceFormat::YUY2) {
                // U and V alternate, in the bytes between luma.
                for (uint32_t y = 0; y < height; ++y)
                    for (uint32_t x = 0; x < width; ++x) {
                        const auto left = float(x), top = float(y);
                        Row(surface, 0, y)[2 * x] = Sample(0, left, top);
                        Row(surface, 0, y)[2 * x + 1] = Sample(1 + int(x % 2), left - float(x % 2), top);
                    }
                return;
            }
            for (uint32_t y = 0; y < height; ++y)
                for (uint32_t x = 0; x < width; ++x) {
                    Row(surface, 0, y)[x] = Sample(0, float(x), float(y));
                    if (y < height / 2)
                        Row(surface, 1, y)[x] = Sample(1 + int(x % 2), float(x), float(2 * y));
                }
        });
    }
    /// Adds a graphics layer whose colours and alpha are smooth gradients.
    VideoSurface& Graphic(uint32_t width, uint32_t height,
                          SurfaceFormat planeFormat = SurfaceFormat::ARGB8888) {
        return Keep(planeFormat, width, height, [&](VideoSurface& surface) {
            for (uint32_t y = 0; y < height; ++y)
                for (uint32_t x = 0; x < width; ++x) {
                    std::array<std::byte, 4> pixel{std::byte(2 * x), std::byte(3 * y), std::byte(200 - x - y),
                                                   std::byte(255 - 2 * x)};
                    if (planeFormat == SurfaceFormat::ABGR8888) std::swap(pixel[0], pixel[2]);
                    std::ranges::copy(pixel, &Row(surface, 0, y)[4 * x]);
                }
        });
    }

    VideoSurface& Keep(SurfaceFormat kind, uint32_t width, uint32_t height,
                       const std::function<void(VideoSurface&)>& fill) {
        surfaces.push_back(Make(width, height, kind));
        fill(*surfaces.back());
        return *surfaces.back();
    }

    /// Draws the layers, and returns the bytes of all planes of the target.
    std::vector<int> Draw(std::span<const FrameLayer> layers, bool withKernels) {
        const OwnedSurface target = Make(kWidth, kHeight, format);
        if (IsTwoPlane420(format)) {  // the compositor can't blend on 4:2:0 targets
            EXPECT_EQ(FrameComposer(device, withKernels).Compose(layers, *target), Status::Ok);
        } else {
            const std::unique_ptr<Compositor> compositor = MakeCompositor(device, withKernels);
            ComposePlan plan;
            EXPECT_EQ(compositor->Draw(plan.Make(layers, {*target}, *compositor)), Status::Ok);
        }
        device.MainWriter()->SubmitCommitted();
        // Collect the visible bytes, and reduce values of more than eight bits to eight.
        std::vector<int> all;
        const size_t planes = IsTwoPlane420(format) ? 2 : 1;
        const size_t valueBytes =
            format == SurfaceFormat::P010 || format == SurfaceFormat::R16G16B16A16F ? 2 : 1;
        for (size_t plane = 0; plane < planes; ++plane)
            for (uint32_t y = 0; y < kHeight / (plane + 1); ++y) {
                const auto row = Row(*target, plane, y).first((planes == 2 ? 1 : 4) * kWidth * valueBytes);
                std::ranges::transform(row, std::back_inserter(all),
                                       [](std::byte b) { return std::to_integer<int>(b); });
            }
        if (valueBytes == 2) return EightBitsOf(all, /*areIntegers=*/format == SurfaceFormat::P010);
        const bool hasTenBits = format == SurfaceFormat::RGB2101010 || format == SurfaceFormat::AYUV8888;
        return hasTenBits ? ColorsOfTenBits(all) : all;
    }
    /// Converts 16-bit integers or half floats to eight-bit values.
    static std::vector<int> EightBitsOf(const std::vector<int>& bytes, bool areIntegers) {
        std::vector<int> values;
        for (size_t i = 0; i < bytes.size(); i += 2) {
            const int value = bytes[i] | bytes[i + 1] << 8;
            // Half floats have ten bits of fraction below an implicit 1, and an exponent with a bias of 15.
            const double half = std::ldexp(1024 + (value & 1023), (value >> 10 & 31) - 25);
            values.push_back(areIntegers ? value >> 8 : int(std::lround(half * 255)));
        }
        return values;
    }
    /// The upper eight bits of each ten-bit component.
    static std::vector<int> ColorsOfTenBits(const std::vector<int>& bytes) {
        std::vector<int> colors;
        for (size_t i = 0; i < bytes.size(); i += 4) {
            const uint32_t pixel = uint32_t(bytes[i]) | uint32_t(bytes[i + 1]) << 8 |
                                   uint32_t(bytes[i + 2]) << 16 | uint32_t(bytes[i + 3]) << 24;
            // The components begin at the bits 0, 10 and 20. Leave out their two lowest bits.
            for (const uint32_t begin : {0, 10, 20}) colors.push_back(int(pixel >> (begin + 2) & 255));
        }
        return colors;
    }

    const SurfaceFormat format;
    std::vector<OwnedSurface> surfaces;
};

/// A layer that shows the whole surface in this rectangle.
FrameLayer Show(VideoSurface& surface, const PixelRect& to, const CscMatrix& matrix = CscMatrix()) {
    const bool isVideo =
        surface.GetFormat() == SurfaceFormat::NV12 || surface.GetFormat() == SurfaceFormat::YUY2;
    return {.kind = isVideo ? Video : Graphics,
            .surface = &surface,
            .source = {0, 0, float(surface.GetWidth()), float(surface.GetHeight())},
            .destination = to,
            .matrix = matrix};
}
/// The same layer with this alpha, rotation in degrees, and range of luma that its key hides.
FrameLayer With(FrameLayer layer, uint8_t alpha, uint32_t rotation = 0,
                std::optional<std::array<uint8_t, 2>> key = {}) {
    layer.alpha = alpha;
    layer.rotation = rotation;
    layer.key = key;
    return layer;
}

constexpr PixelRect kAll{0, 0, kWidth, kHeight}, kMiddle{20, 10, 70, 50}, kCorner{60, 30, 92, 62};
const FrameLayer kBackground{.kind = Color, .destination = kAll, .color = 0xFF102080};

/// Layers from the lowest to the highest.
struct SceneCase {
    std::string what;
    std::function<std::vector<FrameLayer>(Scene&)> layers;
};

const SceneCase kScenes[] = {
    {"a video", [](Scene& s) { return std::vector{Show(s.Video(kWidth, kHeight), kAll)}; }},
    {"a YUY2 video over a part of the background",
     [](Scene& s) {
         return std::vector{kBackground, Show(s.Video(kWidth, kHeight, SurfaceFormat::YUY2), kMiddle)};
     }},
    {"a video under three graphics, one of them ABGR",
     [](Scene& s) {
         return std::vector{Show(s.Video(48, 32), kAll), With(Show(s.Graphic(50, 40), kMiddle), 200),
                            Show(s.Graphic(32, 32, SurfaceFormat::ABGR8888), kCorner),
                            Show(s.Graphic(20, 20), {50, 25, 80, 55})};
     }},
    {"a translucent video and one with a luma key",
     [](Scene& s) {
         return std::vector{Show(s.Video(kWidth, kHeight), kAll), With(Show(s.Video(50, 40), kMiddle), 128),
                            With(Show(s.Video(32, 32, SurfaceFormat::YUY2), kCorner), /*alpha=*/255,
                                 /*rotation=*/0, /*key=*/std::array<uint8_t, 2>{100, 140})};
     }},
    {"a video under six graphics",
     [](Scene& s) {
         std::vector layers{Show(s.Video(kWidth, kHeight), kAll)};
         for (int32_t i = 0; i < 6; ++i)
             layers.push_back(With(Show(s.Graphic(40, 30), {8 * i, 5 * i, 8 * i + 40, 5 * i + 30}), 220));
         return layers;
     }},
    {"videos and graphics alternately",
     [](Scene& s) {
         return std::vector{Show(s.Video(kWidth, kHeight), kAll), With(Show(s.Graphic(50, 40), kMiddle), 200),
                            With(Show(s.Video(48, 32), kAll), 128),
                            With(Show(s.Graphic(32, 32), kCorner), 60)};
     }},
    {"graphics without a background",
     [](Scene& s) {
         return std::vector{Show(s.Graphic(50, 40), kMiddle), Show(s.Graphic(32, 32), kCorner),
                            With(Show(s.Graphic(40, 30, SurfaceFormat::XRGB8888), {0, 0, 40, 30}), 200)};
     }},
    {"a rotated video under rotated graphics",
     [](Scene& s) {
         return std::vector{With(Show(s.Video(kHeight, 40), kAll), 255, /*rotation=*/90),
                            With(Show(s.Graphic(70, 30), kMiddle), 200, /*rotation=*/270),
                            With(Show(s.Graphic(32, 32), kCorner), 255, /*rotation=*/180)};
     }},
};

/// Counts the values that differ by more than `most`.
size_t CountDifferences(const std::vector<int>& first, const std::vector<int>& second, int most = 1) {
    EXPECT_EQ(first.size(), second.size());
    size_t count = 0;
    for (size_t i = 0; i < std::min(first.size(), second.size()); ++i)
        count += std::abs(first[i] - second[i]) > most;
    return count;
}

TEST(Compositors, DrawIdenticalPicturesOnEveryGpu) {
    for (const SceneCase& c : kScenes) {
        std::vector<int> expected;
        for (const sim::Chip& chip : sim::kChipOfEachFamily) {
            for (const bool withKernels : {false, true}) {
                if (!withKernels && chip.family >= kFirstKernelOnlyFamily) continue;
                SCOPED_TRACE(c.what + (withKernels ? " by kernels on " : " drawn on ") +
                             std::to_string(chip.family));
                Scene scene(chip, SurfaceFormat::ARGB8888);
                const std::vector<FrameLayer> layers = c.layers(scene);
                const std::vector<int> picture = scene.Draw(layers, withKernels);
                if (expected.empty()) expected = picture;
                EXPECT_EQ(CountDifferences(picture, expected), 0u);
            }
        }
    }
}

/// Calculates the expected pixels of unscaled layers from the pictures themselves: a video, and graphics over
/// its middle, which have their own alpha for each pixel.
TEST(Compositors, BlendGraphicsOverVideo) {
    for (const bool withKernels : {false, true}) {
        Scene scene(sim::kChip130, SurfaceFormat::ARGB8888);
        const CscMatrix matrix(ColorConversion::Bt709ToRgb);
        VideoSurface &video = scene.Video(kWidth, kHeight), &plane = scene.Graphic(50, 40);
        const std::vector layers{Show(video, kAll, matrix), With(Show(plane, kMiddle), 100)};
        const std::vector<int> picture = scene.Draw(layers, withKernels);
        // Two pixels under the graphics, and two next to them.
        for (const auto& [x, y] : {std::pair{4u, 4u}, {30u, 20u}, {68u, 48u}, {80u, 50u}}) {
            SCOPED_TRACE(std::to_string(x) + ", " + std::to_string(y) +
                         (withKernels ? " by kernels" : " drawn"));
            const auto part = [&](int component) {
                return Scene::WaveAt(component, float(x), float(y)) / 255;
            };
            std::array<float, 3> color = matrix.Convert({part(0), part(1), part(2)});  // red first
            const bool isCovered = x >= 20 && x < 70 && y >= 10 && y < 50;             // by `kMiddle`
            for (size_t i = 0; i < 3; ++i) {
                float wanted = std::clamp(color[2 - i], 0.0f, 1.0f) * 255;
                if (isCovered) {
                    const auto pixel = scene.Row(plane, 0, y - 10).subspan(4 * (x - 20), 4);
                    // The layer's alpha of 100 reduces that of each pixel.
                    const float alpha = std::to_integer<int>(pixel[3]) / 255.0f * 100 / 255;
                    wanted += (float(std::to_integer<int>(pixel[i])) - wanted) * alpha;
                }
                // Chroma is interpolated between the samples, so it differs a little from the exact wave.
                EXPECT_NEAR(picture[4 * (kWidth * y + x) + i], wanted, 12) << "colour " << i;
            }
        }
    }
}

/// Chroma has an edge. With left-sited chroma, the first pixel to the right of the edge has all of the new
/// colour, and the last one to the left lies halfway between two samples. With chroma in the middle, these
/// pixels have three quarters and a quarter of it.
TEST(Compositors, RespectTheChromaSitingOfVideos) {
    constexpr uint32_t kEdge = 40;  // first pixel of the right half
    for (const ChromaSiting siting : {ChromaSiting::Middle, ChromaSiting::Left}) {
        Scene scene(sim::kChip130, SurfaceFormat::ARGB8888);
        VideoSurface& video = scene.Video(kWidth, kHeight);
        for (uint32_t y = 0; y < kHeight; ++y) {
            std::ranges::fill(scene.Row(video, 0, y), std::byte{120});
            for (uint32_t x = 0; x < kWidth && y < kHeight / 2; ++x)
                scene.Row(video, 1, y)[x] = std::byte(x < kEdge ? 110 : 150);
        }
        video.SetChromaSiting(siting);
        const std::vector layers{Show(video, kAll, CscMatrix(ColorConversion::Bt709ToRgb))};
        const std::vector<int> picture = scene.Draw(layers, /*withKernels=*/false);
        const auto redAt = [&](uint32_t x) { return picture[4 * (kWidth * 10 + x) + 2]; };
        // Chroma rises from 110 to 150 at the edge, and red with it. Nine pixels away, the edge has no
        // effect.
        const int step = redAt(kEdge + 9) - redAt(kEdge - 9);
        ASSERT_GT(step, 40);
        const bool isLeft = siting == ChromaSiting::Left;
        // The first pixel to the right of the edge, and the last one to the left of it.
        EXPECT_NEAR(redAt(kEdge) - redAt(kEdge - 9), isLeft ? step : step * 3 / 4, 2);
        EXPECT_NEAR(redAt(kEdge - 1) - redAt(kEdge - 9), isLeft ? step / 2 : step / 4, 2);
    }
}

TEST(Compositors, DrawEqualPicturesByShadersAndByKernels) {
    for (const SurfaceFormat format : {SurfaceFormat::NV12, SurfaceFormat::P010, SurfaceFormat::ABGR8888,
                                       SurfaceFormat::RGB2101010, SurfaceFormat::R16G16B16A16F}) {
        for (const SceneCase& c : kScenes) {
            std::vector<int> expected;
            for (const bool withKernels : {false, true}) {
                SCOPED_TRACE(c.what + (withKernels ? " by kernels on " : " drawn on ") +
                             std::to_string(int(format)));
                Scene scene(sim::kChip130, format);
                const std::vector<FrameLayer> layers = c.layers(scene);
                const std::vector<int> picture = scene.Draw(layers, withKernels);
                if (expected.empty()) expected = picture;
                EXPECT_NE(std::ranges::min(picture), std::ranges::max(picture));
                // RGB must be equal. For YUV targets, kernels convert by way of RGB, and at a layer's edge, a
                // chroma sample mixes both sides, so a few values may differ.
                const bool isYuv = IsTwoPlane420(format);
                EXPECT_LE(CountDifferences(picture, expected, isYuv ? 7 : 1),
                          isYuv ? picture.size() * layers.size() / 128 : 0);
            }
        }
    }
}

/// Some displays get ten-bit YUV (V, U and Y, in this order). Compares it with the same scene in RGB, which
/// is converted here.
TEST(Compositors, DrawEqualColorsInRgbAndTenBitYuv) {
    const CscMatrix toYuv(ColorConversion::RgbToBt709);
    for (const SceneCase& c : kScenes) {
        SCOPED_TRACE(c.what);
        Scene rgb(sim::kChip130, SurfaceFormat::ARGB8888), yuv(sim::kChip130, SurfaceFormat::AYUV8888);
        const std::vector<int> wanted = rgb.Draw(c.layers(rgb), /*withKernels=*/false);
        std::vector<int> picture = yuv.Draw(c.layers(yuv), /*withKernels=*/false), expected;
        for (size_t i = 0; i < wanted.size(); i += 4) {
            const auto part = [&](size_t color) { return float(wanted[i + color]) / 255; };
            const auto [y, u, v] = toYuv.Convert({part(2), part(1), part(0)});
            for (const float value : {v, u, y}) expected.push_back(int(std::lround(value * 255)));
            // Pixels without a layer, whose alpha is 0, aren't compared.
            if (wanted[i + 3] == 0) std::copy_n(expected.end() - 3, 3, &picture[i / 4 * 3]);
        }
        EXPECT_EQ(CountDifferences(picture, expected, 3), 0u);
    }
}

/// In ten bits, white and grey must have four times their eight-bit values.
TEST(Compositors, ConvertWhiteAndGreyExactlyBetweenBitDepths) {
    constexpr std::array kValues{235, 128};  // luma of white, and neutral chroma
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const auto& [from, to] : {std::pair{SurfaceFormat::NV12, SurfaceFormat::P010},
                                       {SurfaceFormat::P010, SurfaceFormat::NV12},
                                       {SurfaceFormat::P010, SurfaceFormat::P010}}) {
            SCOPED_TRACE(testing::Message() << chip.family << " from " << int(from) << " to " << int(to));
            Scene scene(chip, to);
            VideoSurface& video = scene.Keep(from, kWidth, kHeight, [&](VideoSurface& surface) {
                for (size_t plane = 0; plane < 2; ++plane)
                    for (uint32_t y = 0; y < kHeight >> plane; ++y)
                        for (size_t x = 0; x < 2 * kWidth; ++x)
                            if (from == SurfaceFormat::P010)  // the upper byte is the second one
                                scene.Row(surface, plane, y)[x] = std::byte(x % 2 * kValues[plane]);
                            else if (x < kWidth)
                                scene.Row(surface, plane, y)[x] = std::byte(kValues[plane]);
            });
            std::vector layers{Show(video, kAll, CscMatrix(ColorConversion::Bt709ToRgb))};
            layers[0].kind = Video;
            const OwnedSurface target = scene.Make(kWidth, kHeight, to);
            KernelCompositor compositor(scene.device);
            ComposePlan plan;
            ASSERT_EQ(compositor.Draw(plan.Make(layers, {*target}, compositor)), Status::Ok);
            scene.device.MainWriter()->SubmitCommitted();
            for (size_t plane = 0; plane < 2; ++plane) {
                const auto row = scene.Row(*target, plane, 9);
                // The upper byte of a ten-bit sample, whose last two bits are in the byte before.
                const int upper = std::to_integer<int>(row[21]);
                if (to == SurfaceFormat::NV12)
                    EXPECT_EQ(upper, kValues[plane]);
                else
                    EXPECT_EQ(upper << 2 | std::to_integer<int>(row[20]) >> 6, 4 * kValues[plane]);
            }
        }
}

/// The fields have different greys. When one is scaled to the full height, lines of the other must not show.
TEST(Compositors, ScaleASingleFieldToTheFullHeight) {
    using enum SurfaceFormat;
    constexpr int kTopLuma = 60, kBottomLuma = 180;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip141, sim::kChip142})
        for (const SurfaceFormat from : {NV12, YUY2, P010})
            for (const SurfaceFormat to : {XRGB8888, NV12})
                for (const bool withKernels : {false, true})
                    for (const PlaneRole field : {PlaneRole::TopField, PlaneRole::BottomField}) {
                        if (!withKernels && from == P010) continue;
                        Scene scene(chip, to);
                        VideoSurface& video = scene.Keep(from, kWidth, kHeight, [&](VideoSurface& surface) {
                            const uint32_t bytes = from == NV12 ? 1 : 2;
                            for (uint32_t y = 0; y < kHeight; ++y)
                                for (uint32_t x = 0; x < bytes * kWidth; ++x) {
                                    // YUY2 has luma in even bytes, P010 its upper eight bits in odd ones.
                                    const bool isLuma = from == NV12 || x % 2 == (from == YUY2 ? 0 : 1);
                                    const int luma = y % 2 == 0 ? kTopLuma : kBottomLuma;
                                    const int other = from == P010 ? 0 : 128;
                                    scene.Row(surface, 0, y)[x] = std::byte(isLuma ? luma : other);
                                    if (from != YUY2 && y % 2 == 0)
                                        scene.Row(surface, 1, y / 2)[x] = std::byte(isLuma ? 128 : other);
                                }
                        });
                        FrameLayer layer = Show(video, kAll, CscMatrix(ColorConversion::Bt709ToRgb));
                        layer.kind = Video;
                        layer.view = field;
                        layer.source.bottom = kHeight / 2;  // lines of a field
                        const int luma = field == PlaneRole::TopField ? kTopLuma : kBottomLuma;
                        const std::vector<int> shown = scene.Draw({&layer, 1}, withKernels);
                        const double wanted = to == NV12 ? luma : 255 * (luma - 16) / 219.0;
                        const size_t step = to == NV12 ? 1 : 4;  // bytes of a pixel
                        for (size_t i = 0; i < kWidth * kHeight * step; i += step)
                            ASSERT_NEAR(shown[i], wanted, 2)
                                << chip.family << (withKernels ? ", kernels, " : ", shaders, ")
                                << uint32_t(from) << " to " << uint32_t(to) << ", field " << uint32_t(field)
                                << ", value " << i;
                    }
}

}  // namespace
}  // namespace mmd::compositor_test
