#include "gpu/surface_lock.h"

#include <algorithm>
#include <array>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "platform/clock.h"

namespace mmd {

SurfaceLock::SurfaceLock(VideoSurface& surface, uint32_t flags)
    : surface_(surface), result_(surface.Lock(flags)), isLocked_(result_ == Status::Ok) {}

std::span<std::byte> SurfaceLock::Bytes() const {
    const HwSurface* const plane = isLocked_ ? surface_.MainPlane() : nullptr;
    if (!plane || !plane->cpuAddress) return {};
    return {plane->cpuAddress, plane->GetAllocSizeBytes()};
}

Status SurfaceLock::Unlock() {
    if (!isLocked_) return result_;
    isLocked_ = false;
    return surface_.Unlock();
}

Status WriteBytes(VideoSurface& surface, std::span<const std::byte> bytes, uint32_t flags) {
    SurfaceLock lock(surface, flags);
    if (lock.Result() != Status::Ok) return lock.Result();
    if (lock.Bytes().size() < bytes.size()) return Status::Failed;
    std::ranges::copy(bytes, lock.Bytes().begin());
    return lock.Unlock();
}

Status ReadBytes(VideoSurface& surface, std::span<std::byte> bytes) {
    const SurfaceLock lock(surface, VideoSurface::kReadOnly);
    if (lock.Result() != Status::Ok) return lock.Result();
    if (lock.Bytes().size() < bytes.size()) return Status::Failed;
    std::ranges::copy(lock.Bytes().first(bytes.size()), bytes.begin());
    return Status::Ok;
}

void SendMark(VideoSurface& mark) {
    constexpr std::array<uint32_t, 1> kMark{1};
    GpuDevice& device = mark.Device();
    const HwSurface& plane = *mark.MainPlane();
    {
        const CommandScope scope(device);
        device.MainWriter()->WriteWriteData(plane.allocation, plane.GetGpuAddress(), kMark);
    }
    device.MainWriter()->SubmitAndTime();
}

Status AwaitGraphics(GpuDevice& device) {
    OwnedSurface mark;
    const Status status = CreateSurface(device, mark, 256, 1, SurfaceFormat::X8, kReadByCpu);
    if (status != Status::Ok) return status;
    SendMark(*mark);
    return SurfaceLock(*mark, VideoSurface::kReadOnly).Result();
}

Status WaitUntilIdle(VideoSurface& surface) {
    constexpr platform::ms kLongestWait{2000};
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    Status status = Status::Busy;
    const auto isIdle = [&] {
        SurfaceLock lock(surface, kTry);
        status = lock.Result() == Status::Busy ? Status::Busy : lock.Unlock();
        return status != Status::Busy;
    };
    if (platform::WaitUntil(isIdle, kLongestWait)) return status;
    // A host that has lost its GPU answers as if it were busy, but not to who would wait.
    return SurfaceLock(surface, VideoSurface::kDoNotFlush).Unlock();
}

}  // namespace mmd
