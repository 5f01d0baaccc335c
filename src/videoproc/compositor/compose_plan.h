#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "services/fixed_list.h"
#include "videoproc/compositor/layer.h"
#include "videoproc/compositor/step_maker.h"

namespace mmd {

/// Lays the layers of a frame over each other one by one, each as a whole: what others hide of it is left out
/// only where that is much. Layers above that hide nothing are drawn at once with all that lies below them,
/// if they cover it. The next frame finds its memory here.
class ComposePlan {
public:
    /// The steps last until the next frame's. None if there is no program for one of the layers.
    std::span<const ComposeStep> Make(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                      const Compositor& compositor);

private:
    using Parts = std::vector<PixelRect>;
    /// The layers that a step draws.
    using Seen = FixedList<const FrameLayer*, kMostComposed + 1>;
    /// Where something has been drawn. Null for what the target held before.
    struct Drawn {
        PixelRect area{};
        size_t step = 0;
        bool isCovered = false;  ///< by some of a later step
    };
    static constexpr size_t kBefore = ~size_t{0};

    /// Over what the target holds. Turned layers can't come together with others.
    bool DrawOneByOne(std::span<const FrameLayer> layers, StepMaker& maker);
    bool Draw(std::span<const FrameLayer> layers, StepMaker& maker);
    bool Add(const Seen& seen, const Parts& areas, StepMaker& maker);
    /// Draws the layer in its parts that can be seen.
    bool AddOver(const FrameLayer& layer, StepMaker& maker);
    /// Has the steps below the layer draw it, too. False if they can't.
    bool Join(const FrameLayer& layer, StepMaker& maker);
    /// Between layers that lie apart it is black.
    bool FillGaps(std::span<const FrameLayer> layers, StepMaker& maker);

    ComposeSteps steps_;
    std::vector<Drawn> drawn_;
    std::vector<Seen> seen_;   ///< by step
    std::vector<bool> joins_;  ///< by step: whether it is to draw a layer, too
    Parts filled_;             ///< all that has been drawn, by whole parts of layers
    Parts parts_, free_, covered_;
    std::vector<int32_t> lines_;
};

}  // namespace mmd
