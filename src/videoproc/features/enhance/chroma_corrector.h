#pragma once

#include <cstdint>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Moves chroma that bleeds over the edges of luma back to its side of the edge.
class ChromaCorrectorStage : public EnhancementStage {
public:
    explicit ChromaCorrectorStage(GpuDevice& device) : device_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Chroma; }

private:
    GpuDevice& device_;
    uint32_t level_ = 0;  ///< 0 to 10
};

}  // namespace mmd
