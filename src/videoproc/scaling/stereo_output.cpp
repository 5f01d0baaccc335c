#include "videoproc/scaling/stereo_output.h"

#include <algorithm>
#include <array>
#include <vector>

#include "gpu/instruments/perf_scope.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"

// Combines the two views of a stereo picture with a kernel, or on older GPUs with a shader.

namespace mmd {
namespace {

/// Whether all pictures have memory, the views have the same size, and there is something to draw.
bool IsValid(const StereoPicture& picture) {
    const auto& [target, left, right, to, leftStart, rightStart] = picture;
    return target.MainPlane() && left.MainPlane() && right.MainPlane() &&
           left.GetWidth() == right.GetWidth() && left.GetHeight() == right.GetHeight() &&
           to.right > to.left && to.bottom > to.top;
}

/// Runs a kernel whose arguments are the two views, the target, `modes`, and the first pixel of each picture.
Status RunKernelOn(const StereoPicture& picture, KernelName kernel, const std::vector<uint32_t>& modes) {
    const HwSurface& target = *picture.target.MainPlane();
    const auto whole = [](float value) { return static_cast<int32_t>(value); };
    const SurfaceRect& to = picture.to;
    KernelLaunch launch(picture.target.Device(), kernel);
    for (const VideoSurface* surface : {&picture.left, &picture.right, &picture.target})
        launch.Image(*surface->MainPlane(), compute::ChannelOrder::RGBA, compute::ChannelType::UnsignedInt8);
    for (const uint32_t mode : modes) launch.Set(mode);
    for (const SurfacePoint& start : {picture.leftStart, picture.rightStart, SurfacePoint{to.left, to.top}})
        launch.Set(whole(start.x), whole(start.y));
    return launch.Run(std::min(static_cast<uint32_t>(to.right - to.left), target.width),
                      std::min(static_cast<uint32_t>(to.bottom - to.top), target.height));
}

struct DrawnView {
    const HwSurface& plane;
    const SurfacePoint& start;  ///< its first pixel in the plane
};

/// Draws with a shader that reads both views, in the order of `views`.
Status Draw(const StereoPicture& picture, const ShaderPass& pass, const std::array<DrawnView, 2>& views,
            const ConstantList& constants) {
    const auto& [first, second] = views;
    const auto& [x, y] = first.start;
    const SurfaceRect& to = picture.to;
    return RunPass(picture.target.Device(), pass,
                   {.targets = {picture.target.MainPlane()},
                    .images = {&first.plane, &second.plane},
                    .to = to,
                    .from = {x, y, x + to.right - to.left, y + to.bottom - to.top},
                    .constants = constants,
                    // The shader gets the position in the first view, and the second one's offset from it.
                    .step = {{(second.start.x - x) / static_cast<float>(first.plane.width),
                              (second.start.y - y) / static_cast<float>(first.plane.height)}}});
}

DrawnView LeftOf(const StereoPicture& picture) { return {*picture.left.MainPlane(), picture.leftStart}; }
DrawnView RightOf(const StereoPicture& picture) { return {*picture.right.MainPlane(), picture.rightStart}; }

}  // namespace

/// Writes a picture whose pixels alternately show the left and the right view, as stereo displays expect it.
Status InterleaveViews(const StereoPicture& picture, ViewLayout layout) {
    GpuDevice& device = picture.target.Device();
    const PerfScope section(device, perf_section::kInterleaveViews);
    const auto index = static_cast<size_t>(layout);
    if (!IsValid(picture) || index > 2) return Status::Failed;
    if (UsesKernels(device)) {
        // Of 2x2 pixels, those at (x0, y0) and (x1, y1) show the first view. 2: none for x0, else all.
        const std::array<std::vector<uint32_t>, 3> modes{{
            {1, 0, 1, 0},  // x0, x1, y0, y1 for a checkerboard: lower right and upper left pixel
            {2, 2, 2, 0},  // rows: the upper one
            {2, 0, 2, 2}   // columns: the left one
        }};
        return RunKernelOn(picture, KernelName::InterleaveViews, modes[index]);
    }
    // The second view shows where row and column, 0.25 or 0.75, are above the first two, or below the others.
    constexpr std::array<std::array<float, 4>, 3> kLimits{{
        {0.7f, 0.7f, 0.3f, 0.3f},  // row, column, row, column for a checkerboard
        {1, 1, 0.3f, 1},           // rows: the upper one
        {1, 1, 1, 0.3f}            // columns: the left one
    }};
    // The shader takes the right view first, so the upper left pixel shows the left one, as with kernels.
    return Draw(picture, passes::kInterleaveViews, {RightOf(picture), LeftOf(picture)},
                FloatConstants({kLimits[index]}));
}

/// Writes a picture for red and cyan glasses: red from the left view, green and blue from the right one.
Status MakeAnaglyph(const StereoPicture& wanted) {
    GpuDevice& device = wanted.target.Device();
    // If the rectangle has no width or height, it gets that of the target.
    StereoPicture picture = wanted;
    SurfaceRect& to = picture.to;
    if (to.right == to.left) to.right = to.left + static_cast<float>(wanted.target.GetWidth());
    if (to.bottom == to.top) to.bottom = to.top + static_cast<float>(wanted.target.GetHeight());
    const PerfScope section(device, perf_section::kAnaglyph);
    if (!IsValid(picture)) return Status::Failed;
    return UsesKernels(device) ? RunKernelOn(picture, KernelName::Anaglyph, {})
                               : Draw(picture, passes::kAnaglyph, {LeftOf(picture), RightOf(picture)}, {});
}

}  // namespace mmd
