#include "encode/framework/encode_submitter.h"

#include <mutex>
#include <ranges>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_turn.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"

namespace mmd {

Status EncodeSubmitter::Send(std::span<uint32_t> packets, std::span<const PacketAddress> addresses,
                             std::span<VideoSurface* const> surfaces,
                             const std::function<bool()>& isReported) {
    if (packets.size() > kMostDwords || addresses.size() > kMostAddresses) return Status::Failed;
    const std::scoped_lock lock(markLock_);
    WorkMarks::Mark* const mark = marks_.Take(device_);
    if (!mark) return Status::OutOfMemory;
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
        {.allocation = mark->surface->MainPlane()->allocation, .lowKind = field::kPresence});
    writer->WriteDwords(packets);
    writer->EndCommands();
    Status status = watch.Judge(Status::Ok);
    {
        const SurfaceTurn turn(context, TurnOf::VideoEngines, surfaces);
        writer->SubmitAndTime();
        // It would run with later work, though its owner had given it up. Who refuses each time has lost the
        // device, and that runs nothing more.
        if (writer->IsHeldBack()) writer->SubmitAndTime();
        if (writer->IsHeldBack()) status = Status::Failed;
        missesLast_ = false;
        if (status == Status::Ok) {
            // Direct3D 11 says when it doesn't send something, so all else has arrived.
            const bool isAnswered = InfoOf(device_).GetFrontEnd() == FrontEnd::Direct3d11;
            mark->hasArrived = isAnswered || HasArrived(*mark, isReported);
            if (!mark->hasArrived) {
                writer->SubmitAndTime();  // the host may only have held it back
                mark->hasArrived = HasArrived(*mark, isReported);
            }
            missesLast_ = isReported && !mark->hasArrived;
        }
    }
    context.Evict();
    return status;
}

bool EncodeSubmitter::HasArrived(const WorkMarks::Mark& mark, const std::function<bool()>& isReported) {
    // In this order: the engine may be done any moment.
    return WorkMarks::IsBusy(mark) || (isReported && isReported());
}

bool EncodeSubmitter::IsEngineIdle() const {
    const std::scoped_lock lock(markLock_);
    // The latest work that has arrived is done last.
    for (const WorkMarks::Mark& mark : marks_.All() | std::views::reverse) {
        if (WorkMarks::IsBusy(mark)) return false;
        if (mark.hasArrived) return true;
    }
    return true;
}

}  // namespace mmd
