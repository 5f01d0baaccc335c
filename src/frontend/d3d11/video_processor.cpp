#include "frontend/d3d11/video_processor.h"

#include <algorithm>
#include <utility>

#include "capability/cap_manager_strategy.h"
#include "frontend/announced_work.h"
#include "frontend/d3d11/blit_notices.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/processor_enumerator.h"
#include "frontend/host_result.h"
#include "gpu/packet_writer.h"
#include "gpu/perf_monitor.h"
#include "module/adapter_core.h"
#include "services/settings.h"
#include "videoproc/device/caps/processor_caps.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using namespace host_result;
using Matrix = PictureColours::Matrix;
using programs::LightCurve;

constexpr uint32_t kStudioRgb = 2;  // a colour space

/// By the number of the colour space. Of BT.2020, the second value tells studio range.
constexpr std::array<PictureColours, 20> kSpaces{{
    {Matrix::Bt709},
    {Matrix::Bt709, false, LightCurve::Linear},
    {Matrix::Bt601},
    {},
    {},
    {Matrix::FullBt601},
    {Matrix::Bt601},
    {Matrix::FullBt601},
    {Matrix::Bt709},
    {Matrix::FullBt601},
    {Matrix::Bt2020, true},
    {Matrix::Bt2020},
    {Matrix::Bt2020, false, LightCurve::Pq},
    {Matrix::Bt2020, true, LightCurve::Pq},
    {},
    {Matrix::Bt2020, true},
    {Matrix::Bt2020, true, LightCurve::Pq},
    {Matrix::Bt2020},
    {Matrix::Bt2020, true, LightCurve::Hlg},
    {Matrix::Bt2020, false, LightCurve::Hlg},
}};

SurfaceRect Scaled(const SurfaceRect& rect, const std::array<float, 2>& scale) {
    return {rect.left * scale[0], rect.top * scale[1], rect.right * scale[0], rect.bottom * scale[1]};
}

std::span<const Ticket* const> References(const Ticket* const* places, uint32_t count) {
    return {places, places ? count : 0};
}

/// The value of a colour control, for which applications choose a number of steps.
float ControlValue(const VideoProcessor::Stream& stream, uint32_t filter) {
    const ControlRange range = FindControlRange(1u << filter).value_or(ControlRange{});
    const std::optional<int32_t>& level = stream.filters[filter];
    return level ? static_cast<float>(*level) * range.step : range.usual;
}

}  // namespace

std::optional<PictureColours> ProcessorColours::Find(bool isYuv, const ProcessorColours& output) const {
    if (kind == Kind::Bits) {
        constexpr uint32_t kStudio = 0x2, kBt709 = 0x4, kRange = 0x30, kFullYuv = 0x20;
        if (isYuv && (value & kRange) == kFullYuv)
            return PictureColours{Matrix::FullBt601, (value & kStudio) != 0};
        return PictureColours{(value & kBt709) != 0 ? Matrix::Bt709 : Matrix::Bt601, (value & kStudio) != 0};
    }
    if (kind == Kind::None || value >= kSpaces.size()) return {};
    PictureColours colours = kSpaces[value];
    if (colours.matrix != Matrix::Bt2020)
        colours.isStudio = output.kind == Kind::Space && output.value == kStudioRgb;
    return colours;
}

VideoProcessor::VideoProcessor(DxxDevice& device, const ProcessorEnumerator& enumerator)
    : device_(device), deinterlacer_(enumerator.Deinterlacer()), composer_(device) {
    CapManagerStrategy& strategy = device.Adapter().Strategy();
    strategy.ClearStreamModes();
    strategy.AddHoldReference();
}

VideoProcessor::~VideoProcessor() { device_.Adapter().Strategy().ReleaseHoldReference(); }

uint32_t VideoProcessor::Blit(const ProcessorView* output, uint32_t frame,
                              std::span<const DxxProcessorStream> shown) {
    const uint32_t views = isStereo ? 2 : 1;
    if (!output || (isStereo ? output->Count() != views : output->Count() > views)) return kInvalidArgument;
    const Outputs outputs{output->Surface(), isStereo ? output->Surface(1) : nullptr};
    if (!outputs[0] || (isStereo && !outputs[1]) || shown.size() > streams.size()) return kFailed;

    frame_ = frame;
    const BlitNotices notices(device_, IsAutomatic(shown));
    device_.MainWriter()->SubmitAndTime();
    const AnnouncedWork work(device_, NoticeKind::VideoProcessing);
    for (VideoSurface* const surface : outputs)
        if (surface) surface->AddToResidency();
    device_.GetPerfMonitor().BeginFrame();
    const bool isDirect =
        !constriction && ComposedTargetOf(outputs[0]->GetFormat()) != programs::ComposedTarget::Other;
    const Status status = isDirect ? Show(outputs, shown, {1, 1}) : ShowIndirectly(outputs, shown);
    device_.GetPerfMonitor().EndFrame();
    for (VideoSurface* const surface : outputs)
        if (surface) surface->RemoveFromResidency();
    return status == Status::Ok ? kOk : kFailed;
}

Status VideoProcessor::ShowIndirectly(const Outputs& outputs, std::span<const DxxProcessorStream> shown) {
    const uint32_t width = outputs[0]->GetWidth(), height = outputs[0]->GetHeight();
    const DxxSize size = constriction.value_or(DxxSize{width, height});
    const SurfaceFormat format = outputs[0]->GetFormat();
    const bool isKnown = ComposedTargetOf(format) != programs::ComposedTarget::Other;
    Outputs drawn{};
    for (size_t eye = 0; eye < outputs.size() && outputs[eye]; ++eye) {
        const Status status = CreateSurface(device_, intermediates_[eye], size.width, size.height,
                                            isKnown ? format : SurfaceFormat::NV12);
        if (status != Status::Ok) return status;
        drawn[eye] = intermediates_[eye].get();
    }
    Status status = Show(drawn, shown,
                         {static_cast<float>(size.width) / static_cast<float>(width),
                          static_cast<float>(size.height) / static_cast<float>(height)});
    for (size_t eye = 0; eye < outputs.size() && outputs[eye] && status == Status::Ok; ++eye)
        status = BlitSurface(*outputs[eye], *drawn[eye]);
    device_.MainWriter()->SubmitAndTime();
    intermediates_ = {};
    return status;
}

Status VideoProcessor::Show(const Outputs& outputs, std::span<const DxxProcessorStream> shown,
                            const std::array<float, 2>& scale) {
    std::vector<PcomStream> made;
    std::vector<size_t> indices;
    for (size_t i = 0; i < shown.size(); ++i) {
        if (shown[i].isEnabled != 1) continue;
        const auto stream = MakeStream(streams[i], shown[i], *outputs[0], scale);
        if (!stream) return Status::Failed;
        made.push_back(*stream);
        indices.push_back(i);
    }
    const bool isYuv = IsYuv(outputs[0]->GetFormat());
    const PcomFrame frame{.outputs = outputs,
                          .target = target ? Scaled(*target, scale) : WholeRect(*outputs[0]),
                          .colours = colours.Find(isYuv, colours),
                          .display = light,
                          .background = background,
                          .streams = made};
    if (made.size() == 1 && StreamProcess::FillsFrame(made[0], frame))
        return ProcessOf(indices[0], 0).DrawAlone(made[0], frame);
    for (size_t i = 0; i < made.size(); ++i)
        for (size_t view = 0; view < outputs.size() && made[i].views[view].surface; ++view) {
            const Status status = ProcessOf(indices[i], view).Prepare(made[i], view, frame);
            if (status != Status::Ok) return status;
        }
    return composer_.PrepareFrame(frame);
}

std::optional<PcomStream::View> VideoProcessor::MakeView(const Ticket* input,
                                                         std::span<const Ticket* const> past,
                                                         std::span<const Ticket* const> future,
                                                         bool isInterlaced) const {
    const bool tellsTimes = device_.Adapter().GetSettings().GetValue(Setting::EnableDX11Timestamps) == 1;
    const auto pictureAt = [&](const Ticket* place, int64_t frame) -> std::optional<PcomStream::Picture> {
        const auto* const view = FindAt<ProcessorView>(place);
        VideoSurface* const surface = view ? view->Surface() : nullptr;
        if (!surface) return {};
        const int64_t period = tellsTimes ? view->FrameTime() / (isInterlaced ? 2 : 1) : 0;
        return PcomStream::Picture{surface, frame * period, (frame + 1) * period};
    };
    const int64_t frame = frame_;
    const auto present = pictureAt(input, frame);
    if (!present) return {};
    PcomStream::View view{.surface = present->surface,
                          .source = WholeRect(*present->surface),
                          .start = present->start,
                          .end = present->end};
    for (size_t i = 0; i < past.size(); ++i)
        if (const auto picture = pictureAt(past[i], frame - static_cast<int64_t>(past.size() - i)))
            view.past.push_back(*picture);
    for (size_t i = 0; i < future.size(); ++i)
        if (const auto picture = pictureAt(future[i], frame + 1 + static_cast<int64_t>(i)))
            view.future.push_back(*picture);
    return view;
}

bool VideoProcessor::IsAutomatic(std::span<const DxxProcessorStream> shown) const {
    bool isAutomatic = true;
    for (size_t i = 0; i < shown.size(); ++i)
        if (shown[i].isEnabled != 0) isAutomatic = streams[i].isAutomatic;
    return isAutomatic;
}

StreamProcess& VideoProcessor::ProcessOf(size_t stream, size_t view) {
    std::unique_ptr<StreamProcess>& process = processes_[stream][view];
    if (!process) process = std::make_unique<StreamProcess>(device_);
    return *process;
}

std::optional<PcomStream> VideoProcessor::MakeStream(const Stream& stream, const DxxProcessorStream& shown,
                                                     const VideoSurface& output,
                                                     const std::array<float, 2>& scale) const {
    const bool isInterlaced = stream.frameFormat != 0;
    const auto left = MakeView(shown.input, References(shown.past, shown.pastFrames),
                               References(shown.future, shown.futureFrames), isInterlaced);
    if (!left) return {};
    VideoSurface& input = *left->surface;
    PcomStream made{
        .views = {*left},
        .destination = stream.destination ? Scaled(*stream.destination, scale) : WholeRect(output),
        .colours = stream.colours.Find(IsYuv(input.GetFormat()), colours),
        .light = stream.light,
        .controls = {.brightness = ControlValue(stream, 0),
                     .contrast = ControlValue(stream, 1),
                     .hue = ControlValue(stream, 2),
                     .saturation = ControlValue(stream, 3)},
        .alpha = stream.alpha,
        .key = stream.key,
        .rotation = stream.rotation};
    if (stream.source) made.views[0].source = *stream.source;
    if (isInterlaced) {
        const bool isSecond = shown.outputIndex == 1, isTopFirst = stream.frameFormat == Stream::kTopFirst;
        made.fields = isTopFirst ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::OddFieldFirst;
        made.showsOddField = isSecond == isTopFirst;
        made.deinterlacer = deinterlacer_;
    }
    if (isStereo || stream.isStereo) {
        const auto right = MakeView(shown.inputRight, References(shown.pastRight, shown.pastFrames),
                                    References(shown.futureRight, shown.futureFrames), isInterlaced);
        SplitViews(stream, right ? &*right : nullptr, made);
    }
    return made;
}

void VideoProcessor::SplitViews(const Stream& stream, const PcomStream::View* other, PcomStream& made) const {
    PcomStream::View left = made.views[0], right = left;
    const SurfaceRect whole = WholeRect(*left.surface);
    const uint32_t format = stream.isStereo ? stream.stereoFormat : 0;
    if (format == Stream::kSideBySide) {
        left.source.left /= 2;
        left.source.right /= 2;
        right.source = left.source;
        right.source.left += whole.right / 2;
        right.source.right += whole.right / 2;
    } else if (format == Stream::kTopAndBottom) {
        left.source.top /= 2;
        left.source.bottom /= 2;
        right.source = left.source;
        right.source.top += whole.bottom / 2;
        right.source.bottom += whole.bottom / 2;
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
