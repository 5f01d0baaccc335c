#include "videoproc/compositor/step_maker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gpu/video_surface.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/picture_part.h"

namespace mmd {
namespace {

using programs::ComposedLayers;
using programs::ComposedTarget;

bool IsColor(const FrameLayer* layer) { return layer && layer->kind == FrameLayer::Kind::Color; }

/// Whether programs read the layer as YUV. Null is what the target holds.
bool IsVideo(const FrameLayer* layer, const VideoSurface& target) {
    if (!layer) return ComposedTargetOf(target.GetFormat()) == ComposedTarget::Nv12;
    return layer->kind == FrameLayer::Kind::Video;
}

/// Returns the source rectangle of each picture for an area of the target.
FixedList<SurfaceRect, kMostComposed> SourcesOf(StepLayers layers, const PixelRect& area) {
    FixedList<SurfaceRect, kMostComposed> sources;
    for (const FrameLayer* const layer : layers)
        if (!IsColor(layer)) sources.push_back(layer ? layer->SourceOf(area) : ToSurfaceRect(area));
    return sources;
}

/// Counts the layers of each kind. Returns nothing if there are too many, or they aren't in the order that
/// programs draw: a colour or graphics, then videos, then more graphics.
std::optional<ComposedLayers> CountLayers(StepLayers layers, const VideoSurface& target) {
    if (layers.empty()) return ComposedLayers{.hasColor = true};  // black
    ComposedLayers counts;
    counts.hasColor = IsColor(layers[0]);
    counts.graphicsBelow = !counts.hasColor && !IsVideo(layers[0], target);
    size_t next = counts.hasColor || counts.graphicsBelow != 0 ? 1 : 0;
    for (; next < layers.size() && IsVideo(layers[next], target); ++next) ++counts.videos;
    for (; next < layers.size() && !IsVideo(layers[next], target) && !IsColor(layers[next]); ++next)
        ++counts.graphicsAbove;
    if (next != layers.size() || counts.videos + counts.CountGraphics() > kMostComposed) return {};
    return counts;
}

}  // namespace

/// Describes a layer's picture for a program.
ComposeInput DescribePicture(const FrameLayer& layer) {
    // Filters may read up to the end of the whole source, rounded up to whole chroma samples.
    const auto readSizeOf = [](float first, float last, float subsampling) {
        constexpr float kMost = 1 << 20;
        const float end = std::fmin(std::fmax(first, last), kMost);
        return end > 0 ? static_cast<uint32_t>(std::ceil(end / subsampling) * subsampling) : 0;
    };
    const SurfaceRect& whole = layer.unclippedSource;
    const auto [columns, rows] = ChromaSubsampling(*layer.surface);
    const float brightness = layer.isAdditive ? FrameLayer::kAdditiveGain : 1;
    return {.surface = layer.surface,
            .chromaOverride = layer.chromaOverride,
            .view = layer.view,
            .isVideo = layer.kind == FrameLayer::Kind::Video,
            .alpha = static_cast<float>(layer.alpha) / (255 * brightness),
            .key = layer.key,
            .matrix = layer.matrix,
            .colorimetry = layer.colorimetry,
            .rotation = layer.rotation,
            .scale = layer.Scale(),
            .readSize = {readSizeOf(whole.left, whole.right, columns),
                         readSizeOf(whole.top, whole.bottom, rows)}};
}

ComposeInput DescribeTarget(const ComposeOutput& output) {
    const bool isVideo = IsVideo(/*layer=*/nullptr, output.target);  // null: what the target holds
    return {.surface = &output.target,
            .isVideo = isVideo,
            .matrix = isVideo ? CscMatrix(InverseOf(output.colors.toYuv)) : CscMatrix(),
            .colorimetry = output.colors.colorimetry};
}

/// Programs read the RGB picture's components as Y, V and U. The matrix puts them in their places again.
void ReadRgbAsVideo(ComposeInput& rgb, bool isRedFirst, float gain) {
    // Rows with the factors of Y, U and V.
    const CscMatrix::Row first{gain}, second{0, 0, gain}, third{0, gain};
    rgb.isVideo = true;
    rgb.chromaOverride = rgb.surface->MainPlane();
    rgb.matrix = CscMatrix::Of(isRedFirst ? std::array{first, second, third}
                                          : std::array{third, second, first});  // red, green, blue
}

/// Reuses the memory of an earlier frame's step, and of its regions.
ComposeStep& ComposeSteps::Add(ComposeStep step) {
    if (count_ == steps_.size()) steps_.emplace_back();
    ComposeStep& added = steps_[count_++];
    step.regions.swap(added.regions);
    step.regions.clear();
    added = std::move(step);
    return added;
}

/// Joins successive steps that draw the same pictures in regions that don't intersect.
void ComposeSteps::Merge() {
    size_t last = 0;
    for (size_t next = 1; next < count_; ++next) {
        std::vector<ComposeRegion>&regions = steps_[last].regions, &others = steps_[next].regions;
        const auto isFree = [&](const ComposeRegion& region) {
            return std::ranges::all_of(regions, [&](const ComposeRegion& other) {
                return Intersect(region.area, other.area).IsEmpty();
            });
        };
        if (steps_[last].DrawsLike(steps_[next]) && std::ranges::all_of(others, isFree)) {
            regions.insert(regions.end(), others.begin(), others.end());
            others.clear();
        } else {
            last = next;
        }
    }
}

/// Returns a step that draws all these layers at once; empty if the compositor has no program for them.
std::optional<ComposeStep> StepMaker::Describe(StepLayers layers) const {
    const auto& [target, colors] = output_;
    const auto counts = CountLayers(layers, target);
    if (!counts) return {};
    // A program applies gamma to all of its videos or to none. What the target held already has it, so it
    // can't be drawn with a video that needs it.
    const bool hasGamma = !layers.empty() && layers[0] && layers[0]->isFromTarget;
    if (hasGamma && counts->videos > 1 && GetOutputCurve(target.Device()).exponent != 1) return {};
    ComposeStep step{.layers = *counts,
                     .target = &target,
                     .colors = colors,
                     .skipsGamma = hasGamma || colors.colorimetry.curve != programs::TransferFunction::Sdr};
    for (const FrameLayer* const layer : layers) {
        if (IsColor(layer))
            step.color = layer->color;
        else
            step.inputs.push_back(layer ? DescribePicture(*layer) : DescribeTarget(output_));
    }
    if (compositor_.Supports(step)) return step;
    // Kernels blend more graphics with a video than with others: let them read an RGB target below as video.
    const bool isOverRgbTarget = counts->graphicsBelow != 0 && !layers[0] && counts->videos == 0;
    if (!isOverRgbTarget) return {};
    step.layers = {.videos = 1, .graphicsAbove = counts->graphicsAbove};
    step.skipsGamma = true;
    ReadRgbAsVideo(step.inputs[0], IsRedFirst(colors, target.GetFormat()));
    if (!compositor_.Supports(step)) return {};
    return step;
}

void StepMaker::Add(ComposeStep step, StepLayers layers, std::span<const PixelRect> areas) {
    ComposeStep& added = steps_.Add(std::move(step));
    for (const PixelRect& area : areas) added.regions.push_back({area, SourcesOf(layers, area)});
}

void StepMaker::Change(size_t step, StepLayers layers) {
    ComposeStep& changed = steps_.All()[step];
    std::vector<ComposeRegion> regions = std::move(changed.regions);
    for (ComposeRegion& region : regions) region.sources = SourcesOf(layers, region.area);
    changed = Describe(layers).value();
    changed.regions = std::move(regions);
}

bool StepMaker::AddCopy(const FrameLayer& layer, std::span<const PixelRect> areas) {
    if (!IsOnTarget(layer) && !IsCopy(layer, areas)) return false;
    const FrameLayer* const copied = &layer;
    Add({.target = &output_.target, .inputs = {DescribePicture(layer)}, .isCopy = true}, {&copied, 1}, areas);
    return true;
}

bool StepMaker::AddSingle(const FrameLayer& layer, std::span<const PixelRect> areas) {
    if (AddCopy(layer, areas)) return true;
    const FrameLayer* const single = &layer;
    const auto step = Describe({&single, 1});
    if (step) Add(*step, {&single, 1}, areas);
    return step.has_value();
}

/// Whether the layer shows what the target already holds in that place, so that no program has to draw it.
bool StepMaker::IsOnTarget(const FrameLayer& layer) const {
    return layer.surface == &output_.target && layer.IsOpaque() && layer.rotation == 0 &&
           layer.source.LiesAt(ToSurfaceRect(layer.destination)) &&
           layer.colorimetry.IsLike(output_.colors.colorimetry) &&
           (layer.kind == FrameLayer::Kind::Graphics || IsCopy(layer, {&layer.destination, 1}));
}

/// Whether drawing the layer in these areas would leave all its values as they are, so that a copy does.
bool StepMaker::IsCopy(const FrameLayer& layer, std::span<const PixelRect> areas) const {
    if (layer.kind != FrameLayer::Kind::Video || layer.view != PlaneRole::Frame) return false;
    const auto& [target, colors] = output_;
    const VideoSurface& picture = *layer.surface;
    // With kernels, copies may also change between NV12 and P010: composing may need another pass for that.
    const bool canChangeDepth = IsTwoPlane420(picture.GetFormat()) && IsTwoPlane420(target.GetFormat()) &&
                                UsesKernels(target.Device()) && !IsFullRange(colors.toYuv);
    const bool hasSameYuv = (canChangeDepth || picture.GetFormat() == target.GetFormat()) &&
                            picture.GetChromaSiting() == target.GetChromaSiting() &&
                            layer.colorimetry.IsLike(colors.colorimetry) &&
                            layer.matrix == CscMatrix(InverseOf(colors.toYuv));
    const bool getsGamma = colors.colorimetry.curve == programs::TransferFunction::Sdr &&
                           GetOutputCurve(target.Device()).exponent != 1;
    if (!hasSameYuv || getsGamma || !layer.IsOpaque() || layer.rotation != 0 || layer.IsScaled())
        return false;
    return std::ranges::all_of(areas, [&](const PixelRect& area) {
        const SurfaceRect from = layer.SourceOf(area);
        const auto movesWholeSamples = [](float source, int32_t destination) {
            return std::fmod(source - static_cast<float>(destination), 2.0f) == 0;
        };
        return IsAlignedToChroma(output_.target, area) && movesWholeSamples(from.left, area.left) &&
               movesWholeSamples(from.top, area.top);
    });
}

}  // namespace mmd
