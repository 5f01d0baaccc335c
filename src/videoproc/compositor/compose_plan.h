#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "services/fixed_list.h"
#include "videoproc/compositor/layer.h"
#include "videoproc/compositor/step_maker.h"

namespace mmd {

/// Plans how to draw the layers of a frame, from the lowest up. Leaves out hidden parts only where that saves
/// much. Translucent layers are merged into the steps below, if they cover these. Memory is kept for the next
/// frame.
class ComposePlan {
public:
    /// The steps are valid until the next call. Empty if no program can draw one of the layers.
    std::span<const ComposeStep> Make(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                      const Compositor& compositor);

private:
    using Parts = std::vector<PixelRect>;
    /// The layers that a step draws.
    using Stack = FixedList<const FrameLayer*, kMostComposed + 1>;
    /// An area that has been drawn, and by which step. The target's content is `kInTarget`.
    struct Drawn {
        PixelRect area{};
        size_t step = 0;
        bool isCovered = false;  ///< a later step has drawn over some of it
    };
    static constexpr size_t kInTarget = ~size_t{0};

    bool DrawOneByOne(std::span<const FrameLayer> layers, StepMaker& maker);
    bool Draw(std::span<const FrameLayer> layers, StepMaker& maker);
    bool Add(const Stack& stack, const Parts& areas, StepMaker& maker);
    bool AddTranslucent(const FrameLayer& layer, StepMaker& maker);
    bool Merge(const FrameLayer& layer, StepMaker& maker);
    bool FillGaps(std::span<const FrameLayer> layers, StepMaker& maker);

    ComposeSteps steps_;
    std::vector<Drawn> drawn_;
    std::vector<Stack> stacks_;  ///< by step
    std::vector<bool> merges_;   ///< by step: whether a layer is merged into it
    Parts filled_;               ///< all areas drawn so far, in whole parts of layers
    Parts parts_, uncovered_, covered_;
    std::vector<int32_t> lines_;
};

}  // namespace mmd
