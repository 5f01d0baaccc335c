#pragma once

#include "decode/codecs/vld_decoder_base.h"
#include "decode/codecs/vp9_records.h"

namespace mmd {

/// Decodes VP9. Pictures may change their size within a stream, and refer to pictures of other sizes, so the
/// stream isn't reset for that. The engine's memory is made for the size that the application gave or, on
/// some GPUs, for the largest pictures. Ten-bit pictures (profile 2) can be converted to eight bits.
class Vp9Decoder final : public VldDecoderBase {
public:
    Vp9Decoder(const DecodeEnvironment& environment, bool isTenBit, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;
    std::vector<std::byte> MakeWorkMemoryStart() const override;

    uint64_t CountPixels(uint32_t width, uint32_t height) const;
    bool HasRoomFor(uint32_t width, uint32_t height, bool isHighBitDepth) const;
    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    void WriteReferenceLayout();

    const bool isTenBit_;
    Vp9PictureRecord record_;
    Vp9PictureBuffer buffer_;
};

}  // namespace mmd
