#pragma once

#include <cstdint>

#include "compute/info_query.h"
#include "compute/object.h"
#include "module/device_parts.h"

namespace mmd {
class GpuDevice;
}

namespace mmd::compute {

/// A GPU, as applications choose it for their kernels. There is one for each device of the host.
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

/// The GPU that applications of a host's device get.
class HostGpu : public ForAnyThread {
public:
    explicit HostGpu(GpuDevice& device);
    HostGpu(const HostGpu&) = delete;
    HostGpu& operator=(const HostGpu&) = delete;
    /// Releases what the applications haven't.
    ~HostGpu();

    Device& Gpu() const { return *gpu_.Get(); }

private:
    EventWatch& watch_;  ///< the applications' events know it to their end
    const Ref<Device> gpu_;
};

/// All GPUs belong to one platform, which has this handle.
inline constexpr uint64_t kPlatform = 1;
CallStatus GetPlatformInfo(uint64_t platform, const InfoQuery& query);
/// `platforms` has room for `entries`. Either output may be null, but not both.
CallStatus GetPlatformIds(uint32_t entries, uint64_t* platforms, uint32_t* count);

}  // namespace mmd::compute
