#include "videoproc/features/enhance/holistic/edge_noise_filter.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "gpu/instruments/perf_scope.h"
#include "gpu/surface_lock.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/scaling/debug_text.h"

// `Estimate` finds edges, widens them to where noise may be, and excludes texture; `Apply` averages the rest.

namespace mmd {
namespace {

/// Interpolates between two sets of parameters. `part`: share of `to`, from 0 to 1.
EdgeNoiseParams MixParams(const EdgeNoiseParams& from, const EdgeNoiseParams& to, float part) {
    const auto mix = [part](int32_t a, int32_t b) {
        return static_cast<int32_t>(static_cast<float>(b - a) * part + static_cast<float>(a) + 0.5f);
    };
    EdgeNoiseParams result{.spread = mix(from.spread, to.spread),
                           .gain = mix(from.gain, to.gain),
                           .passes = mix(from.passes, to.passes)};
    for (size_t i = 0; i < result.edgeThresholds.size(); ++i)
        result.edgeThresholds[i] = mix(from.edgeThresholds[i], to.edgeThresholds[i]);
    for (size_t i = 0; i < result.curves.size(); ++i)
        result.curves[i] = (to.curves[i] - from.curves[i]) * part + from.curves[i];
    return result;
}

}  // namespace

EdgeNoiseParams InterpolateStrengthParams(float strength, uint32_t width, uint32_t height) {
    if (!(strength > 0 && strength <= 1)) return {};
    // There are parameters for the strengths 0, 0.5 and 1. The curves grow with `size`, the picture's shorter
    // side in units of 600 pixels.
    const float size = std::clamp(static_cast<float>(std::min(width, height)), 480.0f, 1080.0f) / 600;
    const float weakMost = 0.3f * size + 0.6f, strongMost = 0.4f * size + 0.4f;
    const std::array<float, 8> weakCurves{
        0.8f, 0, 1, 0.35f * size + 3, weakMost, std::min(0.25f * size + 0.3f, weakMost), 0, 0};
    const EdgeNoiseParams low{.edgeThresholds = {20, 45, 4}, .spread = 3, .curves = weakCurves};
    const EdgeNoiseParams middle{
        .edgeThresholds = {30, 45, 7}, .spread = 5, .gain = 30, .curves = weakCurves};
    const EdgeNoiseParams high{
        .edgeThresholds = {55, 30, 11 - static_cast<int32_t>(3 * size)},
        .spread = 10,
        .gain = 66,
        .passes = 1,
        .curves = {1, 0, 0.4f, 0.35f * size + 0.25f, strongMost, std::min(0.75f * size + 0.25f, strongMost),
                   strongMost, std::min(size, strongMost)}};
    return strength < 0.5f ? MixParams(low, middle, 2 * strength)
                           : MixParams(middle, high, 2 * (strength - 0.5f));
}

/// Makes the filter's table: weights of pixels by how much they differ, then the curves of both passes.
RangeWeights BuildRangeWeights(float spread, const EdgeNoiseParams& params) {
    constexpr size_t kSteps = 32;
    RangeWeights weights{};
    // The weights fall off exponentially, to 0 for the last difference.
    const auto fall = [spread](size_t step) { return std::exp(-static_cast<float>(step) / 255 / spread); };
    const float last = fall(kSteps - 1);
    for (size_t i = 0; i < kSteps && spread > 0.01f; ++i) weights[i] = (fall(i) - last) / (1 - last);
    // Each pass has four curves of three values, which begin with a 1: the first pass from 32 on, the second
    // from 48 on. `params` has the other values of the first pass's last three, and of the second's last one.
    for (const size_t first : {32u, 35u, 38u, 41u, 48u, 51u, 54u, 57u}) weights[first] = 1;
    for (size_t i = 0; i < 3; ++i) std::copy_n(&params.curves[2 * i], 2, &weights[36 + 3 * i]);
    std::copy_n(&params.curves[6], 2, &weights[58]);
    return weights;
}

Status WriteRangeWeights(GpuDevice& device, OwnedSurface& surface, const EdgeNoiseParams& params) {
    const RangeWeights weights = BuildRangeWeights(static_cast<float>(params.spread) / 100, params);
    if (!surface) {
        const Status status = CreateSurface(device, surface, static_cast<uint32_t>(weights.size()), 1,
                                            SurfaceFormat::XRGB8888, kWrittenByCpu);
        if (status != Status::Ok) return status;
    }
    return WriteBytes(*surface, std::as_bytes(std::span(weights)));
}

/// Begins the noise statistics with medium values. Only the first one, the share of noise, is known.
Status EdgeNoiseFilter::StartStatistics() {
    constexpr std::array<float, 10> kStart{0.5f, 0, 0, 0, 0, 0, 0.5f, 0.5f, 0.5f, 0.5f};
    return WriteBytes(*statistics_, std::as_bytes(std::span(kStart)), VideoSurface::kWriteOnly);
}

/// Makes the maps anew if the pictures have another size, or after `Restart`.
Status EdgeNoiseFilter::StartFor(const VideoSurface& source) {
    constexpr uint32_t kStatistics = 10;
    const EdgeMapSize size = EdgeMapsFor(source.GetWidth(), source.GetHeight());
    if (size == size_) return Status::Ok;
    size_ = {};  // until everything is there
    statistics_.reset();
    const bool isProtected = source.IsProtected();
    Status status = EnsureSharedValues(device_, statistics_, kStatistics, CountsRequest(isProtected));
    if (status == Status::Ok) status = StartStatistics();
    if (status == Status::Ok)
        status = EnsureSurfaces(device_,
                                {{edges_, size.pitch, size.height},
                                 {texture_, size.pitch, size.height},
                                 {noisy_, size.pitch, size.height},
                                 {halfEdges_, size.halfPitch, size.HalfHeight()},
                                 {spread_, size.halfPitch, size.HalfHeight()}},
                                PictureRequest(isProtected));
    if (status == Status::Ok) size_ = size;
    return status;
}

/// Marks the noisy pixels of luma in `noisy_`.
Status EdgeNoiseFilter::Estimate(VideoSurface& source, float strength, uint32_t mode) {
    const PerfScope section(device_, perf_section::kFilterEdgeNoise);
    mode_ = mode;
    params_ = InterpolateStrengthParams(strength, source.GetWidth(), source.GetHeight());
    const HwSurface& luma = *source.MainPlane();
    Status status = StartFor(source);
    if (status != Status::Ok) return status;
    const HwSurface &edges = *edges_->MainPlane(), &halfEdges = *halfEdges_->MainPlane();
    const HwSurface &texture = *texture_->MainPlane(), &statistics = *statistics_->MainPlane();
    status = FindEdges(edges, halfEdges, luma, size_, params_.edgeThresholds);
    if (status == Status::Ok) status = FindTexture(texture, statistics, edges, size_);
    if (status == Status::Ok) status = SpreadEdges(*spread_->MainPlane(), halfEdges, size_);
    if (status != Status::Ok) return status;
    return FindNoisyPixels(*noisy_->MainPlane(), statistics, edges, *spread_->MainPlane(), texture, size_,
                           params_.edgeThresholds[0]);
}

/// Averages the marked pixels in one or two passes: those of whole groups of 4 by 4, as others are copied.
Status EdgeNoiseFilter::Apply(VideoSurface& target, VideoSurface& source, const SurfaceRect& area) {
    const PerfScope section(device_, perf_section::kFilterEdgeNoise);
    Status status =
        weights_ && written_ == params_ ? Status::Ok : WriteRangeWeights(device_, weights_, params_);
    if (status != Status::Ok) return status;
    written_ = params_;
    const HwSurface &luma = *source.MainPlane(), &newLuma = *target.MainPlane();
    const HwSurface &noisy = *noisy_->MainPlane(), &weights = *weights_->MainPlane();
    const PlanePart part = FindPlanePart(luma, newLuma, area), inner = WholeFours(part);
    NoiseAverage average{.mapPitch = size_.pitch, .gain = 1 + static_cast<float>(params_.gain) / 100};
    status = CopyRim(newLuma, luma, part);
    if (status != Status::Ok || inner.left >= inner.right || inner.top >= inner.bottom) return status;
    const HwSurface* from = &luma;
    if (params_.passes > 0) {
        status = EnsureSurface(device_, between_, source, SurfaceFormat::X8);
        if (status != Status::Ok) return status;
        from = between_->MainPlane();
        status = AverageNoise(*from, luma, noisy, weights, inner, average);
        average.gain /= 2;
        average.isSecond = true;
    }
    average.mode = mode_;  // the first of two passes has mode 0
    if (status == Status::Ok) status = AverageNoise(newLuma, *from, noisy, weights, inner, average);
    if (status == Status::Ok && ShowsDebugText(device_)) {
        float share = 0;
        ReadBytes(*statistics_, std::as_writable_bytes(std::span(&share, 1)));
        std::array<char, 64> text;
        std::snprintf(text.data(), text.size(), "mnr strength = %.2f", double{share});
        DrawDebugTextOnPlane(device_, newLuma, text.data(), {.x = 6, .y = 44, .foreground = 255});
    }
    return status;
}

}  // namespace mmd
