/*
 * Builds the record in two steps: first the values, such as strengths, then the mask `enabled`,
 * which tells the features that are on. Most entries come from a pair of settings, the user's and
 * a default whose name ends in `_DEF`. The second step reuses some values of the first, so the
 * order matters.
 */
#include "capability/features/default_video_settings.h"

#include <utility>

#include "services/settings.h"

namespace mmd {

/// Fills a record of the user's choices from the settings. "LRTC" in names stands for LCD overdrive.
HostVideoSettings ReadDefaultVideoSettings(const Settings& settings) {
    using enum Setting;
    using enum HostVideoSettings::Enabled;
    // The user's value if there is one, else the default.
    const auto value = [&](Setting chosen, Setting usual) {
        return settings.GetValueOrDefault(chosen, usual);
    };
    // Strengths are read even if their feature is off; whether it is on is only recorded in
    // `enabled`.
    HostVideoSettings block{.pulldown = value(Pulldown3to2, Pulldown3to2_DEF),
                            .denoiseStrength = value(Denoise, Denoise_DEF),
                            .detailStrength = value(Detail, Detail_DEF),
                            .vibranceStrength = value(ColorVibrance, ColorVibrance_DEF),
                            .fleshtoneStrength = value(Fleshtone, Fleshtone_DEF),
                            .dynamicContrast = value(DynamicContrast_ENABLE, DynamicContrast_ENABLE_DEF),
                            .deinterlaceMethod = settings.GetValue(DI_METHOD),  // unset: automatic
                            .staticGamma = value(StaticGamma, StaticGamma_DEF),
                            .dynamicRange = value(DynamicRange, DynamicRange_DEF),
                            .overridesModel = value(OverridePA, OverridePA_DEF),
                            .demoMode = value(DemoMode, DemoMode_DEF),
                            .deblockStrength = value(Deblocking, Deblocking_DEF),
                            .mosquitoStrength = value(MosquitoNoiseRemoval, MosquitoNoiseRemoval_DEF),
                            .internetVideo = value(InternetVideo, InternetVideo_DEF)};
    // The coefficient is only taken while its switch is on. Otherwise the member keeps its initial
    // value, whatever the setting for the coefficient says.
    if (value(LRTCEnable, LRTCEnable_DEF) != 0) block.lrtcCoefficient = value(LRTCCoef, LRTCCoef_DEF);

    // The bit for each feature, and whether it is on.
    const std::pair<HostVideoSettings::Enabled, uint32_t> switches[] = {
        {kDenoise, value(Denoise_ENABLE, Denoise_ENABLE_DEF)},
        {kDetail, value(Detail_ENABLE, Detail_ENABLE_DEF)},
        {kColorVibrance, value(ColorVibrance_ENABLE, ColorVibrance_ENABLE_DEF)},
        {kFleshtone, value(Fleshtone_ENABLE, Fleshtone_ENABLE_DEF)},
        {kDynamicContrast, block.dynamicContrast},
        {kBlueStretch, value(BlueStretch, BlueStretch_DEF)},
        {kStaticGamma, value(StaticGamma_ENABLE, StaticGamma_ENABLE_DEF)},
        {kOverridesModel, block.overridesModel},
        {kDeblocking, value(Deblocking_ENABLE, Deblocking_ENABLE_DEF)},
        {kMosquitoNoise, value(MosquitoNoiseRemoval_ENABLE, MosquitoNoiseRemoval_ENABLE_DEF)},
        {kInternetVideo, block.internetVideo},
    };
    // Any value other than 0 counts as on. Three entries, such as `dynamicContrast`, have no
    // separate switch in the settings, so the value already stored in the record decides about the
    // bit, too.
    for (const auto& [bit, isOn] : switches) {
        if (isOn != 0) block.enabled |= bit;
    }
    return block;
}

}  // namespace mmd
