#pragma once

#include "decode/codecs/av1_records.h"
#include "decode/codecs/vld_decoder_base.h"

namespace mmd {

/// Decodes AV1. If a picture has film grain, the engine adds it to the output; this class makes the templates
/// for that. Pictures may change their size within a stream, up to the size that the decoder was made for.
class Av1Decoder final : public VldDecoderBase {
public:
    Av1Decoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;
    std::vector<std::byte> MakeWorkMemoryStart() const override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    Av1PictureRecord record_;  ///< part of the message
    Av1PictureBuffer buffer_;  ///< sent to the engine besides the message
};

}  // namespace mmd
