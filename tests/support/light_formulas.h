#pragma once

#include <algorithm>
#include <array>
#include <cmath>

/// The published formulas for transfer functions and colour spaces, in double precision. Linear light is in
/// nits for HDR; for SDR displays and their transfer functions, 1 is white.
namespace mmd::light_formulas {

using Color = std::array<double, 3>;  ///< red, green, blue
using Matrix = std::array<Color, 3>;

// SMPTE ST 2084 (PQ). Codes are from 0 to 1.
inline double PqToNits(double code) {
    const double power = std::pow(code, 1 / 78.84375);
    return 10000 *
           std::pow(std::max(power - 0.8359375, 0.0) / (18.8515625 - 18.6875 * power), 1 / 0.1593017578125);
}
inline double NitsToPq(double nits) {
    const double power = std::pow(std::max(nits, 0.0) / 10000, 0.1593017578125);
    return std::pow((0.8359375 + 18.8515625 * power) / (1 + 18.6875 * power), 78.84375);
}

// BT.709, for videos.
inline double VideoOf(double light) {
    return light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099;
}
inline double LightOfVideo(double code) {
    return code < 0.081 ? code / 4.5 : std::pow((code + 0.099) / 1.099, 1 / 0.45);
}
// sRGB, for desktops.
inline double DesktopOf(double light) {
    return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
}
inline double LightOfDesktop(double code) {
    return code <= 0.04045 ? code / 12.92 : std::pow((code + 0.055) / 1.055, 2.4);
}

// HLG for displays of 1,000 nits, whose system gamma is 1.2.
inline constexpr double kHlgA = 0.17883277, kHlgB = 0.28466892, kHlgC = 0.55991073;
/// Luminance of linear BT.2020 colours.
inline double BrightnessOf(const Color& wide) {
    return 0.2627 * wide[0] + 0.678 * wide[1] + 0.0593 * wide[2];
}
inline Color HlgToNits(Color code) {
    for (double& part : code)
        part = part <= 0.5 ? part * part / 3 : (std::exp((part - kHlgC) / kHlgA) + kHlgB) / 12;
    const double factor = 1000 * std::pow(BrightnessOf(code), 0.2);
    return {code[0] * factor, code[1] * factor, code[2] * factor};
}
inline Color NitsToHlg(Color light) {
    for (double& part : light) part /= 1000;
    const double factor = std::pow(std::max(BrightnessOf(light), 1e-9), -0.2 / 1.2);
    for (double& part : light) {
        part *= factor;
        part = part <= 1.0 / 12 ? std::sqrt(3 * part) : kHlgA * std::log(12 * part - kHlgB) + kHlgC;
    }
    return light;
}

/// Multiplies a colour by a matrix.
inline Color Mix(const Matrix& matrix, const Color& color) {
    Color mixed{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t k = 0; k < 3; ++k) mixed[i] += matrix[i][k] * color[k];
    return mixed;
}
// Between the linear colours of BT.709 and BT.2020 ("wide").
inline constexpr Matrix kBt709ToWide{
    {{0.6274, 0.3293, 0.0433}, {0.0691, 0.9195, 0.0114}, {0.0164, 0.088, 0.8956}}};
inline constexpr Matrix kWideToBt709{
    {{1.6605, -0.5876, -0.0728}, {-0.1246, 1.1329, -0.0083}, {-0.0182, -0.1006, 1.1187}}};

/// Tone-maps `nits` of a picture with the range `darkest` to `brightest` to a display with the range `least`
/// to `most`, all in nits. This is the curve of ITU-R BT.2390: it works on PQ values, bends down from a knee
/// on, and raises the darkest values.
inline double MapTone(double nits, double darkest, double brightest, double most, double least = 0) {
    const double first = NitsToPq(darkest), range = NitsToPq(brightest) - first;
    const double top = (NitsToPq(most) - first) / range, bottom = (NitsToPq(least) - first) / range;
    const double knee = 1.5 * top - 0.5;
    double value = std::clamp((NitsToPq(nits) - first) / range, 0.0, 1.0);
    if (value >= knee && knee < 1) {
        // A Hermite spline from the knee to the display's brightest value.
        const double t = (value - knee) / (1 - knee);
        value = (2 * t * t * t - 3 * t * t + 1) * knee + (t * t * t - 2 * t * t + t) * (1 - knee) +
                (3 * t * t - 2 * t * t * t) * top;
    }
    return PqToNits((value + bottom * std::pow(1 - value, 4)) * range + first);
}

}  // namespace mmd::light_formulas
