/*
 * Builds the list of enhancement stages for one device: a variadic helper makes each stage type on
 * the heap, hands all of them the same device and returns the list by value.
 */
#include <utility>

#include "videoproc/device/hostvp/enhancement_pipeline.h"
#include "videoproc/features/enhance/chroma_corrector.h"
#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/colour_stage.h"
#include "videoproc/features/enhance/contrast_stage.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/holistic/adaptation_stage.h"
#include "videoproc/features/enhance/legacy_detail_enhancer.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/stabilise/motion_denoise_stage.h"
#include "videoproc/features/stabilise/stabilisation_stage.h"

namespace mmd {
namespace {

template <typename... Stages>
EnhancementStages Make(MmdDeviceBase& device) {
    EnhancementStages stages;
    (stages.push_back(std::make_unique<Stages>(device)), ...);
    return stages;
}

}  // namespace

EnhancementStages MakeEnhancementStages(MmdDeviceBase& device) {
    // The order of these types is the order of the list, since a fold over the comma operator runs
    // from left to right: MotionDenoiseStage is at index 0 and StabilisationStage at the end.
    return Make<MotionDenoiseStage, ChromaRemapper, ColourStage, AdaptationStageForBlocks,
                AdaptationStageForNoise, AdaptationStageForContours, MosquitoNoiseReducer,
                ChromaCorrectorStage, DetailEnhancer, LegacyDetailEnhancer, ContrastStage,
                StabilisationStage>(device);
}

}  // namespace mmd
