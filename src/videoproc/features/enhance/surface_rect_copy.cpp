/*
 * Copies a picture plane by plane with a compute kernel that sees rows as four-byte words,
 * whatever the pixel format. Sizes are checked just before each plane is dispatched, so luma may
 * already be copied when chroma proves unsupported. The blit that then takes over starts again
 * with the whole picture.
 */
#include "videoproc/features/enhance/surface_rect_copy.h"

#include <array>

#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Copies a plane in words of four bytes.
Status CopyWords(GpuDevice& device, const HwSurface& target, const HwSurface& source) {
    constexpr uint32_t kWord = 4, kGroup = 8;
    const uint32_t width = source.GetWidthInFormat(HwFormat::R8);
    const std::array pitches{source.GetPitchInFormat(HwFormat::R8), target.GetPitchInFormat(HwFormat::R8)};
    // Widths and pitches are in bytes here and divided by four below: 1920 bytes become 480 words,
    // while 1922 would lose the last two.
    if (width != target.GetWidthInFormat(HwFormat::R8) || source.height != target.height ||
        width % kWord != 0 || pitches[0] % kWord != 0 || pitches[1] % kWord != 0)
        return Status::NotSupported;
    constexpr std::array<uint32_t, 2> kOrigin{};
    return KernelLaunch(device, KernelName::CopyBufferRect)
        .Buffer(source)
        .Buffer(target)
        .Set(kOrigin, kOrigin, std::array{width / kWord, source.height}, pitches[0] / kWord,
             pitches[1] / kWord)
        .Run(width / kWord, source.height, kGroup, /*dimensions=*/2);
}

}  // namespace

Status CopyPlanesByKernel(VideoSurface& target, VideoSurface& source) {
    GpuDevice& device = target.Device();
    if (!KernelsOf(device).Find(KernelName::CopyBufferRect)) return Status::NotSupported;
    for (size_t i = 0; i < 2; ++i) {
        const HwSurface *const to = FindPlane(target, i), *const from = FindPlane(source, i);
        // Without a second plane on either side, luma was all there is; on one side only, the
        // layouts differ.
        if (i != 0 && !to && !from) break;
        if (!to || !from) return Status::NotSupported;
        const Status status = CopyWords(device, *to, *from);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status CopyPicture(VideoSurface& target, VideoSurface& source) {
    const Status status = CopyPlanesByKernel(target, source);
    // Only `NotSupported` leads to the blit; other failures go to the caller.
    return status == Status::NotSupported ? BlitSurface(target, source) : status;
}

}  // namespace mmd
