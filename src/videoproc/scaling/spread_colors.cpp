#include "videoproc/scaling/spread_colors.h"

#include <array>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/compose/kernel_compositor.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

bool HasAlphaByte(SurfaceFormat format) {
    using enum SurfaceFormat;
    return format == ARGB8888 || format == AYUV8888 || format == ARGB8888_SRGB || format == ABGR8888 ||
           format == ABGR8888_SRGB;
}

bool IsDrawn(GpuDevice& device) { return device.Get<ShaderLibrary>().HasProgram(passes::kCopyAlpha.shader); }

Status DrawWhole(const ShaderPass& pass, VideoSurface& target, VideoSurface& source,
                 const ConstantList& constants = {}) {
    const SurfaceRect all = WholeRect(source);
    return RunPass(source.Device(), pass,
                   {.targets = {target.MainPlane()},
                    .images = {source.MainPlane()},
                    .to = all,
                    .from = all,
                    .constants = constants});
}

/// Elements of so many bytes, taken in turns from both.
Status TakeTurns(VideoSurface& target, VideoSurface& first, VideoSurface& second,
                 compute::ChannelOrder element, uint32_t across) {
    constexpr uint32_t kEven = 0, kAny = 2, kNone = 2;
    KernelLaunch launch(target.Device(), KernelName::InterleaveViews);
    for (VideoSurface* const picture : {&first, &second, &target})
        launch.Codes(*picture->MainPlane(), element);
    return launch.Set(kNone, kEven, kNone, kAny)
        .Set(0, 0, 0, 0, 0, 0)
        .Run(uint64_t{across} * target.GetWidth(), target.GetHeight());
}

/// The colours of one picture and the alpha of another one.
Status Join(VideoSurface& target, VideoSurface& colors, VideoSurface& alpha) {
    if (IsDrawn(target.Device())) {
        const Status status = DrawWhole(passes::kCopyWords, target, colors);
        return status == Status::Ok ? DrawWhole(passes::kCopyAlpha, target, alpha) : status;
    }
    // No kernel takes single components, but the last byte of four is the second one of the second pair.
    OwnedSurface& mixed = target.Device().Get<BlitParts>().mixed;
    Status status = KeepRoom(target.Device(), mixed, target.GetWidth(), target.GetHeight(),
                             SurfaceFormat::ARGB8888, target.IsProtected());
    if (status == Status::Ok) status = TakeTurns(*mixed, colors, alpha, compute::ChannelOrder::R, 4);
    return status == Status::Ok ? TakeTurns(target, colors, *mixed, compute::ChannelOrder::RG, 2) : status;
}

/// All that is seen at all becomes opaque.
Status MakeSolid(VideoSurface& target, VideoSurface& text, VideoSurface& spare) {
    constexpr float kAll = 255;
    if (IsDrawn(target.Device()))
        return DrawWhole(passes::kAdjustLumaWords, target, text, FloatConstants({{1, 1, 1, kAll}, {}, {}}));
    // The program for films takes the fourth byte of each pixel for luma.
    const HwSurface& plane = *text.MainPlane();
    const auto width = static_cast<float>(text.GetWidth()), height = static_cast<float>(text.GetHeight());
    const std::array<float, 4> row{kAll, 0, 0, 0};
    constexpr float kBytes = 4, kFirst = 2;  // a filter finds the last byte there
    const std::array start{kFirst / (kBytes * width), 0.5f / height};
    const Status status = KernelLaunch(target.Device(), KernelName::Nv12ToRgb)
                              .Image(plane, compute::ChannelOrder::R)
                              .Image(plane, compute::ChannelOrder::R)
                              .Image(*spare.MainPlane(), compute::ChannelOrder::ARGB)
                              .Set(1.0f, 1.0f, row, row, row, 0, 0, start[0], start[1], start[0], start[1],
                                   1 / width, 1 / height)
                              .Run(text.GetWidth(), text.GetHeight());
    return status == Status::Ok ? Join(target, text, spare) : status;
}

/// Over a colour, a pixel off on each side, and in its place at last. Kernels need no vertices, which the
/// host would have to keep for each of these draws.
Status DrawBeside(VideoSurface& target, VideoSurface& solid, uint32_t color) {
    constexpr std::array<std::array<float, 2>, 9> kPlaces{
        {{-1, -1}, {1, -1}, {-1, 1}, {1, 1}, {-1, 0}, {1, 0}, {0, -1}, {0, 1}, {0, 0}}};
    const SurfaceRect all = WholeRect(target);
    BlitParts& parts = target.Device().Get<BlitParts>();
    KernelCompositor compositor(target.Device());
    for (size_t i = 0; i < kPlaces.size(); ++i) {
        const auto& [x, y] = kPlaces[i];
        const SurfaceRect beside{all.left + x, all.top + y, all.right + x, all.bottom + y};
        ComposeStep& step = i == 0 ? parts.overColor : parts.overPixels;
        step.target = &target;
        step.color = color;
        step.inputs = {{.surface = &solid}};
        if (i != 0) step.inputs = {{.surface = &target}, {.surface = &solid}};
        ComposePlace place{ToPixels(all), {beside}};
        if (i != 0) place.sources = {all, beside};
        step.places.assign(1, place);
        const Status status = compositor.Draw({&step, 1});
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

}  // namespace

Status SpreadColors(VideoSurface*& text, OwnedSurface& copy, bool isProtected) {
    VideoSurface& had = *text;
    const SurfaceFormat format = had.GetFormat();
    if (!HasAlphaByte(format) || !had.MainPlane()) return Status::Ok;
    GpuDevice& device = had.Device();
    BlitParts& parts = device.Get<BlitParts>();
    const auto keep = [&](OwnedSurface& surface, SurfaceFormat kept) {
        return KeepRoom(device, surface, had.GetWidth(), had.GetHeight(), kept,
                        isProtected || had.IsProtected());
    };
    Status status = keep(copy, format);
    for (OwnedSurface* const surface : {&parts.solid, &parts.colors})
        if (status == Status::Ok) status = keep(*surface, SurfaceFormat::ARGB8888);
    if (status == Status::Ok) status = MakeSolid(*parts.solid, had, *parts.colors);
    constexpr uint32_t kBlack = 0xFF000000, kBlackYuv = 0xFF108080;
    if (status == Status::Ok)
        status =
            DrawBeside(*parts.colors, *parts.solid, format == SurfaceFormat::AYUV8888 ? kBlackYuv : kBlack);
    if (status == Status::Ok) status = Join(*copy, *parts.colors, had);
    if (status == Status::Ok) text = copy.get();
    return status;
}

}  // namespace mmd
