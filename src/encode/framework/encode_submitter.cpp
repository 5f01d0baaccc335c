#include "encode/framework/encode_submitter.h"

#include "gpu/hw_surface.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"

namespace mmd {

Status EncodeSubmitter::Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                             std::span<VideoSurface* const> surfaces) {
    PacketWriter& writer = *device_.GetEngineWriter(engine_);
    writer.BeginCommands(static_cast<uint32_t>(packets.size()), false);
    if (!writer.EnsureRoom(packets.size())) {
        writer.AbortCommands();
        return Status::Failed;
    }
    for (const auto& [plane, dword] : addresses) {
        const uint64_t address = plane->GetGpuAddress();
        packets[dword] = static_cast<uint32_t>(address >> 32);
        packets[dword + 1] = static_cast<uint32_t>(address);
        writer.WriteRelocation({.allocation = plane->allocation,
                                .lowValue = packets[dword + 1],
                                .lowKind = kinds_.low,
                                .lowDword = dword + 1,
                                .highValue = packets[dword],
                                .highKind = kinds_.high,
                                .highDword = dword});
    }
    writer.WriteDwords(packets);
    writer.EndCommands();
    for (VideoSurface* const surface : surfaces) writer.Context().ReleaseSecondSync(*surface);
    writer.SubmitAndTime();
    for (VideoSurface* const surface : surfaces) writer.Context().AcquireFirstSync(*surface);
    return Status::Ok;
}

}  // namespace mmd
