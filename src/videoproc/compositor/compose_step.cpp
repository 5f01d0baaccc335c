#include "videoproc/compositor/compose_step.h"

#include <algorithm>

#include "gpu/video_surface.h"
#include "services/bytes.h"
#include "videoproc/compositor/kernel_compositor.h"
#include "videoproc/compositor/shader_compositor.h"

namespace mmd {

using programs::ComposedTarget;

/// Whether no chroma sample of a 4:2:0 target lies partly in the area. Always true of other targets.
bool IsAlignedToChroma(const VideoSurface& target, const PixelRect& area) {
    const auto isWhole = [](int32_t edge, uint32_t size) {
        return edge % 2 == 0 || static_cast<uint32_t>(edge) == size;
    };
    const uint32_t width = target.GetWidth(), height = target.GetHeight();
    return ComposedTargetOf(target.GetFormat()) != ComposedTarget::Nv12 ||
           (isWhole(area.left, width) && isWhole(area.right, width) && isWhole(area.top, height) &&
            isWhole(area.bottom, height));
}

OutputCurve ComposeStep::GetCurve() const {
    return skipsGamma ? OutputCurve{} : GetOutputCurve(target->Device());
}

const HwSurface& ComposeInput::Chroma() const {
    const bool isPacked = surface->GetFormat() == SurfaceFormat::YUY2;
    return chromaOverride ? *chromaOverride : *surface->GetPlane(view)->GetPlaneResource(isPacked ? 0 : 1);
}

/// Converts the luma key's limits from 8-bit steps to numbers as programs read them, whose white is about 1.
std::array<float, 2> ComposeInput::KeyLimits() const {
    if (!key) return {};
    const auto [low, high] = *key;
    if (surface->GetFormat() != SurfaceFormat::P010)
        return {static_cast<float>(low) / 255, static_cast<float>(high) / 255};
    // In P010, an 8-bit step has one of two sizes. The limits are widened by a part of a step:
    //     video in the upper bits             white is 0xFF00 of 0xFFFF   a tenth, for rounding
    //     8-bit picture written by programs   white is 0xFFFF             half, as filters leave fractions
    const bool wasEightBits = surface->HasWhiteAt255();
    const float step = wasEightBits ? 1.0f / 255 : 256.0f / 65535, tolerance = wasEightBits ? 0.5f : 0.1f;
    return {(static_cast<float>(low) - tolerance) * step, (static_cast<float>(high) + tolerance) * step};
}

/// Returns how many elements of a plane filters may read.
TextureSize ComposeInput::ReadSizeOf(const HwSurface& plane) const {
    const auto toElements = [](uint32_t pixels, uint32_t perElement, uint32_t planeSize) {
        return std::min(static_cast<uint32_t>(DivideUp(pixels, perElement)), planeSize);
    };
    // A replaced chroma plane doesn't know how many pixels its samples cover: as many as the original's.
    const HwSurface* const original =
        &plane == chromaOverride ? surface->GetPlane(view)->GetPlaneResource(1) : nullptr;
    const HwSurface& subsampled = original ? *original : plane;
    return {toElements(readSize[0], subsampled.columnsOfPixels, plane.width),
            toElements(readSize[1], subsampled.rowsOfPixels, plane.height)};
}

std::array<float, 2> ComposeInput::ExtentOf(const HwSurface& plane) const {
    const auto [width, height] = ReadSizeOf(plane);
    return {static_cast<float>((width != 0 ? width : plane.width) * plane.columnsOfPixels),
            static_cast<float>((height != 0 ? height : plane.height) * plane.rowsOfPixels)};
}

/// Whether the step copies one video in its own colours, as the matrices to RGB and back cancel out.
bool ComposeStep::KeepsColors(const OutputCurve& curve) const {
    return inputs.size() == 1 && layers.videos == 1 && !layers.hasColor && inputs[0].alpha == 1 &&
           inputs[0].colorimetry.IsLike(colors.colorimetry) && curve.exponent == 1 &&
           inputs[0].matrix == CscMatrix(InverseOf(colors.toYuv));
}

ComposedTarget ComposedTargetOf(SurfaceFormat format) {
    using enum SurfaceFormat;
    if (format == NV12 || format == P010) return ComposedTarget::Nv12;
    const bool isRgb = IsWindowRgb(format) || format == RGB2101010_XR_BIAS || format == R16G16B16A16F;
    return isRgb ? ComposedTarget::Rgb : ComposedTarget::Other;
}

bool IsRedFirst(const TargetColors& colors, SurfaceFormat format) {
    using enum SurfaceFormat;
    if (format == RGB2101010 || format == RGB2101010_XR_BIAS) return colors.tenBitsBeginWithRed;
    return IsAbgr(format) || format == R16G16B16A16F;
}

std::unique_ptr<Compositor> MakeCompositor(GpuDevice& device, bool usesKernels) {
    if (usesKernels) return std::make_unique<KernelCompositor>(device);
    return std::make_unique<ShaderCompositor>(device);
}

}  // namespace mmd
