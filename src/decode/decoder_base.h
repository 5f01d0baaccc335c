#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>

#include "decode/coded_picture.h"
#include "decode/decode_buffer_ring.h"
#include "decode/decode_environment.h"
#include "decode/decode_message.h"
#include "decode/decode_output_converter.h"
#include "decode/decode_submission.h"
#include "decode/feedback_queue.h"
#include "decode/host_buffer.h"
#include "decode/status_history.h"
#include "services/status.h"

namespace mmd {

/// The codec's side of a decode stream: makes the messages to the engine from the buffers of the host, and
/// keeps what the engine reports. The session calls it from one thread at a time, for each picture
/// `BeginPicture`, `ExecuteBuffers` once or more, `EndPicture` and `BuildDecodeMessage`.
class DecoderBase {
public:
    DecoderBase(const DecodeEnvironment& environment, uint32_t width, uint32_t height);
    DecoderBase(const DecoderBase&) = delete;
    DecoderBase& operator=(const DecoderBase&) = delete;
    virtual ~DecoderBase() = default;

    /// Makes all buffers. After a failure none is left.
    Status Init();
    void ReleaseBuffers();
    bool IsInitialized() const { return initialized_; }

    /// Those that the engine's stream is made for.
    uint32_t GetWidth() const { return Stream().width; }
    uint32_t GetHeight() const { return Stream().height; }

    /// The messages carry a handle of the decoder's own until the session knows the engine's.
    void SetStreamHandle(uint32_t handle) { message_->SetStreamHandle(handle); }
    uint32_t StreamHandle() const { return message_->StreamHandle(); }
    /// Fill a submission with the message that opens the engine's stream, or closes it.
    Status BuildCreateMessage(DecodeSubmission& submission);
    Status BuildDestroyMessage(DecodeSubmission& submission);
    /// Returns once the engine has done what that message told it, unless it hangs.
    void AwaitStreamMessage();

    /// The stream must be closed and opened anew, with `Reconfigure` in between, before the picture ends.
    bool NeedsReset() const {
        return resetRequested_ || picture_.stream != kept_.stream || NeedsOtherMemory();
    }
    /// The same, whatever settings say: the engine must not keep protected pictures in plain memory.
    bool NeedsOtherMemory() const { return WritesProtected() != isProtected_; }
    /// Whether the engine can write pictures of this format.
    virtual bool Writes(SurfaceFormat format) const { return IsTwoPlane420(format); }
    /// Whether the picture fits into the memory of its target. No stream is reset for one that doesn't.
    virtual bool FitsInto(const VideoSurface& output) const = 0;
    /// Makes the engine's memory fit the stream as it is now. After a failure some of it is missing, so this
    /// must succeed before a message is built or a picture ends.
    virtual Status Reconfigure() = 0;

    virtual Status BeginPicture() = 0;
    virtual Status ExecuteBuffers(std::span<const HostBuffer> buffers) = 0;
    /// Writes the picture's message. `kPictureIncomplete`: the host sent too little, so there is nothing to
    /// submit.
    virtual Status EndPicture(VideoSurface& output) = 0;
    /// Fills a submission with that message and with all buffers that go along.
    virtual Status BuildDecodeMessage(DecodeSubmission& submission) = 0;
    /// The picture that ended last was not submitted after all.
    void WithdrawPicture() { feedback_.DropNewest(); }
    static constexpr Status kPictureIncomplete{3};

    /// The engine's reports feed a file of statistics. The flush adds those on the last pictures.
    void SetStatistics(DecodeStatsWriter* statistics) { feedback_.SetStatistics(statistics); }
    void FlushStatistics(DecodeStatsWriter& statistics) { feedback_.FlushStatistics(statistics); }

    /// Takes what the engine has reported so far.
    Status CollectFeedback();
    /// Whether `surface` can be decoded into; null asks whether the decoder takes another picture at all.
    Status QuerySurfaceBusy(const VideoSurface* surface, bool& reusable);
    /// The application's question about its last pictures; fails for codecs that report no status.
    Status ReadStatus(std::span<std::byte> out);

    /// The surface that the engine writes; null until the session has one.
    void SetOutputSurface(VideoSurface* surface) { outputSurface_ = surface; }
    /// The engine scales pictures down to this size, made even; 0 × 0 ends that.
    void SetScaledOutput(uint32_t width, uint32_t height);
    /// The size for scalers with coefficients; `NotSupported` without one.
    virtual Status SetScaledOutputSize(uint32_t /*width*/, uint32_t /*height*/) {
        return Status::NotSupported;
    }
    void SetExternalBufferAttached(bool attached) { externalBufferAttached_ = attached; }

    /// Whether pictures must be decoded into a surface of another format and then converted. The getters
    /// below tell what the conversion needs.
    virtual bool NeedsIntermediateOutput(const VideoSurface* /*renderTarget*/) { return false; }
    OutputConversion GetOutputConversionMode() const { return outputConversionMode_; }
    virtual SurfaceFormat GetOutputFormat() const;
    virtual PlaneRole GetOutputLines() const { return PlaneRole::Frame; }
    /// Crops that surface to the picture where the conversion would filter in samples from outside, which the
    /// engine hasn't written.
    virtual void FitOutput(VideoSurface& /*surface*/) const {}

protected:
    // What a codec provides.

    /// The message that pictures are sent with. Called at the start of `Init`.
    virtual std::unique_ptr<DecodeMessage> CreateMessage() const = 0;
    virtual DecodeMessage::Opening DescribeStream() const = 0;
    /// The last step of `Init`; the first of `ReleaseBuffers`, also after a failure.
    virtual Status AllocateCodecBuffers() = 0;
    virtual void ReleaseCodecBuffers() = 0;
    /// Whether samples of ten bits come out as eight, since the target has no room for more.
    bool NarrowsSamples() const { return GetOutputFormat() != SurfaceFormat::P010; }
    /// Tells the engine where the planes of the target lie.
    virtual void WriteTargetDescription(VideoSurface& target);

    /// Takes over what the codec has read in a picture's parameters.
    void TakePicture(const CodedPicture& picture);
    const CodedPicture& Picture() const { return picture_; }
    const StreamShape& Stream() const { return picture_.stream; }

    DecodeMessage::Form MessageForm() const;
    std::unique_ptr<DecodeMessage> MakeMessage(EngineCodec codec,
                                               std::initializer_list<DecodeMessage::Record> records) const {
        return std::make_unique<DecodeMessage>(MessageForm(), codec, records);
    }
    DecodeBufferRing::Kind RingKind() const;
    /// As the target is, so are the engine's own pictures.
    bool WritesProtected() const;
    /// The engine follows the latest picture. Whatever a picture tells is forgotten if this doesn't come.
    void KeepStream();
    /// Collects what the engine has reported and gets the buffers of the next picture's message and feedback
    /// ready. Waits for the engine when no more pictures may be under way.
    Status OpenPictureBuffers();

    const DecodeEnvironment environment_;
    uint32_t queueLength_ = 0;
    /// What the widths of targets are rounded up to; a codec may want more than the GPU asks for.
    uint32_t targetGranularity_ = 0;
    bool reportsStatus_ = true;            ///< the application can ask for the engine's reports
    bool resetsAfterErrors_ = true;        ///< a wrong report makes the engine's stream begin anew
    bool shortTargetDescription_ = false;  ///< for codecs that heed `DecodeFeature::ShortTargetDescription`
    OutputConversion outputConversionMode_ = OutputConversion::None;

    Ref<VideoSurface> outputSurface_;
    bool isProtected_ = false;  ///< the engine's memory for pictures is
    uint32_t outputWidth_ = 0;
    uint32_t outputHeight_ = 0;
    bool scaledOutput_ = false;
    bool externalBufferAttached_ = false;

    std::unique_ptr<DecodeMessage> message_;
    DecodeBufferRing messageRing_;
    FeedbackQueue feedback_;
    static constexpr uint32_t kTargetStep = 32;  ///< targets have memory for their last blocks, too
    static constexpr uint32_t kAuxBytes = 131072;
    OwnedSurface auxBuffer_;  ///< for the engine's own use, where it wants that
    bool resetRequested_ = false;

private:
    struct Kept {
        StreamShape stream;
        uint32_t granularity = 0;
    };

    Status AllocateBuffers();
    DecodeBufferRequest StreamMessageRequest() const;
    template <typename Write>
    Status FillStreamMessage(DecodeSubmission& submission, Write write);
    Status KeepReport(FeedbackQueue::Picture& picture, const PictureReport& report);
    /// Marks the stream for a reset where that helps; fails from the fourth in a row on.
    Status RecordError();

    bool initialized_ = false;
    CodedPicture picture_;  ///< the latest; before the first one only the stream's size is known
    Kept kept_;
    uint32_t errorCount_ = 0;
    bool hasReports_ = false;     ///< of the engine, since it was told of the stream
    OwnedSurface streamMessage_;  ///< for the messages that open and close the stream
    StatusHistory history_;
};

}  // namespace mmd
