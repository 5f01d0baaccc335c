/*
 * Puts the colours of one picture and the alpha of another into a single one, and divides colours
 * by alpha. JoinAlpha does the first with two draws, or with kernels that interleave components
 * where the shader isn't there. DivideByAlpha builds on it: it joins brightened colours with the
 * reciprocal of alpha, lets the compositor multiply the two over black, and puts the alpha back at
 * the end. The surfaces between these steps belong to the BlitParts of the device and are used
 * again by later calls, so their content doesn't outlast a call.
 */
#include "videoproc/scaling/picture_alpha.h"

#include <array>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

// Source and target use the same rectangle, so pixels keep their places.
Status DrawArea(const ShaderPass& pass, VideoSurface& target, VideoSurface& source, const PixelRect& area) {
    const SurfaceRect all = ToSurfaceRect(area);
    return RunPass(source.Device(), pass,
                   {.targets = {target.MainPlane()}, .images = {source.MainPlane()}, .to = all, .from = all});
}

/// Elements of a part of each pixel, taken in turns from both. `shift`: of those from the second one.
Status TakeTurns(VideoSurface& target, VideoSurface& first, VideoSurface& second,
                 compute::ChannelOrder element, int32_t perPixel, const PixelRect& area, int32_t shift = 0) {
    constexpr uint32_t kEven = 0, kAny = 2, kNone = 2;
    // Half floats are taken as 16-bit integers, so that their bits are copied without a
    // conversion. The three pictures are seen with the same type and therefore need the same
    // layout.
    const auto type = target.GetFormat() == SurfaceFormat::R16G16B16A16F ? compute::ChannelType::UnsignedInt16
                                                                         : compute::ChannelType::UnsignedInt8;
    KernelLaunch launch(target.Device(), KernelName::InterleaveViews);
    for (VideoSurface* const picture : {&first, &second, &target})
        launch.Image(*picture->MainPlane(), element, type);
    // Columns count elements, not pixels: with 4 per pixel, an area that starts at column 10 and
    // is 100 wide starts at element 40 and runs over 400. Lines stay as they are.
    const int32_t left = perPixel * area.left, top = area.top;
    return launch.Set(kNone, kEven, kNone, kAny)
        .Set(left, top, left + shift, top, left, top)
        .Run(static_cast<uint64_t>(perPixel * (area.right - area.left)),
             static_cast<uint64_t>(area.bottom - area.top));
}

/// No kernel takes single components, but the last of four is the second one of the second pair.
Status JoinByKernels(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                     AlphaSource from) {
    BlitParts& parts = target.Device().Get<BlitParts>();
    const auto keep = [&](OwnedSurface& surface) {
        return KeepRoom(target.Device(), surface, target.GetWidth(), target.GetHeight(), target.GetFormat(),
                        target.IsProtected());
    };
    VideoSurface* told = &alpha;
    // Kept by the format of the target, so that targets of different formats don't take each
    // other's surfaces.
    OwnedSurface &mixed = parts.mixed[target.GetFormat()], &converted = parts.alpha[target.GetFormat()];
    Status status = keep(mixed);
    // TakeTurns copies bits, so alpha of another format has to be converted to that of the target
    // first.
    if (status == Status::Ok && alpha.MainPlane()->format != target.MainPlane()->format) {
        status = keep(converted);
        const SurfaceRect all = ToSurfaceRect(area);
        if (status == Status::Ok) status = ScaleText(*converted->MainPlane(), *alpha.MainPlane(), all, all);
        told = converted.get();
    }
    // The component before the last one is a colour.
    const int32_t shift = from == AlphaSource::Grey ? -1 : 0;
    // Turns of single components make a pixel of colour 0, alpha's 1, colour 2 and alpha's 3. The
    // second call takes turns in pairs, 0 and 1 from the colours and 2 and 3 from this mix, which
    // leaves three colours and the alpha. With the shift of -1, the last place gets component 2 of
    // the alpha picture instead of 3. A failure above skips this, as `told` may then point to
    // nothing.
    if (status == Status::Ok)
        status = TakeTurns(*mixed, colors, *told, compute::ChannelOrder::R, 4, area, shift);
    return status == Status::Ok ? TakeTurns(target, colors, *mixed, compute::ChannelOrder::RG, 2, area)
                                : status;
}

/// Programs for films divide by a curve of -1. Their luma is the last byte of each pixel.
Status InvertAlpha(VideoSurface& target, VideoSurface& picture, const SurfaceRect& all) {
    constexpr float kInverse = -1;
    // The same row for red, green and blue writes the same value to all three, which is why
    // DivideByAlpha later reads the result as grey.
    const std::array<float, 4> row{1, 0, 0, 0};
    GpuDevice& device = target.Device();
    const HwSurface& plane = *picture.MainPlane();
    // A copy, since the selects are changed below and the shared pass has to stay as it is.
    ShaderPass pass = passes::kRgbToRgb;
    if (device.Get<ShaderLibrary>().HasProgram(pass.shader)) {
        // Alpha takes the place of luma, and the exponent of -1 then makes 4 of an alpha of 0.25.
        pass.images[0].selects = {ComponentSelect::W, ComponentSelect::One, ComponentSelect::Zero,
                                  ComponentSelect::Zero};
        return RunPass(device, pass,
                       {.targets = {target.MainPlane()},
                        .images = {&plane, &plane},
                        .to = all,
                        .from = all,
                        .constants = FloatConstants({row, row, row, {kInverse}})});
    }
    constexpr float kMiddle = 0.5f;  // of a pixel, where a filter finds the last byte
    const std::array step{1 / static_cast<float>(plane.width), 1 / static_cast<float>(plane.height)};
    const std::array start{kMiddle * step[0], kMiddle * step[1]};
    return KernelLaunch(device, KernelName::Nv12ToRgbWithGamma)
        .Image(plane, compute::ChannelOrder::R)
        .Image(plane, compute::ChannelOrder::R)
        .Image(*target.MainPlane(), compute::ChannelOrder::RGBA)
        .Set(1.0f, kInverse, row, row, row, 0, 0, start[0], start[1], start[0], start[1], step[0], step[1])
        .Run(plane.width, plane.height);
}

/// Only pictures of half floats have room for the result.
Status Brighten(VideoSurface& target, VideoSurface& picture, const SurfaceRect& all, float factor) {
    GpuDevice& device = target.Device();
    const HwSurface &out = *target.MainPlane(), &plane = *picture.MainPlane();
    // The shader takes the factor once for each of the four components.
    if (device.Get<ShaderLibrary>().HasProgram(passes::kAdjustLuma.shader))
        return RunPass(device, passes::kAdjustLuma,
                       {.targets = {&out},
                        .images = {&plane},
                        .to = all,
                        .from = all,
                        .constants = FloatConstants({{factor, factor, factor, factor}, {}, {}})});
    // Kernels that adjust films write bytes. To one that shows them, each component is luma.
    constexpr float kOpaque = 1, kPlainCurve = 1, kNoSlope = 0, kMiddle = 0.5f;
    constexpr int32_t kCorner = 0, kSine = 0, kCosine = 1;
    // The other three entries are 0, so the chroma image, which is the same plane, adds nothing.
    const std::array<float, 4> row{factor};
    // One column for each component, so a single run covers red, green, blue and alpha alike. The
    // alpha is multiplied too, but DivideByAlpha replaces it right after.
    const uint32_t columns = 4 * plane.width;
    const std::array step{1 / static_cast<float>(columns), 1 / static_cast<float>(plane.height)};
    return KernelLaunch(device, KernelName::ComposeNv12Plain)
        .Image(plane, compute::ChannelOrder::R)
        .Image(plane, compute::ChannelOrder::RG)
        .Image(out, compute::ChannelOrder::R)
        .Set(kOpaque, kPlainCurve, kNoSlope, row, row, row, kCorner, kCorner)
        .Set(kMiddle * step[0], kMiddle * step[1], step[0], step[1], kSine, kCosine)
        .Run(columns, plane.height);
}

}  // namespace

Status JoinAlpha(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha, const PixelRect& area,
                 AlphaSource from) {
    // Grey takes the alpha from a colour of the `alpha` picture, for pictures that hold it there.
    const ShaderPass pass = passes::CopyAlpha(from == AlphaSource::Grey);
    if (!target.Device().Get<ShaderLibrary>().HasProgram(pass.shader))
        return JoinByKernels(target, colors, alpha, area, from);
    // The colours go first, because this draw also writes the alpha that the second one replaces.
    // Unless `target` is `colors`, `alpha` has to be another surface than `target`, or it would be
    // overwritten before it is read.
    const Status status = &target == &colors ? Status::Ok : DrawArea(passes::Copy(), target, colors, area);
    return status == Status::Ok ? DrawArea(pass, target, alpha, area) : status;
}

Status DrawOverBlack(VideoSurface& target, VideoSurface& picture, const SurfaceRect& to,
                     const SurfaceRect& from, float part) {
    BlitParts& parts = target.Device().Get<BlitParts>();
    // The step is kept in BlitParts and filled anew for each call, with one input and one place.
    // The compositor has to be there already, as it isn't checked.
    ComposeStep& step = parts.overBlack;
    step.target = &target;
    step.inputs = {{.surface = &picture, .alpha = part}};
    step.places.assign(1, {ToPixels(to), {from}});
    return parts.compositor->Draw({&step, 1});
}

Status DivideByAlpha(VideoSurface& target, VideoSurface& light, VideoSurface& picture) {
    // Light is multiplied by 56 first and drawn with 1/56 of the reciprocal as its alpha. For an
    // alpha of 0.25 that is 56 * 4 / 56, so four times the light. Below an alpha of 1/56, about
    // 0.018, the reciprocal is more than 56 and its share would be above 1.
    constexpr float kMost = 56;  // by which anything gets brighter: less alpha is hardly seen
    BlitParts& parts = target.Device().Get<BlitParts>();
    const PixelRect area = WholeOf(target);
    const SurfaceRect all = ToSurfaceRect(area);
    Status status = Status::Ok;
    // Both hold values far above 1, which is why they are half floats whatever the target has.
    // From here on, the first failure skips the remaining steps.
    for (OwnedSurface* const surface : {&parts.inverse, &parts.bright})
        if (status == Status::Ok)
            status = KeepRoom(target.Device(), *surface, target.GetWidth(), target.GetHeight(),
                              SurfaceFormat::R16G16B16A16F, target.IsProtected());
    if (status == Status::Ok) status = InvertAlpha(*parts.inverse, picture, all);
    if (status == Status::Ok) status = Brighten(*parts.bright, light, all, kMost);
    // Target and colours are the same surface, so only the alpha of `bright` is replaced, by the
    // reciprocal.
    if (status == Status::Ok)
        status = JoinAlpha(*parts.bright, *parts.bright, *parts.inverse, area, AlphaSource::Grey);
    if (status == Status::Ok) status = DrawOverBlack(target, *parts.bright, all, all, 1 / kMost);
    // The draw over black doesn't leave the alpha of the picture in the target, so it is put in
    // last.
    return status == Status::Ok ? JoinAlpha(target, target, picture, area) : status;
}

}  // namespace mmd
