#include "gpu/underlay_event_view.h"

#include <gtest/gtest.h>

#include "module/object_registry.h"
#include "module/recording_adapter.h"

namespace mmd::underlay_event_view_test {
namespace {

using State = UnderlayEventView::State;

// An underlay is video that a display shows below the desktop's picture. Events say whether that is possible.

/// Sends an event about the device's underlay to all objects that have registered for it.
void Publish(NoticeKind kind, GpuDevice& device, State state) {
    RegistryNotice notice{.kind = kind, .device = &device, .value = static_cast<uint32_t>(state)};
    ObjectRegistry::Get()->Publish(notice);
}

/// `Register` returns whether an underlay is possible. If the engine doesn't know, it isn't.
TEST(VideoUnderlayState, StartsWithTheAnswerOfTheCapabilityEngine) {
    for (const std::optional<bool> possible :
         {std::optional<bool>{}, std::optional(false), std::optional(true)}) {
        const sim::Testbed bed;
        RecordingAdapter adapter(bed, {.isUnderlayPossible = possible});
        NamedDevice device(adapter, 'A');
        UnderlayEventView view;
        EXPECT_EQ(view.Register(device), possible == true);
        EXPECT_EQ(view.GetState(), possible == true ? State::Allowed : State::NotAllowed);
        view.Unregister(device);
    }
}

TEST(VideoUnderlayState, ChangesOnlyWithEventsOfItsOwnDevice) {
    const sim::Testbed bed;
    RecordingAdapter adapter(bed, {.isUnderlayPossible = true});
    NamedDevice device(adapter, 'A');
    NamedDevice other(adapter, 'B');
    UnderlayEventView view;
    view.Register(device);

    Publish(NoticeKind::UnderlayState, device, State::NotAllowed);
    EXPECT_EQ(view.GetState(), State::NotAllowed);
    Publish(NoticeKind::UnderlayState, other, State::Allowed);
    EXPECT_EQ(view.GetState(), State::NotAllowed);
    Publish(NoticeKind::UnderlayChange, device, State::Allowed);
    EXPECT_EQ(view.GetState(), State::Allowed);

    view.Unregister(device);
    Publish(NoticeKind::UnderlayState, device, State::NotAllowed);
    EXPECT_EQ(view.GetState(), State::Allowed);
}

TEST(VideoUnderlayState, IgnoresEventsIfSwitchedOffInTheSettings) {
    for (const char* setting : {"EnableEventDispatcher", "EnableUnderlayEvents"}) {
        const sim::Testbed bed({.settings = {{setting, "0"}}});
        RecordingAdapter adapter(bed, {.isUnderlayPossible = true});
        NamedDevice device(adapter, 'A');
        UnderlayEventView view;
        view.Register(device);
        Publish(NoticeKind::UnderlayChange, device, State::NotAllowed);
        EXPECT_EQ(view.GetState(), State::Allowed) << setting;
        view.Unregister(device);
    }
}

}  // namespace
}  // namespace mmd::underlay_event_view_test
