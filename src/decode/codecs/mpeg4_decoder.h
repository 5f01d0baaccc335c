#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "decode/codecs/mpeg_matrices.h"
#include "decode/codecs/vld_decoder_base.h"
#include "mmd/mpeg4_records.h"

namespace mmd {

/// What the engine gets of an MPEG-4 picture.
struct Mpeg4PictureRecord {
    struct Flags {
        uint32_t shortHeader : 1 = 0;
        uint32_t mark1 : 1 = 0;
        uint32_t interlaced : 1 = 0;
        uint32_t hasIntraMatrix : 1 = 0;
        uint32_t hasInterMatrix : 1 = 0;
        uint32_t quarterSample : 1 = 0;
        uint32_t mark6 : 1 = 0;
        uint32_t withoutResyncMarkers : 1 = 0;
        uint32_t dataPartitioned : 1 = 0;
        uint32_t reversibleVlc : 1 = 0;
        uint32_t reserved10 : 1 = 0;
        uint32_t reducedResolution : 1 = 0;
        uint32_t reserved12 : 1 = 0;
        uint32_t mark13 : 1 = 0;
        uint32_t reserved14 : 18 = 0;
    };

    uint32_t picture = 0;
    uint32_t forwardReference = 0;
    uint32_t backwardReference = 0;
    uint32_t engineMark = 3;
    std::array<uint8_t, 4> stream{};  ///< profile and level, version, and one that few applications know
    uint16_t width = 0;               ///< of whole macroblocks
    uint16_t height = 0;
    uint16_t timeResolution = 0;
    uint16_t reserved26 = 0;
    Flags flags{};
    uint8_t hasMatrices = 0;
    std::array<uint8_t, 3> reserved33{};
    std::array<MpegMatrix, 2> matrices{};
    uint8_t spriteEnabled = 0;
    std::array<uint8_t, 3> reserved165{};
    std::array<uint16_t, 4> spriteGeometry{};
    /// Warping points, their accuracy, and two that few applications know.
    std::array<uint8_t, 4> sprite{};
    uint32_t options = 0;
    uint8_t lastOption = 0;
    std::array<uint8_t, 3> reserved185{};

    // What the picture's own header says, too.
    uint8_t hasDistances = 0;
    uint8_t codingType = 0;
    uint8_t quantizer = 0;
    uint8_t coded = 0;
    uint8_t roundingType = 0;
    uint8_t intraDcVlcThreshold = 0;
    uint8_t topFieldFirst = 0;
    uint8_t alternateScan = 0;
    uint8_t forwardFCode = 0;
    uint8_t backwardFCode = 0;
    uint16_t reserved198 = 0;
    std::array<uint32_t, 2> distances{};
    std::array<uint32_t, 2> referenceDistances{};
};
static_assert(sizeof(Mpeg4PictureRecord) == 216 && offsetof(Mpeg4PictureRecord, flags) == 28 &&
              offsetof(Mpeg4PictureRecord, matrices) == 36 &&
              offsetof(Mpeg4PictureRecord, spriteEnabled) == 164 &&
              offsetof(Mpeg4PictureRecord, sprite) == 176 &&
              offsetof(Mpeg4PictureRecord, hasDistances) == 188 &&
              offsetof(Mpeg4PictureRecord, distances) == 200);

/// Decodes MPEG-4 up to the advanced simple profile. Pictures come whole, their own headers included.
class Mpeg4Decoder final : public VldDecoderBase {
public:
    /// How an application describes pictures.
    enum class Parameters : uint8_t {
        Public,
        Private,  ///< matrices included, in a record much like the engine's
    };

    Mpeg4Decoder(const DecodeEnvironment& environment, Parameters parameters, uint32_t width,
                 uint32_t height);

private:
    std::unique_ptr<DecodeMessage> CreateMessage() const override;
    uint64_t GetReferenceMemorySize() const override;

    std::optional<CodedPicture> ReadParameters(std::span<const std::byte> data) override;
    Status ProcessCodecBuffer(const HostBuffer& buffer) override;
    Status ProcessBitstream(std::span<const std::byte> bitstream,
                            std::span<const std::byte> sliceControl) override;
    Status FinalizeMessage() override;

    std::optional<CodedPicture> Read(const HostMpeg4Parameters& parameters);
    std::optional<CodedPicture> Read(const HostMpeg4PrivateParameters& parameters);
    std::optional<CodedPicture> Describe(uint32_t width, uint32_t height, const PictureStatus& status) const;

    const Parameters parameters_;
    Mpeg4PictureRecord record_;
};

}  // namespace mmd
