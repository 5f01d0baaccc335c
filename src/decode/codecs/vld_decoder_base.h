#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "decode/codecs/output_depth.h"
#include "decode/codecs/picture_data.h"
#include "decode/codecs/scaler_coefficients.h"
#include "decode/decoder_base.h"
#include "decode/internal_targets.h"

namespace mmd {

/// Base of decoders that give the engine a bitstream for variable-length decoding (VLD). For each picture it
///
/// 1. has the codec read the picture parameters and matrices that the application sends (`ExecuteBuffers`),
/// 2. copies the codec's slices into a GPU buffer,
/// 3. writes the message that tells the engine what to decode (`EndPicture`): the fields that all codecs
///    have, while the codec adds its own record,
/// 4. lists the message and all buffers that belong to it for the submitter (`BuildDecodeMessage`).
///
/// A codec says in its constructor which buffers it needs, and supplies the virtual functions below.
class VldDecoderBase : public DecoderBase {
public:
    VldDecoderBase(const DecodeEnvironment& environment, EngineCodec codec, uint32_t width, uint32_t height);

    Status Reconfigure() final;
    Status BeginPicture() final;
    Status ExecuteBuffers(std::span<const HostBuffer> buffers) final;
    bool FitsInto(const VideoSurface& output) const final;
    Status EndPicture(VideoSurface& output) final;
    Status BuildDecodeMessage(DecodeSubmission& submission) final;
    Status PrepareScaler(uint32_t width, uint32_t height) final;

protected:
    // What a codec provides.

    /// Reads parameters into the codec's record. If invalid, changes and returns nothing: the call fails.
    virtual std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) = 0;
    /// Takes matrices and other buffers that only some codecs have. A failure fails the application's call.
    virtual Status ProcessCodecBuffer(const HostBuffer& /*buffer*/) { return Status::Failed; }
    /// Finds the slices in a bitstream buffer and passes them to `AppendBitstream`. `sliceControl` says where
    /// they are, by default as a list of `HostSlice`; it is null if the application sent none.
    virtual Status ProcessBitstream(std::span<const std::byte> bitstream,
                                    std::span<const std::byte> sliceControl);
    /// Writes the codec's record into `message_`, whose common fields are set by now.
    virtual Status FinalizeMessage() { return Status::Ok; }
    /// Bytes of memory that the engine needs for the stream: for reference pictures, and work memory for its
    /// own use (0 if the codec has none). Called again at each reset of the stream.
    virtual uint64_t GetReferenceMemorySize() const = 0;
    virtual uint64_t GetWorkBufferSize() const { return 0; }
    /// Initial contents of new work memory; zeros follow them. If empty, the memory isn't initialised at all.
    virtual std::vector<std::byte> MakeWorkMemoryStart() const { return {}; }
    /// Whether reference pictures lie in surfaces of the decoder (`InternalTargets`), not in one piece of the
    /// engine's memory. By default they do if the codec's message has a record for them.
    virtual bool UsesInternalTargets() const { return message_->Has(DecodeMessage::Record::References); }

    // What a codec may extend.

    Status AllocateCodecBuffers() override;
    void ReleaseCodecBuffers() override;
    DecodeMessage::Opening DescribeStream() const override;

    // What a codec uses.

    /// Has the engine get a copy of `contents` in a buffer with each picture, or with each that it scales if
    /// `onlyScaled` is set. The codec owns `contents` and keeps them up to date. For the constructor.
    void AddPictureBuffer(DecodeBuffer role, std::span<const std::byte> contents, bool onlyScaled = false);
    /// Provides filters for engines that scale with coefficients from the library. For the constructor.
    void AddScalerCoefficients();
    /// Whether a picture fits into memory that was made for pictures of the stream's size.
    bool IsWithinStream(uint32_t width, uint32_t height) const;
    /// Returns the bit depth that the engine should write for the present picture. In decoders for ten-bit
    /// profiles (`isTenBitDecoder`), eight-bit pictures in P010 targets have `kCodedDepth`, too.
    OutputDepth ChooseOutputDepth(bool isTenBitDecoder) const;
    /// Adds data to the picture's bitstream. They have to last until `ProcessBitstream` has returned.
    void AppendBitstream(std::span<const std::byte> data) { chunks_.push_back(data); }

    /// `CodedPicture::granularity` of pictures with more than eight bits, as the engine needs it.
    static constexpr uint32_t kHighBitDepthGranularity = 32;

    const EngineCodec codec_;
    // A codec's constructor changes these four where its engine or its streams need other values.
    /// Bytes of bitstream buffers: largest, and a pool's. May still change until `AllocateCodecBuffers`.
    BitstreamPool::Sizes bitstreamSizes_{.maximum = 1'843'200, .base = 512'000, .step = 51'200};
    uint32_t referenceFlags_ = 0;  ///< further `SurfaceRequest::Flags` of the memory for references
    bool padBitstream_ = true;     ///< fill the bitstream up to a multiple of 128 bytes, with zeros
    bool awaitsMatrices_ = false;  ///< no picture can be decoded before the application sends matrices
    uint32_t bitstreamBytes_ = 0;  ///< of the present picture so far, without padding

private:
    /// See `AddPictureBuffer`.
    struct PictureBuffer {
        DecodeBuffer role;
        std::span<const std::byte> contents;
        bool onlyScaled;
        DecodeBufferRing ring;  ///< the copies of `contents`
    };
    /// Memory that only the engine uses.
    struct EngineMemory {
        OwnedSurface buffer;
        uint64_t bytes = 0;  ///< that were requested; the buffer may have more
    };

    void WriteStreamRecord();
    Status AllocateEngineMemory();
    Status Resize(EngineMemory& memory, uint64_t bytes, HeapType heap, uint32_t flags,
                  std::span<const std::byte> start = {});
    Status FillMemory(VideoSurface& buffer, uint64_t bytes, std::span<const std::byte> start);

    Status TakeBitstreams(std::span<const HostBuffer> buffers);
    Status TakeBitstream(std::span<const std::byte> bitstream, std::span<const std::byte> sliceControl);
    Status CopyChunks();
    Status CopyChunk(std::span<const std::byte> chunk);
    Status Store(std::span<const std::byte> data);
    Status OpenBitstream(uint64_t bytes);
    Status FinishBitstream();

    bool HasRoomForReferences() const;
    Status WriteReferenceSurfaces();
    void WriteMessageFields(VideoSurface& output);
    ScalerCoefficients::Size GetScaledSource(const VideoSurface& output) const;
    void WriteScalerFields(const VideoSurface& output);
    Status HandOver(const VideoSurface& output);  // closes the picture's buffers, for the engine

    const ScalerCoefficients::Size createdSize_;  ///< of the stream's pictures, as the application gave it
    std::vector<PictureBuffer> pictureBuffers_;
    std::optional<ScalerCoefficients> coefficients_;  ///< only if the engine takes them from the library
    EngineMemory references_;                         ///< without a buffer if internal targets are used
    /// `GetReferenceMemorySize` when the memory for references was made, be it `references_` or not.
    uint64_t referenceBytes_ = 0;
    EngineMemory work_;                ///< without a buffer if the codec needs none
    InternalTargets internalTargets_;  ///< see `UsesInternalTargets`

    std::vector<std::span<const std::byte>> chunks_;  ///< what the codec has appended in the present call
    /// If a setting wants it, collects the bitstream in the CPU's memory until the picture ends. Else empty.
    std::vector<std::byte> staging_;
    PictureData bitstream_;  ///< the GPU buffer with the picture's bitstream
    // Of the present picture.
    bool parametersReceived_ = false;
    bool bitstreamReceived_ = false;
    bool messageReady_ = false;
};

}  // namespace mmd
