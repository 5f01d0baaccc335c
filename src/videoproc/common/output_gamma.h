#pragma once

namespace mmd {

class MmdDeviceBase;

/// The power that RGB pictures are raised to, from 0 to 1; 1 unless the display wants it.
float GetOutputGamma(const MmdDeviceBase& device);

}  // namespace mmd
