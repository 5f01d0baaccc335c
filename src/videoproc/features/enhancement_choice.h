#pragma once

namespace mmd {

class FeatureSettings;
class VideoSurface;

/// Which features improve a picture on its way to the target.
struct EnhancementChoice {
    /// Compression artefacts that are removed by the stages in `enhance/holistic`.
    struct Adaptation {
        bool removesBlocks = false;
        bool removesMosquitoNoise = false;
        bool removesFalseContours = false;  ///< banding
    };

    bool denoisesOverTime = false;  ///< `MotionDenoiseStage`
    Adaptation adaptation{};
    bool remapsChroma = false;             ///< makes colours vivid by a table: `ChromaRemapper`
    bool enhancesColor = false;            ///< the same by hue, on newer GPUs: `ColorEnhancer`
    bool reducesMosquitoNoise = false;     ///< by kernels: `MosquitoNoiseReducer`
    bool correctsChroma = false;           ///< where it bleeds over edges: `ChromaCorrectorStage`
    bool enhancesDetail = false;           ///< `DetailEnhancer` or `DrawnDetailEnhancer`
    bool enhancesDetailByKernels = false;  ///< `DetailEnhancer`
    bool adjustsContrast = false;          ///< `ContrastStage`
    bool adjustsGamma = false;
    bool steadies = false;  ///< stabilises: `StabilizationStage`

    // Artefacts that `DrawnDetailEnhancer` removes before it sharpens, where GPUs lack `adaptation`.
    bool removesBlocksFirst = false;
    bool removesMosquitoNoiseFirst = false;
};

/// Returns what may run now on a picture that is shown on this target. Developers can override each choice.
EnhancementChoice ChooseEnhancements(const FeatureSettings& settings, VideoSurface& picture,
                                     VideoSurface& target);

}  // namespace mmd
