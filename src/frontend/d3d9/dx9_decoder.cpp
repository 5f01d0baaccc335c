#include "frontend/d3d9/dx9_decoder.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <new>

#include "capability/quality_manager.h"
#include "decode/codecs/codec_profiles.h"
#include "decode/decode_caps.h"
#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/decode_device.h"
#include "frontend/host_result.h"
#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "mmd/decoder_names.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/traced.h"

namespace mmd {
namespace {

using namespace host_result;

/// Functions of `ExtensionExecute`, besides `kReportStatus` (mmd/decoder_names.h). Of that one and of the
/// last two here, which are about copies of decoded pictures, only the lowest byte counts.
enum Function : uint32_t {
    kPing = 1,
    kGetDecodeDevice = 0x725,
    kSetDecoderMode = 0x800,
    kClearDecoderMode = 0x801,
    kConfigureCpuCopies = 0x96,
    kReleaseCpuCopies = 0x97,
};

/// With the setting, decoders are notified when one is created or ended (`ExclusiveWork`).
constexpr Dx9Decoder::NoticeRule kNotices[] = {
    {Setting::EnableDecodeCreateDestroyEvents, NoticeKind::DecodeDevice}};

bool HasData(const HostPrivateData* block) { return block && block->data; }

/// The input of `kConfigureCpuCopies`.
struct CpuCopiesRequest {
    uint32_t reserved0[6];
    uint32_t mode;           ///< an `IntermediateRequest::ScalingMode`: the targets' size, or scaled
    uint32_t width, height;  ///< of scaled copies, in pixels
    uint32_t kind;           ///< index in `kCopyFormats`
};
static_assert(sizeof(CpuCopiesRequest) == 40);
constexpr SurfaceFormat kCopyFormats[] = {SurfaceFormat::NV12, SurfaceFormat::YV12, SurfaceFormat::YUY2};

DecodeStreamInfo DescribeStream(const HostDecodeDeviceRequest& request) {
    return {.width = request.width,
            .height = request.height,
            .format = request.format == Fourcc("P010") ? SurfaceFormat::P010 : SurfaceFormat::NV12,
            .inputRate = {request.inputRate.numerator, request.inputRate.denominator},
            .outputRate = {request.outputRate.numerator, request.outputRate.denominator},
            .codec = FindCodec(*request.profile)};
}

}  // namespace

Dx9Decoder::Dx9Decoder(Dx9GpuDevice& device) : HostDecoder(device, kNotices) {}

uint32_t Dx9Decoder::CreateDecoder(const HostDecodeDeviceRequest& request) try {
    if (!request.profile || !request.config) return kFailed;
    const DecodeStreamInfo info = DescribeStream(request);
    const DecodeCaps& caps = DecodeCapsOf(device_);
    if (info.codec == CodecFlag::None || !caps.IsSizeSupported(info.width, info.height, info.codec))
        return TraceRefusal(TraceCategory::Decoding, kFailed);
    // A codec that the GPU lacks gets no decoder, but the call succeeds, as hosts expect. So does `Private6`:
    // hosts find this private profile in the library's list, though nothing decodes it. A missing codec is
    // logged here, because the calls that refuse its pictures aren't.
    if (!caps.HasCodec(info.codec)) TraceFailure(TraceCategory::Decoding);
    if (!caps.HasCodec(info.codec) || info.codec == CodecFlag::Private6) return kOk;
    if (IsRefused(info))
        return TraceRefusal(TraceCategory::Decoding, kFailed);  // by the kernel-mode driver or a setting

    // Hosts also get `kOutOfMemory` if the engine doesn't accept the stream.
    const bool hasThread = SettingsOf(device_).IsOn(Setting::EnableDx9MTDecoder);
    const uint32_t result = StartDecoder(*request.profile, info, hasThread, /*failure=*/kOutOfMemory);
    if (result != kOk) ReleaseDecoder();
    return result;
} catch (const std::bad_alloc&) {
    ReleaseDecoder();
    return kOutOfMemory;
}

/// Sets the target. If a setting wants, a new one becomes black, as applications may show it too early. Like
/// `Execute`, returns `kOutOfMemory` for most failures.
uint32_t Dx9Decoder::SetRenderTarget(const HostDecodeTarget& request) {
    if (!decoder_) return kUnexpected;
    Dx9VideoSurface* const target =
        Dx9VideoSurface::FindForGpu(device_, request.resource, request.subresource);
    const bool isReady = target && target->PrepareSync() == Status::Ok;
    decoder_->Session().SetRenderTarget(target);
    if (!isReady) return kOutOfMemory;
    const bool fills = SettingsOf(device_).IsOn(Setting::EnableColorFillBlack);
    if (!fills || !target->IsNewTarget()) return kOk;
    return From(FillBlack(*target), kOutOfMemory);
}

uint32_t Dx9Decoder::BeginFrame(const HostDecodeFrame&) {
    if (!decoder_) return kUnexpected;
    device_.GetPerfMonitor().CountPicture();
    decoder_->Session().BeginFrame();
    return kOk;
}

/// Locks the application's buffers, and has the session decode what is in them.
uint32_t Dx9Decoder::Execute(const HostDecodeBuffers& request) {
    if (!decoder_) return kUnexpected;
    if (!request.buffers && request.count != 0) return kOutOfMemory;
    const CompressedBuffersUse use(buffers_);
    if (!LockBuffers(request)) return kOutOfMemory;
    // The engine needs its clocks now, but a worker thread may not have sent the requests for them yet.
    QualityOf(device_).SendQueuedPowerRequests(device_);
    return From(decoder_->Session().Execute(buffers_.All()), kOutOfMemory);
}

/// Locks the application's input buffers. Returns false if one is missing or too small.
bool Dx9Decoder::LockBuffers(const HostDecodeBuffers& request) {
    return std::ranges::all_of(std::span(request.buffers, request.count), [&](const auto& buffer) {
        VideoSurface* const surface =
            Dx9VideoSurface::FindForCpu(device_, buffer.resource, buffer.subresource);
        return surface &&
               buffers_.Lock(*surface, {buffer.dataOffset, buffer.dataSize, buffer.macroblockCount});
    });
}

/// Ends the picture: the engine decodes it, and graphics converts it where that is needed.
uint32_t Dx9Decoder::EndFrame(const HostDecodeFrame&) {
    if (!decoder_) return kUnexpected;
    DecodeSession& session = decoder_->Session();
    const Ref<VideoSurface> output = session.GetOutputSurface();
    QualityOf(device_).SendQueuedPowerRequests(device_);  // those that came since `Execute`
    const EngineKind engine = session.GetEngine();
    // If a picture has begun, hosts get the same code for every failure.
    const uint32_t failure = session.HasFrame() ? kStillDrawing : kInvalidCall;

    // Whatever uses the target next has to wait for this engine. That counts as a use by graphics, not by the
    // video engines.
    if (output) device_.GetEngineWriter(engine)->Context().BeginAccess(SyncSide::Graphics, *output.Get());
    const Status status = decoder_->EndFrame();
    // `output` is kept by a reference, because a session that fails releases its surfaces.
    if (output) device_.GetEngineWriter(engine)->Context().EndAccess(SyncSide::Graphics, *output.Get());
    session.CompleteFrame();
    if (status == Status::Ok && session.GetLastResult() == Status::Ok && session.NeedsOutputConversion())
        return ConvertOutput(session);
    return From(status, failure);
}

/// Converts the picture into the target if the engine couldn't write there itself.
uint32_t Dx9Decoder::ConvertOutput(DecodeSession& session) const {
    VideoSurface* const target = session.GetRenderTarget();
    if (!target) return kFailed;
    const std::scoped_lock graphics(device_.GraphicsLock());
    return From(session.ConvertOutput(), kFailed);
}

/// Runs a `Function` that applications call besides decoding.
uint32_t Dx9Decoder::ExtensionExecute(const HostDecodeExtension& request) {
    const HostPrivateData* const input = request.input;
    const HostPrivateData* const output = request.output;
    switch (request.function) {
        case kGetDecodeDevice: {
            const Ticket self = GetTicket();
            if (!HasData(output) || output->size < sizeof(self)) return kUnexpected;
            std::memcpy(output->data, &self, sizeof(self));
            return kOk;
        }
        case kSetDecoderMode:
        case kClearDecoderMode: return kFailed;  // no decoder has another mode
        case kPing: return input ? kOk : kUnexpected;
        default: break;
    }
    switch (request.function & 0xFF) {
        case kReportStatus:
            if (!output || !decoder_) return kUnexpected;
            return output->data && ReportStatus({static_cast<std::byte*>(output->data), output->size})
                       ? kOk
                       : kNotAvailable;
        case kConfigureCpuCopies:
            return HasData(input) && HasData(output) ? ConfigureCpuCopies(*input, *output) : kUnexpected;
        case kReleaseCpuCopies:
            // Both blocks have to be there, though neither is read or written.
            if (!decoder_ || !HasData(input) || !HasData(output)) return kUnexpected;
            if (!DecodeCapsOf(device_).Has(DecodeFeature::CpuReadableCopies)) return kNotImplemented;
            decoder_->Session().ReleaseIntermediateSurfaces();
            return kOk;
        default: return kUnexpected;
    }
}

/// Reads which size and format the CPU-readable copies of decoded pictures should have, and returns their
/// pitch. In the session, these copies are intermediate surfaces.
uint32_t Dx9Decoder::ConfigureCpuCopies(const HostPrivateData& input, const HostPrivateData& output) {
    using Copies = Submitter::IntermediateRequest;
    constexpr size_t kPitch = 4;   // offset of the pitch in the output
    constexpr uint32_t kYuy2 = 2;  // these copies always have the stream's size

    if (!DecodeCapsOf(device_).Has(DecodeFeature::CpuReadableCopies)) return kNotImplemented;
    CpuCopiesRequest request;
    if (input.size < sizeof(request) || output.size < kPitch + sizeof(uint32_t)) return kInvalidArgument;
    std::memcpy(&request, input.data, sizeof(request));
    if (request.mode != Copies::kTargetSize && (request.width == 0 || request.height == 0))
        return kInvalidArgument;
    if (!decoder_) return kUnexpected;
    if (request.mode > Copies::kScaledWithFilter || request.kind >= std::size(kCopyFormats))
        return kInvalidArgument;

    DecodeSession& session = decoder_->Session();
    if (request.kind == kYuy2) {
        request.width = session.GetWidth();
        request.height = session.GetHeight();
    }
    uint32_t pitch = 0;
    const Status status = session.ConfigureIntermediateSurfaces({.format = kCopyFormats[request.kind],
                                                                 .scalingMode = request.mode,
                                                                 .width = request.width,
                                                                 .height = request.height},
                                                                pitch);
    if (status != Status::Ok) return kFailed;
    if (request.width == 0 && request.height == 0) pitch = 0;  // the targets' size, not known yet
    std::memcpy(static_cast<std::byte*>(output.data) + kPitch, &pitch, sizeof(pitch));
    return kOk;
}

}  // namespace mmd
