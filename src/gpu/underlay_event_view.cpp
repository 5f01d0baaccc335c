#include "gpu/underlay_event_view.h"

#include "capability/quality_manager.h"
#include "gpu/surface_layout_notifier.h"
#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "module/object_registry.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr NoticeKind kKinds[] = {NoticeKind::UnderlayChange, NoticeKind::UnderlayState};

/// Returns the registry that distributes notices, or null if the settings switch off those about underlays.
ObjectRegistry* RegistryFor(const GpuDevice& device) {
    const Settings& settings = SettingsOf(device);
    const bool enabled =
        settings.IsOn(Setting::EnableEventDispatcher) && settings.IsOn(Setting::EnableUnderlayEvents);
    return enabled ? ObjectRegistry::Get() : nullptr;
}

}  // namespace

void RegisterForUnderlay(TrackedObject& owner, GpuDevice& device) {
    if (ObjectRegistry* const registry = RegistryFor(device)) {
        for (const NoticeKind kind : kKinds) registry->Register(&owner, &device, kind);
    }
}

void UnregisterForUnderlay(TrackedObject& owner, GpuDevice& device) {
    if (ObjectRegistry* const registry = RegistryFor(device)) {
        for (const NoticeKind kind : kKinds) registry->Unregister(&owner, &device, kind);
    }
}

/// Subscribes to notices about the underlay, and asks whether it's possible at the moment.
bool UnderlayEventView::Register(GpuDevice& device) {
    RegisterForUnderlay(*this, device);
    const bool possible = QualityOf(device).IsUnderlayPossible(device).value_or(false);
    state_ = possible ? State::Allowed : State::NotAllowed;
    return possible;
}

void UnderlayEventView::Unregister(GpuDevice& device) { UnregisterForUnderlay(*this, device); }

/// Takes over the state from a notice. A notice of the kind `UnderlayState` has a state that the driver knows
/// already. After one of the kind `UnderlayChange`, the next `ApplyToSurface` tells the driver.
void UnderlayEventView::OnRegistryNotification(RegistryNotice& notice) {
    if (!notice.device) return;
    const auto state = static_cast<State>(notice.value);
    if (notice.kind == NoticeKind::UnderlayState) applied_ = state;
    if (notice.kind == NoticeKind::UnderlayChange || notice.kind == NoticeKind::UnderlayState) state_ = state;
}

/// Tells the driver the surface's layout and state if it doesn't know them. Underlays show NV12 or P010.
bool UnderlayEventView::ApplyToSurface(VideoSurface& surface, bool force) {
    const State state = state_;
    if (!IsNv12OrP010(surface.GetFormat()) || (state == applied_ && !force)) return false;
    if (state == State::Unregistered) TracePoint(TraceCategory::Underlay);
    const bool isKnown = NotifySurfaceLayout(surface, static_cast<uint32_t>(state));
    if (isKnown) applied_ = state;
    return isKnown;
}

}  // namespace mmd
