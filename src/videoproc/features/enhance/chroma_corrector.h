#pragma once

#include <cstdint>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Colours that run over the edges of things go back.
class ChromaCorrectorStage : public EnhancementStage {
public:
    explicit ChromaCorrectorStage(GpuDevice& device) : device_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Chroma; }

private:
    GpuDevice& device_;
    uint32_t level_ = 0;
};

}  // namespace mmd
