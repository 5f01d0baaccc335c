#pragma once

#include <array>

#include "decode/codecs/picture_data.h"
#include "decode/decoder_base.h"

namespace mmd {

/// Decodes MPEG-2 and VC-1 for applications that parse bitstreams themselves, and send macroblocks with their
/// coefficients. The engine does IDCT and motion compensation. Macroblocks may be missing.
class IdctDecoder final : public DecoderBase {
public:
    IdctDecoder(const DecodeEnvironment& environment, EngineCodec codec, uint32_t width, uint32_t height);

    Status Reconfigure() override;
    Status BeginPicture() override;
    Status ExecuteBuffers(std::span<const HostBuffer> buffers) override;
    bool FitsInto(const VideoSurface& output) const override;
    Status EndPicture(VideoSurface& output) override;
    Status BuildDecodeMessage(DecodeSubmission& submission) override;

private:
    /// What a picture has besides its coefficients, each in a ring of buffers; `kDeblocking` only with VC-1.
    enum Part : size_t { kParameters, kMacroblocks, kDeblocking, kParts };

    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    DecodeMessage::Opening DescribeStream() const override;
    Status AllocateCodecBuffers() override;
    void ReleaseCodecBuffers() override;

    bool IsVc1() const { return codec_ == EngineCodec::Vc1Idct; }
    uint32_t CountMacroblocks() const;
    Status AllocateReferences();

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data);
    Status TakeMacroblocks(const HostBuffer& macroblocks, std::span<const std::byte> coefficients,
                           std::span<const std::byte> deblocking);
    void WriteMessageFields();

    const EngineCodec codec_;
    std::array<DecodeBufferRing, kParts> parts_;
    PictureData coefficients_;
    OwnedSurface references_;  ///< the engine's memory for reference pictures

    // Of the present picture.
    uint32_t frameHeight_ = 0;  ///< of the whole frame, also if the picture is a field
    bool parametersReceived_ = false;
    uint64_t macroblocksReceived_ = 0;
    bool messageReady_ = false;  ///< `EndPicture` has succeeded
};

}  // namespace mmd
