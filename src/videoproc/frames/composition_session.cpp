#include "videoproc/frames/composition_session.h"

#include <utility>

#include "capability/engine/deinterlacing.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "capability/queue_pause.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "power/event_dispatcher.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/scaling/stereo_output.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using Result = CompositionResult;
using Opening = CompositionOpening;

/// Stereo modes (`CompositionOpening::stereoMode`) that combine both views into one picture.
enum StereoMode : uint32_t { kRows = 2, kColumns = 3, kCheckerboard = 4, kAnaglyph = 9 };

bool CombinesViews(uint32_t mode) {
    return mode == kRows || mode == kColumns || mode == kCheckerboard || mode == kAnaglyph;
}

/// Returns where a rectangle of the upright desktop lies on `picture`, which a rotated display shows.
PixelRect RotateToOutput(const VideoSurface& picture, const PixelRect& place, uint32_t rotation) {
    const auto [left, top, right, bottom] = place;
    const PixelRect whole = WholeOf(picture);
    if (rotation == 90) return {whole.right - bottom, left, whole.right - top, right};
    if (rotation == 270) return {top, whole.bottom - right, bottom, whole.bottom - left};
    if (rotation != 180) return place;
    return {whole.right - right, whole.bottom - bottom, whole.right - left, whole.bottom - top};
}

ViewLayout LayoutOf(uint32_t mode) {
    if (mode == kCheckerboard) return ViewLayout::Checkerboard;
    return mode == kRows ? ViewLayout::Rows : ViewLayout::Columns;
}

/// Returns the indices of the views for the left and the right eye. If only one is shown, both eyes see it.
/// Of two, the first is for the right eye, or for the left one with `kViewsChangePlaces`.
std::array<size_t, 2> ViewsFor(uint32_t flags) {
    const size_t right = (flags & CompositionOutput::kFirstView) == 0 ? 1 : 0;
    const size_t left = (flags & CompositionOutput::kSecondView) != 0 ? 1 : right;
    if ((flags & CompositionOutput::kViewsChangePlaces) != 0) return {right, left};
    return {left, right};
}

/// Describes the last main and second video for the capability engine, which chooses the features by that.
StreamDescriptor DescribeVideos(const ViewLayers& layers, const VideoSurface& target) {
    StreamDescriptor streams;
    streams.outputKind = IsRgb(target.GetFormat()) ? OutputKind::Rgb : OutputKind::Yuv;
    for (const std::optional<size_t>& video : layers.lastVideos) {
        if (!video) continue;
        const VideoSurface& picture = *layers.all[*video].surface;
        streams.streams[streams.streamCount++] = {picture.GetWidth(), picture.GetHeight(),
                                                  picture.GetFormat()};
    }
    if (streams.streamCount == 0) return streams;
    const size_t main = layers.lastVideos[0] ? 0 : 1;
    const PictureFlags flags(*layers.all[*layers.lastVideos[main]].surface);
    streams.main = streams.streams[0];
    streams.isBypassed = flags.isBypassed;
    streams.isDecoded = flags.isDecoded;
    const VideoTime* const time = layers.TimeOf(static_cast<uint32_t>(main));
    if (time && time->part != VideoTime::Part::Frame)
        streams.deinterlaceMode =
            HighestDeinterlacing(QualityOf(target.Device()).QueryAvailable(VqFeature::Deinterlace));
    return streams;
}

bool Shrinks(const FrameLayer& layer) {
    const auto& [left, top, right, bottom] = ToSurfaceRect(layer.destination);
    return layer.source.right - layer.source.left > right - left ||
           layer.source.bottom - layer.source.top > bottom - top;
}

/// Whether to downscale a video before it is composed, as the compositor's filter would skip pixels. Not if
/// other layers show it, too, nor for RGB outputs: there `FrameComposer` does so, and keeps more chroma.
bool IsReducedFirst(const FrameLayer& video, std::span<const FrameLayer> layers, const VideoSurface& target) {
    return IsTwoPlane420(video.surface->GetFormat()) && !IsRgb(target.GetFormat()) && !video.key &&
           Shrinks(video) && std::ranges::count(layers, video.surface, &FrameLayer::surface) == 1;
}

/// `ComposingReport::frameRateConversion` for each `RateRatio`: none, 24 to 60 and 30 to 60 frames a second.
constexpr std::array<uint32_t, 3> kRateCodes{0, 2460, 3060};

/// Returns the area to compose if the frame is converted for its output later. Each pass of a composition
/// mixes chroma over the frame's edge by one more pixel, so the layers have to continue there.
PixelRect WithChromaMargin(const PixelRect& frame, const VideoSurface& target) {
    constexpr int32_t kMostSteps = 8;  // passes that are expected at most
    const auto [left, top, right, bottom] = AlignToChroma(frame);
    return Intersect({left - kMostSteps, top - kMostSteps, right + kMostSteps, bottom + kMostSteps},
                     WholeOf(target));
}

/// Returns the format to compose for this output: its own if shaders or kernels can write it, else NV12, from
/// which the frame is converted later. `Invalid`: neither is possible.
SurfaceFormat ComposedFormatFor(const VideoSurface& target, bool isDeep) {
    using enum SurfaceFormat;
    const SurfaceFormat output = target.GetFormat();
    if (ComposedTargetOf(output) != programs::ComposedTarget::Other) return output;
    // Shaders only write AYUV that has ten bits for each component (`isDeep`).
    if (output == AYUV8888) return isDeep ? output : NV12;
    // Kernels can't write YV12.
    return output == YUY2 || (output == YV12 && !UsesKernels(target.Device())) ? NV12 : Invalid;
}

}  // namespace

// With modes 1 and 7, the display gets a picture for each eye.
bool NeedsTwoPictures(uint32_t stereoMode) { return stereoMode == 1 || stereoMode == 7; }

CompositionSession::CompositionSession(GpuDevice& device)
    : device_(device),
      number_(ProcessState::Get()->nextProcessorNumber++),
      composer_(device),
      intake_(device) {
    QualityManager& manager = QualityOf(device);
    manager.SetStreamInfoPCOM(device, {.usesPcom = true});
    manager.AddVideoProcessor();
}

/// Reacts to what the host has reported, and then tells the capability engine that the session has ended.
CompositionSession::~CompositionSession() {
    const AdapterCore& adapter = device_.Adapter();
    adapter.Dispatcher().HandleQueuedEvents(device_);
    adapter.Quality().SetStreamInfoPCOM(device_, {});
    adapter.Quality().RemoveVideoProcessor();
}

/// Checks the request. Applications get the error of the first check that fails. Drawing to the overlay is
/// always refused: callers that show one ask for host surfaces, and pass the overlay's as outputs.
CompositionResult CompositionSession::Open(const Opening& opening, CompositionOpened& opened, bool hasPairs) {
    if (opening.size != sizeof(opening) || opened.size != sizeof(opened)) return Result::Invalid;
    const bool toHost = (opening.flags & Opening::kDrawsToHostSurfaces) != 0;
    const bool toOverlay = (opening.flags & Opening::kDrawsToOverlay) != 0;
    if (toOverlay && !InfoOf(device_).Hardware().hasOverlays) return Result::NotSupported;
    if (toHost == toOverlay) return Result::Invalid;
    const bool isStereo = (opening.flags & Opening::kStereo) != 0;
    const bool needsPairs = isStereo && NeedsTwoPictures(opening.stereoMode);
    if (isStereo && !needsPairs && !CombinesViews(opening.stereoMode)) return Result::NotSupported;
    if ((opening.flags & Opening::kUnknown) != 0) return Result::NotSupported;
    if (needsPairs && !hasPairs) return Result::Invalid;
    if (toOverlay || (opening.flags & Opening::kTellsFlips) != 0) return Result::NotSupported;
    opening_ = opening;
    opened = {};
    rate_ = 0;
    state_ = State::Opened;
    return Result::Ok;
}

/// Begins a frame, and drops the streams of the last one.
CompositionResult CompositionSession::SetOutput(const CompositionOutput& output, VideoSurface* target,
                                                const CompositionDisplay& display) {
    if (output.size != sizeof(output)) return Result::Invalid;
    if (state_ != State::Opened && state_ != State::Composed && state_ != State::Failed)
        return Result::Refused;
    if ((output.flags & CompositionOutput::kInterlaced) != 0) return Result::NotSupported;
    constexpr uint32_t kViews = CompositionOutput::kFirstView | CompositionOutput::kSecondView;
    if (IsStereo() && (output.flags & kViews) == 0) return Result::Invalid;
    if (display.isFull) return Result::NoFreeSurface;
    if (!target) return Result::Invalid;
    const SurfaceFormat composed = ComposedFormatFor(*target, display.isDeep);
    if (composed == SurfaceFormat::Invalid) return Result::NotSupported;
    outputFlags_ = output.flags;
    rateStrength_ = output.rateStrength > 0 ? std::min(output.rateStrength, 1.0f) : 0;  // also for NaN
    output_ = target;
    secondOutput_ = display.second;
    rotation_ = display.rotation;
    tenBitsBeginWithRed_ = display.beginsWithRed;
    isDeep_ = display.isDeep;
    PixelRect desktop = WholeOf(*target);
    if (rotation_ % 180 != 0) std::swap(desktop.right, desktop.bottom);
    target_ = Intersect(ToPixelRect(output.target), desktop);
    place_ = RotateToOutput(*target, target_, rotation_);
    for (ViewLayers& view : views_) view.Clear();
    intake_.BeginFrame(target_, IsRgb(composed));
    state_ = State::HasOutput;
    return Result::Ok;
}

CompositionResult CompositionSession::SetStreams(CompositionStreams& streams, size_t view,
                                                 std::span<VideoSurface*> surfaces) {
    if (streams.size != sizeof(streams)) return Result::Invalid;
    if (!HasFrame()) return Result::Refused;
    if (view >= views_.size()) return Result::Invalid;
    const CompositionResult result = intake_.Take(streams, view, surfaces, views_[view]);
    state_ = result == Result::Ok ? State::HasStreams : State::Failed;
    return result;
}

/// Composes the frame whose output and streams the application has set, and ends it.
CompositionResult CompositionSession::Blit(const CompositionRequest& request) {
    if (request.size != sizeof(request)) return Result::Invalid;
    if (!HasFrame()) return Result::Refused;
    const BlitPause pause(device_);  // the frame's features don't change while it is composed
    device_.GetPerfMonitor().BeginFrame();
    const bool draws = (request.flags & CompositionRequest::kDrawsNothing) == 0 && !target_.IsEmpty();
    const CompositionResult result = draws ? ComposeFrame() : Result::Ok;
    device_.GetPerfMonitor().EndFrame();
    for (ViewLayers& view : views_) view.Clear();
    state_ = result == Result::Ok ? State::Composed : State::Failed;
    return result;
}

/// Composes the frame on the output, or on another surface, from which it is converted for the output.
CompositionResult CompositionSession::ComposeFrame() {
    VideoSurface* const output = output_.Get();
    if (!output || output->RefreshAllocation() != Status::Ok) return Result::Refused;
    const SurfaceFormat format = ComposedFormatFor(*output, isDeep_);
    const bool isCopied = format != output->GetFormat();
    if (isCopied && EnsureSurface(device_, composed_, *output, format) != Status::Ok) return Result::NoRoom;
    VideoSurface& target = isCopied ? *composed_ : *output;
    const CompositionResult result = IsStereo() ? ComposeStereo(target) : ComposeView(0, target);
    if (result != Result::Ok || !isCopied) return result;
    const CommandLossWatch watch;  // notices commands that don't get to the GPU
    const SurfaceRect place = ToSurfaceRect(place_);
    const Status status = BlitSurface(*output, target, place, place);
    device_.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status) == Status::Ok ? Result::Ok : Result::Refused;
}

void CompositionSession::ReleaseSurfaces() {
    for (ViewLayers& view : views_) view.Clear();
    output_ = {};
    secondOutput_ = {};
    pictures_ = {};
    composed_.reset();
    EndVideos();
    intake_.Release();
    if (state_ != State::Created) state_ = State::Opened;
}

/// Tells the capability engine which videos and how many pixels are shown, by which it chooses features.
void CompositionSession::Announce(const ViewLayers& layers, const VideoSurface& target) {
    QualityManager& manager = QualityOf(device_);
    const StreamDescriptor videos = DescribeVideos(layers, target);
    ComposingReport load = load_.Measure(layers);
    load.isStereo = IsStereo();
    load.isInterlaced = videos.deinterlaceMode != 0;
    if (const VideoTime* const time = layers.TimeOf(CompositionStream::kMainVideo))
        load.frameRateConversion = kRateCodes[static_cast<size_t>(time->rates.ratio)];
    if (videos.streamCount != 0) load.videos = videos;
    load.processor = number_;
    manager.SetStreamInfoPCOM(device_, load);
    manager.ReportModesToProvider(device_.SerialNumber(), number_);  // the provider is an external program
}

/// Draws the layers of one view onto the target.
CompositionResult CompositionSession::ComposeView(size_t view, VideoSurface& target) {
    ViewLayers& layers = views_[view];
    if (!layers.RefreshAllocations()) return Result::Refused;
    if (!layers.isReady) {  // once for each frame, even if both eyes see this view
        Announce(layers, target);
        if (layers.rate > 0) rate_ = layers.rate;
        RunFeatures(view, target);
        layers.isReady = true;
    }
    if (layers.all.empty()) layers.Add({.destination = target_});  // black
    const FrameFacts frame{.format = target.GetFormat(),
                           .gamma = GetOutputCurve(device_).exponent,
                           .userRange = UsersRange(device_)};
    const bool isUsersRange =
        frame.userRange && ComposedTargetOf(frame.format) == programs::ComposedTarget::Rgb;
    // Place the layers on the output, which may be rotated, and give videos the range that the user wants.
    shown_.clear();
    for (size_t i = 0; i < layers.all.size(); ++i) {
        FrameLayer layer = layers.all[i];
        layer.destination = RotateToOutput(target, layer.destination, rotation_);
        if (layer.surface) layer.rotation = (layer.rotation + rotation_) % 360;
        if (&target == composed_.get())
            layer.MoveEdges(place_, WithChromaMargin(place_, target));  // see `WithChromaMargin`
        if (layer.kind == FrameLayer::Kind::Video && isUsersRange) AdaptRange(layer, layers.colors[i], frame);
        shown_.push_back(layer);
    }
    TargetColors colors{.tenBitsBeginWithRed = tenBitsBeginWithRed_};
    // Players and displays take YUV for BT.601 or BT.709 by the frame's size.
    if (IsTwoPlane420(target.GetFormat())) colors.toYuv = InverseOf(PictureColors::UsualFor(target).ToRgb());
    return composer_.Compose(shown_, target, colors) == Status::Ok ? Result::Ok : Result::Refused;
}

/// Gives a video the range of RGB that the user has chosen. Whether that counts is decided by `Announce`,
/// after the layer got its matrix. If no matrix can limit the range, a grey layer below does (`LimitRange`).
void CompositionSession::AdaptRange(FrameLayer& video, StreamColors told, const FrameFacts& frame) {
    const StreamPlan::Range range =
        PlanRange({.format = video.surface->GetFormat(), .colors = told.colors}, frame);
    told.colors = told.colors.InRange(range == StreamPlan::Range::LimitedByMatrix);
    video.matrix = told.ToRgb(device_);
    // The grey below a translucent video is translucent, too, so it can't be the lowest layer.
    if (range == StreamPlan::Range::LimitedByGreyLayer && (video.IsOpaque() || !shown_.empty()))
        shown_.push_back(video.LimitRange());
}

/// Runs the features on the view's videos, and makes their layers show the results. Some are downscaled, too
/// (`IsReducedFirst`). Targets of earlier blits have had their features: these are downscaled at most.
void CompositionSession::RunFeatures(size_t view, VideoSurface& target) {
    ViewLayers& layers = views_[view];
    std::array<size_t, 2> counts{};  // how many main and second videos there were so far
    for (const auto& [place, kind, due] : layers.videos) {
        std::deque<VideoFrames>& ofKind = frames_[view][kind];
        if (counts[kind] == ofKind.size()) ofKind.emplace_back(device_);
        VideoFrames& frames = ofKind[counts[kind]++];
        FrameLayer& layer = layers.all[place];
        VideoSurface* const picture = layer.surface;
        FrameLayer result = layer;
        result.destination = RotateToOutput(target, layer.destination, rotation_);
        result.rotation = rotation_;
        const bool isReduced = IsReducedFirst(layer, layers.all, target);
        const bool needsFeatures = !ComesFromBlit(*picture);
        if (!needsFeatures && !isReduced) {
            frames.DropHistory();
            continue;
        }
        VideoTime time = needsFeatures ? due : VideoTime{};
        time.colors = layers.colors[place].colors;
        time.rates.strength = needsFeatures ? rateStrength_ : 0;
        // After a failure, the picture is shown without features.
        if (frames.Replace(result, time, isReduced ? &target : nullptr) != Status::Ok) continue;
        if (isReduced) {
            layer.surface = result.surface;
            layer.source = result.source;
            layer.unclippedSource = result.unclippedSource;
        }
        for (FrameLayer& other : layers.all)  // further places of the same video
            if (other.surface == picture) other.surface = result.surface;
    }
    // Resets the features of videos that the frame leaves out: they would show older pictures after it.
    for (size_t kind = 0; kind < counts.size(); ++kind)
        for (size_t i = counts[kind]; i < frames_[view][kind].size(); ++i)
            frames_[view][kind][i].DropHistory();
}

/// Draws each eye's picture on an output of its own, or both combined on `target`.
CompositionResult CompositionSession::ComposeStereo(VideoSurface& target) {
    const std::array<size_t, 2> views = ViewsFor(outputFlags_);
    if (!NeedsTwoPictures(opening_.stereoMode)) return CombineViews(target, views);
    VideoSurface* const second = secondOutput_.Get();
    const CompositionResult result = ComposeView(views[0], target);
    if (result != Result::Ok) return result;
    return second && second->RefreshAllocation() == Status::Ok ? ComposeView(views[1], *second)
                                                               : Result::Refused;
}

/// Draws each eye's picture on a surface of its own, and combines both on the target.
CompositionResult CompositionSession::CombineViews(VideoSurface& target, const std::array<size_t, 2>& views) {
    if (ComposedTargetOf(target.GetFormat()) != programs::ComposedTarget::Rgb) return Result::NotSupported;
    for (size_t eye = 0; eye < views.size(); ++eye) {
        if (EnsureSurface(device_, pictures_[eye], target, SurfaceFormat::XRGB8888) != Status::Ok)
            return Result::NoRoom;
        const CompositionResult result = ComposeView(views[eye], *pictures_[eye]);
        if (result != Result::Ok) return result;
    }
    const CommandLossWatch watch;  // notices commands that don't get to the GPU
    const SurfaceRect to = ToSurfaceRect(place_);
    const SurfacePoint start{to.left, to.top};
    // Programs that combine views don't convert pixels, so other formats than the views' need another step.
    const bool isLikeViews = IsPlainRgb(target.GetFormat());
    OwnedSurface& combined = pictures_.back();
    if (!isLikeViews && EnsureSurface(device_, combined, target, SurfaceFormat::XRGB8888) != Status::Ok)
        return Result::NoRoom;
    const StereoPicture picture{
        isLikeViews ? target : *combined, *pictures_[0], *pictures_[1], to, start, start};
    Status status = opening_.stereoMode == kAnaglyph
                        ? MakeAnaglyph(picture)
                        : InterleaveViews(picture, LayoutOf(opening_.stereoMode));
    if (status == Status::Ok && !isLikeViews) {
        const FrameLayer layer{.kind = FrameLayer::Kind::Graphics,
                               .surface = combined.get(),
                               .source = to,
                               .destination = place_};
        status = composer_.Compose({&layer, 1}, target, {.tenBitsBeginWithRed = tenBitsBeginWithRed_});
    }
    device_.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status) == Status::Ok ? Result::Ok : Result::Refused;
}

}  // namespace mmd
