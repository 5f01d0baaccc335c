#pragma once

#include <cstdint>

#include "compute/info_query.h"
#include "compute/object.h"
#include "module/device_parts.h"

namespace mmd::compute {

/// A GPU that applications can choose for their kernels. Each device of the host has one.
class Device final : public Object {
public:
    explicit Device(GpuDevice& hostDevice) : Object(nullptr), hostDevice_(hostDevice) {}

    GpuDevice& HostDevice() const { return hostDevice_; }
    CallStatus GetInfo(const InfoQuery& query) const;

private:
    ~Device() override = default;

    GpuDevice& hostDevice_;
};

class EventWatch;

/// Makes the `Device` that applications see of a `GpuDevice`, and releases what they leave behind at its end.
class HostGpu : public ForAnyThread {
public:
    explicit HostGpu(GpuDevice& device);
    HostGpu(const HostGpu&) = delete;
    HostGpu& operator=(const HostGpu&) = delete;
    ~HostGpu();

    Device& Gpu() const { return *gpu_.Get(); }

private:
    EventWatch& watch_;  ///< calls applications back
    const Ref<Device> gpu_;
};

/// The handle of the only platform, which all GPUs belong to.
inline constexpr uint64_t kPlatform = 1;
CallStatus GetPlatformInfo(uint64_t platform, const InfoQuery& query);
/// Writes the platform's handle to `platforms`, which has room for `entries`, and the number of platforms to
/// `count`. One of them may be null.
CallStatus GetPlatformIds(uint32_t entries, uint64_t* platforms, uint32_t* count);

}  // namespace mmd::compute
