#include "videoproc/features/frc/newer_rate_converter_steps.h"

#include "services/bytes.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"

// Each function runs one kernel, and sets its arguments in the order in which the kernel declares them.

namespace mmd::newer_rate {
namespace {

using enum ComputeChannelOrder;

/// Adds a vector field, or the mask of difficult blocks, as an image with a 32-bit value for each block.
void AddVectors(KernelLaunch& launch, const HwSurface& field) {
    launch.Image(field, R, compute::ChannelType::UnsignedInt32);
}
void AddVectors(KernelLaunch& launch, const VectorPair& fields) {
    AddVectors(launch, fields.toOlder);
    AddVectors(launch, fields.toNewer);
}

}  // namespace

/// Makes `step.parts`, a mask of what stays the same from picture to picture, such as logos. The kernel
/// counts in `step.history` for how many pictures each pixel has been static. `step.shrunk` says how much
/// smaller both pictures are than the video.
Status FindStillParts(GpuDevice& device, const StillParts& step) {
    constexpr uint32_t kGroup = 8;
    KernelLaunch launch(device, KernelName::NewerFindStillParts);
    // The kernel reads both pictures twice: four pixels at once, and single ones from 0 to 1.
    for (const compute::ChannelType type :
         {compute::ChannelType::UnsignedInt32, compute::ChannelType::UnormInt8})
        launch.Image(step.before, R, type).Image(step.now, R, type);
    return launch.Image(step.moved.toOlder, RG, compute::ChannelType::SnormInt16)
        .Image(step.moved.toNewer, RG, compute::ChannelType::SnormInt16)
        .Buffer(step.history)
        .Set(step.history.GetPitchInFormat(HwFormat::R8), step.history.GetWidthInFormat(HwFormat::R8),
             step.history.height)
        .Buffer(step.parts)
        .Set(step.parts.GetPitchInFormat(HwFormat::R8), step.block, step.shrunk)
        .Run(step.before.GetWidthInFormat(HwFormat::R32), step.before.height, kGroup);
}

/// Converts a video's first vectors to the unit of `Interpolate`. `CorrectVectors` does that for later ones.
Status ShiftVectors(GpuDevice& device, const VectorShift& step) {
    constexpr uint32_t kGroup = 16;
    const uint32_t width = CountVectorsAcross(step.from.toNewer), height = step.from.toNewer.height;
    KernelLaunch launch(device, KernelName::NewerShiftVectors);
    AddVectors(launch, step.from);
    AddVectors(launch, step.to);
    launch.Set(step.shift);
    AddVectors(launch, step.difficult);
    return launch.Set(uint32_t{step.findsDifficultBlocks}, width, height)
        .Buffer(step.statistics)
        .Buffer(step.fallback)
        .Run(width, height, kGroup);
}

/// Converts vectors like `ShiftVectors`, and corrects them by those of earlier pictures. Writes to
/// `step.fallback` whether pictures should only be blended, as motion doesn't explain how they differ.
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step) {
    constexpr uint32_t kGroup = 16, kFindsFallback = 1;
    const uint32_t width = CountVectorsAcross(step.last.toOlder), height = step.last.toOlder.height;
    KernelLaunch launch(device, KernelName::NewerCorrectVectors);
    AddVectors(launch, step.from);
    AddVectors(launch, step.to);
    launch.Set(step.shift, kFindsFallback);
    AddVectors(launch, step.last);
    AddVectors(launch, step.lastButOne);
    AddVectors(launch, step.differences);
    AddVectors(launch, step.difficult);
    return launch
        .Set(uint32_t{step.findsDifficultBlocks}, width, height, step.longVector, step.hidden,
             step.timeCoefficient, step.fallbackStrength)
        .Buffer(step.statistics)
        .Buffer(step.accumulator)
        .Buffer(step.sceneChange)
        .Buffer(step.fallback)
        .Run(width, height, kGroup);
}

/// Makes a frame between two pictures, by their motion. `difficult`: the blocks that motion doesn't explain.
Status Interpolate(GpuDevice& device, const PictureBetween& step, const HwSurface* difficult) {
    constexpr uint32_t kGroup = 8;
    KernelLaunch launch(device,
                        difficult ? KernelName::NewerInterpolateDifficult : KernelName::NewerInterpolate);
    const HwSurface &newer = *FindPlane(step.newer, 0), &older = *FindPlane(step.older, 0),
                    &luma = *FindPlane(step.output, 0);
    // The kernel gets luma twice: from `AddPictures` as single pixels, and below with four pixels in a value.
    AddPictures(launch, step, R, compute::ChannelType::UnsignedInt32);
    if (difficult) launch.Image(*difficult, R, compute::ChannelType::UnsignedInt8);
    const uint32_t words = (luma.GetWidthInFormat(HwFormat::R8) + 3) / 4;
    const auto [across, down] = ScaleOfBlocks(luma, step.moved.toOlder, step.block);
    return launch.Image(newer, R, compute::ChannelType::UnsignedInt32)
        .Image(older, R, compute::ChannelType::UnsignedInt32)
        .Image(luma, R, compute::ChannelType::UnsignedInt32)
        .Image(*FindPlane(step.output, 1), R, compute::ChannelType::UnsignedInt32)
        .Set(words, luma.height, /*left=*/0u, /*top=*/0u, step.share, across, down, uint32_t{step.hasHistory},
             uint32_t{step.usesStill}, uint32_t{step.drawsMarks})
        .Buffer(step.fallback)
        .Run(words, luma.height, kGroup);
}

/// Blends two pictures without motion. `share` is that of the newer one, from 0 to 1.
Status Blend(GpuDevice& device, VideoSurface& older, VideoSurface& newer, VideoSurface& output, float share) {
    constexpr uint32_t kGroup = 256;
    KernelLaunch launch(device, KernelName::BlendPictures);
    for (size_t plane = 0; plane < 2; ++plane)
        for (VideoSurface* const picture : {&newer, &older})
            launch.Image(*FindPlane(*picture, plane), R, compute::ChannelType::UnsignedInt32);
    const HwSurface& luma = *FindPlane(output, 0);
    const uint32_t words = (luma.GetWidthInFormat(HwFormat::R8) + 3) / 4;
    return launch.Image(luma, RGBA, compute::ChannelType::UnormInt8)
        .Image(*FindPlane(output, 1), RGBA, compute::ChannelType::UnormInt8)
        .Set(words, luma.height, share)
        .Run({AlignUp(words, kGroup), (luma.height + 1) / 2, 1}, {kGroup, 1, 1});
}

}  // namespace mmd::newer_rate
