
#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/info_query.h"
#include "compute/queue.h"

// Events, and what they tell about commands.

namespace mmd {
namespace {

using enum ZupStatus;

bool IsExecution(int32_t status) {
    return status >= 0 && status <= static_cast<int32_t>(ZupExecution::Queued);
}

ZupStatus WaitForEvents(uint32_t count, ZupEvent* const* events) {
    if (count != 0 && !events) return InvalidValue;
    for (ZupEvent* const event : std::span(events, count)) {
        if (!ZupResolve<ZupEvent>(event)) return InvalidEvent;
        const auto kept = ZupRef<ZupEvent>::Share(event);  // callbacks may release it
        const ZupStatus status = event->Queue() ? event->Queue()->Flush() : Success;
        if (status != Success) return status;
        if (!event->Wait()) return OutOfResources;
    }
    return Success;
}

ZupStatus GetEventInfo(ZupEvent* event, const ZupInfoQuery& query) {
    constexpr uint32_t kStatus = 0x11D3;
    if (!event) return InvalidEvent;
    if (query.parameter != kStatus || query.size != sizeof(ZupExecution)) return InvalidValue;
    return query.Answer(event->RefreshStatus());
}

ZupStatus GetProfilingInfo(ZupEvent* event, const ZupInfoQuery& query) {
    constexpr uint32_t kStart = 0x1282, kEnd = 0x1283;
    constexpr double kNanoseconds = 1e9;
    if (!event) return InvalidEvent;
    if ((query.parameter != kStart && query.parameter != kEnd) || query.size != sizeof(uint64_t))
        return InvalidValue;
    const ZupEvent::Times times = event->GetTimes();
    return query.Answer(
        static_cast<uint64_t>((query.parameter == kStart ? times.start : times.end) * kNanoseconds));
}

ZupResult<ZupEvent> CreateUserEvent(ZupContext* context) {
    if (!context) return InvalidContext;
    return ZupRef<ZupEvent>::Adopt(new ZupEvent(*context));
}

ZupStatus SetUserEventStatus(ZupEvent* event, int32_t status) {
    if (!event || event->Queue()) return InvalidEvent;
    if (!IsExecution(status)) return InvalidValue;
    event->SetStatus(static_cast<ZupExecution>(status));
    return Success;
}

ZupStatus SetEventCallback(ZupEvent* event, int32_t status, ZupEvent::Callback callback, void* userData,
                           void* object) {
    if (!event) return InvalidEvent;
    if (!IsExecution(status)) return InvalidValue;
    event->SetCallback(static_cast<ZupExecution>(status), callback, userData, object);
    return Success;
}

constexpr ZupCommandRow kEventCommands[] = {
    {0xA0000, ZupCall<&WaitForEvents>::Run},
    {0xA0001, ZupCall<&GetEventInfo>::Run},
    {0xA0002, ZupCall<&CreateUserEvent>::Run},
    {0xA0003, ZupCall<&ZupRetain<InvalidEvent>>::Run},
    {0xA0004, ZupCall<&ZupRelease<InvalidEvent>>::Run},
    {0xA0005, ZupCall<&SetUserEventStatus>::Run},
    {0xA0006, ZupCall<&SetEventCallback>::Run},
    {0xB0000, ZupCall<&GetProfilingInfo>::Run},
    {0xF0000, ZupRefuse},
    {0xF0001, ZupRefuse},
};

}  // namespace

constinit const std::span<const ZupCommandRow> kZupEventCommands = kEventCommands;

}  // namespace mmd
