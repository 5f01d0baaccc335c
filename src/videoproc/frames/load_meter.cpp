#include "videoproc/frames/load_meter.h"

#include <algorithm>
#include <numeric>

#include "videoproc/compositor/region_splitter.h"

namespace mmd {

void LoadMeter::Open::OpenAll(size_t count) {
    next_.resize(count + 1);
    std::iota(next_.begin(), next_.end(), size_t{0});
}

size_t LoadMeter::Open::Find(size_t place) {
    while (next_[place] != place) place = next_[place] = next_[next_[place]];
    return place;
}

ComposingReport LoadMeter::Measure(const ViewLayers& layers) {
    const VideoSurface* const main =
        layers.lastVideos[0] ? layers.all[*layers.lastVideos[0]].surface : nullptr;
    parts_.clear();
    shown_ = {};
    for (const FrameLayer& layer : layers.all) {
        const bool isMain = main && layer.surface == main && layer.alpha == 255;
        if (!layer.destination.IsEmpty())
            parts_.push_back({layer.destination, isMain ? kMain : kOther, layer.IsOpaque()});
    }
    Number(columns_, &PixelRect::left, &PixelRect::right);
    Number(lines_, &PixelRect::top, &PixelRect::bottom);
    for (size_t line = 0; line + 1 < lines_.size(); ++line) MeasureBand(static_cast<int32_t>(line));

    std::array<float, 2> read{};
    auto part = parts_.begin();
    for (const FrameLayer& layer : layers.all) {
        if (layer.destination.IsEmpty()) continue;
        const SurfaceRect& source = layer.source;
        read[part->group] += (source.right - source.left) * (source.bottom - source.top) *
                             static_cast<float>(part->visible) /
                             static_cast<float>(PixelsOf(layer.destination));
        ++part;
    }
    return {.usesPcom = true,
            .mainArea = read[kMain],
            .substreamArea = read[kOther],
            .mainTarget = static_cast<float>(shown_[kMain]),
            .substreamTarget = static_cast<float>(shown_[kOther])};
}

void LoadMeter::Number(std::vector<int32_t>& edges, int32_t PixelRect::*begin, int32_t PixelRect::*end) {
    edges.clear();
    for (const Part& part : parts_) edges.insert(edges.end(), {part.place.*begin, part.place.*end});
    std::ranges::sort(edges);
    edges.erase(std::ranges::unique(edges).begin(), edges.end());
    for (Part& part : parts_)
        for (int32_t PixelRect::*const edge : {begin, end})
            part.place.*edge =
                static_cast<int32_t>(std::ranges::lower_bound(edges, part.place.*edge) - edges.begin());
}

void LoadMeter::MeasureBand(int32_t line) {
    const size_t count = columns_.size() - 1;
    const int64_t height = lines_[static_cast<size_t>(line) + 1] - lines_[static_cast<size_t>(line)];
    const auto widthOf = [&](size_t column) { return int64_t{columns_[column + 1]} - columns_[column]; };
    for (Open* const open : {&visible_, &free_[kMain], &free_[kOther]}) open->OpenAll(count);
    hidden_.assign(count + 1, 0);
    for (auto part = parts_.rbegin(); part != parts_.rend(); ++part) {
        if (line < part->place.top || line >= part->place.bottom) continue;
        const auto left = static_cast<size_t>(part->place.left),
                   right = static_cast<size_t>(part->place.right);
        part->visible +=
            height * (columns_[right] - columns_[left] - HiddenBefore(right) + HiddenBefore(left));
        for (size_t i = free_[part->group].Find(left); i < right; i = free_[part->group].Find(i)) {
            shown_[part->group] += height * widthOf(i);
            free_[part->group].Close(i);
        }
        if (!part->isOpaque) continue;
        Open& others = free_[1 - part->group];
        for (size_t i = others.Find(left); i < right; i = others.Find(i)) others.Close(i);
        for (size_t i = visible_.Find(left); i < right; i = visible_.Find(i)) {
            Hide(i, widthOf(i));
            visible_.Close(i);
        }
    }
}

// The widths that are hidden are summed up in a tree, whose nodes hold as many columns as their number's
// lowest bit says.
int64_t LoadMeter::HiddenBefore(size_t column) const {
    int64_t sum = 0;
    for (; column != 0; column &= column - 1) sum += hidden_[column];
    return sum;
}

void LoadMeter::Hide(size_t column, int64_t width) {
    for (++column; column < hidden_.size(); column += column & (~column + 1)) hidden_[column] += width;
}

}  // namespace mmd
