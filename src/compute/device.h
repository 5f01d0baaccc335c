#pragma once

#include <cstdint>

#include "compute/info_query.h"
#include "compute/object.h"
#include "platform/sync.h"

namespace mmd {

class MmdDeviceBase;

/// A GPU, as applications choose it for their kernels. There is one for each device of the host.
class ZupDevice final : public ZupObject {
public:
    explicit ZupDevice(MmdDeviceBase& hostDevice);

    MmdDeviceBase& HostDevice() const { return hostDevice_; }
    /// Held by whoever writes or sends commands, since applications use their queues on several threads.
    platform::Mutex& RecordingLock() const { return recordingLock_; }
    ZupStatus GetInfo(const ZupInfoQuery& query) const;

private:
    ~ZupDevice() override = default;

    MmdDeviceBase& hostDevice_;
    platform::Mutex& recordingLock_;  ///< the host device's
};

/// The GPU that applications of a host's device get.
class ZupHostGpu {
public:
    explicit ZupHostGpu(MmdDeviceBase& device) : gpu_(ZupRef<ZupDevice>::Adopt(new ZupDevice(device))) {}
    ZupHostGpu(const ZupHostGpu&) = delete;
    ZupHostGpu& operator=(const ZupHostGpu&) = delete;
    /// Releases what the applications haven't.
    ~ZupHostGpu();

    ZupDevice& Gpu() const { return *gpu_.Get(); }

private:
    const ZupRef<ZupDevice> gpu_;
};

/// All GPUs belong to one platform, which has this handle.
inline constexpr uint64_t kZupPlatform = 1;
ZupStatus ZupGetPlatformInfo(uint64_t platform, const ZupInfoQuery& query);
/// `platforms` has room for `entries`. Either output may be null, but not both.
ZupStatus ZupGetPlatformIds(uint32_t entries, uint64_t* platforms, uint32_t* count);

}  // namespace mmd
