#include "videoproc/features/frc/older_rate_converter_steps.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "services/bytes.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"

// Each function runs one kernel, and sets its arguments in the order in which the kernel declares them.

namespace mmd::older_rate {
namespace {

using enum ComputeChannelOrder;

void AddFields(KernelLaunch& launch, std::span<const HwSurface* const> fields) {
    for (const HwSurface* const field : fields) launch.Buffer(*field);
}
void AddPitches(KernelLaunch& launch, std::span<const HwSurface* const> fields) {
    for (const HwSurface* const field : fields) launch.Set(field->GetPitchInFormat(HwFormat::R32));
}
void AddVectors(KernelLaunch& launch, const HwSurface& field) {
    launch.Image(field, RG, compute::ChannelType::SnormInt16);
}

// The third offset of the work items of kernels that write a part of a picture.
constexpr uint32_t kLayer = 1;

/// The part of a plane that a kernel writes, in pixels. `area` is that of the picture, null for all of it,
/// and `scale` the picture's size over the plane's. The left and top edges are rounded up, too, so the first
/// pixels of an area may be left out.
struct OutputArea {
    uint32_t left = 0, top = 0, right, bottom;

    OutputArea(const HwSurface& target, const SurfaceRect* area, float scale)
        : right(target.GetWidthInFormat(HwFormat::R8)), bottom(target.height) {
        if (!area) return;
        left = RoundUp(area->left / scale, 4);
        top = RoundUp(area->top / scale, 2);
        right = std::min(right, RoundUp(std::ceil(area->right / scale), 4));
        bottom = std::min(bottom, RoundUp(std::ceil(area->bottom / scale), 2));
    }
    bool IsEmpty() const { return right <= left || bottom <= top; }

private:
    static uint32_t RoundUp(float value, uint32_t unit) {
        return static_cast<uint32_t>(AlignUp(static_cast<uint32_t>(std::max(value, 0.0f)), unit));
    }
};

}  // namespace

/// Makes `step.parts`, a mask of what stays the same from picture to picture, such as logos. The kernel
/// counts in `step.history` for how many pictures each pixel has been static.
Status FindStillParts(GpuDevice& device, const StillParts& step) {
    const uint32_t words = (step.before.GetWidthInFormat(HwFormat::R8) + 3) / 4, height = step.before.height;
    return KernelLaunch(device, KernelName::OlderFindStillParts)
        .Image(step.now, R, compute::ChannelType::UnsignedInt32)
        .Image(step.before, R, compute::ChannelType::UnsignedInt32)
        .Buffer(step.history)
        .Set(step.history.GetPitchInFormat(HwFormat::R8), words, height)
        .Buffer(step.parts)
        .Set(step.parts.GetPitchInFormat(HwFormat::R8))
        .Run({AlignUp(words, 16), AlignUp(height, 8), 1}, {8, 8, 1});
}

/// Converts a video's first vectors to the unit of `Interpolate`. `CorrectVectors` does that for later ones.
Status ShiftVectors(GpuDevice& device, const VectorShift& step) {
    const HwSurface* const fields[] = {&step.from.toOlder, &step.from.toNewer, &step.to.toOlder,
                                       &step.to.toNewer};
    const uint32_t width = CountVectorsAcross(step.from.toOlder), height = step.from.toOlder.height;
    KernelLaunch launch(device, KernelName::OlderShiftVectors);
    AddFields(launch, fields);
    launch.Set(width, height);
    AddPitches(launch, fields);
    return launch.Set(step.shift, step.density).Run({AlignUp(width, 64), AlignUp(height, 4), 1}, {64, 4, 1});
}

/// Converts vectors like `ShiftVectors`, and corrects them by those of earlier pictures. Writes to
/// `step.fallback` whether pictures should only be blended, as motion doesn't explain how they differ.
Status CorrectVectors(GpuDevice& device, const VectorCorrection& step) {
    constexpr uint32_t kGroup = 16;
    const HwSurface* const fields[] = {
        &step.from.toOlder, &step.from.toNewer,        &step.to.toOlder,         &step.to.toNewer,
        &step.last,         &step.differences.toOlder, &step.differences.toNewer};
    const uint32_t width = CountVectorsAcross(step.from.toOlder), height = step.from.toOlder.height;
    KernelLaunch launch(device, KernelName::OlderCorrectVectors);
    AddFields(launch, fields);
    launch.Buffer(step.output).Buffer(step.statistics).Set(width, height);
    AddPitches(launch, fields);
    return launch
        .Set(step.longVector, step.hidden, step.shift, step.unpackShift, step.density, 100 / step.timeDivisor,
             step.fallbackStrength)
        .Buffer(step.accumulator)
        .Buffer(step.sceneChange)
        .Buffer(step.fallback)
        .Run(width, height, kGroup);
}

/// Moves the mask of static parts to the position of an interpolated frame.
Status MergeMasks(GpuDevice& device, const MaskMerge& step, const SurfaceRect* area) {
    const OutputArea range(step.from, area, step.pixel);
    if (range.IsEmpty()) return Status::Ok;
    KernelLaunch launch(device, KernelName::OlderMergeMasks);
    for (const HwSurface* const picture : {&step.before, &step.after})
        launch.Image(*picture, R, compute::ChannelType::UnormInt8);
    AddVectors(launch, step.moved.toOlder);
    AddVectors(launch, step.moved.toNewer);
    // The kernel gets a width in groups of four pixels, but runs for each pixel.
    return launch.Buffer(step.from)
        .Buffer(step.to)
        .Set((range.right + 3) / 4, range.bottom, step.from.GetPitchInFormat(HwFormat::R32),
             step.to.GetPitchInFormat(HwFormat::R32), step.pixel, step.share, step.block)
        .Buffer(step.fallback)
        .Run({AlignUp(range.right - range.left, 64), AlignUp(range.bottom - range.top, 4), 1}, {64, 4, 1},
             {range.left, range.top, kLayer});
}

/// Makes a frame between two pictures, by their motion, but only in `area` unless that is null.
Status Interpolate(GpuDevice& device, const PictureBetween& step, bool usesHidden, const SurfaceRect* area) {
    const HwSurface &newer = *FindPlane(step.newer, 0), &older = *FindPlane(step.older, 0),
                    &luma = *FindPlane(step.output, 0), &chroma = *FindPlane(step.output, 1);
    const OutputArea range(luma, area, /*scale=*/1);
    if (range.IsEmpty()) return Status::Ok;
    KernelLaunch launch(device, KernelName::OlderInterpolate);
    AddPictures(launch, step, RG, compute::ChannelType::SnormInt16);
    const auto [across, down] = ScaleOfBlocks(older, step.moved.toOlder, step.block);
    return launch.Image(newer, R, compute::ChannelType::UnsignedInt32)
        .Image(older, R, compute::ChannelType::UnsignedInt32)
        .Buffer(luma)
        .Buffer(chroma)
        .Set((range.right + 3) / 4, range.bottom, /*offsets=*/0u, 0u, luma.GetPitchInFormat(HwFormat::R32),
             chroma.GetPitchInFormat(HwFormat::R32), step.share, across, down, uint32_t{step.hasHistory},
             uint32_t{step.usesStill}, uint32_t{usesHidden}, uint32_t{step.drawsMarks})
        .Buffer(step.fallback)
        .Run({AlignUp((range.right - range.left + 3) / 4, 8), AlignUp(range.bottom - range.top, 8), 1},
             {8, 8, 1}, {range.left / 4, range.top, kLayer});
}

}  // namespace mmd::older_rate
