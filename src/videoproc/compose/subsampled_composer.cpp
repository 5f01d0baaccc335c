#include "videoproc/compose/subsampled_composer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gpu/surface_layout_policy.h"
#include "services/fixed_list.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/readback.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compose/premultiplied_graphics.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

bool IsGraphics(const FrameLayer& layer) {
    return layer.kind == FrameLayer::Kind::Graphics && !layer.isSited;
}

/// Whether the target gets a layer's pixels as they are. Where there are more of them, chroma would miss
/// some.
bool IsReady(const FrameLayer& layer, const ComposeOutput& output) {
    const auto [across, down] = layer.Scale();
    return IsWindowRgb(layer.surface->GetFormat()) && layer.colorimetry == output.colors.colorimetry &&
           layer.rotation == 0 && std::max(across, down) <= 1;
}

}  // namespace

void SubsampledComposer::CutLayers(std::span<const FrameLayer> layers, const VideoSurface& target) {
    const PixelRect whole = WholeOf(target);
    const auto endOf = [](int32_t edge, int32_t last) { return edge == last ? edge : edge & ~1; };
    layers_.clear();
    for (const FrameLayer& layer : layers) {
        const auto& [left, top, right, bottom] = layer.destination;
        areas_.assign(1, layer.destination);
        if (!layers_.empty() && layer.IsOpaque() && !HasOwnChroma(target, layer.destination)) {
            const PixelRect own{(left + 1) & ~1, (top + 1) & ~1, endOf(right, whole.right),
                                endOf(bottom, whole.bottom)};
            SubtractRect(areas_, own);
            areas_.push_back(own);
        }
        const auto isHidden = [&](const PixelRect& area) {  // its colours would stay beside what lies above
            return std::ranges::any_of(layers, [&](const FrameLayer& above) {
                return &above > &layer && above.IsOpaque() && above.destination.Contains(area);
            });
        };
        for (const PixelRect& area : areas_)
            if (FrameLayer part = layer; !isHidden(area) && part.ClipTo(area)) layers_.push_back(part);
    }
}

Status SubsampledComposer::Draw(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                const DrawLayers& draw) {
    CutLayers(layers, output.target);
    if (layers_.empty()) return Status::Ok;
    layers_[0].replaces = true;  // nobody looks through the lowest one
    all_ = layers_[0].destination;
    for (const FrameLayer& layer : layers_) all_ = Join(all_, layer.destination);
    chromaAligned_ = AlignToChroma(all_);
    // Pixels that share their chroma each get the user's curve, which isn't that of their mean.
    const bool hasCurve = output.colors.colorimetry.curve == programs::TransferFunction::Sdr &&
                          GetOutputCurve(device_).exponent != 1;
    const auto meets = [&](const FrameLayer& layer) {
        const bool isMixed = !layer.IsOpaque() || !HasOwnChroma(output.target, layer.destination);
        return (isMixed && &layer != layers_.data()) ||
               FindChromaShift({&layer, 1}, output.target) != Offset{} ||
               (hasCurve && layer.kind == FrameLayer::Kind::Video && layer.surface != &output.target);
    };
    Status status = Status::Ok;
    for (auto next = layers_.begin(); next != layers_.end() && status == Status::Ok;) {
        const bool isMixed = meets(*next), isLowest = next == layers_.begin();
        // What fills the frame needs nothing around it, and between those that are drawn it is black.
        const bool comesAlone = isMixed ? isLowest && next->destination == chromaAligned_ : !isLowest;
        auto end = next + 1;
        while (!comesAlone && end != layers_.end() && meets(*end) == isMixed) ++end;
        // Some GPUs know other light on pixels only.
        status = isMixed ? Status::NotSupported : draw({next, end}, output);
        if (status == Status::NotSupported) status = Blend({next, end}, output, draw);
        next = end;
    }
    return status;
}

Status SubsampledComposer::Blend(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                 const DrawLayers& draw) {
    const FrameLayer& lowest = layers[0];
    const PixelRect& own = lowest.destination;
    chromaShift_ = FindChromaShift(layers, output.target);
    // Beside the pixels of a picture alone lie its own.
    const bool isAlone = layers.size() == 1 && lowest.IsOpaque() && own == AlignToChroma(own);
    direct_ = isAlone && own == chromaAligned_ && IsReady(lowest, output) ? &lowest : nullptr;
    if (direct_) {
        places_.assign(1, {own});
        finishing_.inputs = {DescribePicture(lowest)};
    } else {
        FindPlaces(layers);
        Status status = PackIntoAtlases(layers, output.target);
        if (status == Status::Ok) status = DrawPixels(output, draw, isAlone);
        if (status != Status::Ok) return status;
        finishing_.inputs = {{.surface = pixels_.get(), .colorimetry = output.colors.colorimetry}};
    }
    if (isAlone) shifted_ = {-chromaShift_[0], -chromaShift_[1]};
    const Status status = WriteBack(finishing_, {}, all_, output);
    if (status != Status::Ok || chromaShift_ == Offset{}) return status;
    mixing_.inputs = {DescribeTarget(output), finishing_.inputs[0]};
    mixing_.inputs[1].alpha = 0.5f;
    // Where texts begin with the frame, their first pixels go on before it.
    PixelRect mixed = WholeOf(output.target);
    for (const FrameLayer& layer : layers) {
        if (!IsGraphics(layer)) continue;
        if (layer.destination.left == all_.left) mixed.left = chromaAligned_.left + 2 * chromaShift_[0];
        if (layer.destination.top == all_.top) mixed.top = chromaAligned_.top + 2 * chromaShift_[1];
    }
    return WriteBack(mixing_, shifted_, mixed, output);
}

SubsampledComposer::Offset SubsampledComposer::FindChromaShift(std::span<const FrameLayer> layers,
                                                               const VideoSurface& target) {
    const ChromaSiting siting = target.GetChromaSiting();
    // With the pixels before them, the widest frames would be too wide for programs.
    if (target.GetWidth() + 2 > SurfaceLayoutPolicy::kLargestSide || std::ranges::none_of(layers, IsGraphics))
        return {};
    return {siting.right != 0, siting.below != 0};
}

PixelRect SubsampledComposer::Before(const PixelRect& area) const {
    return {area.left - 2 * chromaShift_[0], area.top - 2 * chromaShift_[1], area.right, area.bottom};
}

void SubsampledComposer::FindPlaces(std::span<const FrameLayer> layers) {
    // A kernel runs once for each place.
    const int64_t least = usesKernels_ ? kPixelsOfPlace : 0;
    areas_.clear();
    for (const FrameLayer& layer : layers) {
        const PixelRect& own = layer.destination;
        PixelRect area = Intersect(AlignToChroma(Join(own, Moved(own, chromaShift_))), chromaAligned_);
        const auto isNear = [&](const PixelRect& other) {
            return !Intersect(area, other).IsEmpty() ||
                   PixelsOf(Join(area, other)) - PixelsOf(area) - PixelsOf(other) <= least;
        };
        while (true) {
            const auto near = std::ranges::find_if(areas_, isNear);
            if (near == areas_.end()) break;
            area = Join(area, *near);
            areas_.erase(near);
        }
        areas_.push_back(area);
    }
    places_.clear();
    int64_t pixels = 0;
    for (const PixelRect& area : areas_) pixels += PixelsOf(area);
    // Rows of narrow surfaces have much that nobody uses.
    AtlasPacker packer(static_cast<uint32_t>(std::sqrt(2 * pixels)));
    for (const PixelRect& area : areas_) {
        const PixelRect around = Before(area);
        const auto [left, top] = packer.Next(around);
        places_.push_back({area, {left - around.left, top - around.top}});
    }
    size_ = packer.Size();
}

Status SubsampledComposer::PackIntoAtlases(std::span<const FrameLayer> layers, const VideoSurface& target) {
    const PixelRect whole{0, 0, static_cast<int32_t>(size_[0]), static_cast<int32_t>(size_[1])};
    placed_.clear();
    size_t atlases = 0;
    size_t first = 0, firstSheet = 0;  // of texts that may come together
    for (size_t i = 0; i < layers.size(); ++i) {
        FrameLayer layer = layers[i];
        const auto place = std::ranges::find_if(
            places_, [&](const Place& each) { return each.area.Contains(layer.destination); });
        layer.Widen(all_, chromaAligned_);
        layer.destination = place->OnPixels(layer.destination);
        // Those that are scaled lie on a surface together already.
        const bool comesTogether = IsGraphics(layer) && !layer.replaces && !layer.isAdded &&
                                   layer.rotation == 0 && !layer.IsScaled() &&
                                   HasAlpha(layer.surface->GetFormat());
        if (!comesTogether) {
            placed_.push_back(layer);
            continue;
        }
        const auto liesBelow = [&](const FrameLayer& other) {
            return !Intersect(other.destination, layers[i].destination).IsEmpty();
        };
        if (std::ranges::any_of(layers.subspan(first, i - first), liesBelow)) {
            first = i;
            firstSheet = placed_.size();
        }
        const auto isAlike = [&](const FrameLayer& other) {
            return other.destination == whole && other.surface->GetFormat() == layer.surface->GetFormat() &&
                   other.alpha == layer.alpha && other.colorimetry == layer.colorimetry;
        };
        const auto next = placed_.begin() + static_cast<ptrdiff_t>(firstSheet);
        auto atlas = std::find_if(next, placed_.end(), isAlike);
        Status status = Status::Ok;
        if (atlas == placed_.end()) {
            if (atlases_.size() == atlases) atlases_.emplace_back();
            OwnedSurface& surface = atlases_[atlases++];
            status = EnsureScratch(device_, surface, size_[0], size_[1], layer.surface->GetFormat(),
                                   target.IsProtected() || layer.surface->IsProtected());
            if (status == Status::Ok) status = ClearOnGpu(*surface);
            if (status != Status::Ok) return status;
            atlas = placed_.insert(next, layer);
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

Status SubsampledComposer::DrawPixels(const ComposeOutput& output, const DrawLayers& draw, bool isAlone) {
    const bool isTwice = !isAlone && chromaShift_ != Offset{};
    AtlasPacker all(SurfaceLayoutPolicy::kLargestSide);
    // How far away they begin, and how far texts move there.
    FixedList<std::pair<Offset, Offset>, 2> canvases{{all.Next(size_[0], size_[1]), {}}};
    if (isTwice) {
        shifted_ = all.Next(size_[0], size_[1]);
        canvases.push_back({shifted_, chromaShift_});
    }
    // Programs mix the colours of films with those beside them unless they draw half floats, but a picture
    // alone covers them all.
    const bool fits = isAlone && layers_.size() == 1 &&
                      output.colors.colorimetry.curve == programs::TransferFunction::Sdr &&
                      output.target.GetFormat() == SurfaceFormat::NV12;
    const SurfaceFormat format = fits ? SurfaceFormat::RGB2101010 : SurfaceFormat::R16G16B16A16F;
    const Status status =
        EnsureScratch(device_, pixels_, all.Size()[0], all.Size()[1], format, output.target.IsProtected());
    if (status != Status::Ok) return status;
    pixels_->SetChromaSiting(output.target.GetChromaSiting());
    const ComposeInput held = DescribeTarget(output);
    blended_.clear();
    const auto drawn = [&](const Place& place) { return isTwice ? place.area : Before(place.area); };
    for (const auto& [further, distance] : canvases)
        for (const Place& place : places_) {
            const PixelRect below = Intersect(drawn(place), chromaAligned_);
            blended_.push_back({.kind = FrameLayer::Kind::Video,
                                .surface = held.surface,
                                .source = ToSurfaceRect(below),
                                .destination = Moved(place.OnPixels(below), further),
                                .matrix = held.matrix,
                                .colorimetry = held.colorimetry,
                                .replaces = true,
                                .isFinished = true});
        }
    for (const FrameLayer& layer : placed_)
        for (const auto& [further, distance] : canvases)
            for (const Place& place : places_) {
                FrameLayer part = layer;
                part.destination = Moved(layer.destination, further);
                if (IsGraphics(layer)) part.destination = Moved(part.destination, distance);
                if (part.ClipTo(Moved(place.OnPixels(drawn(place)), further))) blended_.push_back(part);
            }
    return draw(blended_, {*pixels_, output.colors});
}

Status SubsampledComposer::WriteBack(ComposeStep& step, const Offset& further, const PixelRect& limits,
                                     const ComposeOutput& output) {
    step.target = &output.target;
    step.colors = output.colors;
    step.places.clear();
    for (const Place& place : places_) {
        const PixelRect area = Intersect(place.area, limits);
        if (area.IsEmpty()) continue;
        ComposePlace& shown = step.places.emplace_back(ComposePlace{area});
        if (step.isChroma) shown.sources.push_back(ToSurfaceRect(area));
        const PixelRect from = Moved(place.OnPixels(area), further);
        shown.sources.push_back(direct_ ? direct_->SourceOf(from) : ToSurfaceRect(from));
    }
    return compositor_.Draw({&step, 1});
}

}  // namespace mmd
