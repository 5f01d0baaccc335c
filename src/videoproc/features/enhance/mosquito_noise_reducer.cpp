/*
 * Cleans the luma of a picture on the GPU. `Prepare` turns the user's settings into two strengths
 * from 0 to 100, which stay in the object until `Use` is called again. `Run` then fits the work
 * surfaces to the picture and launches the kernels through the free functions, which keep no state
 * and are tied together only by the surfaces passed to them. Each launch reads what earlier ones
 * wrote, so their order is fixed, and the first failure ends the chain.
 */
#include "videoproc/features/enhance/mosquito_noise_reducer.h"

#include <algorithm>
#include <cmath>

#include "gpu/instruments/perf_scope.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/dither_table.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"

// Four kernels do the work: they measure blocks of 4 by 4 pixels, turn that into weights, smooth the
// quarter-size picture, and mix luma with it.

namespace mmd {
namespace {

/// How much differences of 0 to 255 8-bit steps count as ringing: logistic, 0.5 at 10, to four decimals.
RingingTable RingingCurve() {
    RingingTable curve;
    // The offset of 10 puts the middle of the curve there: 0 steps give 0.1652, 10 give 0.5 and 20
    // give 0.8348. Large differences round to exactly 1.
    for (size_t i = 0; i < curve.size(); ++i)
        curve[i] = std::round(10'000 / (1 + std::exp(-0.162f * (static_cast<float>(i) - 10)))) / 10'000;
    return curve;
}

/// Kernels take sizes and pitches as signed numbers.
int32_t Signed(uint32_t value) { return static_cast<int32_t>(value); }

/// Work items for a row of luma. Each does four pixels.
uint64_t ItemsAcross(const HwSurface& luma) { return luma.GetWidthInFormat(HwFormat::R8G8B8A8); }

}  // namespace

Status DetectRinging(GpuDevice& device, const HwSurface& luma, const RingingMaps& maps,
                     const HwSurface& quarter, uint32_t contours) {
    // Pitches are passed in elements, not bytes: floats for the maps, and pairs of bytes for
    // `quarter`, which holds two values a block. An item covers a block of 4 by 4, so luma of 1920
    // by 1080 takes 480 by 270 items.
    return KernelLaunch(device, KernelName::DetectRinging)
        .Image(luma, compute::ChannelOrder::RGBA, compute::ChannelType::UnsignedInt8)
        .Buffer(maps.ranges)
        .Buffer(maps.steps)
        .Buffer(quarter)
        .Set(Signed(maps.pitch), Signed(quarter.GetPitchInFormat(HwFormat::R8G8)), Signed(contours))
        .Run(ItemsAcross(luma), DivideUp(luma.height, 4), /*group=*/8);
}

Status BlurRingingMaps(GpuDevice& device, const RingingMaps& maps, const RingingWeights& result,
                       const RingingTable& curve, uint32_t width, uint32_t height, uint32_t strength) {
    // One item works on each block. Only the pitch of `maps` is passed, so the surfaces in
    // `result` must have rows of that same length.
    return KernelLaunch(device, KernelName::BlurRingingMaps)
        .Buffer(maps.ranges)
        .Buffer(maps.steps)
        .Buffer(result.ranges)
        .Buffer(result.weights)
        .Buffer(result.limits)
        .Data(curve)
        .Set(Signed(width), Signed(height), Signed(maps.pitch), Signed(strength))
        .Run(width, height, /*group=*/16);
}

Status SmoothQuarter(GpuDevice& device, const HwSurface& quarter, const HwSurface& result,
                     const HwSurface& ranges, uint32_t width, uint32_t height, uint32_t pitch) {
    // The item counts are rounded up to whole groups of 16 by 8, so 480 by 270 blocks run as 480
    // by 272 items. The kernel therefore also gets the true width and height.
    return KernelLaunch(device, KernelName::SmoothQuarter)
        .Buffer(quarter)
        .Buffer(result)
        .Buffer(ranges)
        .Set(Signed(width), Signed(height), Signed(result.GetPitchInFormat(HwFormat::R32F)), Signed(pitch),
             Signed(quarter.GetPitchInFormat(HwFormat::R8G8)))
        .Run({AlignUp(width, 16), AlignUp(height, 8), 1}, {16, 8, 1});
}

Status RemoveRinging(GpuDevice& device, const HwSurface& target, const HwSurface& luma,
                     const HwSurface& quarter, const RingingWeights& weights, const RingingTable& dither,
                     uint32_t pitch, float strength) {
    // Unlike in `DetectRinging`, an item does four pixels of a single line, hence the full height.
    // Luma is read as 0 to 1 here, not as 0 to 255, and `quarter` must hold a float for each
    // pixel, as `SmoothQuarter` writes it.
    return KernelLaunch(device, KernelName::RemoveRinging)
        .Image(luma, compute::ChannelOrder::RGBA, compute::ChannelType::UnormInt8)
        .Image(quarter, compute::ChannelOrder::R, compute::ChannelType::Float)
        .Image(target, compute::ChannelOrder::RGBA, compute::ChannelType::UnormInt8)
        .Data(dither)
        .Buffer(weights.ranges)
        .Buffer(weights.weights)
        .Buffer(weights.limits)
        .Set(Signed(pitch), strength)
        .Run(ItemsAcross(luma), luma.height, /*group=*/8);
}

/// Reads how much of both artefacts to remove. Returns false if the stage isn't chosen, or lacks kernels.
bool MosquitoNoiseReducer::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& settings = request.settings;
    // `Run` launches all four kernels whatever the strengths are, so one that lacks rules out the
    // stage. The strengths then keep their former values.
    if (!request.choice.reducesMosquitoNoise ||
        !settings.HasKernels({KernelName::DetectRinging, KernelName::BlurRingingMaps,
                              KernelName::SmoothQuarter, KernelName::RemoveRinging}))
        return false;
    // An artefact that other stages remove, or that the user keeps, gets the strength 0.
    const auto strength = [&](VqFeature feature, float value) {
        // Clamping comes before the cast, as a negative float can't be converted to an unsigned
        // number. The cast drops decimals: 37.9 becomes 37.
        return settings.IsOn(feature, ArtefactModes::kByKernels)
                   ? static_cast<uint32_t>(std::clamp(value, 0.0f, 100.0f))
                   : 0;
    };
    // The two settings come in different scales: a mosquito noise fraction of 0.25 becomes 25,
    // while the false contour strength is taken as it is.
    Use(strength(VqFeature::MosquitoNR, 100 * ToFraction(settings.Strengths().mosquitoNoise)),
        strength(VqFeature::FalseContour, settings.Strengths().falseContour));
    return true;
}

void MosquitoNoiseReducer::Use(uint32_t ringing, uint32_t contours) {
    ringing_ = ringing;
    contours_ = contours;
}

/// Makes the surfaces for a picture with this luma.
Status MosquitoNoiseReducer::EnsureMaps(const HwSurface& luma) {
    // Rounding up gives a partial block at the right or bottom edge its own pixel: 1082 lines make
    // 271 rows.
    const auto width = static_cast<uint32_t>(DivideUp(luma.width, 4));
    const auto height = static_cast<uint32_t>(DivideUp(luma.height, 4));
    const SurfaceRequest workspace = WorkspaceRequest(luma.IsProtected());
    Status status = EnsureSurface(device_, quarter_, width, height, SurfaceFormat::XX88, workspace);
    // The smoothed picture needs four bytes a pixel, for a float, where `quarter_` has two.
    if (status == Status::Ok)
        status = EnsureSurface(device_, smoothQuarter_, width, height, SurfaceFormat::XRGB8888, workspace);
    // Each map is one long line of four-byte elements, 129600 for 480 by 270 blocks. Rows of
    // blocks thus follow each other without padding, which is why `Run` can use the width as the
    // pitch.
    for (OwnedSurface* const map : {&ranges_, &steps_, &blurredRanges_, &weights_, &limits_})
        if (status == Status::Ok)
            status = EnsureSurface(device_, *map, width * height, 1, SurfaceFormat::XRGB8888, workspace);
    return status;
}

/// Runs the four kernels on luma, with the strengths from `Use`.
Status MosquitoNoiseReducer::Run(const EnhancementStep& step) {
    static const RingingTable curve = RingingCurve();
    const PerfScope section(device_, perf_section::kMosquitoNoise);
    const HwSurface &target = *FindPlane(step.to, 0), &luma = *FindPlane(step.from, 0);
    Status status = EnsureMaps(luma);
    // The surfaces are dereferenced next, so they must all exist by then.
    if (status != Status::Ok) return status;
    const HwSurface &quarter = *quarter_->MainPlane(), &smooth = *smoothQuarter_->MainPlane();
    const uint32_t width = quarter.width, height = quarter.height;
    const RingingMaps maps{*ranges_->MainPlane(), *steps_->MainPlane(), width};
    // These `ranges` are the blurred ones, not those in `maps`; the later kernels take only these.
    const RingingWeights weights{*blurredRanges_->MainPlane(), *weights_->MainPlane(), *limits_->MainPlane()};
    status = DetectRinging(device_, luma, maps, quarter, contours_);
    if (status == Status::Ok)
        status = BlurRingingMaps(device_, maps, weights, curve, width, height, ringing_);
    if (status == Status::Ok)
        status = SmoothQuarter(device_, quarter, smooth, weights.ranges, width, height, width);
    // The contour strength is used twice in different units: 40 goes to `DetectRinging` as 40 and
    // to this kernel as 0.4.
    if (status == Status::Ok)
        status = RemoveRinging(device_, target, luma, smooth, weights, kDitherTable, width,
                               static_cast<float>(contours_) / 100);
    return status;
}

}  // namespace mmd
