#include "videoproc/frames/caps/processor_caps.h"

#include <algorithm>
#include <iterator>

#include "capability/quality_manager.h"
#include "gpu/gpu_variant.h"
#include "module/adapter_core.h"
#include "videoproc/scaling/substream_blend.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

struct Processor {  // a deinterlacer, which Direct3D 9 applications choose by its GUID
    Guid kind;
    NeighbouringPictures neighbours;
    uint32_t method;  ///< `HostProcessorCaps::deinterlacing`
};
// Direct3D 9's bits for stretching a field vertically and for adaptive methods.
constexpr uint32_t kStretch = 2, kAdaptive = 0x40;
/// For each `DeintMode`: GUID, number of {past, future} pictures, and method. The first two always exist.
constexpr Processor kProcessors[] = {
    {processor::kProgressive, {}, 0},
    {processor::kBob, {}, kStretch},
    {processor::kWithPrevious, {1, 0}, kAdaptive},     // `MA1`
    {processor::kWithNeighbours, {1, 1}, kAdaptive},   // `MA2`
    {processor::kWithNeighbours2, {1, 1}, kAdaptive},  // `EdgeAdaptive`
    {processor::kWithNeighbours3, {1, 1}, kAdaptive},  // `FiveFields`
};
const Processor& ProcessorOf(DeintMode mode) { return kProcessors[static_cast<size_t>(mode)]; }

/// Whether a deinterlacer takes this format. Those that need the next picture, too, only take NV12.
bool TakesInput(DeintMode processor, SurfaceFormat format) {
    if (processor == DeintMode::None) return true;
    return format == NV12 || (processor <= DeintMode::MA1 && (format == YUY2 || format == UYVY));
}

/// Whether the GPU can convert the video to RGB. Newer ones have no program that does so for UYVY.
bool BecomesRgb(const AdapterCore& adapter, SurfaceFormat video) {
    return video != UYVY || adapter.Variant() < GpuVariant::Gpu143a;
}

}  // namespace

bool TakesVideo(const AdapterCore& adapter, SurfaceFormat format) {
    const GpuVariant gpu = adapter.Variant();
    const bool takesTenBits = gpu == GpuVariant::Gpu130c || gpu >= GpuVariant::Gpu141a;
    return format == NV12 || format == YUY2 || format == UYVY || (format == P010 && takesTenBits);
}

std::optional<DeintMode> FindProcessor(const Guid& kind) {
    const auto found = std::ranges::find(kProcessors, kind, &Processor::kind);
    if (found == std::end(kProcessors)) return {};
    return static_cast<DeintMode>(found - std::begin(kProcessors));
}

/// Lists the deinterlacers that suit the video, the best first. Progressive video only gets `kProgressive`.
std::vector<Guid> ListProcessors(const AdapterCore& adapter, const HostVideoDescription& video) {
    // Not `QueryCurrent`: no video is shown yet when applications ask.
    const uint32_t features = adapter.Quality().QueryAvailable(VqFeature::Deinterlace);
    const SurfaceFormat input = SurfaceFormatFromD3dFormat(video.format);
    const bool isProgressive =
        (video.extendedFormat & 0xFF) == static_cast<uint32_t>(HostSampleFormat::Progressive);
    std::vector<Guid> kinds;
    for (size_t i = isProgressive ? 0 : std::size(kProcessors) - 1; i > 0; --i) {
        const auto mode = static_cast<DeintMode>(i);
        const bool isThere = mode == DeintMode::Bob || (features & DeintBit(mode)) != 0;
        if (isThere && TakesInput(mode, input)) kinds.push_back(kProcessors[i].kind);
    }
    kinds.push_back(processor::kProgressive);
    return kinds;
}

std::vector<SurfaceFormat> ListTargets(const AdapterCore& adapter, const ProcessorQuery& query) {
    if (!TakesInput(query.processor, query.input)) return {};
    if (query.input == XRGB8888) return {XRGB8888};
    if (!TakesVideo(adapter, query.input)) return {};
    return BecomesRgb(adapter, query.input) ? std::vector{XRGB8888, query.input} : std::vector{query.input};
}

std::vector<SurfaceFormat> ListOverlays(const AdapterCore& adapter, const ProcessorQuery& query) {
    const bool takesOverlays = TakesInput(query.processor, query.input) && TakesVideo(adapter, query.input) &&
                               CanBlendOverlays(adapter, query.input);
    return takesOverlays ? std::vector{AYUV8888} : std::vector<SurfaceFormat>{};
}

std::optional<HostProcessorCaps> DescribeProcessor(const AdapterCore& adapter, const ProcessorQuery& query) {
    constexpr uint32_t kAllControls = 15;  // the bits for `FindControlRange`
    using Caps = HostProcessorCaps;
    constexpr uint32_t kRgbOperations = Caps::kStretchX | Caps::kStretchY,
                       kVideoOperations = kRgbOperations | Caps::kSubRects | Caps::kConstriction,
                       kToRgb = Caps::kYuvToRgb | Caps::kYuvToRgbExtended,
                       kOverlays = Caps::kSubstreams | Caps::kSubstreamsExtended;
    if (!TakesInput(query.processor, query.input)) return {};
    const Processor& processor = ProcessorOf(query.processor);
    const bool isVideo = TakesVideo(adapter, query.input);
    uint32_t operations = isVideo ? kVideoOperations : query.input == XRGB8888 ? kRgbOperations : 0;
    if (isVideo && BecomesRgb(adapter, query.input)) operations |= kToRgb;
    if (isVideo && CanBlendOverlays(adapter, query.input)) operations |= kOverlays;
    return HostProcessorCaps{.futureSamples = processor.neighbours.future,
                             .pastSamples = processor.neighbours.past,
                             .targetFormat = SurfaceFormatToD3dFormat(query.target),
                             .deinterlacing = processor.method,
                             .colorControls = isVideo ? kAllControls : 0,
                             .operations = operations};
}

NeighbouringPictures NeighboursFor(DeintMode processor) { return ProcessorOf(processor).neighbours; }

DeintMode BestForFields(const AdapterCore& adapter) {
    const uint32_t features = adapter.Quality().QueryAvailable(VqFeature::Deinterlace);
    return std::max(BestDeintMode(features), DeintMode::Bob);
}

/// Columns of the ranges: least, most, usual, step.
std::optional<ControlRange> FindControlRange(uint32_t control) {
    if (control == 1) return ControlRange{-100, 100, 0, 0.1f};  // brightness
    if (control == 2) return ControlRange{0, 2, 1, 0.01f};      // contrast
    if (control == 4) return ControlRange{-180, 180, 0, 1};     // hue, in degrees
    if (control == 8) return ControlRange{0, 3, 1, 0.01f};      // saturation
    return {};
}

}  // namespace mmd
