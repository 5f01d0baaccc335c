#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/plane_part.h"

// The shaders that find and remove what compression does to pictures.

namespace mmd {

/// The whole fours of columns and rows in a part of luma. Some shaders leave out what lies around them.
constexpr PlanePart WholeFours(const PlanePart& part) {
    return {(part.left + 3) / 4 * 4, (part.top + 3) / 4 * 4, part.right / 4 * 4, part.bottom / 4 * 4};
}
/// Copies that.
Status CopyRim(const HwSurface& target, const HwSurface& source, const PlanePart& part);

/// Whole rows into memory that the CPU reads.
Status CopyRows(const HwSurface& target, const HwSurface& source);

// Blocks of 8 by 8 pixels. Maps have a number for each; edges are the left and the upper ones.

/// Counts in the part of the picture that ends there; it begins with the picture's first pixel.
Status CountBlockEdges(const HwSurface& count, const HwSurface& luma, uint32_t right, uint32_t bottom);
/// How many numbers the shader uses for such a part. The first one is the count.
constexpr uint32_t BlockCounters(uint32_t right) { return 2 * right + 1; }
struct BlockMaps {
    std::array<const HwSurface*, 2> steps;
    std::array<const HwSurface*, 2> strengths;
    std::array<const HwSurface*, 2> artefacts;
};
/// `strength` from 1 to 100.
Status FindBlockEdges(const HwSurface& luma, const BlockMaps& maps, const PlanePart& part, uint32_t strength);
/// Both planes have the same pitch.
struct PicturePlanes {
    const HwSurface& luma;
    const HwSurface& chroma;
};
Status CopyPicturePart(const PicturePlanes& target, const PicturePlanes& source, const PlanePart& part);
/// Nobody knows what a mode other than 0 changes.
Status SmoothBlockEdges(const PicturePlanes& picture, const HwSurface& artefacts, const HwSurface& strengths,
                        const PlanePart& part, bool areUpper, uint32_t mode = 0);

// Smooth areas. Maps have a number for each 4 by 4 pixels, or two for as many pairs of chroma. Strengths go
// to 100, also where shaders find them.

/// How many numbers there are from one row of a map to the next one, for planes of so many bytes.
constexpr uint32_t FlatMapPitch(uint32_t planeWidth) { return ((planeWidth + 3) / 4 + 63) / 64 * 64; }

Status FindFlatBlocks(const HwSurface& map, const HwSurface& luma, const HwSurface& strength);
struct FlatMapSize {
    uint32_t across = 0;
    uint32_t down = 0;
    uint32_t pitch = 0;
};
Status SmoothFlatBlocks(const HwSurface& smoothMap, const HwSurface& map, const FlatMapSize& size);
/// Only whole words of four pixels. Nobody knows what a mode other than 0 changes.
Status DrawSmoothAreas(const HwSurface& target, const HwSurface& luma, const HwSurface& map,
                       const HwSurface& noise, const HwSurface& strength, const PlanePart& part,
                       uint32_t mapPitch, uint32_t mode = 0);
Status FindFlatChroma(const HwSurface& map, const HwSurface& chroma);
Status DrawSmoothChroma(const HwSurface& target, const HwSurface& chroma, const HwSurface& map,
                        const HwSurface& noise, uint32_t mapPitch, uint32_t strength);
/// `strength` becomes less for drawings. The counts are cleared.
Status WeakenForDrawings(const HwSurface& counts, const HwSurface& strength, const HwSurface& history,
                         uint32_t wanted);

// Noise around edges.

/// Maps have a byte for each pixel, some for each 2 by 2.
struct EdgeMapSize {
    uint32_t width = 0;  ///< of the picture
    uint32_t height = 0;
    uint32_t pitch = 0;  ///< bytes from one row to the next
    uint32_t halfPitch = 0;

    constexpr uint32_t HalfWidth() const { return ((width + 3) / 4 * 2 + 3) / 4 * 4; }
    constexpr uint32_t HalfHeight() const { return (height / 2 + 1) / 2 * 2; }
    constexpr bool operator==(const EdgeMapSize&) const = default;
};
constexpr EdgeMapSize EdgeMapsFor(uint32_t width, uint32_t height) {
    return {width, height, (width + 15) / 16 * 16, ((width + 3) / 4 * 2 + 127) / 128 * 128};
}

Status FindEdges(const HwSurface& edges, const HwSurface& halfEdges, const HwSurface& luma,
                 const EdgeMapSize& size, const std::array<int32_t, 3>& thresholds);
Status SpreadEdges(const HwSurface& spread, const HwSurface& halfEdges, const EdgeMapSize& size);
Status FindTexture(const HwSurface& texture, const HwSurface& statistics, const HwSurface& edges,
                   const EdgeMapSize& size);
Status FindNoisyPixels(const HwSurface& noisy, const HwSurface& statistics, const HwSurface& edges,
                       const HwSurface& spread, const HwSurface& texture, const EdgeMapSize& size,
                       int32_t threshold);
struct NoiseAverage {
    uint32_t mapPitch = 0;
    float gain = 1;
    bool isSecond = false;  ///< pass of two
    uint32_t mode = 0;      ///< nobody knows what others than 0 change
};
/// In whole words of four pixels.
Status AverageNoise(const HwSurface& target, const HwSurface& source, const HwSurface& noisy,
                    const HwSurface& weights, const PlanePart& part, const NoiseAverage& average);

// How much fine detail there is: the mean power of 128 lines at 256 frequencies. Both samples and spectra
// take 256 KB.

/// The factors of the transform, which stay the same.
Status EnsureSpectrumFactors(GpuDevice& device, OwnedSurface& factors);
/// Of the part of the picture that ends there.
Status TakeSpectrumSamples(const HwSurface& samples, const HwSurface& luma, uint32_t right, uint32_t bottom);
Status FindSpectra(const HwSurface& spectra, const HwSurface& samples, const HwSurface& factors);
Status FindMeanPower(const HwSurface& power, const HwSurface& spectra);

}  // namespace mmd
