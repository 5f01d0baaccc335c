#include "videoproc/features/enhance/holistic/adaptation_stage.h"

#include <algorithm>

#include "videoproc/features/enhance/contrast_passes.h"

namespace mmd {
namespace {

using enum FeatureSettings::Adaptive;

bool AdaptsItselfTo(const FeatureSettings& features, FeatureSettings::Adaptive part) {
    return features.Tuned("NoiseEstimator", features.AdaptsItself(part));
}

/// From 1 to 100 into 0 to 1.
float LevelOf(float strength) { return std::clamp((strength - 1) / 99, 0.0f, 1.0f); }

}  // namespace

bool AdaptationStageForBlocks::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    strength_.reset();
    if (!features.Tuned("MeasuresBlockiness", AdaptsItselfTo(features, Deblocking)))
        strength_ = LevelOf(features.Strengths().deblocking);
    return request.choice.adaptation.removesBlocks &&
           features.HasShaders({kBlockEdgeMeter, kBlockEdgeComparer, kPlaneCopier, kLeftEdgeSmoother,
                                kUpperEdgeSmoother, kBlockEdgeCounter});
}

bool AdaptationStageForNoise::Prepare(const EnhancementRequest& request) {
    constexpr float kGoldenPart = 0.618034f;
    constexpr uint32_t kSubtractor = 110, kAdder = 111;
    const FeatureSettings& features = request.settings;
    const bool isFixed =
        features.Tuned("MosquitoNoiseFixedStrength", AdaptsItselfTo(features, MosquitoNoise));
    settings_ = {
        .removesNoise =
            features.Tuned("RemovesMosquitoNoise", (features.Modes(VqFeature::MosquitoNR) & 1) != 0),
        .findsLowDetail =
            features.Tuned("FindsLowDetail", (features.Modes(VqFeature::ComprArtifRemov) & 1) != 0) &&
            features.HasShaders({kSampleTaker, kSpectrumFinder, kPowerFinder, kSubtractor, kAdder}),
        .strength =
            isFixed ? kGoldenPart
                    : features.Tuned("MosquitoNoiseStrength", LevelOf(features.Strengths().mosquitoNoise))};
    return request.choice.adaptation.removesMosquitoNoise &&
           features.HasShaders({kEdgeFinder, kEdgeSpreader, kTextureFinder, kNoiseFinder, kNoiseAverager});
}

bool AdaptationStageForContours::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    const auto usual = static_cast<uint32_t>(features.Strengths().falseContour);
    strength_ = std::min(
        features.Tuned("ContourStrength", features.Tuned("NoiseEstimator", false) ? 50u : usual), 100u);
    usesCpu_ = !features.Tuned("FindsDrawingsOnGpu", true);
    return request.choice.adaptation.removesFalseContours && strength_ != 0 &&
           features.HasShaders(
               {kFlatBlockFinder, kSmoothAreaDrawer, kDrawingDetector, kFlatBlockSmoother, kLumaCounter});
}

}  // namespace mmd
