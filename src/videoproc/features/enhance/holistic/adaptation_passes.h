#pragma once

#include <array>
#include <cstdint>

#include "gpu/video_surface.h"
#include "services/bytes.h"
#include "videoproc/passes/plane_part.h"

// Runs the compute shaders that find and remove blocking, banding, and mosquito noise around edges. Each
// takes several passes; what they leave for each other, called maps, has a value for each pixel or block.

namespace mmd {

/// Crops a part of luma to multiples of four columns and rows, which some shaders need.
constexpr PlanePart WholeFours(const PlanePart& part) {
    return {(part.left + 3) / 4 * 4, (part.top + 3) / 4 * 4, part.right / 4 * 4, part.bottom / 4 * 4};
}
/// Copies the pixels of the part that `WholeFours` leaves out.
Status CopyRim(const HwSurface& target, const HwSurface& source, const PlanePart& part);

/// Copies a plane into linear memory that the CPU reads.
Status CopyRows(const HwSurface& target, const HwSurface& source);

// Blocking, between coded blocks of 8 by 8 pixels. Maps have a 32-bit value for each block. Pairs of them are
// for its left and its upper edge.

/// Adds to `count`'s first value the steps at edges of blocks, in luma up to column `right`, row `bottom`.
Status CountBlockEdges(const HwSurface& count, const HwSurface& luma, uint32_t right, uint32_t bottom);
/// The 32-bit values that `CountBlockEdges` needs in `count`: the result, and two unknown ones a column.
constexpr uint32_t BlockCounters(uint32_t right) { return 2 * right + 1; }
/// Maps of the left and the upper edges of all blocks.
struct BlockMaps {
    /// How much larger the steps at the edge are than those inside the block.
    std::array<const HwSurface*, 2> steps;
    std::array<const HwSurface*, 2> strengths;  ///< how much to smooth the edge
    /// The largest step that is an artefact, not part of the picture.
    std::array<const HwSurface*, 2> artefacts;
};
/// Writes the maps for the blocks of a part. `strength` is 1 to 100.
Status FindBlockEdges(const HwSurface& luma, const BlockMaps& maps, const PlanePart& part, uint32_t strength);
/// The planes of an NV12 picture. Both must have the same pitch.
struct PicturePlanes {
    const HwSurface& luma;
    const HwSurface& chroma;
};
/// `part` lies in the luma plane.
Status CopyPicturePart(const PicturePlanes& target, const PicturePlanes& source, const PlanePart& part);
/// Smooths the left or the upper edges of all blocks, in place. `artefacts` and `strengths` are the maps for
/// these edges. `mode` is passed on to the shader.
Status SmoothBlockEdges(const PicturePlanes& picture, const HwSurface& artefacts, const HwSurface& strengths,
                        const PlanePart& part, bool areUpper, uint32_t mode = 0);

// Banding, the steps that few bits leave in smooth areas. Maps have a 32-bit value for each block of 4 by 4
// pixels, or two for 4 by 4 samples of U and V. Strengths go from 0 to 100; those of luma lie in memory,
// where `WeakenForDrawings` writes them.

/// The pitch of a map, in 32-bit values, for a plane of this width in bytes.
constexpr uint32_t FlatMapPitch(uint32_t planeWidth) { return ((planeWidth + 3) / 4 + 63) / 64 * 64; }

/// Writes the mean luma and the range of each block into `map`.
Status FindFlatBlocks(const HwSurface& map, const HwSurface& luma, const HwSurface& strength);
/// Blocks of a map, and its pitch in 32-bit values.
struct FlatMapSize {
    uint32_t across = 0;
    uint32_t down = 0;
    uint32_t pitch = 0;
};
/// Finds the blocks with banding, and writes their smoothed means into `smoothMap`.
Status SmoothFlatBlocks(const HwSurface& smoothMap, const HwSurface& map, const FlatMapSize& size);
/// Writes luma without banding: pixels of the blocks in `map`, from `SmoothFlatBlocks`, move towards the
/// means around them, with `noise` as dither. `part` has whole words. Modes other than 0 aren't understood.
Status DrawSmoothAreas(const HwSurface& target, const HwSurface& luma, const HwSurface& map,
                       const HwSurface& noise, const HwSurface& strength, const PlanePart& part,
                       uint32_t mapPitch, uint32_t mode = 0);
// The same for chroma, which has no pass that finds banding.

Status FindFlatChroma(const HwSurface& map, const HwSurface& chroma);
Status DrawSmoothChroma(const HwSurface& target, const HwSurface& chroma, const HwSurface& map,
                        const HwSurface& noise, uint32_t mapPitch, uint32_t strength);
/// Writes `wanted` into `strength`, or less if the luma histogram in `counts` is that of a drawing: these
/// have few different lumas without any banding. `history` keeps what the last pictures were.
Status WeakenForDrawings(const HwSurface& counts, const HwSurface& strength, const HwSurface& history,
                         uint32_t wanted);

// Mosquito noise, which compression leaves around edges.

/// The size of the maps. They have a byte for each pixel, or for each 2 by 2 pixels.
struct EdgeMapSize {
    uint32_t width = 0;  ///< of the picture
    uint32_t height = 0;
    uint32_t pitch = 0;      ///< of maps with a byte for each pixel, in bytes
    uint32_t halfPitch = 0;  ///< of maps of half the size, in bytes

    // Rounded up to whole words of four pixels, and to pairs of lines.
    constexpr uint32_t HalfWidth() const { return static_cast<uint32_t>(AlignUp(AlignUp(width, 4) / 2, 4)); }
    constexpr uint32_t HalfHeight() const { return static_cast<uint32_t>(AlignUp(height / 2, 2)); }
    constexpr bool operator==(const EdgeMapSize&) const = default;
};
constexpr EdgeMapSize EdgeMapsFor(uint32_t width, uint32_t height) {
    return {width, height, static_cast<uint32_t>(AlignUp(width, 16)),
            static_cast<uint32_t>(AlignUp(AlignUp(width, 4) / 2, 128))};
}

/// Writes each pixel's edge strength to `edges`. `halfEdges`, half as large, gets 255 for strong edges.
Status FindEdges(const HwSurface& edges, const HwSurface& halfEdges, const HwSurface& luma,
                 const EdgeMapSize& size, const std::array<int32_t, 3>& thresholds);
/// Widens the strong edges to the pixels around them, where noise may be.
Status SpreadEdges(const HwSurface& spread, const HwSurface& halfEdges, const EdgeMapSize& size);
/// Marks fine structures that aren't near strong edges, and so belong to the picture. The first value of
/// `statistics` follows the share of noise in the picture.
Status FindTexture(const HwSurface& texture, const HwSurface& statistics, const HwSurface& edges,
                   const EdgeMapSize& size);
/// Writes into `noisy` how much to smooth each pixel: those around strong edges, but not texture and edges.
Status FindNoisyPixels(const HwSurface& noisy, const HwSurface& statistics, const HwSurface& edges,
                       const HwSurface& spread, const HwSurface& texture, const EdgeMapSize& size,
                       int32_t threshold);
struct NoiseAverage {
    uint32_t mapPitch = 0;  ///< of `noisy`, in bytes
    float gain = 1;         ///< of the filter
    bool isSecond = false;  ///< this is the second of two passes
    uint32_t mode = 0;      ///< passed on to the shader
};
/// Averages noisy pixels with similar ones near them. `weights`: `RangeWeights`. `part` has whole words.
Status AverageNoise(const HwSurface& target, const HwSurface& source, const HwSurface& noisy,
                    const HwSurface& weights, const PlanePart& part, const NoiseAverage& average);

// The spectrum of a picture, which shows how much fine detail it has: the mean power at 256 frequencies of
// 128 lines. Samples and spectra take 256 KB each.

/// Makes the constant factors of the Fourier transform.
Status EnsureSpectrumFactors(GpuDevice& device, OwnedSurface& factors);
/// Takes 256 pixels of each of 128 lines, from luma up to the column `right` and the row `bottom`.
Status TakeSpectrumSamples(const HwSurface& samples, const HwSurface& luma, uint32_t right, uint32_t bottom);
Status FindSpectra(const HwSurface& spectra, const HwSurface& samples, const HwSurface& factors);
Status FindMeanPower(const HwSurface& power, const HwSurface& spectra);

}  // namespace mmd
