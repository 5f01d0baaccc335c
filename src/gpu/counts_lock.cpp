/*
 * Locking goes through the device's `GpuHangWatch`, whose status is handed to the `SurfaceLock`
 * base and checked by `ReadCounts` before it copies.
 */
#include "gpu/counts_lock.h"

#include <algorithm>

#include "gpu/gpu_hang_watch.h"
#include "module/device_base.h"

namespace mmd {
CountsLock::CountsLock(VideoSurface& counts, uint32_t flags)
    : SurfaceLock(counts, counts.Device().Get<GpuHangWatch>().LockUnlessHung(counts, flags)) {}

Status ReadCounts(VideoSurface& counts, std::span<std::byte> bytes) {
    const CountsLock lock(counts);
    if (lock.Result() != Status::Ok) return lock.Result();
    // A surface smaller than `bytes` gives `Failed` and leaves `bytes` untouched.
    if (lock.Bytes().size() < bytes.size()) return Status::Failed;
    std::ranges::copy(lock.Bytes().first(bytes.size()), bytes.begin());
    return Status::Ok;
}

}  // namespace mmd
