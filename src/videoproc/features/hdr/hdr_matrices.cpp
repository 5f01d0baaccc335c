#include "videoproc/features/hdr/hdr_matrices.h"

#include <algorithm>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// Returns the conversion to full-range RGB. `isStudio` is about YUV for BT.2020, but about RGB for others.
ColorConversion ToFullRgb(PictureColors colors) {
    if (!colors.IsBt2020()) colors.isStudio = false;
    return colors.ToRgb();
}

MatrixRows RowsOf(const Matrix3& matrix) {
    MatrixRows rows{};
    for (size_t i = 0; i < rows.size(); ++i) std::ranges::copy(matrix[i], rows[i].begin());
    return rows;
}

}  // namespace

bool IsFullRange(const PictureColors& yuv) {
    using enum PictureColors::Matrix;
    return yuv.matrix == FullBt601 || yuv.matrix == FullBt709 || (yuv.matrix == Bt2020 && !yuv.isStudio);
}

MatrixRows MakeDecodingRows(const VideoSurface& source, const PictureColors& colors,
                            const ColorControls& controls) {
    MatrixRows rows =
        CscMatrix(source.Device(), ToFullRgb(colors), {.application = &controls, .ignoresUser = true})
            .For(source)
            .Rows();
    // 8-bit samples lie in the upper half of 16 bits: 255 is read as 65280 of 65535.
    constexpr float kUpperBits = 65535.0f / 65280;
    if (source.GetFormat() != SurfaceFormat::P010)
        for (auto& row : rows)
            for (size_t i = 0; i < 3; ++i) row[i] *= kUpperBits;
    return rows;
}

MatrixRows MakeFullDecodingRows(const VideoSurface& source, const PictureColors& colors,
                                const ColorControls& controls) {
    if (IsFullRange(colors)) return MakeDecodingRows(source, colors, controls);
    // The brightness is added to luma that was stretched from studio to full range.
    ColorControls widened = controls;
    widened.brightness *= 255.0f / 219;
    return CscMatrix(source.Device(), FromFullYuv(ToFullRgb(colors)),
                     {.application = &widened, .ignoresUser = true})
        .Rows();
}

MatrixRows MakeFullEncodingRows(const VideoSurface& target, const PictureColors& colors) {
    if (IsFullRange(colors)) return CscMatrix(InverseOf(ToFullRgb(colors))).For(target).Rows();
    return CscMatrix(InverseOf(FromFullYuv(ToFullRgb(colors)))).Rows();
}

MatrixRows Bt709ToBt2020Columns() {
    const Matrix3 matrix = GamutMatrix(Gamut::Bt709, Gamut::Bt2020);
    MatrixRows columns{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j) columns[j][i] = matrix[i][j];
    return columns;
}

/// The kernel converts the source to XYZ, the first matrix that to the display, the second to the target.
DisplayMatrices::DisplayMatrices(const GpuDevice& device, Gamut source, const ColorPrimaries& display,
                                 Gamut target, Gamut expected) {
    const auto toXyz = [](Gamut gamut) { return RgbToXyz(PrimariesOf(gamut)).value(); };
    const Matrix3 targetToXyz = toXyz(target);
    const Matrix3 displayToXyz = RgbToXyz(display).value_or(targetToXyz);
    Matrix3 xyzToDisplay = InverseOf(displayToXyz).value_or(kIdentity3);
    if (source != expected)
        xyzToDisplay = xyzToDisplay * toXyz(source) * InverseOf(toXyz(expected)).value_or(kIdentity3);
    fromXyz = RowsOf(xyzToDisplay);
    // The setting leaves colours in the display's gamut.
    const bool isBypassed = SettingsOf(device).GetValue(Setting::HDRQMXSBypass) != 0;
    toTarget = RowsOf(isBypassed ? kIdentity3 : InverseOf(targetToXyz).value_or(kIdentity3) * displayToXyz);
}

}  // namespace mmd
