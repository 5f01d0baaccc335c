#include "videoproc/scaling/rgb_matrix.h"

#include <array>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"

namespace mmd {

/// Converts as if from YUV: blue, the first component, is read as luma, red and green as chroma. `ordered`
/// puts the factors for red, green and blue in each row into the program's order. Both programs write blue
/// first: the shader if blue's row is the first one, the kernel by itself.
Status ApplyRgbMatrix(VideoSurface& target, VideoSurface& picture, const SurfaceRect& to,
                      const SurfaceRect& from, const std::array<CscMatrix::Row, 3>& rows) {
    using Row = CscMatrix::Row;
    const auto& [red, green, blue] = rows;
    const HwSurface &out = *target.MainPlane(), &in = *picture.MainPlane();
    picture.AnnounceUse(VideoSurface::kReadUse);  // writes back what the CPU wrote to its copy
    if (target.Device().Get<ShaderLibrary>().HasProgram(passes::kRgbToRgb.shader)) {
        const auto ordered = [](const Row& row) { return Row{row[2], row[1], row[0], row[3]}; };
        return RunPass(target.Device(), passes::kRgbToRgb,
                       {.targets = {&out},
                        .images = {&in, &in},
                        .to = to,
                        .from = from,
                        .constants = FloatConstants({ordered(blue), ordered(green), ordered(red), {1}})});
    }
    constexpr float kOpaque = 1, kPlainGamma = 1, kMiddle = 0.5f;
    const auto ordered = [](const Row& row) { return Row{row[2], row[0], row[1], row[3]}; };
    const std::array step{1 / static_cast<float>(in.width), 1 / static_cast<float>(in.height)};
    const std::array start{(from.left + kMiddle) * step[0], (from.top + kMiddle) * step[1]};
    // The kernel expects chroma in half the size, whose samples have their centres half a pixel further on.
    return KernelLaunch(target.Device(), KernelName::Nv12ToRgb)
        .Image(in, compute::ChannelOrder::RGBA)  // as luma
        .Image(in, compute::ChannelOrder::BGRA)  // as chroma
        .Image(out, compute::ChannelOrder::RGBA)
        .Set(kOpaque, kPlainGamma, ordered(red), ordered(green), ordered(blue))
        .Set(static_cast<int32_t>(to.left), static_cast<int32_t>(to.top))
        .Set(start[0], start[1], start[0] + kMiddle * step[0], start[1] + kMiddle * step[1], step[0], step[1])
        .Run(static_cast<uint64_t>(to.right - to.left), static_cast<uint64_t>(to.bottom - to.top));
}

}  // namespace mmd
