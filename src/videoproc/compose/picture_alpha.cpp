#include "videoproc/compose/picture_alpha.h"

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Runs a pass from an area of the source to the same area of the target.
Status DrawArea(const ShaderPass& pass, VideoSurface& target, VideoSurface& source, const PixelRect& area) {
    const SurfaceRect all = ToSurfaceRect(area);
    return RunPass(source.Device(), pass,
                   {.targets = {target.MainPlane()}, .images = {source.MainPlane()}, .to = all, .from = all});
}

/// Takes even elements of a row from `first`, odd ones from `second`, `shift` elements further right. A pixel
/// has `perPixel` elements of one or two components each. The kernel is made to interleave stereo views.
Status Interleave(VideoSurface& target, VideoSurface& first, VideoSurface& second,
                  compute::ChannelOrder element, int32_t perPixel, const PixelRect& area, int32_t shift = 0) {
    // The kernel takes x0, x1, y0 and y1: it shows `first` in column x0 of row y0, and in x1 of y1, modulo 2.
    constexpr uint32_t kEven = 0, kAny = 2, kNone = 2;
    const auto type = target.GetFormat() == SurfaceFormat::R16G16B16A16F ? compute::ChannelType::UnsignedInt16
                                                                         : compute::ChannelType::UnsignedInt8;
    KernelLaunch launch(target.Device(), KernelName::InterleaveViews);
    for (VideoSurface* const picture : {&first, &second, &target})
        launch.Image(*picture->MainPlane(), element, type);
    const int32_t left = perPixel * area.left, top = area.top;
    return launch.Set(kNone, kEven, kNone, kAny)
        .Set(left, top, left + shift, top, left, top)
        .Run(static_cast<uint64_t>(perPixel * (area.right - area.left)),
             static_cast<uint64_t>(area.bottom - area.top));
}

/// `JoinAlpha` for GPUs without the shader. No kernel writes alpha alone, so two steps take it from `alpha`:
///     interleave                          the result's red, green, blue and alpha are from
///     components of `colors` and `alpha`  `colors`, `alpha`, `colors`, `alpha`
///     pairs of `colors` and that result   `colors`, `colors`, `colors`, `alpha`
Status JoinByKernels(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                     AlphaSource from) {
    const auto parts = target.Device().Get<BlitResources>();
    const auto keep = [&](OwnedSurface& surface) {
        return EnsureScratch(target.Device(), surface, target.GetWidth(), target.GetHeight(),
                             target.GetFormat(), target.IsProtected());
    };
    // The kernel only interleaves pictures of the same format.
    VideoSurface* alphaSource = &alpha;
    OwnedSurface &mixed = parts->mixed[target.GetFormat()], &converted = parts->alpha[target.GetFormat()];
    Status status = keep(mixed);
    if (status == Status::Ok && alpha.MainPlane()->format != target.MainPlane()->format) {
        status = keep(converted);
        const SurfaceRect all = ToSurfaceRect(area);
        if (status == Status::Ok)
            status = ScaleWithAlpha(*converted->MainPlane(), *alpha.MainPlane(), all, all);
        alphaSource = converted.get();
    }
    // If the picture is grey, any colour will do: take the component before alpha.
    const int32_t shift = from == AlphaSource::Grey ? -1 : 0;
    if (status == Status::Ok)
        status =
            Interleave(*mixed, colors, *alphaSource, compute::ChannelOrder::R, /*perPixel=*/4, area, shift);
    return status == Status::Ok
               ? Interleave(target, colors, *mixed, compute::ChannelOrder::RG, /*perPixel=*/2, area)
               : status;
}

}  // namespace

Status JoinAlpha(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                 AlphaSource from) {
    const ShaderPass pass = passes::CopyAlpha(from == AlphaSource::Grey);
    if (!target.Device().Get<ShaderLibrary>().HasProgram(pass.shader))
        return JoinByKernels(target, colors, alpha, area, from);
    const Status status = &target == &colors ? Status::Ok : DrawArea(passes::Copy(), target, colors, area);
    return status == Status::Ok ? DrawArea(pass, target, alpha, area) : status;
}

}  // namespace mmd
