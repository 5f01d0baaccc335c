#pragma once

#include <memory>
#include <span>

#include "gpu/video_surface.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

class LinearPlanes;

/// Composes with pixel shaders, which take rectangles with texture coordinates for each picture. A draw
/// covers all regions of a step, if these write the same components.
class ShaderCompositor final : public Compositor {
public:
    explicit ShaderCompositor(GpuDevice& device);
    ~ShaderCompositor() override;

    bool Supports(const ComposeStep& step) const override;
    Status Draw(std::span<const ComposeStep> steps) override;

private:
    struct Part;
    struct Lists;

    Status WriteVertices();
    Status DrawPart(const Part& part, LinearPlanes& linear);

    GpuDevice& device_;
    OwnedSurface vertices_;               ///< from `WriteVertices`
    const std::unique_ptr<Lists> lists_;  ///< of the current steps; kept for its memory
};

}  // namespace mmd
