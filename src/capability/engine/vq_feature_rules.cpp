#include "capability/engine/vq_feature_rules.h"

#include <algorithm>
#include <iterator>

namespace mmd {
namespace {

/// The method that the user prescribes.
std::optional<uint32_t> MethodOf(const UserChoices& choices) {
    constexpr uint32_t kMethods[] = {0, 1, 2, 4, 8, 64};
    if (choices.isDeinterlaceAutomatic || choices.deinterlaceMethod >= std::size(kMethods)) return {};
    return kMethods[choices.deinterlaceMethod];
}

}  // namespace

constexpr std::array<VqFeatureRule, kVqFeatureCount> kVqFeatureRules{{
    {VqFeature::Decode1stStream, &CmFeaturePart::decode, Setting::CmSupp_Decode1stStream,
     Setting::CmMode_Decode1stStream},
    {VqFeature::Decode2ndStream, &CmFeaturePart::decodeSecond, Setting::CmSupp_Decode2ndStream,
     Setting::CmMode_Decode2ndStream},
    {VqFeature::Deinterlace, &CmFeaturePart::deinterlace, Setting::CmSupp_Deinterlace,
     Setting::CmMode_Deinterlace},
    {VqFeature::Denoise, &CmFeaturePart::denoise, Setting::CmSupp_Denoise, Setting::CmMode_Denoise,
     &UserChoices::denoise, 7},
    {VqFeature::Pulldown, &CmFeaturePart::pulldown, Setting::CmSupp_Pulldown, Setting::CmMode_Pulldown},
    {VqFeature::Scaling, &CmFeaturePart::scaling, Setting::CmSupp_Scaling, Setting::CmMode_Scaling},
    {VqFeature::DetailEnhance, &CmFeaturePart::detailEnhance, Setting::CmSupp_DetailEnhance,
     Setting::CmMode_DetailEnhance, &UserChoices::detail, 23},
    {VqFeature::ColorVibrance, &CmFeaturePart::colorVibrance, Setting::CmSupp_ColorVibrance,
     Setting::CmMode_ColorVibrance, &UserChoices::colorVibrance, 1},
    {VqFeature::DynamicContrast, &CmFeaturePart::dynamicContrast, Setting::CmSupp_DynamicContrast,
     Setting::CmMode_DynamicContrast, &UserChoices::dynamicContrast, 7},
    {VqFeature::FleshtoneEnhance, &CmFeaturePart::fleshtoneEnhance, Setting::CmSupp_FleshtoneEnhance,
     Setting::CmMode_FleshtoneEnhance, &UserChoices::fleshtone, 1},
    {VqFeature::TrueWhite, &CmFeaturePart::trueWhite, Setting::CmSupp_TrueWhite, Setting::CmMode_TrueWhite},
    {VqFeature::YUY2ToNV12, &CmFeaturePart::yuy2ToNV12, Setting::CmSupp_YUY2ToNV12,
     Setting::CmMode_YUY2ToNV12},
    {VqFeature::ComprArtifRemov, &CmFeaturePart::comprArtifRemov, Setting::CmSupp_ComprArtifRemov,
     Setting::CmMode_ComprArtifRemov, &UserChoices::comprArtifRemov, 1},
    {VqFeature::LCDOverdrive, &CmFeaturePart::lcdOverdrive, Setting::CmSupp_LCDOverdrive,
     Setting::CmMode_LCDOverdrive, &UserChoices::lcdOverdrive, 1},
    {VqFeature::FrameRateConv, &CmFeaturePart::frameRateConv, Setting::CmSupp_FrameRateConv,
     Setting::CmMode_FrameRateConv, &UserChoices::frameRateConv, 2},
    {VqFeature::MCOM, &CmFeaturePart::mcom, Setting::CmSupp_MCOM, Setting::CmMode_MCOM},
    {VqFeature::YuvPcomShaders, &CmFeaturePart::yuvPcomShaders, Setting::CmSupp_YuvPcomShaders,
     Setting::CmMode_YuvPcomShaders},
    {VqFeature::BlueStretch, &CmFeaturePart::blueStretch, Setting::CmSupp_BlueStretch,
     Setting::CmMode_BlueStretch, &UserChoices::blueStretch, 1},
    {VqFeature::StaticGamma, &CmFeaturePart::staticGamma, Setting::CmSupp_StaticGamma,
     Setting::CmMode_StaticGamma, &UserChoices::staticGamma, 1},
    {VqFeature::ColorRange, &CmFeaturePart::dynamicRange, Setting::CmSupp_ColorRange,
     Setting::CmMode_ColorRange},
    {VqFeature::Smrhd, &CmFeaturePart::smrhd, Setting::CmSupp_Smrhd, Setting::CmMode_Smrhd},
    {VqFeature::DemoMode, &CmFeaturePart::demoMode, Setting::CmSupp_DemoMode, Setting::CmMode_DemoMode},
    {VqFeature::MosquitoNR, &CmFeaturePart::mosquitoNR, Setting::CmSupp_MosquitoNR,
     Setting::CmMode_MosquitoNR, &UserChoices::mosquitoNoise, 3},
    {VqFeature::DeBlock, &CmFeaturePart::deblock, Setting::CmSupp_DeBlock, Setting::CmMode_DeBlock,
     &UserChoices::deblocking, 1},
    {VqFeature::DecodeTile, &CmFeaturePart::decodeTile},
    {VqFeature::CameraShake, &CmFeaturePart::cameraShake, Setting::CmSupp_CameraShake,
     Setting::CmMode_CameraShake},
    {VqFeature::ShakeDetection, nullptr, {}, Setting::CmMode_ShakeDetection, &UserChoices::shakeDetection, 1},
    {VqFeature::FalseContour, &CmFeaturePart::falseContour, Setting::CmSupp_FalseContour,
     Setting::CmMode_FalseContour, &UserChoices::falseContour, 3},
    {VqFeature::SuperRes, &CmFeaturePart::superRes, Setting::CmSupp_SuperRes, Setting::CmMode_SuperRes,
     &UserChoices::superResolution, 7},
    {VqFeature::HolisticAdapt, &CmFeaturePart::holisticAdapt, Setting::CmSupp_HolisticAdapt,
     Setting::CmMode_HolisticAdapt, &UserChoices::holisticAdapt, 1},
    {VqFeature::ColorStretch, &CmFeaturePart::colorStretch, Setting::CmSupp_ColorStretch,
     Setting::CmMode_ColorStretch, &UserChoices::colorStretch, 1},
}};

static_assert([] {
    for (size_t i = 0; i < kVqFeatureCount; ++i) {
        if (kVqFeatureRules[i].feature != static_cast<VqFeature>(i)) return false;
    }
    return true;
}());

uint32_t DeinterlacingFor(uint32_t method, const UserChoices& choices) {
    return std::min(method, MethodOf(choices).value_or(method));
}

CmModeState ModesOf(const UserChoices& choices) {
    CmModeState modes;
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        if (rule.choice) modes.State(rule.feature, choices.*rule.choice ? rule.modesWhenOn : 0);
    }
    bool isAdaptive = choices.isDeinterlaceAutomatic;
    if (const auto method = MethodOf(choices)) {
        modes.State(VqFeature::Deinterlace, *method);
        isAdaptive = (*method & kAdaptiveDeinterlacing) != 0;
    }
    modes.State(VqFeature::Pulldown, choices.pulldown && isAdaptive);
    modes.State(VqFeature::ColorRange, choices.dynamicRange != 0);

    constexpr uint32_t kDemonstrations[] = {0, 2, 0, 1};
    if (choices.demoMode < std::size(kDemonstrations))
        modes.State(VqFeature::DemoMode, kDemonstrations[choices.demoMode]);
    return modes;
}

}  // namespace mmd
