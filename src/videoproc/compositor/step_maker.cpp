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

/// What the target holds counts as a video if it is YUV.
bool IsVideo(const FrameLayer* layer, const VideoSurface& target) {
    if (!layer) return ComposedTargetOf(target.GetFormat()) == ComposedTarget::Nv12;
    return layer->kind == FrameLayer::Kind::Video;
}

FixedList<SurfaceRect, kMostComposed> SourcesOf(StepLayers layers, const PixelRect& area) {
    FixedList<SurfaceRect, kMostComposed> sources;
    for (const FrameLayer* const layer : layers)
        if (!IsColor(layer)) sources.push_back(layer ? layer->SourceOf(area) : ToSurfaceRect(area));
    return sources;
}

}  // namespace

ComposeInput DescribePicture(const FrameLayer& layer) {
    const auto endOf = [](float first, float last, float sharing) {
        constexpr float kMost = 1 << 20;
        const float end = std::fmin(std::fmax(first, last), kMost);
        return end > 0 ? static_cast<uint32_t>(std::ceil(end / sharing) * sharing) : 0;
    };
    const SurfaceRect& whole = layer.wholeSource;
    const auto [columns, rows] = ChromaSubsampling(*layer.surface);
    const float brightness = layer.isAdded ? FrameLayer::kAddedFactor : 1;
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
            .end = {endOf(whole.left, whole.right, columns), endOf(whole.top, whole.bottom, rows)}};
}

ComposeInput DescribeTarget(const ComposeOutput& output) {
    const bool isVideo = IsVideo(nullptr, output.target);
    return {.surface = &output.target,
            .isVideo = isVideo,
            .matrix = isVideo ? CscMatrix(InverseOf(output.colors.toYuv)) : CscMatrix(),
            .colorimetry = output.colors.colorimetry};
}

ComposeStep& ComposeSteps::Add(ComposeStep step) {
    if (count_ == steps_.size()) steps_.emplace_back();
    ComposeStep& added = steps_[count_++];
    step.places.swap(added.places);
    step.places.clear();
    added = std::move(step);
    return added;
}

void ComposeSteps::Join() {
    size_t last = 0;
    for (size_t next = 1; next < count_; ++next) {
        std::vector<ComposePlace>&places = steps_[last].places, &others = steps_[next].places;
        const auto isFree = [&](const ComposePlace& place) {
            return std::ranges::all_of(places, [&](const ComposePlace& other) {
                return Intersect(place.area, other.area).IsEmpty();
            });
        };
        if (steps_[last].DrawsLike(steps_[next]) && std::ranges::all_of(others, isFree)) {
            places.insert(places.end(), others.begin(), others.end());
            others.clear();
        } else {
            last = next;
        }
    }
}

std::optional<ComposeStep> StepMaker::Describe(StepLayers layers) const {
    const auto& [target, colors] = output_;
    const bool isFinished = !layers.empty() && layers[0] && layers[0]->isFinished;
    std::optional<ComposeStep> step{
        {.target = &target,
         .colors = colors,
         .keepsGamma = colors.colorimetry.curve != programs::TransferFunction::Sdr || isFinished}};
    ComposedLayers& known = step->layers;
    size_t next = 0;
    if (layers.empty() || IsColor(layers[0])) {
        known.hasColor = true;
        next = layers.empty() ? 0 : 1;
    } else if (!IsVideo(layers[0], target)) {
        known.graphicsBelow = 1;
        next = 1;
    }
    for (; next < layers.size() && IsVideo(layers[next], target); ++next) ++known.videos;
    for (; next < layers.size() && !IsVideo(layers[next], target) && !IsColor(layers[next]); ++next)
        ++known.graphicsAbove;
    if (next != layers.size() || known.videos + known.CountGraphics() > kMostComposed) return {};
    // All videos of a program get the same curve.
    if (isFinished && known.videos > 1 && GetOutputCurve(target.Device()).exponent != 1) return {};
    for (const FrameLayer* const layer : layers) {
        if (IsColor(layer))
            step->color = layer->color;
        else
            step->inputs.push_back(layer ? DescribePicture(*layer) : DescribeTarget(output_));
    }
    if (compositor_.Knows(*step)) return step;
    // Kernels lay more planes over a video, which RGB may be.
    if (known.graphicsBelow == 0 || layers[0] || known.videos != 0) return {};
    known = {.videos = 1, .graphicsAbove = known.graphicsAbove};
    step->keepsGamma = true;
    ComposeInput& held = step->inputs[0];
    held.isVideo = true;
    held.chromaOverride = target.MainPlane();
    held.matrix = IsRedFirst(colors, target.GetFormat()) ? CscMatrix::Of({{{1}, {0, 0, 1}, {0, 1}}})
                                                         : CscMatrix::Of({{{0, 1}, {0, 0, 1}, {1}}});
    if (!compositor_.Knows(*step)) return {};
    return step;
}

void StepMaker::Add(ComposeStep step, StepLayers layers, std::span<const PixelRect> areas) {
    ComposeStep& added = steps_.Add(std::move(step));
    for (const PixelRect& area : areas) added.places.push_back({area, SourcesOf(layers, area)});
}

void StepMaker::Change(size_t step, StepLayers layers) {
    ComposeStep& changed = steps_.All()[step];
    std::vector<ComposePlace> places = std::move(changed.places);
    for (ComposePlace& place : places) place.sources = SourcesOf(layers, place.area);
    changed = Describe(layers).value();
    changed.places = std::move(places);
}

bool StepMaker::AddCopy(const FrameLayer& layer, std::span<const PixelRect> areas) {
    if (!IsOnTarget(layer) && !IsCopy(layer, areas)) return false;
    const FrameLayer* const copied = &layer;
    Add({.target = &output_.target, .inputs = {DescribePicture(layer)}, .isCopy = true}, {&copied, 1}, areas);
    return true;
}

bool StepMaker::AddAlone(const FrameLayer& layer, std::span<const PixelRect> areas) {
    if (AddCopy(layer, areas)) return true;
    const FrameLayer* const alone = &layer;
    const auto step = Describe({&alone, 1});
    if (step) Add(*step, {&alone, 1}, areas);
    return step.has_value();
}

bool StepMaker::IsOnTarget(const FrameLayer& layer) const {
    return layer.surface == &output_.target && layer.IsOpaque() && layer.rotation == 0 &&
           layer.source.LiesAt(ToSurfaceRect(layer.destination)) &&
           layer.colorimetry.IsLike(output_.colors.colorimetry) &&
           (layer.kind == FrameLayer::Kind::Graphics || IsCopy(layer, {&layer.destination, 1}));
}

bool StepMaker::IsCopy(const FrameLayer& layer, std::span<const PixelRect> areas) const {
    if (layer.kind != FrameLayer::Kind::Video || layer.view != PlaneRole::Frame) return false;
    const auto& [target, colors] = output_;
    const VideoSurface& picture = *layer.surface;
    // Kernels for two planes change no depth, so that films would come as a copy first.
    const bool canChangeDepth = IsTwoPlane420(picture.GetFormat()) && IsTwoPlane420(target.GetFormat()) &&
                                UsesKernels(target.Device()) && !IsFullRange(colors.toYuv);
    const bool isAlike = (canChangeDepth || picture.GetFormat() == target.GetFormat()) &&
                         picture.GetChromaSiting() == target.GetChromaSiting() &&
                         layer.colorimetry.IsLike(colors.colorimetry) &&
                         layer.matrix == CscMatrix(InverseOf(colors.toYuv));
    const bool hasCurve = colors.colorimetry.curve == programs::TransferFunction::Sdr &&
                          GetOutputCurve(target.Device()).exponent != 1;
    if (!isAlike || hasCurve || !layer.IsOpaque() || layer.rotation != 0 || layer.IsScaled()) return false;
    return std::ranges::all_of(areas, [&](const PixelRect& area) {
        const SurfaceRect from = layer.SourceOf(area);
        const auto isOnPairs = [](float first, int32_t last) {
            return std::fmod(first - static_cast<float>(last), 2.0f) == 0;
        };
        return HasOwnChroma(output_.target, area) && isOnPairs(from.left, area.left) &&
               isOnPairs(from.top, area.top);
    });
}

}  // namespace mmd
