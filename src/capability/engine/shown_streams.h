#pragma once

#include <cstdint>

namespace mmd {

class ActivityList;
class AdapterCore;
class GpuDevice;
struct DecisionInputs;

/// The frame rate of the video that the device decodes: 30 or 60, or what a setting says.
uint32_t CadenceRateOf(GpuDevice& device);
/// Whether a stream or the display is stereoscopic.
bool IsStereo(const ActivityList& streams, GpuDevice& device);
/// Fills in what blits don't describe: the state of the device and of its displays.
void DescribeDevice(DecisionInputs& inputs, const ActivityList& streams, GpuDevice& device);
/// Whether a setting turns video-quality features off for all applications.
bool IsVideoQualityForbidden(const AdapterCore& adapter);
/// Whether features may run. `needsPermission`: only if the user or a setting allows them for Direct3D 11.
bool AllowsVideoQuality(const AdapterCore& adapter, bool needsPermission);

}  // namespace mmd
