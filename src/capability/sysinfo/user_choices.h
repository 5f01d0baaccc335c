#pragma once

#include <cstdint>

namespace mmd {

class FeatureModes;

/// The video features that the user has turned on in the control panel. Before the user has chosen anything,
/// they come from the settings. `FeatureStrengths` says how strongly they work.
struct UserChoices {
    enum class BatteryMode : uint32_t { None = 0, StabilizationOnly = 1, All = 2 };

    /// Features that can adapt to the picture's content.
    enum Adapting : uint32_t { kMosquitoNoise = 1, kDenoise = 2, kDeblocking = 4 };

    uint32_t deinterlaceMethod = 0;      ///< a `DeintMode`
    bool isDeinterlaceAutomatic = true;  ///< the library chooses the method
    bool pulldown = true;                ///< removes pulldown
    uint32_t dynamicRange = 0;           ///< of RGB: 1 is 16 to 235, 2 is full range, 0 is no choice
    uint32_t demoMode = 0;  ///< a demonstration: 1 improves half of the picture, 3 all of it; 0 is none
    BatteryMode batteryMode = BatteryMode::None;  ///< the features that also run on battery
    uint32_t holisticOptions = 0;                 ///< the features that adapt, a mask of `Adapting`

    // Features that are on; `VqFeature` describes them.
    bool denoise = false;
    bool detail = false;
    bool colorVibrance = false;
    bool fleshtone = false;
    bool dynamicContrast = false;
    bool lcdOverdrive = false;
    bool staticGamma = false;
    bool blueStretch = false;
    bool trueWhite = false;
    bool mosquitoNoise = false;
    bool deblocking = false;
    bool cameraShake = false;       ///< stabilisation on older GPUs
    bool cameraShakeLevel = false;  ///< stabilisation on newer GPUs
    bool shakeDetection = false;    ///< only stabilises videos that are found to be shaky
    bool falseContour = false;
    bool colorStretch = false;
    bool superResolution = false;
    bool holisticAdapt = false;
    bool comprArtifRemov = false;
    bool frameRateConv = false;

    bool overridesModel = false;   ///< features run even if the GPU may be too slow for them
    bool internetVideo = false;    ///< features also run for videos from the internet
    bool direct3D11 = false;       ///< features also run for Direct3D 11 applications
    bool isDefaultPreset = true;   ///< the user hasn't changed the panel's preset
    bool hasUsualColors = false;   ///< the user has chosen no colours, so those of the application count
    bool mirrorsOverlays = false;  ///< overlays are also shown on the underlay plane

    float lrtcCoefficient = 0;  ///< of LCD overdrive: how much of a new picture shows at once, in percent
    float brightness = 0;       ///< this and the next three are as in `ColorControls`
    float contrast = 1;
    float hue = 0;
    float saturation = 1;

    bool operator==(const UserChoices&) const = default;
};

/// Returns `user`'s choices with all features turned on that `modes` has, to find out what would run then.
UserChoices WhatIfChoices(const UserChoices& user, const FeatureModes& modes, bool overridesModel);

}  // namespace mmd
