#include "gpu/arrival_watch.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <ranges>

#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_fences.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// This thread's watch, which finds out whether the host has passed all of the thread's commands on to the
/// GPU. Null without one.
thread_local ArrivalWatch* arrivalWatch = nullptr;
/// Number of the last watch. It doesn't begin with 1, as new memory may still hold the numbers of another
/// device's watches.
std::atomic<uint32_t> lastNumber = 0x4D61726B;

}  // namespace

/// The fences of all of the device's watches. The GPU writes the number of the present watch into each fence.
struct ArrivalWatch::Fences {
    SurfaceFences list;
    uint32_t number = 0;
};

/// Hosts of Direct3D 11 report lost commands, so their watches need no fences.
ArrivalWatch::ArrivalWatch(GpuDevice& device)
    : fences_(device.Get<Fences>()), isNeeded_(InfoOf(device).GetFrontEnd() != FrontEnd::Direct3d11) {
    if (isNeeded_) fences_->number = ++lastNumber;
    arrivalWatch = this;
}

ArrivalWatch::~ArrivalWatch() { arrivalWatch = nullptr; }

/// Called at the end of each `CommandScope`: has the GPU write the watch's number into a fence after the
/// scope's commands. Without memory for a fence, the watch counts the commands as lost.
void ArrivalWatch::WriteWatchFence(PacketWriter& writer) {
    ArrivalWatch* const watch = arrivalWatch;
    if (!watch || !watch->isNeeded_ || !writer.IsStreamOpen()) return;
    const SurfaceFences::Fence* const fence = watch->fences_->list.Take(writer.Device(), watch->count_);
    watch->hasAllFences_ = watch->hasAllFences_ && fence;
    if (!fence) return;
    ++watch->count_;
    const HwSurface& plane = *fence->surface->MainPlane();
    writer.WriteEventWriteEop({.event = kTimestampEvent,
                               .select = EndOfPipeData::Word,
                               .data = watch->fences_->number,
                               .allocation = plane.allocation,
                               .address = plane.GetGpuAddress()});
}

/// Checks each fence of the watch. If it's busy, the GPU has the commands that write it. An idle one must
/// hold the watch's number, or the host has dropped or deferred these commands.
bool ArrivalWatch::HasAllArrived() const {
    if (!isNeeded_) return true;
    // `kBusyTest` locks without waiting: if that fails, the fence is busy.
    const auto hasArrived = [this](const SurfaceFences::Fence& fence) {
        const SurfaceLock lock(*fence.surface, SurfaceFences::kBusyTest);
        return lock.Result() != Status::Ok || At<uint32_t>(lock.Bytes(), 0) == fences_->number;
    };
    // The last `count_` fences of the list are this watch's.
    return hasAllFences_ &&
           std::ranges::all_of(fences_->list.All() | std::views::reverse | std::views::take(count_),
                               hasArrived);
}

}  // namespace mmd
