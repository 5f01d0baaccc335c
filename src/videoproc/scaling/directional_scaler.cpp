#include "videoproc/scaling/directional_scaler.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "gpu/instruments/perf_scope.h"
#include "module/device_services.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/debug_text.h"

namespace mmd {
namespace {

/// Runs the kernel with a work item for each four pixels of a row.
Status RunOver(KernelLaunch& launch, uint32_t width, uint32_t height) {
    return launch.Run((width + 3) / 4, height, /*group=*/8);
}

/// Returns the defaults, or what developers have set instead.
EdgeRule ReadEdges(const GpuDevice& device) {
    const TweakParameters& tweaks = TweaksOf(device);
    const EdgeRule usual;  // `slope` and `offset` select edges, in units that only the kernels know
    return {.slope = tweaks.GetFloat("DirectionalSlope", usual.slope),
            .offset = tweaks.GetFloat("DirectionalOffset", usual.offset)};
}

/// Returns how many lines of luma have pixels: videos of 1080 lines may lie in planes of 1088.
uint32_t CountLines(const HwSurface& luma, uint32_t shown) {
    constexpr uint32_t kSpare = 8;
    return luma.height == shown + kSpare ? shown : luma.height;
}

}  // namespace

/// Doubles luma's height, interpolated along edges. Writes columns as rows, as `DoubleColumns` expects them.
Status DoubleLines(VideoSurface& target, VideoSurface& source, uint32_t lines, const EdgeRule& edges) {
    GpuDevice& device = target.Device();
    const HwSurface& luma = *FindPlane(source, 0);
    const auto width = static_cast<int32_t>(luma.width),
               height = static_cast<int32_t>(std::min(lines, luma.height));
    const std::array from{0, 0, width, height}, to{0, 0, width, 2 * height};  // left, top, right, bottom
    KernelLaunch launch(device, KernelName::DoubleLines);
    launch.Image(luma, compute::ChannelOrder::R)
        .Set(from, to, edges.slope, edges.offset)
        .Image(*target.MainPlane(), compute::ChannelOrder::R);
    return RunOver(launch, luma.width, luma.height);  // items outside of `from` do nothing
}

/// Doubles the width of `lines`, the result of `DoubleLines`. For RGB targets, adds chroma and converts.
Status DoubleColumns(VideoSurface& target, VideoSurface& lines, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const DoublingOptions& options) {
    const HwSurface* const chroma = FindPlane(source, 1);
    if (!chroma) return Status::Failed;
    const auto& [matrix, gamma, edges, isDemo] = options;
    const bool toRgb = !IsNv12Layout(target.GetFormat());
    const auto number = [](bool isOn) { return isOn ? 1.0f : 0.0f; };
    // `lines` has columns stored as rows, so the kernel takes rectangles with the upper edge first.
    KernelLaunch launch(target.Device(), KernelName::DoubleColumns);
    launch.Image(*lines.MainPlane(), compute::ChannelOrder::R)
        .Image(*chroma, compute::ChannelOrder::RG)
        .Data(std::bit_cast<std::array<float, 12>>(matrix.For(source, target).Rows()))
        .Set(WholeCorners({2 * from.top, from.left, 2 * from.bottom, from.right}),
             WholeCorners({to.top, to.left, to.bottom, to.right}), gamma, edges.slope, edges.offset,
             number(edges.isBilinear), number(toRgb))
        .Image(*target.MainPlane(), toRgb ? compute::ChannelOrder::BGRA : compute::ChannelOrder::R)
        .Set(number(isDemo));
    return RunOver(launch, lines.GetWidth(), lines.GetHeight());
}

Status DirectionalScaler::Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                                const SurfaceRect& from, const RgbColors& colors) {
    const PerfScope section(device_, perf_section::kDirectionalScaler);
    const HwSurface* const luma = FindPlane(source, 0);
    if (!luma || !destination.MainPlane()) return Status::Failed;
    // Rounded up, as only a part of the last line may be shown.
    const auto shown =
        static_cast<uint32_t>(std::ceil(std::clamp(from.bottom, 1.0f, static_cast<float>(luma->height))));
    // Space for all lines of the plane, so that `lines_` keeps its size if only the source rectangle changes.
    const uint32_t doubled = 2 * CountLines(*luma, shown);
    Status status = EnsureScratch(device_, lines_, doubled, luma->width, SurfaceFormat::X8,
                                  WorkspaceRequest(NeedsProtection(destination, source)));
    if (status != Status::Ok) return status;
    const EdgeRule edges = ReadEdges(device_);
    const bool isDemo = TweaksOf(device_).GetUInt("DirectionalDemo", 0) == 2;  // 2: only in one half
    status = DoubleLines(*lines_, source, shown, edges);
    if (status == Status::Ok)
        status = DoubleColumns(destination, *lines_, source, to, from,
                               {colors.matrix, colors.GammaFor(device_), edges, isDemo});
    // The kernels only write luma of NV12 targets.
    const HwSurface *const chroma = FindPlane(destination, 1), *const pairs = FindPlane(source, 1);
    if (status == Status::Ok && chroma) status = ScalePart(*chroma, *pairs, to, from);
    if (status == Status::Ok)
        DrawDebugText(destination, chroma ? "NV12toNV12 Directional" : "NV12toRGB Directional",
                      {.x = static_cast<uint32_t>(std::max(to.left, 0.0f)) + 10, .y = 10});
    return status;
}

}  // namespace mmd
