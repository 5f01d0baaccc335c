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

/// Makes the messages that tell the decode engine what to do with a stream, from the buffers that an
/// application sends, and keeps what the engine reports. There is a derived class for each codec.
///
/// `DecodeSession` owns a decoder, and submits its messages. For each picture, it calls `BeginPicture`,
/// `ExecuteBuffers` once or more, `EndPicture` and `BuildDecodeMessage`. Only one thread at a time may call.
///
/// A picture can change the stream, such as its size. `TakePicture` takes these changes over, and
/// `ConfirmStream` keeps them once the picture has ended. If it never ends, the next picture undoes them.
class DecoderBase {
public:
    DecoderBase(const DecodeEnvironment& environment, uint32_t width, uint32_t height);
    DecoderBase(const DecoderBase&) = delete;
    DecoderBase& operator=(const DecoderBase&) = delete;
    virtual ~DecoderBase() = default;

    /// Makes all buffers. If that fails, releases those that it has made.
    Status Init();
    void ReleaseBuffers();
    bool IsInitialized() const { return initialized_; }

    /// The size of the pictures that the engine's stream is made for.
    uint32_t GetWidth() const { return Stream().width; }
    uint32_t GetHeight() const { return Stream().height; }

    /// The engine's number for the stream. The decoder chooses one, unless the session sets the host's.
    void SetStreamHandle(uint32_t handle) { message_->SetStreamHandle(handle); }
    uint32_t StreamHandle() const { return message_->StreamHandle(); }
    // Fill `submission` with the message that opens the engine's stream, or closes it.
    Status BuildCreateMessage(DecodeSubmission& submission) { return BuildStreamMessage(submission, true); }
    Status BuildDestroyMessage(DecodeSubmission& submission) { return BuildStreamMessage(submission, false); }
    /// Waits until the engine has executed such a message. Gives up if the engine hangs.
    void AwaitStreamMessage();

    /// Whether the stream has to be reset before `EndPicture`: closed, and opened again after `Reconfigure`.
    bool NeedsReset() const {
        return resetRequested_ || picture_.stream != confirmed_.stream || NeedsOtherMemory();
    }
    /// Whether a reset is necessary even if settings forbid resets: the engine's memory for references has to
    /// be protected if the target is, and only then.
    bool NeedsOtherMemory() const { return WritesProtected() != isProtected_; }
    /// Whether the engine can write pictures in this format.
    virtual bool Writes(SurfaceFormat format) const { return IsTwoPlane420(format); }
    /// Whether the picture fits into the memory of its target. If not, `EndPicture` fails.
    virtual bool FitsInto(const VideoSurface& output) const = 0;
    /// Makes memory for the engine that suits the stream as the present picture has it. If that fails, call
    /// it again before any other message is made, as some of the memory is missing.
    virtual Status Reconfigure() = 0;

    /// Opens the buffers for a new picture.
    virtual Status BeginPicture() = 0;
    /// Takes buffers that the application sends for the picture.
    virtual Status ExecuteBuffers(std::span<const HostBuffer> buffers) = 0;
    /// Writes the picture's message. Returns `kPictureIncomplete` if the application has sent too little.
    virtual Status EndPicture(VideoSurface& output) = 0;
    /// Fills `submission` with the picture's message, and with all buffers that go with it.
    virtual Status BuildDecodeMessage(DecodeSubmission& submission) = 0;
    /// Stops waiting for the engine's report on the picture that ended last, as the engine didn't get it.
    void WithdrawPicture() { feedback_.DropNewest(); }
    static constexpr Status kPictureIncomplete{3};

    /// Passes all later reports of the engine on to `statistics`; null ends that.
    void SetStatistics(DecodeStatsWriter* statistics) { feedback_.SetStatistics(statistics); }
    /// Waits for the reports on pictures that are still being decoded, and passes them on to `statistics`.
    void FlushStatistics(DecodeStatsWriter& statistics) { feedback_.FlushStatistics(statistics); }

    /// Takes the reports on all pictures that the engine has decoded so far. Never waits.
    Status CollectFeedback();
    /// Sets `reusable` if `surface` can be decoded into: the engine isn't writing it, and the decoder takes
    /// another picture. With null, only the latter counts.
    Status QuerySurfaceBusy(const VideoSurface* surface, bool& reusable);
    /// Writes the status of the last pictures into `out`. Fails for codecs that have none.
    Status ReadStatus(std::span<std::byte> out);

    /// The surface that the engine writes: the target, or one to convert from. May be null between pictures.
    void SetOutputSurface(VideoSurface* surface) { outputSurface_ = surface; }
    /// Has the engine scale pictures to this size, rounded down to even numbers; 0 x 0 ends that.
    void SetScaledOutput(uint32_t width, uint32_t height);
    /// Prepares filters for scaling to this size. Returns `NotSupported` if the engine has its own filters.
    virtual Status PrepareScaler(uint32_t /*width*/, uint32_t /*height*/) { return Status::NotSupported; }
    /// Says whether the application gives the engine a buffer of its own with the picture, as the message
    /// tells that (`DecodeBuffer::External`).
    void SetExternalBufferAttached(bool attached) { externalBufferAttached_ = attached; }

    /// Whether pictures for `renderTarget` must be decoded into another surface first, and then converted.
    virtual bool NeedsIntermediateOutput(const VideoSurface* /*renderTarget*/) { return false; }
    OutputConversion GetOutputConversionMode() const { return outputConversionMode_; }
    /// The format that the engine writes.
    virtual SurfaceFormat GetOutputFormat() const;
    /// Whether the picture fills the lines of a frame, or those of one field.
    virtual PlaneRole GetOutputLines() const { return PlaneRole::Frame; }
    /// Crops `surface`, from which a picture is converted, to what the engine has written there. The filters
    /// of the conversion would read beyond that otherwise.
    virtual void FitOutput(VideoSurface& /*surface*/) const {}

protected:
    // These are for codecs to implement.

    /// Makes the message with the records that the codec's pictures need. The first step of `Init`.
    virtual std::unique_ptr<DecodeMessage> CreateMessage() const = 0;
    /// Returns the contents of the message that opens the engine's stream.
    virtual DecodeMessage::Opening DescribeStream() const = 0;
    /// Makes the codec's own buffers. The last step of `Init`.
    virtual Status AllocateCodecBuffers() = 0;
    /// The first step of `ReleaseBuffers`, also after `AllocateCodecBuffers` has failed.
    virtual void ReleaseCodecBuffers() = 0;
    /// Writes into the message where the planes of the target lie.
    virtual void WriteTargetDescription(VideoSurface& target);

    // These are for codecs to use.

    /// Whether the engine has to convert ten-bit samples to eight bits, as the target has no more.
    bool NarrowsSamples() const { return GetOutputFormat() != SurfaceFormat::P010; }
    /// Makes `picture`, which the codec has read in the application's parameters, the present one.
    void TakePicture(const CodedPicture& picture);
    const CodedPicture& Picture() const { return picture_; }
    const StreamShape& Stream() const { return picture_.stream; }

    /// The form of message that the GPU's engine reads.
    DecodeMessage::Form MessageForm() const;
    std::unique_ptr<DecodeMessage> MakeMessage(EngineCodec codec,
                                               std::initializer_list<DecodeMessage::Record> records) const {
        return std::make_unique<DecodeMessage>(MessageForm(), codec, records);
    }
    /// The kind for all of the decoder's rings of buffers. A setting chooses it.
    DecodeBufferRing::Kind RingKind() const;
    /// Whether the target is protected.
    bool WritesProtected() const;
    /// Keeps the `StreamShape` of the present picture for later ones. Call it when the picture has ended.
    void ConfirmStream();
    /// Opens buffers for the next picture's message and report. Waits if `queueLength_` pictures are pending.
    Status OpenPictureBuffers();

    const DecodeEnvironment environment_;
    uint32_t queueLength_ = 0;  ///< the most pictures that are decoded at a time
    /// The engine expects widths of targets to be rounded up to a multiple of this. Some codecs need a larger
    /// one than the GPU's (`DecodeCaps::GetTargetGranularity`).
    uint32_t targetGranularity_ = 0;
    // A codec's constructor may change these.
    bool reportsStatus_ = true;            ///< the application can ask for the status of pictures
    bool resetsAfterErrors_ = true;        ///< a report on another picture than expected resets the stream
    bool shortTargetDescription_ = false;  ///< messages leave out one value about tiled targets
    OutputConversion outputConversionMode_ = OutputConversion::None;  ///< see `NeedsIntermediateOutput`

    Ref<VideoSurface> outputSurface_;  ///< see `SetOutputSurface`
    bool isProtected_ = false;         ///< the engine's memory for references is protected
    // See `SetScaledOutput`.
    uint32_t outputWidth_ = 0;
    uint32_t outputHeight_ = 0;
    bool scaledOutput_ = false;
    bool externalBufferAttached_ = false;  ///< see `SetExternalBufferAttached`

    std::unique_ptr<DecodeMessage> message_;  ///< makes all messages, and keeps the present picture's
    DecodeBufferRing messageRing_;            ///< buffers with the messages of pictures
    FeedbackQueue feedback_;                  ///< pictures that the engine hasn't reported on yet
    /// Targets have memory for sizes that are rounded up to a multiple of this, in both directions.
    static constexpr uint32_t kTargetStep = 32;
    static constexpr uint32_t kAuxBytes = 131072;
    OwnedSurface auxBuffer_;       ///< for the engine's own use; null on GPUs that don't need it
    bool resetRequested_ = false;  ///< see `NeedsReset`

private:
    struct ConfirmedStream {
        StreamShape stream;
        uint32_t granularity = 0;  ///< `targetGranularity_`
    };

    Status AllocateBuffers();
    DecodeBufferRequest StreamMessageRequest() const;
    Status ReplaceBusyStreamMessage();
    Status BuildStreamMessage(DecodeSubmission& submission, bool opens);
    Status KeepReport(FeedbackQueue::Picture& picture, const PictureReport& report);
    Status RecordError();

    bool initialized_ = false;
    CodedPicture picture_;            ///< the latest; before the first one only the stream's size is set
    ConfirmedStream confirmed_;       ///< as of the last picture that ended
    uint32_t errorCount_ = 0;         ///< reports in a row that were wrong
    bool engineKnowsStream_ = false;  ///< it has reported on this stream since it was opened
    OwnedSurface streamMessage_;      ///< for the messages that open and close the stream
    StatusHistory history_;           ///< for `ReadStatus`
};

}  // namespace mmd
