#include <algorithm>
#include <array>
#include <new>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_query.h"
#include "frontend/d3d11/dxx_surface.h"
#include "frontend/d3d11/entries.h"
#include "frontend/d3d11/record_adaptation.h"
#include "frontend/host_result.h"
#include "gpu/packet_writer.h"
#include "power/event_dispatcher.h"
#include "services/trace.h"

namespace mmd {
namespace {

using namespace host_result;

/// What entries return that have nothing to do, and those whose result doesn't matter.
constexpr uint32_t kHeard = 1;

/// For several notices about resources, which need no answer.
uint32_t NotifyResource(DxxDevice* device, const void* record) { return device && record ? kHeard : kFailed; }

/// When the host has finished its own use of an NV12 surface, submits the graphics commands that the library
/// has collected.
uint32_t NotifyResourceUse(DxxDevice* device, const DxxResourceNotice* record, DxxEmptyAnswer* output) {
    if (!device || !record || !output) return kFailed;
    const VersionedInput notice(*record);
    const VersionedOutput answer(*output);
    *answer = {};
    const auto* const surface = Find<DxxVideoSurface>(notice->resource);
    if (!surface || !IsNv12Layout(surface->GetFormat())) return kHeard;
    const bool releases = (notice->flags & DxxResourceNotice::kUses) == 0 &&
                          (notice->flags & DxxResourceNotice::kReleases) != 0;
    if (releases) surface->Device().MainWriter()->SubmitCommitted();
    return kOk;
}

uint32_t GetSupportedEvents(DxxDevice* device, const void*, DxxEventList* output) {
    if (!output) return kOk;
    const VersionedOutput list(*output);
    std::array<uint32_t, 1 + std::tuple_size_v<decltype(list->events)>> types{};
    EventDispatcher::GetSupportedEvents(device, types.data());
    *list = {.count = types[0]};
    std::copy(types.begin() + 1, types.end(), list->events.begin());
    return kOk;
}

uint32_t PostEvent(DxxDevice* device, const DxxEvent* record, DxxEmptyAnswer* output) {
    if (!record) return kOk;
    const VersionedInput event(*record);
    EventDispatcher::Post(device, event->event, event->data);
    if (output) *VersionedOutput(*output) = {};
    return kOk;
}

/// Always fails, so hosts never get a `DxxQuery`, and the entries below find none.
uint32_t CreateQuery(DxxDevice*, DxxQueryArguments* arguments) {
    if (arguments) VersionedOutput{*arguments};  // clears a record of another size, as other entries do
    return kFailed;
}

void DestroyQuery(DxxDevice*, Ticket query) { HostedObjects::Take<DxxQuery>(query); }

uint32_t BeginQuery(DxxDevice*, Ticket ticket) try {
    auto* const query = Find<DxxQuery>(ticket);
    if (!query || query->Begin() != Status::Ok) TraceFailure(kQueryTraces);
    return kHeard;
} catch (const std::bad_alloc&) {
    return kHeard;
}

uint32_t EndQuery(DxxDevice*, Ticket ticket) {
    auto* const query = Find<DxxQuery>(ticket);
    return query ? query->End() : 0;
}

uint32_t GetQueryData(DxxDevice*, const DxxQueryData* record, DxxEmptyAnswer* output) {
    if (!record) return kFailed;
    const VersionedInput data(*record);
    if (output) *VersionedOutput(*output) = {};
    if (data->kind != DxxQueryData::kIsDone) TraceFailure(kQueryTraces);
    auto* const query = Find<DxxQuery>(data->query);
    bool isDone = false;
    if (!query || !data->result || query->GetResult(isDone) != Status::Ok) {
        TraceFailure(kQueryTraces);
        return kFailed;
    }
    *data->result = isDone;
    return kOk;
}

}  // namespace

void FillServiceEntries(DxxFunctionTable& table) {
    table.NotifyResource.fill(NotifyResource);
    table.GetSupportedEvents = GetSupportedEvents;
    table.PostEvent = PostEvent;
    table.NotifyResourceUse = NotifyResourceUse;
    table.CreateQuery = CreateQuery;
    table.DestroyQuery = DestroyQuery;
    table.BeginQuery = BeginQuery;
    table.EndQuery = EndQuery;
    table.GetQueryData = GetQueryData;
}

}  // namespace mmd
