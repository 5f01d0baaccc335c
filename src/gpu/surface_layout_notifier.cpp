#include "gpu/surface_layout_notifier.h"

#include "capability/quality_manager.h"
#include "gpu/video_surface.h"
#include "mmd/driver_codes.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/escape_block.h"

namespace mmd {
namespace {

/// How the driver names a plane's tiling.
uint32_t TilingCode(const AdapterInfo& info, const HwSurface& plane) {
    enum : uint32_t { kLinear = 9, kTiled = 11 };
    if (!info.Hardware().hasSwizzleModes) return plane.hostTileMode != 0 ? kTiled : kLinear;
    return plane.hostSwizzleMode < kNoSwizzleMode ? plane.hostSwizzleMode : 0;
}

}  // namespace

bool NotifySurfaceLayout(VideoSurface& surface, uint32_t state) {
    constexpr uint32_t kFirstFamilyWithout = 142;
    GpuDevice& device = surface.Device();
    if (InfoOf(device).GetFamilyId() >= kFirstFamilyWithout) return true;

    const SurfaceView* frame = surface.GetPlane(PlaneRole::Frame);
    const HwSurface* luma = frame ? frame->GetPlaneResource(0) : nullptr;
    const HwSurface* chroma = frame ? frame->GetPlaneResource(1) : nullptr;
    if (!luma || !chroma) return false;

    const EscapeBlock<132> request{128,
                                   2,
                                   surface.AllocationNumber(),
                                   QualityOf(device).GetStreamLimitA(device),
                                   QualityOf(device).GetStreamLimitB(device),
                                   state,
                                   TilingCode(InfoOf(device), *luma),
                                   luma->layoutWordA,
                                   chroma->layoutWordA,
                                   0,
                                   static_cast<uint32_t>(luma->offset),
                                   luma->pitch,
                                   static_cast<uint32_t>(chroma->offset),
                                   chroma->pitch};
    EscapeBlock<132> answer{128};
    return device.Escape(driver_escape::kSurfaceLayout, request.Bytes(), answer.Bytes()) == 0;
}

}  // namespace mmd
