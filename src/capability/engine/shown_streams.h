#pragma once

#include <cstdint>

namespace mmd {

class ActivityList;
class AdapterCore;
class GpuDevice;
struct DecisionInputs;

/// Pictures a second, as the device decodes them.
uint32_t CadenceRateOf(GpuDevice& device);
/// Whether a stream has pictures for both eyes, or the display shows such.
bool IsStereo(const ActivityList& streams, GpuDevice& device);
/// Fills in what no description tells: the state of the device and of its displays.
void DescribeDevice(DecisionInputs& inputs, const ActivityList& streams, GpuDevice& device);
/// Whether a setting keeps video quality from all pictures.
bool IsVideoQualityForbidden(const AdapterCore& adapter);
/// `asksForPermission`: the streams come from Direct3D 11, where video quality needs the user's leave.
bool AllowsVideoQuality(const AdapterCore& adapter, bool asksForPermission);

}  // namespace mmd
