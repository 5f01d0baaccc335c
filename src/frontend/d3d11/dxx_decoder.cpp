#include "frontend/d3d11/dxx_decoder.h"

#include <algorithm>
#include <new>
#include <string>
#include <utility>

#include "capability/quality_manager.h"
#include "decode/codecs/codec_profiles.h"
#include "decode/decode_caps.h"
#include "decode/decoder_base.h"
#include "frontend/d3d11/decoder_output_view.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_formats.h"
#include "frontend/decode_device.h"
#include "frontend/host_result.h"
#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/decode_stream_info.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "gpu/protected_work.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/traced.h"
#include "videoproc/scaling/debug_text.h"

namespace mmd {
namespace {

using namespace host_result;

/// Decoders register with the `ObjectRegistry` for notices of a kind if its setting is on. They ignore those
/// about video processing.
constexpr HostDecoder::NoticeRule kNotices[] = {
    {Setting::EnableDecodeEvents, NoticeKind::Decoding},
    {Setting::EnableDecodeCreateDestroyEvents, NoticeKind::DecodeDevice},
    {Setting::EnableVPEvents, NoticeKind::VideoProcessing},
};

/// Keeps a surface in GPU memory until `End` or the destructor. The surface may be destroyed meanwhile.
class ResidentUse {
public:
    ResidentUse(const DxxResidencyModule& residency, EngineKind engine, VideoSurface* surface)
        : residency_(residency), engine_(engine), surface_(static_cast<DxxVideoSurface*>(surface)) {
        status_ = Call(&DxxResidencyModule::MakeResident);
    }
    ResidentUse(const ResidentUse&) = delete;
    ResidentUse& operator=(const ResidentUse&) = delete;
    ~ResidentUse() { End(); }

    Status GetStatus() const { return status_; }
    Status End() {
        const bool isOver = std::exchange(isOver_, true);
        return isOver || status_ != Status::Ok ? Status::Ok : Call(&DxxResidencyModule::Evict);
    }

private:
    /// Tells the host that the use begins (`MakeResident`) or ends (`Evict`).
    Status Call(Status (DxxResidencyModule::*operation)(EngineKind, std::span<const ResidentSurface>) const) {
        const DxxVideoSurface* const surface = surface_.Get();
        if (!surface) return Status::Ok;
        // Hosts expect the slice's index here, but a number of slices from other callers.
        const ResidentSurface entry{surface, surface->SliceIndex()};
        return (residency_.*operation)(engine_, {&entry, 1});
    }

    const DxxResidencyModule& residency_;
    const EngineKind engine_;
    const Ref<DxxVideoSurface> surface_;
    Status status_;
    bool isOver_ = false;
};

// Where the data lie in the buffer, and the buffer's surface. Only the oldest form of the host's record,
// which has overloads of its own, counts macroblocks, and has slices.
template <typename Buffer>
BufferRange RangeOf(const Buffer& buffer) {
    return {buffer.dataOffset, buffer.dataSize};
}
BufferRange RangeOf(const DxxCompressedBuffer& buffer) {
    return {buffer.dataOffset, buffer.dataSize, buffer.macroblockCount};
}
template <typename Buffer>
DxxVideoSurface* SurfaceOf(const Buffer& buffer) {
    return FindAt<DxxVideoSurface>(buffer.resource);
}
DxxVideoSurface* SurfaceOf(const DxxCompressedBuffer& buffer) {
    auto* const resource = FindAt<DxxVideoSurface>(buffer.resource);
    return resource ? resource->Slice(buffer.slice) : nullptr;
}

/// Writes the target's properties into the top right of the picture, for developers. An underlay is a display
/// plane below the desktop; "MPO" (multiplane overlay) means the same.
void DescribeTarget(VideoSurface& target) {
    constexpr uint32_t kTextWidth = 1024, kFirstLine = 50, kSecondLine = 60;  // pixels
    const uint32_t left = target.GetWidth() > kTextWidth ? target.GetWidth() - kTextWidth : 0;
    DebugTextStyle style{.x = left, .y = kFirstLine, .foreground = 255};
    std::string text;
    GpuDevice& device = target.Device();
    if (target.IsUnderlayCapable() && InfoOf(device).IsUnderlaySupported(device)) {
        text = QualityOf(device).IsUnderlayPossible(device).value_or(false)
                   ? "Decode Target ready for MPO"
                   : "Decode Target -- underlay DISABLED";
    }
    text += " -- Actual Size: (" + std::to_string(target.GetWidth()) + " x " +
            std::to_string(target.GetHeight()) + ") ";
    text += GetSurfaceFormatName(target.GetFormat());
    DrawDebugText(target, text, style);
    if (!InfoOf(device).Hardware().hasSwizzleModes || !target.MainPlane()) return;
    style.y = kSecondLine;
    text = "Decode Target SwizzleMode: ";
    text += GetSwizzleModeName(target.MainPlane()->swizzleMode);
    DrawDebugText(target, text, style);
}

}  // namespace

DxxDecoder::DxxDecoder(DxxDevice& device) : HostDecoder(device, kNotices) {}

DxxDevice& DxxDecoder::Host() const { return static_cast<DxxDevice&>(device_); }

/// Starts the stream, if the GPU can decode it into the format that the application wants.
uint32_t DxxDecoder::CreateDecoder(const DxxDecoderArguments& arguments) try {
    const DxxDecoderDescription& description = arguments.description;
    const DecodeStreamInfo info{.width = description.width,
                                .height = description.height,
                                .format = SurfaceFormatFromDxgi(description.format),
                                .codec = FindCodec(description.profile)};
    const Settings& settings = SettingsOf(device_);
    const DecodeCaps& caps = DecodeCapsOf(device_);
    if (info.codec == CodecFlag::None)
        return TraceRefusal(TraceCategory::Decoding, kInvalidArgument);  // no profile of the library's
    if (!caps.IsSizeSupported(info.width, info.height, info.codec) || !caps.HasCodec(info.codec))
        return TraceRefusal(TraceCategory::Decoding, kFailed);  // this GPU can't decode it
    // Nothing decodes this profile, though it is listed: a decoder can be created, but refuses pictures.
    if (info.codec == CodecFlag::Private14) return kOk;
    // Without a format, the decoder uses its own.
    const bool isNamed = description.format != 0;
    if (isNamed && !caps.IsTargetFormat(info.codec, info.format))
        return TraceRefusal(TraceCategory::Decoding, kFailed);
    if (IsRefused(info))
        return TraceRefusal(TraceCategory::Decoding, kOutOfMemory);  // by the kernel-mode driver or a setting

    const uint32_t result =
        StartDecoder(description.profile, info, settings.IsOn(Setting::EnableMTDecoder), kFailed);
    if (result != kOk) ReleaseDecoder();
    return result;
} catch (const std::bad_alloc&) {
    ReleaseDecoder();
    return kOutOfMemory;
}

uint32_t DxxDecoder::BeginFrame(const DxxFrameArguments& frame) {
    if (!decoder_) return kFailed;
    const auto* const view = FindAt<DecoderOutputView>(frame.outputView);
    DxxVideoSurface* const target = view ? OfDevice(device_, view->Surface()) : nullptr;
    decoder_->Session().SetRenderTarget(target);
    if (!target) return kFailed;
    const bool fills = SettingsOf(device_).IsOn(Setting::EnableDXXColorFillBlack);
    if (fills && target->IsNewTarget()) {
        const ResidentUse use(Host().Residency(), EngineKind::Graphics, target);
        const ProtectedWork work(device_, target->IsProtected());
        FillBlack(*target);
    }
    device_.GetPerfMonitor().CountPicture();
    decoder_->Session().BeginFrame();
    return kOk;
}

/// Begins a picture for which the application provides up to four buffers, besides those with the stream's
/// data. The engine only uses the first. Entries without a surface are buffers that aren't provided.
uint32_t DxxDecoder::BeginFrame(const DxxFrameWithBuffers& frame) {
    if (!decoder_) return kFailed;
    DecodeSession& session = decoder_->Session();
    session.ClearExternalBuffers();
    for (size_t i = 0; i < frame.buffers.size(); ++i) {
        const auto& [offset, resource] = frame.buffers[i];
        auto* const buffer = OfDevice(device_, FindAt<DxxVideoSurface>(resource));
        if (buffer && session.SetExternalBuffer(i, offset, buffer) != Status::Ok) {
            session.ClearExternalBuffers();  // the next frame may come without any
            return kFailed;
        }
    }
    return BeginFrame(frame.frame);
}

/// Locks the application's buffers, and has the session decode what is in them.
template <typename Buffer>
uint32_t DxxDecoder::SubmitBuffers(std::span<const Buffer> buffers) {
    if (!decoder_) return kFailed;
    const CompressedBuffersUse use(buffers_);
    for (const Buffer& buffer : buffers) {
        DxxVideoSurface* const surface = OfDevice(device_, SurfaceOf(buffer));
        if (surface && buffers_.Lock(*surface, RangeOf(buffer))) continue;
        TraceFailure(TraceCategory::Decoding);  // an entry without a surface is only skipped
        if (surface) return kFailed;            // without this part, the engine would decode another picture
    }
    QualityOf(device_).SendQueuedPowerRequests(device_);  // for clocks that the engine needs now
    return From(decoder_->Session().Execute(buffers_.All()), kFailed);
}

template uint32_t DxxDecoder::SubmitBuffers(std::span<const DxxCompressedBuffer> buffers);
template uint32_t DxxDecoder::SubmitBuffers(std::span<const DxxCompressedBuffer56> buffers);
template uint32_t DxxDecoder::SubmitBuffers(std::span<const DxxCompressedBuffer64> buffers);

/// Makes the target of an incomplete picture black, because the application shows it all the same. If it has
/// destroyed the target meanwhile, only submits the commands so far.
Status DxxDecoder::BlackenTarget(VideoSurface* target) {
    constexpr uint32_t kBlack = 0x8080;  // Y 0, U and V 128
    const CommandLossWatch watch;        // notices if the host refuses the commands
    const ResidentUse fill(Host().Residency(), EngineKind::Graphics, target);
    const ProtectedWork work(device_, target && target->IsProtected());
    const Status status = target ? FillSurface(*target, kBlack) : Status::Ok;
    device_.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status);
}

/// Ends the picture: the engine decodes it, and graphics finishes it where that is needed.
uint32_t DxxDecoder::EndFrame() {
    if (!decoder_) return kFailed;
    DecodeSession& session = decoder_->Session();
    QualityOf(device_).SendQueuedPowerRequests(device_);

    ResidentUse use(Host().Residency(), session.GetEngine(), session.GetOutputSurface());
    if (use.GetStatus() != Status::Ok) return kFailed;
    Status status = decoder_->EndFrame();
    if (status == DecoderBase::kPictureIncomplete) status = BlackenTarget(session.GetRenderTarget());
    // The picture is decoded even if the host refuses. An error would make the application send it again.
    if (use.End() != Status::Ok) TraceFailure(TraceCategory::Decoding);
    session.CompleteFrame();
    if (status != Status::Ok) return kFailed;
    const bool needsGraphics =
        session.NeedsOutputConversion() || SettingsOf(device_).IsOn(Setting::EnableVisualizer);
    return session.GetLastResult() == Status::Ok && needsGraphics ? FinishOutput(session) : kOk;
}

/// Has graphics finish a decoded picture: converts it into the target if the engine had to write to another
/// surface, and labels it if the setting EnableVisualizer is on.
uint32_t DxxDecoder::FinishOutput(DecodeSession& session) {
    const bool converts = session.NeedsOutputConversion();
    const ResidentUse read(Host().Residency(), EngineKind::Graphics, session.GetOutputSurface()),
        written(Host().Residency(), EngineKind::Graphics, converts ? session.GetRenderTarget() : nullptr);
    if (read.GetStatus() != Status::Ok || written.GetStatus() != Status::Ok) {
        TraceFailure(TraceCategory::Decoding);
        return converts ? kFailed : kOk;  // without the conversion, the target has no picture
    }
    VideoSurface* const picture = session.GetOutputSurface();
    const ProtectedWork work(device_, picture && picture->IsProtected());
    const Status status = converts ? session.ConvertOutput() : Status::Ok;
    if (picture && SettingsOf(device_).IsOn(Setting::EnableVisualizer)) DescribeTarget(*picture);
    if (status == Status::Ok) device_.MainWriter()->SubmitCommitted();
    return From(status, kFailed);
}

uint32_t DxxDecoder::SetOutputFormat(const DxxOutputDescription& description, uint32_t colorSpace) {
    // DXGI's BT.2020 YUV with a gamma of 2.2, in studio and full range.
    constexpr uint32_t kRefusedSpaces[] = {10, 11};
    if (!decoder_ || std::ranges::find(kRefusedSpaces, colorSpace) != std::end(kRefusedSpaces)) {
        return kFailed;
    }
    const PictureDescription picture{description.width, description.height,
                                     SurfaceFormatFromDxgi(description.format)};
    return From(decoder_->Session().SetVideoDescription(picture), kFailed);
}

/// Answers requests for status reports; no others are served. Only the lowest byte of `function` counts.
uint32_t DxxDecoder::Extension(const DxxDecoderExtension& extension) {
    if ((extension.function & 0xFF) != kReportStatus || !extension.output) return kUnexpected;
    if (!decoder_) return kInvalidArgument;
    const std::span out(static_cast<std::byte*>(extension.output), extension.outputSize);
    // MPEG-4 decoders report to Direct3D 11 hosts, but not to Direct3D 9 hosts.
    return ReportStatus(out, /*others=*/CodecSet(CodecFlag::Mpeg4)) ? kOk : kFailed;
}

}  // namespace mmd
