#include "videoproc/features/enhance/gamma_corrector.h"

#include <algorithm>
#include <array>

#include "module/device_base.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

std::array<float, 12> Coefficients(const CscMatrix& matrix) {
    std::array<float, 12> result;
    auto next = result.begin();
    for (const CscMatrix::Row& row : matrix.Rows()) next = std::ranges::copy(row, next).out;
    return result;
}

}  // namespace

bool CanCorrectGamma(GpuDevice& device) { return KernelsOf(device).Find(KernelName::Gamma); }

Status CorrectGamma(VideoSurface& target, VideoSurface& source, const CscMatrix& toRgb, float gamma) {
    using enum compute::ChannelOrder;
    using enum compute::ChannelType;
    const HwSurface &luma = *source.MainPlane(), &newLuma = *target.MainPlane();
    const HwSurface *const chroma = FindPlane(source, 1), *const newChroma = FindPlane(target, 1);
    if (!chroma || !newChroma) return Status::Failed;
    const CscMatrix back(InverseOf(toRgb.Conversion()));
    return KernelLaunch(source.Device(), KernelName::Gamma)
        .Image(luma, R, UnsignedInt32)
        .Image(*chroma, R, UnsignedInt32)
        .Data(Coefficients(toRgb.For(source)))
        .Data(Coefficients(back.For(target)))
        .Set(gamma)
        .Image(newLuma, R, UnsignedInt32)
        .Image(*newChroma, R, UnsignedInt32)
        .Run(luma.GetWidthInFormat(HwFormat::R32), (luma.height + 1) / 2, 8, 2);
}

}  // namespace mmd
