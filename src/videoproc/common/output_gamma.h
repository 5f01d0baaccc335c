#pragma once

namespace mmd {

class CscMatrix;
class GpuDevice;

/// The power that RGB pictures are raised to, from 0 to 1; 1 unless the display wants it.
float GetOutputGamma(const GpuDevice& device);

/// The same with a line in place of the curve's first part, up to where they meet.
struct OutputCurve {
    float exponent = 1;
    float slope = 0;  ///< 0 without a curve
};
OutputCurve GetOutputCurve(const GpuDevice& device);

/// How YUV becomes RGB.
struct RgbColors {
    const CscMatrix& matrix;
    float gamma = 0;  ///< 0 for the display's

    // NOLINTNEXTLINE(google-explicit-constructor): most pictures get the display's gamma
    RgbColors(const CscMatrix& colors, float power = 0) : matrix(colors), gamma(power) {}
    float GammaFor(const GpuDevice& device) const { return gamma != 0 ? gamma : GetOutputGamma(device); }
};

}  // namespace mmd
