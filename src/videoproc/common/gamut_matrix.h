#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/csc_matrix.h"

namespace mmd {

using Matrix3 = std::array<std::array<float, 3>, 3>;

inline constexpr Matrix3 kIdentity3{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

std::optional<Matrix3> InverseOf(const Matrix3& matrix);  ///< nothing if the matrix has no inverse
Matrix3 operator*(const Matrix3& left, const Matrix3& right);

/// The primaries and the white point of RGB, as CIE 1931 x and y.
struct ColorPrimaries {
    using Place = std::array<float, 2>;

    Place red{};
    Place green{};
    Place blue{};
    Place white{};
};

inline constexpr ColorPrimaries::Place kDaylight{0.3127f, 0.329f};  ///< the white point D65
inline constexpr ColorPrimaries kBt709Primaries{{0.64f, 0.33f}, {0.3f, 0.6f}, {0.15f, 0.06f}, kDaylight},
    kBt2020Primaries{{0.708f, 0.292f}, {0.17f, 0.797f}, {0.131f, 0.046f}, kDaylight};

enum class Gamut : uint8_t { Unknown, Bt601, Bt709, Bt2020 };

const ColorPrimaries& PrimariesOf(Gamut gamut);  ///< those of BT.709 for `Unknown`
/// The gamut of the YUV that the conversion makes. `Unknown` for RGB and for full-range BT.601 and BT.709.
Gamut GamutOf(ColorConversion conversion);

/// Returns the matrix from linear RGB to CIE XYZ, or nothing if the primaries can't mix their white.
std::optional<Matrix3> RgbToXyz(const ColorPrimaries& primaries);
/// Whether a display can show all colours of the gamut. Also true if its primaries are invalid.
bool HasColorsOf(Gamut gamut, const ColorPrimaries& display);

/// Returns the matrix that converts linear RGB from one gamut to another; the identity if either is unknown.
/// `source`: the real primaries of the picture, if they are known better than by its gamut.
Matrix3 GamutMatrix(Gamut from, Gamut to, const ColorPrimaries* source = nullptr);

}  // namespace mmd
