// How a picture gets from the application's buffers to the GPU. The codec's decoder writes messages, and the
// submitter sends these to the engine through the host, the driver that has loaded the library.

#include "decode/decode_session.h"

#include <algorithm>
#include <utility>

#include "capability/quality_manager.h"
#include "decode/codecs/jpeg_decode_submitter.h"
#include "decode/decode_buffer_ring.h"
#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_stats_writer.h"
#include "decode/decode_submitter.h"
#include "decode/decoder_base.h"
#include "gpu/picture_flags.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"
#include "power/frame_rate_tracker.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Notes in the target's record of its picture, if there is one, that the picture was decoded. Clears what
/// video processors have noted there about the last picture: their data follow the two flags.
void MarkDecoded(VideoSurface& target) {
    constexpr size_t kProcessorBytes = kBypassedByte + 1;
    const std::span<std::byte> record = target.Blobs().Blob(kPictureBlob);
    if (record.empty()) return;
    record[kDecodedByte] = std::byte{1};
    std::ranges::fill(record.subspan(kProcessorBytes), std::byte{0});
}

}  // namespace

DecodeSession::DecodeSession(const DecodeEnvironment& environment, FindDecoder findDecoder)
    : environment_(environment),
      frameRate_(environment.device.Get<FrameRateTracker>()),
      findDecoder_(findDecoder),
      dumper_(environment),
      outputConverter_(environment, kOutputPasses) {}

DecodeSession::~DecodeSession() {
    if (submitter_ || decoder_) TraceFailure(TraceCategory::Decoding);  // log that `Destroy` wasn't called
}

bool DecodeSession::UsesJpegEngine() const {
    return info_.codec == CodecFlag::MotionJpeg && environment_.caps.Has(DecodeFeature::JpegEngine) &&
           InfoOf(environment_.device).Hardware().hasJpegEngine;
}

EngineKind DecodeSession::GetEngine() const {
    const bool isNewer = environment_.caps.Has(DecodeFeature::SecondEngine);
    if (UsesJpegEngine()) return isNewer ? EngineKind::NewJpeg : EngineKind::Jpeg;
    return isNewer ? EngineKind::NewDecode : EngineKind::Decode;
}

Status DecodeSession::CreateSubmitter(const DecodeStreamInfo& info) {
    if (submitter_) return Status::Failed;
    info_ = info;
    if (environment_.config.Tosses(DecodeConfig::kCreateSubmitter)) return Status::Ok;
    if (UsesJpegEngine()) {
        submitter_ = std::make_unique<JpegDecodeSubmitter>(environment_);
    } else {
        submitter_ = std::make_unique<DecodeSubmitter>(environment_);
    }
    const Status status = submitter_->Init(streamHandle_);
    if (status != Status::Ok) submitter_.reset();
    return status;
}

Status DecodeSession::CreateDecoder(const DecodeStreamInfo& info, bool opensStreamLater) {
    const DecoderCreator create = findDecoder_(info.codec);
    if (!create || decoder_) return Status::Failed;
    info_ = info;
    dumper_.SetCodec(info.codec);
    decoder_ = create(environment_, info);
    Status status = decoder_ ? decoder_->Init() : Status::Failed;
    if (status == Status::Ok) {
        decoder_->SetOutputSurface(outputSurface_.Get());
        if (streamHandle_ != 0) decoder_->SetStreamHandle(streamHandle_);
        if (!opensStreamLater && !environment_.config.opensStreamLater) status = OpenStream();
    }
    if (status == Status::Ok) StartStatistics();
    if (status == Status::Ok) status = RegisterStream();
    initialized_ = status == Status::Ok;
    // With `opensStreamLater`, the caller may be a helper thread that only makes this decoder. It must leave
    // `Destroy` to the host's thread, which may be using the engine for other decoders.
    if (!initialized_ && !opensStreamLater) Destroy();
    return status;
}

/// Registers the stream with the quality manager, which requests clocks for it.
Status DecodeSession::RegisterStream() {
    GpuDevice& device = environment_.device;
    QualityManager& quality = QualityOf(device);
    // Handle what the host has queued, such as a change of battery or display, before the work starts.
    DispatcherOf(device).HandleQueuedEvents(device);
    // A stream that only lacks clocks is registered all the same, so a failure has to undo that.
    const Status status = quality.RegisterDecodeStream(device, info_, decoder_->StreamHandle());
    if (status != Status::Ok) quality.UnregisterDecodeStream(device, decoder_->StreamHandle());
    return status;
}

void DecodeSession::StartStatistics() {
    constexpr uint32_t kAnySwitch = DecodeConfig::kBeginsRecords | DecodeConfig::kCompletesRecords;
    if ((environment_.config.statistics & kAnySwitch) == 0) return;
    statistics_ = std::make_unique<DecodeStatsWriter>(decoder_->StreamHandle());
    if (environment_.config.statistics & DecodeConfig::kCompletesRecords) {
        decoder_->SetStatistics(statistics_.get());
    }
}

/// Completes the statistics with the reports on the last pictures, and closes the file.
void DecodeSession::FinishStatistics() {
    if (!statistics_) return;
    decoder_->FlushStatistics(*statistics_);
    decoder_->SetStatistics(nullptr);
    statistics_.reset();
}

void DecodeSession::Destroy() {
    if (environment_.config.Tosses(DecodeConfig::kTeardown)) return;
    FinishStatistics();
    GpuDevice& device = environment_.device;
    // If encoders' jobs have fences, decoders leave their streams open.
    if (!InfoOf(device).Hardware().hasEncoderFences) CloseStream();
    if (initialized_) QualityOf(device).UnregisterDecodeStream(device, decoder_->StreamHandle());
    if (decoder_) decoder_->ReleaseBuffers();
    decoder_.reset();
    if (submitter_) submitter_->Release();
    submitter_.reset();
    outputConverter_.Release();
    streamHandle_ = 0;
    initialized_ = isStreamOpen_ = resetPending_ = false;
    renderTarget_ = outputSurface_ = {};
    framesBegun_ = 0;
    pictureBegun_ = pictureHasBuffers_ = false;
}

/// Whether messages are submitted: a setting for tests can prevent it.
bool DecodeSession::Submits() const {
    return submitter_ && !environment_.config.Tosses(DecodeConfig::kSubmit);
}

/// Opens or closes the engine's stream, and waits for the engine. Does nothing if that was done already.
Status DecodeSession::SendStreamMessage(bool opens) {
    if (isStreamOpen_ == opens) return Status::Ok;
    // Both messages share a buffer. If the host has refused to run the last one, have it do that now.
    Status status = Submits() ? submitter_->SendRefusedWork() : Status::Ok;
    if (status != Status::Ok) return status;
    DecodeSubmission submission;
    status = opens ? decoder_->BuildCreateMessage(submission) : decoder_->BuildDestroyMessage(submission);
    if (status != Status::Ok) return status;
    dumper_.DumpStreamMessage(submission[DecodeBuffer::Message], decoder_->StreamHandle(), opens);
    if (!Submits()) return Status::Ok;
    status = submitter_->Submit(submission, /*isPicture=*/false);
    // A message that the host has refused counts as sent: the host runs it with a later submission.
    if (status == Status::Ok || submitter_->HasRefusedWork()) isStreamOpen_ = opens;
    if (status == Status::Ok) decoder_->AwaitStreamMessage();
    return status;
}

void DecodeSession::SetRenderTarget(VideoSurface* surface) {
    if (surface) surface->AnnounceUse(VideoSurface::kWriteUse);  // tells the host that it will be written
    renderTarget_ = surface;
    SetOutput(surface);
}

void DecodeSession::SetOutput(VideoSurface* surface) {
    outputSurface_ = surface;
    if (decoder_) decoder_->SetOutputSurface(surface);
}

void DecodeSession::BeginFrame() {
    ++framesBegun_;
    pictureBegun_ = pictureHasBuffers_ = false;
}

Status DecodeSession::Execute(std::span<const HostBuffer> buffers) {
    if (environment_.config.Tosses(DecodeConfig::kExecute)) {  // a setting for measurements skips this step
        pictureHasBuffers_ = true;
        return Status::Ok;
    }
    if (!initialized_) return Status::Failed;
    // Open the stream, unless it is open. After a reset that failed, leave that to `FinishPicture`, which
    // first tries again to make the engine's memory.
    if (!resetPending_) {
        if (const Status status = OpenStream(); status != Status::Ok) return status;
    }
    if (!pictureBegun_) {
        if (const Status status = decoder_->BeginPicture(); status != Status::Ok) return status;
        pictureBegun_ = true;
        SetOutput(renderTarget_.Get());
    }
    pictureHasBuffers_ = true;
    dumper_.DumpHostBuffers(buffers, pictureNumber_);
    Status status = decoder_->ExecuteBuffers(buffers);
    if (status == Status::Ok) status = ChooseOutput();
    QualityOf(environment_.device).NoteDecodedPicture(environment_.device, decoder_->StreamHandle());
    return status;
}

/// Chooses the surface that the engine writes: the target, or another one if the picture has to be converted.
/// Called after each call with buffers, since any of them may have told the decoder the picture's format.
Status DecodeSession::ChooseOutput() {
    VideoSurface* const target = renderTarget_.Get();
    if (!decoder_->NeedsIntermediateOutput(target)) {
        SetOutput(target);
        return Status::Ok;
    }
    if (NeedsOutputConversion()) return Status::Ok;  // an earlier call has chosen another surface
    VideoSurface* const surface =
        outputConverter_.TakeSurface(*target, decoder_->GetOutputFormat(), decoder_->GetOutputLines());
    if (!surface) return Status::Failed;
    SetOutput(surface);
    return Status::Ok;
}

Status DecodeSession::EndFrame() {
    const bool hasBuffers = std::exchange(pictureHasBuffers_, false);
    pictureBegun_ = false;
    if (environment_.config.Tosses(DecodeConfig::kFinishPicture)) {
        lastResult_ = kNothingSubmitted;
        return Status::Ok;
    }
    if (!initialized_ || framesBegun_ == 0) return lastResult_ = Status::Failed;
    --framesBegun_;
    if (!hasBuffers) {  // no error: applications may end a picture for which they have sent nothing
        lastResult_ = kNothingSubmitted;
        return Status::Ok;
    }
    lastResult_ = FinishPicture();
    if (lastResult_ == Status::Ok) {
        lastResult_ = SubmitPicture();
    } else if (lastResult_ == DecoderBase::kPictureIncomplete) {
        dumper_.DumpDecodedPicture(outputSurface_.Get(), pictureNumber_);  // the surface's old picture
    }
    return lastResult_;
}

/// Resets the engine's stream if the picture needs that, then has the decoder complete the picture's message.
Status DecodeSession::FinishPicture() {
    VideoSurface* const output = outputSurface_.Get();
    VideoSurface* const target = renderTarget_.Get();
    if (!output || !target) return Status::Failed;
    // The application may have set another target since `ChooseOutput`. Fail if `output` doesn't suit that.
    if (!decoder_->Writes(output->GetFormat())) return Status::Failed;
    if (NeedsOutputConversion() != decoder_->NeedsIntermediateOutput(target)) return Status::Failed;
    // A setting can forbid resets. But two kinds are necessary: after a reset that failed, the stream is
    // still closed; and when protected pictures begin or end, the engine's memory must change, too.
    const bool mayReset = !SettingsOf(environment_.device).IsOn(Setting::HWWim_DisableMemSizeChange);
    const bool mustReset = resetPending_ || decoder_->NeedsOtherMemory();
    const bool resets = mustReset || (mayReset && decoder_->NeedsReset());
    // A picture that doesn't fit into its target fails in `EndPicture`, so it isn't worth a reset.
    if (resets && decoder_->FitsInto(*output)) {
        if (const Status status = ResetStream(); status != Status::Ok) return status;
    }
    decoder_->SetExternalBufferAttached(bool(externalBuffers_[0].buffer));
    return decoder_->EndPicture(*output);
}

/// Reopens the engine's stream with memory for the present picture. If that fails, the next one tries again.
Status DecodeSession::ResetStream() {
    const uint32_t width = decoder_->GetWidth(), height = decoder_->GetHeight();
    if (const Status status = CloseStream(); status != Status::Ok) return status;
    decoder_->CollectFeedback();  // a report that the old stream lacks mustn't have the new one reset, too
    resetPending_ = true;
    Status status = submitter_ ? submitter_->ResizeIntermediateSurfaces(width, height) : Status::Ok;
    if (status == Status::Ok) status = decoder_->Reconfigure();
    if (status != Status::Ok) return status;
    resetPending_ = false;
    status = OpenStream();
    GpuDevice& device = environment_.device;
    const Status resized =
        QualityOf(device).ResizeDecodeStream(device, width, height, decoder_->StreamHandle());
    return status == Status::Ok ? resized : status;
}

/// Submits the message of the ended picture, and notes in the target that it was decoded.
Status DecodeSession::SubmitPicture() {
    DecodeSubmission submission;
    Status status = decoder_->BuildDecodeMessage(submission);
    if (status == Status::Ok) status = Send(submission);
    if (status == Status::Ok) {
        MarkDecoded(*outputSurface_.Get());                  // `ConvertOutput` copies the mark to the target
        renderTarget_->SetStream(decoder_->StreamHandle());  // tells video processors one video from another
        dumper_.DumpFeedbackLog(submission[DecodeBuffer::Feedback], pictureNumber_);
        dumper_.DumpReferencePicture(submission[DecodeBuffer::Reference], pictureNumber_);
    }
    // The engine won't report on a picture that it didn't get.
    const bool isSent = Submits() && !environment_.config.Tosses(DecodeConfig::kSendCommands);
    if (status != Status::Ok || !isSent) {
        decoder_->WithdrawPicture();
    } else if (environment_.config.statistics & DecodeConfig::kBeginsRecords) {
        statistics_->Begin(outputSurface_.GetTicket(),
                           {pictureNumber_, submission.bitstreamBytes, decoder_->StreamHandle()});
    }
    return status;
}

/// Submits a picture, with the application's buffer for the engine, if there is one.
Status DecodeSession::Send(DecodeSubmission& submission) {
    if (const ExternalBuffer& external = externalBuffers_[0]; external.buffer) {
        submission[DecodeBuffer::External] = external.buffer.Get();
        submission.externalOffset = external.offset;
    }
    dumper_.DumpSubmission(submission, pictureNumber_);
    // Tell the kernel-mode driver whether a display underlay may show the target, if that has changed.
    renderTarget_->ApplyUnderlayState(/*force=*/false);
    const Status status = Submits() ? submitter_->Submit(submission, /*isPicture=*/true) : Status::Ok;
    frameRate_.CountFrame();
    return status;
}

void DecodeSession::CompleteFrame() {
    dumper_.DumpDecodedPicture(outputSurface_.Get(), pictureNumber_);
    ++pictureNumber_;
}

Status DecodeSession::ConvertOutput() {
    VideoSurface* const picture = outputSurface_.Get();
    VideoSurface* const target = renderTarget_.Get();
    if (!picture || !target || picture == target) return Status::Failed;
    // Crop the surface to the picture, and restore its size after the conversion.
    const uint32_t width = picture->GetWidth(), height = picture->GetHeight();
    decoder_->FitOutput(*picture);
    const Status status = outputConverter_.Convert(decoder_->GetOutputConversionMode(),
                                                   decoder_->GetOutputLines(), *picture, *target);
    picture->FitPicture(width, height);
    // Copy the record about the picture, too (`MarkDecoded`).
    if (status == Status::Ok) target->Blobs().SetBlob(kPictureBlob, picture->Blobs().Blob(kPictureBlob));
    return status;
}

uint32_t DecodeSession::GetWidth() const { return initialized_ ? decoder_->GetWidth() : 0; }

uint32_t DecodeSession::GetHeight() const { return initialized_ ? decoder_->GetHeight() : 0; }

Status DecodeSession::ReadStatus(std::span<std::byte> out) {
    if (environment_.config.Tosses(DecodeConfig::kExtension)) return Status::Ok;
    return initialized_ && !out.empty() ? decoder_->ReadStatus(out) : Status::Failed;
}

Status DecodeSession::QuerySurfaceBusy(const VideoSurface* surface, bool& reusable) {
    if (environment_.config.Tosses(DecodeConfig::kQuerySurface)) return Status::Ok;
    return initialized_ ? decoder_->QuerySurfaceBusy(surface, reusable) : Status::Failed;
}

Status DecodeSession::SetVideoDescription(const PictureDescription& description) {
    const PictureDescription created{info_.width, info_.height, info_.format};
    if (!initialized_ || !environment_.caps.IsOutputDescriptionSupported(info_.codec, created, description)) {
        return Status::Failed;
    }
    const bool isScaled = description.width != created.width || description.height != created.height;
    decoder_->SetScaledOutput(isScaled ? description.width : 0, isScaled ? description.height : 0);
    // Some engines have no filters of their own: the library calculates them for this size.
    if (isScaled && environment_.caps.Has(DecodeFeature::ScalerTable)) {
        decoder_->PrepareScaler(description.width, description.height);
    }
    GpuDevice& device = environment_.device;
    const Status noted = QualityOf(device).SetDecoderOutput(device, description, decoder_->StreamHandle());
    if (noted != Status::Ok) TraceFailure(TraceCategory::Decoding);
    return Status::Ok;
}

Status DecodeSession::SetExternalBuffer(size_t index, uint64_t offset, VideoSurface* buffer) {
    if (!buffer || index >= externalBuffers_.size() || offset >= GetBufferBytes(*buffer)) {
        return Status::Failed;
    }
    externalBuffers_[index] = {static_cast<uint32_t>(offset), buffer};
    return Status::Ok;
}

Status DecodeSession::ConfigureIntermediateSurfaces(const Submitter::IntermediateRequest& request,
                                                    uint32_t& pitch) {
    return submitter_ ? submitter_->ConfigureIntermediateSurfaces(request, pitch) : Status::Failed;
}

void DecodeSession::ReleaseIntermediateSurfaces() {
    if (initialized_ && submitter_) submitter_->ReleaseIntermediateSurfaces();
}

/// Has no effect on pictures that are submitted: `SubmitPicture` marks these in any case.
Status DecodeSession::SetMarkDecoded(bool mark) {
    if (!submitter_) return Status::Failed;
    submitter_->SetMarkDecoded(mark);
    return Status::Ok;
}

/// Unlike `SetMarkDecoded`, fails without a decoder.
Status DecodeSession::SetHostNotify(bool notify) {
    if (!initialized_ || !submitter_) return Status::Failed;
    submitter_->SetHostNotify(notify);
    return Status::Ok;
}

}  // namespace mmd
