#pragma once

#include <array>
#include <cstdint>

#include "programs/composition.h"
#include "simulator/gpu/shading/span.h"

namespace sim {

// Between the values of a picture and light, which counts 1 for the most that the curve knows.
float ToLight(programs::LightCurve curve, float value);
float FromLight(programs::LightCurve curve, float light);

/// Red, green and blue of scenes whose bright parts displays show brighter, or the way back.
void BrightenScene(std::array<float, 3>& light, float power);
inline constexpr float kSceneToDisplay = 0.2f, kDisplayToScene = -0.2f / 1.2f;

/// Turns the colours of a picture into those of the display that shows it.
struct LightConversion {
    programs::LightCurve from{};
    programs::LightCurve to{};
    /// What red, green and blue light are made of.
    std::array<std::array<float, 4>, 3> gamut{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    float factor = 1;

    bool operator==(const LightConversion&) const = default;
    bool IsNeeded() const { return *this != LightConversion{.from = from, .to = from}; }
    /// Colours are blue, green, red.
    void Apply(Texels& colors, uint32_t count) const;
};

}  // namespace sim
