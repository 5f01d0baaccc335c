#include "decode/decoder_base.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_target.h"
#include "gpu/surface_lock.h"
#include "platform/clock.h"

namespace mmd {
namespace {

/// Returns a number that no other stream has. Several may begin at the same time.
uint32_t NewStreamHandle() {
    static std::atomic<uint32_t> next = static_cast<uint32_t>(platform::Ticks());
    return next++;
}

}  // namespace

DecoderBase::DecoderBase(const DecodeEnvironment& environment, uint32_t width, uint32_t height)
    : environment_(environment),
      messageRing_(environment),
      feedback_(environment),
      picture_{.stream = {.width = width, .height = height}} {}

Status DecoderBase::Init() {
    if (initialized_) return Status::Ok;
    const Status status = AllocateBuffers();
    initialized_ = status == Status::Ok;
    if (!initialized_) ReleaseBuffers();
    return status;
}

/// Makes the message and the buffers that all codecs need, then the codec's own buffers.
Status DecoderBase::AllocateBuffers() {
    const DecodeCaps& caps = environment_.caps;
    const DecodeConfig& config = environment_.config;
    constexpr uint32_t kShortestQueue = 3;  // even if a setting wants less
    queueLength_ = std::max(config.numInputBuffers, kShortestQueue);
    // Keep only the stream's size: all else comes with the first picture.
    picture_ = {.stream = {.width = GetWidth(), .height = GetHeight()}};
    if (targetGranularity_ == 0) targetGranularity_ = caps.GetTargetGranularity();
    confirmed_ = {Stream(), targetGranularity_};

    message_ = CreateMessage();
    message_->SetStreamHandle(NewStreamHandle());

    const uint32_t messageBytes = message_->BufferBytes();
    const HeapType messageHeap = caps.Heaps().message;
    Status status = AllocateDecodeBuffer(environment_, StreamMessageRequest(), streamMessage_);
    if (status != Status::Ok) return status;
    if (caps.Has(DecodeFeature::AuxBuffer)) {
        status = AllocateDecodeBuffer(
            environment_, {.bytes = kAuxBytes, .heap = caps.Heaps().aux, .cpuUse = CpuUse::None}, auxBuffer_);
        if (status != Status::Ok) return status;
    }
    status = messageRing_.Create(RingKind(), queueLength_, {.bytes = messageBytes, .heap = messageHeap});
    if (status != Status::Ok) return status;
    status = feedback_.Create(queueLength_);
    if (status != Status::Ok) return status;
    return AllocateCodecBuffers();
}

void DecoderBase::ReleaseBuffers() {
    initialized_ = false;
    ReleaseCodecBuffers();
    messageRing_.Release();
    feedback_.Release();
    history_.Clear();
    auxBuffer_.reset();
    streamMessage_.reset();
}

DecodeBufferRing::Kind DecoderBase::RingKind() const {
    return environment_.config.disableRenaming ? DecodeBufferRing::Kind::RoundRobin
                                               : DecodeBufferRing::Kind::Renamed;
}

DecodeMessage::Form DecoderBase::MessageForm() const {
    return environment_.caps.Has(DecodeFeature::ItemMessage) ? DecodeMessage::Form::Items
                                                             : DecodeMessage::Form::Block;
}

DecodeBufferRequest DecoderBase::StreamMessageRequest() const {
    return {
        .bytes = message_->BufferBytes(), .heap = environment_.caps.Heaps().message, .cpuUse = CpuUse::Reads};
}

/// Makes another buffer for the stream's messages if the engine still uses the last one. The session waits
/// for each such message (`AwaitStreamMessage`), so the engine hangs then.
Status DecoderBase::ReplaceBusyStreamMessage() {
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    if (SurfaceLock(*streamMessage_, kTry).Result() == Status::Ok) return Status::Ok;
    OwnedSurface next;
    const Status status = AllocateDecodeBuffer(environment_, StreamMessageRequest(), next);
    if (status == Status::Ok) streamMessage_ = std::move(next);
    return status;
}

Status DecoderBase::BuildStreamMessage(DecodeSubmission& submission, bool opens) {
    if (opens) engineKnowsStream_ = false;
    if (!initialized_) return Status::Failed;
    if (const Status status = ReplaceBusyStreamMessage(); status != Status::Ok) return status;
    SurfaceLock lock(*streamMessage_, VideoSurface::kDoNotFlush);
    if (lock.Result() != Status::Ok) return lock.Result();
    const std::span<std::byte> buffer = lock.Bytes().first(message_->BufferBytes());
    if (opens) {
        message_->WriteCreate(buffer, DescribeStream());
    } else {
        message_->WriteDestroy(buffer);
    }
    if (const Status status = lock.Unlock(); status != Status::Ok) return status;
    submission = {};
    submission[DecodeBuffer::Message] = streamMessage_.get();
    submission[DecodeBuffer::Aux] = auxBuffer_.get();
    return Status::Ok;
}

void DecoderBase::AwaitStreamMessage() {
    if (LockDecodeBuffer(environment_, StreamMessageRequest(), streamMessage_) == Status::Ok)
        streamMessage_->Unlock();
}

void DecoderBase::TakePicture(const CodedPicture& picture) {
    targetGranularity_ = std::max(targetGranularity_, picture.granularity);
    picture_ = picture;
}

bool DecoderBase::WritesProtected() const { return outputSurface_ && outputSurface_->IsProtected(); }

void DecoderBase::ConfirmStream() {
    resetRequested_ = NeedsReset();  // remember it now: the next line makes equal what `NeedsReset` compares
    confirmed_ = {Stream(), targetGranularity_};
}

Status DecoderBase::CollectFeedback() {
    if (!initialized_) return Status::Failed;
    while (!feedback_.IsEmpty()) {
        if (environment_.config.Tosses(DecodeConfig::kFeedback)) {
            feedback_.DropOldest();
            continue;
        }
        FeedbackQueue::Picture picture;
        PictureReport report;
        if (feedback_.TakeOldest(/*wait=*/false, picture, report) != Status::Ok) break;
        // The picture has left the queue even if its report is wrong, or the stream could never continue.
        if (const Status status = KeepReport(picture, report); status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Adds the engine's report to the status history. If it isn't about this picture, counts an error instead.
Status DecoderBase::KeepReport(FeedbackQueue::Picture& picture, const PictureReport& report) {
    PictureStatus& status = picture.status;
    // If the number is 0, the engine hasn't written the report. That may happen once. But if the last report
    // was wrong, too, assume that the engine doesn't know the stream.
    engineKnowsStream_ = report.feedbackNumber != 0 || (engineKnowsStream_ && errorCount_ == 0);
    const bool hasStatus = status.bytes != 0;
    if (hasStatus) {
        if (!status.IsAbout(report)) return RecordError();
        status.Add(report);
        history_.Push(status);
    }
    errorCount_ = 0;
    return Status::Ok;
}

/// Counts a wrong report. Fails after more than `kMostErrors` in a row. Requests a reset if the codec wants
/// that, or if the engine seems not to know the stream, as the host may have dropped the message that opens
/// the stream, or reset the GPU.
Status DecoderBase::RecordError() {
    constexpr uint32_t kMostErrors = 3;
    if (resetsAfterErrors_ || !engineKnowsStream_) resetRequested_ = true;
    if (errorCount_ >= kMostErrors) return Status::Failed;
    ++errorCount_;
    return Status::Ok;
}

Status DecoderBase::OpenPictureBuffers() {
    // Undo what a picture has changed that didn't end.
    picture_.stream = confirmed_.stream;
    targetGranularity_ = confirmed_.granularity;
    if (const Status status = CollectFeedback(); status != Status::Ok) return status;
    if (feedback_.IsFull()) {
        // The next picture needs the buffer of the oldest one, so wait until the engine has reported there.
        FeedbackQueue::Picture picture;
        PictureReport report;
        Status status = feedback_.TakeOldest(/*wait=*/true, picture, report);
        if (status == Status::Busy) return status;  // the engine hangs, but may report later
        if (status == Status::Ok) {
            status = KeepReport(picture, report);
            if (status != Status::Ok) return status;
        } else {
            feedback_.DropOldest();  // the wait timed out: do without the report
        }
    }
    if (const Status status = messageRing_.Open(); status != Status::Ok) return status;
    return feedback_.Open();
}

Status DecoderBase::QuerySurfaceBusy(const VideoSurface* surface, bool& reusable) {
    if (const Status status = CollectFeedback(); status != Status::Ok) return status;
    reusable = !feedback_.IsFull() && !(surface && feedback_.HoldsTarget(surface->GetTicket()));
    return Status::Ok;
}

Status DecoderBase::ReadStatus(std::span<std::byte> out) {
    if (!reportsStatus_) return Status::Failed;
    if (const Status status = CollectFeedback(); status != Status::Ok) return status;
    history_.Take(out);
    return Status::Ok;
}

void DecoderBase::SetScaledOutput(uint32_t width, uint32_t height) {
    outputWidth_ = width & ~1u;
    outputHeight_ = height & ~1u;
    scaledOutput_ = outputWidth_ != 0 && outputHeight_ != 0;
}

SurfaceFormat DecoderBase::GetOutputFormat() const {
    return outputSurface_ ? outputSurface_->GetFormat() : SurfaceFormat::Invalid;
}

void DecoderBase::WriteTargetDescription(VideoSurface& target) {
    mmd::WriteTargetDescription(environment_, target, shortTargetDescription_, *message_);
}

}  // namespace mmd
