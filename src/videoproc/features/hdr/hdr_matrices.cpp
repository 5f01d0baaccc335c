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
float StepsOf(ColourConversion conversion) {
    return conversion == ColourConversion::Bt2020ToRgb || conversion == ColourConversion::RgbToBt2020
               ? 1023.0f
               : 1020.0f;
}

ColourConversion ToFullRgb(PictureColours colours) {
    if (colours.matrix != PictureColours::Matrix::Bt2020) colours.isStudio = false;
    return colours.ToRgb();
}

MatrixRows RowsOf(const Matrix3& matrix) {
    MatrixRows rows{};
    for (size_t i = 0; i < rows.size(); ++i) std::ranges::copy(matrix[i], rows[i].begin());
    return rows;
}

}  // namespace

bool IsFullRange(const PictureColours& yuv) {
    using enum PictureColours::Matrix;
    return yuv.matrix == FullBt601 || (yuv.matrix == Bt2020 && !yuv.isStudio);
}

MatrixRows MakeDecodingRows(const VideoSurface& source, const PictureColours& colours,
                            const ColourControls& controls) {
    const ColourConversion conversion = ToFullRgb(colours);
    MatrixRows rows =
        CscMatrix(source.Device(), conversion, {.application = &controls, .usesUserColours = true}).Rows();
    for (auto& row : rows)
        for (size_t i = 0; i < 3; ++i) row[i] *= StepsOf(source) / StepsOf(conversion);
    return rows;
}

MatrixRows MakeEncodingRows(const VideoSurface& target, const PictureColours& colours) {
    const ColourConversion conversion = InverseOf(ToFullRgb(colours));
    MatrixRows rows = CscMatrix(conversion).Rows();
    for (auto& row : rows)
        for (float& factor : row) factor *= StepsOf(conversion) / StepsOf(target);
    // Grey has to stay grey, to the last bit.
    constexpr float kBlack = 64, kGrey = 512;
    rows[0][3] = IsFullRange(colours) ? 0 : kBlack / StepsOf(target);
    rows[1][3] = rows[2][3] = kGrey / StepsOf(target);
    return rows;
}

DisplayMatrices::DisplayMatrices(const MmdDeviceBase& device, Gamut source, const ColourPrimaries& display,
                                 Gamut target) {
    const Matrix3 sourceToXyz = RgbToXyz(PrimariesOf(source)).value(),
                  targetToXyz = RgbToXyz(PrimariesOf(target)).value();
    const Matrix3 displayToXyz = RgbToXyz(display).value_or(targetToXyz);
    toDisplay = RowsOf(InverseOf(displayToXyz).value_or(kIdentity3) * sourceToXyz);
    const bool isBypassed = device.Adapter().GetSettings().GetValue(Setting::HDRQMXSBypass) != 0;
    toTarget = RowsOf(isBypassed ? kIdentity3 : InverseOf(targetToXyz).value_or(kIdentity3) * displayToXyz);
}

}  // namespace mmd
