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

struct DecodeSubmission;
class DecodeStatsWriter;
class DecoderBase;
class FrameRateTracker;
class VideoSurface;

/// Decodes one stream with the GPU's engine. Owns the codec's decoder, which turns the application's buffers
/// into messages, and the submitter, which submits these to the engine. Opens, closes and resets the engine's
/// stream, and converts pictures that the engine can't write into their targets. Only one thread at a time
/// may call it.
class DecodeSession {
public:
    using FindDecoder = DecoderCreator (*)(CodecFlag codec);

    /// Tests have another `findDecoder`.
    explicit DecodeSession(const DecodeEnvironment& environment,
                           FindDecoder findDecoder = FindDecoderCreator);
    DecodeSession(const DecodeSession&) = delete;
    DecodeSession& operator=(const DecodeSession&) = delete;
    ~DecodeSession();

    /// Makes the submitter. Call it first, then `CreateDecoder`.
    Status CreateSubmitter(const DecodeStreamInfo& info);
    /// Makes the decoder, and opens the engine's stream. With `opensStreamLater`, here or in `DecodeConfig`,
    /// the first picture opens the stream. After a failure, call `Destroy`, as the submitter may be left.
    Status CreateDecoder(const DecodeStreamInfo& info, bool opensStreamLater = false);
    /// Closes the stream, and releases decoder and submitter, so that new ones can be made. Must be called
    /// before the destructor.
    void Destroy();
    /// Whether `CreateDecoder` has succeeded. If not, the functions below fail.
    bool IsInitialized() const { return initialized_; }
    /// The engine that decodes the stream.
    EngineKind GetEngine() const;

    // For each picture, in this order.

    /// Sets the application's surface for the picture; null removes it.
    void SetRenderTarget(VideoSurface* surface);
    /// Begins a picture. If the last one hasn't ended, the buffers sent for it are dropped.
    void BeginFrame();
    /// Whether a picture has begun and not yet ended.
    bool HasFrame() const { return framesBegun_ != 0; }
    /// Takes some or all buffers of the picture.
    Status Execute(std::span<const HostBuffer> buffers);
    /// Submits the picture. If it got no buffers, does nothing, and succeeds.
    Status EndFrame();
    /// Counts the picture (`GetPictureNumber`), and dumps it if a setting wants that.
    void CompleteFrame();
    /// How the last picture ended: `Ok` if it was submitted, `kNothingSubmitted`, or an error.
    Status GetLastResult() const { return lastResult_; }
    static constexpr Status kNothingSubmitted{2};  ///< isn't `Status::Busy`, though it has the same number
    /// Whether the engine writes another surface than the target. If so, `ConvertOutput` follows `EndFrame`.
    bool NeedsOutputConversion() const { return outputSurface_ != renderTarget_; }
    /// Draws the picture from that surface into the target.
    Status ConvertOutput();

    uint32_t GetPictureNumber() const { return pictureNumber_; }
    /// The size of the stream's pictures; 0 without a decoder.
    uint32_t GetWidth() const;
    uint32_t GetHeight() const;
    VideoSurface* GetRenderTarget() const { return renderTarget_.Get(); }
    /// The surface that the engine writes.
    VideoSurface* GetOutputSurface() const { return outputSurface_.Get(); }

    /// Fills `out` with the status of the last pictures, in the codec's records (`HostH264Status`, ...).
    Status ReadStatus(std::span<std::byte> out);
    /// See `DecoderBase::QuerySurfaceBusy`.
    Status QuerySurfaceBusy(const VideoSurface* surface, bool& reusable);

    /// Has the engine scale or convert later pictures to this size and format. Those that the stream was
    /// created with end that.
    Status SetVideoDescription(const PictureDescription& description);
    /// The number of buffers that Direct3D 11 applications can send for the engine with each picture. Only
    /// the first one is used.
    static constexpr size_t kExternalBuffers = 4;
    /// Gives the engine `buffer` with each later picture. The engine uses it from `offset` on, in bytes.
    Status SetExternalBuffer(size_t index, uint64_t offset, VideoSurface* buffer);
    void ClearExternalBuffers() { externalBuffers_ = {}; }

    // These pass their arguments on to the submitter: see `Submitter`.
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
    Status OpenStream() { return SendStreamMessage(/*opens=*/true); }
    Status CloseStream() { return SendStreamMessage(/*opens=*/false); }
    Status SendStreamMessage(bool opens);
    Status RegisterStream();
    bool Submits() const;

    void SetOutput(VideoSurface* surface);
    Status ChooseOutput();
    Status FinishPicture();
    Status ResetStream();
    Status SubmitPicture();
    Status Send(DecodeSubmission& submission);

    const DecodeEnvironment environment_;
    FrameRateTracker& frameRate_;
    const FindDecoder findDecoder_;

    DecodeStreamInfo info_;  ///< the stream that the decoder was created for
    std::unique_ptr<Submitter> submitter_;
    std::unique_ptr<DecoderBase> decoder_;
    std::unique_ptr<DecodeStatsWriter> statistics_;  ///< null unless a setting asks for it
    DecodeDumper dumper_;        ///< writes what the engine reads and writes to files, for debugging
    uint32_t streamHandle_ = 0;  ///< the host's number for the stream; 0: the decoder has chosen one
    bool initialized_ = false;
    bool isStreamOpen_ = false;  ///< the engine has got the message that opens the stream
    bool resetPending_ = false;  ///< the stream was closed for a reset, but couldn't be opened again yet

    // The host may destroy these surfaces at any time; the references are null then.
    Ref<VideoSurface> renderTarget_;   ///< see `SetRenderTarget`
    Ref<VideoSurface> outputSurface_;  ///< see `GetOutputSurface`
    DecodeOutputConverter outputConverter_;
    uint32_t framesBegun_ = 0;        ///< calls of `BeginFrame` that `EndFrame` hasn't matched yet
    bool pictureBegun_ = false;       ///< `DecoderBase::BeginPicture` has succeeded for the present picture
    bool pictureHasBuffers_ = false;  ///< so there is something to submit
    uint32_t pictureNumber_ = 0;      ///< calls of `CompleteFrame` so far
    Status lastResult_ = kNothingSubmitted;
    std::array<ExternalBuffer, kExternalBuffers> externalBuffers_;
};

}  // namespace mmd
