#include "videoproc/passes/packed_video.h"

#include <algorithm>
#include <array>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "programs/shaders/color_records.h"
#include "services/bytes.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/linear_planes.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

/// Converts with a kernel, which can also write the chroma of a single field.
Status ConvertYuy2ByKernel(GpuDevice& device, const HwSurface& luma, const HwSurface& chroma,
                           const HwSurface& source, const SurfaceRect& to, const SurfaceRect& from,
                           FrameLines lines) {
    constexpr std::array kKernels{KernelName::Yuy2ToNv12, KernelName::Yuy2ToNv12EvenLines,
                                  KernelName::Yuy2ToNv12OddLines};
    const uint32_t width = source.GetWidthInFormat(HwFormat::R8G8);
    // Kernels get the image of the whole frame, in which a field has every second line.
    const uint32_t step = source.role == PlaneRole::Frame ? 1 : 2;
    const auto inFrame = [scale = static_cast<float>(step)](const SurfaceRect& rect) {
        return SurfaceRect{rect.left, rect.top * scale, rect.right, rect.bottom * scale};
    };
    const ConverterPosition place(inFrame(to), inFrame(from), width,
                                  source.owner->Surface().MainPlane()->height);
    return KernelLaunch(device, kKernels[static_cast<size_t>(lines)])
        .Image(source, compute::ChannelOrder::RG)
        .Image(source, compute::ChannelOrder::RGBA)
        .Image(luma, compute::ChannelOrder::R)
        .Image(chroma, compute::ChannelOrder::RG)
        .Set(place.to[0], place.to[1], place.start[0], place.start[1], place.chroma[0], place.step[0],
             place.step[1])
        .Run(place.size[0], place.size[1]);
}

/// Whether `ConvertYuy2AtOnce` can write the picture. Its shader writes four lumas of a row at once, converts
/// all of the picture, and writes both planes as one buffer, so chroma has to follow luma without a gap.
bool IsInOnePiece(const HwSurface& luma, const HwSurface& chroma, const HwSurface& source) {
    return source.IsLinear() && luma.width % 4 == 0 && luma.height % 2 == 0 &&
           luma.width == source.GetWidthInFormat(HwFormat::R8G8) && luma.height == source.height &&
           chroma.GetGpuAddress() == luma.GetGpuAddress() + luma.GetSizeBytes();
}

/// Converts a whole picture with a single compute shader instead of a draw for each plane.
Status ConvertYuy2AtOnce(GpuDevice& device, const HwSurface& first, const HwSurface& second,
                         const HwSurface& source) {
    constexpr uint32_t kGroup = 32;  // width and height that a group of 4 x 16 threads converts
    LinearPlanes linear(device);
    const HwSurface* const lumaRows = linear.Take(first, HwFormat::None, ImageAccess::Write);
    const HwSurface* const chroma = linear.Take(second, HwFormat::None, ImageAccess::Write);
    if (!lumaRows || !chroma) return Status::OutOfMemory;
    const HwSurface& luma = *lumaRows;
    const uint32_t pitch = luma.GetPitchInFormat(HwFormat::R8G8B8A8);
    const auto chromaStart = static_cast<uint32_t>((chroma->GetGpuAddress() - luma.GetGpuAddress()) / 4);
    HwSurface planes = luma;
    planes.height = chromaStart / pitch + luma.height / 2;
    planes.paddedHeight = std::max(luma.paddedHeight, planes.height);  // so that caches write back all of it
    const Status status =
        ComputePass(device, Shader::Yuy2ToNv12)
            .Constants(records::Yuy2ToNv12{.sourcePitch = source.GetPitchInFormat(HwFormat::R8) / 16,
                                           .pitch = pitch,
                                           .chromaStart = chromaStart,
                                           .width = luma.width,
                                           .height = luma.height})
            .Reads(source, /*elementBytes=*/16)
            .Writes(planes)
            .Run({static_cast<uint32_t>(DivideUp(luma.width, kGroup)),
                  static_cast<uint32_t>(DivideUp(luma.height, kGroup))},
                 {4, 16});
    return status == Status::Ok ? linear.WriteBack() : status;
}

/// Copies packed pixels byte by byte, with the kernel that interleaves the columns of two pictures. Even
/// bytes of each line are read from byte `columns[0]` of the source on, odd ones from `columns[1]` on.
Status WeaveBytes(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const std::array<int32_t, 2>& columns, float top) {
    // The kernel shows its first picture in pixels whose column and row, modulo 2, are x0 and y0, or x1 and
    // y1; else the second one. A 2 means "none" as x0 and y0, but "all" as x1 and y1. Bytes are pixels here.
    constexpr uint32_t kEven = 0, kNone = 2, kAll = 2;
    constexpr int32_t kBytes = 2;  // of a pixel
    KernelLaunch launch(target.owner->Surface().Device(), KernelName::InterleaveViews);
    for (const HwSurface* const plane : {&source, &source, &target})
        launch.Image(*plane, compute::ChannelOrder::R, compute::ChannelType::UnsignedInt8);
    const auto line = static_cast<int32_t>(top);
    return launch.Set(/*x0=*/kNone, /*x1=*/kEven, /*y0=*/kNone, /*y1=*/kAll)
        .Set(columns[0], line, columns[1], line, kBytes * static_cast<int32_t>(to.left),
             static_cast<int32_t>(to.top))
        .Run(static_cast<uint64_t>(kBytes * (to.right - to.left)), static_cast<uint64_t>(to.bottom - to.top));
}

}  // namespace

/// Converts UYVY to YUY2 or back, which have luma and chroma in the opposite order.
Status ExchangeBytes(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from) {
    GpuDevice& device = target.owner->Surface().Device();
    if (!UsesKernels(device))
        return RunPass(device, passes::kExchangeBytes,
                       {.targets = {&target},
                        .images = {&source},
                        .to = target.ScaleRectToSurface(to),
                        .from = source.ScaleRectToSurface(from)});
    const int32_t left = 2 * static_cast<int32_t>(from.left);
    // Exchange neighbours: byte 0 is read from byte 0 + 1, and byte 1 from byte 1 - 1.
    return WeaveBytes(target, source, to, {left + 1, left - 1}, from.top);
}

/// Copies a column of pixel pairs with one pixel's luma for both, so that filters don't mix in the other.
Status RepeatLuma(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, PairedPixel luma) {
    GpuDevice& device = target.owner->Surface().Device();
    const bool isFirst = luma == PairedPixel::First,
               isUyvy = source.owner->Surface().GetFormat() == SurfaceFormat::UYVY;
    if (!UsesKernels(device)) {
        const ShaderPass& ofYuy2 = isFirst ? passes::kFirstOfYuy2 : passes::kSecondOfYuy2;
        const ShaderPass& ofUyvy = isFirst ? passes::kFirstOfUyvy : passes::kSecondOfUyvy;
        return RunPass(device, isUyvy ? ofUyvy : ofYuy2,
                       {.targets = {&target},
                        .images = {&source},
                        .to = target.ScaleRectToSurface(to),
                        .from = source.ScaleRectToSurface(from)});
    }
    // `CropToCopy` has copied the pairs. Replace the other pixel's luma by this one's, and keep its chroma:
    // with the first pixel's luma, the bytes Y0 U Y1 V of a YUY2 pair become Y0 U Y0 V.
    SurfaceRect other = to;
    (isFirst ? other.left : other.right) = to.left + 1;
    const int32_t first = 2 * static_cast<int32_t>(from.left), second = first + 2;
    std::array columns{/*luma=*/isFirst ? first : second, /*chroma=*/isFirst ? second : first};
    if (isUyvy) std::swap(columns[0], columns[1]);  // which has chroma in the even bytes
    return WeaveBytes(target, source, other, columns, from.top);
}

/// Runs the kernel, or draws luma and chroma one after the other, or both at once if nothing is scaled.
Status ConvertPackedToNv12(const HwSurface& luma, const HwSurface& chroma, const HwSurface& source,
                           const SurfaceRect& to, const SurfaceRect& from, FrameLines lines,
                           uint32_t rotation) {
    GpuDevice& device = luma.owner->Surface().Device();
    const bool isUyvy = source.owner->Surface().GetFormat() == SurfaceFormat::UYVY,
               isDeep = luma.format == HwFormat::R16;
    if (!device.Get<ShaderLibrary>().HasProgram(passes::kYuy2ToLuma.shader))
        return isUyvy ? Status::NotSupported
                      : ConvertYuy2ByKernel(device, luma, chroma, source, to, from, lines);
    const bool isWhole = lines == FrameLines::All && rotation == 0 && to == from && to == WholeRect(luma);
    if (isWhole && !isUyvy && !isDeep && device.Get<ShaderLibrary>().HasProgram(Shader::Yuy2ToNv12) &&
        IsInOnePiece(luma, chroma, source))
        return ConvertYuy2AtOnce(device, luma, chroma, source);
    const TextureSize size = SizeUpTo(source, source.ScaleRectToSurface(from));
    PassWork work{.images = {&source}, .rotation = rotation, .sizes = {size}};
    const auto aim = [&](const HwSurface& target) {
        work.targets = {&target};
        work.to = target.ScaleRectToSurface(to);
        work.from = PartToRead(target, to, source, from);
    };
    const auto draw = [&](ShaderPass pass) {
        if (isDeep) pass.targets = {passes::kAsIsOut};  // instead of 8 bits
        return RunPass(device, pass, work);
    };
    aim(luma);
    const Status status = draw(isUyvy ? passes::kUyvyToLuma : passes::kYuy2ToLuma);
    if (status != Status::Ok) return status;
    aim(chroma);
    // Interlaced 4:2:0 has chroma a quarter line above the middle of two lines in upper fields, else below.
    const float shift = lines == FrameLines::Even ? -0.25f : lines == FrameLines::Odd ? 0.25f : 0;
    work.from = Moved(work.from, 0, shift);
    return draw(isUyvy ? passes::kUyvyToChroma : passes::kYuy2ToChroma);
}

}  // namespace mmd
