#include "frontend/d3d11/video_processor.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "capability/control_panel.h"
#include "capability/engine/deinterlacing.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/engine/vq_feature_rules.h"
#include "capability/quality_manager.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/host_event_pause.h"
#include "frontend/exclusive_work.h"
#include "frontend/host_result.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "gpu/protected_work.h"
#include "module/device_services.h"
#include "module/object_registry.h"
#include "module/process_state.h"
#include "services/fixed_list.h"
#include "services/settings.h"
#include "services/trace.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compose/frame_facts.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/frames/caps/processor_caps.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using namespace host_result;
using Matrix = PictureColors::Matrix;
using programs::TransferFunction;

/// Whether the host gave the output a memory layout for a display plane. Frames can't be composed there.
bool IsSwizzledForDisplay(VideoSurface& output) {
    const HwSurface* const plane = output.MainPlane();
    const uint32_t mode = plane ? plane->GetHostSwizzleMode() : 0;
    return output.IsUnderlayCapable() && IsNv12Layout(output.GetFormat()) && mode != 0 &&
           mode != kNoSwizzleMode;
}

/// What a DXGI colour space stands for.
struct ColorSpace {
    /// Empty, as if not set, for the reserved number and BT.2020 studio RGB: `PictureColors` has neither.
    std::optional<PictureColors> colors{};
    ChromaSiting siting = ChromaSiting::Middle;
    bool isWide = false;  ///< BT.2020 primaries
};

/// By DXGI number. `PictureColors` has the range in two places. That of BT.601 and BT.709 YUV is part of the
/// matrix, such as `FullBt709`. That of BT.2020 YUV, and of RGB, is the second value: true for studio range.
constexpr std::array<ColorSpace, 20> kSpaces{{
    {PictureColors{Matrix::Bt709}},                                   // 0: RGB, BT.709
    {PictureColors{Matrix::Bt709, false, TransferFunction::Linear}},  // 1: linear RGB
    {PictureColors{Matrix::Bt601, true}},                             // 2: studio RGB
    {.isWide = true},                                                 // 3: BT.2020 studio RGB
    {},                                                               // 4: reserved
    {PictureColors{Matrix::FullBt601}},                               // 5: full range, as JPEG
    {PictureColors{Matrix::Bt601}, ChromaSiting::Left},               // 6: BT.601
    {PictureColors{Matrix::FullBt601}, ChromaSiting::Left},           // 7: full BT.601
    {PictureColors{Matrix::Bt709}, ChromaSiting::Left},               // 8: BT.709
    {PictureColors{Matrix::FullBt709}, ChromaSiting::Left},           // 9: full BT.709
    {PictureColors{Matrix::Bt2020, true}, ChromaSiting::Left, true},  // 10: BT.2020
    {PictureColors{Matrix::Bt2020}, ChromaSiting::Left, true},        // 11: full BT.2020
    {PictureColors{Matrix::Bt2020, false, TransferFunction::Pq}, ChromaSiting::Middle, true},  // 12: PQ RGB
    {PictureColors{Matrix::Bt2020, true, TransferFunction::Pq}, ChromaSiting::Left, true},     // 13: PQ
    {.isWide = true},                                                    // 14: PQ studio RGB
    {PictureColors{Matrix::Bt2020, true}, ChromaSiting::TopLeft, true},  // 15: BT.2020
    {PictureColors{Matrix::Bt2020, true, TransferFunction::Pq}, ChromaSiting::TopLeft, true},  // 16: PQ
    {PictureColors{Matrix::Bt2020}, ChromaSiting::Middle, true},  // 17: BT.2020 RGB
    {PictureColors{Matrix::Bt2020, true, TransferFunction::Hlg}, ChromaSiting::TopLeft, true},   // 18: HLG
    {PictureColors{Matrix::Bt2020, false, TransferFunction::Hlg}, ChromaSiting::TopLeft, true},  // 19: HLG
}};

ColorSpace SpaceOf(uint32_t number) { return number < kSpaces.size() ? kSpaces[number] : ColorSpace{}; }

/// A part of the constricted frame with the pixels around it that the filter reads when it is enlarged.
SurfaceRect WithEdges(const SurfaceRect& part, const SurfaceRect& all) {
    constexpr float kTaps = 2;
    const auto [left, top, right, bottom] = Around(part);
    return Clipped({left - kTaps, top - kTaps, right + kTaps, bottom + kTaps}, all);
}

/// Whether the application has set a colour space with BT.2020 primaries.
bool IsWideSpace(const ProcessorColors& colors) {
    return colors.kind == ProcessorColors::Kind::Space && SpaceOf(colors.value).isWide;
}

/// The stream's alpha. Without one, the composer ignores the alpha of the pixels. So RGB keeps an alpha of 1
/// if the application has set it, and only video, which is opaque, does without.
std::optional<float> AlphaOf(const VideoProcessor::Stream& stream, const VideoSurface& picture) {
    const bool isVideo = FrameLayer::KindOf(picture) == FrameLayer::Kind::Video;
    return isVideo && stream.alpha >= 1.0f ? std::nullopt : stream.alpha;
}

/// Stores with a 4:2:0 picture where its chroma is sited.
void NoteChromaSiting(VideoSurface& picture, const ProcessorColors& colors) {
    if (IsTwoPlane420(picture.GetFormat())) picture.SetChromaSiting(colors.Siting());
}

std::span<const Ticket* const> References(const Ticket* const* places, uint32_t count) {
    return {places, places ? count : 0};
}

/// Features of streams besides the main one: only deinterlacing, by a simpler method if the user wants one.
/// What fades into the main one is also stabilised, or its size would jump when it is shown alone.
FeatureModes ModesBesideMain(const FrameStream& stream, bool fades, GpuDevice& device) {
    FeatureModes modes;
    if (fades) modes[VqFeature::CameraShake] = FeatureSettings(device).Modes(VqFeature::CameraShake);
    if (stream.fields != HostSampleFormat::Progressive)
        modes[VqFeature::Deinterlace] =
            DeinterlacingFor(DeintBit(stream.deinterlacer), PanelOf(device).GetUserChoices());
    return modes;
}

/// Value of a colour control. Applications set it as a number of steps.
float ControlValue(const VideoProcessor::Stream& stream, uint32_t filter) {
    const ControlRange range = FindControlRange(1u << filter).value_or(ControlRange{});
    const std::optional<int32_t>& level = stream.filters[filter];
    return level ? static_cast<float>(*level) * range.step : range.usual;
}

}  // namespace

std::optional<PictureColors> ProcessorColors::Find(bool isYuv) const {
    if (kind == Kind::Bits) {
        // Direct3D 11's bits.
        constexpr uint32_t kBt709 = 0x4, kRange = 0x30, kFullYuv = 0x20;
        const bool isBt709 = (value & kBt709) != 0;
        if (isYuv && (value & kRange) == kFullYuv)
            return PictureColors{isBt709 ? Matrix::FullBt709 : Matrix::FullBt601, IsStudioRgb()};
        return PictureColors{isBt709 ? Matrix::Bt709 : Matrix::Bt601, IsStudioRgb()};
    }
    return kind == Kind::Space ? SpaceOf(value).colors : std::nullopt;
}

bool ProcessorColors::IsStudioRgb() const {
    constexpr uint32_t kBit = 0x2, kSpace = 2;
    return kind == Kind::Bits ? (value & kBit) != 0 : kind == Kind::Space && value == kSpace;
}

bool ProcessorColors::IsPq() const {
    const std::optional<PictureColors> colors = kind == Kind::Space ? Find(/*isYuv=*/false) : std::nullopt;
    return colors && colors->curve == TransferFunction::Pq;
}

ChromaSiting ProcessorColors::Siting() const {
    return kind == Kind::Space ? SpaceOf(value).siting : ChromaSiting::Left;
}

VideoProcessor::VideoProcessor(DxxDevice& device, uint32_t rateConversion)
    : device_(device),
      number_(ProcessState::Get()->nextProcessorNumber++),
      rateRatio_(rateConversion <= 2 ? static_cast<RateRatio>(rateConversion) : RateRatio::None),
      composer_(device),
      histories_(device) {
    if (ObjectRegistry* const registry = FindRegistry())
        registry->Register(this, &device_, NoticeKind::VideoProcessing);
    QualityOf(device).AddVideoProcessor();
}

VideoProcessor::~VideoProcessor() {
    if (ObjectRegistry* const registry = FindRegistry())
        registry->Unregister(this, &device_, NoticeKind::VideoProcessing);
    // Clocks are only requested while there are processors: destroying the surfaces of this one needs none.
    QualityOf(device_).RemoveVideoProcessor();
}

/// The registry that notifies this processor for `ExclusiveWork`; null if the settings want no notices.
ObjectRegistry* VideoProcessor::FindRegistry() const {
    const Settings& settings = SettingsOf(device_);
    const bool isWanted =
        settings.IsOn(Setting::EnableEventDispatcher) && settings.IsOn(Setting::EnableVPEvents);
    return isWanted ? ObjectRegistry::Get() : nullptr;
}

void VideoProcessor::OnRegistryNotification(RegistryNotice& notice) {
    if (notice.device) notice.device->OnWorkNotice(notice);
}

uint32_t VideoProcessor::Blit(const ProcessorView* output, uint32_t frame,
                              std::span<const DxxProcessorStream> shown) {
    const uint32_t views = isStereo ? 2 : 1;
    // Check the arguments before anything is announced, so that a refused call has nothing to end.
    if (!output || (isStereo ? output->Count() != views : output->Count() > views)) return kInvalidArgument;
    const Outputs outputs{OfDevice(device_, output->Surface()),
                          isStereo ? OfDevice(device_, output->Surface(1)) : nullptr};
    if (isStereo && !outputs[1]) TraceFailure(TraceCategory::ProcessorFrames);
    if (!outputs[0] || (isStereo && !outputs[1]) || shown.size() > streams.size()) return kFailed;

    frame_ = frame;
    // If other videos begin, fewer deinterlacers may be possible; this one keeps its own.
    deinterlacer_ = std::max(deinterlacer_, BestForFields(device_.Adapter()));
    mainStream_ = FindMainStream(*outputs[0], shown).value_or(0);
    const HostEventPause pause(device_);
    device_.MainWriter()->SubmitCommitted();
    Describe(*outputs[0], shown);
    // Until this function returns, no other thread processes video on the device, the surfaces stay in GPU
    // memory, and the host knows whether commands work on protected ones.
    const ExclusiveWork work(device_, NoticeKind::VideoProcessing);
    const ResidencyScope resident(device_.Residency(), EngineKind::Graphics, ListSurfaces(*output, shown));
    const ProtectedWork protection(device_, ShowsProtected(outputs, shown));
    device_.GetPerfMonitor().BeginFrame();
    outputs[0]->ApplyUnderlayState(/*force=*/true);  // tells the driver if a display may show it
    // There are three ways to the outputs: developers can have the picture only copied (`copyMode`); frames
    // are composed directly on the outputs where that is possible (`isDirect`), and else on an interim frame.
    const uint32_t copyMode = SettingsOf(device_).GetValue(Setting::DX11_1_VpBltMode);
    const bool isComposable = ComposedTargetOf(outputs[0]->GetFormat()) != programs::ComposedTarget::Other &&
                              !IsSwizzledForDisplay(*outputs[0]);
    const bool isDirect = !constriction && !NeedsInterimFrame(*outputs[0], shown) &&
                          (isComposable || IsPackedCopy(*outputs[0], shown));
    if (isDirect) interim_.Drop();
    for (VideoSurface* const each : outputs)
        if (each) NoteChromaSiting(*each, colors);
    const CommandLossWatch watch;  // notices if the host refuses commands
    const Status status = copyMode != 0 ? CopyFirst(*outputs[0], shown, copyMode)
                          : isDirect    ? Show(outputs, shown, WholeRect(*outputs[0]), {1, 1})
                                        : ShowIndirectly(outputs, shown);
    device_.GetPerfMonitor().EndFrame();  // includes the copy to the outputs
    return watch.FailIfLost(status) == Status::Ok ? kOk : kFailed;
}

std::span<const ResidentSurface> VideoProcessor::ListSurfaces(const ProcessorView& output,
                                                              std::span<const DxxProcessorStream> shown) {
    used_.clear();
    const auto add = [&](const ProcessorView* view, bool isInput, uint32_t next = 0) {
        const DxxVideoSurface* const surface = view ? OfDevice(device_, view->Surface(next)) : nullptr;
        if (surface) used_.push_back({surface, view->Count(), isInput});
    };
    add(&output, /*isInput=*/false);
    // Each slice is listed: the host may only keep the one that an entry names, not as many as it says.
    if (isStereo) add(&output, /*isInput=*/false, /*next=*/1);
    for (size_t i = 0; i < shown.size(); ++i) {
        if (shown[i].isEnabled == 0) continue;
        const bool hasRight = streams[i].stereoFormat == Stream::kSeparate;
        const auto addPictures = [&](const Ticket* const* left, const Ticket* const* right, uint32_t count) {
            if (!left && !right) return;  // then the count may be any number
            for (uint32_t picture = 0; picture < count; ++picture) {
                if (left) add(FindAt<ProcessorView>(left[picture]), /*isInput=*/true);
                if (right && hasRight) add(FindAt<ProcessorView>(right[picture]), /*isInput=*/true);
            }
        };
        addPictures(&shown[i].input, &shown[i].inputRight, 1);
        addPictures(shown[i].past, shown[i].pastRight, shown[i].pastFrames);
        addPictures(shown[i].future, shown[i].futureRight, shown[i].futureFrames);
    }
    return used_;
}

bool VideoProcessor::ShowsProtected(const Outputs& outputs, std::span<const DxxProcessorStream> shown) const {
    const auto isProtected = [](const VideoSurface* surface) { return surface && surface->IsProtected(); };
    return std::ranges::any_of(outputs, isProtected) ||
           std::ranges::any_of(shown, [&](const DxxProcessorStream& stream) {
               return stream.isEnabled != 0 && isProtected(FindInput(stream.input).surface);
           });
}

/// Whether a frame with HDR formats is composed on an `InterimFrame`, so that the output gets the finished
/// frame, not each pass that draws a part:
///     streams   the display covers a stream's brightness   it covers none
///     2         no                                         if PQ video is tone-mapped to the display
///     3         yes                                        if PQ video is tone-mapped to the display
///     others    no                                         no
bool VideoProcessor::NeedsInterimFrame(const VideoSurface& output,
                                       std::span<const DxxProcessorStream> shown) const {
    constexpr uint32_t kFitsDisplay = 3;  // tone mapping follows the metadata of the display
    constexpr float kTolerance = 0.5f;    // nits
    // Half floats and P010 are the formats of HDR.
    const auto isDeep = [](const VideoSurface* surface) {
        return surface && (surface->GetFormat() == SurfaceFormat::R16G16B16A16F ||
                           surface->GetFormat() == SurfaceFormat::P010);
    };
    const auto hasDeepInput = [&](const DxxProcessorStream& stream) {
        return isDeep(FindInput(stream.input).surface);
    };
    if (shown.size() != 2 && shown.size() != 3) return false;
    if (!isDeep(&output) && std::ranges::none_of(shown, hasDeepInput)) return false;

    const std::span<const Stream> used = std::span(streams).first(shown.size());
    const float brightest = (displayMetadata ? displayMetadata->range.most : 0) + kTolerance;
    const bool coversStream = std::ranges::any_of(used, [&](const Stream& stream) {
        return stream.hdrMetadata && brightest >= stream.hdrMetadata->range.most;
    });
    if (coversStream) return shown.size() == 3;
    return SettingsOf(device_).GetValue(Setting::ToneMapper_Enable) == kFitsDisplay &&
           std::ranges::any_of(used, [](const Stream& stream) { return stream.colors.IsPq(); });
}

/// Whether a YUY2 picture fills a YUY2 output in the same colours. It then keeps its 4:2:2 chroma, even if it
/// is scaled or improved. If the setting EnableYUY2ToYUY2 is 1, these pictures use an interim frame, too.
bool VideoProcessor::IsPackedCopy(const VideoSurface& output,
                                  std::span<const DxxProcessorStream> shown) const {
    const VideoSurface* const input = shown.size() == 1 ? FindInput(shown[0].input).surface : nullptr;
    const Stream& stream = streams[0];
    return input && input->GetFormat() == SurfaceFormat::YUY2 && output.GetFormat() == SurfaceFormat::YUY2 &&
           SettingsOf(device_).GetValue(Setting::EnableYUY2ToYUY2) != 1 && !isStereo && !target &&
           !stream.destination && !AlphaOf(stream, *input) && !stream.key && stream.rotation == 0 &&
           (!stream.source || IsInside(*input, *stream.source)) && GetOutputGamma(device_) == 1 &&
           KeepsColors(*input, output);
}

/// Whether the first stream's values mean the same colours on the output. If the application hasn't set the
/// output's colours, SDR video keeps its own, and other video gets those usual for the output's size.
bool VideoProcessor::KeepsColors(const VideoSurface& input, const VideoSurface& output) const {
    const PictureColors had = streams[0].colors.Find(true).value_or(PictureColors::UsualFor(input));
    const bool isUsualSdr = had.ToColorimetry() == PictureColors{}.ToColorimetry();
    const PictureColors shown =
        colors.Find(true).value_or(isUsualSdr ? had : PictureColors::UsualFor(output));
    return had.matrix == shown.matrix && had.curve == shown.curve &&
           (had.matrix != Matrix::Bt2020 || had.isStudio == shown.isStudio);
}

/// Only copies the first stream's picture, if a setting for developers wants that. `mode` 1: the part that
/// the application shows, copied by the host; 2: the whole picture.
Status VideoProcessor::CopyFirst(VideoSurface& output, std::span<const DxxProcessorStream> shown,
                                 uint32_t mode) {
    constexpr uint32_t kParts = 1, kWhole = 2;
    VideoSurface* const input = shown.empty() ? nullptr : FindInput(shown[0].input).surface;
    if (!input || (mode != kParts && mode != kWhole)) return Status::Failed;
    const Stream& stream = streams[0];
    const Status status = mode == kWhole
                              ? BlitSurface(output, *input)
                              : BlitSurface(output, *input, stream.destination.value_or(WholeRect(output)),
                                            stream.source.value_or(WholeRect(*input)), {.isByHost = true});
    device_.MainWriter()->SubmitCommitted();
    return status;
}

/// Composes the frame on an `InterimFrame`, and copies that to the outputs.
Status VideoProcessor::ShowIndirectly(const Outputs& outputs, std::span<const DxxProcessorStream> shown) {
    const VideoSurface& output = *outputs[0];
    std::optional<InterimFrame::Size> size;
    if (constriction) size = {constriction->width, constriction->height};
    if (size && ((*size)[0] > output.GetWidth() || (*size)[1] > output.GetHeight()))
        TraceFailure(TraceCategory::ProcessorFrames);
    // Pixels outside the target must keep their values. They may share chroma samples with pixels inside it.
    const bool keepsPixels = target && !constriction;
    Status status = interim_.Begin(outputs, size, keepsPixels);
    if (status == Status::Ok) {
        status = Show(interim_.Drawn(), shown, interim_.All(), interim_.Scale());
        // Only the target is copied. The first stream's rectangle is copied separately, so that its chroma
        // isn't mixed with that of black bars around it. Frames of reduced size are scaled in one piece.
        const SurfaceRect all = WholeRect(output);
        if (status == Status::Ok)
            status = interim_.Finish(target ? Clipped(*target, all) : all,
                                     constriction ? std::nullopt : streams[0].destination);
        device_.MainWriter()->SubmitCommitted();
    }
    if (status != Status::Ok) TraceFailure(TraceCategory::ProcessorFrames);
    return status;
}

/// Composes the frame. `all` is the part of the outputs that frames fill, and `scale` their size relative to
/// the application's output.
Status VideoProcessor::Show(const Outputs& outputs, std::span<const DxxProcessorStream> shown,
                            const SurfaceRect& all, const std::array<float, 2>& scale) {
    shown_.clear();
    FixedList<uint32_t, kStreams> indices;
    std::array<VideoSurface*, kStreams> videos{};
    for (uint32_t i = 0; i < shown.size(); ++i) {
        if (shown[i].isEnabled != 1) continue;
        auto stream = MakeStream(streams[i], shown[i], all, scale);
        if (!stream) return Status::Failed;
        shown_.push_back(std::move(*stream));
        shown_.back().isMain = i == mainStream_;
        indices.push_back(i);
        if (shown_.back().IsVideo()) videos[i] = shown_.back().views[0].surface;
    }
    histories_.NoteVideos(videos);
    const SurfaceRect shownPart = target ? Scaled(*target, scale) : all;
    const ComposedFrame frame{.outputs = outputs,
                              .target = constriction ? WithEdges(shownPart, all) : shownPart,
                              .colors = colors.Find(IsYuv(outputs[0]->GetFormat())),
                              .display = displayMetadata,
                              .background = background,
                              .streams = shown_,
                              .tenBitsBeginWithRed = true};
    const UserColorsOfFrame userColors(device_);  // keeps them constant until the frame is done
    // Range and gamma of the frame's colours depend on the features of the main stream. `others` replaces
    // these while another stream is prepared, so read the facts before.
    const FrameFacts facts = FactsOf(frame, device_);
    for (size_t i = 0; i < shown_.size(); ++i) {
        std::optional<QualityManager::ScopedModes> others;
        const bool fades = Fades(indices[i], *outputs[0]);
        if (!shown_[i].isMain) others.emplace(QualityOf(device_), ModesBesideMain(shown_[i], fades, device_));
        for (size_t view = 0; view < outputs.size() && shown_[i].views[view].surface; ++view) {
            const VideoSurface& picture = *shown_[i].views[view].surface;
            const ProtectedWork work(device_, StreamProcess::WorksOnProtected(picture, frame));
            const Status status =
                histories_.ProcessOf(indices[i], view).Prepare(shown_[i], view, frame, facts);
            if (status != Status::Ok) return status;
        }
    }
    return composer_.ComposeFrame(frame, facts);
}

VideoProcessor::Input VideoProcessor::FindInput(const Ticket* place) const {
    const auto* const view = FindAt<ProcessorView>(place);
    return {view, view ? OfDevice(device_, view->Surface()) : nullptr};
}

/// Describes the pictures for one eye, with their neighbours in time. Neighbours without a surface are left
/// out. Empty if there is no present picture.
std::optional<FrameStream::View> VideoProcessor::MakeView(const Stream& stream, const Ticket* input,
                                                          std::span<const Ticket* const> past,
                                                          std::span<const Ticket* const> future) const {
    const bool tellsTimes = SettingsOf(device_).GetValue(Setting::EnableDX11Timestamps) == 1;
    const auto pictureAt = [&](const Ticket* place, int64_t frame) -> std::optional<FrameStream::Picture> {
        const auto [view, surface] = FindInput(place);
        if (!surface) return {};
        NoteChromaSiting(*surface, stream.colors);
        const int64_t period = tellsTimes ? view->FrameTime() / (stream.frameFormat != 0 ? 2 : 1) : 0;
        return FrameStream::Picture{surface, frame * period, (frame + 1) * period};
    };
    const int64_t frame = frame_;
    const auto present = pictureAt(input, frame);
    if (!present) return {};
    FrameStream::View view{.surface = present->surface,
                           .source = WholeRect(*present->surface),
                           .start = present->start,
                           .end = present->end};
    // The GPU can't read protected and unprotected pictures together: skip neighbours beyond such a change.
    const auto differsInProtection = [&](const FrameStream::Picture& picture) {
        return picture.surface->IsProtected() != present->surface->IsProtected();
    };
    for (size_t i = 0; i < past.size(); ++i) {
        const auto picture = pictureAt(past[i], frame - static_cast<int64_t>(past.size() - i));
        if (picture && differsInProtection(*picture))
            view.past.clear();
        else if (picture)
            view.past.push_back(*picture);
    }
    for (size_t i = 0; i < future.size(); ++i) {
        const auto picture = pictureAt(future[i], frame + 1 + static_cast<int64_t>(i));
        if (picture && differsInProtection(*picture)) break;
        if (picture) view.future.push_back(*picture);
    }
    return view;
}

SurfaceRect VideoProcessor::PlaceOf(const Stream& stream, const VideoSurface& output) const {
    return stream.destination.value_or(target.value_or(WholeRect(output)));
}

/// Returns the stream whose features count: the largest decoded video; without any the largest video; without
/// that the largest picture. Empty if there is no stream.
std::optional<uint32_t> VideoProcessor::FindMainStream(const VideoSurface& output,
                                                       std::span<const DxxProcessorStream> shown) const {
    using Rank = std::tuple<bool, bool, uint64_t>;
    std::optional<uint32_t> main;
    Rank highest{};
    for (uint32_t i = 0; i < shown.size(); ++i) {
        VideoSurface* const surface = shown[i].isEnabled == 1 ? FindInput(shown[i].input).surface : nullptr;
        if (!surface) continue;
        const SurfaceRect to = PlaceOf(streams[i], output);
        const Rank rank{PictureFlags(*surface).isDecoded,
                        FrameLayer::KindOf(*surface) == FrameLayer::Kind::Video,
                        uint64_t{WholePixels(to.left, to.right)} * WholePixels(to.top, to.bottom)};
        if (main && rank <= highest) continue;
        highest = rank;
        main = i;
    }
    return main;
}

/// Whether a stream fades into the main one, or out of it: one of them is translucent, and both have the same
/// centre, as upright and wide photos do.
bool VideoProcessor::Fades(size_t stream, const VideoSurface& output) const {
    const Stream &one = streams[stream], &main = streams[mainStream_];
    const SurfaceRect at = PlaceOf(one, output), mainAt = PlaceOf(main, output);
    const float across = at.left + at.right - mainAt.left - mainAt.right,
                down = at.top + at.bottom - mainAt.top - mainAt.bottom;
    constexpr float kRounding = 2;  // in half pixels
    return one.isAutomatic && std::min(one.alpha.value_or(1), main.alpha.value_or(1)) < 1 &&
           std::abs(across) <= kRounding && std::abs(down) <= kRounding;
}

/// Tells the capability manager what is shown, which decides on features and requests clocks.
void VideoProcessor::Describe(const VideoSurface& output, std::span<const DxxProcessorStream> shown) const {
    Dx11StreamDescriptor described;
    described.streamTotal = static_cast<uint32_t>(shown.size());
    described.mainStream = mainStream_;
    described.processor = number_;
    described.outputKind = IsYuv(output.GetFormat()) ? OutputKind::Yuv : OutputKind::Rgb;
    for (size_t i = 0; i < shown.size(); ++i) {
        VideoSurface* const surface = FindInput(shown[i].input).surface;
        if (shown[i].isEnabled != 1 || !surface) continue;
        const Stream& stream = streams[i];
        const PictureFlags flags(*surface);
        const SurfaceRect source = Clipped(stream.source.value_or(WholeRect(*surface)), WholeRect(*surface));
        described.streams[i] = {.isEnabled = true,
                                .source = source,
                                .format = surface->GetFormat(),
                                .deinterlaceMode = stream.frameFormat == 0 ? 0 : DeintBit(deinterlacer_),
                                .isInterlaced = stream.frameFormat != 0,
                                .isAutomatic = stream.isAutomatic,
                                .isBt2020 = IsWideSpace(stream.colors),
                                .fades = Fades(i, output)};
        ++described.enabledCount;
        if (i != mainStream_) continue;
        described.isBypassed = flags.isBypassed;  // no feature may change the picture
        described.isDecoded = flags.isDecoded;
        described.restrictsLevels = flags.isProtected;  // protected video only gets basic features
    }
    QualityOf(device_).SetStreamInfoDX11(device_, described);
    QualityOf(device_).ReportModesToProvider(device_.SerialNumber(), number_);
}

/// Describes a stream for the composition. Empty if it has no surface, or one whose pixels can't be composed.
std::optional<FrameStream> VideoProcessor::MakeStream(const Stream& stream, const DxxProcessorStream& shown,
                                                      const SurfaceRect& all,
                                                      const std::array<float, 2>& scale) const {
    const bool isInterlaced = stream.frameFormat != 0;
    const auto left = MakeView(stream, shown.input, References(shown.past, shown.pastFrames),
                               References(shown.future, shown.futureFrames));
    if (!left) return {};
    VideoSurface& input = *left->surface;
    // YUV that the composer only knows as graphics would be shown as RGB.
    if (IsYuv(input.GetFormat()) && FrameLayer::KindOf(input) == FrameLayer::Kind::Graphics) {
        TraceFailure(TraceCategory::ProcessorFrames);
        return {};
    }
    FrameStream made{.views = {*left},
                     .destination = stream.destination ? Around(Scaled(*stream.destination, scale)) : all,
                     .colors = stream.colors.Find(IsYuv(input.GetFormat())),
                     .hdrMetadata = stream.hdrMetadata,
                     .controls = {.brightness = ControlValue(stream, 0),
                                  .contrast = ControlValue(stream, 1),
                                  .hue = ControlValue(stream, 2),
                                  .saturation = ControlValue(stream, 3)},
                     .alpha = AlphaOf(stream, input),
                     .key = stream.key,
                     .rotation = stream.rotation};
    if (stream.source) made.views[0].source = *stream.source;
    if (isInterlaced) {
        const bool isSecondField = shown.outputIndex == 1,
                   isTopFirst = stream.frameFormat == Stream::kTopFirst;
        made.fields = isTopFirst ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::OddFieldFirst;
        made.showsOddField = isSecondField == isTopFirst;  // the top field has the even lines
        made.deinterlacer = deinterlacer_;
    }
    if (!isInterlaced && !isStereo && !stream.isStereo && rateRatio_ != RateRatio::None) {
        const uint32_t frames = rateRatio_ == RateRatio::FiveForTwo ? 5 : 2;  // phases are 1 to `frames`
        made.rates = {
            .ratio = rateRatio_, .phase = shown.outputIndex % frames + 1, .isRepeated = stream.isRepeated};
    }
    if (isStereo || stream.isStereo) {
        const auto right = MakeView(stream, shown.inputRight, References(shown.pastRight, shown.pastFrames),
                                    References(shown.futureRight, shown.futureFrames));
        SplitViews(stream, right ? &*right : nullptr, made);
    }
    return made;
}

/// Sets the views in `made`: for both eyes, or only one if the output has no stereo. `other`: the right eye's
/// picture if it is separate. A stereo stream without a format is shown flat.
void VideoProcessor::SplitViews(const Stream& stream, const FrameStream::View* other,
                                FrameStream& made) const {
    FrameStream::View left = made.views[0], right = left;
    const SurfaceRect whole = WholeRect(*left.surface);
    const uint32_t format = stream.isStereo ? stream.stereoFormat : 0;
    if (stream.isStereo && format == 0) TraceFailure(TraceCategory::ProcessorFrames);
    if (format == Stream::kSideBySide) {
        left.source = Scaled(left.source, {0.5f, 1});
        right.source = Moved(left.source, whole.right / 2, 0);
    } else if (format == Stream::kTopAndBottom) {
        left.source = Scaled(left.source, {1, 0.5f});
        right.source = Moved(left.source, 0, whole.bottom / 2);
    } else if (format == Stream::kSeparate && other) {
        right = *other;
        right.source = left.source;
    }
    if (isStereo) {
        if (!stream.leftIsFirst) std::swap(left, right);
        made.views = {left, right};
    } else {
        made.views[0] = stream.baseIsFirst ? left : right;
    }
}

}  // namespace mmd
