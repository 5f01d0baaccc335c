/*
 * Turns the settings for a picture into the parameters of three stages, which remove blocks,
 * mosquito noise and false contours. Each Prepare replaces what the last picture left in the
 * members and then tells whether its stage can run, which takes both the choice in the request and
 * the needed shaders. Most values go through Tuned, which takes a name and the value to fall back
 * on.
 */
#include "videoproc/features/enhance/holistic/adaptation_stage.h"

#include <algorithm>

#include "videoproc/features/enhance/contrast/contrast_passes.h"

namespace mmd {
namespace {

using enum FeatureSettings::Adaptive;

// Shared by all three stages with different fallbacks: blocks fall back on AdaptsItself, the other
// two on false.
constexpr const char* kEstimatorSwitch = "NoiseEstimator";

}  // namespace

bool AdaptationStageForBlocks::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    isRepeated_ = request.isRepeated;
    // Stays empty if blockiness is to be measured, so a level from the last picture must not
    // remain.
    strength_.reset();
    const bool adapts = features.Tuned(kEstimatorSwitch, features.AdaptsItself(Deblocking));
    if (!features.Tuned("MeasuresBlockiness", adapts)) strength_ = LevelOf(features.Strengths().deblocking);
    mode_ = features.Tuned("DeblockingMode", 0u);
    return request.choice.adaptation.removesBlocks &&
           features.HasShaders({Shader::MeasureBlockEdges, Shader::CompareBlockEdges, Shader::CopyBothPlanes,
                                Shader::SmoothLeftEdges, Shader::SmoothUpperEdges, Shader::CountBlockEdges});
}

bool AdaptationStageForNoise::Prepare(const EnhancementRequest& request) {
    constexpr float kGoldenPart = 0.618034f;
    const FeatureSettings& features = request.settings;
    isRepeated_ = request.isRepeated;
    // Either switch is enough. The strength is then kGoldenPart, and the level in the settings is
    // not used.
    const bool isFixed = features.Tuned("MosquitoNoiseFixedStrength", features.AdaptsItself(MosquitoNoise)) ||
                         features.Tuned(kEstimatorSwitch, false);
    // Missing shaders for low detail only turn that part off; the stage itself can still run.
    settings_ = {.removesNoise = features.Tuned(
                     "RemovesMosquitoNoise", features.IsOn(VqFeature::MosquitoNR, ArtefactModes::kByContent)),
                 .findsLowDetail =
                     features.Tuned("FindsLowDetail", features.IsOn(VqFeature::ComprArtifRemov)) &&
                     features.HasShaders({Shader::TakeSamples, Shader::FindSpectra, Shader::FindMeanPower,
                                          Shader::FindFiltered, Shader::AddFiltered}),
                 .strength = isFixed ? kGoldenPart
                                     : features.Tuned("MosquitoNoiseStrength",
                                                      LevelOf(features.Strengths().mosquitoNoise)),
                 .mode = features.Tuned("MosquitoNoiseMode", 0u),
                 .smallWidth = features.Tuned("LowDetailWidth", 720u),
                 .smallHeight = features.Tuned("LowDetailHeight", 480u),
                 .gamma = features.Tuned("LowDetailGamma", 2.2f),
                 .showsLowDetail = features.Tuned("ShowsLowDetail", false)};
    // The fallback 2 means that nothing is known: only 0 and 1 set the member, and otherwise it
    // keeps the default from the assignment above.
    if (const uint32_t known = features.Tuned("HasLowDetail", 2u); known < 2)
        settings_.hasLowDetail = known == 1;
    return request.choice.adaptation.removesMosquitoNoise &&
           features.HasShaders({Shader::FindEdges, Shader::SpreadEdges, Shader::FindTexture,
                                Shader::FindNoisyPixels, Shader::AverageNoise});
}

bool AdaptationStageForContours::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    isRepeated_ = request.isRepeated;
    const auto usual = static_cast<uint32_t>(features.Strengths().falseContour);
    // An explicit ContourStrength wins, then 50 with the estimator on, then the usual level; 150
    // would become 100. The two modes are packed into one value: high 2 and low 3 give 0x203, and
    // the masks keep each in its byte.
    settings_ = {
        .strength = std::min(
            features.Tuned("ContourStrength", features.Tuned(kEstimatorSwitch, false) ? 50u : usual), 100u),
        .usesCpu = !features.Tuned("FindsDrawingsOnGpu", true),
        .mode = (features.Tuned("ContourModeHigh", 0u) & 0xFF) << 8 |
                (features.Tuned("ContourModeLow", 0u) & 0xFF)};
    // A strength of 0 turns the stage off, even if the request chose it.
    return request.choice.adaptation.removesFalseContours && settings_.strength != 0 &&
           features.HasShaders({Shader::FindFlatBlocks, Shader::DrawSmoothAreas, Shader::WeakenForDrawings,
                                Shader::SmoothFlatBlocks, Shader::CountLumas});
}

}  // namespace mmd
