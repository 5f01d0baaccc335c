#pragma once

#include <array>

#include "programs/shaders/constants.h"

// Of the shaders that find and remove compression artefacts. `mapPitch` and others named after a buffer are
// its pitch.
namespace programs::records {

/// Copies a plane.
struct CopyRows {
    PictureSize picture{};  ///< in bytes
    std::array<uint32_t, 4> one{0, 0, 1, 0};
    Whole pitch{};  ///< of the target, in elements of 16 bytes
};

// Deblocking: edges of blocks of 8 x 8 pixels are found and smoothed. Positions and pitches are in bytes.

/// Counts how many steps in luma are at edges of blocks, as compression leaves them.
struct CountBlockEdges {
    PictureSize picture{};  ///< in words of four bytes
};

/// Measures the steps at the left and upper edge of each block.
struct MeasureBlockEdges {
    Unread<5> unread{};
    Whole width{};
    Whole height{};
    Whole pitch{};
    Whole left{};
    Whole top{};
    Whole strength{};  ///< how much the user wants edges smoothed: 1 to 100
};

/// Drops edges that are much stronger than those around them: these belong to things in the picture.
struct CompareBlockEdges {
    Unread<4> unread{};
    Whole across{};  ///< blocks in a row, and rows of blocks
    Whole down{};
};

/// Copies luma and chroma of an area.
struct CopyBothPlanes {
    Unread<4> unread{};
    Whole width{};
    Whole height{};
    Whole sourcePitch{};
    Whole targetPitch{};
    Whole left{};
    Whole top{};
};

/// Smooths the left edges of blocks, or with another shader the upper ones.
struct SmoothBlockEdges {
    Unread<4> unread{};
    Whole width{};
    Whole height{};
    Whole pitch{};
    Whole left{};
    Whole top{};
    Whole mode{};
};

// Debanding: smooth areas such as skies get back the gradients that few bits have left as bands. Sizes,
// positions and pitches are in bytes, if no comment says otherwise.

/// Finds the mean and the range of each block, in luma or in chroma.
struct FindFlatBlocks {
    Unread<2> unread1{};
    Whole width{};
    Whole height{};
    Unread<1> unread2{};
    Whole mapPitch{};
};

/// Finds the blocks with banding, and smooths their means.
struct SmoothFlatBlocks {
    Unread<1> unread{};
    Whole across{};  ///< blocks in a row, and rows of blocks
    Whole down{};
    Whole mapPitch{};
};

/// Moves pixels of these blocks towards the means around them, with dither.
struct DrawSmoothAreas {
    Unread<3> unread1{};
    Whole mapPitch{};
    Unread<1> unread2{};
    Whole width{};
    Whole height{};
    Whole strength{};  ///< only of chroma
    Unread<1> unread3{};
    Whole pitch{};  ///< of the target
    Whole left{};   ///< first column of the area, in 32-bit values of luma or chroma samples
    Whole right{};
    Whole top{};
    Whole bottom{};
    Whole offset{};  ///< from a pixel's position in the source to that in the target
    Whole mode{};    ///< always 0
};

/// Lowers the strength for drawings, which debanding would spoil (programs/histogram_spikes.h).
struct WeakenForDrawings {
    Unread<1> unread{};
    Whole strength{};  ///< 0 to 100
};

// Mosquito noise: ringing around edges. Columns and pitches count 32-bit values, each with four samples.

/// Finds the edge strength of each pixel, and strong edges in a map of half the size.
struct FindEdges {
    Unread<4> unread{};
    Whole thirdThreshold{};
    Whole firstThreshold{};
    Whole secondThreshold{};
    Whole columns{};
    Whole missing{};  ///< bytes of the last column that are outside of the picture
    Whole rows{};
    Whole pitch{};
    Whole mapPitch{};
    Whole halfPitch{};
};

/// Widens the strong edges to the pixels around them, where there can be noise.
struct SpreadEdges {
    Unread<2> unread1{};
    Whole columns{};
    Whole rows{};
    Whole pitch{};
    Unread<1> unread2{};
    Whole targetPitch{};
    std::array<Whole, 4> levels{1, 7, 35, 78};  ///< always these
};

/// Finds fine structures that aren't near strong edges, and measures the share of noise in the picture.
struct FindTexture {
    Unread<2> unread{};
    Whole columns{};
    Whole rows{};
    Whole edgeColumns{};
    Whole mapPitch{};
    Real smallestStep = 7;  ///< differences between pixels that count as texture
    Real largestStep = 35;
    std::array<Whole, 2> block{8, 8};  ///< size of the compression's blocks
    Real mostNoise = 1;                ///< highest share
    Real unknown = 0.3f;
    Real noiseFactor = 8;
    Real reach = 4;  ///< of the ringing around edges
};

/// Finds how much each pixel is to be smoothed: those around strong edges, without texture and the edges.
struct FindNoisyPixels {
    Unread<3> unread1{};
    Whole columns{};
    Whole rows{};
    Whole edgePitch{};
    Whole halfPitch{};
    Whole texturePitch{};
    Whole threshold{};
    Unread<1> unread2{};
    Whole pitch{};  ///< of the result
};

/// Averages these pixels with similar ones around them.
struct AverageNoise {
    Unread<1> unread1{};
    Whole sourceOffset{};  ///< start of the area, in each buffer
    Unread<1> unread2{};
    Whole mapOffset{};
    Unread<2> unread3{};
    Whole targetOffset{};
    Whole columns{};
    Whole rows{};
    Whole sourcePitch{};
    Whole mapPitch{};
    Whole targetPitch{};
    Real gain{};
    Whole curves = 32;  ///< offset of this pass's curves, after the filter's weights
    Whole mode{};
    Whole left{};
    Whole top{};
};

/// Copies 256 pixels of each of 128 lines. Their spectrum tells how much fine detail the picture has.
struct TakeSamples {
    Unread<1> unread{};
    Whole pitch{};
    Whole width{};  ///< in pixels
    Whole height{};
    Whole samples = 256;  ///< in each line
    Whole first = 0;
};

}  // namespace programs::records
