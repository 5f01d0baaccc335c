/*
 * Changes the colours of YUV pictures on the GPU, by shaders or by kernels, as the device prefers.
 * `AdjustColors` checks the formats, converts the rectangles to elements of each plane, and passes
 * planes on to the functions for luma, chroma or packed pixels. Shaders receive finished factors
 * from `Factors`, while kernels receive the controls themselves. Two cases take a longer way:
 * packed video that shaders must also scale needs a surface in between, and ten-bit video on
 * devices with kernels goes through the compositor.
 */
#include "videoproc/features/enhance/proc_amp.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "gpu/instruments/perf_scope.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Whether samples have ten bits.
bool IsDeep(const HwSurface& plane) { return plane.owner->Surface().GetFormat() == SurfaceFormat::P010; }
bool IsUyvy(const HwSurface& plane) { return plane.owner->Surface().GetFormat() == SurfaceFormat::UYVY; }

/// The constants for shaders. They compute Y * contrast + luma, U * cosine + V * sine + u and
/// V * cosine - U * sine + v, which rotates chroma by the hue and keeps black and grey where they are.
struct Factors {
    // Neutral controls (contrast and saturation 1, brightness and hue 0) give a cosine of 1 and
    // zeros for the sine and all three offsets, so samples pass unchanged.
    explicit Factors(const ColorControls& colors, const HwSurface& plane) : contrast(colors.contrast) {
        const float angle = colors.hue * std::numbers::pi_v<float> / 180;
        // Contrast scales chroma as well as luma, so that colours keep their proportion to
        // brightness.
        const float strength = colors.contrast * colors.saturation;
        sine = std::sin(angle) * strength;
        cosine = std::cos(angle) * strength;
        // Shaders see values from 0 to 1, and P010 has its 8-bit steps in the upper byte of 16 bits.
        const float step = IsDeep(plane) ? 256.0f / 65535 : 1.0f / 255;
        // Black is 16 in 8-bit steps. A contrast of 1.5 gives an offset of 16 - 24 = -8, and 16 *
        // 1.5 - 8 is 16 again.
        luma = (colors.brightness + 16 - 16 * colors.contrast) * step;
        u = 128 * (1 - sine - cosine) * step;
        v = 128 * (1 + sine - cosine) * step;
    }

    // `AdjustPackedPixels` unpacks this struct by position, so the order of these six members
    // matters: swapping two would compile and mix up the factors.
    float contrast = 1, sine = 0, cosine = 1;
    float luma = 0, u = 0, v = 0;
};

// Drops the fraction. Edges at 2.5 and 5 thus enclose 5 - 2 = 3 elements, and rectangles that
// share an edge neither overlap nor leave a gap.
int32_t Whole(float value) { return static_cast<int32_t>(value); }

/// Counts the elements between two edges, which may lie within an element of chroma.
int32_t CountElements(float first, float last) { return Whole(last) - Whole(first); }

/// Whether the rectangles begin and end with whole words, so that shaders can draw four bytes at once.
bool HasWholeWords(const HwSurface& plane, const SurfaceRect& to, const SurfaceRect& from) {
    constexpr float kWord = 4;
    const auto isEdge = [&](float x) {
        return std::fmod(x * static_cast<float>(plane.bytesPerElement), kWord) == 0;
    };
    // The right edge of `from` needs no test, as it follows from the equal sizes. With two bytes
    // per element, an edge at 6 is byte 12 and passes; one at 5 is byte 10 and doesn't.
    return to.HasSizeOf(from) && !IsDeep(plane) && isEdge(to.left) && isEdge(to.right) && isEdge(from.left);
}

/// Adjusts ten bits by the kernels that compose, by way of RGB: those for ProcAmp only take eight bits.
Status AdjustDeepByKernels(VideoSurface& target, VideoSurface& source, const SurfaceRect& to,
                           const SurfaceRect& from, const ColorControls& colors) {
    // Matrices add the brightness before they apply the contrast, which therefore divides it and can't be 0.
    constexpr float kLeastContrast = 1e-4f;
    ColorControls adjusting = colors;
    // With a contrast of 0.5, a brightness of 10 becomes 20, since (Y + 20) * 0.5 equals Y * 0.5 +
    // 10.
    adjusting.contrast = std::max(colors.contrast, kLeastContrast);
    adjusting.brightness /= adjusting.contrast;
    const auto parts = source.Device().Get<BlitResources>();
    ComposeStep& step = parts->adjusting;
    step.target = &target;
    // Starts from the inverse of the step's own conversion to YUV, so that going to RGB and back
    // cancels out and the controls alone make a difference.
    const CscMatrix matrix(InverseOf(step.colors.toYuv), adjusting);
    step.inputs = {{.surface = &source, .isVideo = true, .matrix = matrix}};
    step.regions.assign(1, {{Whole(to.left), Whole(to.top), Whole(to.right), Whole(to.bottom)}, {from}});
    // Chroma keeps its siting. The compositor would resample it for a target with another than the middle.
    const ChromaSiting siting = target.GetChromaSiting();
    target.SetChromaSiting(ChromaSiting::Middle);
    // The status is kept rather than returned at once, so that the caller's surface gets its
    // siting back even if drawing fails.
    const Status status = parts->compositor->Draw({&step, 1});
    target.SetChromaSiting(siting);
    return status;
}

/// Adjusts a plane of a ten-bit picture, by way of a copy, as the compositor's kernels write both planes.
Status AdjustDeepPlane(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                       const SurfaceRect& from, const ColorControls& colors) {
    VideoSurface& picture = source.owner->Surface();
    const SurfaceFormat had = picture.GetFormat(), wanted = target.owner->Surface().GetFormat();
    if (!IsTwoPlane420(had)) return Status::Failed;
    OwnedSurface both;
    // The copy is as large as the source picture and takes the target's format if that has two
    // planes, so the colours are adjusted at full size and `ScalePlane` does the scaling
    // afterwards.
    Status status = CreateSurface(picture.Device(), both, picture.GetWidth(), picture.GetHeight(),
                                  IsTwoPlane420(wanted) ? wanted : had,
                                  PictureRequest(target.IsProtected() || source.IsProtected()));
    const SurfaceRect all = WholeRect(picture);
    if (status == Status::Ok) status = AdjustDeepByKernels(*both, picture, all, all, colors);
    // Planes are told apart by address, so `source` must be the picture's own plane object. A copy
    // of the luma plane would be taken for chroma.
    const size_t plane = &source == FindPlane(picture, 0) ? 0 : 1;
    return status == Status::Ok ? ScalePlane(target, *FindPlane(*both, plane), to, from) : status;
}

/// Runs one of the three ProcAmp kernels. Their arguments begin with the controls, `adjusted`, in the order
/// of `programs/kernels/adjustments.h`; then come the rectangles. They read 0 to 1, and write 0 to 255.
Status AdjustByKernel(KernelName kernel, compute::ChannelOrder order, const HwSurface& target,
                      const HwSurface& source, const SurfaceRect& to, const SurfaceRect& from,
                      const ColorControls& colors, std::initializer_list<float> adjusted) {
    const bool isPacked = kernel == KernelName::AdjustYuy2;
    if (!isPacked && (IsDeep(source) || IsDeep(target)))
        return AdjustDeepPlane(target, source, to, from, colors);
    KernelLaunch launch(target.owner->Surface().Device(), kernel);
    launch.Image(source, order, compute::ChannelType::UnormInt8)
        .Image(target, order, compute::ChannelType::UnsignedInt8);
    for (const float value : adjusted) launch.Set(value);
    const int32_t width = CountElements(to.left, to.right), height = CountElements(to.top, to.bottom);
    // Equal sizes reuse the target's counts, because fractions could make them differ: 0 to 4.5
    // counts 4 elements, but 0.5 to 5 counts 5, which would look like scaling.
    const bool isScaled = !to.HasSizeOf(from);
    launch.Set(Whole(to.left), Whole(to.top), Whole(from.left), Whole(from.top), width, height,
               isScaled ? CountElements(from.left, from.right) : width,
               isScaled ? CountElements(from.top, from.bottom) : height);
    if (isPacked) launch.Set(static_cast<int32_t>(IsUyvy(source)));
    launch.Set(source.width, source.height);
    // An empty rectangle counts as success. This must come before the casts below, which would
    // turn a negative size into a huge one.
    if (width <= 0 || height <= 0) return Status::Ok;
    return launch.Run(std::min(static_cast<uint32_t>(width), target.width),
                      std::min(static_cast<uint32_t>(height), target.height));
}

}  // namespace

Status AdjustLuma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const ColorControls& colors) {
    GpuDevice& device = target.owner->Surface().Device();
    if (!UsesKernels(device)) {
        const Factors f(colors, source);
        // The same factor fills all four components, one for each byte of a word. The third
        // register holds sines for chroma and stays zero here.
        const std::array<float, 4> all{f.contrast, f.contrast, f.contrast, f.contrast};
        return RunPass(device,
                       HasWholeWords(target, to, from) ? passes::kAdjustLumaDwords : passes::kAdjustLuma,
                       {.targets = {&target},
                        .images = {&source},
                        .to = to,
                        .from = from,
                        .constants = FloatConstants({all, {f.luma, f.luma, f.luma, f.luma}, {}})});
    }
    // The kernel needs just two controls, but `colors` goes along whole, because the way for ten
    // bits adjusts luma and chroma together.
    return AdjustByKernel(KernelName::AdjustLuma, compute::ChannelOrder::R, target, source, to, from, colors,
                          {colors.brightness, colors.contrast});
}

Status AdjustChroma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const ColorControls& colors) {
    GpuDevice& device = target.owner->Surface().Device();
    if (!UsesKernels(device)) {
        // Components alternate between U and V, and the sine changes its sign with them. At a hue
        // of 90 degrees, otherwise neutral, the sine is 1, the cosine 0, `u` 0 and `v` 256 steps:
        // U 100 and V 150 become 150 and 256 - 100 = 156.
        const Factors f(colors, source);
        return RunPass(device,
                       HasWholeWords(target, to, from) ? passes::kAdjustChromaDwords : passes::kAdjustChroma,
                       {.targets = {&target},
                        .images = {&source, &source},
                        .to = to,
                        .from = from,
                        .constants = FloatConstants({{f.cosine, f.cosine, f.cosine, f.cosine},
                                                     {f.u, f.v, f.u, f.v},
                                                     {f.sine, -f.sine, f.sine, -f.sine}})});
    }
    return AdjustByKernel(KernelName::AdjustChroma, compute::ChannelOrder::RG, target, source, to, from,
                          colors, {colors.hue, colors.contrast, colors.saturation});
}

Status AdjustPackedPixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from, const ColorControls& colors) {
    GpuDevice& device = target.owner->Surface().Device();
    if (!UsesKernels(device)) {
        const auto [contrast, sine, cosine, luma, u, v] = Factors(colors, source);
        // Each component belongs to a byte of the pixel pair: U, Y, V, Y for UYVY, otherwise Y, U,
        // Y, V. Luma bytes get a sine of 0, so no chroma leaks into them.
        const auto constants =
            IsUyvy(source)
                ? FloatConstants(
                      {{cosine, contrast, cosine, contrast}, {u, luma, v, luma}, {sine, 0, -sine, 0}})
                : FloatConstants(
                      {{contrast, cosine, contrast, cosine}, {luma, u, luma, v}, {0, sine, 0, -sine}});
        return RunPass(
            device, passes::kAdjustDwords,
            {.targets = {&target}, .images = {&source}, .to = to, .from = from, .constants = constants});
    }
    return AdjustByKernel(KernelName::AdjustYuy2, compute::ChannelOrder::RGBA, target, source, to, from,
                          colors, {colors.hue, colors.contrast, colors.saturation, colors.brightness});
}

namespace {

/// Adjusts and scales packed video in two passes, as no shader does both. Adjusts the smaller picture.
Status AdjustAndScale(VideoSurface& target, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const ColorControls& colors) {
    const auto areaOf = [](const SurfaceRect& rect) {
        return (rect.right - rect.left) * (rect.bottom - rect.top);
    };
    // Enlarging 1280x720 to 1920x1080 adjusts 921,600 pixels first instead of 2,073,600
    // afterwards. Equal areas count as not growing and are scaled first.
    const bool grows = areaOf(to) > areaOf(from);
    // The surface in between has the full size of the one whose rectangle it shares, so `from` or
    // `to` applies to it without an offset.
    const VideoSurface& size = grows ? source : target;
    OwnedSurface between;
    Status status = CreateSurface(source.Device(), between, size.GetWidth(), size.GetHeight(),
                                  size.GetFormat(), PictureRequest(NeedsProtection(target, source)));
    if (status != Status::Ok) return status;
    // Calling `AdjustColors` from here can't recurse again, as it gets the same rectangle twice
    // and so sees no scaling.
    status =
        grows ? AdjustColors(*between, source, from, from, colors) : BlitSurface(*between, source, to, from);
    if (status != Status::Ok) return status;
    return grows ? BlitSurface(target, *between, to, from) : AdjustColors(target, *between, to, to, colors);
}

}  // namespace

Status AdjustColors(VideoSurface& target, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const ColorControls& colors) {
    const PerfScope section(source.Device(), perf_section::kProcAmp);
    const SurfaceFormat format = source.GetFormat();
    const bool isPacked = IsPacked(format);
    const HwSurface *const out = FindPlane(target, 0), *const in = FindPlane(source, 0);
    if (format != target.GetFormat() || (!isPacked && !IsTwoPlane420(format)) || !out || !in)
        return Status::Failed;
    // Rectangles arrive in pixels of the picture, and each plane converts them to its own
    // elements, since chroma planes are smaller than luma.
    const auto adjust = [&](auto part, const HwSurface& outPlane, const HwSurface& inPlane) {
        return part(outPlane, inPlane, outPlane.ScaleRectToSurface(to), inPlane.ScaleRectToSurface(from),
                    colors);
    };
    if (isPacked && !to.HasSizeOf(from) && !UsesKernels(source.Device()))
        return AdjustAndScale(target, source, to, from, colors);
    if (isPacked) return adjust(AdjustPackedPixels, *out, *in);
    // Taking the whole picture here draws both planes at once. Plane by plane, `AdjustDeepPlane`
    // would make a full copy for luma and another for chroma.
    if (format == SurfaceFormat::P010 && UsesKernels(source.Device()))
        return AdjustDeepByKernels(target, source, to, from, colors);
    const Status status = adjust(AdjustLuma, *out, *in);
    // Chroma follows only if luma succeeded. After a failure here, the target already holds the
    // new luma.
    return status == Status::Ok ? adjust(AdjustChroma, *FindPlane(target, 1), *FindPlane(source, 1)) : status;
}

}  // namespace mmd
