#include "videoproc/compositor/kernel_compositor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <ranges>

#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "programs/kernels/compositions.h"
#include "programs/kernels/nv12_compositions.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

using programs::ComposedLayers;
using programs::ComposedTarget;

/// How a kernel finds texture coordinates for pixel (x, y) of the area: it rotates the position, and returns
///     start + step * (cosine * x - sine * y, sine * x + cosine * y)
struct Placement {
    int32_t sine = 0;  ///< of the rotation
    int32_t cosine = 1;
    std::array<float, 2> start{};
    std::array<float, 2> step{};  ///< from one pixel of the target to the next

    Placement() = default;
    Placement(const ComposeInput& input, const SurfaceRect& source, const PixelRect& area) {
        const auto width = static_cast<float>(area.right - area.left),
                   height = static_cast<float>(area.bottom - area.top);
        std::array<float, 2> first{};  // makes rotated positions begin with 0: at 90 degrees (y, -x)
        if (input.rotation == 90) sine = -1, cosine = 0, first = {0, width - 1};
        if (input.rotation == 180) cosine = -1, first = {width - 1, height - 1};
        if (input.rotation == 270) sine = 1, cosine = 0, first = {height - 1, 0};
        const std::array size = input.ExtentOf(*input.surface->GetPlane(input.view)->GetPlaneResource(0));
        const std::array ratio = RatiosOf(ToSurfaceRect(area), source, input.rotation);
        const std::array begin{source.left, source.top};
        for (size_t i = 0; i < 2; ++i) {
            step[i] = ratio[i] / size[i];
            start[i] = first[i] * step[i] + (begin[i] + 0.5f) / size[i];
        }
    }
};

/// Returns how an RGB picture is bound: as `RGBA`, its components keep their order; as `BGRA`, the first and
/// the third change places. Kernels expect blue first, but HDR kernels expect red first in half floats.
compute::ChannelOrder OrderOf(const ComposeStep& step, const VideoSurface& picture, bool usesHdrKernel) {
    const SurfaceFormat format = picture.GetFormat();
    const bool isExpected = usesHdrKernel && format == SurfaceFormat::R16G16B16A16F;
    return IsRedFirst(step.colors, format) && !isExpected ? compute::ChannelOrder::BGRA
                                                          : compute::ChannelOrder::RGBA;
}

/// Adds an input's images: one for graphics, or luma and chroma of a video. RGB read as video is bound twice.
void AddPicture(KernelLaunch& launch, const ComposeStep& step, const ComposeInput& input,
                bool usesHdrKernel) {
    using enum ComputeChannelOrder;
    const HwSurface &first = *input.surface->GetPlane(input.view)->GetPlaneResource(0),
                    &chroma = input.isVideo ? input.Chroma() : first;
    const SurfaceFormat format = input.surface->GetFormat();
    const auto add = [&](const HwSurface& plane, compute::ChannelOrder order) {
        launch.Image(plane, order, input.ReadSizeOf(plane));
    };
    if (format == SurfaceFormat::X8) return add(first, A);  // a graphics layer's alpha
    if (!input.isVideo)
        return add(first,
                   format == SurfaceFormat::XRGB8888 ? RGBx : OrderOf(step, *input.surface, usesHdrKernel));
    const bool isPacked = format == SurfaceFormat::YUY2, isRgb = !isPacked && &chroma == &first;
    add(first, isPacked ? RG : isRgb ? RGBA : R);
    add(chroma, isPacked ? RGBA : isRgb ? BGRA : RG);
}

/// Tags the pass for tools, if it applies the display's gamma.
void Tag(const ComposeStep& step) {
    if (step.GetCurve().slope > 0) step.target->Device().MainWriter()->TagPass(pass_tag::kGamma);
}

float ToUnit(uint8_t value) { return static_cast<float>(value) / 255; }

using Rows = std::array<CscMatrix::Row, 3>;

/// Returns the matrix as kernels take it. `hasOffsetsInKernel`: the kernel itself subtracts black and grey
/// from YUV, or adds them, so the matrix mustn't. Brightness and the offsets of other ranges remain.
Rows RowsFor(const CscMatrix& matrix, const VideoSurface& planes, bool hasOffsetsInKernel) {
    Rows rows = matrix.For(planes).Rows();
    if (!hasOffsetsInKernel) return rows;
    constexpr float kNothing = 8e-6f;  // smaller offsets are rounding errors, or compensate for these
    // These kernels compute matrix * (yuv - origins) + added for RGB, matrix * rgb + added + origins for YUV.
    const auto& origins = programs::kOriginsInTenBits;
    for (size_t i = 0; i < 3; ++i) {
        auto& [first, second, third, added] = rows[i];
        added += IsToRgb(matrix.Conversion()) ? first * origins[0] + second * origins[1] + third * origins[2]
                                              : -origins[i];
        if (std::abs(added) < kNothing) added = 0;
    }
    return rows;
}

/// The order of a matrix' rows: HDR kernels for RGB want blue first, unless the target is bound as `BGRA`.
enum class RowOrder : bool { RedFirst, BlueFirst };
RowOrder HdrRowOrder(const ComposeStep& step) {
    return OrderOf(step, *step.target, /*usesHdrKernel=*/true) == compute::ChannelOrder::RGBA
               ? RowOrder::BlueFirst
               : RowOrder::RedFirst;
}
void AddRows(KernelLaunch& launch, const Rows& rows, RowOrder order = RowOrder::RedFirst) {
    for (size_t i = 0; i < 3; ++i) launch.Set(rows[order == RowOrder::BlueFirst ? 2 - i : i]);
}

/// Passes the target's matrix to a kernel that copies video colours. It expects columns for rows, blue first,
/// and with each its product with the offsets.
void AddTransposedToYuv(KernelLaunch& launch, ColorConversion toYuv) {
    const CscMatrix matrix(toYuv);
    const auto& [y, u, v] = matrix.Rows();
    for (const size_t part : {2u, 1u, 0u})
        launch.Set(
            std::array{y[part], u[part], v[part], (y[part] * y[3] + u[part] * u[3] + v[part] * v[3]) / 255});
}

/// Returns the kernels that compose these layers: `plain`, `withCurve` for the display's gamma, and
/// `withLight` for HDR. Null if there are none. `planarVideos` is from `PlanarVideosOf`.
const programs::ComposingKernel* FindComposingKernel(const ComposedLayers& layers, uint32_t planarVideos) {
    const auto kernel =
        std::ranges::find_if(programs::kComposingKernels, [&](const programs::ComposingKernel& row) {
            return programs::LayersOf(row.mode) == layers && row.planarVideos == planarVideos;
        });
    return kernel == std::end(programs::kComposingKernels) ? nullptr : &*kernel;
}

/// Returns a bit for each video, the lowest first: 1 if it has planes, 0 for YUY2, which needs other kernels.
uint32_t PlanarVideosOf(const ComposeStep& step) {
    uint32_t planar = 0, video = 0;
    for (const ComposeInput& input : step.inputs) {
        if (!input.isVideo) continue;
        planar |= (input.surface->GetFormat() != SurfaceFormat::YUY2) << video++;
    }
    return planar;
}

bool IsP010(const VideoSurface& picture) { return picture.GetFormat() == SurfaceFormat::P010; }

/// Whether the target or an input is P010 or has half floats, whose values only HDR kernels take as they are.
bool HasHighBitDepth(const ComposeStep& step) {
    const auto holdsMore = [](const VideoSurface& picture) {
        return IsP010(picture) || picture.GetFormat() == SurfaceFormat::R16G16B16A16F;
    };
    return holdsMore(*step.target) || std::ranges::any_of(step.inputs, [&](const ComposeInput& input) {
               return holdsMore(*input.surface);
           });
}

/// Returns the luminance of a value of 1, in nits. Linear half floats have the same white as SDR.
float PeakOf(programs::TransferFunction curve) {
    using enum programs::TransferFunction;
    return curve == Pq ? 10'000 : curve == Hlg ? 1'000 : 80;
}

/// Whether an input has another transfer function or gamut than the target. Only HDR kernels convert these.
bool NeedsHdrConversion(const ComposeStep& step) {
    return !std::ranges::all_of(step.inputs, [&](const ComposeInput& input) {
        return input.colorimetry.IsLike(step.colors.colorimetry);
    });
}

/// Returns the factor from linear values of the input to those of the target, whose 1 is another luminance.
/// SDR white stays white. On SDR targets, HDR isn't tone-mapped: highlights above reference white clip.
float PeakFactorOf(const ComposeStep& step, const ComposeInput& input) {
    using enum programs::TransferFunction;
    constexpr float kReferenceWhite = 203;
    const bool isHdr = input.colorimetry.curve == Pq || input.colorimetry.curve == Hlg;
    const float peak = isHdr && step.colors.colorimetry.curve == Sdr ? kReferenceWhite
                                                                     : PeakOf(step.colors.colorimetry.curve);
    return PeakOf(input.colorimetry.curve) / peak;
}

Rows GamutRows(const Matrix3& gamut, float factor) {
    Rows rows{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j) rows[i][j] = gamut[i][j] * factor;
    return rows;
}

/// Returns the kernels that draw this kind of picture to NV12 or P010, and convert its colours.
const programs::Nv12Kernels& KernelsToNv12(const ComposeInput& input) {
    if (!input.isVideo) return programs::kPlaneToNv12;
    return input.surface->GetFormat() == SurfaceFormat::YUY2 ? programs::kYuy2ToNv12 : programs::kVideoToNv12;
}

/// Adds the last arguments of HDR kernels, in the order of `AddLight` in programs/kernels/compositions.h.
/// Colours get a factor for luminance: kernels multiply planar videos by it, and divide graphics by its
/// inverse. For YUY2, the gamut matrix contains it.
void AddHdrArguments(KernelLaunch& launch, const ComposeStep& step, uint32_t planarVideos) {
    const auto peakFactor = [&](const ComposeInput& input) { return PeakFactorOf(step, input); };
    const auto addGamut = [&](const Matrix3& gamut, float factor) {
        AddRows(launch, GamutRows(gamut, factor), HdrRowOrder(step));
    };
    if (step.layers.hasColor) addGamut(kIdentity3, 1);  // the colour is already the target's
    for (const ComposeInput& input : step.inputs) {
        const bool isPacked = input.isVideo && input.surface->GetFormat() == SurfaceFormat::YUY2;
        addGamut(GamutMatrix(input.colorimetry.gamut, step.colors.colorimetry.gamut),
                 isPacked ? peakFactor(input) : 1);
    }
    if (step.layers.hasColor) launch.Set(static_cast<int32_t>(step.colors.colorimetry.curve));  // colour's
    for (const ComposeInput& input : step.inputs) launch.Set(static_cast<int32_t>(input.colorimetry.curve));
    launch.Set(static_cast<int32_t>(step.colors.colorimetry.curve));  // of the target
    for (const ComposeInput& input : step.inputs)
        if (!input.isVideo) launch.Set(1 / peakFactor(input));
    const auto forPlanarVideos = [&](auto add) {
        for (const ComposeInput& input : step.inputs)
            if (input.isVideo && input.surface->GetFormat() != SurfaceFormat::YUY2) add(input);
    };
    forPlanarVideos([&](const ComposeInput& input) { launch.Set(peakFactor(input)); });
    if (planarVideos == 0) launch.Set(1.0f);  // kernels without planar videos take a factor for one, too
    forPlanarVideos([&](const ComposeInput& input) { launch.Set(int32_t{IsP010(*input.surface)}); });
}

/// Adds the arguments for HDR of kernels that draw a single picture to NV12 or P010. These divide graphics by
/// the inverse of the factor for luminance. For videos, the gamut matrix contains that factor.
void AddSingleHdrArguments(KernelLaunch& launch, const ComposeStep& step) {
    const ComposeInput& input = step.inputs[0];
    const float factor = PeakFactorOf(step, input);
    AddRows(launch, GamutRows(GamutMatrix(input.colorimetry.gamut, step.colors.colorimetry.gamut),
                              input.isVideo ? factor : 1));
    launch.Set(static_cast<int32_t>(input.colorimetry.curve),
               static_cast<int32_t>(step.colors.colorimetry.curve));
    if (!input.isVideo) launch.Set(1 / factor);
}

/// Adds a video's size, position and scale: "dstwidth" to "y_ratio" in programs/kernels/nv12_compositions.h.
void AddVideoPosition(KernelLaunch& launch, const ComposeInput& input, const ComposeRegion& region) {
    const Placement placement(input, region.sources[0], region.area);
    const SurfaceRect& source = region.sources[0];
    const int32_t across = region.area.right - region.area.left, down = region.area.bottom - region.area.top;
    const std::array upright = SizeOf(ToSurfaceRect(region.area), input.rotation);
    const SurfaceView& view = *input.surface->GetPlane(input.view);
    const auto [width, height] = input.ExtentOf(*view.GetPlaneResource(0));
    launch.Set(across, down, upright[0], upright[1], (source.left + 0.5f) / width,
               (source.top + 0.5f) / height);
    if (input.surface->GetFormat() != SurfaceFormat::YUY2) {
        // The first chroma sample is in the middle of two pixels, so at 1.
        const auto chroma = input.ExtentOf(*view.GetPlaneResource(1));
        launch.Set((source.left + 1) / chroma[0], (source.top + 1) / chroma[1]);
    }
    constexpr int32_t kHasOnlyReadLines = 0;  // `BindsFieldsOnly`: the image lacks the other field's lines
    const bool startsRight = input.rotation == 180 || input.rotation == 270;  // where the first pixel is read
    const bool startsBelow = input.rotation == 90 || input.rotation == 180;
    launch.Set(placement.step[0], placement.step[1], placement.sine, placement.cosine, int32_t{startsRight},
               int32_t{startsBelow}, kHasOnlyReadLines, source.left, source.top,
               (source.right - source.left) / upright[0], (source.bottom - source.top) / upright[1]);
}

/// Adds the luma key, which only the highest video can have: whether there is one, and its limits.
void AddKey(KernelLaunch& launch, const ComposeStep& step) {
    const auto fromAbove = std::views::reverse(step.inputs);
    const auto video = std::ranges::find_if(fromAbove, &ComposeInput::isVideo);
    const auto [low, high] = video->KeyLimits();
    launch.Set(int32_t{low != 0 || high != 0}, low, high);
}

/// Adds the region's first pixel, where each picture is read for that, and the step to the next pixel. The
/// kernels for a single graphics layer, also over a colour, expect the steps before the starts.
void AddPlacements(KernelLaunch& launch, const FixedList<Placement, kMostComposed>& placements,
                   const PixelRect& area, bool hasStepsFirst) {
    const auto addSteps = [&] {
        for (const Placement& each : placements) launch.Set(each.step[0], each.step[1]);
    };
    if (hasStepsFirst) addSteps();
    launch.Set(area.left, area.top);
    for (const Placement& each : placements) launch.Set(each.start[0], each.start[1]);
    if (!hasStepsFirst) addSteps();
    if (!placements.empty()) launch.Set(placements[0].sine, placements[0].cosine);
}

/// Adds the arguments that convert colours to NV12 or P010: the video's gamma and its matrix to RGB, and the
/// matrix to the target's YUV. `copiesColors`: the kernel keeps the video's YUV.
void AddColorsToNv12(KernelLaunch& launch, const ComposeStep& step, const OutputCurve& curve,
                     bool copiesColors, bool usesHdrKernel) {
    const ComposeInput& input = step.inputs[0];
    if (input.isVideo) {
        launch.Set(curve.exponent, curve.slope);
        AddRows(launch, RowsFor(input.matrix, *input.surface,
                                usesHdrKernel && !copiesColors && IsP010(*input.surface)));
    }
    if (copiesColors)
        AddTransposedToYuv(launch, step.colors.toYuv);
    else
        AddRows(launch,
                RowsFor(CscMatrix(step.colors.toYuv), *step.target, usesHdrKernel && IsP010(*step.target)));
}

/// Whether `ConvertHdrFirst` can draw the step: a single packed video, or one video over the target. Not with
/// a luma key, as the video's luma changes before it would be compared.
bool CanConvertHdrFirst(const ComposeStep& step) {
    if (step.inputs.empty() || step.layers.hasColor || !step.inputs.back().isVideo || step.inputs.back().key)
        return false;
    const bool isPacked = step.inputs[0].surface->GetFormat() == SurfaceFormat::YUY2;
    return step.inputs.size() == 1 ? isPacked : step.inputs.size() == 2 && step.IsOverTarget();
}

}  // namespace

bool KernelCompositor::ComposesHdr(GpuDevice& device) {
    return KernelsOf(device).Find(KernelName::ComposeRgb2Light);
}

bool KernelCompositor::ComposesKeyedHdr(GpuDevice& device) {
    return device.Get<KernelLibrary>()->Has(KernelName::ComposeRgb1Nv12Light);
}

/// Whether there is a kernel for this combination of layers. NV12 targets only take one picture.
bool KernelCompositor::Supports(const ComposeStep& step) const {
    // On the newest GPUs, kernels can't read the lines of a single field.
    const auto isField = [](const ComposeInput& input) { return input.view != PlaneRole::Frame; };
    if (VariantOf(device_) >= GpuVariant::Gpu143a && std::ranges::any_of(step.inputs, isField)) return false;
    const ComposedTarget target = ComposedTargetOf(step.target->GetFormat());
    const uint32_t count = step.layers.CountGraphics() + step.layers.videos + step.layers.hasColor;
    const bool convertsHdr = NeedsHdrConversion(step) && ComposesHdr(device_);
    if (target == ComposedTarget::Nv12)
        return count == 1 &&
               (!convertsHdr || device_.Get<KernelLibrary>()->Has(KernelsToNv12(step.inputs[0]).withLight));
    const programs::ComposingKernel* const kernel = FindComposingKernel(step.layers, PlanarVideosOf(step));
    if (target != ComposedTarget::Rgb || !kernel) return false;
    // If this returns false, `ComposePlan` draws the pictures one by one over the target. So that must always
    // be possible, even if `ConvertHdrFirst` can't do it, and a picture is shown without HDR conversion.
    const bool canAlwaysDraw = count == 1 || (count == 2 && step.inputs[0].surface == step.target);
    return canAlwaysDraw || !convertsHdr || device_.Get<KernelLibrary>()->Has(kernel->withLight);
}

Status KernelCompositor::Draw(std::span<const ComposeStep> steps) {
    Status result = Status::Ok;
    convertedSource_ = nullptr;
    for (const ComposeStep& step : steps) {
        Tag(step);
        for (const ComposeRegion& region : step.regions) {
            const Status status = DrawRegion(step, region);
            if (result == Status::Ok) result = status;
        }
    }
    return result;
}

/// Draws a region. Kernels rotate all inputs alike, so a rotated picture over the target takes several runs.
Status KernelCompositor::DrawRegion(const ComposeStep& step, const ComposeRegion& region) {
    if (step.isChroma) return BlendChroma(step, region);
    if (ComposedTargetOf(step.target->GetFormat()) == ComposedTarget::Nv12) return DrawToNv12(step, region);
    const bool isAnyRotated =
        std::ranges::any_of(step.inputs, [](const ComposeInput& input) { return input.rotation != 0; });
    return isAnyRotated && step.inputs.size() > 1 ? DrawRotated(step, region) : DrawToRgb(step, region);
}

/// Composes a region onto an RGB target. The arguments' order is in programs/kernels/compositions.h.
Status KernelCompositor::DrawToRgb(const ComposeStep& step, const ComposeRegion& region) {
    const uint32_t planarVideos = PlanarVideosOf(step);
    const programs::ComposingKernel* const kernel = FindComposingKernel(step.layers, planarVideos);
    if (!kernel) return Status::Failed;
    const OutputCurve curve = step.GetCurve();
    const bool usesHdrKernel = (NeedsHdrConversion(step) || HasHighBitDepth(step)) &&
                               device_.Get<KernelLibrary>()->Has(kernel->withLight);
    // Without `withLight`, the kernel for HDR, convert a video before it is blended. Where `ConvertHdrFirst`
    // can't do that, either, HDR is shown unconverted.
    if (!usesHdrKernel && NeedsHdrConversion(step) && ComposesHdr(device_) && CanConvertHdrFirst(step))
        return ConvertHdrFirst(step, region);
    // In the kernels' order: pictures, target, colour, opacities, luma key, gamma, matrices, positions, HDR.
    KernelLaunch launch(device_, usesHdrKernel         ? kernel->withLight
                                 : curve.exponent == 1 ? kernel->plain
                                                       : kernel->withCurve);
    launch.BindsFieldsOnly();  // if an input is a field, its image lacks the lines of the other field
    for (const ComposeInput& input : step.inputs) AddPicture(launch, step, input, usesHdrKernel);
    launch.Image(*step.target->MainPlane(), OrderOf(step, *step.target, usesHdrKernel));
    if (step.layers.hasColor) launch.Set(std::bit_cast<std::array<uint8_t, 4>>(step.color));
    for (const ComposeInput& input : step.inputs) launch.Set(input.alpha);
    if (step.layers.HasKeyedVideo()) AddKey(launch, step);
    if (step.layers.videos != 0) launch.Set(curve.exponent, curve.slope);
    FixedList<Placement, kMostComposed> placements;
    for (size_t i = 0; i < step.inputs.size(); ++i) {
        placements.push_back({step.inputs[i], region.sources[i], region.area});
        const ComposeInput& input = step.inputs[i];
        if (input.isVideo)
            AddRows(launch, RowsFor(input.matrix, *input.surface, usesHdrKernel && IsP010(*input.surface)),
                    usesHdrKernel ? HdrRowOrder(step) : RowOrder::RedFirst);
    }
    AddPlacements(launch, placements, region.area, programs::HasStepsFirst(kernel->mode));
    if (usesHdrKernel) AddHdrArguments(launch, step, planarVideos);
    return launch.Run(static_cast<uint64_t>(region.area.right - region.area.left),
                      static_cast<uint64_t>(region.area.bottom - region.area.top));
}

/// Converts a video first, then blends it, for GPUs whose only HDR kernel takes one NV12 or P010 video.
Status KernelCompositor::ConvertHdrFirst(const ComposeStep& step, const ComposeRegion& region) {
    const ComposeInput& video = step.inputs.back();
    const bool isPacked = video.surface->GetFormat() == SurfaceFormat::YUY2;
    const bool isProtected = NeedsProtection(*step.target, *video.surface);
    ComposeStep alone{.layers = programs::LayersOf(NumberOf(Shader::ComposeVideo)),  // a single video
                      .target = step.target,
                      .colors = step.colors,
                      .inputs = {video},
                      .skipsGamma = step.skipsGamma};
    ComposeInput& input = alone.inputs[0];
    if (isPacked) {
        const Status status = KeepConverted(*video.surface, SurfaceFormat::NV12, *step.target);
        if (status != Status::Ok) return status;
        input.surface = converted_.get();
    }
    const SurfaceRect& source = region.sources.back();
    if (step.inputs.size() == 1) return DrawToRgb(alone, {region.area, {source}});
    // Over the target: convert this part of the video to `hdrConverted_`, and blend that like graphics.
    const PixelRect all{0, 0, region.area.right - region.area.left, region.area.bottom - region.area.top};
    Status status = EnsureScratch(device_, hdrConverted_, static_cast<uint32_t>(all.right),
                                  static_cast<uint32_t>(all.bottom), step.target->GetFormat(), isProtected);
    if (status != Status::Ok) return status;
    alone.target = hdrConverted_.get();
    input.alpha = 1;
    status = DrawToRgb(alone, {all, {source}});
    if (status != Status::Ok) return status;
    changedStep_ = step;
    changedStep_.layers = programs::LayersOf(NumberOf(Shader::ComposePlaneUnder1));  // graphics on graphics
    changedStep_.inputs[1] = {
        .surface = hdrConverted_.get(), .alpha = video.alpha, .colorimetry = step.colors.colorimetry};
    return DrawToRgb(changedStep_, {region.area, {region.sources[0], ToSurfaceRect(all)}});
}

/// Draws to NV12 or P010. Arguments: see `AddPlane` and `AddVideo`, programs/kernels/nv12_compositions.h.
Status KernelCompositor::DrawToNv12(const ComposeStep& step, const ComposeRegion& region) {
    if (step.inputs.empty()) return FillNv12(step, region);
    const ComposeInput& input = step.inputs[0];
    const SurfaceView& target = *step.target->GetPlane(PlaneRole::Frame);
    const HwSurface& chroma = *target.GetPlaneResource(1);
    const bool isPacked = input.isVideo && input.surface->GetFormat() == SurfaceFormat::YUY2;
    const bool fromP010 = IsP010(*input.surface), toP010 = IsP010(*step.target);
    const OutputCurve curve = step.GetCurve();
    // A video that already has the target's colours is copied by a kernel that doesn't convert to RGB and
    // back. In full range, ten-bit white isn't four times the 8-bit one, so a copy would change it.
    const bool canCopy = fromP010 == toP010 || !IsFullRange(step.colors.toYuv);
    const bool copiesColors = !isPacked && canCopy && step.KeepsColors(curve);
    if (copiesColors && fromP010 != toP010 &&
        !device_.Get<KernelLibrary>()->Has(programs::kNv12ToNv12.withLight))
        return ConvertDepthFirst(step, region);
    const programs::Nv12Kernels& kernels = copiesColors ? programs::kNv12ToNv12 : KernelsToNv12(input);
    const bool usesHdrKernel = (NeedsHdrConversion(step) || HasHighBitDepth(step)) &&
                               device_.Get<KernelLibrary>()->Has(kernels.withLight);
    // In the kernels' order: the picture, the target's planes, opacity, colours, positions, HDR.
    KernelLaunch launch(device_, usesHdrKernel ? kernels.withLight : kernels.plain);
    launch.BindsFieldsOnly();
    AddPicture(launch, step, input, usesHdrKernel);
    launch.Image(*target.GetPlaneResource(0), compute::ChannelOrder::R)
        .Image(chroma, compute::ChannelOrder::RG);
    if (!copiesColors) launch.Image(chroma, compute::ChannelOrder::RG).Set(input.alpha);
    AddColorsToNv12(launch, step, curve, copiesColors, usesHdrKernel);
    launch.Set(region.area.left, region.area.top);
    const Placement placement(input, region.sources[0], region.area);
    if (input.isVideo)
        AddVideoPosition(launch, input, region);
    else
        launch.Set(placement.start[0], placement.start[1], placement.step[0], placement.step[1],
                   placement.sine, placement.cosine);
    constexpr uint32_t kMovesChroma = 0;  // the caller has resampled chroma for the target's siting
    if (!copiesColors) launch.Set(kMovesChroma);
    if (usesHdrKernel && !copiesColors) AddSingleHdrArguments(launch, step);
    // Kernels that copy colours only have to know which side is P010 if the other one isn't.
    const bool tellsDepth = !copiesColors || fromP010 != toP010;
    if (usesHdrKernel && input.isVideo && !isPacked) launch.Set(int32_t{fromP010 && tellsDepth});
    if (usesHdrKernel) launch.Set(int32_t{toP010 && tellsDepth});
    return launch.Run(static_cast<uint64_t>(region.area.right - region.area.left),
                      static_cast<uint64_t>(region.area.bottom - region.area.top));
}

/// Blends an RGB picture with the chroma plane of an NV12 target only. There is no kernel for that, so this
/// uses the one that blends a video over an RGB picture. It gets the chroma plane as that picture, with U as
/// blue and V as green, and the RGB picture as the video: blue, red and green as Y, U and V or, if red is
/// first in memory, red, blue and green. The matrix converts these to U and V.
Status KernelCompositor::BlendChroma(const ComposeStep& step, const ComposeRegion& region) {
    const ComposeInput& above = step.inputs[1];
    const HwSurface &chroma = *FindPlane(*step.target, 1), &pixels = *above.surface->MainPlane();
    KernelLaunch launch(device_, KernelName::ComposeRgb1Nv12);
    launch.Image(chroma, compute::ChannelOrder::RG)
        .Image(pixels, compute::ChannelOrder::RGBA)
        .Image(pixels, compute::ChannelOrder::BGRA)
        .Image(chroma, compute::ChannelOrder::RG);
    constexpr int32_t kHasKey = 0, kSine = 0, kCosine = 1;
    constexpr float kOpaque = 1, kNoLimit = 0, kNoCurve = 1, kNoSlope = 0;
    launch.Set(kOpaque, above.alpha, kHasKey, kNoLimit, kNoLimit, kNoCurve, kNoSlope);
    const auto [y, u, v] = CscMatrix(step.colors.toYuv).For(*step.target).Rows();
    const bool isRedFirst = IsRedFirst(step.colors, above.surface->GetFormat());
    for (const CscMatrix::Row& row : {y, v, u}) {  // for red, green and blue, with factors for Y, U and V
        const auto& [red, green, blue, added] = row;
        launch.Set(isRedFirst ? CscMatrix::Row{red, blue, green, added}
                              : CscMatrix::Row{blue, red, green, added});
    }
    const auto [left, top, right, bottom] = chroma.ScaleRectToSurface(ToSurfaceRect(region.area));
    const std::array first{std::floor(left), std::floor(top)};
    launch.Set(static_cast<int32_t>(first[0]), static_cast<int32_t>(first[1]));
    // For both images, texture coordinates of the first texel, and the distance to the next one: two pixels.
    const SurfaceRect& from = region.sources[1];
    const std::array sample{1 / static_cast<float>(chroma.width), 1 / static_cast<float>(chroma.height)},
        pixel{1 / static_cast<float>(pixels.width), 1 / static_cast<float>(pixels.height)};
    constexpr float kMiddle = 0.5f;
    launch.Set((first[0] + kMiddle) * sample[0], (first[1] + kMiddle) * sample[1],
               (from.left + kMiddle) * pixel[0], (from.top + kMiddle) * pixel[1], sample[0], sample[1],
               2 * above.scale[0] * pixel[0], 2 * above.scale[1] * pixel[1]);
    return launch.Set(kSine, kCosine)
        .Run(static_cast<uint64_t>(std::ceil(right) - first[0]),
             static_cast<uint64_t>(std::ceil(bottom) - first[1]));
}

/// Converts a video to the target's bit depth first, as the GPU has no kernel that does both at once.
Status KernelCompositor::ConvertDepthFirst(const ComposeStep& step, const ComposeRegion& region) {
    const Status status = KeepConverted(*step.inputs[0].surface, step.target->GetFormat(), *step.target);
    changedStep_ = step;
    changedStep_.inputs[0].surface = converted_.get();
    return status == Status::Ok ? DrawToNv12(changedStep_, region) : status;
}

/// Converts a picture to `format` in `converted_`, unless it has been converted for an earlier region.
Status KernelCompositor::KeepConverted(VideoSurface& picture, SurfaceFormat format,
                                       const VideoSurface& target) {
    if (convertedSource_ == &picture && converted_->GetFormat() == format) return Status::Ok;
    convertedSource_ = nullptr;
    Status status = EnsureScratch(device_, converted_, picture.GetWidth(), picture.GetHeight(), format,
                                  NeedsProtection(target, picture));
    if (status != Status::Ok) return status;
    const bool isPacked = IsPacked(picture.GetFormat());
    converted_->SetChromaSiting(isPacked ? ChromaSiting::Middle : picture.GetChromaSiting());
    const SurfaceRect all = WholeRect(picture);
    status = isPacked ? ConvertPackedToNv12(*FindPlane(*converted_, 0), *FindPlane(*converted_, 1),
                                            *picture.MainPlane(), all, all)
                      : ScalePlanes(*converted_->GetPlane(PlaneRole::Frame),
                                    *picture.GetPlane(PlaneRole::Frame), all, all);
    // If the picture is the target itself, it changes with each step, and has to be converted again.
    if (status == Status::Ok && &picture != &target) convertedSource_ = &picture;
    return status;
}

/// Fills a region of an NV12 or P010 target with the step's colour.
Status KernelCompositor::FillNv12(const ComposeStep& step, const ComposeRegion& region) {
    const auto part = [&](uint32_t shift) { return ToUnit(static_cast<uint8_t>(step.color >> shift)); };
    const CscMatrix toYuv = CscMatrix(step.colors.toYuv).For(*step.target);
    const auto [y, u, v] = toYuv.Convert({part(16), part(8), part(0)});
    const SurfaceView& target = *step.target->GetPlane(PlaneRole::Frame);
    const std::array colors{std::array{y, 0.0f, 0.0f, 0.0f}, std::array{u, v, 0.0f, 0.0f}};
    for (uint32_t i = 0; i < colors.size(); ++i) {
        const HwSurface& plane = *target.GetPlaneResource(i);
        const SurfaceRect own = plane.ScaleRectToSurface(ToSurfaceRect(region.area));
        const auto left = static_cast<int32_t>(own.left), top = static_cast<int32_t>(own.top),
                   right = static_cast<int32_t>(own.right), bottom = static_cast<int32_t>(own.bottom);
        if (left == right || top == bottom) continue;  // less than a chroma sample
        const Status status =
            KernelLaunch(device_, KernelName::FillPlane)
                .Image(plane, i == 0 ? compute::ChannelOrder::R : compute::ChannelOrder::RG)
                .Set(colors[i], left, top)
                .Run(static_cast<uint64_t>(right - left), static_cast<uint64_t>(bottom - top));
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Blends a rotated picture with the target. Kernels rotate all inputs alike, so the target's content is
/// rotated back into a copy, blended there with the upright picture, and rotated again into the target.
Status KernelCompositor::DrawRotated(const ComposeStep& step, const ComposeRegion& region) {
    const uint32_t rotation = step.inputs.back().rotation;
    const int32_t across = region.area.right - region.area.left, down = region.area.bottom - region.area.top;
    const bool swapsSides = rotation % 180 == 90;
    const PixelRect upright{0, 0, swapsSides ? down : across, swapsSides ? across : down};
    const auto width = static_cast<uint32_t>(upright.right), height = static_cast<uint32_t>(upright.bottom);
    Status status =
        EnsureScratch(device_, rotated_, width, height, step.target->GetFormat(), step.target->IsProtected());
    if (status != Status::Ok) return status;
    const SurfaceRect whole{0, 0, static_cast<float>(width), static_cast<float>(height)};
    const auto copy = [&](VideoSurface& from, const SurfaceRect& source, VideoSurface& to,
                          const PixelRect& area, uint32_t turn) {
        const ComposeStep one{.layers = programs::LayersOf(NumberOf(Shader::ComposePlane)),  // one picture
                              .target = &to,
                              .colors = {.tenBitsBeginWithRed = step.colors.tenBitsBeginWithRed},
                              .inputs = {{.surface = &from, .rotation = turn}}};
        return DrawToRgb(one, {area, {source}});
    };
    status = copy(*step.target, region.sources[0], *rotated_, upright, 360 - rotation);
    if (status != Status::Ok) return status;
    changedStep_ = step;
    changedStep_.target = rotated_.get();
    changedStep_.inputs[0].surface = rotated_.get();
    for (ComposeInput& input : changedStep_.inputs) input.rotation = 0;
    ComposeRegion blended{upright, region.sources};
    blended.sources[0] = whole;
    status = DrawToRgb(changedStep_, blended);
    return status == Status::Ok ? copy(*rotated_, whole, *step.target, region.area, rotation) : status;
}

}  // namespace mmd
