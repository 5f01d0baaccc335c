#include "videoproc/features/enhance/chroma_corrector.h"

#include "gpu/instruments/perf_scope.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"

namespace mmd {

/// Reads how strongly to correct chroma. Returns false if the user wants none, or the GPU lacks the shader.
bool ChromaCorrectorStage::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    level_ = features.TweakOr("ChromaCorrectorLevel",
                              static_cast<uint32_t>(features.Strengths().chromaCorrection / 10));  // 0 to 10
    return request.choice.correctsChroma && level_ != 0 && features.HasShaders({Shader::CorrectChroma});
}

Status ChromaCorrectorStage::Run(const EnhancementStep& step) {
    const PerfScope section(device_, perf_section::kCorrectChroma);
    const HwSurface &chroma = *FindPlane(step.from, 1), &newChroma = *FindPlane(step.to, 1);
    return CorrectChroma(newChroma, *step.from.MainPlane(), chroma,
                         FindPlanePart(chroma, newChroma, step.area), level_);
}

}  // namespace mmd
