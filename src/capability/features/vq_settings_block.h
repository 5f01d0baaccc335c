#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace mmd {

class Settings;

/// The choices that no row of the control panel holds: from the settings, until an event of the host brings
/// others. The host knows this layout.
struct VqSettingsBlock {
    enum Enabled : uint32_t {
        kDenoise = 1 << 0,
        kDetail = 1 << 1,
        kColorVibrance = 1 << 2,
        kFleshtone = 1 << 3,
        kDynamicContrast = 1 << 4,
        kTrueWhite = 1 << 6,
        kLcdOverdrive = 1 << 7,
        kBlueStretch = 1 << 9,
        kStaticGamma = 1 << 10,
        kDynamicRange = 1 << 11,
        kOverridesModel = 1 << 12,
        kDeblocking = 1 << 14,
        kMosquitoNoise = 1 << 15,
        kInternetVideo = 1 << 16,
    };

    static VqSettingsBlock From(const Settings& settings);

    bool Has(Enabled bit) const { return (enabled & bit) != 0; }

    uint32_t size = sizeof(VqSettingsBlock);
    uint32_t reserved = 0;
    uint32_t underlayMode = 0;  ///< 1: overlays are shown on the underlay as well
    uint32_t pulldown = 0;
    uint32_t reserved2 = 0;
    uint32_t denoiseStrength = 0;
    uint32_t detailStrength = 0;
    uint32_t vibranceStrength = 0;
    uint32_t fleshtoneStrength = 0;
    std::array<uint32_t, 2> reserved3{};
    uint32_t lrtcCoefficient = 0;
    int32_t brightness = 0;
    int32_t contrast = 100;  ///< in hundredths, as saturation
    int32_t hue = 0;         ///< in tenths
    int32_t saturation = 100;
    uint32_t profileFlag = 1;  ///< 0 once the user has chosen colours
    uint32_t dynamicContrast = 0;
    uint32_t reserved4 = 0;
    uint32_t enabled = 0;
    uint32_t deinterlaceMethod = 0;
    uint32_t staticGamma = 0;
    uint32_t dynamicRange = 0;
    uint32_t overridesModel = 0;
    uint32_t demoMode = 0;
    uint32_t deblockStrength = 0;
    uint32_t mosquitoStrength = 0;
    uint32_t reserved5 = 0;
    uint32_t internetVideo = 0;
    std::array<uint32_t, 3> reserved6{};
};
static_assert(sizeof(VqSettingsBlock) == 128);
static_assert(offsetof(VqSettingsBlock, enabled) == 76);

}  // namespace mmd
