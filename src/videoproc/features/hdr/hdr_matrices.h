#pragma once

#include <array>
#include <span>

#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/picture_colors.h"

namespace mmd {

// The matrices that HDR kernels take.

/// A row each for red, green and blue: three factors and an offset.
using MatrixRows = std::array<std::array<float, 4>, 3>;

inline std::span<const float> FlatRows(const MatrixRows& rows) { return {rows[0].data(), 12}; }

/// Whether YUV with these colours has full range.
bool IsFullRange(const PictureColors& yuv);

/// Returns the matrix from the YUV of a surface to RGB from 0 to 1. Kernels read 16-bit samples, whose upper
/// bits hold eight or ten.
MatrixRows MakeDecodingRows(const VideoSurface& source, const PictureColors& colors,
                            const ColorControls& controls);

// The same for kernels that get the range as a control bit: they convert studio range to full range before
// the matrix, and back after it.
MatrixRows MakeFullDecodingRows(const VideoSurface& source, const PictureColors& colors,
                                const ColorControls& controls);
/// Returns the matrix from RGB to the YUV of a surface.
MatrixRows MakeFullEncodingRows(const VideoSurface& target, const PictureColors& colors);

/// Returns the matrix from linear BT.709 to linear BT.2020, transposed, as its kernel takes columns.
MatrixRows Bt709ToBt2020Columns();

/// Maps the gamut in two steps: from CIE XYZ to the display's primaries, where colours are clipped to what it
/// can show, and from there to the gamut of the target.
struct DisplayMatrices {
    /// Kernels convert pictures to XYZ as if they had the gamut `expected`. If `source` is another one,
    /// `fromXyz` corrects that.
    DisplayMatrices(const GpuDevice& device, Gamut source, const ColorPrimaries& display, Gamut target,
                    Gamut expected = Gamut::Bt2020);

    MatrixRows fromXyz;
    MatrixRows toTarget;
};

}  // namespace mmd
