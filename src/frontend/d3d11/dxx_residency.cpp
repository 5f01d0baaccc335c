/*
 * Turns a list of surfaces into the host's record and passes it to the callback that makes them
 * resident or to the one that evicts them. Both methods go through `Tell`, which reports a refusal
 * by the host as `Status::Failed`. Only `MakeResident` tries again.
 */
#include "frontend/d3d11/dxx_residency.h"

#include <array>
#include <new>
#include <vector>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_surface.h"

namespace mmd {
namespace {

using Entry = DxxResidency::Entry;

/// Passes the surfaces to one of the host's two callbacks.
Status Tell(const DxxDevice& device, uint32_t (*callback)(HostHandle, const DxxResidency*), EngineKind engine,
            std::span<const ResidentSurface> surfaces) try {
    if (surfaces.empty()) return Status::Ok;
    std::array<Entry, 17> few;  // for an output and 16 pictures; only longer lists allocate memory
    std::vector<Entry> many(surfaces.size() > few.size() ? surfaces.size() : 0);
    // Up to 17 surfaces use the front of `few`; with 18, `many` has 18 entries and is used
    // instead.
    const std::span<Entry> entries = many.empty() ? std::span<Entry>(few).first(surfaces.size()) : many;
    for (size_t i = 0; i < entries.size(); ++i) {
        const auto& [surface, slices, isInput] = surfaces[i];
        // One null surface fails the whole list, before the host hears of any.
        if (!surface) return Status::Failed;
        entries[i] = {.allocation = surface->Allocation(),
                      .slice = surface->SliceIndex(),
                      .value = slices,
                      .flag = isInput};
    }
    const DxxResidency record{
        .engine = device.Engines().Of(engine).type, .count = entries.size(), .entries = entries.data()};
    // A missing callback counts as success. The record points to local arrays, which end with this
    // call.
    return !callback || callback(device.HostDevice(), &record) == 0 ? Status::Ok : Status::Failed;
} catch (const std::bad_alloc&) {
    return Status::OutOfMemory;
}

}  // namespace

Status DxxResidencyModule::MakeResident(EngineKind engine, std::span<const ResidentSurface> surfaces) const {
    const auto ask = [&] { return Tell(device_, device_.Callbacks().MakeResident, engine, surfaces); };
    const Status status = ask();
    // The second answer is final, whatever made the first attempt fail.
    return status == Status::Ok ? status : ask();  // engines would run unsynchronised otherwise
}

Status DxxResidencyModule::Evict(EngineKind engine, std::span<const ResidentSurface> surfaces) const {
    return Tell(device_, device_.Callbacks().Evict, engine, surfaces);
}

}  // namespace mmd
