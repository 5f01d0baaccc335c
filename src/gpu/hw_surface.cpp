#include "gpu/hw_surface.h"

#include <algorithm>
#include <cmath>

#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/plane_rules.h"
#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd {

HwSurface::HwSurface(GpuDevice& device) : device_(device), rules_(PlaneRules::Of(VariantOf(device))) {}

bool HwSurface::IsProtected() const { return owner->Surface().IsProtected(); }

uint32_t HwSurface::GetAllocSizeBytes() const {
    if (paddedHeight < height) TraceFailure(TraceCategory::Surfaces);
    return paddedHeight * pitch * bytesPerElement;
}

uint32_t HwSurface::GetHostTileMode() const {
    return rules_.descriptors == DescriptorSet::From110 ? hostTileMode : kNoTileMode;
}

uint32_t HwSurface::GetHostSwizzleMode() const {
    return rules_.descriptors == DescriptorSet::From110 ? kNoSwizzleMode : hostSwizzleMode;
}

bool HwSurface::IsLinear() const {
    const uint32_t tiles = GetHostTileMode(), swizzles = GetHostSwizzleMode();
    return (tiles == 0 || tiles == kNoTileMode) && (swizzles == 0 || swizzles == kNoSwizzleMode);
}

SurfacePoint HwSurface::ScalePointToSurface(const SurfacePoint& point) const {
    return {point.x / static_cast<float>(columnsOfPixels), point.y / static_cast<float>(rowsOfPixels)};
}

/// From pixels of the frame or field to elements of the plane. A rectangle that ends with the picture also
/// ends with the plane: if a picture has an odd size, its last pixel has an element of its own.
SurfaceRect HwSurface::ScaleRectToSurface(const SurfaceRect& rect) const {
    const SurfacePoint from = ScalePointToSurface({rect.left, rect.top});
    const SurfacePoint to = ScalePointToSurface({rect.right, rect.bottom});
    const auto end = [](float pixel, uint32_t pixels, float element, uint32_t elements) {
        return pixel == static_cast<float>(pixels) ? std::max(element, static_cast<float>(elements))
                                                   : element;
    };
    return {from.x, from.y, end(rect.right, owner->GetPlaneWidth(), to.x, width),
            end(rect.bottom, owner->GetViewHeight(), to.y, height)};
}

SurfaceRect HwSurface::ScaleRectToFormatWidth(const SurfaceRect& rect, HwFormat target,
                                              HwFormat source) const {
    const uint32_t elements = source == HwFormat::None ? width : GetWidthInFormat(source);
    const double had = std::max(elements, 1u), wanted = GetWidthInFormat(target);
    // In this order and with doubles, so that edges at whole dwords remain whole numbers.
    const auto scaled = [&](double edge) { return static_cast<float>(edge * wanted / had); };
    return {scaled(rect.left), rect.top, scaled(rect.right), rect.bottom};
}

/// R8G8B8A8, R16G16 and the decode engine's tiles always count as aligned. Single bytes, R16 and R8G8 have to
/// fill whole dwords of a linear surface. Others never count as aligned.
bool HwSurface::IsRectDwordAligned(const SurfaceRect& rect) const {
    // The host's codes are 0 for linear surfaces. Tiled decode targets have none, which `IsLinear` accepts.
    const auto isAligned = [&](float elements) {
        return hostTileMode == 0 && hostSwizzleMode == 0 && std::fmod(rect.left, elements) == 0 &&
               std::fmod(rect.right - rect.left, elements) == 0;
    };
    switch (format) {
        case HwFormat::R8: return isAligned(4);
        case HwFormat::R16:
        case HwFormat::R8G8: return isAligned(2);
        case HwFormat::R8G8B8A8:
        case HwFormat::TiledLuma:
        case HwFormat::TiledChroma:
        case HwFormat::R16G16: return true;
        default: return false;
    }
}

/// Flushes the caches for the plane's memory, so that later work sees what programs wrote. The packet counts
/// in units of 256 bytes: the memory's start is rounded down, and its end up.
void HwSurface::SyncCaches(PacketWriter& writer) const {
    constexpr uint32_t kUnit = 256;
    const uint64_t address = GetGpuAddress();
    const auto base = static_cast<uint32_t>(address / kUnit);
    const uint32_t size = (static_cast<uint32_t>(address % kUnit) + GetAllocSizeBytes() + kUnit - 1) / kUnit;
    writer.WriteRelocation({.allocation = allocation,
                            .lowValue = base,
                            .lowKind = field::kCacheSync,
                            .lowDword = rules_.syncDword});
    writer.WriteSurfaceSync(size, base, rules_.syncControl);
}

/// References the plane's memory with an empty packet, by which the host learns what `kind` says.
void HwSurface::NotifyHost(uint32_t value, uint32_t kind, uint32_t lastValue) const {
    const auto writer = device_.MainWriter();
    writer->WriteRelocation(
        {.allocation = allocation, .lowValue = value, .lowKind = kind, .lastValue = lastValue});
    writer->WriteNop();
}

}  // namespace mmd
