#include "videoproc/scaling/vp_scale_pass.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "gpu/instruments/perf_scope.h"
#include "gpu/surface_lock.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"

// The filter is the weighted sum of three kernels: one that smooths, and two that sharpen. The weights of the
// sharpening ones depend on the ratio, by a table of unknown origin. A further pass sharpens the result.

namespace mmd {
namespace {

/// The filter's taps, and the positions between two samples for which it has weights.
constexpr uint32_t kTaps = 6, kPhases = 64;
using Taps = std::array<float, kTaps>;

/// The weights of a kernel at a sample, and halfway to the next one. Those in between are interpolated.
struct Kernel {
    Taps atSample;
    Taps halfway;
};
constexpr Kernel kKernels[] = {
    // the first one smooths
    {{0.0833333f, 0.25f, 0.333333f, 0.25f, 0.0833333f, 0},
     {0.0223291f, 0.166667f, 0.311004f, 0.311004f, 0.166667f, 0.0223291f}},
    {{-0.166667f, 0, 0.333333f, 0, -0.166667f, 0},
     {-0.0610043f, -0.166667f, 0.227671f, 0.227671f, -0.166667f, -0.0610043f}},
    {{0.0833333f, -0.25f, 0.333333f, -0.25f, 0.0833333f, 0},
     {0.0833333f, -0.166667f, 0.0833334f, 0.0833334f, -0.166667f, 0.0833333f}},
};

/// Columns of the table below.
enum Column : size_t {
    kRatio,           ///< old size by new size; values are interpolated between two rows
    kFirstFactor,     ///< ratio of a first step; 1: there is only the main step
    kFirstShares,     ///< weights of the two sharpening kernels in the first step
    kMainShares = 4,  ///< the same in the main step
    kSharpness = 6,   ///< strength of the pass that sharpens the result
    kColumns
};
constexpr std::array<float, kColumns> kRatios[] = {
    // ratio, first factor, two first shares, two main shares, sharpness
    {1, 1, 1, 1, 1, 1, 0},
    {1.007f, 1, 1, 1, 0.93109f, 0.783892f, 0.0681116f},
    {1.031f, 1, 1, 1, 0.730969f, 0.394876f, 0.25f},
    {1.5f, 1, 1, 1, 0.547067f, 0.298304f, 0.25f},
    {2, 1, 1, 1, 0.477281f, 0, 0.16607f},
    {3, 1, 1, 1, 0.136094f, 0, 0.166253f},
    {3.001f, 2, 0, 0, 0.945445f, 1.26672f, 0.25f},
    {4, 2, 0, 0, 0.662266f, 0.863479f, 0.246812f},
    {5, 2, 0, 0, 0.487839f, 0, 0.173551f},
    {7.5f, 2, 0, 0, 0, 0, 0.160254f},
    {12, 2, 0, 0, 0, 0, 0.0212934f},
};

/// Tweaks for the weight of each kernel, for developers: by step (first or main), direction and kernel.
constexpr std::string_view kShareTweaks[2][2][3] = {
    {{"VpScaleFirstX0", "VpScaleFirstX1", "VpScaleFirstX2"},
     {"VpScaleFirstY0", "VpScaleFirstY1", "VpScaleFirstY2"}},
    {{"VpScaleMainX0", "VpScaleMainX1", "VpScaleMainX2"},
     {"VpScaleMainY0", "VpScaleMainY1", "VpScaleMainY2"}},
};

/// Returns the taps for a position `phase` / 64 of the way to the next sample. `shares`: kernels' weights.
Taps TapsAt(uint32_t phase, const std::array<float, 3>& shares) {
    constexpr uint32_t kHalfway = kPhases / 2;
    const bool isMirrored = phase > kHalfway;
    const float t = static_cast<float>(isMirrored ? kPhases - phase : phase) / kHalfway;
    Taps taps{};
    for (size_t kernel = 0; kernel < shares.size(); ++kernel) {
        const auto& [from, to] = kKernels[kernel];
        for (size_t i = 0; i < kTaps; ++i) taps[i] += shares[kernel] * (from[i] + (to[i] - from[i]) * t);
    }
    if (isMirrored) std::ranges::reverse(taps);
    return taps;
}

}  // namespace

/// Returns the filter for a ratio, old size by new size, interpolated between two rows of the table.
VpScalePass::Filter VpScalePass::FilterFor(float ratio) {
    const auto next = std::ranges::upper_bound(kRatios, ratio, {}, [](const auto& row) { return row[0]; });
    const size_t row = std::max<ptrdiff_t>(next - std::begin(kRatios), 1) - 1;
    std::array<float, kColumns> values = kRatios[row];
    // The first row isn't interpolated: up to 1.007, the ratio counts as 1.
    if (row > 0 && row + 1 < std::size(kRatios)) {
        const float t = (ratio - values[kRatio]) / (kRatios[row + 1][kRatio] - values[kRatio]);
        for (size_t i = kFirstShares; i < kColumns; ++i) values[i] += t * (kRatios[row + 1][i] - values[i]);
    }
    const auto sharesAt = [&](size_t first) { return std::array{values[first], values[first + 1]}; };
    return {ratio, values[kFirstFactor], {sharesAt(kFirstShares), sharesAt(kMainShares)}, values[kSharpness]};
}

/// Scales in one step or two, and sharpens luma into the destination. NV12 targets get chroma directly.
Status VpScalePass::Run(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                        const SurfaceRect& from, uint32_t rotation) {
    using enum SurfaceFormat;
    const SurfaceFormat format = destination.GetFormat();
    if (source.GetFormat() != NV12 || (format != NV12 && format != YV12 && format != YUY2))
        return Status::Failed;
    const PerfScope scope(device_, perf_section::kSharpScaling);
    const bool isRotated = rotation % 180 != 0;
    Status status = Prepare(to, from, isRotated, NeedsProtection(destination, source));
    if (status != Status::Ok) return status;
    Shown picture{&source, from};
    if (half_) {
        const Shown half{half_.get(), WholeRect(*half_)};
        status = ScalePicture(half, half, picture, *firstWeights_, /*rotation=*/0);
        picture = half;
    }
    const Shown target{&destination, to}, scaled{scaled_.get(), WholeRect(*scaled_)};
    if (status == Status::Ok)
        status = ScalePicture(scaled, format == NV12 ? target : scaled, picture, *mainWeights_, rotation);
    return status == Status::Ok ? Finish(target, isRotated) : status;
}

/// Creates the intermediate surfaces, and computes the weights if the ratios are new.
Status VpScalePass::Prepare(const SurfaceRect& to, const SurfaceRect& from, bool isRotated,
                            bool isProtected) {
    const std::array<float, 2> oldSize{from.right - from.left, from.bottom - from.top};
    const std::array<float, 2> newSize{to.right - to.left, to.bottom - to.top};
    if (!(oldSize[0] >= 1 && oldSize[1] >= 1 && newSize[0] >= 1 && newSize[1] >= 1)) return Status::Failed;
    const std::array<float, 2> ratios{oldSize[0] / newSize[isRotated], oldSize[1] / newSize[!isRotated]};
    const bool isNew = ratios != std::array{filters_[0].ratio, filters_[1].ratio};
    if (isNew) {
        filters_ = {FilterFor(ratios[0]), FilterFor(ratios[1])};
        // Pictures that lose few of their lines look better with less vertical sharpening.
        const float few = TweaksOf(device_).GetFloat("VpScaleFewLines", 1.843f);
        if (ratios[1] >= kRatios[1][0] && ratios[1] < few) {
            filters_[1].shares[1][1] = 0.1f;  // of the second sharpening kernel in the main step
            filters_[1].sharpness = 0;
        }
    }
    const auto keep = [&](OwnedSurface& surface, float width, float height) {
        return EnsureScratch(device_, surface, static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                             SurfaceFormat::NV12, isProtected);
    };
    Status status = keep(scaled_, newSize[0], newSize[1]);
    const bool hasTwoSteps = filters_[0].firstFactor > 1 || filters_[1].firstFactor > 1;
    if (!hasTwoSteps) half_.reset();
    if (status == Status::Ok && hasTwoSteps)
        status = keep(half_, oldSize[0] / filters_[0].firstFactor, oldSize[1] / filters_[1].firstFactor);
    if (status == Status::Ok && (isNew || !mainWeights_)) status = WriteWeights(mainWeights_, /*step=*/1);
    if (status == Status::Ok && hasTwoSteps && (isNew || !firstWeights_))
        status = WriteWeights(firstWeights_, /*step=*/0);
    if (status != Status::Ok) filters_ = {};  // so that the next run writes the weights again
    return status;
}

/// Writes a step's weights (0: first, 1: main): a column for each of 64 phases, and two rows by direction.
Status VpScalePass::WriteWeights(OwnedSurface& weights, size_t step) {
    constexpr uint32_t kRows = 4;
    Status status = Status::Ok;
    if (!weights)
        status = CreateSurface(device_, weights, kPhases, kRows, SurfaceFormat::X32B32G32R32F, kWrittenByCpu);
    if (status != Status::Ok) return status;
    SurfaceLock lock(*weights, VideoSurface::kDiscard);
    if (lock.Result() != Status::Ok) return lock.Result();
    const TweakParameters& tweaks = TweaksOf(device_);
    const HwSurface& plane = *weights->MainPlane();
    const size_t rowBytes = size_t{plane.pitch} * plane.bytesPerElement;
    for (size_t direction = 0; direction < filters_.size(); ++direction) {
        const auto& [smooth, first, second] = kShareTweaks[step][direction];
        const std::array<float, 2>& shares = filters_[direction].shares[step];
        const std::array<float, 3> used{tweaks.GetFloat(smooth, 1), tweaks.GetFloat(first, shares[0]),
                                        tweaks.GetFloat(second, shares[1])};
        // Elements have four values: a row has four taps of each phase, the next one the other two.
        const std::span<std::byte> row = lock.Bytes().subspan(2 * direction * rowBytes);
        for (uint32_t phase = 0; phase < kPhases; ++phase) {
            const Taps taps = TapsAt(phase, used);
            const std::array<float, 4> rest{taps[4], taps[5]};
            Put(row, phase * sizeof(rest), std::array{taps[0], taps[1], taps[2], taps[3]});
            Put(row, rowBytes + phase * sizeof(rest), rest);
        }
    }
    return lock.Unlock();
}

/// Scales luma and chroma of `from`, each to a surface of its own.
Status VpScalePass::ScalePicture(const Shown& luma, const Shown& chroma, const Shown& from,
                                 const VideoSurface& weights, uint32_t rotation) {
    const auto scale = [&](const ShaderPass& pass, const Shown& target, size_t index) {
        const HwSurface &to = *FindPlane(*target.surface, index), &source = *FindPlane(*from.surface, index);
        const SurfaceRect part = source.ScaleRectToSurface(from.rect);
        const TextureSize size = SizeUpTo(source, part);
        const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
        // These shaders read byte by byte, for chroma U and V in turn, and are told the size of a byte.
        const float bytes = width * static_cast<float>(source.bytesPerElement);
        const ConstantList constants = FloatConstants({{width, height}, {1 / bytes, 1 / height}});
        return RunPass(device_, pass,
                       {.targets = {&to},
                        .images = {&source, weights.MainPlane()},
                        .to = to.ScaleRectToSurface(target.rect),
                        .from = rotation == 0 ? PartToRead(to, target.rect, source, from.rect) : part,
                        .rotation = rotation,
                        .sizes = {size},
                        .constants = constants});
    };
    const Status status = scale(passes::kScaleLumaByPhases, luma, 0);
    return status == Status::Ok ? scale(passes::kScaleChromaByPhases, chroma, 1) : status;
}

/// Writes the scaled picture to its destination: sharpens luma, and packs or divides chroma for the format.
Status VpScalePass::Finish(const Shown& to, bool isRotated) {
    const TweakParameters& tweaks = TweaksOf(device_);
    const HwSurface &luma = *FindPlane(*scaled_, 0), &chroma = *FindPlane(*scaled_, 1);
    const ConstantList constants =
        FloatConstants({{1 / static_cast<float>(luma.width), 1 / static_cast<float>(luma.height)},
                        {tweaks.GetFloat("VpScaleSharpnessX", filters_[isRotated].sharpness),
                         tweaks.GetFloat("VpScaleSharpnessY", filters_[!isRotated].sharpness)}});
    const HwSurface& target = *FindPlane(*to.surface, 0);
    PassWork work{.targets = {&target},
                  .images = {&luma},
                  .to = target.ScaleRectToSurface(to.rect),
                  .from = PartToRead(target, to.rect, luma, WholeRect(*scaled_)),
                  .constants = constants};
    if (to.surface->GetFormat() == SurfaceFormat::YUY2) {
        work.images = {&luma, &chroma};
        return RunPass(device_, passes::kSharpenToYuy2, work);
    }
    const Status status = RunPass(device_, passes::kSharpen, work);
    if (status != Status::Ok || to.surface->GetFormat() != SurfaceFormat::YV12) return status;
    const HwSurface &v = *FindPlane(*to.surface, 1), &u = *FindPlane(*to.surface, 2);
    return RunPass(device_, passes::kDivideChroma,
                   {.targets = {&v, &u},
                    .images = {&chroma},
                    .to = u.ScaleRectToSurface(to.rect),
                    .from = chroma.ScaleRectToSurface(WholeRect(*scaled_))});
}

}  // namespace mmd
