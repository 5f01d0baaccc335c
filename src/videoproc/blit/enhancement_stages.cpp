
#include "videoproc/features/enhance/chroma_corrector.h"
#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/color_enhancer.h"
#include "videoproc/features/enhance/contrast/contrast_stage.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/drawn_detail_enhancer.h"
#include "videoproc/features/enhance/holistic/block_smoother.h"
#include "videoproc/features/enhance/holistic/contour_smoother.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/stabilize/motion_denoise_stage.h"
#include "videoproc/features/stabilize/stabilization_stage.h"

namespace mmd {
namespace {

template <typename... Stages>
struct StageList {
    static EnhancementStages Make(GpuDevice& device) {
        EnhancementStages stages;
        (stages.push_back(std::make_unique<Stages>(device)), ...);
        return stages;
    }
    static bool IsAnyWanted(const FeatureSettings& settings) { return (Stages::IsWanted(settings) || ...); }
};

using AllStages =
    StageList<MotionDenoiseStage, ChromaRemapper, ColorEnhancer, BlockSmoother, EdgeNoiseRemover,
              ContourSmoother, MosquitoNoiseReducer, ChromaCorrectorStage, DetailEnhancer,
              DrawnDetailEnhancer, ContrastStage, StabilizationStage, SteadyGammaStage>;

}  // namespace

EnhancementStages MakeEnhancementStages(GpuDevice& device) { return AllStages::Make(device); }

bool IsAnyStageWanted(const FeatureSettings& settings) { return AllStages::IsAnyWanted(settings); }

}  // namespace mmd
