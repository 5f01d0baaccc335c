#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "decode/bitstream_pool.h"
#include "decode/decoder_base.h"
#include "decode/internal_targets.h"

namespace mmd {

/// What all decoders share that hand the engine a compressed bitstream. It runs the whole cycle of a picture;
/// a codec describes its buffers in the constructor and supplies the steps below.
class VldDecoderBase : public DecoderBase {
public:
    VldDecoderBase(const DecodeEnvironment& environment, EngineCodec codec, uint32_t width, uint32_t height);

    Status BeginPicture() final;
    Status ExecuteBuffers(std::span<const HostBuffer> buffers) final;
    Status EndPicture(VideoSurface& output) final;
    Status BuildDecodeMessage(DecodeSubmission& submission) final;
    Status Reconfigure(uint32_t width, uint32_t height) final;

protected:
    /// The largest bitstream of a picture, and the sizes of the buffers that are made for smaller ones: base
    /// plus one, two and three steps.
    struct BitstreamSizes {
        uint32_t maximum = 1843200;
        uint32_t poolBase = 512000;
        uint32_t poolStep = 51200;
    };

    // What a codec provides.

    /// Takes picture parameters, matrices and the codec's own buffers. A failure fails the call of the host.
    virtual Status ProcessCodecBuffer(const HostBuffer& buffer) = 0;
    /// Passes the slices to `AppendBitstream`. The default takes slice control with 22 bytes a slice.
    virtual Status ProcessBitstream(std::span<const std::byte> bitstream,
                                    std::span<const std::byte> sliceControl);
    virtual bool IsPictureComplete() const { return parametersReceived_ && bitstreamReceived_; }
    /// The codec's last word before the message is written.
    virtual Status FinalizeMessage() { return Status::Ok; }
    /// Bytes of the engine's memory for reference pictures, and of its work memory, which not every codec
    /// has. Asked again at each reset; what then has another size is replaced.
    virtual uint64_t GetReferenceMemorySize() const = 0;
    virtual uint64_t GetWorkBufferSize() const { return 0; }
    /// The engine's references lie in surfaces that the decoder keeps; `internalTargets_` is told before each
    /// picture.
    virtual bool UsesInternalTargets() const { return false; }

    // What a codec may extend.
    Status AllocateCodecBuffers() override;
    void ReleaseCodecBuffers() override;
    DecodeMessage::Opening DescribeStream() const override;

    // What a codec uses.

    /// Each picture takes a buffer with a copy of `contents`, which the codec owns and keeps up to date. For
    /// the constructor.
    void AddPictureBuffer(DecodeBuffer role, std::span<const std::byte> contents, bool onlyScaled = false);
    /// Adds to the picture's bitstream. The bytes must stay until `ProcessBitstream` has returned.
    void AppendBitstream(std::span<const std::byte> data) { pieces_.push_back(data); }

    const EngineCodec codec_;
    BitstreamSizes bitstreamSizes_;
    uint32_t referenceFlags_ = 0;  ///< further `SurfaceRequest::Flags` of the memory for references
    bool padBitstream_ = true;     ///< to a multiple of 128 bytes
    bool parametersReceived_ = false;
    bool matricesReceived_ = false;  ///< stays set from picture to picture
    bool bitstreamReceived_ = false;
    InternalTargets internalTargets_;

private:
    struct PictureBuffer {
        DecodeBuffer role;
        std::span<const std::byte> contents;
        bool onlyScaled;
        DecodeBufferRing ring;
    };

    Status AllocateEngineMemory();
    Status TakeBitstream(std::span<const std::byte> bitstream, std::span<const std::byte> sliceControl);
    Status WritePieces();
    Status FinishBitstream();
    void WritePictureFields(VideoSurface& output);
    void WriteScalerFields(VideoSurface& output);

    std::vector<PictureBuffer> pictureBuffers_;
    std::vector<std::span<const std::byte>> pieces_;
    DecodeBufferRing bitstreamRing_;
    BitstreamPool bitstreamPool_;
    std::vector<std::byte> staging_;
    uint32_t bitstreamBytes_ = 0;
    OwnedSurface referenceBuffer_;
    OwnedSurface workBuffer_;
    bool messageReady_ = false;
};

}  // namespace mmd
