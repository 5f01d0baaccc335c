#include "videoproc/features/hdr/hdr_matrices.h"

#include <algorithm>

#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {
namespace {

ColorConversion ToFullRgb(PictureColors colors) {
    if (colors.matrix != PictureColors::Matrix::Bt2020) colors.isStudio = false;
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
    return CscMatrix(source.Device(), ToFullRgb(colors), {.application = &controls, .ignoresUser = true})
        .For(source)
        .Rows();
}

MatrixRows MakeEncodingRows(const VideoSurface& target, const PictureColors& colors) {
    return CscMatrix(InverseOf(ToFullRgb(colors))).For(target).Rows();
}

DisplayMatrices::DisplayMatrices(const GpuDevice& device, Gamut source, const ColorPrimaries& display,
                                 Gamut target) {
    const Matrix3 sourceToXyz = RgbToXyz(PrimariesOf(source)).value(),
                  targetToXyz = RgbToXyz(PrimariesOf(target)).value();
    const Matrix3 displayToXyz = RgbToXyz(display).value_or(targetToXyz);
    toDisplay = RowsOf(InverseOf(displayToXyz).value_or(kIdentity3) * sourceToXyz);
    const bool isBypassed = SettingsOf(device).GetValue(Setting::HDRQMXSBypass) != 0;
    toTarget = RowsOf(isBypassed ? kIdentity3 : InverseOf(targetToXyz).value_or(kIdentity3) * displayToXyz);
}

}  // namespace mmd
