#include "frontend/d3d11/video_processor.h"

#include <algorithm>
#include <utility>

#include "frontend/announced_work.h"
#include "frontend/d3d11/dxx_device.h"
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

VideoProcessor::VideoProcessor(DxxDevice& device) : device_(device), composer_(device) {}

uint32_t VideoProcessor::Blit(const ProcessorView* output, std::span<const DxxProcessorStream> shown) {
    const uint32_t views = isStereo ? 2 : 1;
    if (!output || (isStereo ? output->Count() != views : output->Count() > views)) return kInvalidArgument;
    const Outputs outputs{output->Surface(), isStereo ? output->Surface(1) : nullptr};
    if (!outputs[0] || (isStereo && !outputs[1]) || shown.size() > streams.size()) return kFailed;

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
    for (size_t i = 0; i < shown.size(); ++i) {
        if (shown[i].isEnabled != 1) continue;
        const auto stream = MakeStream(streams[i], shown[i], *outputs[0], scale);
        if (!stream) return Status::Failed;
        made.push_back(*stream);
    }
    const bool isYuv = IsYuv(outputs[0]->GetFormat());
    return composer_.PrepareFrame({.outputs = outputs,
                                   .target = target ? Scaled(*target, scale) : WholeRect(*outputs[0]),
                                   .colours = colours.Find(isYuv, colours),
                                   .background = background,
                                   .streams = made});
}

std::optional<PcomStream> VideoProcessor::MakeStream(const Stream& stream, const DxxProcessorStream& shown,
                                                     const VideoSurface& output,
                                                     const std::array<float, 2>& scale) const {
    const auto surfaceOf = [](const Ticket* place) -> VideoSurface* {
        const auto* const view = FindAt<ProcessorView>(place);
        return view ? view->Surface() : nullptr;
    };
    VideoSurface* const input = surfaceOf(shown.input);
    if (!input) return {};
    PcomStream made{
        .views = {{{input, stream.source.value_or(WholeRect(*input))}}},
        .destination = stream.destination ? Scaled(*stream.destination, scale) : WholeRect(output),
        .colours = stream.colours.Find(IsYuv(input->GetFormat()), colours),
        .controls = {.brightness = ControlValue(stream, 0),
                     .contrast = ControlValue(stream, 1),
                     .hue = ControlValue(stream, 2),
                     .saturation = ControlValue(stream, 3)},
        .alpha = stream.alpha,
        .key = stream.key,
        .rotation = stream.rotation};
    if (isStereo || stream.isStereo) SplitViews(stream, surfaceOf(shown.inputRight), made);
    return made;
}

void VideoProcessor::SplitViews(const Stream& stream, VideoSurface* other, PcomStream& made) const {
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
        right.surface = other;
    }
    if (isStereo) {
        if (!stream.leftIsFirst) std::swap(left, right);
        made.views = {left, right};
    } else {
        made.views[0] = stream.baseIsFirst ? left : right;
    }
}

}  // namespace mmd
