#include "videoproc/frames/load_meter.h"

#include <algorithm>

namespace mmd {
namespace {

/// Bits of `open_`: the cell hasn't been counted yet for a group, or no opaque layer hides what lies below.
constexpr uint8_t kMain = 1, kOther = 2, kVisible = 4;

}  // namespace

/// Lists the layers in `parts_`, and cuts the frame into cells at their edges.
void LoadMeter::CutIntoCells(const ViewLayers& layers) {
    const VideoSurface* const main =  // `lastVideos` has the main video, then picture in picture
        layers.lastVideos[0] ? layers.all[*layers.lastVideos[0]].surface : nullptr;
    parts_.clear();
    columns_.clear();
    lines_.clear();
    for (const FrameLayer& layer : layers.all) {
        const auto& [left, top, right, bottom] = layer.destination;
        if (layer.destination.IsEmpty()) continue;
        const bool isMain = main && layer.surface == main && layer.alpha == 255;
        parts_.push_back({&layer, isMain ? kMain : kOther});
        columns_.insert(columns_.end(), {left, right});
        lines_.insert(lines_.end(), {top, bottom});
    }
    for (std::vector<int32_t>* const edges : {&columns_, &lines_}) {  // each edge once
        std::ranges::sort(*edges);
        edges->erase(std::ranges::unique(*edges).begin(), edges->end());
    }
}

/// Counts pixels for the main video and for all other layers: those that they cover on the frame, and those
/// that are read for that. Goes through the layers of each cell from the top down.
ComposingReport LoadMeter::Measure(const ViewLayers& layers) {
    CutIntoCells(layers);
    std::array<int64_t, kOther + 1> shown{};
    for (size_t line = 0; line + 1 < lines_.size(); ++line) {
        open_.assign(columns_.size(), kMain | kOther | kVisible);
        for (auto part = parts_.rbegin(); part != parts_.rend(); ++part) {
            const auto& [left, top, right, bottom] = part->layer->destination;
            if (top > lines_[line] || bottom <= lines_[line]) continue;
            const bool isOpaque = part->layer->IsOpaque();
            const auto first = std::ranges::lower_bound(columns_, left);
            for (auto column = first; *column < right; ++column) {
                uint8_t& open = open_[static_cast<size_t>(column - columns_.begin())];
                const int64_t pixels = int64_t{column[1] - column[0]} * (lines_[line + 1] - lines_[line]);
                if (open & kVisible) part->visible += pixels;
                if (open & part->group) shown[part->group] += pixels;
                // Each group counts once in a cell.
                open &= static_cast<uint8_t>(isOpaque ? 0 : ~part->group);
            }
        }
    }
    // Of a layer's source, as much is read as is visible of its destination.
    std::array<float, kOther + 1> read{};
    for (const Part& part : parts_) {
        const SurfaceRect& source = part.layer->source;
        read[part.group] += (source.right - source.left) * (source.bottom - source.top) *
                            static_cast<float>(part.visible) /
                            static_cast<float>(PixelsOf(part.layer->destination));
    }
    return {.usesPcom = true,
            .mainArea = read[kMain],
            .substreamArea = read[kOther],
            .mainTarget = static_cast<float>(shown[kMain]),
            .substreamTarget = static_cast<float>(shown[kOther])};
}

}  // namespace mmd
