#include "gpu/underlay_event_view.h"

#include "capability/quality_manager.h"
#include "gpu/video_surface.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/object_registry.h"
#include "services/escape_block.h"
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

/// Returns the driver's code for the tiling of a plane. On GPUs with swizzle modes, this is the plane's mode.
/// For other GPUs, the driver just has one code for linear planes, and one for tiled ones.
uint32_t TilingCode(const AdapterInfo& info, const HwSurface& plane) {
    constexpr uint32_t kLinear = 9, kTiled = 11, kLinearSwizzleMode = 0;
    if (!info.Hardware().hasSwizzleModes) return plane.hostTileMode != 0 ? kTiled : kLinear;
    return plane.hostSwizzleMode < kNoSwizzleMode ? plane.hostSwizzleMode : kLinearSwizzleMode;
}

/// Tells the driver where luma and chroma are, how they are tiled, and whether the surface may be shown on an
/// underlay (`state`). Returns false if the surface doesn't have both planes, or if the driver refuses.
bool NotifySurfaceLayout(VideoSurface& surface, uint32_t state) {
    constexpr uint32_t kLastFamilyToNotify = 141;  // the drivers of later GPUs don't have to be told
    GpuDevice& device = surface.Device();
    if (InfoOf(device).GetFamilyId() > kLastFamilyToNotify) return true;

    const SurfaceView* frame = surface.GetPlane(PlaneRole::Frame);
    const HwSurface* luma = frame ? frame->GetPlaneResource(0) : nullptr;
    const HwSurface* chroma = frame ? frame->GetPlaneResource(1) : nullptr;
    if (!luma || !chroma) return false;

    // The driver also gets two limits for how many videos are shown at the same time.
    const SurfaceLayoutNotice notice{.allocation = surface.AllocationNumber(),
                                     .streamLimitA = QualityOf(device).GetShownVideoLimitA(device),
                                     .streamLimitB = QualityOf(device).GetShownVideoLimitB(device),
                                     .state = state,
                                     .tiling = TilingCode(InfoOf(device), *luma),
                                     .layoutWords = {luma->layoutWordA, chroma->layoutWordA},
                                     .planes = {{{static_cast<uint32_t>(luma->offset), luma->pitch},
                                                 {static_cast<uint32_t>(chroma->offset), chroma->pitch}}}};
    return Ask<SurfaceLayoutAnswer>(device, driver_escape::kSurfaceLayout, notice).has_value();
}

}  // namespace

void RegisterForUnderlay(TrackedObject& owner, GpuDevice& device) {
    if (ObjectRegistry* const registry = RegistryFor(device))
        for (const NoticeKind kind : kKinds) registry->Register(&owner, &device, kind);
}

void UnregisterForUnderlay(TrackedObject& owner, GpuDevice& device) {
    if (ObjectRegistry* const registry = RegistryFor(device))
        for (const NoticeKind kind : kKinds) registry->Unregister(&owner, &device, kind);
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
    if (state == State::Unregistered) TraceFailure(TraceCategory::Underlay);
    const bool isKnown = NotifySurfaceLayout(surface, static_cast<uint32_t>(state));
    if (isKnown) applied_ = state;
    return isKnown;
}

}  // namespace mmd
