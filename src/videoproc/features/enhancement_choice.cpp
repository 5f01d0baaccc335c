#include "videoproc/features/enhancement_choice.h"

#include "gpu/picture_flags.h"
#include "videoproc/features/feature_settings.h"

namespace mmd {
namespace {

/// Chroma is corrected up to standard definition and above full HD. Between them it isn't worth the time.
bool IsChromaWorthIt(const VideoSurface& picture) {
    constexpr uint32_t kSmall = 768 * 576, kLarge = 1920 * 1088;
    const uint32_t pixels = picture.GetWidth() * picture.GetHeight();
    return pixels <= kSmall || pixels > kLarge;
}

/// Whether the picture gets the display's gamma here, not with RGB conversion, composition, or by the host.
bool TakesGamma(VideoSurface& target) {
    constexpr size_t kHostRecord = 7;  // of the surface's private data; set if the host applies the gamma
    return !IsRgb(target.GetFormat()) && !IsComposed(target) && target.Blobs().Blob(kHostRecord).empty();
}

/// Chooses how blocking and mosquito noise are removed: by stages for newer GPUs, or before sharpening.
void ChooseCleaning(const FeatureSettings& settings, EnhancementChoice& choice) {
    using enum VqFeature;
    const bool deblocks = settings.IsOn(DeBlock),
               hasMosquitoNoise = settings.IsOn(MosquitoNR, ArtefactModes::kByContent);
    if (!settings.TweakOr("AdaptsToContent", settings.HasNewPrograms())) {
        choice.removesBlocksFirst = deblocks;
        choice.removesMosquitoNoiseFirst = hasMosquitoNoise;
        return;
    }
    choice.removesBlocksFirst = settings.TweakOr("RemovesBlocksFirst", false);
    choice.removesMosquitoNoiseFirst = settings.TweakOr("RemovesMosquitoNoiseFirst", false);
    // `ComprArtifRemov` runs in the stage for mosquito noise, too: it finds upscaled video, and filters that.
    const bool findsArtefacts =
        settings.IsOn(ComprArtifRemov) || settings.TweakOr("RemovesCompressionArtefacts", false);
    choice.adaptation.removesBlocks =
        settings.TweakOr("RemovesBlocks", deblocks) && !choice.removesBlocksFirst;
    choice.adaptation.removesMosquitoNoise =
        (settings.TweakOr("RemovesMosquitoNoise", hasMosquitoNoise) || findsArtefacts) &&
        !choice.removesMosquitoNoiseFirst;
}

/// Chooses how colours are enhanced: by hue on newer GPUs, else by a table, which can't stretch them.
void ChooseColors(const FeatureSettings& settings, EnhancementChoice& choice) {
    using enum VqFeature;
    const bool makesVivid = settings.TweakOr("ColorVibrance", settings.IsOn(ColorVibrance)) ||
                            settings.TweakOr("Fleshtone", settings.IsOn(FleshtoneEnhance)) ||
                            settings.TweakOr("BlueStretch", settings.IsOn(BlueStretch));
    const bool stretchesColors = settings.TweakOr("ColorStretch", settings.IsOn(ColorStretch));
    const bool worksByHue = settings.TweakOr("ColoursByHue", settings.HasNewPrograms());
    choice.remapsChroma = makesVivid && !worksByHue;
    choice.enhancesColor = (makesVivid || stretchesColors) && worksByHue;
}

}  // namespace

/// Returns which features improve the picture, by what runs now unless developers override it.
EnhancementChoice ChooseEnhancements(const FeatureSettings& settings, VideoSurface& picture,
                                     VideoSurface& target) {
    using enum VqFeature;
    const uint32_t detail = settings.DetailModes();
    EnhancementChoice choice;
    // "DenoiseBypass" denoises along motion. The plain denoiser is bypassed then.
    choice.denoisesOverTime =
        settings.TweakOr("DenoiseBypass", settings.IsOn(Denoise, DenoiseModes::kMotionCompensated));
    choice.reducesMosquitoNoise =
        settings.TweakOr("MosquitoNoise", settings.IsOn(FalseContour, ArtefactModes::kByKernels) ||
                                              settings.IsOn(MosquitoNR, ArtefactModes::kByKernels));
    choice.correctsChroma =
        settings.TweakOr("ChromaCorrection", settings.Strengths().correctsChroma && IsChromaWorthIt(picture));
    // `kByWideKernels` stands for kernels that read more pixels around each one.
    choice.enhancesDetailByKernels = settings.TweakOr(
        "DetailByKernels", (detail & (DetailModes::kByKernels | DetailModes::kByWideKernels)) != 0);
    choice.adjustsContrast =
        settings.TweakOr("DynamicContrast", settings.Modes(VqFeature::DynamicContrast) != 0);
    choice.adjustsGamma = settings.TweakOr("StaticGamma", settings.IsOn(StaticGamma) && TakesGamma(target));
    // The CPU finds the camera's path, but can't read the motion vectors of protected pictures.
    choice.steadies =
        settings.TweakOr("CameraShake", settings.Modes(CameraShake) != 0) && !picture.IsProtected();
    choice.adaptation.removesFalseContours =
        settings.TweakOr("RemovesFalseContours", settings.IsOn(FalseContour, ArtefactModes::kByContent));
    ChooseCleaning(settings, choice);
    ChooseColors(settings, choice);
    bool sharpens = settings.TweakOr("DetailEnhance", detail != 0);
    if (settings.TweakOr("UsesLargePrograms", settings.UsesCombinedEnhancer())) {
        // `FrameMaker` does all of this with one large program.
        sharpens = choice.removesBlocksFirst = choice.removesMosquitoNoiseFirst = false;
        choice.denoisesOverTime = choice.enhancesDetailByKernels = choice.adjustsContrast = false;
    }
    choice.enhancesDetail = sharpens || choice.removesBlocksFirst || choice.removesMosquitoNoiseFirst ||
                            choice.denoisesOverTime || choice.enhancesDetailByKernels;
    return choice;
}

}  // namespace mmd
