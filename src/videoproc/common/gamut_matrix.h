#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/csc_matrix.h"

namespace mmd {

using Matrix3 = std::array<std::array<float, 3>, 3>;

inline constexpr Matrix3 kIdentity3{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

/// Empty for a matrix that has no inverse.
std::optional<Matrix3> InverseOf(const Matrix3& matrix);
Matrix3 operator*(const Matrix3& left, const Matrix3& right);

/// The colours of light that a picture mixes, each as x and y.
struct ColorPrimaries {
    using Place = std::array<float, 2>;

    Place red{};
    Place green{};
    Place blue{};
    Place white{};
};

enum class Gamut : uint8_t { Unknown, Bt601, Bt709, Bt2020 };

const ColorPrimaries& PrimariesOf(Gamut gamut);
/// The gamut of the YUV that the conversion makes; unknown for those to RGB.
Gamut GamutOf(ColorConversion conversion);

/// Linear light to CIE XYZ. Empty if the primaries lie on a line.
std::optional<Matrix3> RgbToXyz(const ColorPrimaries& primaries);
/// Whether a display mixes all colours of the gamut from its own primaries.
bool HasColorsOf(Gamut gamut, const ColorPrimaries& display);

/// Turns linear light for one gamut into that for another one. Changes nothing if either is unknown. The
/// source may tell its real primaries.
Matrix3 GamutMatrix(Gamut from, Gamut to, const ColorPrimaries* source = nullptr);

}  // namespace mmd
