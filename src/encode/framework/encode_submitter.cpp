#include "encode/framework/encode_submitter.h"

#include <mutex>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "gpu/surface_turn.h"
#include "module/device_base.h"

namespace mmd {

Status EncodeSubmitter::Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                             std::span<VideoSurface* const> surfaces) {
    if (packets.size() > kMostDwords || addresses.size() > kMostAddresses) return Status::Failed;
    const std::scoped_lock lock(markLock_);
    if (!mark_) {
        const Status status = CreateSurface(device_, mark_, 256, 1, SurfaceFormat::X8, kReadByCpu);
        if (status != Status::Ok) return status;
    }
    PacketWriter& writer = *device_.GetEngineWriter(engine_);
    const SequenceWatch watch(writer);
    GpuJobContext& context = writer.Context();
    if (const Status status = context.MakeResident(surfaces); status != Status::Ok) return status;
    writer.BeginCommands(static_cast<uint32_t>(packets.size()), false);
    if (!writer.EnsureRoom(packets.size())) {
        writer.AbortCommands();
        context.Evict();
        return Status::Failed;
    }
    for (const auto& [plane, dword, offset] : addresses) {
        const uint64_t address = plane->GetGpuAddress() + offset;
        const uint32_t low = dword + !lowFirst_, high = dword + lowFirst_;
        packets[low] = static_cast<uint32_t>(address);
        packets[high] = static_cast<uint32_t>(address >> 32);
        writer.WriteRelocation({.allocation = plane->allocation,
                                .lowValue = packets[low],
                                .lowKind = address_.low,
                                .lowDword = low,
                                .highValue = packets[high],
                                .highKind = address_.high,
                                .highDword = high});
    }
    writer.WriteRelocation({.allocation = mark_->MainPlane()->allocation, .lowKind = field::kPresence});
    writer.WriteDwords(packets);
    writer.EndCommands();
    {
        const SurfaceTurn turn(context, TurnOf::VideoEngines, surfaces);
        writer.SubmitAndTime();
    }
    context.Evict();
    return watch.Judge(Status::Ok);
}

bool EncodeSubmitter::IsEngineIdle() const {
    constexpr uint32_t kAsks = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    const std::scoped_lock lock(markLock_);
    return !mark_ || SurfaceLock(*mark_, kAsks).Result() == Status::Ok;
}

}  // namespace mmd
