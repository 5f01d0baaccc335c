#pragma once

namespace mmd {

class CscMatrix;
class GpuDevice;

/// Returns the exponent for RGB from 0 to 1 on the display: 1 unless the user corrects its gamma.
float GetOutputGamma(const GpuDevice& device);

/// The same for passes that can begin the curve with a straight line, as it is very steep near black.
struct OutputCurve {
    float exponent = 1;
    float slope = 0;  ///< of the line; 0: there is none
};
OutputCurve GetOutputCurve(const GpuDevice& device);

/// How YUV is converted to RGB: by a matrix, and then by an exponent.
struct RgbColors {
    const CscMatrix& matrix;
    float gamma = 0;  ///< the exponent for the result; 0: that of `GetOutputGamma`

    // NOLINTNEXTLINE(google-explicit-constructor): most pictures get the display's gamma
    RgbColors(const CscMatrix& colors, float power = 0) : matrix(colors), gamma(power) {}
    float GammaFor(const GpuDevice& device) const { return gamma != 0 ? gamma : GetOutputGamma(device); }
};

}  // namespace mmd
