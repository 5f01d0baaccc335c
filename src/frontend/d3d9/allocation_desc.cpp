#include "frontend/d3d9/allocation_desc.h"

#include <bit>

#include "gpu/heap_type_module.h"
#include "gpu/surface_layout_policy.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

// The library has the host, the driver's Direct3D 9 part, allocate the surfaces that it needs for itself.

/// A bit of `SurfaceRequest::flags`, and the bit of `HostCreateRecord::flags` that it becomes. Decoders and
/// encoders set bits without a name for some of their buffers; only the host knows what these do.
struct FlagRule {
    uint32_t request;
    uint32_t host;
};
constexpr FlagRule kFlagRules[] = {
    {0x8000, 0x2},
    {0x40, 0x1},
    {0x800, 0x400},
    {SurfaceRequest::kUseHostWord, 0x20},  // `HostCreateRecord::word72` is valid
    {SurfaceRequest::kPhysicalAccess, 0x800},
};

/// Translates all flags. 0x4 and 0x8 are passed on unchanged; if a request has both, the host only gets 0x4.
uint32_t HostFlags(uint32_t request) {
    constexpr uint32_t kPreferred = 0x4, kOther = 0x8;  // only the host knows what they do
    uint32_t flags = request & kPreferred ? kPreferred : request & kOther;
    for (const FlagRule& rule : kFlagRules) {
        if (request & rule.request) flags |= rule.host;
    }
    return flags;
}

/// The Direct3D 9 format with which the host makes a surface of the library's format `format`. Elements of
/// one or two bytes lie in 32-bit pixels, and the host doesn't distinguish the memory layouts of NV12.
/// Returns 0 for a decoder's input buffers: applications have the host make these, never the library.
uint32_t HostFormat(SurfaceFormat format) {
    using enum SurfaceFormat;
    switch (format) {
        case X8:
        case XX88: return SurfaceFormatToD3dFormat(XRGB8888);
        case ARGB1555:
            // D3DFMT_X1R5G5B5. The library itself still treats the surface as ARGB1555, with alpha.
            return 24;
        case X32B32G32R32F: return 116;  // D3DFMT_A32B32G32R32F
        case NV12Tiled:
        case NV12Stacked: return SurfaceFormatToD3dFormat(NV12);
        default: return IsDecoderInput(format) ? 0 : SurfaceFormatToD3dFormat(format);
    }
}

/// Logs requests that look like mistakes. The host gets them all the same.
void CheckRequest(const SurfaceRequest& request, const HostCreateRecord& record, SurfaceFormat format) {
    using enum SurfaceFormat;
    constexpr uint32_t kSwizzles = SurfaceRequest::kUseLayout | SurfaceRequest::kDefaultSwizzle;
    const bool hasOtherPixels = format == X8 || format == XX88 || format == X32B32G32R32F;
    const bool isDecoderLayout = format == NV12Tiled || format == NV12Stacked;
    const bool fixesOtherHeap = request.flags & SurfaceRequest::kFixedHeap &&
                                request.heapType != HeapType::Visible && request.heapType != HeapType::Cached;
    // The memory layout was chosen for the library's format, but the host makes the surface in another one.
    if (hasOtherPixels && request.flags & kSwizzles) TraceFailure(TraceCategory::Surfaces);
    if (isDecoderLayout && record.width % 4 != 0) TraceFailure(TraceCategory::Surfaces);
    if ((request.flags & kSwizzles) == kSwizzles) TraceFailure(TraceCategory::Surfaces);
    if (fixesOtherHeap) TraceFailure(TraceCategory::Surfaces);
}

}  // namespace

uint32_t ElementsInHostPixel(SurfaceFormat format) {
    return format == SurfaceFormat::X8 ? 4 : format == SurfaceFormat::XX88 ? 2 : 1;
}

Status AllocationDesc::Fill(GpuDevice& device, const SurfaceRequest& request, uint32_t width, uint32_t height,
                            SurfaceFormat format) {
    const bool hasSwizzleModes = InfoOf(device).Hardware().hasSwizzleModes;
    record = {.flags = HostFlags(request.flags),
              .width = static_cast<uint32_t>(DivideUp(width, ElementsInHostPixel(format))),
              .height = height,
              .format = HostFormat(format)};
    if (record.format == 0) {
        TraceFailure(TraceCategory::Surfaces);
        return Status::Failed;
    }
    if (hasSwizzleModes) {
        // `swizzle` is the number of a memory layout, even if it is 0: linear, or the host's choice.
        record.flags |= HostCreateRecord::kSwizzled;
        if (request.layoutOrAlignment != 0 && !std::has_single_bit(request.layoutOrAlignment))
            return Status::Failed;
    }

    // `layoutOrAlignment` is a bit for a swizzle mode, and the host gets the mode's number. On GPUs without
    // these modes it is a real alignment, of which the host gets 17 bits in the same field.
    constexpr uint32_t kAlignmentBits = 0x1FFFF;
    if (request.flags & SurfaceRequest::kUseLayout) {
        const bool isMode = hasSwizzleModes && request.layoutOrAlignment != 0;
        record.swizzle = isMode ? static_cast<uint32_t>(std::countr_zero(request.layoutOrAlignment))
                                : request.layoutOrAlignment & kAlignmentBits;
    }
    if (request.flags & SurfaceRequest::kDefaultSwizzle)
        record.swizzle = SurfaceLayoutPolicy::kDefaultSwizzle;
    if (request.flags & SurfaceRequest::kUseHostWord) record.word72 = request.hostWord;

    // Both flags choose the type of heap. On some GPUs a setting may replace it, unless it is fixed.
    const HeapTypeModule heaps(device);
    const bool isFixed = request.flags & SurfaceRequest::kFixedHeap;
    heapType =
        isFixed || request.flags & SurfaceRequest::kUseHeapType ? request.heapType : heaps.DefaultHeapType();
    const HeapPreference preference = heaps.GetHeapPreference(heapType, isFixed);
    record.heapCount = preference.count;
    record.heaps = preference.heaps;
    CheckRequest(request, record, format);
    return Status::Ok;
}

}  // namespace mmd
