#include <algorithm>

#include "gpu/surface_lock.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/stabilize/block_search.h"
#include "videoproc/features/stabilize/border_detector.h"
#include "videoproc/features/stabilize/motion_refinement.h"
#include "videoproc/features/stabilize/stabilization_feature.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/kernel_blit.h"
#include "videoproc/passes/plane_blit.h"

// Jobs that run the passes of stabilisation: block search, black bars, half pixels, stabilised pictures. They
// are single steps that developers' tools run by number, with surfaces and words, 32-bit arguments.

namespace mmd {
namespace {

/// Returns a plane of a surface, or its first one if it has no such plane.
const HwSurface& MotionPlane(const Job& job, size_t index, size_t plane) {
    const HwSurface* const found = FindPlane(job[index], plane);
    return found ? *found : *job[index].MainPlane();
}

bool HasBytes(const HwSurface& plane, uint64_t bytes) {
    return uint64_t{plane.pitch} * plane.bytesPerElement * plane.height >= bytes;
}
/// `width` is in bytes.
bool HasSize(const HwSurface& plane, uint32_t width, uint32_t height) {
    return plane.GetWidthInFormat(HwFormat::R8) >= width && plane.height >= height;
}

/// Describes to shaders a search for blocks of 32x32 pixels, which begin half a block inside the picture.
programs::SearchLevel DescribeLevel(uint32_t width, uint32_t height) {
    constexpr uint32_t kBlock = 32;
    const auto blocks = [](uint32_t size) { return size <= 2 * kBlock ? 1 : (size - kBlock) / kBlock; };
    programs::SearchLevel level{
        .width = width, .height = height, .across = blocks(width), .down = blocks(height)};
    level.blocks = level.across * level.down;
    level.step = level.blockSize;
    return level;
}
/// Describes to shaders a search for blocks of 16x16 pixels, which cover the picture from its corner on.
programs::SearchLevel DescribeGrid(uint32_t width, uint32_t height) {
    constexpr uint32_t kBlock = 16;
    const uint32_t across = (width + kBlock - 1) / kBlock, down = (height + kBlock - 1) / kBlock;
    programs::SearchLevel level{
        .width = width, .height = height, .across = across, .down = down, .blocks = across * down};
    level.blockSize = level.step = {kBlock, kBlock};
    level.scale = {};
    level.mode = programs::kBlocks16;
    level.isCentred = level.parameter = 0;
    return level;
}
BlockGrid GridOf(const programs::SearchLevel& level) {
    const std::array blocks{level.across, level.down};
    return {.blocks = blocks, .reported = blocks};  // the coarsest level's: here, it is the only one
}
bool IsPictureSize(uint32_t width, uint32_t height) {
    constexpr uint32_t kMost = 16384;
    return width != 0 && width <= kMost && height != 0 && height <= kMost;
}
/// Writes a search's description to memory for the shader.
Status WriteLevel(const Job& job, OwnedSurface& memory, const programs::SearchLevel& level) {
    const Status status = EnsureSharedValues<programs::SearchLevel>(job.device, memory, 1, kWrittenByCpu);
    return status == Status::Ok
               ? WriteBytes(*memory, std::as_bytes(std::span(&level, 1)), VideoSurface::kWriteOnly)
               : status;
}

/// Finds where each block was in the last picture. Surfaces: vectors, last picture, picture. Words: how often
/// to downscale both pictures 2:1 before, and whether blocks begin inside the picture instead of at its edge.
Status FindBlocks(const Job& job) {
    return ComparePictures(job.device, {.vectors = job[0],
                                        .now = job[2],
                                        .before = job[1],
                                        .level = std::min<size_t>(job.words[0], SearchLevels::kMost - 1),
                                        .findsParts = job.id == Shader::SearchSmallBlocks,
                                        .leavesEdges = job.words[1] != 0});
}
/// Shows on a picture which of its blocks were found in the one before. Surfaces: picture, vectors.
Status ShowBlocks(const Job& job) {
    const programs::SearchLevel level = DescribeLevel(job[0].GetWidth(), job[0].GetHeight());
    const HwSurface& vectors = job.Plane(1);
    if (!HasBytes(vectors, uint64_t{level.blocks} * sizeof(programs::BlockVector))) return Status::Failed;
    return BlockView(job.device).Draw(job[0], job.Plane(0), vectors, level, {.isOn = true});
}
/// Lets the search for each block begin at its own place. Surfaces: result. The words are the picture's size.
Status PlaceBlocks(const Job& job) {
    if (!IsPictureSize(job.words[0], job.words[1])) return Status::Failed;
    const programs::SearchLevel level = DescribeGrid(job.words[0], job.words[1]);
    if (!HasBytes(job.Plane(0), level.blocks * sizeof(programs::BlockPredictor))) return Status::Failed;
    OwnedSurface parameters;
    const Status status = WriteLevel(job, parameters, level);
    if (status != Status::Ok) return status;
    return StartPredictors(job.device, job.Plane(0), *parameters->MainPlane(), GridOf(level));
}
/// Lets searches begin where a smaller picture's vectors lead. Surfaces: result, vectors. Words: both sizes.
Status PassBlocksOn(const Job& job) {
    if (!IsPictureSize(job.words[0], job.words[1]) || !IsPictureSize(job.words[2], job.words[3]))
        return Status::Failed;
    const programs::SearchLevel level = DescribeGrid(job.words[0], job.words[1]),
                                before = DescribeGrid(job.words[2], job.words[3]);
    if (!HasBytes(job.Plane(0), level.blocks * sizeof(programs::BlockPredictor)) ||
        !HasBytes(job.Plane(1), before.blocks * sizeof(programs::BlockVector)))
        return Status::Failed;
    OwnedSurface parameters, smaller;
    Status status = WriteLevel(job, parameters, level);
    if (status == Status::Ok) status = WriteLevel(job, smaller, before);
    if (status != Status::Ok) return status;
    return PassPredictorsOn(job.device, job.Plane(0), *parameters->MainPlane(),
                            {job.Plane(1), *smaller->MainPlane()}, GridOf(level));
}

/// Finds mean and variance of luma in each row, to find black bars. Surfaces: results, luma.
Status MeasurePictureRows(const Job& job) {
    constexpr uint64_t kRow = 16;  // bytes of the result for each row
    const HwSurface &lines = job.Plane(0), &luma = job.Plane(1);
    return HasBytes(lines, kRow * luma.height) ? MeasureRows(job.device, lines, luma) : Status::Failed;
}
/// The same for each column. Surfaces: results, luma.
Status MeasurePictureColumns(const Job& job) {
    constexpr uint64_t kColumn = 8;  // bytes of the result for each column
    const HwSurface &lines = job.Plane(0), &luma = job.Plane(1);
    return HasBytes(lines, kColumn * luma.GetWidthInFormat(HwFormat::R8))
               ? MeasureColumns(job.device, lines, luma, luma.GetWidthInFormat(HwFormat::R8))
               : Status::Failed;
}
/// Marks where dark columns end (`MarkLines`). Surfaces: marks, results of `MeasurePictureColumns`. Words:
/// the number of limits, always 4, and these. With a mean below the first and a variance below the second, a
/// column is dark; the shader also gets the other two.
Status MarkPictureLines(const Job& job) {
    constexpr uint32_t kLimits = 4;
    if (job.words[0] != kLimits) return Status::Failed;
    const HwSurface &marks = job.Plane(0), &lines = job.Plane(1);
    const uint32_t count = lines.GetWidthInFormat(HwFormat::R8) / 8;
    if (!HasBytes(marks, count)) return Status::Failed;
    return MarkLines(job.device, marks, lines, count,
                     {job.words[1], job.words[2], job.words[3], job.words[4]});
}
/// Interpolates half a pixel to the right and, below that picture, half a pixel down. Surfaces: both, luma.
Status MakeHalves(const Job& job) {
    const HwSurface &halves = job.Plane(0), &luma = job.Plane(1);
    return HasSize(halves, luma.GetWidthInFormat(HwFormat::R8), 2 * luma.height)
               ? MakeHalfPixels(job.device, halves, luma)
               : Status::Failed;
}
/// Interpolates luma half a pixel to the right and down at once. Surfaces: picture, result of `MakeHalves`.
Status MakeDiagonal(const Job& job) {
    const HwSurface &diagonal = job.Plane(0), &halves = job.Plane(1);
    return HasSize(halves, diagonal.GetWidthInFormat(HwFormat::R8), 2 * diagonal.height)
               ? MakeDiagonalPixels(job.device, diagonal, halves)
               : Status::Failed;
}
/// Refines vectors to half pixels. Surfaces: vectors, luma, last luma, results of the two jobs above.
Status MoveVectors(const Job& job) {
    constexpr uint32_t kBlock = 16;
    const HwSurface &vectors = job.Plane(0), &now = job.Plane(1);
    const programs::SearchLevel grid = DescribeGrid(now.GetWidthInFormat(HwFormat::R8), now.height);
    if (!HasBytes(vectors, grid.blocks * sizeof(programs::BlockVector))) return Status::Failed;
    return MoveToHalfPixels(job.device, {vectors, now, job.Plane(2), job.Plane(3), job.Plane(4)},
                            {grid.across, grid.down}, /*groupSize=*/{kBlock / 4, kBlock}, /*margin=*/0);
}

/// Whether the shaders can draw one plane from the other: both are 8-bit luma, or both are 8-bit chroma.
bool IsDrawnFrom(const HwSurface& to, const HwSurface& from) {
    return from.bytesPerElement <= 2 && to.bytesPerElement == from.bytesPerElement;
}
/// Draws luma or chroma like a stabilised picture, but not moved. Surfaces: target, source.
Status WarpPicture(const Job& job) {
    const bool isLuma = job.id == Shader::WarpLuma;
    const HwSurface &to = MotionPlane(job, 0, isLuma ? 0 : 1), &from = MotionPlane(job, 1, isLuma ? 0 : 1);
    if (!IsDrawnFrom(to, from) || !HoldsPlane(to, from)) return Status::Failed;
    return WarpPlane(job.device, {.target = to,
                                  .source = from,
                                  .area = WholeRect(from),
                                  .outside = PlaneOutside::Border,
                                  .color = {isLuma ? 16.0f / 255 : 0.5f, 0.5f, 0.5f, 0.5f},  // black
                                  .comparison = {.zoom = 0}});  // weight 0: no comparison
}
/// Draws a picture from seven frames: each pixel comes from the first frame that covers it (`PlaneFusion`).
/// Surfaces: target, seven frames, weights of the filter. `fusesOne`: the shader only reads the first frame.
/// If the GPU lacks it, `FusePlanes` would run another.
Status FusePicture(const Job& job) {
    constexpr size_t kWeights = 8;
    const Shader shader = job.id.AsShader();
    const bool fusesOne = shader == Shader::FuseOneLuma || shader == Shader::FuseOneChroma;
    if (fusesOne && !job.device.Get<ShaderLibrary>().HasProgram(shader)) return Status::Failed;
    const bool isLuma =
        shader == Shader::FuseLuma || shader == Shader::FuseLumaCompared || shader == Shader::FuseOneLuma;
    const size_t plane = isLuma ? 0 : 1;
    PlaneFusion fusion{.target = MotionPlane(job, 0, plane),
                       .area = WholeRect(MotionPlane(job, 1, plane)),
                       .margins = {8, 8},  // noisy edges, which are hidden
                       .weights = job.Plane(kWeights)};
    for (size_t i = 0; i < PlaneFusion::kFrames; ++i) fusion.frames[i] = &MotionPlane(job, i + 1, plane);
    const bool areAlike = std::ranges::all_of(fusion.frames, [&](const HwSurface* frame) {
        return IsDrawnFrom(fusion.target, *frame) && HoldsPlane(*frame, *fusion.frames[0]);
    });
    if (!areAlike || !HoldsPlane(fusion.target, *fusion.frames[0])) return Status::Failed;
    if (shader == Shader::FuseLumaCompared || shader == Shader::FuseChromaCompared)
        return FusePlanes(job.device, fusion, PlaneComparison{.weight = 1, .zoom = 1});
    return FusePlanes(job.device, fusion, /*byKernel=*/true);
}

constexpr JobRow kMotionRows[] = {
    // job, number of surfaces, of words, function, needs (what happens if tools pass more surfaces)
    {Shader::SearchLargeBlocks, 3, 2, FindBlocks},
    {Shader::ShowBlocks, 2, 0, ShowBlocks},
    {Shader::WarpLuma, 2, 0, WarpPicture, {.moreSurfaces = MoreSurfaces::Ignored}},
    {Shader::WarpChroma, 2, 0, WarpPicture, {.moreSurfaces = MoreSurfaces::Ignored}},
    {Shader::FuseLuma, 9, 0, FusePicture, {.moreSurfaces = MoreSurfaces::Ignored}},
    {Shader::FuseChroma, 2, 0, WarpPicture, {.moreSurfaces = MoreSurfaces::Ignored}},  // tools give 1 picture
    {Shader::FuseLumaCompared, 9, 0, FusePicture, {.moreSurfaces = MoreSurfaces::Ignored}},
    {Shader::FuseChromaCompared, 9, 0, FusePicture, {.moreSurfaces = MoreSurfaces::Ignored}},
    {Shader::MeasureRows, 2, 0, MeasurePictureRows},
    {Shader::MeasureColumns, 2, 0, MeasurePictureColumns},
    {Shader::FindDarkLines, 2, 5, MarkPictureLines},
    {Shader::SearchSmallBlocks, 3, 2, FindBlocks},
    {Shader::MakeHalfPixels, 2, 0, MakeHalves},
    {Shader::MakeDiagonalPixels, 2, 0, MakeDiagonal},
    {Shader::RefineToHalfPixels, 5, 0, MoveVectors},
    {Shader::StartPredictors, 1, 2, PlaceBlocks},
    {Shader::PassPredictorsOn, 2, 4, PassBlocksOn},
    {Shader::FuseOneLuma, 9, 0, FusePicture, {.moreSurfaces = MoreSurfaces::Ignored}},
    {Shader::FuseOneChroma, 9, 0, FusePicture, {.moreSurfaces = MoreSurfaces::Ignored}},
};

}  // namespace

const std::span<const JobRow> kMotionJobs = kMotionRows;

}  // namespace mmd
