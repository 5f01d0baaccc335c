/*
 * Converts colours between transfer functions and gamuts by way of linear light, and calculates
 * the matrices for such conversions. Apply decodes a pixel with ToLight, multiplies it by the
 * gamut matrix and encodes it with FromLight; if one side is HLG, BrightenScene runs on the linear
 * values next to that side. AfterXyz and InverseOf work on rows of three factors and an offset.
 */
#include "simulator/gpu/programs/light.h"

#include <algorithm>
#include <cmath>

namespace sim {
namespace {

using programs::TransferFunction;

// Constants of PQ (SMPTE ST 2084).
constexpr float kPqM1 = 0.1593017578f, kPqM2 = 78.84375f, kPqC1 = 0.8359375f, kPqC2 = 18.8515625f,
                kPqC3 = 18.6875f;
// Constants of HLG.
constexpr float kHlgA = 0.17883277f, kHlgB = 0.28466892f, kHlgC = 0.55991073f;

}  // namespace

float ToLight(TransferFunction curve, float value) {
    // A negative base with a fractional exponent would make std::pow return NaN, so values below 0
    // count as black.
    value = std::max(value, 0.0f);
    switch (curve) {
        case TransferFunction::Sdr:
            return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
        case TransferFunction::Pq: {
            const float power = std::pow(value, 1 / kPqM2);
            // For a value of 1 the fraction is 0.1640625 / 0.1640625, so the light is 1 too. Codes
            // whose power is below kPqC1 give 0.
            return std::pow(std::max(power - kPqC1, 0.0f) / (kPqC2 - kPqC3 * power), 1 / kPqM1);
        }
        case TransferFunction::Hlg:
            return value <= 0.5f ? value * value / 3 : (std::exp((value - kHlgC) / kHlgA) + kHlgB) / 12;
        case TransferFunction::Linear: break;
    }
    return value;
}

float FromLight(TransferFunction curve, float light) {
    light = std::max(light, 0.0f);
    switch (curve) {
        case TransferFunction::Sdr:
            return light <= 0.0031308f ? light * 12.92f : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f;
        case TransferFunction::Pq: {
            const float power = std::pow(light, kPqM1);
            return std::pow((kPqC1 + kPqC2 * power) / (1 + kPqC3 * power), kPqM2);
        }
        case TransferFunction::Hlg:
            // The branches meet at 1/12, where the root of 3/12 is 0.5; that is the code at which
            // ToLight changes its branch.
            return light <= 1.0f / 12 ? std::sqrt(3 * light) : kHlgA * std::log(12 * light - kHlgB) + kHlgC;
        case TransferFunction::Linear: break;
    }
    return light;
}

std::array<std::array<float, 4>, 3> AfterXyz(const std::array<std::array<float, 4>, 3>& fromXyz,
                                             const std::array<std::array<float, 3>, 3>& toXyz) {
    std::array<std::array<float, 4>, 3> rows{};
    // Only the 3 x 3 parts are multiplied: offsets in `fromXyz` are ignored, and the fourth column
    // of the result stays 0.
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j)
            for (size_t k = 0; k < 3; ++k) rows[i][j] += fromXyz[i][k] * toXyz[k][j];
    return rows;
}

std::array<std::array<float, 4>, 3> InverseOf(const std::array<std::array<float, 4>, 3>& rows) {
    std::array<std::array<float, 3>, 3> columns;
    for (size_t i = 0; i < 3; ++i) {
        const auto &a = rows[(i + 1) % 3], &b = rows[(i + 2) % 3];
        // The cross product of the two other rows. Because they are taken in cyclic order, the
        // cofactors have the right signs already.
        columns[i] = {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
    }
    const float size = rows[0][0] * columns[0][0] + rows[0][1] * columns[0][1] + rows[0][2] * columns[0][2];
    std::array<std::array<float, 4>, 3> inverse{};
    for (size_t row = 0; row < 3 && size != 0; ++row)
        for (size_t i = 0; i < 3; ++i) {
            inverse[row][i] = columns[i][row] / size;
            // From out = M * in + offset follows in = inverse * out - inverse * offset; this adds
            // up the last term.
            inverse[row][3] -= inverse[row][i] * rows[i][3];
        }
    return inverse;
}

void BrightenScene(std::array<float, 3>& light, float power) {
    const float brightness = 0.2627f * light[0] + 0.678f * light[1] + 0.0593f * light[2];
    // With a negative power, a brightness of 0 would give infinity, and black multiplied by it
    // would be NaN.
    if (brightness <= 0) return;
    // One factor for all three parts keeps their ratios. Grey of 0.5 with a power of 0.2 becomes
    // 0.5 to the power of 1.2, about 0.435.
    for (float& part : light) part *= std::pow(brightness, power);
}

void LightConversion::Apply(Texels& colors, uint32_t count) const {
    if (!IsNeeded()) return;
    for (uint32_t i = 0; i < count; ++i) {
        std::array<float, 3> light{ToLight(from, colors.z[i]), ToLight(from, colors.y[i]),
                                   ToLight(from, colors.x[i])};
        if (from == TransferFunction::Hlg) BrightenScene(light, kSceneToDisplay);
        std::array<float, 3> shown{};
        for (size_t row = 0; row < 3; ++row)
            for (size_t part = 0; part < 3; ++part) shown[row] += factor * gamut[row][part] * light[part];
        if (to == TransferFunction::Hlg) BrightenScene(shown, kDisplayToScene);
        const auto encode = [&](float part) {
            const float code = FromLight(to, part);
            return to == TransferFunction::Linear ? code
                                                  : std::min(code, 1.0f);  // only linear values can exceed 1
        };
        colors.z[i] = encode(shown[0]);
        colors.y[i] = encode(shown[1]);
        colors.x[i] = encode(shown[2]);
    }
}

}  // namespace sim
