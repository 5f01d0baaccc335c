#pragma once

#include <cstdint>

namespace mmd {

/// What the user chose for video in the control panel, or a program for one question. Until he does, the
/// settings hold.
struct UserChoices {
    /// Which features still run on battery.
    enum class BatteryMode : uint32_t { None = 0, StabilizationOnly = 1, All = 2 };

    /// Features that may adapt themselves to the pictures.
    enum Adapting : uint32_t { kMosquitoNoise = 1, kDenoise = 2, kDeblocking = 4 };

    uint32_t deinterlaceMethod = 0;  ///< a `DeintMode`
    bool isDeinterlaceAutomatic = true;
    bool pulldown = true;
    uint32_t dynamicRange = 0;
    uint32_t demoMode = 0;  ///< 1: half of the screen, 3: all of it
    BatteryMode batteryMode = BatteryMode::None;
    uint32_t holisticOptions = 0;  ///< those of `Adapting` that do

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
    bool cameraShake = false;
    bool cameraShakeLevel = false;  ///< the switch of newer GPUs
    bool shakeDetection = false;
    bool falseContour = false;
    bool colorStretch = false;
    bool superResolution = false;
    bool holisticAdapt = false;
    bool comprArtifRemov = false;
    bool frameRateConv = false;

    bool overridesModel = false;   ///< all features run, whatever the GPU can do
    bool internetVideo = false;    ///< also pictures from the internet get video quality
    bool direct3D11 = false;       ///< and those of Direct3D 11
    bool isDefaultPreset = true;   ///< for features that treat a user's own choices in another way
    bool hasUsualColors = false;   ///< the user has chosen none: those of applications hold
    bool mirrorsOverlays = false;  ///< on the plane below the desktop

    float lrtcCoefficient = 0;
    float brightness = 0;
    float contrast = 1;
    float hue = 0;
    float saturation = 1;

    bool operator==(const UserChoices&) const = default;
};

}  // namespace mmd
