#include "videoproc/features/hdr/hdr_matrices.h"

#include <algorithm>

#include "gpu/video_surface.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/settings.h"

namespace mmd {
namespace {

/// How many steps of ten bits an element of a plane counts as 1, and what a conversion takes for it.
float StepsOf(const VideoSurface& surface) {
    return surface.GetFormat() == SurfaceFormat::P010 ? 65535.0f / 64 : 1020.0f;
}
float StepsOf(ColorConversion conversion) {
    return conversion == ColorConversion::Bt2020ToRgb || conversion == ColorConversion::RgbToBt2020 ? 1023.0f
                                                                                                    : 1020.0f;
}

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
    return yuv.matrix == FullBt601 || (yuv.matrix == Bt2020 && !yuv.isStudio);
}

MatrixRows MakeDecodingRows(const VideoSurface& source, const PictureColors& colors,
                            const ColorControls& controls) {
    const ColorConversion conversion = ToFullRgb(colors);
    MatrixRows rows =
        CscMatrix(source.Device(), conversion, {.application = &controls, .usesUserColors = true}).Rows();
    for (auto& row : rows)
        for (size_t i = 0; i < 3; ++i) row[i] *= StepsOf(source) / StepsOf(conversion);
    return rows;
}

MatrixRows MakeEncodingRows(const VideoSurface& target, const PictureColors& colors) {
    const ColorConversion conversion = InverseOf(ToFullRgb(colors));
    MatrixRows rows = CscMatrix(conversion).Rows();
    for (auto& row : rows)
        for (float& factor : row) factor *= StepsOf(conversion) / StepsOf(target);
    // Grey has to stay grey, to the last bit.
    constexpr float kBlack = 64, kGrey = 512;
    rows[0][3] = IsFullRange(colors) ? 0 : kBlack / StepsOf(target);
    rows[1][3] = rows[2][3] = kGrey / StepsOf(target);
    return rows;
}

DisplayMatrices::DisplayMatrices(const MmdDeviceBase& device, Gamut source, const ColorPrimaries& display,
                                 Gamut target) {
    const Matrix3 sourceToXyz = RgbToXyz(PrimariesOf(source)).value(),
                  targetToXyz = RgbToXyz(PrimariesOf(target)).value();
    const Matrix3 displayToXyz = RgbToXyz(display).value_or(targetToXyz);
    toDisplay = RowsOf(InverseOf(displayToXyz).value_or(kIdentity3) * sourceToXyz);
    const bool isBypassed = device.Adapter().GetSettings().GetValue(Setting::HDRQMXSBypass) != 0;
    toTarget = RowsOf(isBypassed ? kIdentity3 : InverseOf(targetToXyz).value_or(kIdentity3) * displayToXyz);
}

}  // namespace mmd
