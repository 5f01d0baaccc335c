#include "videoproc/blit/demo_split.h"

#include "capability/control_panel.h"
#include "capability/quality_manager.h"
#include "gpu/packet_writer.h"
#include "module/device_services.h"
#include "platform/clock.h"
#include "services/trace.h"
#include "services/tweak_parameters.h"
#include "videoproc/blit/split_params.h"

namespace mmd {
namespace {

/// Returns the modes for a picture without features. What the video itself needs stays on: deinterlacing, and
/// frame rate conversion if it runs. The demo mode stays on, too, as `ScalingBlit` asks for it.
FeatureModes PlainModes(const FeatureModes& running, bool isInterlaced) {
    using enum VqFeature;
    FeatureModes modes;
    modes[Deinterlace] = isInterlaced;
    modes[FrameRateConv] = running[FrameRateConv];
    modes[DemoMode] = running[DemoMode];
    return modes;
}

}  // namespace

/// Returns the demo mode that is on: `Split` shows the left half without features, `Plain` the whole picture.
DemoSplit::Mode DemoSplit::FindMode() const {
    const QualityManager& features = QualityOf(device_);
    // Stabilisation can show the original beside its result, so the picture needn't be split for it.
    const bool comparesAlone = features.IsOn(VqFeature::CameraShake, ShakeModes::kAnyNewer) &&
                               PanelOf(device_).GetStrengths().showsShakeBesideOriginal;
    const bool isWhole = features.IsOn(VqFeature::DemoMode, DemoModes::kWhole);
    // If both demo modes are on, the picture is split in any case.
    if (features.IsOn(VqFeature::DemoMode, DemoModes::kHalf) && (isWhole || !comparesAlone))
        return Mode::Split;
    return isWhole ? Mode::Plain : Mode::Off;
}

/// Blits the picture's right half or, if `isPlain`, its left one without features; in mode `Plain`, all.
Status DemoSplit::BlitHalf(VideoSurface& target, const BlitParams& params, Mode mode, bool isPlain) {
    BlitParams half = params;
    if (mode == Mode::Split) {
        const uint32_t layout = TweaksOf(device_).GetUInt("DemoLayout", 0);
        ApplyDemoSplit(half, {.isRight = !isPlain, .layout = static_cast<SplitLayout>(layout)});
    }
    if (!isPlain) return usual_.Blit(target, half);
    const QualityManager& manager = QualityOf(device_);
    const bool isInterlaced = params.Current().format.IsInterlaced();
    const QualityManager::ScopedModes plain(manager, PlainModes(manager.GetRunningModes(), isInterlaced),
                                            /*isOverride=*/true);
    if (!plain_) plain_ = std::make_unique<VideoProcess>(device_);
    half.colors = {};
    return plain_->Blit(target, half);
}

/// Once video has been shown for over ten seconds, answers a control panel that asked whether any is.
void DemoSplit::ReportShown() {
    constexpr int64_t kLongEnough = 10 * platform::kTicksPerSecond;
    const int64_t now = platform::Ticks();
    int64_t first = DemoParts::kNever;
    if (shared_.firstBlit.compare_exchange_strong(first, now)) return;  // this is the first
    if (now - first > kLongEnough) PanelOf(device_).AcknowledgeVideoProbe(device_);
}

/// Blits a picture as usual or, for the main video, in the demo mode that is on.
Status DemoSplit::Blit(VideoSurface& target, const BlitParams& params, bool isMain) {
    const Mode mode = isMain ? FindMode() : Mode::Off;
    // Drop the history of the processor that misses this picture, or it shows old pictures later.
    if (mode == Mode::Off) plain_.reset();
    if (mode == Mode::Plain) usual_.DropHistory();
    const Status status = mode == Mode::Off ? usual_.Blit(target, params) : Compare(target, params, mode);
    ReportShown();
    return status;
}

/// Shows the picture in demo mode `Split` or `Plain`: the right half as usual, then the plain part.
Status DemoSplit::Compare(VideoSurface& target, const BlitParams& params, Mode mode) {
    const Status usual = mode == Mode::Split ? BlitHalf(target, params, mode, /*isPlain=*/false) : Status::Ok;
    const Status plain = BlitHalf(target, params, mode, /*isPlain=*/true);
    if (usual != Status::Ok || plain != Status::Ok) return usual != Status::Ok ? usual : plain;
    if (mode == Mode::Split && shared_.logo.Draw(target, params.target) != Status::Ok)
        TraceFailure(TraceCategory::VideoProcessing);
    // The logo was drawn after the blits had submitted their commands, and the picture may be shown at once.
    if (mode == Mode::Split) device_.MainWriter()->SubmitCommitted();
    return Status::Ok;
}

}  // namespace mmd
