#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "capability/engine/deinterlacing.h"
#include "gpu/surface_format.h"
#include "mmd/extension_records.h"

namespace mmd {

class AdapterCore;

// What Direct3D 9 applications learn of video processors before use: a kind, with a GUID, per deinterlacer.

/// Whether processors take videos of this format.
bool TakesVideo(const AdapterCore& adapter, SurfaceFormat format);

/// Returns the deinterlacer for a kind of processor; empty for unknown GUIDs.
std::optional<DeintMode> FindProcessor(const Guid& kind);

/// A processor, with the formats for which an application wants to use it.
struct ProcessorQuery {
    DeintMode processor{};
    SurfaceFormat input{};
    SurfaceFormat target{};
};

/// Returns the kinds of processors for a video, the best first.
std::vector<Guid> ListProcessors(const AdapterCore& adapter, const HostVideoDescription& video);
/// Returns the formats to which the processor can convert the input; none if it doesn't take that.
std::vector<SurfaceFormat> ListTargets(const AdapterCore& adapter, const ProcessorQuery& query);
/// Returns the formats of overlays that it can blend onto the input.
std::vector<SurfaceFormat> ListOverlays(const AdapterCore& adapter, const ProcessorQuery& query);

/// Returns what the processor can do; empty if it doesn't take the input.
std::optional<HostProcessorCaps> DescribeProcessor(const AdapterCore& adapter, const ProcessorQuery& query);

/// How many pictures a processor reads besides the one that is due.
struct NeighbouringPictures {
    uint32_t past = 0;
    uint32_t future = 0;
};
NeighbouringPictures NeighboursFor(DeintMode processor);

/// Returns the best deinterlacer that GPU and settings allow at the moment. There always is one.
DeintMode BestForFields(const AdapterCore& adapter);

/// The values that a colour control takes. `usual` changes nothing.
struct ControlRange {
    float least = 0;
    float most = 0;
    float usual = 0;
    float step = 0;
};
/// `control`: 1 brightness, 2 contrast, 4 hue, 8 saturation. Empty for others.
std::optional<ControlRange> FindControlRange(uint32_t control);

}  // namespace mmd
