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

/// Decodes one stream with the GPU's engine. Owns the codec's decoder, which turns the application's buffers
/// into messages, and the submitter, which sends these. Opens, closes and resets the engine's stream, and
/// converts pictures that the engine can't write into their targets. One thread at a time uses it.
class DecodeSession {
public:
    using FindDecoder = DecoderCreator (*)(CodecFlag codec);

    /// Tests have another `findDecoder`.
    explicit DecodeSession(const DecodeEnvironment& environment,
                           FindDecoder findDecoder = FindDecoderCreator);
    DecodeSession(const DecodeSession&) = delete;
    DecodeSession& operator=(const DecodeSession&) = delete;
    ~DecodeSession();

    /// Makes the submitter. The first step; `CreateDecoder` is the second.
    Status CreateSubmitter(const DecodeStreamInfo& info);
    /// Makes the decoder and opens the engine's stream, or has the first picture open it if `delayedStart` or
    /// a setting wants that. A failure releases everything; with `delayedStart`, the caller calls `Destroy`.
    Status CreateDecoder(const DecodeStreamInfo& info, bool delayedStart = false);
    /// Closes the stream and releases everything, so that both can be made again. The destructor doesn't.
    void Destroy();
    /// Whether there is a decoder. Without one, the functions below fail.
    bool IsInitialized() const { return initialized_; }
    /// The engine that decodes the stream.
    EngineKind GetEngine() const;

    // For each picture, in this order.

    /// Sets the application's surface for the picture; null removes it.
    void SetRenderTarget(VideoSurface* surface);
    /// Begins a picture. If the last one hasn't ended, its buffers are forgotten.
    void BeginFrame();
    /// Whether a picture has begun and not yet ended.
    bool HasFrame() const { return framesBegun_ != 0; }
    /// Takes some or all buffers of the picture.
    Status Execute(std::span<const HostBuffer> buffers);
    /// Submits the picture. Succeeds, too, if there were no buffers, and so nothing to submit.
    Status EndFrame();
    /// Counts the picture, and dumps it if a setting wants that.
    void CompleteFrame();
    /// How the last picture ended: `Ok` if it was submitted, `kNothingSubmitted`, or an error.
    Status GetLastResult() const { return lastResult_; }
    static constexpr Status kNothingSubmitted{2};
    /// Whether the engine writes another surface than the target: then call `ConvertOutput` after submission.
    bool NeedsOutputConversion() const { return outputSurface_ != renderTarget_; }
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
    /// Sets `reusable` if `surface` can be decoded into. With null: if the decoder takes another picture.
    Status QuerySurfaceBusy(const VideoSurface* surface, bool& reusable);

    /// Has the engine scale or convert later pictures to this description. The stream's own one ends that.
    Status SetVideoDescription(const PictureDescription& description);
    /// The number of buffers that an application can set for the engine. Only the first one is ever used.
    static constexpr size_t kExternalBuffers = 4;
    /// Lets the engine use `buffer` from `offset` on, which must lie in the buffer, with each later picture.
    Status SetExternalBuffer(size_t index, uint64_t offset, VideoSurface* buffer);
    void ClearExternalBuffers() { externalBuffers_ = {}; }

    // For the submitter: requests for CPU copies, and whether to mark targets as decoded and tell the host.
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
    Status SendCreateMessage();
    Status SendDestroyMessage();
    Status SendRefusedWork();
    Status SubmitStreamMessage(const DecodeSubmission& submission, bool creates);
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
    uint32_t streamHandle_ = 0;  ///< by which the host knows the stream; 0: the decoder's handle is used
    bool initialized_ = false;
    bool createSent_ = false;    ///< the engine's stream is open
    bool resetPending_ = false;  ///< the stream was closed for a reset, but couldn't be opened again yet

    // The host may destroy these surfaces at any time; the references are null then.
    Ref<VideoSurface> renderTarget_;   ///< see `SetRenderTarget`
    Ref<VideoSurface> outputSurface_;  ///< see `GetOutputSurface`
    DecodeOutputConverter outputConverter_;
    uint32_t framesBegun_ = 0;        ///< and not yet ended
    bool pictureBegun_ = false;       ///< `DecoderBase::BeginPicture` has succeeded for the present picture
    bool pictureHasBuffers_ = false;  ///< so there is something to submit
    uint32_t pictureNumber_ = 0;      ///< of pictures that were completed
    Status lastResult_ = kNothingSubmitted;
    std::array<ExternalBuffer, kExternalBuffers> externalBuffers_;
};

}  // namespace mmd
