#pragma once

#include <span>
#include <vector>

#include "services/pool_memory.h"
#include "videoproc/compositor/layer_stack.h"
#include "videoproc/compositor/step_maker.h"

namespace mmd {

/// How the layers of a frame are drawn. The next frame finds its memory here.
class ComposePlan {
public:
    /// What no program draws at once takes several steps. They last until the next frame's.
    std::span<const ComposeStep> Make(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                      const Compositor& compositor);

private:
    /// For targets on which nothing blends: layers meet on the intermediate surface, and only what is mixed
    /// there goes on to the target. The rest keeps its codes. False where the lowest layer doesn't lie under
    /// all others.
    bool MeetOnPixels(std::span<const FrameLayer> layers, StepMaker& maker, const Compositor& compositor,
                      bool comeOneByOne);
    /// Draws what is mixed to the intermediate surface.
    bool DrawOnPixels(std::span<const FrameLayer> layers, const StepMaker& maker,
                      const Compositor& compositor, bool comeOneByOne);

    ComposeSteps steps_;
    LayerStack stack_;
    std::vector<PixelRect> parts_, mixed_;
    std::vector<FrameLayer> met_;
    PoolMemory memory_;  ///< of all lists that go before the frame is made
};

}  // namespace mmd
