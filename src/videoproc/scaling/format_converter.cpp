#include "videoproc/scaling/format_converter.h"

#include <algorithm>
#include <iterator>

#include "gpu/instruments/perf_scope.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/rgb_conversion.h"

namespace mmd {
namespace {

/// Whether the picture is larger than standard definition, but no larger than 1080 lines.
bool IsHd(const VideoSurface& picture) {
    constexpr uint64_t kStandardPixels = 768 * 576, kHdPixels = 1920 * 1088;
    const uint64_t pixels = uint64_t{picture.GetWidth()} * picture.GetHeight();
    return pixels > kStandardPixels && pixels <= kHdPixels;
}

}  // namespace

/// A single call of `Convert`, and what all conversions need.
struct FormatConverter::Conversion {
    VideoSurface& destination;
    VideoSurface& source;
    const SurfaceRect& to;
    const SurfaceRect& from;
    uint32_t rotation;
    float chromaShift;  ///< AYUV targets get chroma from so many pixels further right
    platform::Locked<ChromaResampler> resampler = source.Device().Get<ChromaResampler>();

    /// Returns how far the source's chroma lies from where the target needs its samples, in source pixels.
    /// `SitedChroma` resamples it by that, as programs take all chroma for centred in 2x2 pixels.
    ChromaSiting Siting() const {
        const ChromaSiting sourceSiting = source.GetChromaSiting(),
                           targetSiting = (destination.GetFormat() == SurfaceFormat::AYUV8888
                                               ? ChromaSiting{.right = chromaShift}
                                               : destination.GetChromaSiting())
                                              .TurnedBack(rotation);
        const auto [x, y] = RatiosOf(to, from, rotation);
        return {sourceSiting.right - targetSiting.right * x, sourceSiting.below - targetSiting.below * y};
    }
    /// Returns the source's chroma, resampled such that it is right on the target.
    const HwSurface& SitedChroma() const {
        return resampler->Centered(source, ShownSize(Source(0), from), Siting(), destination);
    }
    const HwSurface& Source(size_t plane) const { return *FindPlane(source, plane); }
    const HwSurface& Target(size_t plane) const { return *FindPlane(destination, plane); }
    /// Draws the pass from `from` to `to`, after it has filled in the rectangles and sizes of `work`.
    Status Draw(const ShaderPass& pass, PassWork work) const {
        work.to = work.targets[0]->ScaleRectToSurface(to);
        const HwSurface& first = *work.images[0];  // `PartToRead`, below, can't rotate
        work.from =
            rotation == 0 ? PartToRead(*work.targets[0], to, first, from) : first.ScaleRectToSurface(from);
        work.rotation = rotation;
        // One plane is either packed video, bound twice, as luma and as chroma, or chroma alone. `SizesOf` is
        // for both planes, of which chroma has fewer texels.
        const bool isOnePlane = std::ranges::count(work.images, &first) == std::ssize(work.images);
        const TextureSize size = SizeUpTo(first, first.ScaleRectToSurface(from));
        work.sizes = isOnePlane ? PassList<TextureSize>{size, size} : SizesOf(work.images, from);
        return RunPass(source.Device(), pass, work);
    }
};

/// Chooses the conversion. `ConvertToAyuv` replaces missing shaders, and those that can't do `chromaShift`.
Status FormatConverter::Convert(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                                const SurfaceRect& from, uint32_t rotation, float chromaShift) {
    const PerfScope section(device_, perf_section::kConvertFormat);
    const Conversion work{destination, source, to, from, rotation, chromaShift};
    const SurfaceFormat wanted = destination.GetFormat();
    if (!FindPlane(source, 0) || !FindPlane(destination, 0)) return Status::Failed;
    const HwSurface &target = work.Target(0), &first = work.Source(0);
    const bool isNv12 = source.GetFormat() == SurfaceFormat::NV12;
    if (isNv12 && (wanted == SurfaceFormat::YUY2 || wanted == SurfaceFormat::YV12)) {
        const PerfScope packing(device_, perf_section::kPackNv12);
        return wanted == SurfaceFormat::YUY2 ? Nv12ToYuy2(work) : Nv12ToYv12(work);
    }
    if (wanted != SurfaceFormat::AYUV8888) return Status::Failed;
    if (!device_.Get<ShaderLibrary>().HasProgram(passes::kNv12ToAyuv.shader) || (chromaShift != 0 && !isNv12))
        return ConvertToAyuv(destination, source, to, from,
                             {.rotation = rotation, .chromaShift = chromaShift});
    switch (source.GetFormat()) {
        case SurfaceFormat::NV12: return Nv12ToAyuv(work);
        case SurfaceFormat::YUY2:
            return work.Draw(passes::kYuy2ToAyuv, {.targets = {&target}, .images = {&first, &first}});
        case SurfaceFormat::UYVY:
            return work.Draw(passes::kUyvyToAyuv, {.targets = {&target}, .images = {&first, &first}});
        case SurfaceFormat::YV12:  // whose second plane is V
            return work.Draw(passes::kPlanesToAyuv,
                             {.targets = {&target}, .images = {&first, &work.Source(2), &work.Source(1)}});
        default: return Status::Failed;
    }
}

/// Draws, or runs a kernel, which can't rotate and takes the chroma siting as an argument.
Status FormatConverter::Nv12ToYuy2(const Conversion& work) {
    const HwSurface &luma = work.Source(0), &target = work.Target(0);
    if (device_.Get<ShaderLibrary>().HasProgram(passes::kNv12ToYuy2.shader))
        return work.Draw(passes::kNv12ToYuy2, {.targets = {&target}, .images = {&luma, &work.SitedChroma()}});
    if (work.rotation != 0) return Status::Failed;
    ConverterPosition place(work.to, work.from, luma.width, luma.height);  // where to write and to read
    // Odd widths: the last element also has a pixel of padding, with one of the two chroma samples. Write it.
    const uint32_t width = work.destination.GetWidth();
    if (width % 2 != 0 && work.to.right == static_cast<float>(width)) ++place.size[0];
    const ChromaSiting siting = work.Siting();
    const float x = siting.right / static_cast<float>(luma.width),
                y = siting.below / static_cast<float>(luma.height);
    return KernelLaunch(device_, KernelName::Nv12ToYuy2)
        .Image(luma, compute::ChannelOrder::R)
        .Image(work.Source(1), compute::ChannelOrder::RG)
        .Image(target, compute::ChannelOrder::RG)
        .Set(place.to[0], place.to[1], place.start[0], place.start[1], place.chroma[0] - x,
             place.chroma[1] - y, place.step[0], place.step[1])
        .Run(place.size[0], place.size[1]);
}

/// Scales luma, then chroma, whose pairs of U and V are divided between two planes.
Status FormatConverter::Nv12ToYv12(const Conversion& work) {
    const HwSurface &luma = work.Source(0), &target = work.Target(0);
    const Status status = ScalePlane(target, luma, target.ScaleRectToSurface(work.to),
                                     luma.ScaleRectToSurface(work.from), {.rotation = work.rotation});
    if (status != Status::Ok) return status;
    return work.Draw(passes::kDivideChroma,
                     {.targets = {&work.Target(1), &work.Target(2)}, .images = {&work.Source(1)}});
}

/// Scales HD pictures bilinearly, but smaller and larger ones with the cubic filter.
Status FormatConverter::Nv12ToAyuv(const Conversion& work) {
    const HwSurface &luma = work.Source(0), &chroma = work.SitedChroma(), &target = work.Target(0);
    if (IsHd(work.source))
        return work.Draw(passes::kNv12ToAyuv, {.targets = {&target}, .images = {&luma, &chroma}});
    // Without memory for weights, the four taps of the GPU's sampler are nearly as good.
    if (!weights_ && WriteCubicWeights(device_, weights_) != Status::Ok)
        return work.Draw(passes::kNv12ToAyuvByTaps, {.targets = {&target}, .images = {&luma, &chroma}});
    return DrawByWeights(device_, passes::kNv12ToAyuvCubic,
                         {.targets = {&target},
                          .images = {&luma, weights_->MainPlane(), &chroma},
                          .to = target.ScaleRectToSurface(work.to),
                          .from = luma.ScaleRectToSurface(work.from),
                          .rotation = work.rotation});
}

}  // namespace mmd
