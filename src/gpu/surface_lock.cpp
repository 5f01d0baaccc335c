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

/// Through the commands, which carry whole dwords.
Status SendBytes(VideoSurface& surface, std::span<const std::byte> bytes) {
    constexpr size_t kPiece = 256;
    const HwSurface& plane = *surface.MainPlane();
    if (bytes.size() > plane.GetAllocSizeBytes()) return Status::Failed;
    std::vector<uint32_t> words(DivideUp(bytes.size(), sizeof(uint32_t)));
    std::ranges::copy(bytes, std::as_writable_bytes(std::span(words)).begin());
    GpuDevice& device = surface.Device();
    const SequenceWatch watch;
    for (size_t i = 0; i < words.size(); i += kPiece) {
        const CommandScope scope(device);
        scope->WriteWriteData(plane.allocation, plane.GetGpuAddress() + i * sizeof(uint32_t),
                              std::span(words).subspan(i, std::min(kPiece, words.size() - i)));
    }
    return watch.Judge(Status::Ok);
}

}  // namespace

Status WriteBytes(VideoSurface& surface, std::span<const std::byte> bytes, uint32_t flags) {
    if (surface.IsProtected()) return SendBytes(surface, bytes);
    SurfaceLock lock(surface, surface.Device().Get<GpuHangWatch>().LockUnlessHung(surface, flags));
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

void SignalFence(VideoSurface& fence) {
    constexpr std::array<uint32_t, 1> kMark{1};
    GpuDevice& device = fence.Device();
    const HwSurface& plane = *fence.MainPlane();
    {
        const CommandScope scope(device);
        scope->WriteWriteData(plane.allocation, plane.GetGpuAddress(), kMark);
    }
    device.MainWriter()->SubmitAndTime();
}

Status AwaitGraphics(GpuDevice& device) {
    OwnedSurface fence;
    const Status status = CreateSurface(device, fence, 256, 1, SurfaceFormat::X8, kReadByCpu);
    if (status != Status::Ok) return status;
    SignalFence(*fence);
    return device.Get<GpuHangWatch>().LockUnlessHung(*fence, VideoSurface::kReadOnly);
}

Status WaitUntilIdle(VideoSurface& surface) {
    constexpr platform::ms kLongestWait{2000};
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    // The CPU can lock neither tiles nor what is for the GPU alone, and would ask in vain until its time is
    // over. What the GPU does with them later waits for its other engines all the same.
    const bool isInTiles = surface.MainPlane() && !surface.MainPlane()->IsLinear();
    if (isInTiles || surface.IsForGpuAlone()) return Status::Failed;
    Status status = Status::Busy;
    const auto isIdle = [&] {
        SurfaceLock lock(surface, kTry);
        status = lock.Result() == Status::Busy ? Status::Busy : lock.Unlock();
        return status != Status::Busy;
    };
    GpuHangWatch& hangWatch = surface.Device().Get<GpuHangWatch>();
    const bool isInVain = hangWatch.IsHung(SyncSide::Graphics) || hangWatch.IsHung(SyncSide::VideoEngines);
    if (platform::WaitUntil(isIdle, isInVain ? platform::ms{0} : kLongestWait) || isInVain) return status;
    // A host that has lost its GPU answers as if it were busy, but not to who would wait.
    return SurfaceLock(surface, VideoSurface::kDoNotFlush).Unlock();
}

}  // namespace mmd
