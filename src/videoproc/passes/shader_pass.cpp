#include "videoproc/passes/shader_pass.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "gpu/aligned_planes.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "kernels/shader/quad.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "services/traced.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/passes/linear_planes.h"

namespace mmd {
namespace {

constexpr std::array<float, 4> kNoColor{};
constexpr uint32_t kAllTargets = 0xFFFFFFFF;

/// Returns `wanted` or, if that is `None`, the plane's own format.
HwFormat FormatOf(HwFormat wanted, const HwSurface& plane) {
    return wanted != HwFormat::None ? wanted : plane.format;
}

/// Returns the number of the sampler's filter, for `TextureBinding::filter`.
uint32_t FilterOf(Reading reading, bool isScaled) {
    constexpr uint32_t kNearest = 0, kLinear = 1, kTaps = 2;
    switch (reading) {
        case Reading::Nearest: break;
        case Reading::Linear: return kLinear;
        case Reading::Taps: return kTaps;
        case Reading::LinearIfScaled: return isScaled ? kLinear : kNearest;
    }
    return kNearest;
}

/// Whether the GPU can draw on planes of this format. Some can only be read.
bool CanBeDrawnTo(HwFormat format) {
    constexpr uint32_t kFormatBits = 31u << 2;  // of the register; 0: not a format for targets
    return (DescribeTarget(format, NumberKind::UnsignedNormalized, ChannelOrder::Rgba) & kFormatBits) != 0;
}

/// If the work has more targets than the pass describes, the last description holds for them, too.
const PassTarget& TargetOf(const ShaderPass& pass, size_t index) {
    return pass.targets[std::min(index, pass.targets.size() - 1)];
}

constexpr float kTapStrength = 4;  ///< how much the sampler's filter sharpens, as `FourTapWeights` takes it

/// Loads the four-tap filter's weights into the sampler. Keeps the last, as most passes have their ratios.
class SamplerTaps {
public:
    /// `ratios`: how much larger the target is than the source, horizontally and vertically.
    void Load(PacketWriter& writer, const std::array<float, 2>& ratios) {
        constexpr uint32_t kTaps = 0x2500;  // the register that takes all of them, one after the other
        for (uint32_t direction = 0; direction < ratios.size(); ++direction) {
            Filter& filter = filters_[direction];
            if (filter.ratio != ratios[direction])
                filter = {ratios[direction], Encode(ratios[direction], direction)};
            for (const uint32_t word : filter.words) writer.SetConfigReg(kTaps, word);
        }
    }

private:
    /// A phase is a position between two texels, in 16ths. The sampler mirrors phases 0 to 8 for the others.
    static constexpr uint32_t kPhases = 9;
    using Words = std::array<uint32_t, size_t{2} * kPhases>;
    struct Filter {
        float ratio = 0;  ///< 0 before the first use
        Words words{};
    };

    /// Returns a direction's weights as the register takes them: two taps a value, the later one in the lower
    /// bits, with phase and direction.
    static Words Encode(float ratio, uint32_t direction) {
        constexpr float kOne = 512;
        constexpr uint32_t kNegative = 1 << 10, kLastTwoTaps = 1 << 22;
        const auto encode = [](float weight) {
            return static_cast<uint32_t>(std::fabs(weight) * kOne) | (weight < 0 ? kNegative : 0);
        };
        Words words;
        for (uint32_t phase = 0; phase < kPhases; ++phase) {
            const auto weights =
                FourTapWeights(static_cast<float>(phase) / 16, std::min(ratio, 1.0f), kTapStrength);
            const uint32_t address = phase << 23 | direction << 27;
            words[2 * phase] = encode(weights[1]) | encode(weights[0]) << 11 | address;
            words[2 * phase + 1] = encode(weights[3]) | encode(weights[2]) << 11 | kLastTwoTaps | address;
        }
        return words;
    }

    std::array<Filter, 2> filters_{};
};

/// Binds what a single draw of a pass needs: planes, sampler and vertices. The pass (`ShaderPass`) says how a
/// shader reads and writes its planes, the work (`PassWork`) which planes and rectangles these are.
class PassRun {
public:
    PassRun(const ShaderPass& pass, const PassWork& work)
        : pass_(pass), work_(work), isScaled_(!work.to.HasSizeOf(work.from) || work.rotation % 180 != 0) {}

    /// Loads the sampler's filter if one of the images is read with it.
    void LoadFilter(PacketWriter& writer) const {
        const auto& [left, top, right, bottom] = work_.from;
        const bool usesTaps =
            std::ranges::find(pass_.images, Reading::Taps, &PassImage::reading) != pass_.images.end();
        if (!usesTaps || right == left || bottom == top) return;
        writer.Device().Get<SamplerTaps>()->Load(writer, {(work_.to.right - work_.to.left) / (right - left),
                                                          (work_.to.bottom - work_.to.top) / (bottom - top)});
    }
    void BindImages(BindingTable& table) const {
        for (uint32_t i = 0; i < work_.images.size(); ++i)
            BindPassImage(table, *work_.images[i], i, ImageOf(i), SizeOf(i), isScaled_);
    }
    void BindTargets(PacketWriter& writer) const {
        for (uint32_t i = 0; i < work_.targets.size(); ++i) {
            const PassTarget& target = TargetOf(pass_, i);
            const HwSurface& plane = *work_.targets[i];
            plane.BindRenderTarget(writer, i, FormatOf(target.format, plane), target.number, target.order);
        }
    }
    /// Returns the vertex constants: the target's corners, their places in the source, and `PassWork::step`.
    std::array<ConstantRegister, 5> Vertices() const {
        QuadPlace place{.rotation = work_.rotation};
        const HwSurface& target = *work_.targets[0];
        place.position = target.ScaleRectToFormatWidth(work_.to, FormatOf(TargetOf(pass_, 0).format, target));
        if (pass_.sourceImage < work_.images.size()) PlaceTexture(place);
        std::array<ConstantRegister, 5> vertices{};
        std::ranges::copy(QuadVertices(place), vertices.begin());
        vertices[4] = {4, std::bit_cast<std::array<uint32_t, 4>>(work_.step.value_or(kNoColor))};
        return vertices;
    }

private:
    const PassImage& ImageOf(size_t index) const {
        return pass_.images[std::min(index, pass_.images.size() - 1)];
    }
    /// Returns where an image ends for the shader if that is before its plane's end, as in pictures that are
    /// cropped, so that filters don't read what follows. A width of 0 means all of the plane.
    TextureSize SizeOf(size_t index) const {
        return index < work_.sizes.size() ? work_.sizes[index] : TextureSize{};
    }

    /// Fills in where the source rectangle lies in its image, in texels as the shader sees them.
    void PlaceTexture(QuadPlace& place) const {
        const HwSurface& plane = *work_.images[pass_.sourceImage];
        const PassImage& image = ImageOf(pass_.sourceImage);
        const HwFormat format = FormatOf(image.format, plane);
        const TextureSize size = SizeOf(pass_.sourceImage);
        place.texture = plane.ScaleRectToFormatWidth(work_.from, format);
        place.textureWidth = size.width != 0 ? ConvertCountBetweenFormats(size.width, format, plane.format)
                                             : plane.GetWidthInFormat(format);
        place.textureHeight = size.height != 0 ? size.height : plane.height;
        const bool dependsOnScale = image.reading == Reading::LinearIfScaled;  // unscaled: unfiltered
        if (pass_.texels != FirstTexel::Centre || (dependsOnScale && !isScaled_)) return;
        for (float SurfaceRect::*edge :
             {&SurfaceRect::left, &SurfaceRect::top, &SurfaceRect::right, &SurfaceRect::bottom})
            place.texture.*edge += 0.5f;  // from the texel's corner to its centre, for filters
    }

    const ShaderPass& pass_;
    const PassWork& work_;
    const bool isScaled_;  ///< or rotated by 90 or 270 degrees, which is filtered alike
};

}  // namespace

/// Returns where the sampler's four-tap filter has to sample to show what is at `position`, in texels.
/// Between two texels, it shows what lies up to 0.08 texels nearer to the middle of both, which is visible in
/// chroma that is moved, but not scaled. This subtracts that shift: how far the mean of the taps' positions,
/// weighted by `FourTapWeights`, is from the wanted one.
float PositionForTaps(float position) {
    const float part = position - std::floor(position);
    return position - 0.2f * kTapStrength * part * (1 - part) * (1 - 2 * part);
}

ConstantList FloatConstants(std::initializer_list<std::array<float, 4>> values) {
    ConstantList constants;
    for (const auto& value : values)
        constants.push_back(
            {static_cast<uint32_t>(constants.size()), std::bit_cast<std::array<uint32_t, 4>>(value)});
    return constants;
}

void BindPassImage(BindingTable& table, const HwSurface& plane, uint32_t unit, const PassImage& image,
                   const TextureSize& size, bool isScaled) {
    constexpr uint32_t kMirror = 1, kEdge = 2, kBorder = 6;
    plane.BindTexture(table, unit,
                      {.selects = image.selects,
                       .format = FormatOf(image.format, plane),
                       .addressMode = image.hasBorder    ? kBorder
                                      : image.isMirrored ? kMirror
                                                         : kEdge,
                       .filter = FilterOf(image.reading, isScaled),
                       .numberClass = image.numbers,
                       .borderColor = image.hasBorder ? &image.border : nullptr,
                       .width = size.width,
                       .height = size.height});
}

namespace {

/// Draws the rectangle once. `mask` has four bits for each target: the components that are written.
Status DrawPass(GpuDevice& device, const ShaderPass& pass, const PassWork& work, uint32_t mask) {
    ShaderLibrary& shaders = device.Get<ShaderLibrary>();
    const CommandScope scope(device);
    Status status = shaders.BindShader(*scope, pass.shader);
    if (status != Status::Ok) return status;
    if (pass.tag != 0) scope->TagPass(pass.tag);
    const PassRun run(pass, work);
    run.LoadFilter(*scope);
    run.BindImages(scope->Bindings());
    const auto usualVertices = run.Vertices();
    status = scope->WriteConstantData(work.constants, work.corners.empty() ? usualVertices : work.corners);
    if (status != Status::Ok) return status;
    run.BindTargets(*scope);
    if (mask != kAllTargets) scope->LimitTargets(mask);
    status = shaders.DrawQuad(*scope);
    for (const HwSurface* const target : work.targets) target->SyncCaches(*scope);
    return status;
}

/// Returns how far apart two neighbouring pixels of a target's element lie in the source image, as a share of
/// its width and height. `pixel` is that distance in elements of the source.
std::array<float, 2> NextPixel(const ShaderPass& pass, const PassWork& work, float pixel) {
    if (pass.sourceImage >= work.images.size()) return {};
    const HwSurface& source = *work.images[pass.sourceImage];
    TextureSize size = pass.sourceImage < work.sizes.size() ? work.sizes[pass.sourceImage] : TextureSize{};
    if (size.width == 0) size = {source.width, source.height};
    return work.rotation % 180 != 0 ? std::array{0.0f, pixel / static_cast<float>(size.height)}
                                    : std::array{pixel / static_cast<float>(size.width), 0.0f};
}

/// Returns how many pixels an element of the pass's target holds; 0 if the pass only draws whole elements.
int32_t CountPixels(const ShaderPass& pass) {
    auto count = static_cast<int32_t>(pass.pixels.size());
    while (count > 0 && pass.pixels[static_cast<size_t>(count) - 1] == 0) --count;
    return count;
}

using Edge = float SurfaceRect::*;

/// Returns the source's edges that a clockwise rotation brings to the left, right, top and bottom.
std::array<Edge, 4> RotatedEdges(uint32_t rotation) {
    constexpr Edge kLeft = &SurfaceRect::left, kTop = &SurfaceRect::top, kRight = &SurfaceRect::right,
                   kBottom = &SurfaceRect::bottom;
    constexpr std::array<std::array<Edge, 4>, 4> kEdges{{{kLeft, kRight, kTop, kBottom},
                                                         {kBottom, kTop, kLeft, kRight},
                                                         {kRight, kLeft, kBottom, kTop},
                                                         {kTop, kBottom, kRight, kLeft}}};
    return kEdges[rotation / 90 % kEdges.size()];
}

/// Returns a mask of the components that hold these pixels of an element. `pixels` has a bit for each.
uint32_t ComponentsOf(const ShaderPass& pass, uint32_t pixels) {
    uint32_t components = 0;
    for (size_t i = 0; i < pass.pixels.size(); ++i)
        if (pixels >> i & 1) components |= pass.pixels[i];
    return components;
}

/// Draws a rectangle that may begin and end within an element, on targets whose elements hold several pixels.
/// The elements at its left and right edge are drawn separately, with a mask for the rectangle's pixels.
Status DrawPixels(GpuDevice& device, const ShaderPass& pass, const PassWork& work) {
    // Pixels of an element: `held` as the shader writes it, `inPlane` as the plane has it. The luma of UYVY,
    // for example, is drawn in elements of two bytes, with one pixel each; those of the plane have two.
    const int32_t held = CountPixels(pass);
    const HwSurface& target = *work.targets[0];
    const HwFormat format = FormatOf(TargetOf(pass, 0).format, target);
    const float inPlane = static_cast<float>(static_cast<uint32_t>(held) * target.bytesPerElement) /
                          static_cast<float>(GetFormatBytesPerElement(format));
    const auto pixelAt = [inPlane](float element) {
        constexpr float kMost = 0x10000;  // wider than any target
        return static_cast<int32_t>(std::fmax(std::fmin(std::floor(element * inPlane), kMost), 0.0f));
    };
    // How much of the source one element of the target shows, horizontally and vertically.
    const auto [left, right, above, below] = RotatedEdges(work.rotation);
    const float across = (work.from.*right - work.from.*left) / (work.to.right - work.to.left);
    const float down = (work.from.*below - work.from.*above) / (work.to.bottom - work.to.top);
    const std::array<float, 2> next = NextPixel(pass, work, across / inPlane);
    Status status = Status::Ok;
    for (const auto& [first, end, pixels] :
         StretchesOf(pixelAt(work.to.left), pixelAt(work.to.right), held)) {
        PassWork part = work;
        std::array<float, 4>& step = part.step ? *part.step : part.step.emplace();
        std::ranges::copy(next, step.begin() + (work.step ? 2 : 0));  // after the caller's two values
        // The part's target has whole elements, which may begin before the rectangle or end after it.
        part.to.left = static_cast<float>(first * held) / inPlane;
        part.to.right = static_cast<float>(end * held) / inPlane;
        part.to.top = std::floor(work.to.top);
        part.to.bottom = std::floor(work.to.bottom);
        // Each edge of the source moves as far, in its own scale, as that of the target.
        part.from.*left += (part.to.left - work.to.left) * across;
        part.from.*right += (part.to.right - work.to.right) * across;
        part.from.*above += (part.to.top - work.to.top) * down;
        part.from.*below += (part.to.bottom - work.to.bottom) * down;
        uint32_t mask = 0;
        for (size_t i = 0; i < work.targets.size(); ++i) mask |= ComponentsOf(pass, pixels) << 4 * i;
        if (mask == 0) continue;
        status = DrawPass(device, pass, part, mask);
        if (status != Status::Ok) break;
    }
    return status;
}

/// Replaces planes that the GPU can't address, in tiles or at odd addresses, by copies. False without memory.
bool ReplacePlanes(const ShaderPass& pass, PassWork& work, LinearPlanes& linear, AlignedPlanes& aligned) {
    const auto replace = [&](const HwSurface*& plane, HwFormat format, ImageAccess access) {
        const HwSurface* const untiled = linear.Take(*plane, FormatOf(format, *plane), access);
        plane = untiled ? aligned.Take(*untiled, access) : nullptr;
    };
    for (size_t i = 0; i < work.images.size(); ++i)
        replace(work.images[i], pass.images[std::min(i, pass.images.size() - 1)].format, ImageAccess::Read);
    for (size_t i = 0; i < work.targets.size(); ++i)
        replace(work.targets[i], TargetOf(pass, i).format, ImageAccess::Write);
    return std::ranges::count(work.images, nullptr) + std::ranges::count(work.targets, nullptr) == 0;
}

/// Draws the pass on planes that the GPU can address, and writes back the copies among them. Returns `Failed`
/// if the work doesn't fit the pass, or a target can't be drawn on.
Status DrawOnAlignedPlanes(GpuDevice& device, const ShaderPass& pass, const PassWork& work) {
    if (work.targets.empty() || pass.targets.empty() || (pass.images.empty() && !work.images.empty()))
        return Status::Failed;
    for (size_t i = 0; i < work.targets.size(); ++i)
        if (!CanBeDrawnTo(FormatOf(TargetOf(pass, i).format, *work.targets[i]))) return Status::Failed;
    LinearPlanes linear(device);
    AlignedPlanes aligned(device);
    PassWork usable = work;
    if (!ReplacePlanes(pass, usable, linear, aligned)) return Status::OutOfMemory;
    // If elements of the target hold several pixels, as in YUY2, the rectangle may begin or end within one.
    const Status status = CountPixels(pass) != 0 ? DrawPixels(device, pass, usable)
                                                 : DrawPass(device, pass, usable, kAllTargets);
    aligned.WriteBack();  // first, as its copies may be copies of linear ones; it doesn't report failures
    const Status given = linear.WriteBack();
    return status == Status::Ok ? given : status;
}

}  // namespace

/// A stretch is all elements that are covered completely, or a single one that is covered in part.
FixedList<Stretch, 3> StretchesOf(int32_t begin, int32_t end, int32_t perElement) {
    if (perElement == 1) return {{begin, end}};
    const uint32_t all = (1u << perElement) - 1;  // a bit for each pixel of an element
    FixedList<Stretch, 3> stretches;
    begin = std::max(begin, 0);
    while (begin < end) {
        const int32_t element = begin / perElement, skipped = begin % perElement;
        const int32_t whole = skipped == 0 ? (end - begin) / perElement : 0;
        if (whole != 0) {
            stretches.push_back({element, element + whole, all});
            begin += whole * perElement;
        } else {  // the first element without its first pixels, or the last one without its last
            const int32_t next = std::min(end, (element + 1) * perElement);
            const uint32_t upToNext = (1u << (next - element * perElement)) - 1;
            stretches.push_back({element, element + 1, upToNext & all << skipped});
            begin = next;
        }
    }
    return stretches;
}

Status RunPass(GpuDevice& device, const ShaderPass& pass, const PassWork& work,
               const std::source_location& place) {
    return Traced(TraceCategory::VideoProcessing, DrawOnAlignedPlanes(device, pass, work), place);
}

}  // namespace mmd
