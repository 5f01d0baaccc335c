#include "videoproc/blit/video_process.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "capability/quality_manager.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/perf_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "videoproc/blit/blit_debug_text.h"
#include "videoproc/blit/clip_params.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/features/enhance/fields/frame_maker.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kVideoBlits = 1;  ///< a toss point: developers measure what is left without them

}  // namespace

VideoProcess::VideoProcess(GpuDevice& device) : device_(device) { PanelOf(device).FollowApplication(device); }

/// What blits share is made anew for those that are left, in the sizes that these need.
VideoProcess::~VideoProcess() {
    const std::scoped_lock turn(device_.GraphicsLock());
    device_.End<BlitResources>();
    device_.End<ChromaResampler>();
}

Status VideoProcess::Blit(VideoSurface& target, const BlitParams& params) {
    if ((device_.GetBlitTestSettings().tossPoints & kVideoBlits) != 0) return Status::Ok;
    const auto hasPicture = [](const BlitSample& sample) { return sample.surface != nullptr; };
    // Programs would take other pixels for YUV, too.
    const auto isText = [](const BlitSample& sample) {
        return sample.surface && sample.surface->GetFormat() == AYUV8888;
    };
    if (!std::ranges::all_of(params.pictures, hasPicture) || !std::ranges::all_of(params.overlays, isText))
        return Status::Failed;
    BlitParams& readable = readable_;
    readable = params;
    ClipToSurfaces(readable, target);
    if (IsEmpty(readable.target)) return Status::Ok;

    const PerfMarkerScope marker(device_);
    target.AnnounceUse(VideoSurface::kReadUse | VideoSurface::kWriteUse);
    for (const std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (const BlitSample& sample : *samples) sample.surface->AnnounceUse(VideoSurface::kReadUse);

    // Nothing that was made of protected pictures is shown in others, nor the other way round.
    if (std::exchange(isProtected_, target.IsProtected()) != target.IsProtected()) DropHistory();
    // Resets the features before RGB, which they don't get: they would show older pictures after it. So does
    // a change of colours, as pictures that come late get those of the one that is due.
    if (!params.pictures.empty() && !ComesFromBlit(*params.Current().surface)) {
        const BlitSample& picture = params.Current();
        const Look look{!IsYuv(picture.surface->GetFormat()), picture.format.range, picture.format.matrix};
        if (std::exchange(look_, look) != look) DropHistory();
    }
    // Later blits rely on what this one is to keep for them, so nothing is left unless all went well.
    std::unique_ptr<Stages> stages = stages_ ? std::move(stages_) : std::make_unique<Stages>(device_);
    const SequenceWatch watch;
    Status status = CopyTarget(*stages, target, readable);
    if (status == Status::Ok && !params.pictures.empty()) {
        const bool wantsPlanes = WantsPlanes(target, params);
        if (!params.isAhead && MayImprove(readable, wantsPlanes))
            readable.playback = stages->playback.Follow(readable);
        status = stages->samples.Replace(readable, wantsPlanes);
    }
    if (status == Status::Ok) status = Show(*stages, target, readable);
    ShowBlit(target, params);
    device_.MainWriter()->SubmitAndTime();
    status = watch.Judge(status);
    if (status != Status::Ok) return status;
    RecordBlit(target, params);
    stages_ = std::move(stages);
    if (!hasShown_) PanelOf(device_).FollowApplication(device_);
    hasShown_ = true;
    return Status::Ok;
}

Status VideoProcess::Show(Stages& stages, VideoSurface& target, const BlitParams& params) {
    ShownPart picture;
    const bool isShown = !params.pictures.empty() && !IsEmpty(params.Current().destination) &&
                         !IsEmpty(params.Current().source);
    if (isShown) {
        const Status status = stages.pictures.Make(picture, target, params, stages.drawing.scaler);
        if (status != Status::Ok) return status;
    }
    const BlitPlan plan = PlanBlit(target, params, isShown);
    return BlitDrawing(stages.drawing, target, params, plan).Draw(picture);
}

Status VideoProcess::CopyTarget(Stages& stages, VideoSurface& target, BlitParams& params) const {
    bool isCopied = false;
    for (std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (BlitSample& sample : *samples) {
            if (sample.surface != &target) continue;
            if (!isCopied) {
                Status status = EnsureSurface(device_, stages.beneath, target, target.GetFormat());
                if (status == Status::Ok) status = BlitSurface(*stages.beneath, target);
                if (status != Status::Ok) return status;
                stages.beneath->SetOriginal(target);
                CopyBlitRecord(*stages.beneath, target);
                isCopied = true;
            }
            sample.surface = stages.beneath.get();
        }
    return Status::Ok;
}

bool VideoProcess::MayImprove(const BlitParams& params, bool wantsPlanes) const {
    // Packed frames stay as they are. On some targets the same film has planes, and goes on there. Targets of
    // earlier blits have been through all this, and may be shown while the film goes on.
    VideoSurface& picture = *params.Current().surface;
    const bool hasPlanes =
        IsTwoPlane420(picture.GetFormat()) || (wantsPlanes && IsPacked(picture.GetFormat()));
    return params.ShowsField() ||
           (!ComesFromBlit(picture) && (hasPlanes || LooksForFilm(FeatureSettings(device_), device_)));
}

bool VideoProcess::WantsPlanes(const VideoSurface& target, const BlitParams& params) const {
    const bool isPackedTarget = IsPacked(target.GetFormat());
    return !isPackedTarget && (IsTwoPlane420(target.GetFormat()) || params.hdr.NeedsHdrConversion() ||
                               QualityOf(device_).IsOn(VqFeature::YUY2ToNV12));
}

}  // namespace mmd
