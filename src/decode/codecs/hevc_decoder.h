#pragma once

#include "decode/codecs/hevc_records.h"
#include "decode/codecs/vld_decoder_base.h"

namespace mmd {

/// Decodes HEVC. Main 10 takes eight-bit streams, too, needs more memory, and can convert ten bits to eight.
class HevcDecoder final : public VldDecoderBase {
public:
    HevcDecoder(const DecodeEnvironment& environment, bool isTenBit, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessCodecBuffer(const HostBuffer& buffer) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    uint32_t CountReferencePictures() const;
    uint64_t GetWorkBytes() const;
    uint64_t GetTenBitWorkBytes() const;

    const bool isTenBit_;
    HostHevcMatrices matrices_;  ///< the stream's scaling lists, as the application sent them
    HevcPictureRecord record_;
};

}  // namespace mmd
