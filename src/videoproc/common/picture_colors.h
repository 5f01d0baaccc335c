#pragma once

#include <cstdint>

#include "programs/composition.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/gamut_matrix.h"

namespace mmd {

/// What the values of a picture mean, or of the display that shows it.
struct Colorimetry {
    programs::TransferFunction curve{};
    Gamut gamut = Gamut::Unknown;

    bool operator==(const Colorimetry&) const = default;
    /// Whether the same values look the same in both. Nobody can tell of an unknown gamut.
    bool IsLike(const Colorimetry& other) const;
};

/// How applications name the colours of a picture.
struct PictureColors {
    enum class Matrix : uint8_t { Bt601, Bt709, FullBt601, Bt2020, FullBt709 };

    Matrix matrix = Matrix::Bt601;
    /// Ends at 16 and 235. Of RGB and BT.2020 that says how the picture was made, else what RGB it becomes.
    bool isStudio = false;
    programs::TransferFunction curve{};

    bool operator==(const PictureColors&) const = default;
    /// What applications mean that say nothing.
    static PictureColors UsualFor(const VideoSurface& picture);
    ColorConversion ToRgb() const;
    /// Whether YUV begins with 0 and ends with 255.
    bool HasFullYuv() const;
    /// As RGB that ends at 16 and 235, or has the full range.
    PictureColors InRange(bool endsEarly) const;
    PictureColors InFullRgb() const { return InRange(false); }
    Colorimetry ToColorimetry() const;
};

}  // namespace mmd
