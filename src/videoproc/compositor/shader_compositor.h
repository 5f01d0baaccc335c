#pragma once

#include <memory>
#include <span>

#include "gpu/video_surface.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

class LinearPlanes;

/// Composes with pixel shaders. One draw call covers all regions of a step that write the same components.
class ShaderCompositor final : public Compositor {
public:
    explicit ShaderCompositor(GpuDevice& device);
    ~ShaderCompositor() override;

    bool Supports(const ComposeStep& step) const override;
    Status Draw(std::span<const ComposeStep> steps) override;

private:
    struct DrawCall;
    struct Lists;

    Status WriteVertices();
    Status RunDraw(const DrawCall& draw, LinearPlanes& linear);

    GpuDevice& device_;
    OwnedSurface vertices_;               ///< from `WriteVertices`
    const std::unique_ptr<Lists> lists_;  ///< of the current steps; kept for its memory
};

}  // namespace mmd
