/*
 * Builds 3x3 matrices that take linear RGB from one set of primaries to another by way of CIE XYZ.
 * Chromaticities become an RGB to XYZ matrix, and multiplying it by the inverse of another one
 * gives the direct conversion. Matrices act on column vectors, so the right factor of a product
 * applies first. A matrix that can't be made travels as an empty optional, for which callers
 * choose a fallback. No state is kept between calls.
 */
#include "videoproc/common/gamut_matrix.h"

#include <algorithm>
#include <cmath>

namespace mmd {

std::optional<Matrix3> InverseOf(const Matrix3& m) {
    constexpr float kSmallest = 1e-7f;  // determinant of a matrix that has an inverse
    Matrix3 adjugate;
    for (size_t i = 0; i < 3; ++i) {
        const size_t next = (i + 1) % 3;
        const size_t last = (i + 2) % 3;
        for (size_t j = 0; j < 3; ++j) {
            const size_t right = (j + 1) % 3;
            const size_t farRight = (j + 2) % 3;
            // Cyclic indices give each cofactor its sign: for i = 0, j = 1 this is m[1][2] *
            // m[2][0] - m[1][0] * m[2][2], already negated. Storing at [j][i] transposes.
            adjugate[j][i] = m[next][right] * m[last][farRight] - m[next][farRight] * m[last][right];
        }
    }
    const float determinant = m[0][0] * adjugate[0][0] + m[0][1] * adjugate[1][0] + m[0][2] * adjugate[2][0];
    // Negated so that a NaN determinant also counts as not invertible.
    if (!(std::abs(determinant) >= kSmallest)) return {};
    for (auto& row : adjugate)
        for (float& value : row) value /= determinant;
    return adjugate;
}

Matrix3 operator*(const Matrix3& left, const Matrix3& right) {
    // Zeroed because the loop adds to it.
    Matrix3 product{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j)
            for (size_t k = 0; k < 3; ++k) product[i][j] += left[i][k] * right[k][j];
    return product;
}

const ColorPrimaries& PrimariesOf(Gamut gamut) {
    // Static, as the function returns a reference to it.
    static constexpr ColorPrimaries kBt601{{0.63f, 0.34f}, {0.31f, 0.595f}, {0.155f, 0.07f}, kDaylight};
    return gamut == Gamut::Bt601 ? kBt601 : gamut == Gamut::Bt2020 ? kBt2020Primaries : kBt709Primaries;
}

Gamut GamutOf(ColorConversion conversion) {
    using enum ColorConversion;
    if (conversion == RgbToBt709 || conversion == StudioRgbToBt709) return Gamut::Bt709;
    if (conversion == RgbToBt601 || conversion == StudioRgbToBt601) return Gamut::Bt601;
    if (conversion == RgbToBt2020 || conversion == RgbToFullBt2020) return Gamut::Bt2020;
    return Gamut::Unknown;
}

/// The columns of the matrix are the primaries in XYZ, scaled such that their sum is white.
std::optional<Matrix3> RgbToXyz(const ColorPrimaries& primaries) {
    const auto& [red, green, blue, white] = primaries;
    const auto zOf = [](const ColorPrimaries::Place& place) { return 1 - place[0] - place[1]; };
    Matrix3 matrix{
        {{red[0], green[0], blue[0]}, {red[1], green[1], blue[1]}, {zOf(red), zOf(green), zOf(blue)}}};
    const auto inverse = InverseOf(matrix);
    // The next line divides by the white's y.
    if (!inverse || white[1] == 0) return {};
    // White in XYZ with Y = 1: D65 gives about 0.9505, 1, 1.0891.
    const std::array<float, 3> whiteXyz{white[0] / white[1], 1, zOf(white) / white[1]};
    for (size_t i = 0; i < 3; ++i) {
        const auto& row = (*inverse)[i];
        const float share = row[0] * whiteXyz[0] + row[1] * whiteXyz[1] + row[2] * whiteXyz[2];
        if (!(share > 0)) return {};  // the primaries can't make this white
        // Scales a whole column; `inverse` was taken before, so later shares aren't affected.
        for (auto& part : matrix) part[i] *= share;
    }
    return matrix;
}

/// Whether the display's primaries can mix each of the gamut's without negative shares.
bool HasColorsOf(Gamut gamut, const ColorPrimaries& display) {
    constexpr float kRounded = 0.001f;  // host drivers round the display's primaries
    const auto displayToXyz = RgbToXyz(display);
    const auto toDisplay = displayToXyz ? InverseOf(*displayToXyz) : std::nullopt;
    if (!toDisplay) return true;
    const Matrix3 shares = *toDisplay * RgbToXyz(PrimariesOf(gamut)).value();
    // Column i holds the display's shares for the gamut's primary i. A negative one means that it
    // lies outside the display's triangle.
    return std::ranges::all_of(shares, [](const auto& row) { return std::ranges::min(row) >= -kRounded; });
}

Matrix3 GamutMatrix(Gamut from, Gamut to, const ColorPrimaries* source) {
    if (from == Gamut::Unknown || to == Gamut::Unknown || from == to) return kIdentity3;
    auto toXyz = source ? RgbToXyz(*source) : std::nullopt;
    // Covers a missing `source` as well as one with unusable primaries.
    if (!toXyz) toXyz = RgbToXyz(PrimariesOf(from));
    return InverseOf(*RgbToXyz(PrimariesOf(to))).value() * *toXyz;
}

}  // namespace mmd
