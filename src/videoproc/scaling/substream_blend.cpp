#include "videoproc/scaling/substream_blend.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>

#include "gpu/gpu_variant.h"
#include "gpu/instruments/perf_scope.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/trace.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/surface_blit.h"

// Blends overlays, called substreams in Direct3D 9: AYUV pictures with subtitles or menus. Shaders can scale
// them, kernels can't. Each layout of video has its own program, as each plane gets other components.

namespace mmd {
namespace {

constexpr int32_t Whole(float value) { return static_cast<int32_t>(value); }

/// Returns left, top, width and height, as kernels take them.
std::array<int32_t, 4> SizedRect(const SurfaceRect& rect) {
    return {Whole(rect.left), Whole(rect.top), Whole(rect.right - rect.left), Whole(rect.bottom - rect.top)};
}

/// Begins the launch of a kernel that blends `over` with a plane, which it takes twice: to read and to write.
KernelLaunch BlendLaunch(KernelName kernel, const HwSurface& plane, compute::ChannelOrder order,
                         const HwSurface& over, const SurfaceRect& from) {
    KernelLaunch launch(plane.owner->Surface().Device(), kernel);
    launch.Image(plane, order, compute::ChannelType::UnsignedInt8)
        .Image(plane, order, compute::ChannelType::UnsignedInt8)
        .Image(over, compute::ChannelOrder::RGBA, compute::ChannelType::UnsignedInt8, SizeUpTo(over, from));
    return launch;
}

/// Blends the overlay's Y with the video's luma, unscaled, by a kernel.
Status BlendLuma(const HwSurface& luma, const HwSurface& over, const SurfaceRect& from,
                 const SurfaceRect& to) {
    const auto width = static_cast<uint32_t>(std::max(from.right - from.left, 0.0f));
    const auto height = static_cast<uint32_t>(std::max(from.bottom - from.top, 0.0f));
    return BlendLaunch(KernelName::SubstreamOnLuma, luma, compute::ChannelOrder::R, over, from)
        .Set(Whole(to.left), Whole(to.top), Whole(from.left), Whole(from.top))
        .Run(width, height);
}

/// Blends the overlay's U and V with the video's chroma, unscaled, by a kernel.
Status BlendChroma(const HwSurface& chroma, const HwSurface& over, const SurfaceRect& from,
                   const SurfaceRect& to) {
    const auto [left, top, right, bottom] = chroma.ScaleRectToSurface(to);
    const SurfaceRect area{std::trunc(left), std::trunc(top), std::trunc(right), std::trunc(bottom)};
    if (IsEmpty(area)) return Status::Ok;
    return BlendLaunch(KernelName::SubstreamOnChroma, chroma, compute::ChannelOrder::RG, over, from)
        .Set(Whole(area.left), Whole(area.top), Whole(from.left), Whole(from.top))
        .Run(static_cast<uint64_t>(area.right - area.left), static_cast<uint64_t>(area.bottom - area.top));
}

/// Blends an overlay with YUY2 video, unscaled, by a kernel with a work item for each pair of pixels.
Status BlendPairs(VideoSurface& video, const HwSurface& over, const SurfaceRect& from,
                  const SurfaceRect& to) {
    const auto width = static_cast<uint32_t>(std::max(from.right - from.left, 0.0f));
    const auto height = static_cast<uint32_t>(std::max(from.bottom - from.top, 0.0f));
    const auto left = static_cast<uint32_t>(to.left);
    // At the end of a video of odd width, padding is blended, too: it has one of the pair's chroma samples.
    const uint32_t padding = left + width == video.GetWidth() ? (left + width) % 2 : 0;
    return BlendLaunch(KernelName::SubstreamOnYuy2, *FindPlane(video, 0), compute::ChannelOrder::RGBA, over,
                       from)
        .Set(width + padding, Whole(to.left), Whole(to.top), Whole(from.left), Whole(from.top))
        .Run((left + width + 1) / 2 - left / 2, height);
}

/// Draws `over` onto a plane. The shader gets the plane's width in elements, times `pixels`: 2 for YUY2.
Status DrawOver(const HwSurface& plane, const ShaderPass& pass, const HwSurface& over,
                const SurfaceRect& from, const SurfaceRect& to, uint32_t pixels = 1) {
    return RunPass(plane.owner->Surface().Device(), pass,
                   {.targets = {&plane},
                    .images = {&plane, &over},
                    .to = plane.ScaleRectToSurface(to),
                    .from = PartToRead(plane, to, over, from),
                    .sizes = {{}, SizeUpTo(over, from)},
                    .step = {{static_cast<float>(pixels * plane.width), static_cast<float>(plane.height)}}});
}

}  // namespace

/// Blends the overlay `over` onto the video with shaders: a pass for each plane. For UYVY, the shader for
/// planes draws luma, U and V in turn.
Status DrawSubstream(VideoSurface& video, const HwSurface& over, const SurfaceRect& from,
                     const SurfaceRect& to, Shader shader) {
    const auto blend = [&](const ShaderPass& pass, const HwSurface& plane, uint32_t pixels = 1) {
        return DrawOver(plane, pass, over, from, to, pixels);
    };
    const HwSurface& first = *FindPlane(video, 0);
    if (video.GetFormat() == SurfaceFormat::YUY2) return blend(passes::kOverlayOnYuy2, first, /*pixels=*/2);
    if (video.GetFormat() == SurfaceFormat::UYVY) {
        Status status = Status::Ok;
        for (const ShaderPass& pass : passes::kOverlayOnUyvy)
            if (status == Status::Ok) status = blend(pass, first);
        return status;
    }
    const Status status = blend(passes::OverlayOnLuma(shader), first);
    return status == Status::Ok ? blend(passes::OverlayOnChroma(shader), *FindPlane(video, 1)) : status;
}

/// UYVY is always drawn, even where a setting has older GPUs use kernels. Later GPUs lack the shader.
bool CanBlendOverlays(const AdapterCore& adapter, SurfaceFormat video) {
    using enum SurfaceFormat;
    return video == NV12 || video == P010 || video == YUY2 ||
           (video == UYVY && adapter.Variant() < GpuVariant::Gpu143a);
}

bool CanScaleOverlays(const VideoSurface& video) {
    return video.GetFormat() == SurfaceFormat::UYVY || !UsesKernels(video.Device());
}

/// Blends an overlay onto a video in place, with shaders or, on newer GPUs, kernels, which can't scale it.
Status BlendSubstream(VideoSurface& video, VideoSurface& substream, const SurfaceRect& from,
                      const SurfaceRect& to) {
    const PerfScope section(video.Device(), perf_section::kSubstream);
    const std::scoped_lock turn(video.Device().GraphicsLock());
    // Without a program, fail instead of showing the video without its overlay: callers have other ways.
    if (!CanBlendOverlays(video.Device().Adapter(), video.GetFormat()) || !FindPlane(video, 0) ||
        !substream.MainPlane())
        return Status::Failed;
    if (CanScaleOverlays(video)) {  // in one step, so the reader is passed `from` twice, and only crops
        const ReadPicture read = video.Device().Get<BlitResources>()->reader.Read(
            substream, from, from,
            {.isProtected = NeedsProtection(video, substream),
             .canBleed = CanBleed(video, to, substream, from)});
        return DrawSubstream(video, *read.surface->MainPlane(), read.part, to);
    }
    const HwSurface &over = *substream.MainPlane(), &first = *FindPlane(video, 0);
    if (IsPacked(video.GetFormat())) return BlendPairs(video, over, from, to);
    if (video.GetFormat() != SurfaceFormat::NV12) return Status::Failed;  // kernels only know 8-bit formats
    const Status status = BlendLuma(first, over, from, to);
    return status == Status::Ok ? BlendChroma(*FindPlane(video, 1), over, from, to) : status;
}

/// Copies or scales the video to the target, and blends the overlay onto that.
Status AyuvOverlayStage::Run(VideoSurface& target) const {
    if (target.GetFormat() != SurfaceFormat::NV12 || !IsNv12Layout(frame.surface.GetFormat()) ||
        over.surface.GetFormat() != SurfaceFormat::AYUV8888 || !over.surface.MainPlane())
        return Status::Failed;
    if (!over.to.HasSizeOf(over.from) && !CanScaleOverlays(target)) return Status::NotSupported;
    const Status status = BlitSurface(target, frame.surface, frame.to, frame.from);
    return status == Status::Ok ? BlendSubstream(target, over.surface, over.from, over.to) : status;
}

namespace {

/// Draws `region` of an RGB target: a video, an overlay over it, and a border where the video doesn't reach.
struct RgbBlend {
    const HwSurface& target;
    const HwSurface& luma;
    const HwSurface& chroma;   ///< of the video, with its samples in the centre of 2x2 pixels
    const HwSurface& overlay;  ///< AYUV
    const SurfaceRect& region;
    const BlendLayer& video;
    const BlendLayer& over;
    uint32_t borderColor;
    std::array<CscMatrix::Row, 3> rows;  ///< of the matrix to RGB
    float gamma;                         ///< exponent for the result
    TextureSize lumaSize;                ///< where the video ends for filters

    GpuDevice& Device() const { return target.owner->Surface().Device(); }
    Status Draw() const;
    Status DrawPart(const SurfaceRect& part, const SurfaceRect& partOfVideo) const;
    Status RunKernel() const;
};

/// Draws the video's area, then the border: in one draw, the sampler would blend the video's edges into it.
Status RgbBlend::Draw() const {
    // A source rectangle outside of the video, where the shader reads the border's colour.
    constexpr SurfaceRect kOutside{-9, -9, -8, -8};
    const SurfaceRect inner = Clipped(region, video.to);
    if (IsEmpty(inner)) return DrawPart(region, kOutside);
    Status drawn = DrawPart(inner, SourceOf(inner, video.to, video.from));
    for (const SurfaceRect& band : BandsAround(inner, region))
        if (drawn == Status::Ok && !IsEmpty(band)) drawn = DrawPart(band, kOutside);
    return drawn;
}

/// Draws `part` of the target, which shows `partOfVideo`, with the overlay over it.
Status RgbBlend::DrawPart(const SurfaceRect& part, const SurfaceRect& partOfVideo) const {
    const auto image = [](Reading reading, const ComponentSelects& selects,
                          const std::array<float, 4>& border) {
        return PassImage{.reading = reading, .selects = selects, .hasBorder = true, .border = border};
    };
    // This shader gets the border's colour (Y, U, V from bits 16, 8, 0 on) in 256ths; the kernel in 255ths.
    const auto color = [&](uint32_t shift) { return static_cast<float>(borderColor >> shift & 0xFF) / 256; };
    const ShaderPass pass{
        Shader::VideoWithOverlay,
        gamma != 1 ? pass_tag::kGamma : 0u,  // tells tools what runs
        FirstTexel::Corner,
        {image(Reading::Linear, passes::kFirst, {color(16), color(16), color(16), color(16)}),
         image(Reading::Linear, passes::kPair, {color(8), color(0), color(8), color(0)}),
         image(Reading::Nearest, passes::kBlueFirst, {})},
        {passes::kRgbOut}};
    const TextureSize overlaySize = SizeUpTo(overlay, over.from);
    const SurfaceRect partOfOver = SourceOf(part, over.to, over.from);
    // A corner's positions in the video and in the overlay, as shares of their sizes.
    const auto corner = [&](float SurfaceRect::*x, float SurfaceRect::*y) {
        constexpr float kMiddle = 0.5f;  // of a texel: the video is filtered, unlike the overlay
        return std::array{(partOfVideo.*x + kMiddle) / static_cast<float>(lumaSize.width),
                          (partOfVideo.*y + kMiddle) / static_cast<float>(lumaSize.height),
                          partOfOver.*x / static_cast<float>(overlaySize.width),
                          partOfOver.*y / static_cast<float>(overlaySize.height)};
    };
    const auto& [left, top, right, bottom] = part;
    return RunPass(Device(), pass,
                   {.targets = {&target},
                    .images = {&luma, &chroma, &overlay},
                    .sizes = {lumaSize, ChromaSize(chroma, lumaSize), overlaySize},
                    .constants = FloatConstants({rows[0], rows[1], rows[2], {gamma}}),
                    // The corners clockwise from the upper left one: first all positions in the target.
                    .corners = FloatConstants({{left, top, right, top},
                                               {right, bottom, left, bottom},
                                               corner(&SurfaceRect::left, &SurfaceRect::top),
                                               corner(&SurfaceRect::right, &SurfaceRect::top),
                                               corner(&SurfaceRect::right, &SurfaceRect::bottom),
                                               corner(&SurfaceRect::left, &SurfaceRect::bottom)})});
}

/// Draws the whole region with a kernel, which knows where the video ends.
Status RgbBlend::RunKernel() const {
    const auto color = [&](uint32_t shift) { return static_cast<float>(borderColor >> shift & 0xFF) / 255; };
    const SurfaceRect videoPart = SourceOf(region, video.to, video.from),
                      overPart = SourceOf(region, over.to, over.from);
    const auto area = SizedRect(region);
    KernelLaunch launch(Device(), KernelName::SubstreamOnNv12ToRgb);
    launch.Image(luma, compute::ChannelOrder::R)
        .Image(chroma)
        .IntegerImage(target, compute::ChannelOrder::RGBA)
        .Image(overlay, compute::ChannelOrder::RGBA)
        .Set(gamma);
    for (const CscMatrix::Row& row : rows) launch.Set(row[0], row[1], row[2], row[3]);
    for (const SurfaceRect& rect : {videoPart, video.to, overPart, over.to})
        for (const int32_t number : SizedRect(rect)) launch.Set(number);
    // The kernel takes V before U here.
    return launch.Set(area[0], area[1], color(16), color(0), color(8))
        .Set(overlay.width, overlay.height, luma.width, luma.height, chroma.width, chroma.height)
        .Set(area[2], area[3])
        .Run(static_cast<uint64_t>(area[2]), static_cast<uint64_t>(area[3]));
}

}  // namespace

Status BlendToRgb(VideoSurface& target, const SurfaceRect& region, const BlendLayer& video,
                  const BlendLayer& over, uint32_t borderColor, const CscMatrix& matrix, float gamma) {
    GpuDevice& device = target.Device();
    const PerfScope section(device,
                            UsesKernels(device) ? perf_section::kBlendToRgb : perf_section::kDrawnBlendToRgb);
    const HwSurface *const luma = FindPlane(video.surface, 0), *const chroma = FindPlane(video.surface, 1);
    const HwSurface *const out = target.MainPlane(), *const overlay = over.surface.MainPlane();
    if (!luma || !chroma || !out || !overlay || IsEmpty(video.to) || IsEmpty(over.to) || IsEmpty(region))
        return Status::Failed;
    const TextureSize size = ShownSize(*luma, video.from);
    const auto resampler = device.Get<ChromaResampler>();
    const HwSurface& centred =
        resampler->Centered(video.surface, size, video.surface.GetChromaSiting(), target);
    const auto rows = matrix.For(video.surface).Rows();
    const float power = gamma != 0 ? gamma : GetOutputGamma(device);
    const RgbBlend blend{*out, *luma, centred, *overlay, region, video, over, borderColor, rows, power, size};
    const Status status = UsesKernels(device) ? blend.RunKernel() : blend.Draw();
    if (status != Status::Ok) TraceFailure(TraceCategory::Surfaces);
    return status;
}

}  // namespace mmd
