/*
 * Interpolates the luma of the picture before at half-pixel positions and lets a shader shift
 * block vectors there where that fits better. `MotionRefinement::Run` makes the steps in a fixed
 * order: the two half-pixel pictures, the diagonal one made from them, and then the vectors, which
 * are changed in place. The interpolated surfaces stay in the object, so `ShowIn` can copy one
 * into a picture after `Run` has made them. `BlockView` is separate from this: it draws the search
 * result of a small picture and stretches it over the target's luma.
 */
#include "videoproc/features/stabilize/motion_refinement.h"

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Runs one of the shaders that interpolate luma.
Status MakeBetween(GpuDevice& device, Shader shader, const HwSurface& target, const HwSurface& source,
                   uint32_t width, uint32_t height) {
    // Both shaders take the same constants and bindings, so callers differ only in the surface
    // that the size comes from. Pitches are passed in words, although elements are single bytes.
    return ComputePass(device, shader, pass_tag::kLargeBlocks)
        .Constants({{2, {width}}, {3, {height}}, {4, {WordPitch(source)}}, {5, {WordPitch(target)}}})
        .Writes(target, /*elementBytes=*/1)
        .Reads(source, /*elementBytes=*/1)
        .RunOver({width, height}, {16, 4});
}

}  // namespace

Status MakeHalfPixels(GpuDevice& device, const HwSurface& target, const HwSurface& luma) {
    // The size has to come from the source here: for luma of 1920 x 1080 the target has 2160 rows,
    // as it holds two pictures.
    return MakeBetween(device, Shader::MakeHalfPixels, target, luma, luma.GetWidthInFormat(HwFormat::R8),
                       luma.height);
}

Status MakeDiagonalPixels(GpuDevice& device, const HwSurface& target, const HwSurface& halves) {
    // Here it is the source that holds two pictures, so the size comes from the target.
    return MakeBetween(device, Shader::MakeDiagonalPixels, target, halves,
                       target.GetWidthInFormat(HwFormat::R8), target.height);
}

Status MoveToHalfPixels(GpuDevice& device, const HalfPixelPlanes& planes,
                        const std::array<uint32_t, 2>& blocks, const std::array<uint32_t, 2>& groupSize,
                        uint32_t margin) {
    // The height passed is that of `now`, as `halves` is twice as high. `vectors` is the only
    // surface bound for writing.
    return ComputePass(device, Shader::RefineToHalfPixels, pass_tag::kLargeBlocks)
        .Constants({{8, {margin}}, {9, {blocks[0]}}, {10, {blocks[1]}}, {11, {planes.now.height}}})
        .Image(planes.now)
        .Image(planes.before)
        .Image(planes.halves)
        .Image(planes.diagonal)
        .Writes(planes.vectors, /*elementBytes=*/16)
        .ReportsGroupSize(groupSize)
        .Run(blocks, {4, 16});
}

Status MotionRefinement::Run(const HwSurface& vectors, const HwSurface& now, const HwSurface& before,
                             const programs::SearchLevel& level, const RefinementSettings& settings) {
    const PerfScope section(device_, perf_section::kRefineMotion);
    const uint32_t width = now.GetWidthInFormat(HwFormat::R8), height = now.height;
    // Both surfaces are requested even if their passes are turned off, since the lines below
    // dereference both. They follow the protection of `now`.
    Status status = EnsureSurfaces(device_, {{halves_, width, 2 * height}, {diagonal_, width, height}},
                                   WorkspaceRequest(now.IsProtected()));
    if (status != Status::Ok) return status;
    const HwSurface &halves = *halves_->MainPlane(), &diagonal = *diagonal_->MainPlane();
    // Only the picture before is interpolated; `now` is compared as it is. A pass that is left out
    // doesn't touch its surface, so later passes read whatever that holds.
    if (settings.makesHalves) status = MakeHalfPixels(device_, halves, before);
    if (status == Status::Ok && settings.makesDiagonal)
        status = MakeDiagonalPixels(device_, diagonal, halves);
    // The five planes are references of one type, so a wrong order here would still compile. It
    // has to match `HalfPixelPlanes`.
    if (status == Status::Ok && settings.movesVectors)
        status = MoveToHalfPixels(device_, {vectors, now, before, halves, diagonal},
                                  {level.across, level.down}, level.groupSize, settings.margin);
    return status;
}

/// Replaces `picture` by an interpolated one, for developers. `halves_` has two of them: the one half a pixel
/// to the right, and below it the one half a pixel down.
Status MotionRefinement::ShowIn(const HwSurface& picture, RefinementSettings::View view) const {
    using enum RefinementSettings::View;
    // Before the first `Run` there is nothing to show, so the picture stays as it is and the
    // result is still `Ok`. The last test catches numbers beyond the enumeration.
    if (!halves_ || view == None || view > Diagonal) return Status::Ok;
    // For a picture of 1080 rows, `lower` covers rows 1080 to 2160 of `halves_`.
    const SurfaceRect all = WholeRect(picture), lower{0, all.bottom, all.right, 2 * all.bottom};
    const VideoSurface& from = view == Diagonal ? *diagonal_ : *halves_;
    return ScalePlane(picture, *from.MainPlane(), all, view == Lower ? lower : all);
}

/// Lets a shader mark the blocks of a small picture by how well they were found, and enlarges the result.
Status BlockView::Draw(VideoSurface& target, const HwSurface& picture, const HwSurface& vectors,
                       const programs::SearchLevel& level, const BlockViewSettings& settings) {
    // The settings count cost in steps of 32, so the defaults of 25 and 40 reach the shader as 800
    // and 1280.
    constexpr uint32_t kCostUnit = 32, kGreyChroma = 0x8080;
    if (settings.mode == 0) return Status::Ok;
    const uint32_t width = picture.GetWidthInFormat(HwFormat::R8);
    Status status = EnsureSurface(device_, drawn_, width, picture.height, SurfaceFormat::X8,
                                  WorkspaceRequest(picture.IsProtected()));
    if (status != Status::Ok) return status;
    const HwSurface& drawn = *drawn_->MainPlane();
    // The picture is read as texels of four luma pixels, hence the level's width divided by 4: 452
    // pixels are 113 texels. The pitch is divided by 4 because an element of 16 bytes has four
    // words.
    status = ComputePass(device_, Shader::ShowBlocks, pass_tag::kLargeBlocks)
                 .Constants({{5, {WordPitch(drawn) / 4}},
                             {9, {level.across}},
                             {10, {2 * level.blocks}},  // elements of `vectors`: two for each block
                             {11, {level.width / 4}},
                             {12, {settings.mode}},
                             {13, {settings.doubtful * kCostUnit}},
                             {14, {settings.lost * kCostUnit}}})
                 .Image(picture, IntegerImage(HwFormat::R8G8B8A8))
                 .Reads(vectors, /*elementBytes=*/16)  // for two lists of the shader, which are the same here
                 .Reads(vectors, /*elementBytes=*/16)
                 .Writes(drawn, /*elementBytes=*/16)
                 .ReportsSize({0, 0})  // the shader expects no size
                 .RunOver({width, picture.height}, {8, 32}, {4, 1});
    const bool hasColors = settings.mode != 2 && settings.mode != 4;  // see `BlockViewSettings`
    // Has to happen before the luma is copied, which it would otherwise wipe out. In the other
    // modes the target keeps its own chroma, as only luma is written below.
    if (status == Status::Ok && !hasColors) status = FillSurface(target, kGreyChroma);
    const HwSurface* const luma = FindPlane(target, 0);
    if (status != Status::Ok || !luma) return status;
    return ScalePlane(*luma, drawn, WholeRect(*luma), WholeRect(drawn));
}

}  // namespace mmd
