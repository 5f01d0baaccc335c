#include "capability/engine/vq_feature_rules.h"

#include <algorithm>
#include <iterator>

#include "capability/engine/deinterlacing.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// The method of deinterlacing that the user has chosen; empty for the automatic choice.
std::optional<uint32_t> MethodOf(const UserChoices& choices) {
    if (choices.isDeinterlaceAutomatic || choices.deinterlaceMethod >= kDeintBits.size()) return {};
    return kDeintBits[choices.deinterlaceMethod];
}

}  // namespace

// Feature, field in use cases, settings for supported and running modes, the user's switch, and a mask of the
// modes that it allows. For details, these are all but mode 8, which has a switch of its own: `SuperRes`.
constexpr std::array<VqFeatureRule, kVqFeatureCount> kVqFeatureRules{{
    {VqFeature::Decode1stStream, &FeaturePart::decode, Setting::CmSupp_Decode1stStream,
     Setting::CmMode_Decode1stStream},
    {VqFeature::Decode2ndStream, &FeaturePart::decodeSecond, Setting::CmSupp_Decode2ndStream,
     Setting::CmMode_Decode2ndStream},
    {VqFeature::Deinterlace, &FeaturePart::deinterlace, Setting::CmSupp_Deinterlace,
     Setting::CmMode_Deinterlace},
    {VqFeature::Denoise, &FeaturePart::denoise, Setting::CmSupp_Denoise, Setting::CmMode_Denoise,
     &UserChoices::denoise, 7},
    {VqFeature::Pulldown, &FeaturePart::pulldown, Setting::CmSupp_Pulldown, Setting::CmMode_Pulldown},
    {VqFeature::Scaling, &FeaturePart::scaling, Setting::CmSupp_Scaling, Setting::CmMode_Scaling},
    {VqFeature::DetailEnhance, &FeaturePart::detailEnhance, Setting::CmSupp_DetailEnhance,
     Setting::CmMode_DetailEnhance, &UserChoices::detail, 23},
    {VqFeature::ColorVibrance, &FeaturePart::colorVibrance, Setting::CmSupp_ColorVibrance,
     Setting::CmMode_ColorVibrance, &UserChoices::colorVibrance, 1},
    {VqFeature::DynamicContrast, &FeaturePart::dynamicContrast, Setting::CmSupp_DynamicContrast,
     Setting::CmMode_DynamicContrast, &UserChoices::dynamicContrast, 7},
    {VqFeature::FleshtoneEnhance, &FeaturePart::fleshtoneEnhance, Setting::CmSupp_FleshtoneEnhance,
     Setting::CmMode_FleshtoneEnhance, &UserChoices::fleshtone, 1},
    {VqFeature::TrueWhite, &FeaturePart::trueWhite, Setting::CmSupp_TrueWhite, Setting::CmMode_TrueWhite},
    {VqFeature::YUY2ToNV12, &FeaturePart::yuy2ToNV12, Setting::CmSupp_YUY2ToNV12, Setting::CmMode_YUY2ToNV12},
    {VqFeature::ComprArtifRemov, &FeaturePart::comprArtifRemov, Setting::CmSupp_ComprArtifRemov,
     Setting::CmMode_ComprArtifRemov, &UserChoices::comprArtifRemov, 1},
    {VqFeature::LCDOverdrive, &FeaturePart::lcdOverdrive, Setting::CmSupp_LCDOverdrive,
     Setting::CmMode_LCDOverdrive, &UserChoices::lcdOverdrive, 1},
    {VqFeature::FrameRateConv, &FeaturePart::frameRateConv, Setting::CmSupp_FrameRateConv,
     Setting::CmMode_FrameRateConv, &UserChoices::frameRateConv, 2},
    {VqFeature::MCOM, &FeaturePart::mcom, Setting::CmSupp_MCOM, Setting::CmMode_MCOM},
    {VqFeature::YuvPcomShaders, &FeaturePart::yuvPcomShaders, Setting::CmSupp_YuvPcomShaders,
     Setting::CmMode_YuvPcomShaders},
    {VqFeature::BlueStretch, &FeaturePart::blueStretch, Setting::CmSupp_BlueStretch,
     Setting::CmMode_BlueStretch, &UserChoices::blueStretch, 1},
    {VqFeature::StaticGamma, &FeaturePart::staticGamma, Setting::CmSupp_StaticGamma,
     Setting::CmMode_StaticGamma, &UserChoices::staticGamma, 1},
    {VqFeature::ColorRange, &FeaturePart::dynamicRange, Setting::CmSupp_ColorRange,
     Setting::CmMode_ColorRange},
    {VqFeature::Smrhd, &FeaturePart::smrhd, Setting::CmSupp_Smrhd, Setting::CmMode_Smrhd},
    {VqFeature::DemoMode, &FeaturePart::demoMode, Setting::CmSupp_DemoMode, Setting::CmMode_DemoMode},
    {VqFeature::MosquitoNR, &FeaturePart::mosquitoNR, Setting::CmSupp_MosquitoNR, Setting::CmMode_MosquitoNR,
     &UserChoices::mosquitoNoise, 3},
    {VqFeature::DeBlock, &FeaturePart::deblock, Setting::CmSupp_DeBlock, Setting::CmMode_DeBlock,
     &UserChoices::deblocking, 1},
    {VqFeature::DecodeTile, &FeaturePart::decodeTile},
    {VqFeature::CameraShake, &FeaturePart::cameraShake, Setting::CmSupp_CameraShake,
     Setting::CmMode_CameraShake},
    {VqFeature::ShakeDetection, nullptr, {}, Setting::CmMode_ShakeDetection, &UserChoices::shakeDetection, 1},
    {VqFeature::FalseContour, &FeaturePart::falseContour, Setting::CmSupp_FalseContour,
     Setting::CmMode_FalseContour, &UserChoices::falseContour, 3},
    {VqFeature::SuperRes, &FeaturePart::superRes, Setting::CmSupp_SuperRes, Setting::CmMode_SuperRes,
     &UserChoices::superResolution, 7},
    {VqFeature::HolisticAdapt, &FeaturePart::holisticAdapt, Setting::CmSupp_HolisticAdapt,
     Setting::CmMode_HolisticAdapt, &UserChoices::holisticAdapt, 1},
    {VqFeature::ColorStretch, &FeaturePart::colorStretch, Setting::CmSupp_ColorStretch,
     Setting::CmMode_ColorStretch, &UserChoices::colorStretch, 1},
}};

// A feature's number is its index in the table.
static_assert([] {
    for (size_t i = 0; i < kVqFeatureCount; ++i) {
        if (kVqFeatureRules[i].feature != static_cast<VqFeature>(i)) return false;
    }
    return true;
}());

/// The method of deinterlacing for an application that wants `method`: the user's choice if that is simpler.
uint32_t DeinterlacingFor(uint32_t method, const UserChoices& choices) {
    return std::min(method, MethodOf(choices).value_or(method));
}

FeatureModes ModesOf(const UserChoices& choices) {
    FeatureModes modes;
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        if (rule.choice) modes.Set(rule.feature, choices.*rule.choice ? rule.modesWhenOn : 0);
    }
    bool isAdaptive = choices.isDeinterlaceAutomatic;
    if (const auto method = MethodOf(choices)) {
        modes.Set(VqFeature::Deinterlace, *method);
        isAdaptive = (*method & kAdaptiveDeinterlacing) != 0;
    }
    modes.Set(VqFeature::Pulldown, choices.pulldown && isAdaptive);
    modes.Set(VqFeature::ColorRange, choices.dynamicRange != 0);

    constexpr uint32_t kDemonstrations[] = {0, DemoModes::kHalf, 0, DemoModes::kWhole};  // by `demoMode`
    if (choices.demoMode < std::size(kDemonstrations))
        modes.Set(VqFeature::DemoMode, kDemonstrations[choices.demoMode]);
    return modes;
}

}  // namespace mmd
