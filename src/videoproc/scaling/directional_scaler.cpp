#include "videoproc/scaling/directional_scaler.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "gpu/perf_scope.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/debug_text.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {
namespace {

/// Left, top, right and bottom.
using Corners = std::array<int32_t, 4>;

Corners Truncate(float left, float top, float right, float bottom) {
    return {static_cast<int32_t>(left), static_cast<int32_t>(top), static_cast<int32_t>(right),
            static_cast<int32_t>(bottom)};
}

/// An item reads four neighbours.
Status RunOver(KernelLaunch& launch, uint32_t width, uint32_t height) {
    return launch.Run((width + 3) / 4, height, 8);
}

/// How steep and how strong an edge must be.
std::array<float, 2> ReadEdges(const MmdDeviceBase& device) {
    const TweakParameters& tweaks = device.Adapter().Tweaks();
    return {tweaks.GetFloat("DirectionalSlope", 33), tweaks.GetFloat("DirectionalOffset", 2.5f)};
}

}  // namespace

Status DoubleLines(VideoSurface& target, VideoSurface& source) {
    constexpr uint32_t kKernel = 50;
    MmdDeviceBase& device = target.Device();
    const HwSurface& luma = *FindPlane(source, 0);
    const auto [slope, offset] = ReadEdges(device);
    const auto width = static_cast<int32_t>(luma.width), height = static_cast<int32_t>(luma.height);
    KernelLaunch launch(device, kKernel);
    launch.Image(luma, ZupChannelOrder::R)
        .Set(Corners{0, 0, width, height}, Corners{0, 0, width, 2 * height}, slope, offset)
        .Image(*target.MainPlane(), ZupChannelOrder::R);
    return RunOver(launch, luma.width, luma.height);
}

Status DoubleColumns(VideoSurface& target, VideoSurface& lines, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const CscMatrix& matrix, float gamma) {
    constexpr uint32_t kKernel = 51;
    MmdDeviceBase& device = target.Device();
    const HwSurface* const chroma = FindPlane(source, 1);
    if (!chroma) return Status::Failed;
    const auto [slope, offset] = ReadEdges(device);
    const float isDemo = device.Adapter().Tweaks().GetUInt("DirectionalDemo", 0) == 2 ? 1.0f : 0.0f;
    std::array<float, 12> rows;
    for (size_t i = 0; i < rows.size(); ++i) rows[i] = matrix.Rows()[i / 4][i % 4];
    // Rectangles name the upper edge first here.
    KernelLaunch launch(device, kKernel);
    launch.Image(*lines.MainPlane(), ZupChannelOrder::R)
        .Image(*chroma, ZupChannelOrder::RG)
        .Data(rows)
        .Set(Truncate(2 * from.top, from.left, 2 * from.bottom, from.right),
             Truncate(to.top, to.left, to.bottom, to.right), gamma, slope, offset, 0.0f, 1.0f)
        .Image(*target.MainPlane(), ZupChannelOrder::BGRA)
        .Set(isDemo);
    return RunOver(launch, lines.GetWidth(), lines.GetHeight());
}

Status DirectionalScaler::ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                                     const SurfaceRect& from, const CscMatrix& matrix) {
    const PerfScope section(device_, 62);
    const HwSurface* const luma = FindPlane(source, 0);
    if (!luma || !destination.MainPlane()) return Status::Failed;
    if (!lines_ || lines_->GetWidth() != 2 * luma->height || lines_->GetHeight() != luma->width) {
        lines_.reset();
        const Status status =
            CreateSurface(device_, lines_, 2 * luma->height, luma->width, SurfaceFormat::X8);
        if (status != Status::Ok) return status;
    }
    Status status = DoubleLines(*lines_, source);
    if (status == Status::Ok)
        status = DoubleColumns(destination, *lines_, source, to, from, matrix, GetOutputGamma(device_));
    if (status == Status::Ok)
        DrawDebugText(destination, "NV12toRGB Directional",
                      {.x = static_cast<uint32_t>(std::max(to.left, 0.0f)) + 10, .y = 10});
    return status;
}

}  // namespace mmd
