#pragma once

#include <optional>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Which artefacts are removed: ringing, or mosquito noise, around edges, and blocking between coded blocks.
struct ArtefactSettings {
    bool removesRinging = false;
    bool removesBlocks = false;
    float ringing = 0;  ///< strength, 0 to 1
    float blocks = 0;   ///< strength, 0 to 1
};

/// The same as numbers for the shaders. Luma goes from 0 to 1. Only developers' tools set the offsets.
struct ArtefactWeights {
    float width = 0;          ///< how slowly larger differences to the smoothed picture count less
    float edge = 0;           ///< a range of luma that is an edge, around which there may be ringing
    float ringing = 0;        ///< differences up to this are ringing if they lie around an edge
    float sharpness = 0;      ///< lowers `smoothing`
    float smoothing = 0.67f;  ///< of the half-size picture
    float blockLimit = 0;     ///< the largest step between blocks that is removed
    float ringingPart = 1;    ///< 0 leaves ringing alone
    float blockPart = 1;      ///< 0 leaves blocking alone
    float ringingOffset = 0;
    float blockOffset = 0;
};
ArtefactWeights FindArtefactWeights(const ArtefactSettings& settings);

// The passes that remove artefacts. Each draws a whole plane.

/// Downscales luma 2:1. Around edges, with a range above `edge`, differences up to `ringing` are smoothed.
Status HalveLuma(GpuDevice& device, const HwSurface& target, const HwSurface& source, float edge,
                 float ringing);
/// Smooths what `HalveLuma` has drawn, more the higher `smoothing` is, and less the higher `sharpness` is.
Status SmoothHalfLuma(GpuDevice& device, const HwSurface& target, const HwSurface& source, float sharpness,
                      float smoothing);
/// Draws how much larger the steps at the edges of each coded block, of 8 by 8 pixels, are than those inside.
Status FindBlockSteps(GpuDevice& device, const HwSurface& target, const HwSurface& source);
/// Limits these numbers, so that real edges between blocks aren't removed.
Status LimitBlockSteps(GpuDevice& device, const HwSurface& target, const HwSurface& steps, float limit);
struct SmallLuma {
    const HwSurface& source;
    const HwSurface& half;         ///< from `SmoothHalfLuma`
    const HwSurface& blockLimits;  ///< from `LimitBlockSteps`
};
/// What `JoinSmallLuma` tells its shader. The members are those of `ArtefactWeights`, but for two.
struct SmallLumaWeights {
    float leastWidth;  ///< with a `width` up to this, no difference to the smoothed picture counts
    float width;
    float ringingPart;
    float ringingOffset;
    float unused;  ///< has no known effect
    float blockPart;
    float blockOffset;
};
/// Draws luma without artefacts: nearer to the half-size picture around edges, and with limited block steps.
Status JoinSmallLuma(GpuDevice& device, const HwSurface& target, const SmallLuma& planes,
                     const SmallLumaWeights& weights);

/// Draws luma sharpened, by `strength` from 0 to 4. There are two shaders with the same effect: the old one,
/// which gets the size of a texel, and a newer one, which only tools run.
Status DrawDetail(GpuDevice& device, const HwSurface& target, const HwSurface& source,
                  const SurfaceRect& area, float strength, bool isOldProgram = true);

/// Sharpens luma by shaders, on GPUs that don't have the kernels of `DetailEnhancer`. Before that, it can
/// remove compression artefacts, which would be sharpened, too.
class DrawnDetailEnhancer final : public EnhancementStage {
public:
    explicit DrawnDetailEnhancer(GpuDevice& device) : device_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    /// `detail` is how much `Run` sharpens, 0 to 1; empty for not at all.
    void Use(std::optional<float> detail, const ArtefactSettings& artefacts);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    Status Clean(const HwSurface& target, const HwSurface& source);

    GpuDevice& device_;
    std::optional<float> detail_;  ///< as `Use` takes it
    ArtefactSettings artefacts_;
    ArtefactWeights weights_;
    OwnedSurface clean_;        ///< luma without artefacts
    OwnedSurface filled_;       ///< luma, extended to the whole words that the shader reads
    OwnedSurface half_;         ///< from `HalveLuma`
    OwnedSurface smoothHalf_;   ///< from `SmoothHalfLuma`
    OwnedSurface blockSteps_;   ///< from `FindBlockSteps`
    OwnedSurface blockLimits_;  ///< from `LimitBlockSteps`
};

}  // namespace mmd
