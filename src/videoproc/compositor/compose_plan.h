#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "services/fixed_list.h"
#include "videoproc/compositor/layer.h"
#include "videoproc/compositor/step_maker.h"

namespace mmd {

/// Plans the steps that draw a frame's layers, the lowest first. A step blends several pictures and writes
/// the target once, so few are best: translucent layers join the step of those below, if a program can, and
/// parts that opaque layers hide are left out. Keeps its memory for the next frame.
class ComposePlan {
public:
    /// Returns the steps, valid until the next call. Empty if no program can draw one of the layers.
    std::span<const ComposeStep> Make(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                      const Compositor& compositor);

private:
    using Parts = std::vector<PixelRect>;
    /// The layers that a step draws, the lowest first. Null is what the target holds.
    using Stack = FixedList<const FrameLayer*, kMostComposed + 1>;
    /// An area that has been drawn, and by which step. `kInTarget`: by none, as the target holds it already.
    struct Drawn {
        PixelRect area{};
        size_t step = 0;
        bool isCovered = false;  ///< a later step has drawn over some of it
    };
    static constexpr size_t kInTarget = ~size_t{0};

    bool PlanOneByOne(std::span<const FrameLayer> layers, StepMaker& maker);
    bool PlanTogether(std::span<const FrameLayer> layers, StepMaker& maker);
    bool Add(const Stack& stack, const Parts& areas, StepMaker& maker);
    bool AddTranslucent(const FrameLayer& layer, StepMaker& maker);
    bool Merge(const FrameLayer& layer, StepMaker& maker);
    bool FillGaps(std::span<const FrameLayer> layers, StepMaker& maker);

    ComposeSteps steps_;
    std::vector<Drawn> drawn_;
    std::vector<Stack> stacks_;          ///< by step
    std::vector<bool> merges_;           ///< by step: whether `Merge` lets it draw the current layer, too
    Parts filled_;                       ///< all areas drawn so far
    Parts parts_, uncovered_, covered_;  ///< of the current layer: visible parts; over nothing; over others
    std::vector<int32_t> lines_;         ///< for `FillGaps`: where layers begin and end
};

}  // namespace mmd
