#pragma once

#include <array>

#include "programs/shaders/constants.h"

// Of the shaders that find and remove what compression does to pictures.
namespace programs::records {

struct CopyRows {
    PictureSize picture{};  ///< in bytes
    std::array<uint32_t, 4> one{0, 0, 1, 0};
    Whole pitch{};  ///< of the target, in elements of 16 bytes
};

// Blocks of 8 by 8 pixels. Places and pitches are bytes.

struct CountBlockEdges {
    PictureSize picture{};  ///< in words of four bytes
};

struct MeasureBlockEdges {
    Unread<5> unread{};
    Whole width{};
    Whole height{};
    Whole pitch{};
    Whole left{};
    Whole top{};
    Whole strength{};  ///< 1 to 100
};

struct CompareBlockEdges {
    Unread<4> unread{};
    Whole across{};
    Whole down{};
};

struct CopyBothPlanes {
    Unread<4> unread{};
    Whole width{};
    Whole height{};
    Whole sourcePitch{};
    Whole targetPitch{};
    Whole left{};
    Whole top{};
};

/// Left and upper edges.
struct SmoothBlockEdges {
    Unread<4> unread{};
    Whole width{};
    Whole height{};
    Whole pitch{};
    Whole left{};
    Whole top{};
    Whole mode{};
};

// Smooth areas. Everything counts bytes, but for columns of a part.

/// Luma or chroma.
struct FindFlatBlocks {
    Unread<2> unread1{};
    Whole width{};
    Whole height{};
    Unread<1> unread2{};
    Whole mapPitch{};
};

struct SmoothFlatBlocks {
    Unread<1> unread{};
    Whole across{};
    Whole down{};
    Whole mapPitch{};
};

struct DrawSmoothAreas {
    Unread<3> unread1{};
    Whole mapPitch{};
    Unread<1> unread2{};
    Whole width{};
    Whole height{};
    Whole strength{};  ///< only of chroma
    Unread<1> unread3{};
    Whole pitch{};  ///< of the target
    Whole left{};   ///< in words of luma, or pairs of chroma
    Whole right{};
    Whole top{};
    Whole bottom{};
    Whole offset{};  ///< from a pixel's place in the source to that in the target
    Whole mode{};
};

struct WeakenForDrawings {
    Unread<1> unread{};
    Whole strength{};  ///< to 100
};

// Noise around edges. Columns and pitches are words of four bytes.

struct FindEdges {
    Unread<4> unread{};
    Whole thirdThreshold{};
    Whole firstThreshold{};
    Whole secondThreshold{};
    Whole columns{};
    Whole missing{};  ///< bytes of the last column
    Whole rows{};
    Whole pitch{};
    Whole mapPitch{};
    Whole halfPitch{};
};

struct SpreadEdges {
    Unread<2> unread1{};
    Whole columns{};
    Whole rows{};
    Whole pitch{};
    Unread<1> unread2{};
    Whole targetPitch{};
    std::array<Whole, 4> levels{1, 7, 35, 78};
};

struct FindTexture {
    Unread<2> unread{};
    Whole columns{};
    Whole rows{};
    Whole edgeColumns{};
    Whole mapPitch{};
    Real smallestStep = 7;
    Real largestStep = 35;
    std::array<Whole, 2> block{8, 8};
    Real mostNoise = 1;  ///< its largest share
    Real unknown = 0.3f;
    Real noiseFactor = 8;
    Real reach = 4;  ///< of the ringing around edges
};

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

struct AverageNoise {
    Unread<1> unread1{};
    Whole sourceOffset{};  ///< of the part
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
    Whole curves = 32;  ///< where those of this pass begin behind the weights
    Whole mode{};
    Whole left{};
    Whole top{};
};

/// Of a spectrum.
struct TakeSamples {
    Unread<1> unread{};
    Whole pitch{};
    Whole width{};  ///< in pixels
    Whole height{};
    Whole samples = 256;  ///< of a line
    Whole first = 0;
};

}  // namespace programs::records
