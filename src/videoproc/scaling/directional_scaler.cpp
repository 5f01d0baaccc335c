#include "videoproc/scaling/directional_scaler.h"

#include <array>
#include <cstdint>

#include "gpu/perf_scope.h"
#include "module/adapter_core.h"
#include "services/tweak_parameters.h"
#include "videoproc/common/csc_matrix.h"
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

}  // namespace

Status DirectionalScaler::ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                                     const SurfaceRect& from, const CscMatrix& matrix) {
    constexpr uint32_t kDoubleLines = 50, kDoubleColumns = 51;
    const PerfScope section(device_, 62);
    const HwSurface *const luma = FindPlane(source, 0), *const chroma = FindPlane(source, 1);
    if (!luma || !chroma || !destination.MainPlane()) return Status::Failed;
    const uint32_t width = luma->width, height = luma->height;
    if (!lines_ || lines_->GetWidth() != 2 * height || lines_->GetHeight() != width) {
        lines_.reset();
        const Status status = CreateSurface(device_, lines_, 2 * height, width, SurfaceFormat::X8);
        if (status != Status::Ok) return status;
    }

    const TweakParameters& tweaks = device_.Adapter().Tweaks();
    const std::array edges{tweaks.GetFloat("DirectionalSlope", 33),
                           tweaks.GetFloat("DirectionalOffset", 2.5f)};
    const auto w = static_cast<int32_t>(width), h = static_cast<int32_t>(height);
    KernelLaunch down(device_, kDoubleLines);
    down.Image(*luma, ZupChannelOrder::R)
        .Set(Corners{0, 0, w, h}, Corners{0, 0, w, 2 * h}, edges[0], edges[1])
        .Image(*lines_->MainPlane(), ZupChannelOrder::R);
    const Status status = RunOver(down, width, height);
    if (status != Status::Ok) return status;

    // From here on rectangles name the upper edge first.
    const float isDemo = tweaks.GetUInt("DirectionalDemo", 0) == 2 ? 1.0f : 0.0f;
    std::array<float, 12> rows;
    for (size_t i = 0; i < rows.size(); ++i) rows[i] = matrix.Rows()[i / 4][i % 4];
    KernelLaunch across(device_, kDoubleColumns);
    across.Image(*lines_->MainPlane(), ZupChannelOrder::R)
        .Image(*chroma, ZupChannelOrder::RG)
        .Data(rows)
        .Set(Truncate(2 * from.top, from.left, 2 * from.bottom, from.right),
             Truncate(to.top, to.left, to.bottom, to.right), GetOutputGamma(device_), edges[0], edges[1],
             0.0f, 1.0f)
        .Image(*destination.MainPlane(), ZupChannelOrder::BGRA)
        .Set(isDemo);
    return RunOver(across, 2 * height, width);
}

}  // namespace mmd
