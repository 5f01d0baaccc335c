/*
 * Builds the chain of same-size picture improvements for a device, and tells from the settings
 * whether that chain has any work. The two functions share no state, so the list of stages and the
 * list of features have to be kept in step by hand.
 */
#include "videoproc/features/enhance/chroma_corrector.h"
#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/color_enhancer.h"
#include "videoproc/features/enhance/contrast/contrast_stage.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/drawn_detail_enhancer.h"
#include "videoproc/features/enhance/holistic/debander.h"
#include "videoproc/features/enhance/holistic/deblocker.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhancement_pipeline.h"
#include "videoproc/features/stabilize/motion_denoise_stage.h"
#include "videoproc/features/stabilize/stabilization_stage.h"

namespace mmd {
namespace {

// The caller names only the stage types; each must be constructible from a `GpuDevice&`.
template <typename... Stages>
EnhancementStages Make(GpuDevice& device) {
    // The fold over the comma runs from left to right, so the stages keep the order of the
    // template arguments. Owning pointers can't be copied out of an initializer list, hence one
    // `push_back` for each.
    EnhancementStages stages;
    (stages.push_back(std::make_unique<Stages>(device)), ...);
    return stages;
}

}  // namespace

/// Makes the features that improve a picture in its own size, in the order in which they run.
EnhancementStages MakeEnhancementStages(GpuDevice& device) {
    // Moving a name here changes which stages work on the results of others.
    return Make<MotionDenoiseStage, ChromaRemapper, ColorEnhancer, Deblocker, EdgeNoiseRemover, Debander,
                MosquitoNoiseReducer, ChromaCorrectorStage, DetailEnhancer, DrawnDetailEnhancer,
                ContrastStage, StabilizationStage, SteadyGammaStage>(device);
}

/// Whether any feature is on that the stages above implement.
bool IsAnyStageWanted(const FeatureSettings& settings) {
    using enum VqFeature;
    // Chroma correction is switched by the strengths and not by a feature in the list, so it is
    // tested apart: it alone makes the result true.
    return settings.Strengths().correctsChroma ||
           settings.HasAnyOf({Denoise, ColorVibrance, FleshtoneEnhance, TrueWhite, BlueStretch, ColorStretch,
                              DeBlock, ComprArtifRemov, MosquitoNR, FalseContour, DetailEnhance,
                              DynamicContrast, CameraShake});
}

}  // namespace mmd
