#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "decode/codecs/picture_data.h"
#include "decode/codecs/scaler_coefficients.h"
#include "decode/decoder_base.h"
#include "decode/internal_targets.h"

namespace mmd {

/// What all decoders share that hand the engine a compressed bitstream. It runs the whole cycle of a picture:
/// collects the bitstream, writes the fields of the message that all codecs have, and passes every buffer on.
/// A codec says in its constructor what it needs, supplies the steps below, and writes nothing into the
/// message but its own records.
class VldDecoderBase : public DecoderBase {
public:
    VldDecoderBase(const DecodeEnvironment& environment, EngineCodec codec, uint32_t width, uint32_t height);

    Status Reconfigure() final;
    Status BeginPicture() final;
    Status ExecuteBuffers(std::span<const HostBuffer> buffers) final;
    bool FitsInto(const VideoSurface& output) const final;
    Status EndPicture(VideoSurface& output) final;
    Status BuildDecodeMessage(DecodeSubmission& submission) final;
    Status SetScaledOutputSize(uint32_t width, uint32_t height) final;

protected:
    // What a codec provides.

    /// Reads picture parameters, and fills the codec's own record from them. Nothing, and nothing changed,
    /// when they make no sense; that fails the host's call.
    virtual std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) = 0;
    /// Takes matrices and the codec's own buffers. A failure fails the host's call.
    virtual Status ProcessCodecBuffer(const HostBuffer& /*buffer*/) { return Status::Failed; }
    /// Passes the picture's slices to `AppendBitstream`. Slice control is empty when the host sent none; the
    /// default takes 22 bytes for each slice and fails without any.
    virtual Status ProcessBitstream(std::span<const std::byte> bitstream,
                                    std::span<const std::byte> sliceControl);
    virtual bool IsPictureComplete() const { return parametersReceived_ && bitstreamReceived_; }
    /// The codec's last word: the message has all other fields by now.
    virtual Status FinalizeMessage() { return Status::Ok; }
    /// Bytes of the engine's memory for reference pictures, and of its work memory, which not every codec
    /// has. Asked again at each reset; what has another size then is replaced.
    virtual uint64_t GetReferenceMemorySize() const = 0;
    virtual uint64_t GetWorkBufferSize() const { return 0; }
    /// What new work memory begins with, ahead of zeros, for engines that read it first.
    virtual std::vector<std::byte> MakeWorkMemoryStart() const { return {}; }
    /// The engine's references lie in surfaces that the decoder keeps.
    virtual bool UsesInternalTargets() const { return false; }

    // What a codec may extend.

    Status AllocateCodecBuffers() override;
    void ReleaseCodecBuffers() override;
    DecodeMessage::Opening DescribeStream() const override;

    // What a codec uses.

    /// With each picture the engine gets a copy of `contents`, which the codec owns and keeps up to date;
    /// `onlyScaled`: with scaled ones. For the constructor.
    void AddPictureBuffer(DecodeBuffer role, std::span<const std::byte> contents, bool onlyScaled = false);
    /// The engine scales with filters from the library, where it can. For the constructor.
    void AddScalerCoefficients();
    /// Whether a picture fits into memory that was made for the stream's.
    bool IsWithinStream(uint32_t width, uint32_t height) const;
    /// The bytes must stay as they are until `ProcessBitstream` has returned.
    void AppendBitstream(std::span<const std::byte> data) { pieces_.push_back(data); }

    const EngineCodec codec_;
    /// The largest bitstream of a picture, and the sizes for smaller ones. Fixed before the buffers are made.
    BitstreamPool::Sizes bitstreamSizes_{.maximum = 1'843'200, .base = 512'000, .step = 51'200};
    uint32_t referenceFlags_ = 0;    ///< further `SurfaceRequest::Flags` of the memory for references
    bool padBitstream_ = true;       ///< with zeros, to a multiple of 128 bytes
    bool matricesReceived_ = false;  ///< once is enough for a stream
    uint32_t bitstreamBytes_ = 0;    ///< of the present picture so far, without padding

private:
    struct PictureBuffer {
        DecodeBuffer role;
        std::span<const std::byte> contents;
        bool onlyScaled;
        DecodeBufferRing ring;
    };
    /// Memory that only the engine uses.
    struct EngineMemory {
        OwnedSurface buffer;
        uint64_t bytes = 0;
    };

    void WriteStreamRecord();
    Status AllocateEngineMemory();
    Status Resize(EngineMemory& memory, uint64_t bytes, HeapType heap, uint32_t flags,
                  std::span<const std::byte> start = {});
    Status FillMemory(VideoSurface& buffer, uint64_t bytes, std::span<const std::byte> start);

    Status TakeBitstream(std::span<const std::byte> bitstream, std::span<const std::byte> sliceControl);
    Status CopyPieces();
    Status CopyPiece(std::span<const std::byte> piece);
    Status Store(std::span<const std::byte> data);
    Status OpenBitstream(uint64_t bytes);
    Status FinishBitstream();

    bool HasRoomForReferences() const;
    void WriteFields(VideoSurface& output);
    ScalerCoefficients::Size GetScaledPart(const VideoSurface& output) const;
    void WriteScalerFields(const VideoSurface& output);
    /// Gives all of the picture's buffers to the engine.
    Status HandOver(const VideoSurface& output);

    const ScalerCoefficients::Size created_;  ///< as the application knows the stream
    std::vector<PictureBuffer> pictureBuffers_;
    std::optional<ScalerCoefficients> coefficients_;  // of engines that take filters
    EngineMemory references_;
    uint64_t referenceBytes_ = 0;  ///< that the stream needed when its memory was made, wherever they lie
    EngineMemory work_;
    InternalTargets internalTargets_;

    std::vector<std::span<const std::byte>> pieces_;  // of the host's present call
    std::vector<std::byte> staging_;                  // where the bitstream waits for the end of the picture
    PictureData bitstream_;
    bool parametersReceived_ = false;
    bool bitstreamReceived_ = false;
    bool messageReady_ = false;
};

}  // namespace mmd
