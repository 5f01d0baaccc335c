#pragma once

#include <array>
#include <cstdint>

#include "programs/composition.h"
#include "simulator/gpu/shading/span.h"

namespace sim {

// Convert values to linear light and back, by a transfer function. 1 is the most that the function can
// express.
float ToLight(programs::TransferFunction curve, float value);
float FromLight(programs::TransferFunction curve, float light);

/// The OOTF of HLG: converts scene light to display light with `kSceneToDisplay`, and back with
/// `kDisplayToScene`.
void BrightenScene(std::array<float, 3>& light, float power);
inline constexpr float kSceneToDisplay = 0.2f, kDisplayToScene = -0.2f / 1.2f;

/// Linear RGB to CIE XYZ, for the primaries of BT.2020 and BT.709.
inline constexpr std::array<std::array<float, 3>, 3> kWideToXyz{{{0.6369580f, 0.1446169f, 0.1688810f},
                                                                 {0.2627002f, 0.6779981f, 0.0593017f},
                                                                 {0, 0.0280727f, 1.0609851f}}},
    kPlainToXyz{{{0.4123908f, 0.3575843f, 0.1804808f},
                 {0.2126390f, 0.7151687f, 0.0721923f},
                 {0.0193308f, 0.1191948f, 0.9505322f}}};
/// Combines two matrices: `toXyz` is applied first.
std::array<std::array<float, 4>, 3> AfterXyz(const std::array<std::array<float, 4>, 3>& fromXyz,
                                             const std::array<std::array<float, 3>, 3>& toXyz);

/// The inverse of a matrix with offsets; zeros if there is none.
std::array<std::array<float, 4>, 3> InverseOf(const std::array<std::array<float, 4>, 3>& rows);

/// Converts colours to another transfer function and gamut.
struct LightConversion {
    programs::TransferFunction from{};
    programs::TransferFunction to{};
    /// Gamut mapping in linear light.
    std::array<std::array<float, 4>, 3> gamut{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    float factor = 1;

    bool operator==(const LightConversion&) const = default;
    bool IsNeeded() const { return *this != LightConversion{.from = from, .to = from}; }
    /// Colours are in the order blue, green, red.
    void Apply(Texels& colors, uint32_t count) const;
};

}  // namespace sim
