#include "videoproc/features/stabilize/block_search.h"

#include <bit>

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/passes/compute_pass.h"

namespace mmd {
namespace {

/// Runs a pass with a thread for each block. The shader is told the coarsest level's grid, as it expects
/// that.
Status RunOnGrid(ComputePass& pass, const BlockGrid& grid) {
    constexpr std::array<uint16_t, 2> kThreads{16, 4};
    return pass.ReportsSize({grid.reported[0] * kThreads[0], grid.reported[1] * kThreads[1]})
        .RunOver(grid.blocks, kThreads);
}

}  // namespace

/// Takes 1544 values for each block of 32 x 32 pixels: 8 for its `BlockVector`, 1024 for its pixels, and 512
/// more. Half a block stays free at each edge, so there is one less than fits.
Status MakeVectorMemory(GpuDevice& device, OwnedSurface& memory, const HwSurface& luma) {
    constexpr uint32_t kBlock = 32, kWordsPerBlock = 1544;
    const auto blocks = [](uint32_t size) { return size < 2 * kBlock ? 1 : size / kBlock - 1; };
    return EnsureSharedValues(device, memory,
                              size_t{blocks(luma.width)} * blocks(luma.height) * kWordsPerBlock,
                              CountsRequest(luma.IsProtected(), HeapType::Upload));
}

/// Runs the shader for the level's block size. Its constants have numbers: those without a name are the size
/// of both pictures (0, 2), 1 divided by that size (1, 3), and the width in groups of four pixels (5).
Status SearchBlocks(GpuDevice& device, const SearchPlanes& planes, const programs::SearchLevel& level,
                    uint32_t searchMode) {
    const bool areLarge = level.mode == programs::kBlocks32;
    const auto half = [&](size_t axis) { return 0u - level.blockSize[axis] / 2; };  // negative
    const std::array<uint32_t, 4> size{level.width, level.height, 1};
    const auto inverse = [](uint32_t side) { return std::bit_cast<uint32_t>(1 / static_cast<float>(side)); };
    const std::array<uint32_t, 4> inverses{inverse(level.width), inverse(level.height), inverse(1)};
    return ComputePass(device, areLarge ? Shader::SearchLargeBlocks : Shader::SearchSmallBlocks,
                       areLarge ? pass_tag::kLargeBlocks : pass_tag::kSmallBlocks)
        .Constants(
            {{0, size},
             {1, inverses},
             {2, size},
             {3, inverses},
             {5, {level.width / 4}},
             {programs::kSearchFrom, {half(0)}},
             {programs::kSearchFrom + 1, {half(1)}},
             {programs::kLevelScale, {std::bit_cast<uint32_t>(level.scale[0])}},
             {programs::kLevelScale + 1, {std::bit_cast<uint32_t>(level.scale[1])}},
             {programs::kSearchMode, {searchMode}},
             {programs::kVectorBytes, {level.blocks * static_cast<uint32_t>(sizeof(programs::BlockVector))}}})
        .Image(planes.now, IntegerImage(areLarge ? HwFormat::R32G32B32A32 : HwFormat::R32))
        .Image(planes.before)
        .Reads(planes.predictors)
        .Writes(planes.vectors, /*elementBytes=*/16)  // the shader has two outputs, both in this memory
        .Writes(planes.vectors, /*elementBytes=*/16)
        .ReportsGroupSize(level.groupSize)
        .Run({level.blocks, 1}, areLarge ? std::array<uint16_t, 2>{8, 32} : std::array<uint16_t, 2>{4, 16});
}

/// Predicts no motion, so that the search for each block begins at the block's own position.
Status StartPredictors(GpuDevice& device, const HwSurface& predictors, const HwSurface& parameters,
                       const BlockGrid& grid) {
    return RunOnGrid(ComputePass(device, Shader::StartPredictors, pass_tag::kLargeBlocks)
                         .Constants({{0, {}}})  // all 0
                         .Writes(predictors)
                         .Reads(parameters),
                     grid);
}

/// Predicts the motion that the next smaller picture has there. The shader expects these sizes of elements.
Status PassPredictorsOn(GpuDevice& device, const HwSurface& predictors, const HwSurface& parameters,
                        const SmallerSearch& from, const BlockGrid& grid) {
    return RunOnGrid(ComputePass(device, Shader::PassPredictorsOn, pass_tag::kLargeBlocks)
                         .Constants({{0, {}}})  // all 0
                         .Writes(predictors, /*elementBytes=*/16)
                         .Reads(from.vectors, /*elementBytes=*/1)
                         .Reads(parameters, /*elementBytes=*/1)
                         .Reads(from.parameters, /*elementBytes=*/1),
                     grid);
}

/// Writes the median around each vector into `scratch`, as the filter reads neighbours, and copies it back.
Status SmoothVectors(VideoSurface& vectors, OwnedSurface& scratch, uint32_t across, uint32_t down) {
    GpuDevice& device = vectors.Device();
    const PerfScope section(device, perf_section::kPostWarp);  // vectors are smoothed here, not warped
    Status status = EnsureSurface(device, scratch, vectors, vectors.GetFormat(), HeapType::Dynamic);
    const auto run = [&](Shader shader, const VideoSurface& target, const VideoSurface& source) {
        return ComputePass(device, shader, pass_tag::kWarp)
            .Constants({{2, {across}}, {3, {down}}})
            .Writes(*target.MainPlane())
            .Reads(*source.MainPlane())
            .RunOver({across, down}, {16, 4});
    };
    if (status == Status::Ok) status = run(Shader::FilterVectors, *scratch, vectors);
    return status == Status::Ok ? run(Shader::CopyVectors, vectors, *scratch) : status;
}

}  // namespace mmd
