/*
 * Scales one decoded video picture with a table of GPU filters and measures, as PSNR, how close
 * their luma comes to a windowed sinc filter computed on the CPU. The reference is computed once
 * for each size; then every filter that exists on a simulated GPU family draws into a target of
 * its own. The drawing must be submitted before the target's bytes are read. Bounds depend on
 * whether the picture shrinks, grows or keeps its size, and are lowered for GPUs that have only
 * four taps.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>

#include "videoproc/scaling/film_picture.h"

namespace mmd::film_quality_test {
namespace {

/// Scales rows with a three-lobe sinc filter, which covers as many texels as the ratio needs.
std::vector<float> ScaleRows(const std::vector<float>& from, uint32_t width, uint32_t newWidth) {
    const size_t rows = from.size() / width;
    std::vector<float> to(rows * newWidth);
    // The ratio is old size by new. Only shrinking widens the filter: at half the size it reaches
    // 6 texels to each side, while enlarging keeps it at 3.
    const double ratio = double{1} * width / newWidth, stretch = std::max(ratio, 1.0);
    for (uint32_t x = 0; x < newWidth; ++x) {
        // Pixel centres lie at halves, so the new centre is converted to an index of old pixels.
        // At a ratio of 2, new pixel 0 gets 0.5, midway between the old pixels 0 and 1, and reads
        // the indices -5 to 6. At a ratio of 1, the middle is x itself.
        const double middle = (x + 0.5) * ratio - 0.5;
        const int first = static_cast<int>(std::ceil(middle - 3 * stretch));
        const int last = static_cast<int>(std::floor(middle + 3 * stretch));
        std::vector<double> weights;
        double sum = 0;
        for (int i = first; i <= last; ++i) {
            // A sinc, windowed by the middle lobe of one that is three times as wide.
            const double t = std::numbers::pi * (i - middle) / stretch;
            // At the centre, both quotients would be 0 / 0, so their limit of 1 is used. In an
            // unscaled picture, the other texels are at multiples of pi, where the sine is almost
            // 0, so each pixel keeps its value.
            weights.push_back(std::abs(t) < 1e-9 ? 1 : std::sin(t) / t * std::sin(t / 3) / (t / 3));
            sum += weights.back();
        }
        // The weights depend only on the column, so all rows share them.
        for (size_t row = 0; row < rows; ++row) {
            double value = 0;
            // Indices beyond an edge, such as -5, read the edge pixel again.
            for (int i = first; i <= last; ++i)
                value +=
                    weights[static_cast<size_t>(i - first)] *
                    from[row * width + static_cast<size_t>(std::clamp(i, 0, static_cast<int>(width) - 1))];
            // The sampled weights don't add up to the same sum at each position. Dividing by it
            // keeps flat areas at their brightness.
            to[row * newWidth + x] = static_cast<float>(value / sum);
        }
    }
    return to;
}

// Turns columns into rows, so that ScaleRows can scale vertically too. With a width of 3 and two
// rows, index 4 (column 1, row 1) moves to 1 * 2 + 1 = 3. The result's rows are as long as the old
// height, which a second call needs as its width to undo this.
std::vector<float> Transpose(const std::vector<float>& from, uint32_t width) {
    std::vector<float> transposed(from.size());
    const size_t height = from.size() / width;
    for (size_t i = 0; i < from.size(); ++i) transposed[i % width * height + i / width] = from[i];
    return transposed;
}

/// The video picture's luma, scaled by a slow reference scaler of high quality, and rounded.
std::vector<float> ScaleByReference(uint32_t width, uint32_t height) {
    const sim::Frame& film = GetVideoPicture();
    const std::vector<float> luma(film.planes[0].begin(), film.planes[0].end());
    const std::vector<float> wide = ScaleRows(luma, film.width, width);
    std::vector<float> scaled = Transpose(ScaleRows(Transpose(wide, width), film.height, height), height);
    // The sinc's negative lobes can overshoot at edges, so values are limited to the range of a
    // byte. Rounding waits until both directions are scaled, so that errors don't add up.
    for (float& value : scaled) value = std::round(std::clamp(value, 0.0f, 255.0f));
    return scaled;
}

struct Filter {
    const char* name;
    /// The least PSNR against the reference scaler, in dB, measured to a tenth: for smaller sizes (half and
    /// seven tenths), and for a larger one.
    float smaller, larger;
    // Callers capture the filter or the function that writes the weights, which a plain function
    // pointer couldn't hold.
    std::function<Status(VideoSurface& target, VideoSurface& source)> scale;
    // An entry that leaves this out runs on every family.
    bool (*existsOn)(uint32_t family) = [](uint32_t) { return true; };
};

/// A filter of the polyphase scaler.
Filter PolyphaseFilter(const char* name, float smaller, float larger, ScalerFilter filter) {
    return {name, smaller, larger, [filter](VideoSurface& target, VideoSurface& source) {
                return PolyphaseScaler(target.Device())
                    .Scale(target, source, WholeRect(target), WholeRect(source), filter);
            }};
}
/// Four taps, whose table of weights `write` fills.
template <typename WriteTable>
Filter WeightedFilter(const char* name, float smaller, float larger, WriteTable write) {
    return {name, smaller, larger,
            [write](VideoSurface& target, VideoSurface& source) {
                OwnedSurface weights;
                // New size by old, the inverse of the ratio in ScaleRows. It is capped at 1 for
                // enlarged pictures: 0.5 stays 0.5, but 1.5 becomes 1.
                const float ratio =
                    static_cast<float>(target.GetWidth()) / static_cast<float>(source.GetWidth());
                // ASSERT_EQ can't be used here, because it returns without a value. A failure is
                // recorded, and scaling goes on.
                EXPECT_EQ(write(target.Device(), weights, std::min(ratio, 1.0f)), Status::Ok);
                return ScalePlanes(*target.GetPlane(PlaneRole::Frame), *source.GetPlane(PlaneRole::Frame),
                                   WholeRect(target), WholeRect(source),
                                   {.fourTaps = true, .weights = weights.get()});
            },
            [](uint32_t family) { return family < kFirstKernelOnlyFamily; }};
}

TEST(ScalingFilters, MatchASincReferenceScalerOnEveryGpu) {
    // Each filter with its least PSNR for smaller sizes, and for a larger one.
    const Filter filters[] = {
        PolyphaseFilter("2 x 2", 37.6f, 39.1f, ScalerFilter::Taps22),
        PolyphaseFilter("4 x 4", 39.1f, 46.3f, ScalerFilter::Taps44),
        PolyphaseFilter("8 x 4", 38.9f, 47.1f, ScalerFilter::Taps84),
        PolyphaseFilter("8 x 8", 44, 48.1f, ScalerFilter::Taps88),
        PolyphaseFilter("8 x 8 with fewer for chroma", 44, 48.1f, ScalerFilter::Adaptive),
        {"compute kernels", 44, 48.1f,
         [](VideoSurface& target, VideoSurface& source) {
             // Plane 0 is enough, since only luma is compared.
             return PolyphaseScaler(target.Device())
                 .ScaleByKernel(target, source, WholeRect(target), WholeRect(source), /*plane=*/0);
         },
         [](uint32_t family) { return family != 125; }},  // which has no such kernels
        {"BlitSurface with four taps", 31.9f, 38.9f,
         [](VideoSurface& target, VideoSurface& source) {
             return BlitSurface(target, source, WholeRect(target), WholeRect(source), {.fourTaps = true});
         }},
        {"ScalingBlit's own choice", 39.1f, 46.3f,
         [](VideoSurface& target, VideoSurface& source) {
             return ScalingBlit(target.Device()).Scale(target, source, WholeRect(target), WholeRect(source));
         },
         [](uint32_t family) { return family < kFirstKernelOnlyFamily; }},
        WeightedFilter("cubic weights", 31.9f, 48.7f,
                       [](GpuDevice& device, OwnedSurface& weights, float) {
                           return WriteCubicWeights(device, weights);
                       }),
        WeightedFilter("weights fitted to the ratio", 39.1f, 46.3f,
                       [](GpuDevice& device, OwnedSurface& weights, float ratio) {
                           // The ratio of the widths serves both directions, as the test's sizes
                           // nearly keep the picture's proportions.
                           return WriteFittedWeights(device, weights, {ratio, ratio}, /*sharpness=*/0);
                       }),
    };
    const sim::Frame& film = GetVideoPicture();
    const uint32_t width = film.width, height = film.height;
    // Half the size, one and a half, the same, and seven tenths in odd numbers.
    const std::array<std::array<uint32_t, 2>, 4> sizes{{{width / 2, height / 2},
                                                        {width * 3 / 2, height * 3 / 2},
                                                        {width, height},
                                                        {width * 7 / 10 | 1, height * 7 / 10 | 1}}};
    for (const auto& [newWidth, newHeight] : sizes) {
        const std::vector<float> wanted = ScaleByReference(newWidth, newHeight);
        for (const sim::Chip& chip : sim::kChipOfEachFamily) {
            VideoPictureBed bed(chip);
            for (const Filter& filter : filters) {
                if (!filter.existsOn(chip.family)) continue;
                SCOPED_TRACE(testing::Message()
                             << filter.name << " on GPU family " << chip.family << " to width " << newWidth);
                const OwnedSurface target = bed.Make(newWidth, newHeight, SurfaceFormat::NV12);
                // A failure ends the whole test, including the remaining filters, GPUs and sizes.
                ASSERT_EQ(filter.scale(*target, *bed.picture), Status::Ok);
                // This must come before the rows are read, or they wouldn't show the result yet.
                bed.device.MainWriter()->SubmitCommitted();
                // Compare luma with the reference scaler's.
                double sum = 0;  // of squared errors
                for (uint32_t y = 0; y < newHeight; ++y) {
                    const std::span<std::byte> row = bed.Row(*target, 0, y);
                    for (uint32_t x = 0; x < newWidth; ++x) {
                        const float luma = std::to_integer<int>(row[x]);
                        const float error = luma - wanted[size_t{y} * newWidth + x];
                        sum += double{error} * error;
                    }
                }
                // This is 255 squared over the mean squared error, in dB: a mean of 1 gives 48.1,
                // a mean of 8 gives 39.1. The tiny addend avoids a division by zero if the
                // pictures are equal. Starting with 255.0 keeps the product out of 32-bit
                // integers.
                const double psnr = 10 * std::log10(255.0 * 255 * newWidth * newHeight / (sum + 1e-9));
                // The newest GPUs have no eight-tap filter.
                constexpr float kFourTapsSmaller = 39.1f, kFourTaps = 46.3f;
                const bool hasOnlyFourTaps = chip.family >= kFirstKernelOnlyFamily;
                // The minimum only ever lowers a bound: 48.1 for 8 x 8 becomes 46.3, while 39.1
                // for 2 x 2 stays.
                const float larger = hasOnlyFourTaps ? std::min(filter.larger, kFourTaps) : filter.larger;
                const float smaller =
                    hasOnlyFourTaps ? std::min(filter.smaller, kFourTapsSmaller) : filter.smaller;
                constexpr double kExact = 100;  // in dB; unscaled pictures must not change at all
                // The PSNR is rounded to a tenth like the bounds, so 39.06 meets 39.1 and 39.04
                // doesn't. The addend allows for bounds that a float stores slightly too high.
                // Width alone selects the bound, because both sides shrink or grow together.
                // Without any error, the PSNR is above 138, well over kExact.
                EXPECT_GE(std::round(psnr * 10) / 10 + 1e-3, newWidth == width  ? kExact
                                                             : newWidth > width ? larger
                                                                                : smaller);
            }
        }
    }
}

}  // namespace
}  // namespace mmd::film_quality_test
