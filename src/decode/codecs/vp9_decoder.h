#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "decode/codecs/vld_decoder_base.h"
#include "decode/codecs/vp9_records.h"

namespace mmd {

/// Decodes VP9. Its pictures may change their size without a new start of the stream, so all memory has room
/// for the largest, or for those of the size that the application has told. A decoder for ten bits can have
/// the engine turn the pictures into eight bits.
class Vp9Decoder final : public VldDecoderBase {
public:
    Vp9Decoder(const DecodeEnvironment& environment, bool isTenBit, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;
    uint64_t GetWorkBufferSize() const override;
    std::vector<std::byte> MakeWorkMemoryStart() const override;
    bool UsesInternalTargets() const override;

    uint64_t CountSamples(uint32_t width, uint32_t height) const;
    bool HasRoomFor(uint32_t width, uint32_t height, bool isHighBitDepth) const;
    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    /// Tells an engine that keeps the references in one piece how they lie there.
    void WriteReferenceLayout();

    const bool isTenBit_;
    Vp9PictureRecord record_;
    Vp9PictureBuffer buffer_;
};

}  // namespace mmd
