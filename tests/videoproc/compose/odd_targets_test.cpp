#include <algorithm>
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

#include "videoproc/compose/frame_bed.h"
#include "videoproc/compose/frame_composer.h"

namespace mmd::odd_targets_test {
namespace {

using enum SurfaceFormat;
using Color = std::array<double, 3>;

constexpr PictureColors kColors{PictureColors::Matrix::Bt601};

/// Converts full-range RGB to BT.601 in studio range.
Color ToYuv(const Color& bgr) {
    const auto& [blue, green, red] = bgr;
    const double luma = 0.299 * red + 0.587 * green + 0.114 * blue;
    return {16 + luma * 219 / 255, 128 + (blue - luma) / 1.772 * 224 / 255,
            128 + (red - luma) / 1.402 * 224 / 255};
}

/// A picture whose colours are linear gradients: Y, Cb, Cr or blue, green, red.
struct Ramp {
    bool isVideo = false;
    int width = 0, height = 0;
    PixelRect to{};  ///< where it is shown
    double alpha = 1;
    Color first{}, across{}, down{};  ///< of the first pixel, and how it changes to the right and down

    Color At(double x, double y) const {
        Color color;
        for (size_t i = 0; i < color.size(); ++i) color[i] = first[i] + x * across[i] + y * down[i];
        return color;
    }
    /// The expected colour in the centre of a pixel of the target.
    Color ShownAt(double x, double y) const {
        // The coordinate in a picture of this size that is shown at `at`, between `begin` and `end`.
        const auto sourceOf = [](double at, int begin, int end, int size) {
            return std::clamp((at + 0.5 - begin) * size / (end - begin) - 0.5, 0.0, size - 1.0);
        };
        const Color color = At(sourceOf(x, to.left, to.right, width), sourceOf(y, to.top, to.bottom, height));
        return isVideo ? color : ToYuv(color);
    }
    VideoSurface& Paint(FrameBed& bed) const {
        const auto columns = uint32_t(width), lines = uint32_t(height);
        VideoSurface& picture = bed.Keep(bed.Make(columns, lines, isVideo ? NV12 : XRGB8888));
        const auto put = [&](size_t plane, uint32_t x, uint32_t y, double value) {
            bed.Row(picture, plane, y)[x] = std::byte(std::lround(value));
        };
        for (uint32_t y = 0; y < lines; ++y)
            for (uint32_t x = 0; x < columns; ++x) {
                // The four pixels of a chroma sample meet half a pixel further right and down.
                const Color color = At(x, y), chroma = At(x + 0.5, y + 0.5);
                if (isVideo) put(0, x, y, color[0]);
                for (uint32_t i = 0; i < 3 && !isVideo; ++i) put(0, 4 * x + i, y, color[i]);
                for (uint32_t i = 0; i < 2 && isVideo && x % 2 + y % 2 == 0; ++i)
                    put(1, x + i, y / 2, chroma[i + 1]);
            }
        return picture;
    }
};

/// Up to three overlapping pictures. The lowest one covers the whole target.
std::vector<Ramp> MakeRamps(std::mt19937& random, int width, int height) {
    const auto pick = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
    std::vector<Ramp> ramps(size_t(pick(1, 3)));
    for (Ramp& ramp : ramps) {
        ramp.isVideo = pick(0, 1) == 0;
        ramp.to = {0, 0, width, height};
        if (&ramp != ramps.data()) {
            ramp.to = {pick(0, width - 1), pick(0, height - 1)};
            ramp.to.right = pick(ramp.to.left + 1, width);
            ramp.to.bottom = pick(ramp.to.top + 1, height);
            ramp.alpha = pick(0, 1) == 0 ? 0.5 : 1;
        }
        const bool isScaled = pick(0, 1) == 0;
        ramp.width = isScaled ? pick(8, 60) : ramp.to.right - ramp.to.left;
        ramp.height = isScaled ? pick(8, 60) : ramp.to.bottom - ramp.to.top;
        // Colours near grey that change slowly, so that no value is clipped.
        for (size_t i = 0; i < 3; ++i) {
            ramp.first[i] = pick(115, 140);
            ramp.across[i] = pick(-8, 8) / 40.0;
            ramp.down[i] = pick(-8, 8) / 40.0;
        }
    }
    return ramps;
}

/// Composes up to three random gradients on NV12 and P010 targets of random sizes, and compares each pixel.
/// The last chroma samples of odd sizes belong to one or two pixels instead of four.
TEST(FrameComposer, MatchesCalculatedColorsOnNv12TargetsOfAnySize) {
    constexpr uint32_t kFrames = 50;
    for (const sim::Chip& chip :
         {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142, sim::kChip143, sim::kChip146})
        for (uint32_t seed = 0; seed < kFrames; ++seed) {
            std::mt19937 random(seed);
            std::uniform_int_distribution sizes(1, 60);
            const int width = sizes(random), height = sizes(random);
            const SurfaceFormat format = seed % 3 == 0 ? P010 : NV12;
            SCOPED_TRACE(testing::Message() << chip.family << ", frame " << seed << ": " << width << " x "
                                            << height << ' ' << GetSurfaceFormatName(format));
            FrameBed bed(chip);
            VideoSurface& target = bed.Keep(bed.Make(uint32_t(width), uint32_t(height), format));
            const bool isLeft = seed % 2 != 0;  // chroma siting
            target.SetChromaSiting(isLeft ? ChromaSiting::Left : ChromaSiting::Middle);
            const std::vector<Ramp> ramps = MakeRamps(random, width, height);
            std::vector<FrameStream> streams;
            for (const Ramp& ramp : ramps) {
                VideoSurface& picture = ramp.Paint(bed);
                streams.push_back({.views = {{{&picture, WholeRect(picture)}}},
                                   .destination = ToSurfaceRect(ramp.to),
                                   .colors = kColors});
                if (ramp.alpha != 1) streams.back().alpha = float(ramp.alpha);
            }
            ASSERT_EQ(FrameComposer(bed.device)
                          .ComposeFrame({.outputs = {&target},
                                         .target = WholeRect(target),
                                         .colors = kColors,
                                         .streams = streams}),
                      Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();

            const auto valueAt = [&](size_t plane, int x, int y) {
                const size_t bytes = format == P010 ? 2 : 1;  // the lower byte first
                return std::to_integer<int>(
                    bed.Row(target, plane, uint32_t(y))[size_t(x) * bytes + bytes - 1]);
            };
            // Blend the expected colours of each pixel, and of the chroma sample that begins there. The
            // sample isn't compared if an edge of a picture goes through its pixels (`isMixed`).
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    Color luma{}, chroma{};
                    bool isMixed = false;
                    // The pixels that a chroma sample covers; with left siting also the one to the left.
                    const int rightX = std::min(x + 1, width - 1), belowY = std::min(y + 1, height - 1),
                              leftX = isLeft ? std::max(x - 1, 0) : x;
                    for (const Ramp& ramp : ramps) {
                        const bool isShown = ramp.to.Contains({x, y, x + 1, y + 1});
                        // The picture's colour in the pixel, and at the position of the chroma sample.
                        const Color own = ramp.ShownAt(x, y),
                                    between = ramp.ShownAt(isLeft ? x : x + 0.5, y + 0.5);
                        for (size_t i = 0; i < 3 && isShown; ++i) {
                            luma[i] += (own[i] - luma[i]) * ramp.alpha;
                            chroma[i] += (between[i] - chroma[i]) * ramp.alpha;
                        }
                        for (const auto& [column, line] : {std::pair{leftX, y},
                                                           {leftX, belowY},
                                                           {rightX, y},
                                                           {x, belowY},
                                                           {rightX, belowY}})
                            isMixed |= isShown != ramp.to.Contains({column, line, column + 1, line + 1});
                    }
                    ASSERT_NEAR(valueAt(0, x, y), luma[0], 2) << x << ", " << y;
                    if (x % 2 + y % 2 != 0 || isMixed) continue;  // chroma samples begin at even positions
                    // Compute kernels place the chroma of a single last column half a pixel too far left.
                    const double most = x == width - 1 ? 3 : 2;
                    ASSERT_NEAR(valueAt(1, x, y / 2), chroma[1], most) << x << ", " << y;
                    ASSERT_NEAR(valueAt(1, x + 1, y / 2), chroma[2], most) << x << ", " << y;
                }
        }
}

}  // namespace
}  // namespace mmd::odd_targets_test
