#pragma once

namespace mmd {

class MmdDeviceBase;

/// The power that RGB pictures are raised to, from 0 to 1; 1 unless the display wants it.
float GetOutputGamma(const MmdDeviceBase& device);

/// The same with a line in place of the curve's first part, where that would be steeper.
struct OutputCurve {
    float exponent = 1;
    float slope = 0;  ///< 0 without a curve
};
OutputCurve GetOutputCurve(const MmdDeviceBase& device);

}  // namespace mmd
