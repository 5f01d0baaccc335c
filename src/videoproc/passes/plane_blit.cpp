#include "videoproc/passes/plane_blit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"

namespace mmd {
namespace {

/// Replaces the 16-bit formats of luma and chroma by the 8-bit ones. Others stay.
HwFormat EightBitFormat(HwFormat format) {
    if (format == HwFormat::R16) return HwFormat::R8;
    return format == HwFormat::R16G16 ? HwFormat::R8G8 : format;
}

bool IsDeep(HwFormat format) { return EightBitFormat(format) != format; }

/// A copy from one plane to another, and which ways of copying are right for it. Rectangles are in elements.
struct PlaneCopy {
    const HwSurface& target;
    const HwSurface& source;
    const SurfaceRect& to;
    const SurfaceRect& from;
    const BlitOptions& options;
    TextureSize size;  ///< where the source ends for filters

    bool IsUprightBilinear() const { return !options.fourTaps && options.rotation == 0; }
    /// Whether the target's alpha has to be set to 1, as the source has none or it is ignored.
    bool BecomesOpaque() const {
        const auto formatOf = [](const HwSurface& plane) { return plane.owner->Surface().GetFormat(); };
        return (options.isOpaque || formatOf(source) == SurfaceFormat::XRGB8888) &&
               formatOf(target) == SurfaceFormat::ARGB8888;
    }
    /// Whether samples of luma or chroma change between 8 and 16 bits. Planes with elements of four bytes
    /// don't count: luma and chroma are only copied there as bytes, unchanged (`IsPossible`).
    bool ChangesDepth() const {
        return IsDeep(source.format) != IsDeep(target.format) && source.format != HwFormat::R8G8B8A8 &&
               target.format != HwFormat::R8G8B8A8;
    }
    /// Whether rows can be copied in dwords: nothing is converted or scaled, and the rectangles suit dwords.
    bool CanCopyWords() const {
        const SurfaceRect words = target.ScaleRectToFormatWidth(to, HwFormat::R8G8B8A8);
        return IsUprightBilinear() && !ChangesDepth() && !BecomesOpaque() &&
               source.IsRectDwordAligned(from) && target.IsRectDwordAligned(to) &&
               words.HasSizeOf(source.ScaleRectToFormatWidth(from, HwFormat::R8G8B8A8));
    }
    /// Whether the copy is possible. Everything can be copied in dwords if `CanCopyWords`. Apart from that,
    /// luma and chroma can be copied to linear planes and, if nothing is scaled or rotated, to the decode
    /// engine's tiling. Other formats can't change.
    bool IsPossible() const {
        const HwFormat had = EightBitFormat(source.format), wanted = EightBitFormat(target.format);
        const bool isLuma = had == HwFormat::R8 || had == HwFormat::TiledLuma;
        const bool isChroma = had == HwFormat::R8G8 || had == HwFormat::TiledChroma;
        if (!isLuma && !isChroma) return had == wanted || CanCopyWords();
        if (wanted == (isLuma ? HwFormat::R8 : HwFormat::R8G8)) return true;
        const bool isTiled = wanted == (isLuma ? HwFormat::TiledLuma : HwFormat::TiledChroma);
        const bool suitsTiles = had == wanted || source.IsRectDwordAligned(from);  // written in dwords
        return (isTiled && suitsTiles && IsUprightBilinear() && to.HasSizeOf(from)) ||
               (had != wanted && CanCopyWords());
    }
    /// Whether a copy in dwords would shift chroma: a rectangle begins within a sample, where dwords can't.
    bool ShiftsChromaAsWords() const {
        const auto beginsBetween = [](const SurfaceRect& rect) {
            return rect.left != std::floor(rect.left) || rect.top != std::floor(rect.top);
        };
        return EightBitFormat(source.format) == HwFormat::R8G8 &&
               EightBitFormat(target.format) == HwFormat::R8G8 && (beginsBetween(to) || beginsBetween(from));
    }
};

/// Scales with `BlitOptions::weights`. Returns nothing if these aren't wanted, or GPU or format can't do it.
std::optional<Status> ScaleByWeights(GpuDevice& device, const PlaneCopy& copy) {
    const HwFormat format = EightBitFormat(copy.source.format);
    const bool isRgb = format == HwFormat::R8G8B8A8;
    ShaderPass pass = isRgb ? passes::kScaleRgb : passes::kScalePlane;
    if (copy.BecomesOpaque()) pass.images[0].selects = passes::kOpaque;
    // Chroma is scaled bilinearly or by the sampler's four taps instead.
    const bool isRgbOrLuma = isRgb || format == HwFormat::R8 || format == HwFormat::TiledLuma;
    if (!copy.options.fourTaps || !copy.options.weights || copy.options.rotation != 0 || !isRgbOrLuma ||
        !device.Get<ShaderLibrary>().HasProgram(pass.shader))
        return {};
    return DrawByWeights(device, pass,
                         {.targets = {&copy.target},
                          .images = {&copy.source, copy.options.weights->MainPlane()},
                          .to = copy.to,
                          .from = copy.from,
                          .sizes = {copy.size}});
}

/// Rounds `to` to whole elements, as the GPU would anyway, and moves `from` as far. If only `to` moved,
/// chroma would be shifted against luma: its rectangles may begin within an element.
void MoveToWholeElements(PassWork& work) {
    const SurfaceRect to = work.to;
    work.to = {std::trunc(to.left), std::trunc(to.top), std::trunc(to.right), std::trunc(to.bottom)};
    work.from = SourceOf(work.to, to, work.from);
}

/// The arguments of the kernel `CopyRect` for one direction. `shown`: where the source ends for the filter.
/// The kernel writes whole elements: if `to` begins within one, a source that is scaled begins earlier, too.
/// It takes `scale` as a share of the source's remaining texels, but `start` as one of the whole plane.
struct KernelSide {
    KernelSide(float to, float toEnd, float from, float fromEnd, uint32_t shown, bool isScaled)
        : first(static_cast<int32_t>(to)), count(static_cast<int32_t>(std::trunc(toEnd) - std::trunc(to))) {
        const float step = (fromEnd - from) / (toEnd - to);
        const float begin = isScaled ? from + (std::trunc(to) - to) * step : std::trunc(from);
        texels = std::max(static_cast<int32_t>(static_cast<float>(shown) - std::floor(begin)), 1);
        scale = step / static_cast<float>(texels);
        start = begin + 0.5f;
    }

    int32_t first, count;  ///< elements of the target to write
    int32_t texels;        ///< of the source, from the first one until its end
    float scale;           ///< source texels from one element to the next, as a share of `texels`
    float start;  ///< centre of the first texel, in texels; the caller divides it by the plane's size
};

/// Copies or scales with the kernel `CopyRect`, bilinearly. `movesWithinPixels`: the rectangles have the same
/// size, but the source begins within an element, where it has to be filtered as if it were scaled.
Status CopyByKernel(GpuDevice& device, const PlaneCopy& copy, bool movesWithinPixels = false) {
    const bool isScaled = movesWithinPixels || !copy.to.HasSizeOf(copy.from);
    const KernelSide across(copy.to.left, copy.to.right, copy.from.left, copy.from.right, copy.size.width,
                            isScaled),
        down(copy.to.top, copy.to.bottom, copy.from.top, copy.from.bottom, copy.size.height, isScaled);
    if (IsEmpty(copy.to) || copy.options.rotation != 0) return Status::Failed;
    if (across.count == 0 || down.count == 0) return Status::Ok;  // chroma of a single column or row
    // The kernel gets images of whole frames. A `PlaneRole` for each says which of their lines to use. For
    // tiled targets, it gets the source's role twice.
    const uint32_t lines = copy.source.height * (copy.source.role == PlaneRole::Frame ? 1 : 2);
    const bool isTiled = copy.target.owner->Surface().GetFormat() == SurfaceFormat::NV12Tiled;
    KernelLaunch launch(device, KernelName::CopyRect);
    if (copy.BecomesOpaque())
        launch.Image(copy.source, compute::ChannelOrder::RGBx);
    else
        launch.Image(copy.source);
    return launch.Image(copy.target)
        .Set(across.first, down.first, across.scale, down.scale, across.texels, down.texels,
             across.start / static_cast<float>(copy.source.width), down.start / static_cast<float>(lines),
             copy.source.width, lines, copy.source.role, isTiled ? copy.source.role : copy.target.role)
        .Run(static_cast<uint64_t>(across.count), static_cast<uint64_t>(down.count));
}

}  // namespace

/// Converts `from` to elements, and extends it if the target's last element reaches beyond `to`.
SurfaceRect PartToRead(const HwSurface& target, const SurfaceRect& to, const HwSurface& source,
                       const SurfaceRect& from) {
    const SurfaceRect drawn = target.ScaleRectToSurface(to);
    const SurfacePoint end = target.ScalePointToSurface({to.right, to.bottom}),
                       first = source.ScalePointToSurface({from.left, from.top}),
                       last = source.ScalePointToSurface({from.right, from.bottom});
    // Moves the source's end as far, in its own scale, as the drawn elements reach beyond the picture. Of 5
    // columns, for example, chroma has 2.5 (`pictureEnd`), and 3 are drawn (`drawnEnd`).
    const auto edge = [](float begin, float pictureEnd, float drawnEnd, float sourceBegin, float sourceEnd) {
        if (drawnEnd == pictureEnd) return sourceEnd;
        return sourceEnd + (drawnEnd - pictureEnd) * (sourceEnd - sourceBegin) / (pictureEnd - begin);
    };
    return {first.x, first.y, edge(drawn.left, end.x, drawn.right, first.x, last.x),
            edge(drawn.top, end.y, drawn.bottom, first.y, last.y)};
}

/// Returns the size up to the end of `from`, in elements: there the plane ends for filters.
TextureSize SizeUpTo(const HwSurface& plane, const SurfaceRect& from) {
    const auto clip = [](float first, float last, uint32_t size) {
        const float end = std::ceil(std::fmax(first, last));  // `from` may be mirrored
        return static_cast<uint32_t>(std::fmax(std::fmin(end, static_cast<float>(size)), 1.0f));
    };
    return {clip(from.left, from.right, plane.width), clip(from.top, from.bottom, plane.height)};
}

/// The same for luma, in whole 2x2 pixels: shaders use the same relative positions for luma and chroma.
TextureSize ShownSize(const HwSurface& luma, const SurfaceRect& from) {
    const auto [width, height] = SizeUpTo(luma, from);
    return {std::min(width + width % 2, luma.width), std::min(height + height % 2, luma.height)};
}
TextureSize ChromaSize(const HwSurface& chroma, const TextureSize& luma) {
    return {std::min((luma.width + 1) / 2, chroma.width), std::min((luma.height + 1) / 2, chroma.height)};
}

/// Returns where luma and one or two planes of chroma end for filters.
PassList<TextureSize> SizesOf(const PassList<const HwSurface*>& planes, const SurfaceRect& from) {
    const HwSurface& luma = *planes[0];
    const TextureSize shown = ShownSize(luma, from), colors = ChromaSize(*planes[1], shown);
    return planes.size() == 2 ? PassList<TextureSize>{shown, colors}
                              : PassList<TextureSize>{shown, colors, colors};
}

SurfaceRect WholeRect(const VideoSurface& surface) {
    return {0, 0, static_cast<float>(surface.GetWidth()), static_cast<float>(surface.GetHeight())};
}

SurfaceRect WholeRect(const HwSurface& plane) {
    return {0, 0, static_cast<float>(plane.width), static_cast<float>(plane.height)};
}

HwSurface* FindPlane(VideoSurface& surface, size_t index) {
    SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    return frame ? frame->GetPlaneResource(index) : nullptr;
}

/// Scales with four taps by a shader. Its images are the picture, the weights and, for some, chroma.
Status DrawByWeights(GpuDevice& device, const ShaderPass& pass, PassWork work) {
    const HwSurface& picture = *work.images[0];
    const bool hasChroma = work.images.size() > 2;
    const TextureSize size = !work.sizes.empty() ? work.sizes[0]
                             : hasChroma         ? ShownSize(picture, work.from)
                                                 : SizeUpTo(picture, work.from);
    work.sizes = {size, {}, hasChroma ? ChromaSize(*work.images[2], size) : TextureSize{}};
    const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
    const auto constants = FloatConstants({{width, height}, {1 / width, 1 / height}});
    work.constants = constants;
    if (hasChroma) work.step = {{1 / width, 1 / height}};  // a texel's size once more
    return RunPass(device, pass, work);
}

namespace {

/// The rows for red and green of a matrix from {luma, U, V, 1}: they make the plane's two components.
using DepthRows = std::array<std::array<float, 4>, 2>;

Status ChangeDepthByShader(GpuDevice& device, const PlaneCopy& copy, const DepthRows& rows) {
    const auto& [target, source, to, from, options, size] = copy;
    const bool isScaled = options.rotation == 0 && !to.HasSizeOf(from);
    const ConstantList constants = FloatConstants({rows[0], rows[1], {}, {1}});
    PassWork work{.targets = {&target},
                  .images = {&source, &source},
                  .to = to,
                  .from = from,
                  .rotation = options.rotation,
                  .sizes = {size, size},
                  .constants = constants};
    if (isScaled) MoveToWholeElements(work);
    const Reading reading = options.fourTaps && isScaled ? Reading::Taps : Reading::Linear;
    return RunPass(device, passes::ChangeDepth(reading), work);
}

/// The kernels are always bilinear, and only work on whole frames that aren't rotated.
Status ChangeDepthByKernel(GpuDevice& device, const PlaneCopy& copy, const DepthRows& rows) {
    const auto& [target, source, to, from, options, size] = copy;
    const bool isDeep = IsDeep(source.format), isLuma = EightBitFormat(source.format) != HwFormat::R8G8;
    if (options.rotation != 0 || source.role != PlaneRole::Frame || target.role != PlaneRole::Frame)
        return Status::Failed;
    PassWork work{.to = to, .from = from};
    MoveToWholeElements(work);
    const ConverterPosition place(work.to, work.from, source.width, source.height);
    if (place.size[0] == 0 || place.size[1] == 0) return Status::Ok;  // chroma of a single column or row
    const auto order = isLuma ? compute::ChannelOrder::R : compute::ChannelOrder::RG;
    KernelLaunch launch(device, isDeep ? KernelName::P010ToRgb : KernelName::Nv12ToRgb);
    if (isDeep)
        launch.IntegerImage(source, order).IntegerImage(source, order);
    else
        launch.Image(source, order).Image(source, order);
    return launch
        .Image(target, order)
        // Alpha, gamma, the rows for red, green and blue (the kernels write blue first), and the positions.
        .Set(1.0f, 1.0f, std::array<float, 4>{}, rows[1], rows[0], place.to[0], place.to[1], place.start[0],
             place.start[1], place.chroma[0], place.chroma[1], place.step[0], place.step[1])
        .Run(place.size[0], place.size[1]);
}

/// Copies or scales a plane between samples of 8 and of 16 bits. Ten-bit formats have the 8-bit value in the
/// upper bits, so white is 0xFF00. Programs get it as 0xFF00 / 0xFFFF, and 8-bit white as 1: a mere copy
/// would change it. Programs that convert YUV to RGB do this, as their matrix can multiply samples.
Status ChangeDepth(GpuDevice& device, const PlaneCopy& copy) {
    constexpr float kTenBitWhite = 65280.0f / 65535;
    const float factor = IsDeep(copy.source.format) ? 1 / kTenBitWhite : kTenBitWhite;
    // The plane is bound as luma and as chroma: luma and U are its first component, and V is its second one.
    const DepthRows rows{{{factor, 0, 0, 0}, {0, 0, factor, 0}}};
    const bool hasShader = device.Get<ShaderLibrary>().HasProgram(passes::kNv12ToRgb.shader);
    return hasShader ? ChangeDepthByShader(device, copy, rows) : ChangeDepthByKernel(device, copy, rows);
}

/// Does the copy in the best way that the GPU has for it: by four weighted taps, by kernels, or by drawing.
Status Draw(const PlaneCopy& copy) {
    const auto& [target, source, to, from, options, size] = copy;
    GpuDevice& device = target.owner->Surface().Device();
    if (!copy.IsPossible()) return Status::Failed;
    if (copy.ChangesDepth()) return ChangeDepth(device, copy);
    if (const auto status = ScaleByWeights(device, copy)) return *status;
    if (UsesKernels(device)) return CopyByKernel(device, copy);
    // Some of the four weights are negative: around very bright linear pixels, results would be below 0.
    const bool isLinearLight = source.format == HwFormat::R16G16B16A16F;
    const bool byTaps = options.fourTaps && !isLinearLight && options.rotation == 0 && !to.HasSizeOf(from);
    const bool hasAlpha = source.owner->Surface().GetFormat() == SurfaceFormat::ARGB8888;
    ShaderPass pass = copy.CanCopyWords() && !copy.ShiftsChromaAsWords() ? passes::kCopyDwords
                      : byTaps                                           ? passes::ScaleByTaps(hasAlpha)
                                                                         : passes::Copy();
    if (copy.BecomesOpaque()) pass.images[0].selects = passes::kOpaque;
    PassWork work{.targets = {&target},
                  .images = {&source},
                  .to = to,
                  .from = from,
                  .rotation = options.rotation,
                  .sizes = {size}};
    if (options.rotation == 0 && !to.HasSizeOf(from)) MoveToWholeElements(work);
    return RunPass(device, pass, work);
}

}  // namespace

Status ScalePlane(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options) {
    return Draw({target, source, to, from, options, SizeUpTo(source, from)});
}

/// Scales premultiplied RGB bilinearly by a kernel, which may read `whole` of the source around `from`.
Status ScaleWithAlpha(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const SurfaceRect& whole) {
    return CopyByKernel(target.owner->Surface().Device(),
                        {target, source, to, from, {}, SizeUpTo(source, IsEmpty(whole) ? from : whole)});
}

/// Downscales with the mean of three samples for each new pixel. No kernel does that, but one composes three
/// layers: a video and two graphics layers over it. Here all three are the source, each a little shifted. RGB
/// is read as the video's luma and chroma, and a matrix puts its components back in order.
Status ShrinkPixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from) {
    using compute::ChannelOrder;
    using Row = std::array<float, 4>;
    const TextureSize size = SizeUpTo(source, from);
    const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
    const float across = (from.right - from.left) / to.right, down = (from.bottom - from.top) / to.bottom;
    // How far a sample is from the centre of the new pixel, in pixels of the source: up to a third of the new
    // pixel's size, from a ratio of 1.4 on. At exact halves, one sample is already the mean of all.
    const auto spreadOf = [](float ratio, float end) {
        const bool needsNone = ratio <= 1 || IsSame(ratio * end, 2 * end);
        return needsNone ? 0 : ratio / 3 * std::min(2.5f * (ratio - 1), 1.0f);
    };
    const float x = spreadOf(across, to.right), y = spreadOf(down, to.bottom);
    if (x == 0 && y == 0) return ScalePlane(target, source, to, from);
    KernelLaunch launch(target.owner->Surface().Device(), KernelName::ComposeNv12Rgb2Plain);
    launch.Image(source, ChannelOrder::RGBx, size)
        .Image(source, ChannelOrder::BGRA, size)
        .Image(source, ChannelOrder::RGBx, size)
        .Image(source, ChannelOrder::RGBx, size)
        .Image(target, ChannelOrder::RGBA)
        // The layers' alphas, gamma, the matrix, and the target's first pixel. Blended one after the other
        // with these alphas, each layer makes up a third. The source's first component is luma, the second V,
        // the third U; the kernel writes the matrix's last row first.
        .Set(1.0f, 1.0f / 2, 1.0f / 3, /*gamma=*/1.0f, /*approxGamma=*/0.0f, /*U=*/Row{0, 1},
             /*V=*/Row{0, 0, 1}, /*luma=*/Row{1}, 0, 0);
    // The three samples lie to the left of the new pixel's centre, below it, and to its upper right.
    for (const auto& [right, below] : {std::array{-x, 0.0f}, {0.0f, y}, {x, -y}})
        launch.Set((from.left + 0.5f + right) / width, (from.top + 0.5f + below) / height);
    for (int i = 0; i < 3; ++i) launch.Set(across / width, down / height);  // from pixel to pixel
    // The sine and cosine of the rotation.
    return launch.Set(0, 1).Run(static_cast<uint64_t>(to.right), static_cast<uint64_t>(to.bottom));
}

/// Copies a plane that keeps its size but moves by a fraction of a pixel, for which it has to be filtered.
Status MovePixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const TextureSize& size) {
    if (target.format != source.format) return Draw({target, source, to, from, {}, size});
    GpuDevice& device = target.owner->Surface().Device();
    if (UsesKernels(device))
        return CopyByKernel(device, {target, source, to, from, {}, size}, /*movesWithinPixels=*/true);
    return RunPass(device, passes::kMove,
                   {.targets = {&target}, .images = {&source}, .to = to, .from = from, .sizes = {size}});
}

/// Copies or scales one plane. `to` and `from` are in pixels of the pictures, not in elements of the planes.
Status ScalePart(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, const BlitOptions& options) {
    return Draw({target, source, target.ScaleRectToSurface(to), PartToRead(target, to, source, from), options,
                 SizeUpTo(source, source.ScaleRectToSurface(from))});
}

/// Scales each plane, and resamples chroma for the target's siting.
Status ScalePlanes(SurfaceView& target, SurfaceView& source, const SurfaceRect& to, const SurfaceRect& from,
                   const BlitOptions& options) {
    const SurfaceFormat had = source.Surface().GetFormat(), wanted = target.Surface().GetFormat();
    if (had != wanted && !(IsTwoPlane420(had) && IsTwoPlane420(wanted)) &&
        !(IsPlainRgb(had) && IsPlainRgb(wanted)))
        return Status::Failed;
    // How far chroma that isn't in the centre of 2x2 pixels moves the source rectangle, in chroma samples.
    SurfacePoint shift{};
    if (options.rotation == 0 && !to.HasSizeOf(from)) {
        const ChromaSiting has = source.Surface().GetChromaSiting(),
                           gets = target.Surface().GetChromaSiting();
        shift.x = (gets.right * (from.right - from.left) / (to.right - to.left) - has.right) / 2;
        shift.y = (gets.below * (from.bottom - from.top) / (to.bottom - to.top) - has.below) / 2;
    }
    Status status = Status::Failed;
    for (size_t i = 0; i < SurfaceView::kSecondChroma; ++i) {
        const HwSurface *const plane = source.GetPlaneResource(i), *const out = target.GetPlaneResource(i);
        if (!plane || !out) break;
        SurfaceRect part = PartToRead(*out, to, *plane, from);
        if (i != 0) part = Moved(part, shift.x, shift.y);
        status = Draw({*out, *plane, out->ScaleRectToSurface(to), part, options,
                       SizeUpTo(*plane, plane->ScaleRectToSurface(from))});
        if (status != Status::Ok) break;
    }
    return status;
}

Status WeaveFields(SurfaceView& target, SurfaceView& top, SurfaceView& bottom, const SurfaceRect& to,
                   const SurfaceRect& from) {
    // Dwords are copied as they are, so the formats have to be the same.
    const SurfaceFormat wanted = target.Surface().GetFormat();
    const auto fits = [&](const SurfaceView& field) {
        const SurfaceFormat had = field.Surface().GetFormat();
        return had == wanted || (IsNv12Layout(had) && IsNv12Layout(wanted));
    };
    if (!to.HasSizeOf(from) || !fits(top) || !fits(bottom)) return Status::Failed;
    const SurfaceRect lines{from.left, from.top / 2, from.right, from.bottom / 2};  // of each field
    Status status = Status::Failed;
    for (size_t i = 0; i < SurfaceView::kSecondChroma; ++i) {
        const HwSurface *const first = top.GetPlaneResource(i), *const second = bottom.GetPlaneResource(i);
        const HwSurface* const out = target.GetPlaneResource(i);
        if (!first || !second || !out) break;
        status = RunPass(target.Surface().Device(), passes::kWeave,
                         {.targets = {out},
                          .images = {first, second},
                          .to = out->ScaleRectToSurface(to),
                          .from = first->ScaleRectToSurface(lines)});
        if (status != Status::Ok) break;
    }
    return status;
}

/// Fills a rectangle, in elements. `color` has the bytes of an element, the first one lowest.
Status FillPlane(const HwSurface& plane, const SurfaceRect& rect, uint32_t color) {
    // Planes in the decode engine's own tiling can only be written in dwords, so the colour is repeated.
    const bool hasWords = plane.format == HwFormat::TiledLuma || plane.format == HwFormat::TiledChroma;
    if (plane.format == HwFormat::TiledLuma) color = (color & 0xFF) * 0x01010101;
    if (plane.format == HwFormat::TiledChroma) color = (color & 0xFFFF) * 0x00010001;
    const auto byte = [color](uint32_t shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
    ShaderPass pass = hasWords ? passes::kFillDwords : passes::kFill;
    const SurfaceFormat format = plane.owner->Surface().GetFormat();
    if (format == SurfaceFormat::YUY2) pass.pixels = passes::kYuy2Pixels;
    if (format == SurfaceFormat::UYVY) pass.pixels = passes::kUyvyPixels;
    return RunPass(plane.owner->Surface().Device(), pass,
                   {.targets = {&plane},
                    .to = rect,
                    .constants = FloatConstants({{byte(0), byte(8), byte(16), byte(24)}})});
}

}  // namespace mmd
