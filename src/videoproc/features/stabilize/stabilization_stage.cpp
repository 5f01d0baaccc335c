#include "videoproc/features/stabilize/stabilization_stage.h"

#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/trace.h"
#include "videoproc/features/stabilize/path_meter.h"

namespace mmd {

/// Returns whether the video is stabilised, or at least watched for shaking, and reads the settings for it.
bool StabilizationStage::Prepare(const EnhancementRequest& request) {
    features_ = nullptr;
    settings_ = ReadStabilizerSettings(request.settings);
    const bool hasStabilized = std::exchange(stabilizes_, request.choice.steadies);
    // The CPU can't read the motion vectors of protected pictures, by which it finds the camera's path.
    const bool isProtected = request.blit.Current().surface->IsProtected();
    if (settings_.method == StabilizerSettings::Method::None || isProtected ||
        !(stabilizes_ || settings_.reportsShake)) {
        restarts_ = true;
        return false;
    }
    features_ = &request.settings;
    drawing_ = ReadSteadySettings(request.settings, request.blit.background);
    // The older method shows no logo, and some GPUs have no shader for it.
    showsLogo_ = request.settings.Strengths().showsShakeLogo &&
                 request.settings.HasShaders({Shader::BlendLogo}) &&
                 !request.settings.TweakOr("ShakeHidesLogo",
                                           request.settings.IsOn(VqFeature::CameraShake, ShakeModes::kOlder));
    if (stabilizes_ && !hasStabilized) {
        // The path that was found while the video was only watched for shaking may be kept. By default that
        // is so if `VForceFRC` is 1.
        const bool keepsPath = SettingsOf(device_).GetValue(Setting::VForceFRC) == 1;
        restarts_ = restarts_ || !request.settings.TweakOr("ShakeKeepsPath", keepsPath);
        overlay_.Restart();
    }
    isRepeated_ = request.isRepeated && !restarts_;
    isImmediate_ = request.blit.playback.isImmediate && !restarts_;
    return true;
}

/// Finds how the camera has moved up to this picture. `Run` stabilises it by that.
Status StabilizationStage::Analyze(VideoSurface& picture, const SurfaceRect& /*area*/) {
    timesTaken_ = 0;
    const auto take = [&] {
        if (stabilizer_.Process(picture, *features_, settings_, record_, restarts_) != Status::Ok) {
            TraceFailure(TraceCategory::Motion);
            record_.isValid = false;
        }
        restarts_ = !record_.isValid && settings_.findsPath;
        ++timesTaken_;
    };
    // Output is delayed. A picture that has to show at once is taken again until it comes out, as if the
    // camera stood still. `CombinedEnhancer` delays what `Run` gets, too: picture 4 when the player is at 5.
    // If it pauses there, `Run` gets 5 only with a repetition, which therefore counts as a new picture.
    if (!isRepeated_) isDelayedBefore_ = !isImmediate_ && features_->UsesCombinedEnhancer();
    if (!isRepeated_ || (isImmediate_ && isDelayedBefore_)) take();
    if (isImmediate_ && record_.isValid)
        for (uint32_t late = record_.lag + record_.delay; late > 0; --late) take();
    // The copy that is shown is replaced, too: the contrast of photos is only adjusted after a while.
    if (isRepeated_ && isImmediate_ && !isDelayedBefore_) ++timesTaken_;
    if (!record_.isValid) overlay_.Restart();
    return Status::Ok;
}

/// Draws the stabilised frame that is due, then the logo and, for developers, how the path was found.
Status StabilizationStage::Run(const EnhancementStep& step) {
    const PerfScope section(device_, perf_section::kStabilize);
    Status status = overlay_.Draw(step.to, step.from, record_, drawing_, timesTaken_, step.shown);
    if (status == Status::Ok && showsLogo_) status = logo_.Draw(step.to, record_.isShaking);
    return status == Status::Ok ? DrawPathMeter(step.to, record_.corrections[0], *features_) : status;
}

}  // namespace mmd
