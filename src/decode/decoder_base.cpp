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

/// Several streams may begin at the same time.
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
    if (status == Status::Ok) {
        initialized_ = true;
    } else {
        ReleaseBuffers();
    }
    return status;
}

Status DecoderBase::AllocateBuffers() {
    const DecodeCaps& caps = environment_.caps;
    const DecodeConfig& config = environment_.config;
    constexpr uint32_t kShortestQueue = 3;
    queueLength_ = std::max(config.numInputBuffers, kShortestQueue);
    picture_ = {.stream = {.width = GetWidth(), .height = GetHeight()}};
    if (targetGranularity_ == 0) targetGranularity_ = caps.GetTargetGranularity();
    kept_ = {Stream(), targetGranularity_};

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
    return environment_.config.disableRenaming ? DecodeBufferRing::Kind::Distinct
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

template <typename Write>
Status DecoderBase::FillStreamMessage(DecodeSubmission& submission, Write write) {
    if (!initialized_) return Status::Failed;
    constexpr uint32_t kTry = VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
    // An engine that hangs has yet to read the last one.
    if (SurfaceLock(*streamMessage_, kTry).Result() != Status::Ok) {
        OwnedSurface next;
        const Status status = AllocateDecodeBuffer(environment_, StreamMessageRequest(), next);
        if (status != Status::Ok) return status;
        streamMessage_ = std::move(next);
    }
    SurfaceLock lock(*streamMessage_, VideoSurface::kDoNotFlush);
    if (lock.Result() != Status::Ok) return lock.Result();
    write(lock.Bytes().first(message_->BufferBytes()));
    if (const Status status = lock.Unlock(); status != Status::Ok) return status;
    submission = {};
    submission[DecodeBuffer::Message] = streamMessage_.get();
    submission[DecodeBuffer::Aux] = auxBuffer_.get();
    return Status::Ok;
}

Status DecoderBase::BuildCreateMessage(DecodeSubmission& submission) {
    hasReports_ = false;
    return FillStreamMessage(
        submission, [this](std::span<std::byte> buffer) { message_->WriteCreate(buffer, DescribeStream()); });
}

Status DecoderBase::BuildDestroyMessage(DecodeSubmission& submission) {
    return FillStreamMessage(submission,
                             [this](std::span<std::byte> buffer) { message_->WriteDestroy(buffer); });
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

void DecoderBase::KeepStream() {
    resetRequested_ = NeedsReset();
    kept_ = {Stream(), targetGranularity_};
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
        if (feedback_.TakeOldest(false, picture, report) != Status::Ok) break;
        // A wrong report is gone, too, or the stream would never get past it.
        if (const Status status = KeepReport(picture, report); status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status DecoderBase::KeepReport(FeedbackQueue::Picture& picture, const PictureReport& report) {
    PictureStatus& status = picture.status;
    // An engine that says nothing of two pictures in a row has forgotten the stream.
    hasReports_ = report.feedbackNumber != 0 || (hasReports_ && errorCount_ == 0);
    if (status.bytes != 0) {
        if (!status.IsAbout(report)) return RecordError();
        status.Add(report);
        history_.Push(status);
    }
    errorCount_ = 0;
    return Status::Ok;
}

Status DecoderBase::RecordError() {
    constexpr uint32_t kMostErrors = 3;
    // A host may have dropped the stream's start without a word, or reset the GPU, and that more than once.
    if (resetsAfterErrors_ || !hasReports_) resetRequested_ = true;
    if (errorCount_ >= kMostErrors) return Status::Failed;
    ++errorCount_;
    return Status::Ok;
}

Status DecoderBase::OpenPictureBuffers() {
    picture_.stream = kept_.stream;
    targetGranularity_ = kept_.granularity;
    if (const Status status = CollectFeedback(); status != Status::Ok) return status;
    if (feedback_.IsFull()) {
        // The next buffer is the oldest picture's.
        FeedbackQueue::Picture picture;
        PictureReport report;
        Status status = feedback_.TakeOldest(true, picture, report);
        if (status == Status::Busy) return status;  // the engine hangs, and may still report
        if (status == Status::Ok) {
            status = KeepReport(picture, report);
            if (status != Status::Ok) return status;
        } else {
            feedback_.DropOldest();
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
