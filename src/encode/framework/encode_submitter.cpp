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

/// Copies the packets into a command buffer, submits it, and finds out whether it has reached the engine.
Status EncodeSubmitter::Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                             std::span<VideoSurface* const> surfaces,
                             const std::function<bool()>& isReported) {
    if (packets.size() > kMostDwords || addresses.size() > kMostAddresses) return Status::Failed;
    const auto writer = device_.GetEngineWriter(engine_);
    const std::scoped_lock lock(fenceLock_);
    SurfaceFences::Fence* const fence = fences_.Take(device_);
    if (!fence) return Status::OutOfMemory;
    const CommandLossWatch watch(writer->Kind());
    GpuJobContext& context = writer->Context();
    if (const Status status = context.MakeResident(surfaces); status != Status::Ok) return status;
    // Write the packets, with a relocation for each address, by which the host can patch it.
    writer->BeginCommands(static_cast<uint32_t>(packets.size()), /*wantPreamble=*/false);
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
    // No packet has the fence's address: this only has the host keep it in GPU memory.
    writer->WriteRelocation(
        {.allocation = fence->surface->MainPlane()->allocation, .lowKind = field::kResident});
    writer->WriteDwords(packets);
    writer->EndCommands();
    Status status = watch.FailIfLost(Status::Ok);
    {
        const SurfaceAccess access(context, SyncSide::VideoEngines, surfaces);
        writer->SubmitCommitted();
        // If the host refuses to run the commands, ask once more, or they would run with later work after the
        // caller has given them up. A host that refuses again has lost the device, which runs nothing more.
        if (writer->HasRefusedWork()) writer->SubmitCommitted();
        if (writer->HasRefusedWork()) status = Status::Failed;
        missesLast_ = false;
        if (status == Status::Ok) {
            // Direct3D 11 hosts report failed submissions; Direct3D 9 hosts may drop commands silently.
            const bool isAnswered = InfoOf(device_).GetFrontEnd() == FrontEnd::Direct3d11;
            fence->hasArrived = isAnswered || HasArrived(*fence, isReported);
            if (!fence->hasArrived) {
                writer->SubmitCommitted();  // the host may only have deferred the commands
                fence->hasArrived = HasArrived(*fence, isReported);
            }
            missesLast_ = isReported && !fence->hasArrived;
        }
    }
    context.Evict();
    return status;
}

/// Whether the engine got the work that references `fence`: it is busy with it, or has reported about it.
bool EncodeSubmitter::HasArrived(const SurfaceFences::Fence& fence, const std::function<bool()>& isReported) {
    // The fence has to be read first. The other way round, work that ends in between would seem lost.
    return SurfaceFences::IsBusy(fence) || (isReported && isReported());
}

/// Whether the engine has finished everything submitted here, or has lost it.
bool EncodeSubmitter::IsEngineIdle() const {
    const std::scoped_lock lock(fenceLock_);
    // The engine works in order: once the latest work that reached it is done, everything is.
    for (const SurfaceFences::Fence& fence : fences_.All() | std::views::reverse) {
        if (SurfaceFences::IsBusy(fence)) return false;
        if (fence.hasArrived) return true;
    }
    return true;
}

}  // namespace mmd
