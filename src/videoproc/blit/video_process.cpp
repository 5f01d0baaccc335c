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

/// The bit of the test setting `tossPoints` with which developers skip all blits, to measure other work.
constexpr uint32_t kVideoBlits = 1;

/// Whether all pictures have surfaces, and all overlays AYUV ones: programs would read others as that, too.
bool HasValidSurfaces(const BlitParams& params) {
    const auto hasPicture = [](const BlitSample& sample) { return sample.surface != nullptr; };
    const auto isText = [](const BlitSample& sample) {
        return sample.surface && sample.surface->GetFormat() == SurfaceFormat::AYUV8888;
    };
    return std::ranges::all_of(params.pictures, hasPicture) && std::ranges::all_of(params.overlays, isText);
}

}  // namespace

/// Loads the user's choices for this application. The first successful blit does so again.
VideoProcess::VideoProcess(GpuDevice& device) : device_(device) { PanelOf(device).FollowApplication(device); }

/// Also frees what all blits of the device share. Other video processors make it again as they need it.
VideoProcess::~VideoProcess() {
    const std::scoped_lock turn(device_.GraphicsLock());
    device_.End<BlitResources>();
    device_.End<ChromaResampler>();
}

void VideoProcess::DropHistory() {
    if (stages_) earliestStart_ = stages_->playback.EarliestStart();
    stages_.reset();
}

/// Checks and clips the parameters, drops histories that don't fit the picture, and then replaces pictures
/// that programs can't read, runs the features and draws.
Status VideoProcess::Blit(VideoSurface& target, const BlitParams& params) {
    if ((device_.GetBlitTestSettings().tossPoints & kVideoBlits) != 0) return Status::Ok;
    if (!HasValidSurfaces(params)) return Status::Failed;
    BlitParams& readable = readable_;
    readable = params;
    ClipToSurfaces(readable, target);
    if (IsEmpty(readable.target)) return Status::Ok;

    const PerfMarkerScope marker(device_);
    target.AnnounceUse(VideoSurface::kReadUse | VideoSurface::kWriteUse);
    for (const std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (const BlitSample& sample : *samples) sample.surface->AnnounceUse(VideoSurface::kReadUse);

    DropOutdatedHistory(target, params);
    // `stages_` stays empty until the blit has succeeded, so that after a failure, the next one begins anew.
    std::unique_ptr<Stages> stages =
        stages_ ? std::move(stages_) : std::make_unique<Stages>(device_, std::exchange(earliestStart_, {}));
    const CommandLossWatch lostCommands;
    Status status = CopyTarget(*stages, target, readable);
    if (status == Status::Ok && !params.pictures.empty()) {
        const bool wantsNv12 = WantsNv12(target, params);
        if (!params.isAhead && MayImprove(readable, wantsNv12))  // ahead of time, the caller sets `playback`
            readable.playback = stages->playback.Follow(readable);
        status = stages->samples.Replace(readable, wantsNv12);
    }
    if (status == Status::Ok) status = Show(*stages, target, readable);
    ShowBlit(target, params);  // debug text, for developers
    device_.MainWriter()->SubmitCommitted();
    status = lostCommands.FailIfLost(status);
    if (status != Status::Ok) return status;
    RecordBlit(target, params);
    stages_ = std::move(stages);
    if (!hasShown_) PanelOf(device_).FollowApplication(device_);
    hasShown_ = true;
    return Status::Ok;
}

/// Drops the features' history if its pictures mustn't be shown together with the current one.
void VideoProcess::DropOutdatedHistory(const VideoSurface& target, const BlitParams& params) {
    // Features keep copies of earlier pictures. Protected ones mustn't get onto unprotected targets.
    if (std::exchange(isProtected_, target.IsProtected()) != target.IsProtected()) DropHistory();
    if (params.pictures.empty() || ComesFromBlit(*params.Current().surface)) return;
    const BlitSample& picture = params.Current();
    const Look look{!IsYuv(picture.surface->GetFormat()), picture.format.range, picture.format.matrix};
    // A picture in another place that features don't get is a logo or a button, which the application draws
    // between the video's pictures.
    const bool isImproved = !look.isRgb && MayImprove(params, WantsNv12(target, params));
    if (!isImproved && picture.destination != place_) return;
    place_ = picture.destination;
    // Features don't run on RGB, and would show older pictures after it. When range or matrix change, delayed
    // pictures would be shown with those of the present one.
    if (std::exchange(look_, look) != look) DropHistory();
}

/// Runs the features on the picture, if any of it is visible, and draws it with background and overlays.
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

/// If the target itself is among the pictures, replaces it by a copy: it can't be read while it is written.
Status VideoProcess::CopyTarget(Stages& stages, VideoSurface& target, BlitParams& params) const {
    bool isCopied = false;
    for (std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (BlitSample& sample : *samples) {
            if (sample.surface != &target) continue;
            if (!isCopied) {
                Status status = EnsureSurface(device_, stages.beneath, target, target.GetFormat());
                if (status == Status::Ok) status = BlitSurface(*stages.beneath, target);
                if (status != Status::Ok) return status;
                // Features recognise pictures by their original, and skip what earlier blits have drawn.
                stages.beneath->SetOriginal(target);
                CopyBlitRecord(*stages.beneath, target);
                isCopied = true;
            }
            sample.surface = stages.beneath.get();
        }
    return Status::Ok;
}

/// Whether features may work on the picture, so that its playback has to be watched. `wantsNv12`: packed
/// pictures become NV12 for this target.
bool VideoProcess::MayImprove(const BlitParams& params, bool wantsNv12) const {
    // Features have run already on targets of earlier blits, which may be shown between a video's pictures.
    VideoSurface& picture = *params.Current().surface;
    // Most features need the planes of 4:2:0; the search for pulldown takes any format.
    const bool hasPlanes = IsTwoPlane420(picture.GetFormat()) || (wantsNv12 && IsPacked(picture.GetFormat()));
    return params.ShowsField() ||
           (!ComesFromBlit(picture) && (hasPlanes || LooksForPulldown(FeatureSettings(device_), device_)));
}

/// Whether packed pictures become NV12, which most features need: for 4:2:0 targets, for HDR conversion, or
/// if the quality setting `YUY2ToNV12` is on. For packed targets they stay packed.
bool VideoProcess::WantsNv12(const VideoSurface& target, const BlitParams& params) const {
    const bool isPackedTarget = IsPacked(target.GetFormat());
    return !isPackedTarget && (IsTwoPlane420(target.GetFormat()) || params.hdr.NeedsHdrConversion() ||
                               QualityOf(device_).IsOn(VqFeature::YUY2ToNV12));
}

}  // namespace mmd
