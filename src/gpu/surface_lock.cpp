#include "gpu/surface_lock.h"

#include <algorithm>
#include <array>
#include <vector>

#include "gpu/command_scope.h"
#include "gpu/gpu_hang_watch.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "services/bytes.h"

namespace mmd {

SurfaceLock::SurfaceLock(VideoSurface& surface, uint32_t flags) : SurfaceLock(surface, surface.Lock(flags)) {}

SurfaceLock::SurfaceLock(VideoSurface& surface, Status result)
    : surface_(surface), result_(result), isLocked_(result == Status::Ok) {}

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

namespace {

/// Has the GPU write bytes to the beginning of a surface. The graphics commands for that contain the bytes,
/// as whole dwords. This is for protected surfaces, which the CPU can't lock.
Status SendBytes(VideoSurface& surface, std::span<const std::byte> bytes) {
    constexpr size_t kDwordsInCommand = 256;
    const HwSurface& plane = *surface.MainPlane();
    if (bytes.size() > plane.GetAllocSizeBytes()) return Status::Failed;
    std::vector<uint32_t> words(DivideUp(bytes.size(), sizeof(uint32_t)));
    std::ranges::copy(bytes, std::as_writable_bytes(std::span(words)).begin());
    GpuDevice& device = surface.Device();
    const CommandLossWatch watch;
    for (size_t i = 0; i < words.size(); i += kDwordsInCommand) {
        const CommandScope scope(device);
        scope->WriteWriteData(plane.allocation, plane.GetGpuAddress() + i * sizeof(uint32_t),
                              std::span(words).subspan(i, std::min(kDwordsInCommand, words.size() - i)));
    }
    return watch.FailIfLost(Status::Ok);  // fails if the host has lost one of the commands
}

}  // namespace

/// Copies bytes to the beginning of a surface, if it's large enough. Doesn't wait for a GPU that hangs.
Status WriteBytes(VideoSurface& surface, std::span<const std::byte> bytes, uint32_t flags) {
    if (surface.IsProtected()) return SendBytes(surface, bytes);
    SurfaceLock lock(surface, surface.Device().Get<GpuHangWatch>().LockUnlessHung(surface, flags));
    if (lock.Result() != Status::Ok) return lock.Result();
    if (lock.Bytes().size() < bytes.size()) return Status::Failed;
    std::ranges::copy(bytes, lock.Bytes().begin());
    return lock.Unlock();
}

/// Copies bytes from the beginning of a surface, if it has so many.
Status ReadBytes(VideoSurface& surface, std::span<std::byte> bytes) {
    const SurfaceLock lock(surface, VideoSurface::kReadOnly);
    if (lock.Result() != Status::Ok) return lock.Result();
    if (lock.Bytes().size() < bytes.size()) return Status::Failed;
    std::ranges::copy(lock.Bytes().first(bytes.size()), bytes.begin());
    return Status::Ok;
}

/// Has the GPU write any value to `fence` after all graphics commands so far: the surface is busy until then.
void SignalFence(VideoSurface& fence) {
    constexpr std::array<uint32_t, 1> kMark{1};
    GpuDevice& device = fence.Device();
    const HwSurface& plane = *fence.MainPlane();
    {
        const CommandScope scope(device);
        scope->WriteWriteData(plane.allocation, plane.GetGpuAddress(), kMark);
    }
    device.MainWriter()->SubmitCommitted();
}

/// Waits for a new fence, which the GPU writes after all graphics commands so far.
Status AwaitGraphics(GpuDevice& device) {
    OwnedSurface fence;
    const Status status = CreateSurface(device, fence, 256, 1, SurfaceFormat::X8, kReadByCpu);
    if (status != Status::Ok) return status;
    SignalFence(*fence);
    return device.Get<GpuHangWatch>().LockUnlessHung(*fence, VideoSurface::kReadOnly);
}

/// Tries to lock the surface until that works, for two seconds at most. If the GPU hangs, tries only once.
Status WaitUntilIdle(VideoSurface& surface) {
    constexpr platform::ms kLongestWait{2000};
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    // The host refuses CPU locks of tiled surfaces and of those for the GPU alone, so don't try for two
    // seconds. The GPU's own later work with them waits for its other engines anyway.
    const bool isTiled = surface.MainPlane() && !surface.MainPlane()->IsLinear();
    if (isTiled || surface.IsForGpuAlone()) return Status::Failed;
    Status status = Status::Busy;
    const auto isIdle = [&] {
        SurfaceLock lock(surface, kTry);
        status = lock.Result() == Status::Busy ? Status::Busy : lock.Unlock();
        return status != Status::Busy;
    };
    GpuHangWatch& hangWatch = surface.Device().Get<GpuHangWatch>();
    const bool isHung = hangWatch.IsHung(SyncSide::Graphics) || hangWatch.IsHung(SyncSide::VideoEngines);
    if (platform::WaitUntil(isIdle, isHung ? platform::ms{0} : kLongestWait) || isHung) return status;
    // A host that has lost its GPU reports the surface as busy for ever, but fails a lock that would wait. So
    // the last try waits.
    return SurfaceLock(surface, VideoSurface::kDoNotFlush).Unlock();
}

}  // namespace mmd
