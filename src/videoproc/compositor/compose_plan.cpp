#include "videoproc/compositor/compose_plan.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {
namespace {

bool Meet(const PixelRect& first, const PixelRect& second) { return !Intersect(first, second).IsEmpty(); }

/// The parts of a layer that others don't hide. Small ones are left as they are, unless the layer above is
/// read from the target.
void FindVisible(std::vector<PixelRect>& parts, std::span<const FrameLayer> layers, size_t index,
                 const StepMaker& maker) {
    parts.assign(1, layers[index].destination);
    std::erase_if(parts, &PixelRect::IsEmpty);
    for (const FrameLayer& above : layers.subspan(index + 1))
        if (above.IsOpaque())
            SubtractRect(parts, above.destination,
                         above.surface == &maker.Output().target ? 0 : kPixelsOfPlace);
}

}  // namespace

std::span<const ComposeStep> ComposePlan::Make(std::span<const FrameLayer> layers,
                                               const ComposeOutput& output, const Compositor& compositor) {
    const bool isAnyTurned =
        std::ranges::any_of(layers, [](const FrameLayer& layer) { return layer.rotation != 0; });
    const Settings& settings = SettingsOf(output.target.Device());
    const bool comeOneByOne =
        layers.size() == 1 || isAnyTurned || settings.GetValue(Setting::VForcePCOMMultipass) == 1;
    StepMaker maker(output, compositor, steps_);
    steps_.Clear();
    drawn_.clear();
    seen_.clear();
    if (!(comeOneByOne ? DrawOneByOne(layers, maker) : Draw(layers, maker))) return {};
    steps_.Join();
    return steps_.All();
}

bool ComposePlan::DrawOneByOne(std::span<const FrameLayer> layers, StepMaker& maker) {
    for (size_t i = 0; i < layers.size(); ++i) {
        const FrameLayer& layer = layers[i];
        FindVisible(parts_, layers, i, maker);
        if (parts_.empty()) continue;
        const bool isAlone = i == 0 || layer.IsOpaque();
        if (!Add(isAlone ? Seen{&layer} : Seen{nullptr, &layer}, parts_, maker)) return false;
    }
    return true;
}

bool ComposePlan::Draw(std::span<const FrameLayer> layers, StepMaker& maker) {
    filled_.clear();
    if (!FillGaps(layers, maker)) return false;
    for (size_t i = 0; i < layers.size(); ++i) {
        const FrameLayer& layer = layers[i];
        FindVisible(parts_, layers, i, maker);
        if (parts_.empty()) continue;
        if (maker.IsOnTarget(layer))
            for (const PixelRect& part : parts_) drawn_.push_back({part, kBefore});
        else if (!(layer.IsOpaque() ? Add({&layer}, parts_, maker) : AddOver(layer, maker)))
            return false;
        filled_.insert(filled_.end(), parts_.begin(), parts_.end());
    }
    for (const FrameLayer& layer : layers)
        if (maker.IsOnTarget(layer)) maker.AddCopy(layer, {&layer.destination, 1});
    return true;
}

bool ComposePlan::Add(const Seen& seen, const Parts& areas, StepMaker& maker) {
    PixelRect around = areas[0];
    for (const PixelRect& area : areas) around = mmd::Join(around, area);
    for (Drawn& below : drawn_)
        below.isCovered = below.isCovered ||
                          (Meet(around, below.area) && std::ranges::any_of(areas, [&](const PixelRect& area) {
                               return Meet(area, below.area);
                           }));
    if (seen.size() == 1 && seen[0]) {
        if (!maker.AddAlone(*seen[0], areas)) return false;
    } else {
        auto step = maker.Describe(seen);
        if (!step) return false;
        maker.Add(std::move(*step), seen, areas);
    }
    for (const PixelRect& area : areas) drawn_.push_back({area, seen_.size()});
    seen_.push_back(seen);
    return true;
}

bool ComposePlan::AddOver(const FrameLayer& layer, StepMaker& maker) {
    free_ = parts_;
    for (const PixelRect& area : filled_) SubtractRect(free_, area);
    if (free_ == parts_) return Add({&layer}, parts_, maker);
    if (!Join(layer, maker)) {
        covered_ = parts_;
        for (const PixelRect& area : free_) SubtractRect(covered_, area);
        if (!Add({nullptr, &layer}, covered_, maker)) return false;
    }
    return free_.empty() || Add({&layer}, free_, maker);
}

bool ComposePlan::Join(const FrameLayer& layer, StepMaker& maker) {
    // All else lies below what has the same place.
    const auto same = std::ranges::find_if(
        drawn_, [&](const Drawn& drawn) { return drawn.area == layer.destination && !drawn.isCovered; });
    const auto isBelow = [&](const Drawn& drawn) {
        return same == drawn_.end() ? Meet(drawn.area, layer.destination) : &drawn == &*same;
    };
    joins_.assign(seen_.size(), false);
    for (const Drawn& drawn : drawn_) {
        if (!isBelow(drawn)) continue;
        const bool canJoin = drawn.step != kBefore && !drawn.isCovered &&
                             layer.destination.Contains(drawn.area) &&
                             seen_[drawn.step].size() <= kMostComposed;
        if (!canJoin) return false;
        joins_[drawn.step] = true;
    }
    const bool leavesSome = std::ranges::any_of(drawn_, [&](const Drawn& drawn) {
        return drawn.step != kBefore && joins_[drawn.step] && !isBelow(drawn);
    });
    if (leavesSome) return false;
    const auto withLayer = [&](size_t step) {
        Seen seen = seen_[step];
        seen.push_back(&layer);
        return seen;
    };
    for (size_t step = 0; step < seen_.size(); ++step)
        if (joins_[step] && !maker.Describe(withLayer(step))) return false;
    for (size_t step = 0; step < seen_.size(); ++step) {
        if (!joins_[step]) continue;
        seen_[step] = withLayer(step);
        maker.Change(step, seen_[step]);
    }
    return true;
}

bool ComposePlan::FillGaps(std::span<const FrameLayer> layers, StepMaker& maker) {
    const auto holdsAll = [&](const FrameLayer& layer) {
        // Between parts of a finished picture lies what nobody shows.
        return layer.isFinished || std::ranges::all_of(layers, [&](const FrameLayer& other) {
                   return other.destination.IsEmpty() || layer.destination.Contains(other.destination);
               });
    };
    if (std::ranges::any_of(layers, holdsAll)) return true;
    lines_.clear();
    for (const FrameLayer& layer : layers)
        if (!layer.destination.IsEmpty())
            lines_.insert(lines_.end(), {layer.destination.top, layer.destination.bottom});
    std::ranges::sort(lines_);
    covered_.clear();
    for (size_t i = 1; i < lines_.size(); ++i) {
        constexpr int32_t kMost = std::numeric_limits<int32_t>::max();
        PixelRect band{kMost, lines_[i - 1], -kMost, lines_[i]};
        const auto crosses = [&](const FrameLayer& layer) {
            return !layer.destination.IsEmpty() && layer.destination.top <= band.top &&
                   layer.destination.bottom >= band.bottom;
        };
        for (const FrameLayer& layer : layers) {
            if (!crosses(layer)) continue;
            band.left = std::min(band.left, layer.destination.left);
            band.right = std::max(band.right, layer.destination.right);
        }
        if (band.IsEmpty()) continue;
        free_.assign(1, band);
        for (const FrameLayer& layer : layers)
            if (crosses(layer)) SubtractRect(free_, layer.destination);
        covered_.insert(covered_.end(), free_.begin(), free_.end());
    }
    filled_ = covered_;
    return covered_.empty() || Add({}, covered_, maker);
}

}  // namespace mmd
