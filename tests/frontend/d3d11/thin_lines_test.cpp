#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <vector>

#include "frontend/d3d11/processor_application.h"

namespace mmd::thin_lines_test {
namespace {

/// A picture with four bright lines, each one pixel wide, is downscaled to 64 pixels, as a video and as a
/// graphics layer. The lines have different positions relative to the scaled pixels, but each must add the
/// same brightness in total, which follows from the scaling ratio.
TEST(DownscaledThinLines, KeepTheirTotalBrightnessAtEveryPictureWidth) {
    constexpr int kGround = 60, kLine = 200;  // grey values of the background and the lines
    constexpr uint32_t kWidth = ProcessorApplication::kWidth;
    constexpr uint32_t kAside = 6;  // pixels left and right of a line that may get some of its brightness
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const bool isText : {false, true})
            for (const uint32_t width : {76u, 100u, 116u, 127u, 150u, 180u}) {
                ProcessorApplication app(chip);
                const sim::SurfaceHandle picture = app.device.CreateSurface(
                    {.width = width, .height = (width + 1) * 3 / 4, .format = sim::kArgb8888});
                const double size = double(kWidth) / width;  // scaling ratio
                std::vector<uint32_t> lines;
                // On the output, the lines are near the columns 10, 24, 38 and 52.
                for (uint32_t i = 0; i < 4; ++i) lines.push_back(uint32_t((10 + 14 * i) / size) + i % 2);
                for (uint32_t y = 0; y < (width + 1) * 3 / 4; ++y)
                    for (uint32_t x = 0; x < width; ++x) {
                        const auto value = std::byte(std::ranges::count(lines, x) != 0 ? kLine : kGround);
                        // For the graphics layer: white, as opaque as the line is bright.
                        const std::array pixel =
                            isText ? std::array{std::byte(255), value} : std::array{value, std::byte(255)};
                        // Blue, green and red have the first value, and alpha the second.
                        for (uint32_t i = 0; i < 4; ++i)
                            app.device.View(picture).Row(0, y)[4 * x + i] = pixel[i / 3];
                    }
                const sim::SurfaceHandle screen = app.Surface(sim::kArgb8888, 0);
                std::vector<const Ticket*> shown{app.Input(picture)};
                if (isText) shown.insert(shown.begin(), app.Input(app.Surface(sim::kNv12, 16)));
                app.Set(&DxxFunctionTable::SetAlpha, kStream1, kOn, 1.0f);
                ASSERT_EQ(app.Blit(app.Output(screen), shown), 0u);
                for (const uint32_t line : lines) {
                    // Add up the brightness around the line's position in the output.
                    const auto middle = uint32_t((line + 0.5) * size);
                    double light = 0;
                    for (uint32_t x = middle - kAside; x <= middle + kAside; ++x) {
                        const auto [blue, green, red] = app.PixelAt(screen, x, 24);
                        light += green - kGround;
                        EXPECT_NEAR(blue, red, 2) << chip.family << " of " << width << " at " << x;
                    }
                    // The line's contrast times the scaling ratio, within a fifth.
                    EXPECT_NEAR(light / (kLine - kGround) / size, 1, 0.2)
                        << chip.family << (isText ? " text" : " photo") << " of " << width << " at " << line;
                }
            }
}

}  // namespace
}  // namespace mmd::thin_lines_test
