#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Patterns of families 143 and 146: which coordinate bits are XORed for each bit of an element's offset in a
// block. Tables have a row for each element size and, if spread over pipes (memory channels), pipe
// configuration. Rows have a set of bits (bit_row.h) for each address bit, lowest first; x counts elements.

namespace mmd {

constexpr uint32_t kPatternElementSizes = 5;    ///< 1 to 16 bytes
constexpr uint32_t kPatternInterleaves = 3;     ///< 256, 512 or 1,024 bytes between changes of the pipe
constexpr uint32_t kPatternInterleaveLog2 = 8;  ///< the first of them
constexpr uint32_t kPatternPipeCounts = 7;      ///< 1 to 64 pipes
constexpr uint32_t kPatternConfigs = kPatternInterleaves * kPatternPipeCounts;

/// A row for each element size.
template <size_t kBits>
using PlainPatterns = std::array<std::array<uint64_t, kBits>, kPatternElementSizes>;

/// A row for each pipe configuration and element size, for modes that are spread over pipes.
template <size_t kBits>
using PipePatterns = std::array<std::array<uint64_t, kBits>, kPatternElementSizes * kPatternConfigs>;

constexpr size_t PipePatternRow(uint32_t interleaveLog2, uint32_t pipesLog2, uint32_t elementLog2) {
    const size_t config = kPatternPipeCounts * (interleaveLog2 - kPatternInterleaveLog2) + pipesLog2;
    return kPatternElementSizes * config + elementLog2;
}

// Planes. Names end with the mode: S standard, D display, X spread over pipes, T so within a block.
extern const PlainPatterns<8> kPattern256bS, kPattern256bD;
extern const PlainPatterns<12> kPattern4kS, kPattern4kD;
extern const PlainPatterns<16> kPattern64kS, kPattern64kD;
extern const PipePatterns<12> kPattern4kSX, kPattern4kDX;
extern const PipePatterns<16> kPattern64kSX, kPattern64kDX, kPattern64kST, kPattern64kDT;

// Render targets (R) and depth (Z) for 1, 2, 4 and 8 fragments per pixel. Volumes use those for one.
extern const std::array<PipePatterns<16>, 4> kPattern64kRX, kPattern64kZX;

// Volumes.
extern const PlainPatterns<12> kPattern4kS3D;
extern const PlainPatterns<16> kPattern64kS3D;
extern const PipePatterns<12> kPattern4kSX3D;
extern const PipePatterns<16> kPattern64kSX3D, kPattern64kST3D, kPattern64kDX3D;

// Metadata, with which the GPU compresses a surface. Rows count units of four bits, and are 0 past its block.
constexpr uint32_t kMetaPatternSizes = 4;  ///< fragment-mask elements of 1 to 8 bytes, or 1 to 8 fragments

/// Depth and mask metadata of mode 24: four rows for each pipe configuration.
template <size_t kBits>
using MetaPatterns = std::array<std::array<uint64_t, kBits>, kMetaPatternSizes * kPatternConfigs>;

constexpr size_t MetaPatternRow(uint32_t interleaveLog2, uint32_t pipesLog2, uint32_t sizeLog2) {
    const size_t config = kPatternPipeCounts * (interleaveLog2 - kPatternInterleaveLog2) + pipesLog2;
    return kMetaPatternSizes * config + sizeLog2;
}

extern const MetaPatterns<18> kPatternDepthMeta;
extern const MetaPatterns<17> kPatternMaskMeta;
/// Compression metadata of mode 27 that lies on the pipe of its data.
extern const PipePatterns<17> kPatternCompressionMeta;
/// Compression metadata that ignores pipes, for GPUs with 1, 2, and 4 or more of them.
extern const std::array<PlainPatterns<17>, 3> kPatternCompressionMetaUnaligned;

}  // namespace mmd
