#include "videoproc/features/enhance/holistic/deblocker.h"

#include <algorithm>
#include <string>
#include <utility>

#include "gpu/blit_module.h"
#include "gpu/instruments/perf_scope.h"
#include "services/bytes.h"
#include "services/traced.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"
#include "videoproc/scaling/debug_text.h"

// `Analyze` measures the edges of all blocks before any stage changes the picture; `Run` then smooths them. A
// step is a jump of luma between the pixels on both sides of such an edge.

namespace mmd {
namespace {

/// Extends a part to begin with a whole block. Encoders divide pictures into blocks from the first pixel on.
PlanePart FromWholeBlocks(const PlanePart& part) {
    constexpr uint32_t kSide = 8;
    return {part.left / kSide * kSide, part.top / kSide * kSide, part.right, part.bottom};
}

}  // namespace

/// Reads the user's strength, unless it is to be measured, and whether the GPU has all shaders.
bool Deblocker::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    isRepeated_ = request.isRepeated;
    wanted_.reset();
    const bool adapts =
        features.TweakOr("NoiseEstimator", features.AdaptsItself(FeatureSettings::Adaptive::Deblocking));
    if (!features.TweakOr("MeasuresBlockiness", adapts))
        wanted_ = ToFraction(features.Strengths().deblocking);
    mode_ = features.TweakOr("DeblockingMode", 0u);  // unless a developer's tool sets it
    return request.choice.adaptation.removesBlocks &&
           features.HasShaders({Shader::MeasureBlockEdges, Shader::CompareBlockEdges, Shader::CopyBothPlanes,
                                Shader::SmoothLeftEdges, Shader::SmoothUpperEdges, Shader::CountBlockEdges});
}

EnhancedPlanes Deblocker::Writes() const {
    return strength_ || (isMeasured_ && ShowsDebugText(device_)) ? EnhancedPlanes::All : EnhancedPlanes::None;
}

BlockMaps Deblocker::Maps() const {
    const auto plane = [this](size_t i) { return maps_[i]->MainPlane(); };
    return {{plane(0), plane(1)}, {plane(2), plane(3)}, {plane(4), plane(5)}};
}

/// Sets `strength_` by `count`, the steps at the edges of blocks in an area, averaged with those of the last
/// pictures. Without a count, or with too few steps, the strength is empty: nothing is smoothed.
void Deblocker::Measure(const Size& area, std::optional<uint32_t> count) {
    // Steps for each block and line. From `kLeast` to `kFirst` the strength is 1, at `kMost` it is 100.
    constexpr float kLeast = 0.25f, kFirst = 0.3f, kMost = 2;
    strength_.reset();
    const auto [width, height] = area;
    if (!count || width < 8 || height == 0) return;
    const float now = static_cast<float>(*count) / static_cast<float>(width / 8) / static_cast<float>(height);
    measure_ = measure_ ? 0.875f * *measure_ + 0.125f * now : now;
    if (*measure_ >= kLeast)
        strength_ = static_cast<uint32_t>(
            (std::clamp(*measure_, kFirst, kMost) - kFirst) * 99 / (kMost - kFirst) + 1.5f);  // rounded
}

/// Counts the steps of a picture on the GPU, and measures with those of the picture before.
Status Deblocker::Count(const HwSurface& luma, const PlanePart& part) {
    // The shader counts from the picture's first pixel on, in words of four.
    const uint32_t right = 4 * WordsOf(part.right);
    counts_.Resize(BlockCounters(4 * WordsOf(luma.width)) * sizeof(uint32_t));
    const HwSurface* const counts = counts_.Target(luma.IsProtected());
    if (!counts) return Traced(TraceCategory::VideoProcessing, Status::OutOfMemory);
    const Status status = CountBlockEdges(*counts, luma, right, part.bottom);
    if (status != Status::Ok) return status;
    uint32_t count = 0;
    // Ends this picture's counts, and reads those of the last one.
    const bool isKnown = counts_.Next(std::as_writable_bytes(std::span(&count, 1))) == Status::Ok;
    // The count belongs to the last picture, of which another area may have been counted.
    Measure(std::exchange(area_, {right, part.bottom}), isKnown ? std::optional(count) : std::nullopt);
    return Status::Ok;
}

void Deblocker::Restart() {
    counts_.Reset();
    measure_.reset();
}

Status Deblocker::Analyze(VideoSurface& source, const SurfaceRect& area, std::optional<float> strength,
                          bool isRepeated) {
    const PerfScope sections[]{{device_, perf_section::kAdaptation}, {device_, perf_section::kSmoothBlocks}};
    const HwSurface& luma = *source.MainPlane();
    const PlanePart part = FromWholeBlocks(FindPlanePart(luma, area));
    isMeasured_ = !strength;
    if (strength) {
        Restart();
        strength_ = static_cast<uint32_t>(*strength * 100 + 0.5f);
    } else if (!isRepeated) {
        const Size size{source.GetWidth(), source.GetHeight()};
        if (size != size_) Restart();
        size_ = size;
        if (const Status status = Count(luma, part); status != Status::Ok) return status;
    }
    const Size blocks{part.Width() / 8, part.Height() / 8};
    // Strengths below 1 would change nothing.
    if (!strength_ || *strength_ == 0 || blocks[0] * blocks[1] == 0) {
        strength_.reset();
        return Status::Ok;
    }
    const Status status = MakeMaps(blocks, source.IsProtected());
    if (status != Status::Ok) return status;
    return FindBlockEdges(luma, Maps(), part, *strength_);
}

/// Makes the maps for `blocks`, unless they are for as many already.
Status Deblocker::MakeMaps(const Size& blocks, bool isProtected) {
    if (blocks == blocks_) return Status::Ok;
    blocks_ = {};  // until everything is there
    Status status = Status::Ok;
    constexpr size_t kSteps = 2;  // of these maps, shaders only write the entries where they find a step
    constexpr uint32_t kAcross = 4096;  // a single row would exceed the largest surface for large pictures
    const auto rows = static_cast<uint32_t>(DivideUp(blocks[0] * blocks[1], kAcross));
    for (size_t i = 0; i < maps_.size() && status == Status::Ok; ++i) {
        status = EnsureScratch(device_, maps_[i], kAcross, rows, SurfaceFormat::XRGB8888,
                               i < kSteps ? WorkspaceRequest(isProtected) : PictureRequest(isProtected));
        if (status == Status::Ok && i < kSteps) status = FillSurface(*maps_[i], 0);
    }
    if (status == Status::Ok) blocks_ = blocks;
    return status;
}

Status Deblocker::Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                      uint32_t mode) const {
    const PerfScope sections[]{{device_, perf_section::kAdaptation}, {device_, perf_section::kSmoothBlocks}};
    const HwSurface *const chroma = FindPlane(source, 1), *const newChroma = FindPlane(target, 1);
    if (!chroma || !newChroma) return Traced(TraceCategory::VideoProcessing, Status::Failed);
    const PicturePlanes from{*source.MainPlane(), *chroma}, to{*target.MainPlane(), *newChroma};
    const PlanePart part = FromWholeBlocks(FindPlanePart(from.luma, to.luma, area));
    Status status = CopyPicturePart(to, from, part);
    // "HA" is `VqFeature::HolisticAdapt`, -1 means that nothing is smoothed.
    if (isMeasured_ && ShowsDebugText(device_))
        DrawDebugTextOnPlane(device_, to.luma,
                             "HA blockiness = " + (strength_ ? std::to_string(*strength_) : "-1"),
                             {.x = 6, .y = 32, .foreground = 255});
    if (!strength_) return status;
    const BlockMaps maps = Maps();
    for (size_t i = 0; i < 2 && status == Status::Ok; ++i)
        status = SmoothBlockEdges(to, *maps.artefacts[i], *maps.strengths[i], part, i == 1, mode);
    return status;
}

}  // namespace mmd
