#include "gpu/hw_surface.h"

#include "gpu/feature_factory.h"
#include "gpu/plane_rules.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "services/trace.h"

namespace mmd {

HwSurface::HwSurface(MmdDeviceBase& device)
    : device_(device), rules_(PlaneRules::Of(device.Adapter().Factory().Variant())) {}

uint32_t HwSurface::GetAllocSizeBytes() const {
    if (paddedHeight < height) TracePoint(TraceCategory::Surfaces);
    return paddedHeight * pitch * bytesPerElement;
}

// A GPU has tile modes or swizzle modes.

uint32_t HwSurface::GetHostTileMode() const {
    return rules_.descriptors == DescriptorSet::From110 ? hostTileMode : kNoTileMode;
}

uint32_t HwSurface::GetHostSwizzleMode() const {
    return rules_.descriptors == DescriptorSet::From110 ? kNoSwizzleMode : hostSwizzleMode;
}

}  // namespace mmd
