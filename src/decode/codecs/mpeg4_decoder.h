#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "decode/codecs/mpeg_matrices.h"
#include "decode/codecs/vld_decoder_base.h"
#include "mmd/mpeg4_records.h"

namespace mmd {

/// What the engine reads about an MPEG-4 picture. Comments have the standard's names of syntax elements.
/// Fields that are said to come from private parameters are 0 with `HostMpeg4Parameters`.
struct Mpeg4PictureRecord {
    /// `HostMpeg4PrivateParameters` have the lower 16 bits as they are here. With `HostMpeg4Parameters`, the
    /// marks are always 1.
    struct Flags {
        uint32_t shortHeader : 1 = 0;  ///< short_video_header
        uint32_t mark1 : 1 = 0;
        uint32_t interlaced : 1 = 0;
        uint32_t hasIntraMatrix : 1 = 0;  ///< load_intra_quant_mat
        uint32_t hasInterMatrix : 1 = 0;  ///< load_nonintra_quant_mat
        uint32_t quarterSample : 1 = 0;
        uint32_t mark6 : 1 = 0;
        uint32_t withoutResyncMarkers : 1 = 0;  ///< resync_marker_disable
        uint32_t dataPartitioned : 1 = 0;
        uint32_t reversibleVlc : 1 = 0;
        uint32_t reserved10 : 1 = 0;
        uint32_t reducedResolution : 1 = 0;  ///< reduced_resolution_vop_enable
        uint32_t reserved12 : 1 = 0;
        uint32_t mark13 : 1 = 0;
        uint32_t reserved14 : 18 = 0;
    };

    // Surfaces by the index that the application gave them; 0xFFFF for no reference.
    uint32_t picture = 0;
    uint32_t forwardReference = 0;
    uint32_t backwardReference = 0;
    uint32_t engineMark = 3;        ///< the engine expects this value
    uint8_t profileAndLevel = 0;    ///< profile_and_level_indication
    uint8_t version = 0;            ///< video_object_layer_verid
    uint8_t privateStreamByte = 0;  ///< of private parameters
    uint8_t reserved19 = 0;
    uint16_t width = 0;  ///< of whole macroblocks, as the height
    uint16_t height = 0;
    uint16_t timeResolution = 0;  ///< vop_time_increment_resolution
    uint16_t reserved26 = 0;
    Flags flags{};
    uint8_t hasMatrices = 0;  ///< quant_type
    std::array<uint8_t, 3> reserved33{};
    std::array<MpegMatrix, 2> matrices{};  ///< intra, non-intra
    uint8_t spriteEnabled = 0;             ///< sprite_enable
    std::array<uint8_t, 3> reserved165{};
    std::array<uint16_t, 4> spriteGeometry{};     ///< of private parameters
    uint8_t warpingPoints = 0;                    ///< no_of_sprite_warping_points
    uint8_t warpingAccuracy = 0;                  ///< sprite_warping_accuracy
    std::array<uint8_t, 2> privateSpriteBytes{};  ///< of private parameters
    uint32_t options = 0;                         ///< of private parameters
    uint8_t lastOption = 0;                       ///< of private parameters
    std::array<uint8_t, 3> reserved185{};

    // From the header of the picture (VOP). All are 0 with private parameters.
    uint8_t hasDistances = 0;         ///< the application has given one of the distances below
    uint8_t codingType = 0;           ///< vop_coding_type
    uint8_t quantizer = 0;            ///< vop_quant
    uint8_t coded = 0;                ///< vop_coded
    uint8_t roundingType = 0;         ///< vop_rounding_type
    uint8_t intraDcVlcThreshold = 0;  ///< intra_dc_vlc_thr
    uint8_t topFieldFirst = 0;
    uint8_t alternateScan = 0;  ///< alternate_vertical_scan_flag
    uint8_t forwardFCode = 0;   ///< vop_fcode_forward
    uint8_t backwardFCode = 0;  ///< vop_fcode_backward
    uint16_t reserved198 = 0;
    // Time from a B picture's earlier reference to itself, and to its later reference; of frames or fields.
    std::array<uint32_t, 2> distances{};
    std::array<uint32_t, 2> referenceDistances{};
};
static_assert(sizeof(Mpeg4PictureRecord) == 216 && offsetof(Mpeg4PictureRecord, flags) == 28 &&
              offsetof(Mpeg4PictureRecord, matrices) == 36 &&
              offsetof(Mpeg4PictureRecord, spriteEnabled) == 164 &&
              offsetof(Mpeg4PictureRecord, warpingPoints) == 176 &&
              offsetof(Mpeg4PictureRecord, hasDistances) == 188 &&
              offsetof(Mpeg4PictureRecord, distances) == 200);

/// Decodes MPEG-4 Part 2 up to the advanced simple profile. Bitstreams include the pictures' headers.
class Mpeg4Decoder final : public VldDecoderBase {
public:
    /// The record in which an application describes pictures.
    enum class Parameters : uint8_t {
        Public,   ///< `HostMpeg4Parameters`, with matrices in a buffer of their own
        Private,  ///< `HostMpeg4PrivateParameters`, which include the matrices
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
