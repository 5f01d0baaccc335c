/*
 * Smooths the edges of 8 by 8 blocks in two calls for a picture: `Analyze` settles the strength
 * and fills maps of the edges, then `Run` copies the area and smooths it by these maps. Unless the
 * caller gives a strength, it follows from counted edges. These counts are read a picture late, so
 * the area they belong to is kept until then. An empty `strength_` tells `Run` to smooth nothing.
 */
#include "videoproc/features/enhance/holistic/block_smoother.h"

#include <algorithm>
#include <string>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "videoproc/common/debug_text.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/plane_part.h"
#include "videoproc/scaling/plane_blit.h"

namespace mmd {
namespace {

/// Begins where a block of the picture does.
programs::PlanePart FromWholeBlocks(programs::PlanePart part) {
    constexpr uint32_t kSide = 8;
    // Source and target positions are rounded down separately: 13 becomes 8, and 16 stays.
    for (uint32_t programs::PlanePart::*const edge :
         {&programs::PlanePart::left, &programs::PlanePart::top, &programs::PlanePart::toLeft,
          &programs::PlanePart::toTop})
        part.*edge -= part.*edge % kSide;
    return part;
}

}  // namespace

// Needs all six surfaces, so `Analyze` makes them before it calls this, and `Run` calls it only
// with a strength.
BlockMaps BlockSmoother::Maps() const {
    const auto plane = [this](size_t i) { return maps_[i]->MainPlane(); };
    return {{plane(0), plane(1)}, {plane(2), plane(3)}, {plane(4), plane(5)}};
}

void BlockSmoother::Measure(const Size& area, std::optional<uint32_t> count) {
    constexpr float kLeast = 0.25f, kFirst = 0.3f, kMost = 2;
    // Without a usable count the strength stays empty, but the mean in `measure_` is kept for
    // later pictures.
    strength_.reset();
    const auto [width, height] = area;
    if (!count || width < 8 || height == 0) return;
    // Edges for each block across and each line. In 1920 by 1080 pixels, 259200 edges give 259200
    // / 240 / 1080 = 1.
    const float now = static_cast<float>(*count) / static_cast<float>(width / 8) / static_cast<float>(height);
    // A new picture counts for an eighth, which keeps the strength from flickering: after a mean
    // of 1, a picture with 2 gives 1.125. The first value is taken as it is.
    measure_ = measure_ ? 0.875f * *measure_ + 0.125f * now : now;
    // Below 0.25 nothing is smoothed. From there to 0.3 the strength is 1, and from 2 on it is
    // 100. A mean of 1 gives 0.7 * 99 / 1.7 + 1.5, cut to 42.
    if (*measure_ >= kLeast)
        strength_ = static_cast<uint32_t>(
            (std::clamp(*measure_, kFirst, kMost) - kFirst) * 99 / (kMost - kFirst) + 1.5f);
}

void BlockSmoother::Restart() {
    counts_.Reset();
    measure_.reset();
}

Status BlockSmoother::Analyze(VideoSurface& source, const SurfaceRect& area, std::optional<float> strength,
                              bool isRepeated) {
    const PerfScope section(device_, 37);
    const HwSurface& luma = *source.MainPlane();
    const programs::PlanePart part = FromWholeBlocks(FindPlanePart(luma, area));
    if (strength) {
        // A given strength ends measuring, so old counts and means mustn't flow into a later
        // measurement.
        Restart();
        strength_ = static_cast<uint32_t>(*strength * 100 + 0.5f);
    } else if (!isRepeated) {
        const Size size{source.GetWidth(), source.GetHeight()};
        // Counts and means from pictures of another size say nothing about these.
        if (size != size_) Restart();
        size_ = size;
        const HwSurface* const count = counts_.Target();
        if (!count) return Status::OutOfMemory;
        const Status status = CountBlockEdges(*count, luma, part);
        if (status != Status::Ok) return status;
        // The count is that of the last picture, of which more or less may have been shown.
        Measure(std::exchange(area_, {part.Width(), part.Height()}), counts_.Next());
    }
    const uint32_t blocks = part.Width() / 8 * (part.Height() / 8);
    // Also reached for a repeated picture, which keeps the strength found before. Given strengths
    // below 0.005 were rounded to 0 and end here too.
    if (!strength_ || *strength_ == 0 || blocks == 0) {
        strength_.reset();
        return Status::Ok;
    }
    for (OwnedSurface& map : maps_)
        if (const Status status = KeepRoom(device_, map, blocks, 1, SurfaceFormat::XRGB8888);
            status != Status::Ok)
            return status;
    return FindBlockEdges(luma, Maps(), part, static_cast<float>(*strength_));
}

Status BlockSmoother::Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area) const {
    const PerfScope section(device_, 37);
    const PicturePlanes from{*source.MainPlane(), *FindPlane(source, 1)};
    const PicturePlanes to{*target.MainPlane(), *FindPlane(target, 1)};
    const programs::PlanePart part = FromWholeBlocks(FindPlanePart(from.luma, to.luma, area));
    // Comes before the smoothing, which changes the target in place, and is needed even if nothing
    // is smoothed.
    Status status = CopyPicturePart(to, from, part);
    if (ShowsDebugText(device_))
        DrawDebugTextOnPlane(device_, to.luma,
                             "HA blockiness = " + (strength_ ? std::to_string(*strength_) : "-1"),
                             {.x = 6, .y = 32, .foreground = 255});
    if (!strength_) return status;
    // The second pass works on what the first one left in the target, so the passes can't be
    // swapped or run after a failure.
    const BlockMaps maps = Maps();
    for (size_t i = 0; i < 2 && status == Status::Ok; ++i)
        status = SmoothBlockEdges(to, *maps.artefacts[i], *maps.limits[i], part, i == 1);
    return status;
}

}  // namespace mmd
