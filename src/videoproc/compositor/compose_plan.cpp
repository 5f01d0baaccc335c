#include "videoproc/compositor/compose_plan.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <limits>
#include <utility>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {
namespace {

bool Intersects(const PixelRect& first, const PixelRect& second) {
    return !Intersect(first, second).IsEmpty();
}

/// Finds the parts of a layer that no opaque layer above hides. Small hidden parts count as visible, as
/// drawing them costs less than dividing the area, but never below what the target already holds.
void FindVisible(std::vector<PixelRect>& parts, std::span<const FrameLayer> layers, size_t index,
                 const StepMaker& maker) {
    parts.assign(1, layers[index].destination);
    std::erase_if(parts, std::mem_fn(&PixelRect::IsEmpty));
    for (const FrameLayer& above : layers.subspan(index + 1))
        if (above.IsOpaque())
            SubtractRect(parts, above.destination,
                         above.surface == &maker.Output().target ? 0 : kRegionCostInPixels);
}

}  // namespace

/// Plans few steps of several layers each or, for rotated layers and by a developer's setting, one for each.
std::span<const ComposeStep> ComposePlan::Make(std::span<const FrameLayer> layers,
                                               const ComposeOutput& output, const Compositor& compositor) {
    const bool isAnyRotated =
        std::ranges::any_of(layers, [](const FrameLayer& layer) { return layer.rotation != 0; });
    const Settings& settings = SettingsOf(output.target.Device());
    const bool drawsOneByOne =
        layers.size() == 1 || isAnyRotated || settings.GetValue(Setting::VForcePCOMMultipass) == 1;
    StepMaker maker(output, compositor, steps_);
    steps_.Clear();
    drawn_.clear();
    stacks_.clear();
    if (!(drawsOneByOne ? PlanOneByOne(layers, maker) : PlanTogether(layers, maker))) return {};
    steps_.Merge();
    return steps_.All();
}

/// Adds a step for each layer, as rotated ones need it: programs rotate all inputs of a step alike.
bool ComposePlan::PlanOneByOne(std::span<const FrameLayer> layers, StepMaker& maker) {
    for (size_t i = 0; i < layers.size(); ++i) {
        const FrameLayer& layer = layers[i];
        FindVisible(parts_, layers, i, maker);
        if (parts_.empty()) continue;
        const bool ignoresTarget = i == 0 || layer.IsOpaque();  // else it is blended with that (null)
        if (!Add(ignoresTarget ? Stack{&layer} : Stack{nullptr, &layer}, parts_, maker)) return false;
    }
    return true;
}

/// Adds steps that each draw several layers which lie over each other, where a program can.
bool ComposePlan::PlanTogether(std::span<const FrameLayer> layers, StepMaker& maker) {
    filled_.clear();
    if (!FillGaps(layers, maker)) return false;
    for (size_t i = 0; i < layers.size(); ++i) {
        const FrameLayer& layer = layers[i];
        FindVisible(parts_, layers, i, maker);
        if (parts_.empty()) continue;
        if (maker.IsOnTarget(layer))
            for (const PixelRect& part : parts_) drawn_.push_back({part, kInTarget});
        else if (!(layer.IsOpaque() ? Add({&layer}, parts_, maker) : AddTranslucent(layer, maker)))
            return false;
        filled_.insert(filled_.end(), parts_.begin(), parts_.end());
    }
    // Layers that the target holds already come last, as copies onto themselves. The caller skips these, but
    // an empty list would mean that no program can draw the frame.
    for (const FrameLayer& layer : layers)
        if (maker.IsOnTarget(layer)) maker.AddCopy(layer, {&layer.destination, 1});
    return true;
}

/// Adds a step that draws the stack, and flags earlier areas that it covers. Fails if no program can draw it.
bool ComposePlan::Add(const Stack& stack, const Parts& areas, StepMaker& maker) {
    PixelRect around = areas[0];
    for (const PixelRect& area : areas) around = mmd::Join(around, area);
    for (Drawn& below : drawn_)
        below.isCovered =
            below.isCovered ||
            (Intersects(around, below.area) &&
             std::ranges::any_of(areas, [&](const PixelRect& area) { return Intersects(area, below.area); }));
    if (stack.size() == 1 && stack[0]) {
        if (!maker.AddSingle(*stack[0], areas)) return false;
    } else {
        auto step = maker.Describe(stack);
        if (!step) return false;
        maker.Add(std::move(*step), stack, areas);
    }
    for (const PixelRect& area : areas) drawn_.push_back({area, stacks_.size()});
    stacks_.push_back(stack);
    return true;
}

/// Adds a translucent layer's visible parts. Over other layers, the steps of these also draw it, if they can,
/// or else a new step blends it with what the target holds. Where nothing lies below, a step draws it alone.
bool ComposePlan::AddTranslucent(const FrameLayer& layer, StepMaker& maker) {
    uncovered_ = parts_;
    for (const PixelRect& area : filled_) SubtractRect(uncovered_, area);
    if (uncovered_ == parts_) return Add({&layer}, parts_, maker);
    if (!Merge(layer, maker)) {
        covered_ = parts_;
        for (const PixelRect& area : uncovered_) SubtractRect(covered_, area);
        if (!Add({/*target*/ nullptr, &layer}, covered_, maker)) return false;
    }
    return uncovered_.empty() || Add({&layer}, uncovered_, maker);
}

/// Lets the steps below the layer draw it, too. That saves reading and writing the target again. False if any
/// of them can't: it would draw too many layers, or has areas outside of the layer.
bool ComposePlan::Merge(const FrameLayer& layer, StepMaker& maker) {
    // Usually, all areas that the layer intersects lie below it. But if a step has drawn exactly the layer's
    // area, and no later one has drawn there, only that one counts: it has drawn over all others.
    const auto topmost = std::ranges::find_if(
        drawn_, [&](const Drawn& drawn) { return drawn.area == layer.destination && !drawn.isCovered; });
    const auto isBelow = [&](const Drawn& drawn) {
        return topmost == drawn_.end() ? Intersects(drawn.area, layer.destination) : &drawn == &*topmost;
    };
    merges_.assign(stacks_.size(), false);
    for (const Drawn& drawn : drawn_) {
        if (!isBelow(drawn)) continue;
        const bool canMerge = drawn.step != kInTarget && !drawn.isCovered &&
                              layer.destination.Contains(drawn.area) &&
                              stacks_[drawn.step].size() <= kMostComposed;  // takes another
        if (!canMerge) return false;
        merges_[drawn.step] = true;
    }
    // A step's areas all show the same layers, so this one has to lie over all of them.
    const bool isPartial = std::ranges::any_of(drawn_, [&](const Drawn& drawn) {
        return drawn.step != kInTarget && merges_[drawn.step] && !isBelow(drawn);
    });
    if (isPartial) return false;
    const auto withLayer = [&](size_t step) {
        Stack stack = stacks_[step];
        stack.push_back(&layer);
        return stack;
    };
    for (size_t step = 0; step < stacks_.size(); ++step)
        if (merges_[step] && !maker.Describe(withLayer(step))) return false;
    for (size_t step = 0; step < stacks_.size(); ++step) {
        if (!merges_[step]) continue;
        stacks_[step] = withLayer(step);
        maker.Change(step, stacks_[step]);
    }
    return true;
}

/// Fills the space between layers with black: in each band of lines with the same layers, from the leftmost
/// to the rightmost. There is none if one layer contains all others. On the canvas of `SubsampledComposer`,
/// which has layers with `isFromTarget`, nothing reads that space.
bool ComposePlan::FillGaps(std::span<const FrameLayer> layers, StepMaker& maker) {
    const auto holdsAll = [&](const FrameLayer& layer) {
        return layer.isFromTarget || std::ranges::all_of(layers, [&](const FrameLayer& other) {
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
        uncovered_.assign(1, band);
        for (const FrameLayer& layer : layers)
            if (crosses(layer)) SubtractRect(uncovered_, layer.destination);
        covered_.insert(covered_.end(), uncovered_.begin(), uncovered_.end());
    }
    filled_ = covered_;
    return covered_.empty() || Add({}, covered_, maker);  // a step without layers draws black
}

}  // namespace mmd
