#pragma once

#include <span>

#include "videoproc/compositor/layer_stack.h"
#include "videoproc/compositor/step_maker.h"

namespace mmd {

/// How the layers of a frame are drawn. The next frame finds its memory here.
class ComposePlan {
public:
    /// What no program draws at once takes several steps. They last until the next frame's. None if there is
    /// no program for one of the layers.
    std::span<const ComposeStep> Make(std::span<const FrameLayer> layers, const ComposeOutput& output,
                                      const Compositor& compositor);

private:
    ComposeSteps steps_;
    LayerStack stack_;
};

}  // namespace mmd
