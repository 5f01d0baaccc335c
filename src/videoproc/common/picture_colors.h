#pragma once

#include <cstdint>

#include "programs/composition.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/gamut_matrix.h"

namespace mmd {

/// The transfer function and the gamut of a picture or a display.
struct Colorimetry {
    programs::TransferFunction curve{};
    Gamut gamut = Gamut::Unknown;

    bool operator==(const Colorimetry&) const = default;
    /// Whether the same values look the same in both. An unknown gamut counts as the other one.
    bool IsLike(const Colorimetry& other) const;
};

/// How applications describe the colours of a picture.
struct PictureColors {
    enum class Matrix : uint8_t { Bt601, Bt709, FullBt601, Bt2020, FullBt709 };

    Matrix matrix = Matrix::Bt601;
    /// For BT.2020: whether the YUV has studio range, as `Matrix` has a single value for both of its ranges.
    /// For others: whether RGB has studio range (16 to 235), be it the picture or the result for its YUV.
    bool isStudio = false;
    programs::TransferFunction curve{};

    bool operator==(const PictureColors&) const = default;
    /// Returns what holds if the application describes nothing: BT.601 or BT.709, by the picture's size.
    static PictureColors UsualFor(const VideoSurface& picture);
    ColorConversion ToRgb() const;  ///< the conversion from YUV to RGB
    bool HasFullYuv() const;        ///< whether the picture's YUV has full range
    bool IsBt2020() const { return matrix == Matrix::Bt2020; }
    /// Returns the same colours for a conversion to studio range or full range RGB.
    PictureColors InRange(bool wantsStudio) const;
    PictureColors InFullRgb() const { return InRange(false); }
    Colorimetry ToColorimetry() const;
};

}  // namespace mmd
