#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/queue.h"

namespace mmd::compute {
namespace {

using enum ComputeStatus;

/// Whether an application's number is one of Execution.
bool IsExecution(int32_t status) { return status >= 0 && status <= static_cast<int32_t>(Execution::Queued); }

/// Waits for each event. Its queue first submits what it can.
CallStatus WaitForEvents(uint32_t count, Event* const* events) {
    if (count != 0 && !events) return InvalidValue;
    for (Event* const event : std::span(events, count)) {
        if (!Resolve<Event>(event)) return InvalidEvent;
        const auto kept = Ref<Event>::Share(event);  // callbacks may release the last other use
        const CallStatus status = event->GetQueue() ? SubmitReady(*event->GetQueue()) : Success;
        if (status != Success) return status;
        if (!event->Wait()) return OutOfResources;
    }
    return Success;
}

CallStatus GetEventInfo(Event* event, const InfoQuery& query) {
    constexpr uint32_t kStatus = 0x11D3;
    if (!event) return InvalidEvent;
    if (query.parameter != kStatus || query.size != sizeof(Execution)) return InvalidValue;
    return query.Answer(event->RefreshStatus());
}

/// Answers when the GPU began or ended the event's command, in nanoseconds.
CallStatus GetProfilingInfo(Event* event, const InfoQuery& query) {
    constexpr uint32_t kStart = 0x1282, kEnd = 0x1283;
    constexpr double kNanoseconds = 1e9;
    if (!event) return InvalidEvent;
    if ((query.parameter != kStart && query.parameter != kEnd) || query.size != sizeof(uint64_t))
        return InvalidValue;
    const Event::Times times = event->GetTimes();
    return query.Answer(
        static_cast<uint64_t>((query.parameter == kStart ? times.start : times.end) * kNanoseconds));
}

Result<Event> CreateUserEvent(Context* context) {
    if (!context) return InvalidContext;
    return Ref<Event>::Adopt(new Event(*context));
}

CallStatus SetUserEventStatus(Event* event, int32_t status) {
    if (!event || event->GetQueue()) return InvalidEvent;
    if (!IsExecution(status)) return InvalidValue;
    event->SetStatus(static_cast<Execution>(status));
    return Success;
}

/// `object`: what the callback gets as its event; null: the event itself.
CallStatus SetEventCallback(Event* event, int32_t status, Event::Callback callback, void* userData,
                            void* object) {
    if (!event) return InvalidEvent;
    if (!IsExecution(status)) return InvalidValue;
    const bool isSet = event->SetCallback(static_cast<Execution>(status), callback, userData, object);
    return isSet ? Success : OutOfHostMemory;
}

constexpr CommandRow kEventCommands[] = {
    RowOf<ComputeWaitForEvents, &WaitForEvents>(),
    RowOf<ComputeEventInfo, &GetEventInfo>(),
    RowOf<ComputeCreateEvent, &CreateUserEvent>(),
    {ComputeUse::kRetainEvent, Call<&Retain<InvalidEvent>>::Run},
    {ComputeUse::kReleaseEvent, Call<&Release<InvalidEvent>>::Run},
    RowOf<ComputeSetEvent, &SetUserEventStatus>(),
    RowOf<ComputeSetNotice, &SetEventCallback>(),
    RowOf<ComputeEventTimes, &GetProfilingInfo>(),
    {0xF0000, Refuse},  // clEnqueueMarkerWithWaitList
    {0xF0001, Refuse},  // clEnqueueBarrierWithWaitList
};

}  // namespace

constinit const std::span<const CommandRow> kEventRows = kEventCommands;

}  // namespace mmd::compute
