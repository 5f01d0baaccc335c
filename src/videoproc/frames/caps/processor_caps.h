#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "capability/engine/deinterlacing.h"
#include "gpu/surface_format.h"
#include "mmd/extension_records.h"

namespace mmd {

class AdapterCore;

/// Whether processors take videos of that format.
bool TakesVideo(const AdapterCore& adapter, SurfaceFormat format);

/// Which deinterlacer the processor stands for; empty for other identifiers.
std::optional<DeintMode> FindProcessor(const Guid& kind);

/// A question about a processor: which one, for which input.
struct ProcessorQuery {
    DeintMode processor{};
    SurfaceFormat input{};
    SurfaceFormat target{};
};

/// Those for such a video, the best first.
std::vector<Guid> ListProcessors(const AdapterCore& adapter, const HostVideoDescription& video);
/// Formats of the output; empty when the processor doesn't take the input.
std::vector<SurfaceFormat> ListTargets(const AdapterCore& adapter, const ProcessorQuery& query);
std::vector<SurfaceFormat> ListOverlays(const AdapterCore& adapter, const ProcessorQuery& query);

/// Null when the processor doesn't take the input.
std::optional<HostProcessorCaps> DescribeProcessor(const AdapterCore& adapter, const ProcessorQuery& query);

/// How many pictures a processor looks at beside the present one.
struct NeighbouringPictures {
    uint32_t past = 0;
    uint32_t future = 0;
};
NeighbouringPictures NeighboursFor(DeintMode processor);

/// The best processor for fields that the GPU and its user allow at the moment. There always is one.
DeintMode BestForFields(const AdapterCore& adapter);

/// The values that a colour control takes.
struct ControlRange {
    float least = 0;
    float most = 0;
    float usual = 0;
    float step = 0;
};
/// 1 brightness, 2 contrast, 4 hue, 8 saturation.
std::optional<ControlRange> FindControlRange(uint32_t control);

}  // namespace mmd
