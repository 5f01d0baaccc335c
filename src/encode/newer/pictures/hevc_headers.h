#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "encode/newer/pictures/video_usability.h"

namespace mmd {

/// The pattern in which pictures of 1 to 4 temporal layers follow each other again and again. A pattern
/// begins after a picture of layer 0, its anchor, and ends with the next picture of layer 0, which is the
/// anchor of the next pattern. Pictures refer back only, and each to one picture.
struct HevcLayers {
    /// A picture of the pattern. Its POC is the anchor's plus its position.
    struct Position {
        uint8_t layer;
        uint8_t reference;             ///< position of the picture that it refers to; 0 is the anchor
        uint8_t set;                   ///< index in `sets`
        int8_t setWithoutAnchor = -1;  ///< index in `sets` if decoders don't have the anchor
    };
    /// A short-term reference picture set: pictures that decoders keep, the first being the reference.
    struct Set {
        std::array<uint8_t, 2> distances;  ///< in POC from the current picture; 0: none
    };

    uint8_t shortTermPictures;            ///< that decoders keep besides the current one
    std::span<const Position> positions;  ///< that of position 1 first
    std::span<const Set> sets;

    /// The pattern for so many layers.
    static const HevcLayers& Of(uint32_t count);
};

/// What the VPS, the SPS and the PPS of an HEVC stream say.
struct HevcParameterSets {
    uint32_t tier = 0, level = 186;  ///< general_tier_flag, general_level_idc
    bool hasTenBits = false;
    uint32_t width = 0, height = 0;          ///< multiples of 64 and 16
    uint32_t cropRight = 0, cropBottom = 0;  ///< in units of two samples
    uint32_t layers = 1;                     ///< temporal layers
    uint32_t longTermSlots = 0;              ///< how many long-term references decoders keep
    uint32_t maxDecPicBufferingMinus1 = 1;   ///< sps_max_dec_pic_buffering_minus1
    uint32_t log2MaxOrderCountLsb = 4;       ///< log2_max_pic_order_cnt_lsb_minus4 + 4
    bool asymmetricPartitions = false, strongSmoothing = false, constrainedIntra = false;
    bool sampleAdaptiveOffset = false, transformSkip = false;
    bool qpDeltaEnabled = false;  ///< cu_qp_delta_enabled_flag: QPs may differ within a picture
    int32_t cbQpOffset = 0, crQpOffset = 0;
    bool filtersAcrossSlices = false, deblockingDisabled = false;
    int32_t betaOffsetDiv2 = 0, tcOffsetDiv2 = 0;
    uint32_t log2MergeLevelMinus2 = 0;
    VideoUsability usability{};
};

/// What a picture is in the stream; from this follows nal_unit_type.
enum class HevcPictureType : uint32_t {
    Idr,
    Cra,     ///< random access point, after which the POC continues
    TsaN,    ///< of a temporal layer above the lowest; no other picture refers to it
    TsaR,    ///< of a temporal layer above the lowest
    TrailN,  ///< of the lowest layer; no other picture refers to it
    TrailR,  ///< of the lowest layer
};

/// What the slice headers of one picture say.
struct HevcSliceHeader {
    /// A picture that decoders keep as a long-term reference.
    struct LongTerm {
        uint32_t orderCount;
        bool isReference;  ///< this picture refers to it
    };

    HevcPictureType type = HevcPictureType::Idr;
    bool isIntra = true;
    uint32_t layer = 0;
    uint32_t orderCount = 0;
    /// short_term_ref_pic_set_idx. None: decoders keep only the long-term references.
    std::optional<uint32_t> referenceSet{};
    std::array<LongTerm, 16> longTerm{};  ///< by descending POC
    uint32_t longTermCount = 0;
    uint32_t cabacInitMode = 0;       ///< bit 0 is cabac_init_flag
    uint32_t maxMergeCandidates = 5;  ///< MaxNumMergeCand
};

NalUnit WriteHevcVideoSet(const HevcParameterSets& sets);
NalUnit WriteHevcSequenceSet(const HevcParameterSets& sets);
NalUnit WriteHevcPictureSet(const HevcParameterSets& sets);
NalUnit WriteHevcDelimiter(bool isIntra, uint32_t layer);
/// Writes the template of a picture's slice headers. False if it is longer than engines accept.
bool WriteHevcSliceHeader(const HevcParameterSets& sets, const HevcSliceHeader& slice, SliceTemplate& out);

/// Writes a recovery point SEI message: players joining here have complete pictures `orders` later, in POC.
NalUnit WriteHevcRecoveryPoint(uint32_t orders);

/// SEI messages with HDR metadata.
NalUnit WriteHevcMasteringDisplay(const EncodeMasteringDisplay& display);
NalUnit WriteHevcContentLight(const EncodeContentLight& light);

}  // namespace mmd
