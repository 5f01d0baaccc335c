#include "encode/framework/encode_submitter.h"

#include "gpu/hw_surface.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"

namespace mmd {
namespace {

bool RunCommitted(PacketWriter& writer) {
    const uint32_t lost = writer.CountLostSequences();
    writer.SubmitAndTime();
    return writer.CountLostSequences() == lost;
}

}  // namespace

Status EncodeSubmitter::Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                             std::span<VideoSurface* const> surfaces) {
    if (packets.size() > kMostDwords || addresses.size() > kMostAddresses) return Status::Failed;
    PacketWriter& writer = *device_.GetEngineWriter(engine_);
    const uint32_t lost = writer.CountLostSequences();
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
        const uint32_t low = dword + !kinds_.lowFirst, high = dword + kinds_.lowFirst;
        packets[low] = static_cast<uint32_t>(address);
        packets[high] = static_cast<uint32_t>(address >> 32);
        writer.WriteRelocation({.allocation = plane->allocation,
                                .lowValue = packets[low],
                                .lowKind = kinds_.low,
                                .lowDword = low,
                                .highValue = packets[high],
                                .highKind = kinds_.high,
                                .highDword = high});
    }
    writer.WriteDwords(packets);
    writer.EndCommands();
    for (VideoSurface* const surface : surfaces) context.ReleaseSecondSync(*surface);
    const bool isCommitted = writer.CountLostSequences() == lost;
    // What the host doesn't run at once stays committed: it would run with later work, although the picture
    // had been given up or was sent again.
    const bool isSent = RunCommitted(writer) || RunCommitted(writer);
    for (VideoSurface* const surface : surfaces) context.AcquireFirstSync(*surface);
    context.Evict();
    return isCommitted && isSent ? Status::Ok : Status::Failed;
}

}  // namespace mmd
