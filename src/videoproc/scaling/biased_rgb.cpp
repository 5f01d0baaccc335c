/*
 * Stretches each colour's range from 384 to 894 over the full ten bits, without scaling. A shader
 * pass does it if the GPU has that program, else a compute kernel, both with the same three rows
 * of factors. Either way, the picture's one plane is bound twice, as luma and as chroma.
 */
#include "videoproc/scaling/biased_rgb.h"

#include <array>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

Status ConvertBiasedRgb(VideoSurface& target, VideoSurface& picture) {
    constexpr float kSteps = 1023, kBlack = 384, kWhite = 894;
    // Maps black to 0 and white to 1: 894 / 1023 * kFactor is about 1.753, and kAdded is about
    // -0.753.
    constexpr float kFactor = kSteps / (kWhite - kBlack), kAdded = -kBlack / (kWhite - kBlack);
    // For programs that make RGB of films, one colour is luma, and the others are chroma.
    using Row = std::array<float, 4>;
    constexpr Row kLuma{kFactor, 0, 0, kAdded}, kFirst{0, kFactor, 0, kAdded}, kSecond{0, 0, kFactor, kAdded};
    const HwSurface &to = *target.MainPlane(), &from = *picture.MainPlane();
    // Also serves as the source rectangle, so both surfaces must have the same size.
    const SurfaceRect all = WholeRect(target);
    picture.AnnounceUse(VideoSurface::kReadUse);
    if (target.Device().Get<ShaderLibrary>().HasProgram(passes::kRgbToRgb.shader))
        return RunPass(target.Device(), passes::kRgbToRgb,
                       {.targets = {&to},
                        .images = {&from, &from},
                        .to = all,
                        .from = all,
                        .constants = FloatConstants({kLuma, kFirst, kSecond, {1}})});
    constexpr float kOpaque = 1, kPlainGamma = 1, kMiddle = 0.5f;
    constexpr int32_t kCorner = 0;
    // Size of a texel in normalized coordinates; half of it is the first texel's centre, 0.5 /
    // 1920 for a width of 1920.
    const float column = 1 / all.right, line = 1 / all.bottom;
    // The kernel takes chroma for half as large. Its target has the colours the other way round.
    return KernelLaunch(target.Device(), KernelName::Nv12ToRgb)
        .Image(from, compute::ChannelOrder::RGBA)
        .Image(from, compute::ChannelOrder::BGRA)
        .Image(to, compute::ChannelOrder::RGBA)
        .Set(kOpaque, kPlainGamma, kFirst, kSecond, kLuma, kCorner, kCorner)
        .Set(kMiddle * column, kMiddle * line, column, line, column, line)
        .Run(target.GetWidth(), target.GetHeight());
}

}  // namespace mmd
