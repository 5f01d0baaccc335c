#include "videoproc/features/enhance/gamma_corrector.h"

#include <array>
#include <bit>

#include "module/device_base.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
bool CanCorrectGamma(GpuDevice& device) { return KernelsOf(device).Find(KernelName::Gamma); }

/// Runs the kernel, which converts to RGB, raises that to the power `gamma`, and converts it back. A work
/// item does four pixels of two lines, which share a line of chroma.
Status CorrectGamma(VideoSurface& target, VideoSurface& source, const CscMatrix& toRgb, float gamma) {
    using enum ComputeChannelOrder;
    using enum ComputeChannelType;
    using Numbers = std::array<float, 12>;
    const HwSurface &luma = *source.MainPlane(), &newLuma = *target.MainPlane();
    const HwSurface *const chroma = FindPlane(source, 1), *const newChroma = FindPlane(target, 1);
    if (!chroma || !newChroma) return Status::Failed;
    const CscMatrix back(InverseOf(toRgb.Conversion()));
    return KernelLaunch(source.Device(), KernelName::Gamma)
        .Image(luma, R, UnsignedInt32)
        .Image(*chroma, R, UnsignedInt32)
        .Data(std::bit_cast<Numbers>(toRgb.For(source).Rows()))
        .Data(std::bit_cast<Numbers>(back.For(target).Rows()))
        .Set(gamma)
        .Image(newLuma, R, UnsignedInt32)
        .Image(*newChroma, R, UnsignedInt32)
        .Run(luma.GetWidthInFormat(HwFormat::R32), (luma.height + 1) / 2, /*group=*/8, /*dimensions=*/2);
}

}  // namespace mmd
