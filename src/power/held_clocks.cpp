#include "power/held_clocks.h"

#include <algorithm>
#include <utility>

#include "platform/clock.h"

namespace mmd {
namespace {

/// Raises clocks and load of `highest` to those of `clocks`. Requests for graphics have no decode clock.
void Raise(ClockRequest& highest, const ClockRequest& clocks) {
    highest.engine = std::max(highest.engine, clocks.engine);
    highest.memory = std::max(highest.memory, clocks.memory);
    highest.load = std::max(highest.load, clocks.load);
}

}  // namespace

/// Finds the entry for an engine of a device, or adds one without clocks.
HeldClocks::Holder& HeldClocks::Find(GpuDevice& device, EngineKind engine) {
    const auto found = std::ranges::find_if(
        holders_, [&](const Holder& holder) { return holder.device == &device && holder.engine == engine; });
    return found != holders_.end() ? *found : holders_.emplace_back(&device, engine);
}

Status HeldClocks::Hold(GpuDevice& device, EngineKind engine, const ClockRequest& clocks) {
    Holder& holder = Find(device, engine);
    holder.paused = {};  // `clocks` replace those that `Resume` would request
    if (holder.held == clocks) return Status::Ok;
    const Status status = request_(device, engine, clocks);
    if (status == Status::Ok) holder.held = clocks;
    return status;
}

Status HeldClocks::Change(GpuDevice& device, EngineKind engine, const ClockRequest& clocks) {
    Holder& holder = Find(device, engine);
    if (holder.held != ClockRequest{}) return Hold(device, engine, clocks);
    if (holder.paused != ClockRequest{}) holder.paused = clocks;
    return Status::Ok;
}

/// Requests the highest clocks that any video processor of the device needs.
Status HeldClocks::HoldToShow(GpuDevice& device, uint32_t processor, const ClockRequest& needed) {
    // A processor that has shown nothing for two seconds counts as paused.
    constexpr int64_t kLongestPause = 2 * platform::kTicksPerSecond;
    const int64_t now = platform::Ticks();
    // Replaces this processor's entry, and drops those of paused ones.
    std::erase_if(shows_, [&](const Show& show) {
        return (show.device == &device && show.processor == processor) ||
               now - show.lastPicture > kLongestPause;
    });
    shows_.push_back({&device, processor, now, needed});
    ClockRequest highest;
    for (const Show& show : shows_)
        if (show.device == &device) Raise(highest, show.needed);
    return Hold(device, EngineKind::Graphics, highest);
}

ClockRequest HeldClocks::Of(const GpuDevice& device, EngineKind engine) const {
    for (const Holder& holder : holders_)
        if (holder.device == &device && holder.engine == engine) return holder.held;
    return {};
}

ClockRequest HeldClocks::Highest(EngineKind engine, const GpuDevice* except) const {
    ClockRequest highest;
    for (const Holder& holder : holders_)
        if (holder.engine == engine && holder.device != except) Raise(highest, holder.held);
    return highest;
}

Status HeldClocks::Pause(GpuDevice& device) {
    std::erase_if(shows_, [&](const Show& show) { return show.device == &device; });
    Status result = Status::Ok;
    for (Holder& holder : holders_) {
        if (holder.device != &device || holder.held == ClockRequest{}) continue;
        const Status status = request_(device, holder.engine, {});
        if (status == Status::Ok) {
            holder.paused = std::exchange(holder.held, {});
        } else {
            result = status;
        }
    }
    return result;
}

/// Requests the clocks again that `Pause` released. Those that the driver refuses stay remembered.
void HeldClocks::Resume(GpuDevice& device) {
    for (Holder& holder : holders_) {
        if (holder.device != &device || holder.paused == ClockRequest{}) continue;
        const ClockRequest clocks = holder.paused;
        if (request_(device, holder.engine, clocks) == Status::Ok) {
            holder.held = clocks;
            holder.paused = {};
        }
    }
}

void HeldClocks::ForgetPaused(const GpuDevice& device) {
    for (Holder& holder : holders_)
        if (holder.device == &device) holder.paused = {};
}

void HeldClocks::End(GpuDevice& device) {
    Pause(device);
    std::erase_if(holders_, [&](const Holder& holder) { return holder.device == &device; });
}

}  // namespace mmd
