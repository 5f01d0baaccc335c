#pragma once

#include <memory>
#include <span>

#include "gpu/video_surface.h"
#include "videoproc/compositor/compose_step.h"

namespace mmd {

class LinearPlanes;

/// Composes by drawing. One draw shows a step in all its places.
class ShaderCompositor final : public Compositor {
public:
    explicit ShaderCompositor(GpuDevice& device);
    ~ShaderCompositor() override;

    bool Knows(const ComposeStep& step) const override;
    Status Draw(std::span<const ComposeStep> steps) override;

private:
    struct Part;
    struct Lists;

    Status WriteVertices();
    Status DrawPart(const Part& part, LinearPlanes& linear);

    GpuDevice& device_;
    OwnedSurface vertices_;
    const std::unique_ptr<Lists> lists_;  ///< of the steps at hand. The next ones take their memory
};

}  // namespace mmd
