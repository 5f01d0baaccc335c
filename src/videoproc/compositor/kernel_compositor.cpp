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

/// The pixels of a place, and how the kernel finds them in a picture that counts 1 by 1.
struct Placement {
    int32_t sine = 0;
    int32_t cosine = 1;
    std::array<float, 2> start{};
    std::array<float, 2> step{};

    Placement() = default;
    Placement(const ComposeInput& input, const SurfaceRect& source, const PixelRect& area) {
        const auto width = static_cast<float>(area.right - area.left),
                   height = static_cast<float>(area.bottom - area.top);
        std::array<float, 2> first{};  // item of the source's first texel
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

/// Blue comes first in kernels. Those that know about light also know that red does in half floats.
compute::ChannelOrder OrderOf(const ComposeStep& step, const VideoSurface& picture, bool hasLight) {
    const SurfaceFormat format = picture.GetFormat();
    const bool isKnown = hasLight && format == SurfaceFormat::R16G16B16A16F;
    return IsRedFirst(step.colors, format) && !isKnown ? compute::ChannelOrder::BGRA
                                                       : compute::ChannelOrder::RGBA;
}

void AddPicture(KernelLaunch& launch, const ComposeStep& step, const ComposeInput& input, bool hasLight) {
    const SurfaceView& view = *input.surface->GetPlane(input.view);
    const HwSurface& first = *view.GetPlaneResource(0);
    if (input.surface->GetFormat() == SurfaceFormat::X8) {  // a text's alpha
        launch.Image(first, compute::ChannelOrder::A, input.SizeOf(first));
    } else if (!input.isVideo) {
        const bool hasAlpha = input.surface->GetFormat() != SurfaceFormat::XRGB8888;
        launch.Image(first, hasAlpha ? OrderOf(step, *input.surface, hasLight) : compute::ChannelOrder::RGBx,
                     input.SizeOf(first));
    } else if (input.surface->GetFormat() == SurfaceFormat::YUY2) {
        launch.Image(first, compute::ChannelOrder::RG, input.SizeOf(first))
            .Image(first, compute::ChannelOrder::RGBA, input.SizeOf(first));
    } else {
        const HwSurface& chroma = input.Chroma();
        const bool isRgb = &chroma == &first;
        launch
            .Image(first, isRgb ? compute::ChannelOrder::RGBA : compute::ChannelOrder::R, input.SizeOf(first))
            .Image(chroma, isRgb ? compute::ChannelOrder::BGRA : compute::ChannelOrder::RG,
                   input.SizeOf(chroma));
    }
}

/// Tells tools that frames have the display's gamma.
void Tag(const ComposeStep& step) {
    if (step.GetCurve().slope > 0) step.target->Device().MainWriter()->TagPass(pass_tag::kGamma);
}

float PartOf(uint8_t value) { return static_cast<float>(value) / 255; }

using Rows = std::array<CscMatrix::Row, 3>;

/// `countsFromOrigins`: the kernel takes black and grey away by itself, or adds them. What is left for the
/// rows are brightness and other ranges.
Rows RowsFor(const CscMatrix& matrix, const VideoSurface& planes, bool countsFromOrigins) {
    Rows rows = matrix.For(planes).Rows();
    if (!countsFromOrigins) return rows;
    constexpr float kNothing = 8e-6f;  // what roundings leave, and what is added because of them
    const auto& origins = programs::kOriginsInTenBits;
    for (size_t i = 0; i < 3; ++i) {
        auto& [first, second, third, added] = rows[i];
        added += IsToRgb(matrix.Conversion()) ? first * origins[0] + second * origins[1] + third * origins[2]
                                              : -origins[i];
        if (std::abs(added) < kNothing) added = 0;
    }
    return rows;
}

/// Kernels that know about light get the row for blue first, unless they draw on two planes or on a picture
/// whose colours are bound in the other order.
enum class RowOrder : bool { RedFirst, BlueFirst };
RowOrder LightRowsFor(const ComposeStep& step) {
    return OrderOf(step, *step.target, true) == compute::ChannelOrder::RGBA ? RowOrder::BlueFirst
                                                                            : RowOrder::RedFirst;
}
void AddRows(KernelLaunch& launch, const Rows& rows, RowOrder order = RowOrder::RedFirst) {
    for (size_t i = 0; i < 3; ++i) launch.Set(rows[order == RowOrder::BlueFirst ? 2 - i : i]);
}

/// The way back to YUV for a kernel that keeps colours: a row for each part of RGB, blue first, as if it led
/// to RGB.
void AddWayBack(KernelLaunch& launch, ColorConversion toYuv) {
    const CscMatrix matrix(toYuv);
    const auto& [y, u, v] = matrix.Rows();
    for (const size_t part : {2u, 1u, 0u})
        launch.Set(
            std::array{y[part], u[part], v[part], (y[part] * y[3] + u[part] * u[3] + v[part] * v[3]) / 255});
}

/// Null when no kernel composes these layers of these formats.
const programs::ComposingKernel* FindComposingKernel(const ComposedLayers& layers, uint32_t planarVideos) {
    const auto kernel =
        std::ranges::find_if(programs::kComposingKernels, [&](const programs::ComposingKernel& row) {
            return programs::LayersOf(row.mode) == layers && row.planarVideos == planarVideos;
        });
    return kernel == std::end(programs::kComposingKernels) ? nullptr : &*kernel;
}

uint32_t PlanarVideosOf(const ComposeStep& step) {
    uint32_t planar = 0, video = 0;
    for (const ComposeInput& input : step.inputs) {
        if (!input.isVideo) continue;
        planar |= (input.surface->GetFormat() != SurfaceFormat::YUY2) << video++;
    }
    return planar;
}

bool IsDeep(const VideoSurface& picture) { return picture.GetFormat() == SurfaceFormat::P010; }

/// Those that know about light also know what such pictures hold.
bool NeedsRoom(const ComposeStep& step) {
    const auto holdsMore = [](const VideoSurface& picture) {
        return IsDeep(picture) || picture.GetFormat() == SurfaceFormat::R16G16B16A16F;
    };
    return holdsMore(*step.target) || std::ranges::any_of(step.inputs, [&](const ComposeInput& input) {
               return holdsMore(*input.surface);
           });
}

/// Nits that a value of 1 stands for.
float PeakOf(programs::TransferFunction curve) {
    switch (curve) {
        case programs::TransferFunction::Pq:
            return 10'000;
        case programs::TransferFunction::Hlg:
            return 1'000;
        default:
            return 80;
    }
}

/// Whether the step shows pictures as light that a plain kernel would get wrong.
bool NeedsHdrConversion(const ComposeStep& step) {
    return !std::ranges::all_of(step.inputs, [&](const ComposeInput& input) {
        return input.colorimetry.IsLike(step.colors.colorimetry);
    });
}

/// Between any two kinds of light there is one, so kernels get all pairs of formats, and the white of
/// desktops stays white, also that of half floats. Where bright films come to plain displays without a curve
/// for their tones, white is what films are made around, and only what is meant to be brighter gets lost.
float PeakFactorOf(const ComposeStep& step, const ComposeInput& input) {
    using enum programs::TransferFunction;
    constexpr float kWhiteOfFilms = 203;
    const bool isHdr = input.colorimetry.curve == Pq || input.colorimetry.curve == Hlg;
    const float peak =
        isHdr && step.colors.colorimetry.curve == Sdr ? kWhiteOfFilms : PeakOf(step.colors.colorimetry.curve);
    return PeakOf(input.colorimetry.curve) / peak;
}

Rows GamutRows(const Matrix3& gamut, float factor) {
    Rows rows{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j) rows[i][j] = gamut[i][j] * factor;
    return rows;
}

/// The kernels that draw the picture onto two planes, whatever colours these have.
const programs::Nv12Kernels& KernelsToNv12(const ComposeInput& input) {
    if (!input.isVideo) return programs::kPlaneToNv12;
    return input.surface->GetFormat() == SurfaceFormat::YUY2 ? programs::kYuy2ToNv12 : programs::kVideoToNv12;
}

/// What kernels learn about the light of the colour below and of each picture.
void AddLight(KernelLaunch& launch, const ComposeStep& step, uint32_t planarVideos) {
    const auto peakFactor = [&](const ComposeInput& input) { return PeakFactorOf(step, input); };
    const auto addGamut = [&](const Matrix3& gamut, float factor) {
        AddRows(launch, GamutRows(gamut, factor), LightRowsFor(step));
    };
    if (step.layers.hasColor) addGamut(kIdentity3, 1);
    for (const ComposeInput& input : step.inputs) {
        const bool isPacked = input.isVideo && input.surface->GetFormat() == SurfaceFormat::YUY2;
        // Other pictures have an argument for it.
        addGamut(GamutMatrix(input.colorimetry.gamut, step.colors.colorimetry.gamut),
                 isPacked ? peakFactor(input) : 1);
    }
    if (step.layers.hasColor) launch.Set(static_cast<int32_t>(step.colors.colorimetry.curve));
    for (const ComposeInput& input : step.inputs) launch.Set(static_cast<int32_t>(input.colorimetry.curve));
    launch.Set(static_cast<int32_t>(step.colors.colorimetry.curve));
    for (const ComposeInput& input : step.inputs)
        if (!input.isVideo) launch.Set(1 / peakFactor(input));
    const auto forPlanarVideos = [&](auto add) {
        for (const ComposeInput& input : step.inputs)
            if (input.isVideo && input.surface->GetFormat() != SurfaceFormat::YUY2) add(input);
    };
    forPlanarVideos([&](const ComposeInput& input) { launch.Set(peakFactor(input)); });
    if (planarVideos == 0) launch.Set(1.0f);
    forPlanarVideos([&](const ComposeInput& input) { launch.Set(int32_t{IsDeep(*input.surface)}); });
}

/// The same for a single picture that goes onto two planes.
void AddOneLight(KernelLaunch& launch, const ComposeStep& step) {
    const ComposeInput& input = step.inputs[0];
    const float factor = PeakFactorOf(step, input);
    AddRows(launch, GamutRows(GamutMatrix(input.colorimetry.gamut, step.colors.colorimetry.gamut),
                              input.isVideo ? factor : 1));
    launch.Set(static_cast<int32_t>(input.colorimetry.curve),
               static_cast<int32_t>(step.colors.colorimetry.curve));
    if (!input.isVideo) launch.Set(1 / factor);
}

/// The place of a video that goes onto two planes, told in pieces.
void SetVideoPlace(KernelLaunch& launch, const ComposeInput& input, const ComposePlace& place) {
    const Placement placement(input, place.sources[0], place.area);
    const SurfaceRect& source = place.sources[0];
    const int32_t across = place.area.right - place.area.left, down = place.area.bottom - place.area.top;
    const std::array items = SizeOf(ToSurfaceRect(place.area), input.rotation);
    const SurfaceView& view = *input.surface->GetPlane(input.view);
    const auto [width, height] = input.ExtentOf(*view.GetPlaneResource(0));
    launch.Set(across, down, items[0], items[1], (source.left + 0.5f) / width, (source.top + 0.5f) / height);
    if (input.surface->GetFormat() != SurfaceFormat::YUY2) {
        const auto chroma = input.ExtentOf(*view.GetPlaneResource(1));
        launch.Set((source.left + 1) / chroma[0], (source.top + 1) / chroma[1]);
    }
    constexpr int32_t kWholeImage = 0;  // which has no other lines than those of the view
    const bool isFarAcross = input.rotation == 180 || input.rotation == 270;
    const bool isFarDown = input.rotation == 90 || input.rotation == 180;
    launch.Set(placement.step[0], placement.step[1], placement.sine, placement.cosine, int32_t{isFarAcross},
               int32_t{isFarDown}, kWholeImage, source.left, source.top,
               (source.right - source.left) / items[0], (source.bottom - source.top) / items[1]);
}

/// A video alone, whose pixels are packed, or one over the target. Nobody sees through its key afterwards.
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

bool KernelCompositor::Knows(const ComposeStep& step) const {
    // Images of the newest GPUs have all lines that lie in memory.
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
    // Some GPUs know the light of few pictures at once. One over what is there has to do.
    const bool isLeast = count == 1 || (count == 2 && step.inputs[0].surface == step.target);
    return isLeast || !convertsHdr || device_.Get<KernelLibrary>()->Has(kernel->withLight);
}

Status KernelCompositor::Draw(std::span<const ComposeStep> steps) {
    Status result = Status::Ok;
    held_ = nullptr;
    for (const ComposeStep& step : steps) {
        Tag(step);
        for (const ComposePlace& place : step.places) {
            const Status status = DrawPlace(step, place);
            if (result == Status::Ok) result = status;
        }
    }
    return result;
}

Status KernelCompositor::DrawPlace(const ComposeStep& step, const ComposePlace& place) {
    if (step.isChroma) return MixChroma(step, place);
    if (ComposedTargetOf(step.target->GetFormat()) == ComposedTarget::Nv12) return DrawToNv12(step, place);
    const bool isAnyTurned =
        std::ranges::any_of(step.inputs, [](const ComposeInput& input) { return input.rotation != 0; });
    return isAnyTurned && step.inputs.size() > 1 ? DrawTurned(step, place) : DrawToRgb(step, place);
}

Status KernelCompositor::DrawToRgb(const ComposeStep& step, const ComposePlace& place) {
    const uint32_t planarVideos = PlanarVideosOf(step);
    const programs::ComposingKernel* const kernel = FindComposingKernel(step.layers, planarVideos);
    if (!kernel) return Status::Failed;
    const OutputCurve curve = step.GetCurve();
    const bool hasLight =
        (NeedsHdrConversion(step) || NeedsRoom(step)) && device_.Get<KernelLibrary>()->Has(kernel->withLight);
    // What no such kernel knows is shown by its values.
    if (!hasLight && NeedsHdrConversion(step) && ComposesHdr(device_) && CanConvertHdrFirst(step))
        return ConvertHdrFirst(step, place);
    KernelLaunch launch(device_, hasLight              ? kernel->withLight
                                 : curve.exponent == 1 ? kernel->plain
                                                       : kernel->withCurve);
    launch.SeesFields();
    for (const ComposeInput& input : step.inputs) AddPicture(launch, step, input, hasLight);
    launch.Image(*step.target->MainPlane(), OrderOf(step, *step.target, hasLight));
    if (step.layers.hasColor) launch.Set(std::bit_cast<std::array<uint8_t, 4>>(step.color));
    for (const ComposeInput& input : step.inputs) launch.Set(input.alpha);
    if (step.layers.HasKeyedVideo()) {
        const auto fromAbove = std::views::reverse(step.inputs);
        const auto last = std::ranges::find_if(fromAbove, &ComposeInput::isVideo);
        const auto [low, high] = last->KeyLimits();
        launch.Set(int32_t{low != 0 || high != 0}, low, high);
    }
    if (step.layers.videos != 0) launch.Set(curve.exponent, curve.slope);
    FixedList<Placement, kMostComposed> placements;
    for (size_t i = 0; i < step.inputs.size(); ++i) {
        placements.push_back({step.inputs[i], place.sources[i], place.area});
        const ComposeInput& input = step.inputs[i];
        if (input.isVideo)
            AddRows(launch, RowsFor(input.matrix, *input.surface, hasLight && IsDeep(*input.surface)),
                    hasLight ? LightRowsFor(step) : RowOrder::RedFirst);
    }
    const auto addSteps = [&] {
        for (const Placement& each : placements) launch.Set(each.step[0], each.step[1]);
    };
    if (programs::HasStepsFirst(kernel->mode)) addSteps();
    launch.Set(place.area.left, place.area.top);
    for (const Placement& each : placements) launch.Set(each.start[0], each.start[1]);
    if (!programs::HasStepsFirst(kernel->mode)) addSteps();
    if (!placements.empty()) launch.Set(placements[0].sine, placements[0].cosine);
    if (hasLight) AddLight(launch, step, planarVideos);
    return launch.Run(static_cast<uint64_t>(place.area.right - place.area.left),
                      static_cast<uint64_t>(place.area.bottom - place.area.top));
}

Status KernelCompositor::ConvertHdrFirst(const ComposeStep& step, const ComposePlace& place) {
    const ComposeInput& video = step.inputs.back();
    const bool isPacked = video.surface->GetFormat() == SurfaceFormat::YUY2;
    const bool isProtected = NeedsProtection(*step.target, *video.surface);
    ComposeStep alone{.layers = programs::LayersOf(NumberOf(Shader::ComposeVideo)),
                      .target = step.target,
                      .colors = step.colors,
                      .inputs = {video},
                      .keepsGamma = step.keepsGamma};
    ComposeInput& input = alone.inputs[0];
    if (isPacked) {
        const Status status = Hold(*video.surface, SurfaceFormat::NV12, *step.target);
        if (status != Status::Ok) return status;
        input.surface = inDepth_.get();
    }
    const SurfaceRect& source = place.sources.back();
    if (step.inputs.size() == 1) return DrawToRgb(alone, {place.area, {source}});
    const PixelRect all{0, 0, place.area.right - place.area.left, place.area.bottom - place.area.top};
    Status status = EnsureScratch(device_, inLight_, static_cast<uint32_t>(all.right),
                                  static_cast<uint32_t>(all.bottom), step.target->GetFormat(), isProtected);
    if (status != Status::Ok) return status;
    alone.target = inLight_.get();
    input.alpha = 1;
    status = DrawToRgb(alone, {all, {source}});
    if (status != Status::Ok) return status;
    changed_ = step;
    changed_.layers = programs::LayersOf(NumberOf(Shader::ComposePlaneUnder1));
    changed_.inputs[1] = {
        .surface = inLight_.get(), .alpha = video.alpha, .colorimetry = step.colors.colorimetry};
    return DrawToRgb(changed_, {place.area, {place.sources[0], ToSurfaceRect(all)}});
}

Status KernelCompositor::DrawToNv12(const ComposeStep& step, const ComposePlace& place) {
    if (step.inputs.empty()) return FillNv12(step, place);
    const ComposeInput& input = step.inputs[0];
    const SurfaceView& target = *step.target->GetPlane(PlaneRole::Frame);
    const HwSurface& chroma = *target.GetPlaneResource(1);
    const bool isPacked = input.isVideo && input.surface->GetFormat() == SurfaceFormat::YUY2;
    const bool isDeep = IsDeep(*input.surface), makesDeep = IsDeep(*step.target);
    const OutputCurve curve = step.GetCurve();
    const bool keepsCodes = isDeep == makesDeep || !IsFullRange(step.colors.toYuv);
    const bool keepsColors = !isPacked && keepsCodes && step.KeepsColors(curve);
    if (keepsColors && isDeep != makesDeep &&
        !device_.Get<KernelLibrary>()->Has(programs::kNv12ToNv12.withLight))
        return DrawInDepth(step, place);
    const programs::Nv12Kernels& kernels = keepsColors ? programs::kNv12ToNv12 : KernelsToNv12(input);
    const bool hasLight =
        (NeedsHdrConversion(step) || NeedsRoom(step)) && device_.Get<KernelLibrary>()->Has(kernels.withLight);
    KernelLaunch launch(device_, hasLight ? kernels.withLight : kernels.plain);
    launch.SeesFields();
    AddPicture(launch, step, input, hasLight);
    launch.Image(*target.GetPlaneResource(0), compute::ChannelOrder::R)
        .Image(chroma, compute::ChannelOrder::RG);
    if (!keepsColors) launch.Image(chroma, compute::ChannelOrder::RG).Set(input.alpha);
    if (input.isVideo) {
        launch.Set(curve.exponent, curve.slope);
        AddRows(launch, RowsFor(input.matrix, *input.surface, hasLight && !keepsColors && isDeep));
    }
    if (keepsColors)
        AddWayBack(launch, step.colors.toYuv);
    else
        AddRows(launch, RowsFor(CscMatrix(step.colors.toYuv), *step.target, hasLight && makesDeep));
    launch.Set(place.area.left, place.area.top);
    const Placement placement(input, place.sources[0], place.area);
    if (input.isVideo)
        SetVideoPlace(launch, input, place);
    else
        launch.Set(placement.start[0], placement.start[1], placement.step[0], placement.step[1],
                   placement.sine, placement.cosine);
    // Films come with their chroma where the target has its own.
    if (!keepsColors) launch.Set(0u);
    if (hasLight && !keepsColors) AddOneLight(launch, step);
    const bool changesDepth = !keepsColors || isDeep != makesDeep;
    if (hasLight && input.isVideo && !isPacked) launch.Set(int32_t{isDeep && changesDepth});
    if (hasLight) launch.Set(int32_t{makesDeep && changesDepth});
    return launch.Run(static_cast<uint64_t>(place.area.right - place.area.left),
                      static_cast<uint64_t>(place.area.bottom - place.area.top));
}

Status KernelCompositor::MixChroma(const ComposeStep& step, const ComposePlace& place) {
    // To the kernel chroma is blue and green, and the picture above it a video that it shrinks.
    const ComposeInput& above = step.inputs[1];
    const HwSurface &chroma = *FindPlane(*step.target, 1), &pixels = *above.surface->MainPlane();
    const auto [left, top, right, bottom] = chroma.ScaleRectToSurface(ToSurfaceRect(place.area));
    const std::array first{std::floor(left), std::floor(top)};
    const Rows toYuv = CscMatrix(step.colors.toYuv).For(*step.target).Rows();
    const bool isRedFirst = IsRedFirst(step.colors, above.surface->GetFormat());
    KernelLaunch launch(device_, KernelName::ComposeRgb1Nv12);
    launch.Image(chroma, compute::ChannelOrder::RG)
        .Image(pixels, compute::ChannelOrder::RGBA)
        .Image(pixels, compute::ChannelOrder::BGRA)
        .Image(chroma, compute::ChannelOrder::RG);
    constexpr int32_t kHasKey = 0, kSine = 0, kCosine = 1;
    constexpr float kOpaque = 1, kNoCurve = 1, kNoSlope = 0;
    launch.Set(kOpaque, above.alpha, kHasKey, 0.0f, 0.0f, kNoCurve, kNoSlope);
    for (const size_t part : {0u, 2u, 1u}) {
        const auto& [red, green, blue, added] = toYuv[part];
        launch.Set(isRedFirst ? CscMatrix::Row{red, blue, green, added}
                              : CscMatrix::Row{blue, red, green, added});
    }
    launch.Set(static_cast<int32_t>(first[0]), static_cast<int32_t>(first[1]));
    const SurfaceRect& from = place.sources[1];
    const std::array pair{1 / static_cast<float>(chroma.width), 1 / static_cast<float>(chroma.height)},
        pixel{1 / static_cast<float>(pixels.width), 1 / static_cast<float>(pixels.height)};
    constexpr float kMiddle = 0.5f;
    launch.Set((first[0] + kMiddle) * pair[0], (first[1] + kMiddle) * pair[1],
               (from.left + kMiddle) * pixel[0], (from.top + kMiddle) * pixel[1], pair[0], pair[1],
               2 * above.scale[0] * pixel[0], 2 * above.scale[1] * pixel[1]);
    return launch.Set(kSine, kCosine)
        .Run(static_cast<uint64_t>(std::ceil(right) - first[0]),
             static_cast<uint64_t>(std::ceil(bottom) - first[1]));
}

Status KernelCompositor::DrawInDepth(const ComposeStep& step, const ComposePlace& place) {
    const Status status = Hold(*step.inputs[0].surface, step.target->GetFormat(), *step.target);
    changed_ = step;
    changed_.inputs[0].surface = inDepth_.get();
    return status == Status::Ok ? DrawToNv12(changed_, place) : status;
}

Status KernelCompositor::Hold(VideoSurface& picture, SurfaceFormat format, const VideoSurface& target) {
    if (held_ == &picture && inDepth_->GetFormat() == format) return Status::Ok;
    held_ = nullptr;
    Status status = EnsureScratch(device_, inDepth_, picture.GetWidth(), picture.GetHeight(), format,
                                  NeedsProtection(target, picture));
    if (status != Status::Ok) return status;
    const bool isPacked = IsPacked(picture.GetFormat());
    inDepth_->SetChromaSiting(isPacked ? ChromaSiting::Middle : picture.GetChromaSiting());
    const SurfaceRect all = WholeRect(picture);
    status = isPacked ? ConvertPackedToNv12(*FindPlane(*inDepth_, 0), *FindPlane(*inDepth_, 1),
                                            *picture.MainPlane(), all, all)
                      : ScalePlanes(*inDepth_->GetPlane(PlaneRole::Frame),
                                    *picture.GetPlane(PlaneRole::Frame), all, all);
    // What lies on the target changes with each step.
    if (status == Status::Ok && &picture != &target) held_ = &picture;
    return status;
}

Status KernelCompositor::FillNv12(const ComposeStep& step, const ComposePlace& place) {
    const auto part = [&](uint32_t shift) { return PartOf(static_cast<uint8_t>(step.color >> shift)); };
    const CscMatrix toYuv = CscMatrix(step.colors.toYuv).For(*step.target);
    const auto [y, u, v] = toYuv.Convert({part(16), part(8), part(0)});
    const SurfaceView& target = *step.target->GetPlane(PlaneRole::Frame);
    const std::array colors{std::array{y, 0.0f, 0.0f, 0.0f}, std::array{u, v, 0.0f, 0.0f}};
    for (uint32_t i = 0; i < colors.size(); ++i) {
        const HwSurface& plane = *target.GetPlaneResource(i);
        const SurfaceRect own = plane.ScaleRectToSurface(ToSurfaceRect(place.area));
        const auto left = static_cast<int32_t>(own.left), top = static_cast<int32_t>(own.top),
                   right = static_cast<int32_t>(own.right), bottom = static_cast<int32_t>(own.bottom);
        if (left == right || top == bottom) continue;  // less than a sample of chroma
        const Status status =
            KernelLaunch(device_, KernelName::FillPlane)
                .Image(plane, i == 0 ? compute::ChannelOrder::R : compute::ChannelOrder::RG)
                .Set(colors[i], left, top)
                .Run(static_cast<uint64_t>(right - left), static_cast<uint64_t>(bottom - top));
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status KernelCompositor::DrawTurned(const ComposeStep& step, const ComposePlace& place) {
    const uint32_t rotation = step.inputs.back().rotation;
    const int32_t across = place.area.right - place.area.left, down = place.area.bottom - place.area.top;
    const bool isTurned = rotation % 180 == 90;
    const PixelRect upright{0, 0, isTurned ? down : across, isTurned ? across : down};
    const auto width = static_cast<uint32_t>(upright.right), height = static_cast<uint32_t>(upright.bottom);
    Status status =
        EnsureScratch(device_, turned_, width, height, step.target->GetFormat(), step.target->IsProtected());
    if (status != Status::Ok) return status;
    const SurfaceRect whole{0, 0, static_cast<float>(width), static_cast<float>(height)};
    const auto copy = [&](VideoSurface& from, const SurfaceRect& source, VideoSurface& to,
                          const PixelRect& area, uint32_t turn) {
        const ComposeStep one{.layers = programs::LayersOf(NumberOf(Shader::ComposePlane)),
                              .target = &to,
                              .colors = {.tenBitsBeginWithRed = step.colors.tenBitsBeginWithRed},
                              .inputs = {{.surface = &from, .rotation = turn}}};
        return DrawToRgb(one, {area, {source}});
    };
    status = copy(*step.target, place.sources[0], *turned_, upright, 360 - rotation);
    if (status != Status::Ok) return status;
    changed_ = step;
    changed_.target = turned_.get();
    changed_.inputs[0].surface = turned_.get();
    for (ComposeInput& input : changed_.inputs) input.rotation = 0;
    ComposePlace blended{upright, place.sources};
    blended.sources[0] = whole;
    status = DrawToRgb(changed_, blended);
    return status == Status::Ok ? copy(*turned_, whole, *step.target, place.area, rotation) : status;
}

}  // namespace mmd
