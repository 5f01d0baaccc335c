#include "capability/sysinfo/user_choices.h"

#include "capability/engine/feature_modes.h"

namespace mmd {
namespace {

using enum VqFeature;

/// The number (`DeintMode`) of the best method in a mask of deinterlacing modes.
uint32_t MethodOf(uint32_t modes) {
    constexpr uint32_t kMethods[] = {64, 8, 4, 2, 1};
    uint32_t number = 5;
    for (const uint32_t method : kMethods) {
        if ((modes & method) != 0) return number;
        --number;
    }
    return 0;
}

/// A choice of the user that counts as on if the feature has one of these modes, a bit mask.
struct WhatIfSwitch {
    VqFeature feature;
    bool UserChoices::*choice;
    uint32_t modes;
};
constexpr uint32_t kAny = 0xFFFFFFFF;
constexpr WhatIfSwitch kWhatIfSwitches[] = {
    {Pulldown, &UserChoices::pulldown, 1},
    {Denoise, &UserChoices::denoise, 3},
    {DetailEnhance, &UserChoices::detail, kAny},
    {ColorVibrance, &UserChoices::colorVibrance, 1},
    {FleshtoneEnhance, &UserChoices::fleshtone, 1},
    {DynamicContrast, &UserChoices::dynamicContrast, 1},
    {LCDOverdrive, &UserChoices::lcdOverdrive, 1},
    {StaticGamma, &UserChoices::staticGamma, 1},
    {BlueStretch, &UserChoices::blueStretch, 1},
    {TrueWhite, &UserChoices::trueWhite, 1},
    {MosquitoNR, &UserChoices::mosquitoNoise, 1},
    {DeBlock, &UserChoices::deblocking, 1},
    {CameraShake, &UserChoices::cameraShake, kAny},
    {CameraShake, &UserChoices::cameraShakeLevel, 6},  // `ShakeModes::kAnyNewer`
    {ShakeDetection, &UserChoices::shakeDetection, kAny},
    {FalseContour, &UserChoices::falseContour, kAny},
    {ColorStretch, &UserChoices::colorStretch, kAny},
    {SuperRes, &UserChoices::superResolution, kAny},
    {HolisticAdapt, &UserChoices::holisticAdapt, kAny},
    {FrameRateConv, &UserChoices::frameRateConv, kAny},
};

}  // namespace

/// The choices of a user who has turned on all features that `modes` has.
UserChoices WhatIfChoices(const UserChoices& user, const FeatureModes& modes, bool overridesModel) {
    const auto modeOf = [&](VqFeature feature) { return modes.IsSet(feature) ? modes[feature] : 0; };
    // The values of `UserChoices::demoMode` for each of `DemoModes`. 1 improves half of the picture.
    // `kWhole` gets 2, which shows no demonstration; the number for the whole picture would be 3.
    constexpr uint32_t kDemonstrations[] = {0, 2, 1}, kFullRange = 2;
    const uint32_t demo = modeOf(DemoMode);
    UserChoices choices = user;
    choices.deinterlaceMethod = MethodOf(modeOf(Deinterlace));
    choices.isDeinterlaceAutomatic = false;
    choices.dynamicRange = (modes[ColorRange] & 1) != 0 ? kFullRange : 0;
    choices.demoMode = demo <= 2 ? kDemonstrations[demo] : 0;
    choices.overridesModel = overridesModel;
    choices.internetVideo = false;
    choices.direct3D11 = true;
    for (const WhatIfSwitch& row : kWhatIfSwitches)
        choices.*row.choice = (modeOf(row.feature) & row.modes) != 0;
    return choices;
}

}  // namespace mmd
