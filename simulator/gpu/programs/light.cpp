#include "simulator/gpu/programs/light.h"

#include <algorithm>
#include <cmath>

namespace sim {
namespace {

using programs::LightCurve;

// The constants of the curve for 10,000 nits.
constexpr float kPqM1 = 0.1593017578f, kPqM2 = 78.84375f, kPqC1 = 0.8359375f, kPqC2 = 18.8515625f,
                kPqC3 = 18.6875f;
// And of the one that joins a root and a logarithm.
constexpr float kHlgA = 0.17883277f, kHlgB = 0.28466892f, kHlgC = 0.55991073f;

}  // namespace

float ToLight(LightCurve curve, float value) {
    value = std::max(value, 0.0f);
    switch (curve) {
        case LightCurve::Usual:
            return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
        case LightCurve::Pq: {
            const float power = std::pow(value, 1 / kPqM2);
            return std::pow(std::max(power - kPqC1, 0.0f) / (kPqC2 - kPqC3 * power), 1 / kPqM1);
        }
        case LightCurve::Hlg:
            return value <= 0.5f ? value * value / 3 : (std::exp((value - kHlgC) / kHlgA) + kHlgB) / 12;
        case LightCurve::Linear:
            break;
    }
    return value;
}

float FromLight(LightCurve curve, float light) {
    light = std::max(light, 0.0f);
    switch (curve) {
        case LightCurve::Usual:
            return light <= 0.0031308f ? light * 12.92f : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f;
        case LightCurve::Pq: {
            const float power = std::pow(light, kPqM1);
            return std::pow((kPqC1 + kPqC2 * power) / (1 + kPqC3 * power), kPqM2);
        }
        case LightCurve::Hlg:
            return light <= 1.0f / 12 ? std::sqrt(3 * light) : kHlgA * std::log(12 * light - kHlgB) + kHlgC;
        case LightCurve::Linear:
            break;
    }
    return light;
}

void LightConversion::Apply(Texels& colours, uint32_t count) const {
    if (!IsNeeded()) return;
    for (uint32_t i = 0; i < count; ++i) {
        const float red = ToLight(from, colours.z[i]), green = ToLight(from, colours.y[i]),
                    blue = ToLight(from, colours.x[i]);
        const auto mix = [&](uint32_t row) {
            return FromLight(to,
                             factor * (gamut[row][0] * red + gamut[row][1] * green + gamut[row][2] * blue));
        };
        colours.z[i] = mix(0);
        colours.y[i] = mix(1);
        colours.x[i] = mix(2);
    }
}

}  // namespace sim
