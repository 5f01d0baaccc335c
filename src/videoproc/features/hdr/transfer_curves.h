#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// The curves between light and the values of pictures. Light counts 1 for the most that a curve knows.
enum class TransferCurve : uint8_t {
    PqToLight,  ///< 1 is 10,000 nits
    LightToPq,  ///< read at the tenth root of the light, so that the dark has room
    GammaToLight,
    LightToGamma,
    HlgToLight,
    LightToHlg,
    DesktopToLight,  ///< of what computers draw, where videos have `GammaToLight`
    LightToDesktop,
};

/// As GPU programs read them: evenly from 0 to 1.
using CurveTable = std::array<float, 1024>;

CurveTable MakeCurve(TransferCurve curve);

/// The value of PQ for so many nits.
float PqOfNits(float nits);

/// What a display or a picture can show, in nits.
struct LuminanceRange {
    float least = 0;
    float most = 0;

    bool operator==(const LuminanceRange&) const = default;
};

/// From the PQ values of pictures made for one range to those for another one: equal up to a knee, then ever
/// flatter.
CurveTable MakeToneCurve(const LuminanceRange& source, const LuminanceRange& target);

}  // namespace mmd
