#include "videoproc/compositor/compose_plan.h"

#include <algorithm>
#include <array>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// Layers by layers, over what the target holds. Turned ones can't come together with others.
bool DrawOneByOne(std::span<const FrameLayer> layers, StepMaker& maker) {
    return std::ranges::all_of(layers, [&](const FrameLayer& layer) {
        const std::span areas(&layer.destination, 1);
        if (layer.destination.IsEmpty()) return true;
        if (&layer == layers.data() || layer.IsOpaque()) return maker.AddAlone(layer, areas);
        const std::array<const FrameLayer*, 2> seen{nullptr, &layer};
        const auto step = maker.Describe(seen);
        if (step) maker.Add(*step, seen, areas);
        return step.has_value();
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
    if (!(comeOneByOne ? DrawOneByOne(layers, maker) : stack_.Draw(layers, maker))) return {};
    steps_.Join();
    return steps_.All();
}

}  // namespace mmd
