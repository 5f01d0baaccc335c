#pragma once

#include <cstdint>

#include "gpu/hw_surface.h"
#include "kernels/library/kernel_set.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;
class VideoSurface;

// What converters learn about each new picture.

/// Where blocks of the newer of two pictures were in the older one, and the other way.
struct VectorPair {
    const HwSurface &forward, &backward;
};
VectorPair PairOf(const VideoSurface& forward, const VideoSurface& backward);

/// Each converter has a kernel of its own for this.
Status BlurFilm(GpuDevice& device, KernelName kernel, const HwSurface& target, const HwSurface& source);

/// Counts the levels of luma in zones, so many across and down.
Status CountFilmZones(GpuDevice& device, const HwSurface& histograms, const HwSurface& luma, uint32_t zones);

struct FilmChange {
    const HwSurface &histograms, &lastHistograms;
    const HwSurface &values, &lastValues;
    const HwSurface& result;
};
Status CompareFilmZones(GpuDevice& device, const FilmChange& change, uint32_t levels, uint32_t down,
                        uint32_t across);

}  // namespace mmd
