#pragma once

#include <array>
#include <span>

#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/picture_colors.h"

namespace mmd {

/// As GPU programs take them.
using MatrixRows = std::array<std::array<float, 4>, 3>;

inline std::span<const float> FlatRows(const MatrixRows& rows) { return {rows[0].data(), 12}; }

bool IsFullRange(const PictureColors& yuv);

/// From the values of a surface's planes to red, green and blue from 0 to 1. Kernels read sixteen bits of
/// each, of which eight come first.
MatrixRows MakeDecodingRows(const VideoSurface& source, const PictureColors& colors,
                            const ColorControls& controls);

// The same for kernels that are told of codes from 16 to 235: these become full YUV before the matrix, and
// come of it behind that.
MatrixRows MakeFullDecodingRows(const VideoSurface& source, const PictureColors& colors,
                                const ColorControls& controls);
/// From red, green and blue to the planes of a surface.
MatrixRows MakeFullEncodingRows(const VideoSurface& target, const PictureColors& colors);

/// Light of BT.709 to that of BT.2020, for kernels that take a column after the other.
MatrixRows Bt709ToBt2020Columns();

/// CIE XYZ to the light of a display, and from there to the gamut in which the target names colours.
struct DisplayMatrices {
    /// Programs bring pictures to XYZ by themselves. Where they take them for some of another gamut, the
    /// matrix makes up for it.
    DisplayMatrices(const GpuDevice& device, Gamut source, const ColorPrimaries& display, Gamut target,
                    Gamut expected = Gamut::Bt2020);

    MatrixRows fromXyz;
    MatrixRows toTarget;
};

}  // namespace mmd
