#include "frontend/compute_devices.h"

#include <new>

#include "compute/device.h"
#include "module/device_base.h"

namespace mmd {
namespace {

/// Writes the GPU's compute device to an application's list. Either of the list's two outputs may be null,
/// but not both. `isOfType` says whether the application wants GPUs at all.
template <typename List>
compute::CallStatus AnswerDevices(GpuDevice& device, const List& list, bool isOfType = true) try {
    if ((!list.devices && !list.count) || (list.devices && list.entries == 0))
        return compute::CallStatus::InvalidValue;
    if (list.platform != compute::kPlatform) return compute::CallStatus::InvalidPlatform;
    if (!isOfType) return compute::CallStatus::InvalidDeviceType;
    if (list.devices) list.devices[0] = &device.Get<compute::HostGpu>().Gpu();
    if (list.count) *list.count = 1;
    return compute::CallStatus::Success;
} catch (const std::bad_alloc&) {
    if (list.count) *list.count = 0;
    return compute::CallStatus::OutOfHostMemory;
}

}  // namespace

void ListComputeDevices(GpuDevice& device, ComputeDeviceList& list) {
    const bool isKnown = list.type == list.kDefault || list.type == list.kGpu || list.type == list.kAll;
    list.status = static_cast<int32_t>(AnswerDevices(device, list, isKnown));
}

void ListComputeDevices(GpuDevice& device, ComputeAdapterDeviceList& list) {
    list.status = static_cast<int32_t>(AnswerDevices(device, list));
}

}  // namespace mmd
