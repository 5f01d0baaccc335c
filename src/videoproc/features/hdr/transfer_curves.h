#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// Transfer functions between the values of a picture and linear light, both from 0 to 1.
enum class TransferCurve : uint8_t {
    PqToLight,     ///< SMPTE ST 2084: 1 is 10,000 nits
    LightToPq,     ///< takes the tenth root of light, so that dark values get more of the table
    GammaToLight,  ///< of SDR videos, BT.709
    LightToGamma,
    HlgToLight,  ///< hybrid log-gamma, ARIB STD-B67
    LightToHlg,
    DesktopToLight,  ///< of graphics, sRGB
    LightToDesktop,
};

/// A curve as GPU programs read it: its values at even steps from 0 to 1.
using CurveTable = std::array<float, 1024>;

CurveTable MakeCurve(TransferCurve curve);

float PqOfNits(float nits);  ///< converts nits to a PQ value from 0 to 1

/// The luminance of black and white on a display, in nits.
struct LuminanceRange {
    float least = 0;
    float most = 0;

    bool operator==(const LuminanceRange&) const = default;
};

/// Makes the curve that maps tones from one range to another. It takes and gives PQ values: they stay up to a
/// knee, and are compressed above it, so that the source's white becomes the target's.
CurveTable MakeToneCurve(const LuminanceRange& source, const LuminanceRange& target);

}  // namespace mmd
