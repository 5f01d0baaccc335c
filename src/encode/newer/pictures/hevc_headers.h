#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/nal_writer.h"
#include "encode/newer/pictures/slice_template.h"
#include "encode/newer/pictures/video_usability.h"

namespace mmd {

/// What the parameter sets of an HEVC stream say.
struct HevcParameterSets {
    uint32_t tier = 0, level = 186;
    bool hasTenBits = false;
    uint32_t width = 0, height = 0;          ///< multiples of 64 and 16
    uint32_t cropRight = 0, cropBottom = 0;  ///< in units of two samples
    uint32_t layers = 1;
    uint32_t longTermSlots = 0;
    uint32_t maxDecPicBufferingMinus1 = 1;  ///< sps_max_dec_pic_buffering_minus1
    uint32_t log2MaxOrderCountLsb = 4;      ///< log2_max_pic_order_cnt_lsb_minus4 + 4
    bool asymmetricPartitions = false, strongSmoothing = false, constrainedIntra = false;
    bool sampleAdaptiveOffset = false, transformSkip = false;
    bool qpDeltaEnabled = false;
    int32_t cbQpOffset = 0, crQpOffset = 0;
    bool filtersAcrossSlices = false, deblockingDisabled = false;
    int32_t betaOffsetDiv2 = 0, tcOffsetDiv2 = 0;
    uint32_t log2MergeLevelMinus2 = 0;
    VideoUsability usability{};
};

enum class HevcPictureType : uint32_t {
    Idr,
    Cra,   ///< decoding can begin here, yet orders go on
    TsaN,  ///< of a layer above the first; no other picture refers to it
    TsaR,  ///< of a layer above the first
    TrailN,
    TrailR,
};

/// What the slices of one picture say.
struct HevcSliceHeader {
    struct LongTerm {
        uint32_t orderCount;
        bool isReference;
    };

    HevcPictureType type = HevcPictureType::Idr;
    bool isIntra = true;
    uint32_t layer = 0;
    uint32_t orderCount = 0;
    std::optional<uint32_t> set{};        ///< of the sequence's; none: decoders keep no picture but these
    std::array<LongTerm, 16> longTerm{};  ///< the latest first
    uint32_t longTermCount = 0;
    uint32_t cabacInitMode = 0;
    uint32_t maxMergeCandidates = 5;
};

NalUnit WriteHevcVideoSet(const HevcParameterSets& sets);
NalUnit WriteHevcSequenceSet(const HevcParameterSets& sets);
NalUnit WriteHevcPictureSet(const HevcParameterSets& sets);
NalUnit WriteHevcDelimiter(bool isIntra, uint32_t layer);
/// False when the header is longer than engines take.
bool WriteHevcSliceHeader(const HevcParameterSets& sets, const HevcSliceHeader& slice, SliceTemplate& out);

/// Players can join the stream here: the picture that many orders on is whole.
NalUnit WriteHevcRecoveryPoint(uint32_t orders);

NalUnit WriteHevcMasteringDisplay(const EncodeMasteringDisplay& display);
NalUnit WriteHevcContentLight(const EncodeContentLight& light);

}  // namespace mmd
