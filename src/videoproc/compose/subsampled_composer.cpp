#include "videoproc/compose/subsampled_composer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gpu/surface_layout_policy.h"
#include "services/fixed_list.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/readback.h"
#include "videoproc/compose/premultiplied_graphics.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

/// Whether the chroma of the layer has to be computed for the target's siting.
bool IsGraphics(const FrameLayer& layer) {
    return layer.kind == FrameLayer::Kind::Graphics && !layer.hasTargetSiting;
}

/// Whether RGB can be read without a canvas. Not if downscaled: chroma, half as large, would skip pixels.
bool CanReadDirectly(const FrameLayer& layer, const ComposeOutput& output) {
    const auto [across, down] = layer.Scale();
    return IsWindowRgb(layer.surface->GetFormat()) && layer.colorimetry == output.colors.colorimetry &&
           layer.rotation == 0 && std::max(across, down) <= 1;
}

/// Whether the layer can be copied to an atlas. Scaled ones are on one already, by `PremultipliedGraphics`.
bool CanShareAtlas(const FrameLayer& layer) {
    return IsGraphics(layer) && !layer.replaces && !layer.isAdditive && layer.rotation == 0 &&
           !layer.IsScaled() && HasAlpha(layer.surface->GetFormat());
}

}  // namespace

/// Cuts opaque layers that lie on others into an inner part to draw directly, and edges that share chroma
/// with those. The lowest layer has nothing below to share with.
void SubsampledComposer::SplitLayers(std::span<const FrameLayer> layers, const VideoSurface& target) {
    const PixelRect whole = WholeOf(target);
    // Aligns an edge to chroma samples, except for the target's own odd edge, whose samples end there.
    const auto alignedEnd = [](int32_t edge, int32_t last) { return edge == last ? edge : edge & ~1; };
    layers_.clear();
    for (const FrameLayer& layer : layers) {
        areas_.assign(1, layer.destination);
        const bool hasSharedEdges =
            !layers_.empty() && layer.IsOpaque() && !IsAlignedToChroma(target, layer.destination);
        if (hasSharedEdges) {
            const auto& [left, top, right, bottom] = layer.destination;
            const PixelRect inner{(left + 1) & ~1, (top + 1) & ~1, alignedEnd(right, whole.right),
                                  alignedEnd(bottom, whole.bottom)};
            SubtractRect(areas_, inner);  // leaves the edges
            areas_.push_back(inner);
        }
        // Hidden parts would tint the chroma samples that the layer above shares with its surroundings.
        const auto isHidden = [&](const PixelRect& area) {
            return std::ranges::any_of(layers, [&](const FrameLayer& above) {
                return &above > &layer && above.IsOpaque() && above.destination.Contains(area);
            });
        };
        for (const PixelRect& area : areas_)
            if (FrameLayer part = layer; !isHidden(area) && part.ClipTo(area)) layers_.push_back(part);
    }
}

/// Draws groups of successive layers, which either all have to be blended or none of them.
Status SubsampledComposer::Draw(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                const DrawLayers& draw) {
    SplitLayers(layers, output.target);
    if (layers_.empty()) return Status::Ok;
    layers_[0].replaces = true;  // the lowest layer's alpha is ignored
    bounds_ = layers_[0].destination;
    for (const FrameLayer& layer : layers_) bounds_ = Join(bounds_, layer.destination);
    chromaAligned_ = AlignToChroma(bounds_);
    // Gamma has to be applied to each pixel, not to the mean that a chroma sample is.
    const bool hasGamma = output.colors.colorimetry.curve == programs::TransferFunction::Sdr &&
                          GetOutputCurve(device_).exponent != 1;
    const auto needsBlending = [&](const FrameLayer& layer) {
        const bool isLowest = &layer == layers_.data();
        const bool mixesWithOthers =
            !isLowest && (!layer.IsOpaque() || !IsAlignedToChroma(output.target, layer.destination));
        const bool getsGamma =
            hasGamma && layer.kind == FrameLayer::Kind::Video && layer.surface != &output.target;
        return mixesWithOthers || getsGamma || FindChromaShift({&layer, 1}, output.target) != Offset{};
    };
    Status status = Status::Ok;
    for (auto next = layers_.begin(); next != layers_.end() && status == Status::Ok;) {
        const bool isBlended = needsBlending(*next), isLowest = next == layers_.begin();
        // Draw this layer together with the next ones that are alike, except for unblended layers above
        // others: drawn together, they would get black between them. The lowest layer is also drawn alone if
        // it is blended and fills the frame, which costs less.
        const bool isDrawnAlone = isBlended ? isLowest && next->destination == chromaAligned_ : !isLowest;
        auto end = next + 1;
        while (!isDrawnAlone && end != layers_.end() && needsBlending(*end) == isBlended) ++end;
        // Some GPUs convert HDR on RGB targets only, so those layers go by way of the canvas, too.
        status = isBlended ? Status::NotSupported : draw({next, end}, output);
        if (status == Status::NotSupported) status = Blend({next, end}, output, draw);
        next = end;
    }
    return status;
}

/// Draws the target's picture and the layers on the canvas, twice with `FindChromaShift`, and writes it back.
Status SubsampledComposer::Blend(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                 const DrawLayers& draw) {
    const FrameLayer& lowest = layers[0];
    const PixelRect& area = lowest.destination;
    chromaShift_ = FindChromaShift(layers, output.target);
    // A single layer that covers whole chroma samples needs no second draw: instead of moving the layer right
    // and down, `WriteBack` reads the first draw again, further left and up.
    const bool isSingle = layers.size() == 1 && lowest.IsOpaque() && area == AlignToChroma(area);
    direct_ = isSingle && area == chromaAligned_ && CanReadDirectly(lowest, output) ? &lowest : nullptr;
    if (direct_) {
        regions_.assign(1, {area});
        writeStep_.inputs = {DescribePicture(lowest)};
    } else {
        PackRegions(layers);
        Status status = PackIntoAtlases(layers, output.target);
        if (status == Status::Ok) status = DrawCanvas(output, draw, isSingle);
        if (status != Status::Ok) return status;
        writeStep_.inputs = {{.surface = canvas_.get(), .colorimetry = output.colors.colorimetry}};
    }
    if (isSingle) secondDraw_ = {-chromaShift_[0], -chromaShift_[1]};
    const Status status = WriteBack(writeStep_, {}, bounds_, output);
    if (status != Status::Ok || chromaShift_ == Offset{}) return status;
    chromaStep_.inputs = {DescribeTarget(output), writeStep_.inputs[0]};
    chromaStep_.inputs[1].alpha = 0.5f;  // the mean of both
    // Graphics layers that begin with the frame have no pixels before their first chroma sample, so that one
    // keeps the value of the first draw.
    PixelRect mixed = WholeOf(output.target);
    for (const FrameLayer& layer : layers) {
        if (!IsGraphics(layer)) continue;
        if (layer.destination.left == bounds_.left) mixed.left = chromaAligned_.left + 2 * chromaShift_[0];
        if (layer.destination.top == bounds_.top) mixed.top = chromaAligned_.top + 2 * chromaShift_[1];
    }
    return WriteBack(chromaStep_, secondDraw_, mixed, output);
}

/// Returns by how many pixels graphics layers are moved in a second draw; {} if one is enough. Programs
/// compute a chroma sample as the mean of its 2x2 pixels, which is right in their middle (`ChromaSiting` 0).
/// If the target has it further left or up, it becomes the mean of both draws.
SubsampledComposer::Offset SubsampledComposer::FindChromaShift(std::span<const FrameLayer> layers,
                                                               const VideoSurface& target) {
    const ChromaSiting siting = target.GetChromaSiting();
    // With the pixels before them, the widest frames would be too wide for programs.
    if (target.GetWidth() + 2 > SurfaceLayoutPolicy::kLargestSide || std::ranges::none_of(layers, IsGraphics))
        return {};
    return {siting.right != 0, siting.below != 0};
}

/// Adds the pixels to the left of the area and above it on which its first chroma samples depend.
PixelRect SubsampledComposer::WithPreceding(const PixelRect& area) const {
    return {area.left - 2 * chromaShift_[0], area.top - 2 * chromaShift_[1], area.right, area.bottom};
}

/// Fills `areas_` with the parts of the target where the layers lie, in whole chroma samples.
void SubsampledComposer::FindAreas(std::span<const FrameLayer> layers) {
    // Each region costs a kernel launch, so join those with few pixels between them.
    const int64_t maxBetween = usesKernels_ ? kRegionCostInPixels : 0;
    areas_.clear();
    for (const FrameLayer& layer : layers) {
        const PixelRect& own = layer.destination;
        PixelRect area = Intersect(AlignToChroma(Join(own, Moved(own, chromaShift_))), chromaAligned_);
        const auto isNear = [&](const PixelRect& other) {
            return !Intersect(area, other).IsEmpty() ||
                   PixelsOf(Join(area, other)) - PixelsOf(area) - PixelsOf(other) <= maxBetween;
        };
        while (true) {
            const auto near = std::ranges::find_if(areas_, isNear);
            if (near == areas_.end()) break;
            area = Join(area, *near);
            areas_.erase(near);
        }
        areas_.push_back(area);
    }
}

/// Fills `regions_`: finds a place on the canvas for each area where layers lie.
void SubsampledComposer::PackRegions(std::span<const FrameLayer> layers) {
    FindAreas(layers);
    regions_.clear();
    int64_t pixels = 0;
    for (const PixelRect& area : areas_) pixels += PixelsOf(area);
    // Narrow surfaces have much padding, so aim at a square canvas. It has twice the pixels of
    // the areas, as some of it stays empty: columns don't fill up.
    AtlasPacker packer(static_cast<uint32_t>(std::sqrt(2 * pixels)));
    for (const PixelRect& area : areas_) {
        const PixelRect around = WithPreceding(area);
        const auto [left, top] = packer.Next(around);
        regions_.push_back({area, {left - around.left, top - around.top}});
    }
    regionsSize_ = packer.Size();
}

/// Makes a transparent surface for graphics layers like this one, of the size of all regions.
Status SubsampledComposer::MakeAtlas(OwnedSurface& atlas, const FrameLayer& layer,
                                     const VideoSurface& target) const {
    const Status status =
        EnsureScratch(device_, atlas, regionsSize_[0], regionsSize_[1], layer.surface->GetFormat(),
                      target.IsProtected() || layer.surface->IsProtected());
    return status == Status::Ok ? ClearOnGpu(*atlas) : status;
}

/// Fills `canvasLayers_`: graphics layers that don't intersect become one, an atlas, as each takes a pass.
Status SubsampledComposer::PackIntoAtlases(std::span<const FrameLayer> layers, const VideoSurface& target) {
    const PixelRect whole{0, 0, static_cast<int32_t>(regionsSize_[0]), static_cast<int32_t>(regionsSize_[1])};
    canvasLayers_.clear();
    size_t usedAtlases = 0;
    // Layers from `firstApart` on don't intersect, so they may share atlases. `canvasLayers_` has these
    // atlases from `lowestAtlas` on. New ones are inserted there, below the layers that came since. A layer
    // that lies over one of these others ends that: both indices move on to it.
    size_t firstApart = 0, lowestAtlas = 0;
    for (size_t i = 0; i < layers.size(); ++i) {
        FrameLayer layer = layers[i];
        const auto region = std::ranges::find_if(
            regions_, [&](const Region& each) { return each.area.Contains(layer.destination); });
        layer.MoveEdges(bounds_, chromaAligned_);
        layer.destination = region->OnCanvas(layer.destination);
        if (!CanShareAtlas(layer)) {
            canvasLayers_.push_back(layer);
            continue;
        }
        const auto intersects = [&](const FrameLayer& other) {
            return !Intersect(other.destination, layers[i].destination).IsEmpty();
        };
        if (std::ranges::any_of(layers.subspan(firstApart, i - firstApart), intersects)) {
            firstApart = i;
            lowestAtlas = canvasLayers_.size();
        }
        const auto isAlike = [&](const FrameLayer& other) {
            return other.destination == whole && other.surface->GetFormat() == layer.surface->GetFormat() &&
                   other.alpha == layer.alpha && other.colorimetry == layer.colorimetry;
        };
        const auto lowest = canvasLayers_.begin() + static_cast<ptrdiff_t>(lowestAtlas);
        auto atlas = std::find_if(lowest, canvasLayers_.end(), isAlike);
        Status status = Status::Ok;
        if (atlas == canvasLayers_.end()) {
            if (atlases_.size() == usedAtlases) atlases_.emplace_back();
            OwnedSurface& surface = atlases_[usedAtlases++];
            status = MakeAtlas(surface, layer, target);
            if (status != Status::Ok) return status;
            atlas = canvasLayers_.insert(lowest, layer);
            atlas->surface = surface.get();
            atlas->source = ToSurfaceRect(whole);
            atlas->destination = whole;
        }
        status = ScaleWithAlpha(*atlas->surface->MainPlane(), *layer.surface->MainPlane(),
                                ToSurfaceRect(layer.destination), layer.source);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Draws all regions on the canvas: the target's picture, then the layers. If chroma needs it, draws all
/// twice.
Status SubsampledComposer::DrawCanvas(const ComposeOutput& output, const DrawLayers& draw, bool isSingle) {
    const bool isDrawnTwice = !isSingle && chromaShift_ != Offset{};
    AtlasPacker all(SurfaceLayoutPolicy::kLargestSide);
    // Where each draw lies on the canvas, and how far its graphics layers are moved.
    FixedList<std::pair<Offset, Offset>, 2> draws{{all.Next(regionsSize_[0], regionsSize_[1]), {}}};
    if (isDrawnTwice) {
        secondDraw_ = all.Next(regionsSize_[0], regionsSize_[1]);
        draws.push_back({secondDraw_, chromaShift_});
    }
    // Ten-bit RGB takes half the memory of half floats. But programs that write it interpolate a video's
    // chroma with that of its surroundings, which only does no harm where a single layer covers these.
    const bool fits = isSingle && layers_.size() == 1 &&
                      output.colors.colorimetry.curve == programs::TransferFunction::Sdr &&
                      output.target.GetFormat() == SurfaceFormat::NV12;
    const SurfaceFormat format = fits ? SurfaceFormat::RGB2101010 : SurfaceFormat::R16G16B16A16F;
    const Status status = EnsureScratch(canvas_, output.target, all.Size()[0], all.Size()[1], format,
                                        output.target.IsProtected());
    if (status != Status::Ok) return status;
    const ComposeInput targetInput = DescribeTarget(output);
    blended_.clear();
    // A single draw is also read for the second one's chroma, from the pixels before each region.
    const auto drawn = [&](const Region& region) {
        return isDrawnTwice ? region.area : WithPreceding(region.area);
    };
    for (const auto& [offset, shift] : draws)
        for (const Region& region : regions_) {
            const PixelRect below = Intersect(drawn(region), chromaAligned_);
            blended_.push_back({.kind = FrameLayer::Kind::Video,
                                .surface = targetInput.surface,
                                .source = ToSurfaceRect(below),
                                .destination = Moved(region.OnCanvas(below), offset),
                                .matrix = targetInput.matrix,
                                .colorimetry = targetInput.colorimetry,
                                .replaces = true,
                                .isFromTarget = true});
        }
    for (const FrameLayer& layer : canvasLayers_)
        for (const auto& [offset, shift] : draws)
            for (const Region& region : regions_) {
                FrameLayer part = layer;
                part.destination = Moved(layer.destination, offset);
                if (IsGraphics(layer)) part.destination = Moved(part.destination, shift);
                if (part.ClipTo(Moved(region.OnCanvas(drawn(region)), offset))) blended_.push_back(part);
            }
    return draw(blended_, {*canvas_, output.colors});
}

/// Runs a step that writes the regions from the canvas, at `offset`, to the target, within `limits`.
Status SubsampledComposer::WriteBack(ComposeStep& step, const Offset& offset, const PixelRect& limits,
                                     const ComposeOutput& output) {
    step.target = &output.target;
    step.colors = output.colors;
    step.regions.clear();
    for (const Region& region : regions_) {
        const PixelRect area = Intersect(region.area, limits);
        if (area.IsEmpty()) continue;
        ComposeRegion& shown = step.regions.emplace_back(ComposeRegion{area});
        if (step.isChroma) shown.sources.push_back(ToSurfaceRect(area));
        const PixelRect source = Moved(region.OnCanvas(area), offset);
        shown.sources.push_back(direct_ ? direct_->SourceOf(source) : ToSurfaceRect(source));
    }
    return compositor_.Draw({&step, 1});
}

}  // namespace mmd
