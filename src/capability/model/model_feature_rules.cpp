#include "capability/model/model_feature_rules.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <iterator>

namespace mmd {
namespace {

using Word = uint32_t FeaturePart::*;
using Words = std::array<Word, 4>;
using Part = FeaturePart;

/// The fields of a `FeaturePart` that belong to a feature.
struct FeatureRule {
    uint32_t id;
    Words written;   ///< get the feature's mode
    Words needed{};  ///< say whether a class supports the mode; empty: the same as `written`
    Words wanted{};  ///< say whether a scenario has the mode; empty: the same as `written`
};
constexpr FeatureRule kRules[] = {
    {kCmDeinterlace, {&Part::deinterlace}},
    {kCmPulldown, {&Part::pulldown}},
    {kCmDenoise, {&Part::denoise}},
    {kCmDetail, {&Part::detailEnhance}},
    {kCmContrast, {&Part::dynamicContrast, &Part::staticGamma}},
    // The next two only occur in model files.
    {kCmVibrance, {&Part::colorVibrance, &Part::fleshtoneEnhance}, {}, {&Part::fleshtoneEnhance}},
    {kCmBlueStretch, {&Part::blueStretch}},
    {kCmNoiseAndBlocks, {&Part::mosquitoNR, &Part::deblock}},
    {kCmScaling, {&Part::scaling}},
    {kCmOutput, {}},
    {kCmStereo, {}},
    {kCmCameraShake, {&Part::cameraShake}},
    {kCmSuperRes, {&Part::superRes}},
    {kCmColors, {&Part::colorStretch, &Part::fleshtoneEnhance, &Part::blueStretch}},
    {kCmArtifacts,
     {&Part::mosquitoNR, &Part::falseContour, &Part::comprArtifRemov, &Part::deblock},
     {&Part::mosquitoNR, &Part::falseContour, &Part::deblock},
     {&Part::comprArtifRemov, &Part::falseContour, &Part::deblock}},
    {kCmHolistic, {&Part::holisticAdapt}},
    {kCmFalseContour, {&Part::falseContour}},
    {kCmCompression, {&Part::comprArtifRemov}},
    {kCmFrameRate, {&Part::frameRateConv}},
    {kCmNoiseAndContour, {&Part::mosquitoNR, &Part::falseContour}},
    {kCmDeblock, {&Part::deblock}},
};

const FeatureRule* FindRule(uint32_t id) {
    const auto rule = std::ranges::find(kRules, id, &FeatureRule::id);
    return rule == std::end(kRules) ? nullptr : &*rule;
}

const Words& NeededWords(const FeatureRule& rule) { return rule.needed[0] ? rule.needed : rule.written; }

/// Whether `test` is true for the value of each field.
template <typename Test>
bool HoldsForAll(const Words& words, const FeaturePart& features, Test test) {
    return std::ranges::all_of(words, [&](Word word) { return !word || test(features.*word); });
}

bool IsOneOf(uint32_t id, std::initializer_list<uint32_t> ids) {
    return std::ranges::find(ids, id) != ids.end();
}

}  // namespace

bool IsFeatureEnabled(uint32_t id, const FeaturePart& ceiling) {
    const FeatureRule* rule = FindRule(id);
    return rule && HoldsForAll(NeededWords(*rule), ceiling, [](uint32_t modes) { return modes != 0; });
}

/// Whether a capability class, whose supported modes are in `ceiling`, can run the feature in this mode.
bool IsValueAllowed(uint32_t id, uint32_t value, const FeaturePart& ceiling) {
    const FeatureRule* rule = FindRule(id);
    if (!rule) return false;
    // These features can't be off: a use case that has them exists for them, and output is always needed.
    if (value == 0) return !IsOneOf(id, {kCmOutput, kCmCameraShake, kCmSuperRes, kCmFrameRate});
    // Better denoising includes the simple one, and both modes of stabilisation count as one.
    if (id == kCmDenoise && value == 1 && ceiling.denoise == 2) return true;
    const uint32_t bits = id == kCmCameraShake && value == 4 ? 2 : value;
    return HoldsForAll(NeededWords(*rule), ceiling,
                       [bits](uint32_t modes) { return (modes & bits) == bits; });
}

/// Whether the scenario, a fixed set of features, has the feature in this mode.
bool IsValueWanted(uint32_t id, uint32_t value, const FeaturePart& scenario) {
    const FeatureRule* rule = FindRule(id);
    if (!rule) return false;
    if (id == kCmOutput || id == kCmStereo) return value == 1;  // always on, so no scenario lists them
    if (id == kCmCameraShake) return (value & scenario.cameraShake) != 0;
    // One of two fields is enough for colours, unlike for other features.
    if (id == kCmColors) return value == scenario.fleshtoneEnhance || value == scenario.colorStretch;
    const Words& wanted = rule->wanted[0] ? rule->wanted : rule->written;
    return HoldsForAll(wanted, scenario, [value](uint32_t mode) { return mode == value; });
}

/// Gives all fields of a feature this mode.
void WriteFeature(uint32_t id, uint32_t value, FeaturePart& features) {
    const FeatureRule* rule = FindRule(id);
    if (!rule) return;
    for (const Word word : rule->written) {
        if (word) features.*word = value;
    }
}

/// Sorts features and their values by priority. Then numbers the features from 1 on, as the first may have 0.
void SortByPriority(ModelUseCase& useCase) {
    for (ModelFeature& feature : useCase.features)
        std::ranges::stable_sort(feature.values, {}, &ModelValue::priority);
    std::ranges::stable_sort(useCase.features, {}, &ModelFeature::priority);
    uint32_t priority = 0;
    for (ModelFeature& feature : useCase.features) feature.priority = ++priority;
}

bool NeedsMissingFeature(uint32_t id, const FeaturePart& ceiling) {
    return IsOneOf(id, {kCmCameraShake, kCmSuperRes, kCmFrameRate}) && !IsFeatureEnabled(id, ceiling);
}

}  // namespace mmd
