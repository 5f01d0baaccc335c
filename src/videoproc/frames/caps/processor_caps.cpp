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

struct Processor {
    Guid kind;
    uint32_t feature;  ///< a bit of the feature "deinterlacing"; 0: always there
    NeighbouringPictures neighbours;
    uint32_t method;  ///< as applications know it
};
constexpr uint32_t kStretch = 2, kAdaptive = 0x40;
constexpr Processor kProcessors[] = {
    {processor::kProgressive, 0, {}, 0},
    {processor::kBob, 0, {}, kStretch},
    {processor::kWithPrevious, 0x2, {1, 0}, kAdaptive},
    {processor::kWithNeighbours, 0x4, {1, 1}, kAdaptive},
    {processor::kWithNeighbours2, 0x8, {1, 1}, kAdaptive},
    {processor::kWithNeighbours3, 0x40, {1, 1}, kAdaptive},
};

bool TakesInput(uint32_t processor, SurfaceFormat format) {
    if (processor == 0) return true;
    return format == NV12 || (processor <= 2 && (format == YUY2 || format == UYVY));
}

/// Newer GPUs have no program that makes RGB of UYVY.
bool BecomesRgb(const AdapterCore& adapter, SurfaceFormat video) {
    return video != UYVY || adapter.Variant() < GpuVariant::Gpu143a;
}

}  // namespace

bool TakesVideo(const AdapterCore& adapter, SurfaceFormat format) {
    const GpuVariant gpu = adapter.Variant();
    const bool takesTenBits = gpu == GpuVariant::Gpu130c || gpu >= GpuVariant::Gpu141a;
    return format == NV12 || format == YUY2 || format == UYVY || (format == P010 && takesTenBits);
}

std::optional<uint32_t> FindProcessor(const Guid& kind) {
    const auto found = std::ranges::find(kProcessors, kind, &Processor::kind);
    if (found == std::end(kProcessors)) return {};
    return static_cast<uint32_t>(found - std::begin(kProcessors));
}

std::vector<Guid> ListProcessors(const AdapterCore& adapter, const HostVideoDescription& video) {
    // Nothing runs yet when applications ask.
    const uint32_t features = adapter.Quality().QueryAvailable(VqFeature::Deinterlace);
    const SurfaceFormat input = SurfaceFormatFromD3dFormat(video.format);
    const bool isProgressive =
        (video.extendedFormat & 0xFF) == static_cast<uint32_t>(HostSampleFormat::Progressive);
    std::vector<Guid> kinds;
    for (uint32_t i = isProgressive ? 0 : static_cast<uint32_t>(std::size(kProcessors)) - 1; i > 0; --i) {
        const auto& [kind, feature, neighbours, method] = kProcessors[i];
        if (TakesInput(i, input) && (feature == 0 || (features & feature) != 0)) kinds.push_back(kind);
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
                               TakesSubstreams(adapter, query.input);
    return takesOverlays ? std::vector{AYUV8888} : std::vector<SurfaceFormat>{};
}

std::optional<HostProcessorCaps> DescribeProcessor(const AdapterCore& adapter, const ProcessorQuery& query) {
    constexpr uint32_t kAllControls = 15;
    using Caps = HostProcessorCaps;
    constexpr uint32_t kRgbOperations = Caps::kStretchX | Caps::kStretchY,
                       kVideoOperations = kRgbOperations | Caps::kSubRects | Caps::kConstriction,
                       kToRgb = Caps::kYuvToRgb | Caps::kYuvToRgbExtended,
                       kOverlays = Caps::kSubstreams | Caps::kSubstreamsExtended;
    if (query.processor >= std::size(kProcessors) || !TakesInput(query.processor, query.input)) return {};
    const Processor& processor = kProcessors[query.processor];
    const bool isVideo = TakesVideo(adapter, query.input);
    uint32_t operations = isVideo ? kVideoOperations : query.input == XRGB8888 ? kRgbOperations : 0;
    if (isVideo && BecomesRgb(adapter, query.input)) operations |= kToRgb;
    if (isVideo && TakesSubstreams(adapter, query.input)) operations |= kOverlays;
    return HostProcessorCaps{.futureSamples = processor.neighbours.future,
                             .pastSamples = processor.neighbours.past,
                             .targetFormat = SurfaceFormatToD3dFormat(query.target),
                             .deinterlacing = processor.method,
                             .colorControls = isVideo ? kAllControls : 0,
                             .operations = operations};
}

NeighbouringPictures NeighboursFor(uint32_t processor) {
    return processor < std::size(kProcessors) ? kProcessors[processor].neighbours : NeighbouringPictures{};
}

uint32_t BestForFields(const AdapterCore& adapter) {
    constexpr uint32_t kBobIndex = 1;
    const uint32_t features = adapter.Quality().QueryAvailable(VqFeature::Deinterlace);
    auto best = static_cast<uint32_t>(std::size(kProcessors)) - 1;
    while (best > kBobIndex && (features & kProcessors[best].feature) == 0) --best;
    return best;
}

std::optional<ControlRange> FindControlRange(uint32_t control) {
    switch (control) {
        case 1:
            return ControlRange{-100, 100, 0, 0.1f};
        case 2:
            return ControlRange{0, 2, 1, 0.01f};
        case 4:
            return ControlRange{-180, 180, 0, 1};
        case 8:
            return ControlRange{0, 3, 1, 0.01f};
        default:
            return {};
    }
}

}  // namespace mmd
