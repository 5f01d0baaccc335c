#include "encode/framework/encode_submitter.h"

#include <mutex>
#include <ranges>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_access.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"

namespace mmd {

Status EncodeSubmitter::Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                             std::span<VideoSurface* const> surfaces,
                             const std::function<bool()>& isReported) {
    if (packets.size() > kMostDwords || addresses.size() > kMostAddresses) return Status::Failed;
    const std::scoped_lock lock(fenceLock_);
    SurfaceFences::Fence* const fence = fences_.Take(device_);
    if (!fence) return Status::OutOfMemory;
    const auto writer = device_.GetEngineWriter(engine_);
    const SequenceWatch watch(writer->Kind());
    GpuJobContext& context = writer->Context();
    if (const Status status = context.MakeResident(surfaces); status != Status::Ok) return status;
    writer->BeginCommands(static_cast<uint32_t>(packets.size()), false);
    if (!writer->EnsureRoom(packets.size())) {
        writer->AbortCommands();
        context.Evict();
        return Status::Failed;
    }
    for (const auto& [plane, dword, offset] : addresses) {
        const uint64_t address = plane->GetGpuAddress() + offset;
        const uint32_t low = dword + !lowFirst_, high = dword + lowFirst_;
        packets[low] = static_cast<uint32_t>(address);
        packets[high] = static_cast<uint32_t>(address >> 32);
        writer->WriteRelocation({.allocation = plane->allocation,
                                 .lowValue = packets[low],
                                 .lowKind = address_.low,
                                 .lowDword = low,
                                 .highValue = packets[high],
                                 .highKind = address_.high,
                                 .highDword = high});
    }
    writer->WriteRelocation(
        {.allocation = fence->surface->MainPlane()->allocation, .lowKind = field::kPresence});
    writer->WriteDwords(packets);
    writer->EndCommands();
    Status status = watch.Judge(Status::Ok);
    {
        const SurfaceAccess access(context, SyncSide::VideoEngines, surfaces);
        writer->SubmitAndTime();
        // It would run with later work, though its owner had given it up. Who refuses each time has lost the
        // device, and that runs nothing more.
        if (writer->IsHeldBack()) writer->SubmitAndTime();
        if (writer->IsHeldBack()) status = Status::Failed;
        missesLast_ = false;
        if (status == Status::Ok) {
            // Direct3D 11 says when it doesn't send something, so all else has arrived.
            const bool isAnswered = InfoOf(device_).GetFrontEnd() == FrontEnd::Direct3d11;
            fence->hasArrived = isAnswered || HasArrived(*fence, isReported);
            if (!fence->hasArrived) {
                writer->SubmitAndTime();  // the host may only have held it back
                fence->hasArrived = HasArrived(*fence, isReported);
            }
            missesLast_ = isReported && !fence->hasArrived;
        }
    }
    context.Evict();
    return status;
}

bool EncodeSubmitter::HasArrived(const SurfaceFences::Fence& fence, const std::function<bool()>& isReported) {
    // In this order: the engine may be done any moment.
    return SurfaceFences::IsBusy(fence) || (isReported && isReported());
}

bool EncodeSubmitter::IsEngineIdle() const {
    const std::scoped_lock lock(fenceLock_);
    // The latest work that has arrived is done last.
    for (const SurfaceFences::Fence& fence : fences_.All() | std::views::reverse) {
        if (SurfaceFences::IsBusy(fence)) return false;
        if (fence.hasArrived) return true;
    }
    return true;
}

}  // namespace mmd
