#include "gpu/surface_layout_notifier.h"

#include "capability/quality_manager.h"
#include "gpu/video_surface.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/escape_block.h"

namespace mmd {
namespace {

/// Returns the driver's code for the tiling of a plane. On GPUs with swizzle modes, this is the plane's mode.
/// For other GPUs, the driver just has one code for linear planes, and one for tiled ones.
uint32_t TilingCode(const AdapterInfo& info, const HwSurface& plane) {
    constexpr uint32_t kLinear = 9, kTiled = 11, kLinearSwizzleMode = 0;
    if (!info.Hardware().hasSwizzleModes) return plane.hostTileMode != 0 ? kTiled : kLinear;
    return plane.hostSwizzleMode < kNoSwizzleMode ? plane.hostSwizzleMode : kLinearSwizzleMode;
}

}  // namespace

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
                                     .streamLimitA = QualityOf(device).GetStreamLimitA(device),
                                     .streamLimitB = QualityOf(device).GetStreamLimitB(device),
                                     .state = state,
                                     .tiling = TilingCode(InfoOf(device), *luma),
                                     .layoutWords = {luma->layoutWordA, chroma->layoutWordA},
                                     .planes = {{{static_cast<uint32_t>(luma->offset), luma->pitch},
                                                 {static_cast<uint32_t>(chroma->offset), chroma->pitch}}}};
    return Ask<SurfaceLayoutAnswer>(device, driver_escape::kSurfaceLayout, notice).has_value();
}

}  // namespace mmd
