#include "videoproc/features/enhance/proc_amp.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "gpu/perf_scope.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {
namespace {

/// What the drawn programs make of each component: a factor, something to add, and another factor for the
/// partner of chroma.
struct Factors {
    explicit Factors(const ColourControls& colours, const HwSurface& plane) : contrast(colours.contrast) {
        const float angle = colours.hue * std::numbers::pi_v<float> / 180;
        const float strength = colours.contrast * colours.saturation;
        sine = std::sin(angle) * strength;
        cosine = std::cos(angle) * strength;
        // Eight bits are the upper ones of sixteen.
        const float step =
            plane.owner->Surface().GetFormat() == SurfaceFormat::P010 ? 256.0f / 65535 : 1.0f / 255;
        luma = (colours.brightness + 16 - 16 * colours.contrast) * step;
        u = 128 * (1 - sine - cosine) * step;
        v = 128 * (1 + sine - cosine) * step;
    }

    float contrast = 1, sine = 0, cosine = 1;
    float luma = 0, u = 0, v = 0;
};

int32_t Whole(float value) { return static_cast<int32_t>(value); }

/// Behind the adjustment itself all three kernels learn where the picture lies.
void SetPlace(KernelLaunch& launch, const SurfaceRect& to, const SurfaceRect& from) {
    launch.Set(Whole(to.left), Whole(to.top), Whole(from.left), Whole(from.top), Whole(to.right - to.left),
               Whole(to.bottom - to.top), Whole(from.right - from.left), Whole(from.bottom - from.top));
}

Status Run(KernelLaunch& launch, const HwSurface& target, const HwSurface& source, const SurfaceRect& to) {
    launch.Set(source.width, source.height);
    const auto items = [](float size, uint32_t most) {
        return static_cast<uint64_t>(std::clamp(size, 0.0f, static_cast<float>(most)));
    };
    return launch.Run(items(to.right - to.left, target.width), items(to.bottom - to.top, target.height));
}

}  // namespace

Status AdjustLuma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const ColourControls& colours) {
    constexpr uint32_t kKernel = 56;
    MmdDeviceBase& device = target.owner->Surface().Device();
    if (!UsesKernels(device)) {
        const Factors f(colours, source);
        const std::array<float, 4> all{f.contrast, f.contrast, f.contrast, f.contrast};
        return RunPass(device, passes::kAdjustLuma,
                       {.targets = {&target},
                        .images = {&source},
                        .to = to,
                        .from = from,
                        .constants = FloatConstants({all, {f.luma, f.luma, f.luma, f.luma}, {}})});
    }
    KernelLaunch launch(device, kKernel);
    launch.Image(source, ZupChannelOrder::R).Image(target, ZupChannelOrder::R);
    launch.Set(colours.brightness, colours.contrast);
    SetPlace(launch, to, from);
    return Run(launch, target, source, to);
}

Status AdjustChroma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const ColourControls& colours) {
    constexpr uint32_t kKernel = 57;
    MmdDeviceBase& device = target.owner->Surface().Device();
    if (!UsesKernels(device)) {
        const Factors f(colours, source);
        return RunPass(device, passes::kAdjustChroma,
                       {.targets = {&target},
                        .images = {&source, &source},
                        .to = to,
                        .from = from,
                        .constants = FloatConstants({{f.cosine, f.cosine, f.cosine, f.cosine},
                                                     {f.u, f.v, f.u, f.v},
                                                     {f.sine, -f.sine, f.sine, -f.sine}})});
    }
    KernelLaunch launch(device, kKernel);
    launch.Image(source, ZupChannelOrder::RG).Image(target, ZupChannelOrder::RG);
    launch.Set(colours.hue, colours.contrast, colours.saturation);
    SetPlace(launch, to, from);
    return Run(launch, target, source, to);
}

Status AdjustPackedPixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from, const ColourControls& colours) {
    constexpr uint32_t kKernel = 58;
    MmdDeviceBase& device = target.owner->Surface().Device();
    const bool isUyvy = source.owner->Surface().GetFormat() == SurfaceFormat::UYVY;
    if (!UsesKernels(device)) {
        const auto [contrast, sine, cosine, luma, u, v] = Factors(colours, source);
        const auto constants =
            isUyvy ? FloatConstants(
                         {{cosine, contrast, cosine, contrast}, {u, luma, v, luma}, {sine, 0, -sine, 0}})
                   : FloatConstants(
                         {{contrast, cosine, contrast, cosine}, {luma, u, luma, v}, {0, sine, 0, -sine}});
        return RunPass(
            device, passes::kAdjustWords,
            {.targets = {&target}, .images = {&source}, .to = to, .from = from, .constants = constants});
    }
    KernelLaunch launch(device, kKernel);
    launch.Image(source, ZupChannelOrder::RGBA).Image(target, ZupChannelOrder::RGBA);
    launch.Set(colours.hue, colours.contrast, colours.saturation, colours.brightness);
    SetPlace(launch, to, from);
    launch.Set(static_cast<int32_t>(isUyvy));
    return Run(launch, target, source, to);
}

Status AdjustColours(VideoSurface& target, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const ColourControls& colours) {
    constexpr uint32_t kSection = 30;
    const PerfScope section(source.Device(), kSection);
    const SurfaceFormat format = source.GetFormat();
    const bool isPacked = format == SurfaceFormat::YUY2 || format == SurfaceFormat::UYVY;
    const HwSurface *const out = FindPlane(target, 0), *const in = FindPlane(source, 0);
    if (format != target.GetFormat() || (!isPacked && !IsTwoPlane420(format)) || !out || !in)
        return Status::Failed;
    const auto adjust = [&](auto part, const HwSurface& outPlane, const HwSurface& inPlane) {
        return part(outPlane, inPlane, outPlane.ScaleRectToSurface(to), inPlane.ScaleRectToSurface(from),
                    colours);
    };
    if (isPacked) return adjust(AdjustPackedPixels, *out, *in);
    const Status status = adjust(AdjustLuma, *out, *in);
    return status == Status::Ok ? adjust(AdjustChroma, *FindPlane(target, 1), *FindPlane(source, 1)) : status;
}

}  // namespace mmd
