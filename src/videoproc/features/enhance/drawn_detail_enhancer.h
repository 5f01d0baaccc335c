#pragma once

#include <optional>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// What is cleaned before details are made to stand out.
struct ArtefactSettings {
    bool removesRinging = false;
    bool removesBlocks = false;
    float ringing = 0;  ///< how much of it, 0 to 1
    float blocks = 0;
};

/// The numbers that the programs work with.
struct ArtefactWeights {
    float width = 0;      ///< differences that count
    float edge = 0;       ///< steps that ring
    float ringing = 0;    ///< steps that are ringing
    float sharpness = 0;  ///< what the small picture keeps
    float smoothing = 0.67f;
    float blockLimit = 0;   ///< the largest step between blocks that goes
    float ringingPart = 1;  ///< 0 without that work
    float blockPart = 1;
    float ringingOffset = 0;
    float blockOffset = 0;
};
ArtefactWeights FindArtefactWeights(const ArtefactSettings& settings);

// The steps that clean luma, each from a whole plane to another.

/// Half the size. Steps below `ringing` beside those above `edge` are smoothed.
Status HalveLuma(GpuDevice& device, const HwSurface& target, const HwSurface& source, float edge,
                 float ringing);
Status SmoothHalfLuma(GpuDevice& device, const HwSurface& target, const HwSurface& source, float sharpness,
                      float smoothing);
/// A number for each coded block: how much it stands out from its neighbours.
Status FindBlockSteps(GpuDevice& device, const HwSurface& target, const HwSurface& source);
Status LimitBlockSteps(GpuDevice& device, const HwSurface& target, const HwSurface& steps, float limit);
struct SmallLuma {
    const HwSurface& source;
    const HwSurface& half;
    const HwSurface& blockLimits;
};
/// Differences up to `leastWidth` and from `width` on hardly count; then come the part of the half-size
/// picture with its offset, a number without use, and the same for blocks.
struct SmallLumaWeights {
    float leastWidth;
    float width;
    float ringingPart;
    float ringingOffset;
    float unused;
    float blockPart;
    float blockOffset;
};
Status JoinSmallLuma(GpuDevice& device, const HwSurface& target, const SmallLuma& planes,
                     const SmallLumaWeights& weights);

/// Draws details stronger, by `strength` from 0 to 4, with one of two programs of the same effect.
Status DrawDetail(GpuDevice& device, const HwSurface& target, const HwSurface& source,
                  const SurfaceRect& area, float strength, bool isOldProgram = true);

/// Detail enhancement by drawing. Before it, it may take away what compression left.
class DrawnDetailEnhancer final : public EnhancementStage {
public:
    explicit DrawnDetailEnhancer(GpuDevice& device) : device_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    /// `detail` is 0 to 1; empty for none.
    void Use(std::optional<float> detail, const ArtefactSettings& artefacts);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    /// Luma without artefacts.
    Status Clean(const HwSurface& target, const HwSurface& source);

    GpuDevice& device_;
    std::optional<float> detail_;
    ArtefactSettings artefacts_;
    ArtefactWeights weights_;
    OwnedSurface clean_;
    OwnedSurface filled_;  ///< with whole words
    OwnedSurface half_;    ///< luma of half the size
    OwnedSurface smoothHalf_;
    OwnedSurface blockSteps_;  ///< a number for each coded block
    OwnedSurface blockLimits_;
};

}  // namespace mmd
