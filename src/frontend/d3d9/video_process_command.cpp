#include "frontend/d3d9/video_process_command.h"

#include <span>
#include <utility>
#include <vector>

#include "capability/control_panel.h"
#include "capability/quality_manager.h"
#include "capability/queue_pause.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/host_picture.h"
#include "frontend/host_result.h"
#include "gpu/instruments/perf_monitor.h"
#include "module/adapter_core.h"
#include "module/device_services.h"
#include "module/process_state.h"
#include "power/event_dispatcher.h"
#include "services/traced.h"
#include "videoproc/blit/stream_description.h"
#include "videoproc/frames/caps/processor_caps.h"

namespace mmd {
namespace {

using namespace host_result;

constexpr size_t kMostSamples = 16;  // most pictures and subtitles of a blit

/// From the host's units of 1/65536.
float FromFixed(int32_t value) { return static_cast<float>(value) / 65536; }

/// The background as ARGB-like bytes: alpha, Y, U, V. The host's values have 16 bits, with 0xFFFF for 255. If
/// the application has set no colour, 0 would be green, so it becomes black. If it has set no alpha, the
/// background is opaque: otherwise whatever lies behind the window would show through.
uint32_t PackBackground(const std::array<uint16_t, 4>& color) {
    constexpr uint32_t kBlack = 0x108080, kOpaque = 255;
    const auto byte = [](uint16_t value) { return uint32_t{value} / 257; };
    const auto& [v, u, y, alpha] = color;
    const uint32_t codes = byte(y) << 16 | byte(u) << 8 | byte(v);
    return (alpha != 0 ? byte(alpha) : kOpaque) << 24 | (codes != 0 ? codes : kBlack);
}

}  // namespace

VideoProcessCommand::VideoProcessCommand(Dx9GpuDevice& device)
    : ExtensionDevice(device), processor_(device), number_(ProcessState::Get()->nextProcessorNumber++) {
    // Count this video processor: clocks for video processing are only requested while there is one.
    QualityOf(device).AddVideoProcessor();
}

VideoProcessCommand::~VideoProcessCommand() {
    const AdapterCore& adapter = Device().Adapter();
    adapter.Dispatcher().HandleQueuedEvents(Device());  // while this processor still counts
    adapter.Quality().RemoveVideoProcessor();
}

uint32_t VideoProcessCommand::Create(const HostExtensionRequest& request) {
    deinterlacer_ = FindProcessor(*request.guid).value_or(DeintMode::None);
    return kOk;
}

uint32_t VideoProcessCommand::SetRenderTarget(const HostExtensionTarget& target) {
    VideoSurface* const surface = Dx9VideoSurface::FindForGpu(Device(), target.resource, target.subresource);
    if (!surface) return kOutOfMemory;  // the old target stays
    target_ = surface;
    return kOk;
}

/// Chooses the field to show, and finds the ratio of frame rates, from which frames can be interpolated. Both
/// watches compare a blit with the last one, so they need each blit, even if its rates aren't used.
void VideoProcessCommand::FindProgress(BlitParams& params) {
    fields_.ChooseField(params);
    const BlitSample& sample = params.Current();
    const bool isSmoothed = PanelOf(Device()).GetUserChoices().frameRateConv;
    const RateConversion rates = rates_.FindRates(params.time, sample.start, sample.end);
    if (isSmoothed && !sample.format.IsInterlaced()) params.rates = rates;
}

/// Finds the surfaces of the blit's pictures and subtitles. Returns false if one of them has none.
bool VideoProcessCommand::ReadSamples(const HostExtensionBlit& blit) {
    samples_.clear();
    for (const HostVideoSample& sample : std::span(blit.samples, blit.sampleCount)) {
        VideoSurface* const surface =
            Dx9VideoSurface::FindForGpu(Device(), sample.resource, sample.subresource);
        if (!surface) return false;
        NoteChromaSiting(*surface, sample.format);
        samples_.push_back({.start = sample.startTime,
                            .end = sample.endTime,
                            .surface = surface,
                            .source = ToSurfaceRect(sample.source),
                            .destination = ToSurfaceRect(sample.destination),
                            .format = PictureFormat(sample.format)});
    }
    return true;
}

/// Translates the blit, with the samples that `ReadSamples` has found, to `params_`.
void VideoProcessCommand::ReadBlit(const HostExtensionBlit& blit) {
    params_.pictures.clear();  // keeps the list's memory, which is moved into the new `params_`
    params_.overlays.clear();
    params_ = BlitParams{.target = ToSurfaceRect(blit.target),
                         .time = blit.targetTime,
                         .background = PackBackground(blit.background),
                         .colors = {.brightness = FromFixed(blit.colors[0]),
                                    .contrast = FromFixed(blit.colors[1]),
                                    .hue = FromFixed(blit.colors[2]),
                                    .saturation = FromFixed(blit.colors[3])},
                         .constriction = blit.constriction,  // size to which larger pictures are reduced
                         .format = PictureFormat(blit.format),
                         .pictures = std::move(params_.pictures),
                         .overlays = std::move(params_.overlays),
                         .wantedDeinterlacer = deinterlacer_};
    AddSamples(params_, samples_);
}

/// Shows a frame: translates the blit, tells the capability manager what is shown, and draws.
uint32_t VideoProcessCommand::Execute(const HostExtensionBlit& blit) {
    const BlitPause pause(Device());  // keeps the features as they are while the frame is drawn
    // Null if the application has destroyed the target since it was set.
    VideoSurface* const target = target_.Get();
    if (!target || !blit.samples || blit.sampleCount == 0 || blit.sampleCount > kMostSamples) return kFailed;
    if (target->RefreshAllocation() != Status::Ok)
        return TraceRefusal(TraceCategory::VideoProcessing, kFailed);

    NoteChromaSiting(*target, blit.format);
    if (!ReadSamples(blit)) return TraceRefusal(TraceCategory::VideoProcessing, kFailed);
    ReadBlit(blit);
    if (params_.pictures.empty()) return kFailed;  // subtitles alone aren't a video
    FindProgress(params_);

    AdapterCore& adapter = Device().Adapter();
    StreamDescriptor streams = DescribeStreams(params_, *target);
    streams.processor = number_;
    adapter.Quality().SetStreamInfoDX9(Device(), streams);
    adapter.Quality().ReportModesToProvider(Device().SerialNumber(), number_);

    PerfMonitor& monitor = Device().GetPerfMonitor();
    monitor.BeginFrame();
    const Status status = processor_.Blit(*target, params_);
    monitor.EndFrame();
    if (status != Status::Ok) TraceFailure(TraceCategory::VideoProcessing);
    return From(status, kFailed);
}

}  // namespace mmd
