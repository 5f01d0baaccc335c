#include "videoproc/features/hdr/hdr_matrices.h"

#include <algorithm>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {
namespace {

ColorConversion ToFullRgb(const PictureColors& colors) { return colors.InFullRgb().ToRgb(); }

MatrixRows RowsOf(const Matrix3& matrix) {
    MatrixRows rows{};
    for (size_t i = 0; i < rows.size(); ++i) std::ranges::copy(matrix[i], rows[i].begin());
    return rows;
}

}  // namespace

MatrixRows MakeDecodingRows(const VideoSurface& source, const PictureColors& colors,
                            const ColorControls& controls) {
    MatrixRows rows =
        CscMatrix(source.Device(), ToFullRgb(colors), {.application = &controls}).For(source).Rows();
    // 8-bit samples lie in the upper half of 16 bits: 255 is read as 65280 of 65535.
    constexpr float kUpperBits = 65535.0f / 65280;
    if (source.GetFormat() != SurfaceFormat::P010)
        for (auto& row : rows)
            for (size_t i = 0; i < 3; ++i) row[i] *= kUpperBits;
    return rows;
}

/// Returns the matrix for kernels that first convert studio YUV to full range themselves.
MatrixRows MakeFullDecodingRows(const VideoSurface& source, const PictureColors& colors,
                                const ColorControls& controls) {
    if (colors.HasFullYuv()) return MakeDecodingRows(source, colors, controls);
    // The brightness is added to luma that was stretched from studio to full range.
    ColorControls widened = controls;
    widened.brightness *= 255.0f / 219;
    return CscMatrix(source.Device(), FromFullYuv(ToFullRgb(colors)), {.application = &widened}).Rows();
}

MatrixRows MakeFullEncodingRows(const VideoSurface& target, const PictureColors& colors) {
    if (colors.HasFullYuv()) return CscMatrix(InverseOf(ToFullRgb(colors))).For(target).Rows();
    return CscMatrix(InverseOf(FromFullYuv(ToFullRgb(colors)))).Rows();
}

MatrixRows Bt709ToBt2020Columns() {
    const Matrix3 matrix = GamutMatrix(Gamut::Bt709, Gamut::Bt2020);
    MatrixRows columns{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j) columns[j][i] = matrix[i][j];  // the kernel takes columns
    return columns;
}

/// The kernel converts to XYZ, `fromXyz` from there to the display's RGB, and `toTarget` to the target's RGB.
DisplayMatrices::DisplayMatrices(const GpuDevice& device, Gamut source, const ColorPrimaries& display,
                                 Gamut target, Gamut expected) {
    const auto toXyz = [](Gamut gamut) { return RgbToXyz(PrimariesOf(gamut)).value(); };
    const Matrix3 targetToXyz = toXyz(target);
    const Matrix3 displayToXyz = RgbToXyz(display).value_or(targetToXyz);
    Matrix3 xyzToDisplay = InverseOf(displayToXyz).value_or(kIdentity3);
    // The kernel has converted the source as if its gamut was `expected`: undo that, and use the right one.
    if (source != expected)
        xyzToDisplay = xyzToDisplay * toXyz(source) * InverseOf(toXyz(expected)).value_or(kIdentity3);
    fromXyz = RowsOf(xyzToDisplay);
    // The setting leaves colours in the display's gamut. Kernels call the matrix to the target's gamut QMXS.
    const bool isBypassed = SettingsOf(device).GetValue(Setting::HDRQMXSBypass) != 0;
    toTarget = RowsOf(isBypassed ? kIdentity3 : InverseOf(targetToXyz).value_or(kIdentity3) * displayToXyz);
}

}  // namespace mmd
