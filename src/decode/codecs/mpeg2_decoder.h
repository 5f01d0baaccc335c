#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/codecs/vld_decoder_base.h"

namespace mmd {

/// What the engine reads about an MPEG-2 picture. Comments have the standard's names of syntax elements.
struct Mpeg2PictureRecord {
    // Surfaces by the index that the application gave them; 0xFFFF for no reference.
    uint32_t picture = 0;
    uint32_t forwardReference = 0;
    uint32_t backwardReference = 0;
    std::array<uint8_t, 2> hasMatrix{};  ///< whether the stream has brought an intra, a non-intra matrix
    uint16_t reserved14 = 0;
    std::array<std::array<uint8_t, 64>, 2> matrices{};
    uint8_t engineMark = 72;  ///< the engine expects this value
    uint8_t chromaFormat = 0;
    uint8_t codingType = 0;               ///< picture_coding_type
    uint8_t reservedBits = 0;             ///< passed on from `HostMpeg2Parameters`
    uint8_t forwardHorizontalFCode = 0;   ///< f_code[0][0]
    uint8_t forwardVerticalFCode = 0;     ///< f_code[0][1]
    uint8_t backwardHorizontalFCode = 0;  ///< f_code[1][0]
    uint8_t backwardVerticalFCode = 0;    ///< f_code[1][1]
    uint8_t intraDcPrecision = 0;
    uint8_t structure = 0;  ///< picture_structure: 1 top field, 2 bottom field, 3 frame
    uint8_t topFieldFirst = 0;
    uint8_t framePredictionAndDct = 0;  ///< frame_pred_frame_dct
    uint8_t concealmentVectors = 0;     ///< concealment_motion_vectors
    uint8_t nonlinearQuantizer = 0;     ///< q_scale_type
    uint8_t intraVlcFormat = 0;
    uint8_t alternateScan = 0;
};
static_assert(sizeof(Mpeg2PictureRecord) == 160 && offsetof(Mpeg2PictureRecord, engineMark) == 144 &&
              offsetof(Mpeg2PictureRecord, intraDcPrecision) == 152);

/// Decodes MPEG-2 and MPEG-1 from the bitstream.
class Mpeg2Decoder final : public VldDecoderBase {
public:
    Mpeg2Decoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessCodecBuffer(const HostBuffer& buffer) override;
    Status FinalizeMessage() override;

    Mpeg2PictureRecord record_;  ///< of the present picture; its matrices stay for the later ones
};

}  // namespace mmd
