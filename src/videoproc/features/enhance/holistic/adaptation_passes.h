#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"
#include "programs/plane_part.h"
#include "services/status.h"

// The shaders that find and remove what compression does to pictures.

namespace mmd {

/// Whole rows into memory that the CPU reads.
Status CopyRows(const HwSurface& target, const HwSurface& source);

// Blocks of 8 by 8 pixels. Maps have a number for each; edges are the left and the upper ones.

Status CountBlockEdges(const HwSurface& count, const HwSurface& luma, const programs::PlanePart& part);
struct BlockMaps {
    std::array<const HwSurface*, 2> steps;
    std::array<const HwSurface*, 2> limits;
    std::array<const HwSurface*, 2> artefacts;
};
/// `strength` from 1 to 100.
Status FindBlockEdges(const HwSurface& luma, const BlockMaps& maps, const programs::PlanePart& part,
                      float strength);
struct PicturePlanes {
    const HwSurface& luma;
    const HwSurface& chroma;
};
Status CopyPicturePart(const PicturePlanes& target, const PicturePlanes& source,
                       const programs::PlanePart& part);
Status SmoothBlockEdges(const PicturePlanes& picture, const HwSurface& artefacts, const HwSurface& limits,
                        const programs::PlanePart& part, bool areUpper);

// Smooth areas. Maps have a number for each 4 by 4 pixels, or two for as many pairs of chroma.

/// How many numbers there are from one row of a map to the next one, for planes of so many bytes.
constexpr uint32_t FlatMapPitch(uint32_t planeWidth) { return ((planeWidth + 3) / 4 + 63) / 64 * 64; }

Status FindFlatBlocks(const HwSurface& map, const HwSurface& luma, const HwSurface& strength,
                      const programs::PlanePart& part);
Status SmoothFlatBlocks(const HwSurface& smoothMap, const HwSurface& map, const programs::PlanePart& part,
                        uint32_t mapPitch);
Status DrawSmoothAreas(const HwSurface& target, const HwSurface& luma, const HwSurface& map,
                       const HwSurface& noise, const HwSurface& strength, const programs::PlanePart& part,
                       uint32_t mapPitch);
Status FindFlatChroma(const HwSurface& map, const HwSurface& chroma);
/// `strength` from 1 to 100.
Status DrawSmoothChroma(const HwSurface& target, const HwSurface& chroma, const HwSurface& map,
                        const HwSurface& noise, uint32_t mapPitch, float strength);
/// `strength` becomes less for drawings. The counts are cleared.
Status WeakenForDrawings(const HwSurface& counts, const HwSurface& strength, const HwSurface& history,
                         float wanted);

// Noise around edges. Maps have a byte for each pixel, in rows of `part.targetPitch`, or for each 2 by 2.

Status FindEdges(const HwSurface& edges, const HwSurface& halfEdges, const HwSurface& luma,
                 const programs::PlanePart& part, float threshold);
Status SpreadEdges(const HwSurface& spread, const HwSurface& halfEdges, const programs::PlanePart& part);
Status FindTexture(const HwSurface& texture, const HwSurface& statistics, const HwSurface& edges,
                   const programs::PlanePart& part);
Status FindNoisyPixels(const HwSurface& noisy, const HwSurface& statistics, const HwSurface& edges,
                       const HwSurface& spread, const HwSurface& texture, const programs::PlanePart& part,
                       float threshold);
Status AverageNoise(const HwSurface& target, const HwSurface& source, const HwSurface& noisy,
                    uint32_t noisyPitch, const HwSurface& weights, const programs::PlanePart& part,
                    float gain);

// How much fine detail there is: the mean power of 128 lines at 256 frequencies. Both samples and spectra
// take 256 KB.

/// The factors of the transform, which stay the same.
Status KeepSpectrumFactors(GpuDevice& device, OwnedSurface& factors);
Status TakeSpectrumSamples(const HwSurface& samples, const HwSurface& luma, const programs::PlanePart& part);
Status FindSpectra(const HwSurface& spectra, const HwSurface& samples, const HwSurface& factors);
Status FindMeanPower(const HwSurface& power, const HwSurface& spectra);

}  // namespace mmd
