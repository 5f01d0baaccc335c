#pragma once

#include <array>
#include <span>

#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/picture_colors.h"

namespace mmd {

/// A row each for red, green and blue: three factors and an offset.
using MatrixRows = std::array<std::array<float, 4>, 3>;

inline std::span<const float> FlatRows(const MatrixRows& rows) { return {rows[0].data(), 12}; }

/// Returns the matrix from YUV to RGB (0 to 1), for kernels that read 8 or 10 bits as the upper ones of 16.
MatrixRows MakeDecodingRows(const VideoSurface& source, const PictureColors& colors,
                            const ColorControls& controls);

// The same for kernels that get the range as a flag, and convert studio range before or after the matrix.
MatrixRows MakeFullDecodingRows(const VideoSurface& source, const PictureColors& colors,
                                const ColorControls& controls);
/// Returns the matrix from RGB to the YUV of a surface.
MatrixRows MakeFullEncodingRows(const VideoSurface& target, const PictureColors& colors);

/// Returns the matrix from linear BT.709 to linear BT.2020, transposed, as its kernel takes columns.
MatrixRows Bt709ToBt2020Columns();

/// Map the gamut in two steps: from CIE XYZ to the display's linear RGB, which clips, then to the target's.
struct DisplayMatrices {
    /// Kernels convert to XYZ as if from the gamut `expected`. For another `source`, `fromXyz` corrects that.
    DisplayMatrices(const GpuDevice& device, Gamut source, const ColorPrimaries& display, Gamut target,
                    Gamut expected = Gamut::Bt2020);

    MatrixRows fromXyz;
    MatrixRows toTarget;
};

}  // namespace mmd
