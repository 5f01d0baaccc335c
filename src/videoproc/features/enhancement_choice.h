#pragma once

namespace mmd {

class FeatureSettings;
class VideoSurface;

/// What improves a picture on its way to the target.
struct EnhancementChoice {
    /// Artefacts of compression that are found by what the whole picture looks like.
    struct Adaptation {
        bool removesBlocks = false;
        bool removesMosquitoNoise = false;
        bool removesFalseContours = false;
    };

    bool denoisesOverTime = false;  ///< by shaders, after the frame was made
    Adaptation adaptation{};
    bool remapsChroma = false;          ///< colours by a table, on GPUs without `enhancesColor`
    bool enhancesColor = false;         ///< colours by hue
    bool reducesMosquitoNoise = false;  ///< by kernels
    bool correctsChroma = false;
    bool enhancesDetail = false;
    bool enhancesDetailByKernels = false;  ///< how, if `enhancesDetail`
    bool adjustsContrast = false;
    bool adjustsGamma = false;
    bool steadies = false;

    // What `enhancesDetail` cleans before, on GPUs without `adaptation`.
    bool removesBlocksFirst = false;
    bool removesMosquitoNoiseFirst = false;
};

/// What may run now on a picture that is shown on this target.
EnhancementChoice ChooseEnhancements(const FeatureSettings& settings, VideoSurface& picture,
                                     VideoSurface& target);

}  // namespace mmd
