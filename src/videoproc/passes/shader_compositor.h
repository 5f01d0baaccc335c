#pragma once

#include "gpu/video_surface.h"
#include "videoproc/device/compose_step.h"

namespace mmd {

/// Composes by drawing. One draw shows a step in all its places.
class ShaderCompositor final : public Compositor {
public:
    explicit ShaderCompositor(MmdDeviceBase& device) : device_(device) {}

    bool Knows(const ComposeStep& step) const override;
    Status Draw(std::span<const ComposeStep> steps) override;

private:
    struct Part;

    Status WriteVertices(std::span<const std::byte> vertices);
    Status DrawPart(const Part& part);

    MmdDeviceBase& device_;
    OwnedSurface vertices_;
    uint32_t vertexCount_ = 0;
};

}  // namespace mmd
