#include "videoproc/features/enhance/block_denoiser.h"

#include <algorithm>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "programs/shaders/noise_records.h"
#include "services/bytes.h"
#include "services/traced.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_part.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

constexpr uint32_t kBlockGroup = 8;  // threads of a group, across and down; each does 8 pixels of a line
constexpr uint32_t kReducers = 64;   // threads that average the blocks

/// The thread groups that cover a plane. Each writes one number into `BlockPlanes::blocks`.
std::array<uint32_t, 2> BlockGroups(const HwSurface& luma) {
    return {static_cast<uint32_t>(DivideUp(DivideUp(luma.width, 8), kBlockGroup)),
            static_cast<uint32_t>(DivideUp(luma.height, kBlockGroup))};
}
uint32_t CountBlocks(const HwSurface& luma) {
    const auto [across, down] = BlockGroups(luma);
    return across * down;
}

}  // namespace

BlockWeights FindBlockWeights(float level) {
    // The first raises the largest difference that is noise, the others the share of the last picture. All
    // are 1 for level 0 (no change), and 5, 4 and 5 for level 1.
    const float square = level * level;
    return {5 * square - level + 1, -2 * square + 5 * level + 1, 2 * square + 2 * level + 1};
}

Status DenoiseBlocks(GpuDevice& device, const BlockPlanes& planes, uint32_t vectorsAcross,
                     const std::array<float, 4>& weights) {
    constexpr PassImage kBytes = IntegerImage(HwFormat::R8G8B8A8);
    return ComputePass(device, Shader::DenoiseBlocks, pass_tag::kDenoiseBlocks)
        .Constants(records::DenoiseBlocks{
            .pitch = BytePitch(planes.target), .vectorsAcross = vectorsAcross, .weights = weights})
        .Image(planes.source, kBytes)
        .Image(planes.lastTarget)
        .Image(planes.lastSource)
        .Reads(planes.vectors, /*elementBytes=*/16)
        .Writes(planes.target, /*elementBytes=*/1)
        .Writes(planes.blocks)
        .Reads(planes.means)
        .Writes(planes.sums)
        .Run(BlockGroups(planes.source), {kBlockGroup, kBlockGroup});
}

/// Averages how much `DenoiseBlocks` has changed each block, for its run on the next picture.
Status AverageBlocks(GpuDevice& device, const BlockPlanes& planes, uint32_t blockCount) {
    return ComputePass(device, Shader::AverageBlocks, pass_tag::kDenoiseBlocks)
        .Constants(records::AverageBlocks{.blocks = blockCount})
        .Reads(planes.blocks)
        .Reads(planes.vectors, /*elementBytes=*/16)
        .Writes(planes.means)
        .Reads(planes.sums)
        .ReportsOneDimension()  // to the shader, which expects that instead of two
        .Run({static_cast<uint32_t>(DivideUp(blockCount, kReducers)), 1}, {kReducers, 1});
}

/// Denoises luma along its motion and chroma in place, and keeps the result for the next picture.
Status BlockDenoiser::Denoise(VideoSurface& target, VideoSurface& source, const BlockWeights& weights,
                              const BlockMotion* motion, bool isRepeated) {
    const PerfScope section(device_, perf_section::kDenoiseBlocks);
    const HwSurface *const to = FindPlane(target, 0), *const from = FindPlane(source, 0);
    if (!to || !from || !IsNv12Layout(source.GetFormat()) || to->width != from->width ||
        to->height != from->height)
        return Status::Failed;
    if (!motion) {
        Restart();  // the next picture's vectors lead to this one, which isn't kept
        return Traced(TraceCategory::VideoProcessing, BlitSurface(target, source));
    }
    if (isRepeated && count_ > 0) {
        // Undoes the swap of the last call, so that the picture is averaged with its forerunner again.
        std::ranges::reverse(pictures_);
        --count_;
    }
    Status status = Traced(TraceCategory::VideoProcessing, MakeSurfaces(*from));
    const uint32_t count = std::exchange(count_, 0);  // a failure below leaves no history
    if (status == Status::Ok)
        status = Traced(TraceCategory::VideoProcessing, DenoiseLuma(*to, *from, weights, *motion, count > 0));
    const HwSurface *const toChroma = FindPlane(target, 1), *const fromChroma = FindPlane(source, 1);
    if (status == Status::Ok && toChroma && fromChroma)
        status =
            Traced(TraceCategory::VideoProcessing, DenoiseChroma(*toChroma, *fromChroma, weights, count > 0));
    if (status != Status::Ok) return status;
    std::ranges::reverse(pictures_);
    count_ = count + 1;
    return status;
}

/// Makes the surfaces for pictures with this luma. The history is lost if their size or protection changes.
Status BlockDenoiser::MakeSurfaces(const HwSurface& luma) {
    // Sizes in 32-bit values. The first of a block's four is how much it changed.
    constexpr uint32_t kSums = 16, kWordsPerBlock = 4;
    constexpr SurfaceFormat kNumbers = SurfaceFormat::XRGB8888;
    const uint32_t width = luma.width, height = luma.height;
    const bool isProtected = luma.IsProtected();
    const auto words = kWordsPerBlock * static_cast<uint32_t>(AlignUp(CountBlocks(luma), kReducers));
    Status status = EnsureSurface(device_, blocks_, words, 1, kNumbers, CountsRequest(isProtected));
    for (OwnedSurface& picture : pictures_) {
        if (!IsReusable(picture, width, height, SurfaceFormat::NV12, isProtected)) Restart();
        if (status == Status::Ok)
            status = EnsureSurface(device_, picture, width, height, SurfaceFormat::NV12,
                                   WorkspaceRequest(isProtected));
    }
    if (status != Status::Ok) return status;
    return EnsureSurfaces(device_, {{means_, kSums, 1, kNumbers}, {sums_, kSums, 1, kNumbers}},
                          PictureRequest(isProtected));
}

/// Denoises luma into `target`, and keeps a copy for the next picture. Without a last picture (`hasLast` is
/// false) the source is averaged with itself, which changes nothing.
Status BlockDenoiser::DenoiseLuma(const HwSurface& target, const HwSurface& source,
                                  const BlockWeights& weights, const BlockMotion& motion, bool hasLast) {
    constexpr float kUnknown = 0.001f;  // the program expects it after the weights
    const auto& [last, present] = pictures_;
    const BlockPlanes planes{.source = source,
                             .lastTarget = hasLast ? *last->MainPlane() : source,
                             .lastSource = hasLast ? motion.last : source,
                             .vectors = motion.vectors,
                             .target = target,
                             .blocks = *blocks_->MainPlane(),
                             .means = *means_->MainPlane(),
                             .sums = *sums_->MainPlane()};
    Status status = DenoiseBlocks(device_, planes, 2 * motion.blocksAcross,  // a vector has two elements
                                  {weights[0], weights[1], weights[2], kUnknown});
    if (status == Status::Ok)
        status = ScalePlane(*present->MainPlane(), target, WholeRect(target), WholeRect(target));
    if (status == Status::Ok) status = ClearOnGpu(*means_);
    return status == Status::Ok ? AverageBlocks(device_, planes, CountBlocks(source)) : status;
}

/// Denoises chroma against the same position of the last picture, as the program for blocks only takes luma.
Status BlockDenoiser::DenoiseChroma(const HwSurface& target, const HwSurface& source,
                                    const BlockWeights& weights, bool hasLast) {
    const auto& [last, present] = pictures_;
    const HwSurface& kept = *FindPlane(*present, 1);
    // Differences from this many 8-bit steps on aren't noise. The program for luma has the same limit.
    const float threshold = 1.5f + 3.4f * std::max(weights[0], 1.0f);
    return DrawDenoised(device_, {kept, source, hasLast ? *FindPlane(*last, 1) : source, &target}, threshold);
}

}  // namespace mmd
