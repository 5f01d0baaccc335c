#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "decode/codecs/decoder_factory.h"
#include "decode/decode_dumper.h"
#include "decode/decode_environment.h"
#include "decode/decode_output_converter.h"
#include "decode/host_buffer.h"
#include "decode/submitter.h"
#include "gpu/codec_flag.h"
#include "gpu/decode_stream_info.h"
#include "module/gpu_job_context.h"
#include "services/status.h"

namespace mmd {

class DecodeStatsWriter;
class DecoderBase;
class FrameRateTracker;
class VideoSurface;
struct PictureDescription;

/// One stream of pictures on its way through the GPU's decode engine: owns the codec's decoder and the
/// submitter, and leads each picture from the host's buffers to the submission. One thread at a time uses it.
class DecodeSession {
public:
    using FindDecoder = DecoderCreator (*)(CodecFlag codec);

    explicit DecodeSession(const DecodeEnvironment& environment,
                           FindDecoder findDecoder = FindDecoderCreator);
    DecodeSession(const DecodeSession&) = delete;
    DecodeSession& operator=(const DecodeSession&) = delete;
    ~DecodeSession();

    /// First this, which opens the engine's stream, then the decoder. With `delayedStart` the engine hears of
    /// the decoder only with the first picture.
    Status CreateSubmitter(const DecodeStreamInfo& info);
    Status CreateDecoder(const DecodeStreamInfo& info, bool delayedStart = false);
    /// Closes and releases everything; the session can be created anew. Must come before the destructor.
    void Destroy();
    /// The decoder is there. Without it all of the following fail.
    bool IsInitialized() const { return initialized_; }
    /// The engine that decodes the stream.
    EngineKind GetEngine() const;

    // For each picture, in this order.

    /// Null takes the target away.
    void SetRenderTarget(VideoSurface* surface);
    /// What was executed of a picture that never ended is forgotten.
    void BeginFrame();
    /// Whether a picture has begun and not yet ended.
    bool HasFrame() const { return framesBegun_ != 0; }
    /// Once or more.
    Status Execute(std::span<const HostBuffer> buffers);
    /// Submits the picture. A picture without buffers succeeds with nothing to submit.
    Status EndFrame();
    void CompleteFrame();
    /// How the last picture ended: `Ok` when it was submitted.
    Status GetLastResult() const { return lastResult_; }
    static constexpr Status kNothingSubmitted{2};
    /// The picture lies in a surface of the session's, from where `ConvertOutput` brings it into the target.
    bool NeedsOutputConversion() const { return outputSurface_ != renderTarget_; }
    Status ConvertOutput();

    uint32_t GetPictureNumber() const { return pictureNumber_; }
    /// Those of the decoder, 0 without one.
    uint32_t GetWidth() const;
    uint32_t GetHeight() const;
    VideoSurface* GetRenderTarget() const { return renderTarget_.Get(); }
    /// The surface that the engine writes.
    VideoSurface* GetOutputSurface() const { return outputSurface_.Get(); }

    /// Fills `out` with the engine's reports on the last pictures.
    Status ReadStatus(std::span<std::byte> out);
    /// Whether the engine is done with a surface, so that it can be decoded into.
    Status QuerySurfaceBusy(const VideoSurface* surface, bool& reusable);

    /// The engine scales or converts the pictures to come; the stream's own description ends that.
    Status SetVideoDescription(const PictureDescription& description);
    /// Buffers that an application has for the engine. The first one goes with each picture.
    static constexpr size_t kExternalBuffers = 4;
    /// The engine works in it from `offset` on, which must lie in the buffer.
    Status SetExternalBuffer(size_t index, uint64_t offset, VideoSurface* buffer);
    void ClearExternalBuffers() { externalBuffers_ = {}; }

    // As in `Submitter`.
    Status ConfigureIntermediateSurfaces(const Submitter::IntermediateRequest& request, uint32_t& pitch);
    void ReleaseIntermediateSurfaces();
    Status SetMarkDecoded(bool mark);
    Status SetHostNotify(bool notify);

private:
    struct ExternalBuffer {
        uint32_t offset = 0;
        Ref<VideoSurface> buffer;
    };

    bool UsesJpegEngine() const;
    void StartStatistics();
    void FinishStatistics();
    /// The messages that open and close the engine's stream.
    Status SendCreateMessage();
    Status SendDestroyMessage();
    Status SendHeldBack();
    Status SubmitStreamMessage(const DecodeSubmission& submission, bool creates);
    /// Neither the submitter nor the tests' cuts keep messages from the engine.
    bool Submits() const;

    void SetOutput(VideoSurface* surface);
    Status ChooseOutput();
    Status FinishPicture();
    Status ResetStream();
    Status SubmitPicture();

    const DecodeEnvironment environment_;
    FrameRateTracker& frameRate_;
    const FindDecoder findDecoder_;

    DecodeStreamInfo info_;
    std::unique_ptr<Submitter> submitter_;
    std::unique_ptr<DecoderBase> decoder_;
    std::unique_ptr<DecodeStatsWriter> statistics_;  ///< null unless a setting asks for it
    DecodeDumper dumper_;
    uint32_t streamHandle_ = 0;  ///< the engine's; 0 where the decoder's own counts
    bool initialized_ = false;
    bool createSent_ = false;    ///< the engine knows the stream
    bool resetPending_ = false;  ///< the stream is closed, and still lacks memory to be opened anew

    // The host may destroy them at any time.
    Ref<VideoSurface> renderTarget_;
    Ref<VideoSurface> outputSurface_;
    DecodeOutputConverter outputConverter_;
    uint32_t framesBegun_ = 0;
    bool pictureBegun_ = false;       ///< for the decoder
    bool pictureHasBuffers_ = false;  ///< so there is something to submit
    uint32_t pictureNumber_ = 0;
    Status lastResult_ = kNothingSubmitted;
    std::array<ExternalBuffer, kExternalBuffers> externalBuffers_;
};

}  // namespace mmd
