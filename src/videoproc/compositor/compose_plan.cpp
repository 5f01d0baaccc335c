#include "videoproc/compositor/compose_plan.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <memory_resource>
#include <utility>
#include <vector>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "videoproc/compositor/region_splitter.h"

namespace mmd {
namespace {

using Areas = std::span<const PixelRect>;

constexpr const FrameLayer* kHeld = nullptr;  ///< what the target holds

/// Draws layers that are seen together. What no program knows at once takes several steps, each with as many
/// of the next layers as it can draw over what is there. False where there is no program for one of them.
bool Add(StepLayers layers, Areas areas, StepMaker& maker, std::pmr::memory_resource* memory) {
    if (layers.size() == 1 && layers[0] && maker.AddCopy(*layers[0], areas)) return true;
    if (const auto step = maker.Describe(layers)) {
        maker.Add(*step, layers, areas);
        return true;
    }
    std::pmr::vector<const FrameLayer*> part(memory);
    for (size_t next = 0; next < layers.size();) {
        part.assign(next != 0 ? 1 : 0, kHeld);
        const size_t below = part.size();
        part.insert(part.end(), layers.begin() + static_cast<ptrdiff_t>(next), layers.end());
        auto step = maker.Describe(part);
        while (!step && part.size() > below + 1) {
            part.pop_back();
            step = maker.Describe(part);
        }
        if (!step) return false;
        maker.Add(*step, part, areas);
        next += part.size() - below;
    }
    return true;
}

/// Layers by layers, as regions would have to turn with them.
bool AddOneByOne(std::span<const FrameLayer> layers, StepMaker& maker, std::pmr::memory_resource* memory) {
    return std::ranges::all_of(layers, [&](const FrameLayer& layer) {
        const bool isFirst = &layer == layers.data() || layer.IsOpaque();
        const std::array<const FrameLayer*, 2> seen{kHeld, &layer};
        return layer.destination.IsEmpty() ||
               Add(StepLayers(seen).subspan(isFirst ? 1 : 0), {&layer.destination, 1}, maker, memory);
    });
}

/// Those that are seen in several places are drawn there at once.
bool AddRegions(std::span<const FrameLayer> layers, StepMaker& maker, std::pmr::memory_resource* memory) {
    struct Group {
        std::pmr::vector<uint32_t> layers;
        std::pmr::vector<PixelRect> areas;
    };
    std::pmr::vector<Group> groups(memory);
    for (FrameRegion& region : SplitRegions(layers, memory)) {
        auto group = std::ranges::find(groups, region.layers, &Group::layers);
        if (group == groups.end())
            group =
                groups.insert(group, Group{std::move(region.layers), std::pmr::vector<PixelRect>(memory)});
        group->areas.push_back(region.area);
    }
    std::pmr::vector<const FrameLayer*> seen(memory);
    return std::ranges::all_of(groups, [&](const Group& group) {
        seen.clear();
        for (const uint32_t layer : group.layers) seen.push_back(&layers[layer]);
        return Add(seen, group.areas, maker, memory);
    });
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
    if (comeOneByOne ? !AddOneByOne(layers, maker, &memory_) : !stack_.Draw(layers, maker)) {
        steps_.Clear();
        if (comeOneByOne || !AddRegions(layers, maker, &memory_)) return {};
    }
    steps_.Join();
    return steps_.All();
}

}  // namespace mmd
