#include "videoproc/common/filter_weights.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>
#include <span>

#include "gpu/surface_lock.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;

float Sinc(float x) {
    return std::fabs(x) <= 5e-20f ? 1.0f : static_cast<float>(std::sin(static_cast<double>(x))) / x;
}

/// Returns the weight of a sample at this distance, before all are scaled to a sum of 1. `ratio`: new size by
/// old. Downscaled pictures get a windowed sinc, minus a little of a wide one to sharpen, others cubic
/// convolution with parameter `a`, -0.5 unless `strength` sharpens. Both are continuous at a distance of 0,
/// or pixels on a sample would be too sharp.
double FourTapKernel(float distance, float ratio, float strength) {
    if (ratio < 1) {
        const float phase = distance * ratio * kPi;
        return (Sinc(phase) - 0.01f * strength * Sinc(phase / 16)) * Sinc(distance * kPi / 2);
    }
    const double x = std::fabs(distance), a = -0.5f - 0.1f * strength;
    return x < 1 ? ((a + 2) * x - (a + 3)) * x * x + 1 : ((x - 5) * a * x + 8 * a) * x - 4 * a;
}

/// Scales the weights to a sum of 1, so that the picture keeps its brightness.
void Normalize(std::span<float> weights) {
    float sum = 0;
    for (const float weight : weights) sum += weight;
    if (sum == 0) return TraceFailure(TraceCategory::VideoProcessing);
    for (float& weight : weights) weight /= sum;
}

/// Returns the value at `x` of the line through two points, also outside of them.
float Along(float x, float x0, float y0, float x1, float y1) { return y0 + (y1 - y0) / (x1 - x0) * (x - x0); }

/// Returns the index of the first level that isn't above `wanted`, or the last index. Levels are descending.
size_t FindLevel(std::span<const float> levels, float wanted) {
    if (wanted >= levels.front()) return 0;
    size_t index = 1;
    while (index + 1 < levels.size() && levels[index] > wanted) ++index;
    return index;
}

// A filter's response says how sharp it is: 1 keeps the sharpness, larger ones pass higher frequencies. These
// are the responses for levels of sharpness in decibels, if the picture doesn't get smaller.
constexpr float kEnlargeLevels[] = {6.021f, 4, 2, 0, -2, -4, -6.021f};
constexpr float kEnlargeResponses[] = {1.430292f, 1.430292f, 1.170925f, 1, 0.875461f, 0.769256f, 0.673826f};

constexpr float kReduceLevels[] = {6.021f, 4, 2, 0, -1, -2, -4, -6.021f, -8, -10, -12.041f};
/// Responses for downscaled pictures: rows for new sizes of 1/8 to 8/8 of the old one, columns for levels.
constexpr float kReduceResponses[8][std::size(kReduceLevels)] = {
    {1.4309f, 1.4309f, 1.4309f, 1, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f},
    {1.4309f, 1.4309f, 1.4309f, 1, 0.631104f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f},
    {1.4309f, 1.4309f, 1.4309f, 1, 0.852667f, 0.683285f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f},
    {1.4309f, 1.4309f, 1.211063f, 1, 0.911794f, 0.823094f, 0.632013f, 0.371977f, 0.01f, 0.01f, 0.01f},
    {1.4309f, 1.4309f, 1.147498f, 1, 0.937014f, 0.877198f, 0.760127f, 0.644078f, 0.525f, 0.388752f,
     0.203904f},
    {1.4309f, 1.308486f, 1.117958f, 1, 0.949518f, 0.901692f, 0.813452f, 0.73117f, 0.656033f, 0.584572f,
     0.515552f},
    {1.4309f, 1.25766f, 1.104867f, 1, 0.95505f, 0.913236f, 0.836873f, 0.76794f, 0.707312f, 0.65209f,
     0.601553f},
    {1.4309f, 1.244853f, 1.100741f, 1, 0.95668f, 0.916528f, 0.84358f, 0.778528f, 0.721578f, 0.670147f,
     0.624064f},
};

// `sharpness` is from 0 to 50 here. With `isSoft`, it stands for -50 to 0.

/// Returns the filter's response for pictures that are upscaled or keep their size.
float EnlargingResponse(float sharpness, bool isSoft) {
    constexpr float kTop = 6.0206f;  // decibels: twice the amplitude
    const float level = sharpness * kTop / 50 - (isSoft ? kTop : 0);
    const size_t found = FindLevel(kEnlargeLevels, level);
    const size_t low = std::min(found, std::size(kEnlargeLevels) - 2);
    return Along(level, kEnlargeLevels[low], kEnlargeResponses[low], kEnlargeLevels[low + 1],
                 kEnlargeResponses[low + 1]);
}

/// Returns downscaled pictures' sharpness in decibels: softer for smaller ones, as they have more to alias.
float ReducingLevel(float ratio, float sharpness, bool isSoft) {
    constexpr float kBottom = -12.0412f, kMiddle = -6.0206f, kTop = -1;  // decibels
    if (ratio < 0.8f) {
        const float base = isSoft ? kBottom : kMiddle, top = isSoft ? kMiddle : kTop;
        return base + (top - base) / 50 * sharpness;
    }
    // The range rises to 0 to 6.0206 dB at a ratio of 1: the factors are what both ends rise by, over 0.2.
    const float base = (ratio - 0.8f) * 30.103f + kMiddle;
    const float top = isSoft ? base : (ratio - 0.8f) * 35.103f + kTop;
    return std::clamp((top - base) / 50 * sharpness + base, kReduceLevels[10], kReduceLevels[0]);
}

/// Returns the filter's response for downscaled pictures: the table's, between two levels and two ratios.
float ReducingResponse(float ratio, float sharpness, bool isSoft) {
    const float level = ReducingLevel(ratio, sharpness, isSoft);
    // The level lies between this column and the next, the ratio between this row, in eighths, and the next.
    const size_t column = std::max<size_t>(FindLevel(kReduceLevels, level), 1) - 1;
    const int row = std::clamp(static_cast<int>(std::ceil(8 * ratio)) - 1, 1, 7);
    const auto responseAt = [&](size_t level0) {
        return Along(ratio, static_cast<float>(row) / 8, kReduceResponses[row - 1][level0],
                     static_cast<float>(row + 1) / 8, kReduceResponses[row][level0]);
    };
    return Along(level, kReduceLevels[column], responseAt(column), kReduceLevels[column + 1],
                 responseAt(column + 1));
}

constexpr uint32_t kSurfacePhases = 128;  ///< positions between two samples for which a surface has weights

using WeightRows = std::array<std::vector<float>, 2>;  ///< four for each phase, horizontally and vertically

Status FillRows(VideoSurface& surface, const WeightRows& rows) {
    // All weights are replaced, so the host driver needn't wait for draws that read the old ones.
    SurfaceLock lock(surface, VideoSurface::kDiscard);
    if (lock.Result() != Status::Ok) return lock.Result();
    const HwSurface& plane = *surface.MainPlane();
    for (size_t i = 0; i < rows.size(); ++i)
        std::ranges::copy(std::as_bytes(std::span(rows[i])),
                          lock.Bytes().subspan(i * plane.pitch * plane.bytesPerElement).begin());
    return lock.Unlock();
}

/// Writes the weights to `surface`, which is created if it is empty, and emptied after a failure.
Status WriteRows(GpuDevice& device, OwnedSurface& surface, const WeightRows& rows) {
    Status status = Status::Ok;
    if (!surface)
        status = CreateSurface(device, surface, 4 * kSurfacePhases, static_cast<uint32_t>(rows.size()),
                               SurfaceFormat::XRGB8888, kWrittenByCpu);
    if (status == Status::Ok) status = FillRows(*surface, rows);
    if (status != Status::Ok) surface.reset();
    return status;
}

}  // namespace

/// Returns the weights of four neighbouring samples for a position `offset` (0 to 1) after the second one.
std::array<float, 4> FourTapWeights(float offset, float ratio, float strength) {
    std::array<double, 4> taps;
    for (int i = 0; i < 4; ++i)
        taps[static_cast<size_t>(i)] = FourTapKernel(static_cast<float>(i - 1) - offset, ratio, strength);
    const double sum = taps[0] + taps[1] + taps[2] + taps[3];
    std::array<float, 4> weights;
    std::ranges::transform(taps, weights.begin(),
                           [sum](double tap) { return static_cast<float>(tap / sum); });
    return weights;
}

Status WriteWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                    float strength) {
    const auto weigh = [strength](float ratio) {
        std::vector<float> weights;
        for (uint32_t phase = 0; phase < kSurfacePhases; ++phase) {
            const auto taps =
                FourTapWeights(static_cast<float>(phase) / kSurfacePhases, std::min(ratio, 1.0f), strength);
            weights.insert(weights.end(), taps.begin(), taps.end());
        }
        return weights;
    };
    return WriteRows(device, surface, {weigh(ratios[0]), weigh(ratios[1])});
}

Status WriteFittedWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                          float sharpness) {
    const auto weigh = [sharpness](float ratio) {
        return ScalerTaps({.response = SelectFourTapResponse(ratio, sharpness),
                           .phases = kSurfacePhases,
                           .window = FilterWindow::GrowsWithTaps});
    };
    return WriteRows(device, surface, {weigh(ratios[0]), weigh(ratios[1])});
}

/// Writes weights for one step of downscaling. Ratios are old size by new size here.
Status WriteStepWeights(GpuDevice& device, OwnedSurface& surface, const std::array<float, 2>& ratios,
                        bool isLast) {
    // The numbers were fitted to photographs, so that brightness and the finest detail survive all steps, and
    // thin lines don't flicker. A lower cutoff softens more.
    const auto weigh = [isLast](float ratio) {
        // Sides that are upscaled or nearly keep their length need no softening, but steps before the last
        // also soften those with ratios between 0.65 and 1.
        if (ratio == 1 || ratio <= (isLast ? 1.3f : 0.65f))
            return ScalerTaps(
                {.response = 0.4f, .cutoff = std::min(2 / ratio, 2.0f), .phases = kSurfacePhases});
        const float cutoff = isLast ? std::max(3.27f - ratio, 0.5f) : std::min(1.8f / ratio, 1.64f);
        const float window = isLast ? 0.6f : std::min(0.44f * ratio, 0.68f);
        return ScalerTaps({.response = window / cutoff, .cutoff = cutoff, .phases = kSurfacePhases});
    };
    return WriteRows(device, surface, {weigh(ratios[0]), weigh(ratios[1])});
}

/// Returns the weights for each phase: a sinc times another one, its window (see `FilterWindow`).
std::vector<float> ScalerTaps(const FilterShape& shape) {
    const auto taps = static_cast<float>(shape.taps);
    float window = taps * shape.response * 0.5f;
    if (shape.window == FilterWindow::Whole) window = 1 / window;
    if (shape.window == FilterWindow::Wide) window = 1 / ((taps + 2) * shape.response * 0.5f);
    if (shape.window >= FilterWindow::ResponseIfNeeded) window = shape.response;
    constexpr float kMostWithoutWindow = 0.85f;  // above, videos got dots and rings
    const bool needsNoWindow =
        shape.window == FilterWindow::ResponseIfNeeded && shape.cutoff < kMostWithoutWindow;
    std::vector<float> weights;
    weights.reserve(size_t{shape.taps} * shape.phases);
    const float shift = 2 * shape.shift * static_cast<float>(shape.phases);  // in half phases, like `place`
    for (uint32_t phase = 0; phase < shape.phases; ++phase) {
        for (uint32_t tap = 1; tap <= shape.taps; ++tap) {
            const float place = static_cast<float>(2 * (shape.phases * tap - phase)) - shift;
            // From the sampled position to the tap; all taps together reach from -1 to 1.
            const float distance = place / static_cast<float>(shape.taps * shape.phases) - 1;
            const float x = distance * kPi * shape.cutoff;
            weights.push_back(needsNoWindow ? Sinc(x) : Sinc(x) * Sinc(x * window));
        }
        Normalize(std::span(weights).last(shape.taps));
    }
    return weights;
}

float SelectFourTapResponse(float ratio, float sharpness) {
    constexpr float kForDownscaling = 12, kMost = 50;
    return SelectScalerResponse(ratio, ratio < 1 ? std::min(sharpness + kForDownscaling, kMost) : sharpness);
}

/// Returns the filter's response for a `sharpness` from -50 to 50. `ratio`: new size by old size.
float SelectScalerResponse(float ratio, float sharpness) {
    const bool isSoft = sharpness < 0;
    if (isSoft) sharpness += 50;
    return ratio >= 1 ? EnlargingResponse(sharpness, isSoft) : ReducingResponse(ratio, sharpness, isSoft);
}

}  // namespace mmd
