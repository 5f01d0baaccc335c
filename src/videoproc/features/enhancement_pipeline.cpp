#include "videoproc/features/enhancement_pipeline.h"

#include <algorithm>
#include <cmath>

#include "services/pooled_memory.h"
#include "services/trace.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

/// The shown part, with pixels around it that scaling filters read, in multiples of 4, as kernels take them.
SurfaceRect FindArea(const SurfaceRect& source, const VideoSurface& picture) {
    constexpr float kUnit = 4, kMargin = 4;
    const auto first = [](float edge) {
        return std::max(0.0f, std::floor((edge - kMargin) / kUnit) * kUnit);
    };
    const auto last = [](float edge, uint32_t size) {
        return std::min(static_cast<float>(size), std::ceil((edge + kMargin) / kUnit) * kUnit);
    };
    return {first(source.left), first(source.top), last(source.right, picture.GetWidth()),
            last(source.bottom, picture.GetHeight())};
}

/// Rounds the shown part up to whole pixels. Empty if that is the whole picture.
std::optional<SurfaceRect> FindPart(const SurfaceRect& shown, const VideoSurface& picture) {
    const SurfaceRect all = WholeRect(picture);
    const SurfaceRect part = Clipped(Around(shown), all);
    return part == all || IsEmpty(part) ? std::nullopt : std::optional(part);
}

/// Runs a stage, and copies the plane that it doesn't write.
Status RunStage(EnhancementStage& stage, const EnhancementStep& step) {
    const EnhancedPlanes written = stage.Writes();
    if (written != EnhancedPlanes::All) {
        const size_t other = written == EnhancedPlanes::Luma ? 1 : 0;
        const HwSurface *const to = FindPlane(step.to, other), *const from = FindPlane(step.from, other);
        if (!to || !from) return Status::Failed;
        const SurfaceRect area = from->ScaleRectToSurface(step.area);
        const Status status = ScalePlane(*to, *from, area, area);
        if (status != Status::Ok) return status;
    }
    return stage.Run(step);
}

}  // namespace

/// Prepares all stages, then lets the active ones analyse the picture and run one after the other.
Status EnhancementPipeline::Run(VideoSurface*& picture, const SurfaceRect& source, const BlitParams& blit,
                                VideoSurface& target) {
    // The features have already run on pictures that come from a blit.
    if (stages_.empty() || ComesFromBlit(*blit.Current().surface)) return Status::Ok;
    const bool isRepeated = blit.playback.isRepeated;
    if (!isRepeated) known_.clear();
    for (const auto& stage : stages_) stage->Follow(blit.playback);
    const SurfaceFormat format = picture->GetFormat();
    if (format != SurfaceFormat::NV12) {
        // Packed video may come as NV12 for another target, so its history is kept. P010 is another stream.
        if (!isRepeated && IsTwoPlane420(format))
            for (const auto& stage : stages_) stage->Restart();
        return Status::Ok;
    }
    const FeatureSettings settings(device_);
    const EnhancementChoice choice = ChooseEnhancements(settings, *picture, target);
    // Stages that work on this picture, and those that have worked on it now or in an earlier blit.
    PooledVector<EnhancementStage*> active, informed;
    for (const auto& stage : stages_) {
        const bool isKnown = std::ranges::find(known_, stage.get()) != known_.end();
        const bool isActive = stage->Prepare({settings, choice, blit, isKnown});
        if (isActive) active.push_back(stage.get());
        if (isActive || isKnown) informed.push_back(stage.get());
        if (!isActive && !isRepeated)
            stage->Restart();  // by the time it's active again, other pictures have been shown
    }
    known_.clear();  // a failure below leaves no stage that knows the picture
    // Stabilised pictures are partly made of earlier ones, which showed other parts: improve them as a whole.
    const SurfaceRect all = WholeRect(*picture), area = choice.steadies ? all : FindArea(source, *picture);
    const std::optional<SurfaceRect> part = choice.steadies ? std::nullopt : FindPart(source, *picture),
                                     shown = FindPart(blit.Current().source, *picture);
    for (EnhancementStage* const stage : active) {
        const Status status = stage->Analyze(*picture, area);
        if (status != Status::Ok) return status;
    }
    VideoSurface* from = picture;
    for (EnhancementStage* const stage : active) {
        if (stage->Writes() == EnhancedPlanes::None) continue;
        OwnedSurface& to = work_[from == work_[0].get() ? 1 : 0];
        Status status = EnsureSurface(device_, to, *from, SurfaceFormat::NV12);
        if (status == Status::Ok) status = RunStage(*stage, {*to, *from, area, part, shown});
        if (status != Status::Ok) {
            TraceFailure(TraceCategory::VideoProcessing);
            return status;
        }
        from = to.get();
    }
    picture = from;
    known_.assign(informed.begin(), informed.end());
    return Status::Ok;
}

}  // namespace mmd
