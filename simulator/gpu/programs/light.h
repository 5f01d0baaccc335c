#pragma once

#include <array>
#include <cstdint>

#include "programs/composition.h"
#include "simulator/gpu/shading/span.h"

namespace sim {

// Between the values of a picture and light, which counts 1 for the most that the curve knows.
float ToLight(programs::TransferFunction curve, float value);
float FromLight(programs::TransferFunction curve, float light);

/// Red, green and blue of scenes whose bright parts displays show brighter, or the way back.
void BrightenScene(std::array<float, 3>& light, float power);
inline constexpr float kSceneToDisplay = 0.2f, kDisplayToScene = -0.2f / 1.2f;

/// Light of BT.2020 and of BT.709 in CIE XYZ.
inline constexpr std::array<std::array<float, 3>, 3> kWideToXyz{{{0.6369580f, 0.1446169f, 0.1688810f},
                                                                 {0.2627002f, 0.6779981f, 0.0593017f},
                                                                 {0, 0.0280727f, 1.0609851f}}},
    kPlainToXyz{{{0.4123908f, 0.3575843f, 0.1804808f},
                 {0.2126390f, 0.7151687f, 0.0721923f},
                 {0.0193308f, 0.1191948f, 0.9505322f}}};
/// What comes of light by way of XYZ.
std::array<std::array<float, 4>, 3> AfterXyz(const std::array<std::array<float, 4>, 3>& fromXyz,
                                             const std::array<std::array<float, 3>, 3>& toXyz);

/// The way back from what rows of factors and offsets make of a colour; zeros where there is none.
std::array<std::array<float, 4>, 3> InverseOf(const std::array<std::array<float, 4>, 3>& rows);

/// Turns the colours of a picture into those of the display that shows it.
struct LightConversion {
    programs::TransferFunction from{};
    programs::TransferFunction to{};
    /// What red, green and blue light are made of.
    std::array<std::array<float, 4>, 3> gamut{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    float factor = 1;

    bool operator==(const LightConversion&) const = default;
    bool IsNeeded() const { return *this != LightConversion{.from = from, .to = from}; }
    /// Colours are blue, green, red.
    void Apply(Texels& colors, uint32_t count) const;
};

}  // namespace sim
