#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/nal_writer.h"
#include "encode/newer/pictures/slice_template.h"
#include "encode/newer/pictures/video_usability.h"

namespace mmd {

/// What the parameter sets of an HEVC stream say.
struct HevcSetRecord {
    uint32_t tier = 0, level = 186;
    bool hasTenBits = false;
    uint32_t width = 0, height = 0;          ///< multiples of 64 and 16
    uint32_t cropRight = 0, cropBottom = 0;  ///< in units of two samples
    uint32_t layers = 1;
    uint32_t longTermSlots = 0;
    uint32_t keptPictures = 1;  ///< by decoders, besides the current one
    uint32_t orderBits = 4;     ///< of an order that slices tell
    bool asymmetricPartitions = false, strongSmoothing = false, constrainedIntra = false;
    bool sampleOffsets = false, transformSkip = false;
    bool variesQuantizer = false;
    int32_t cbQuantizer = 0, crQuantizer = 0;
    bool filtersAcrossSlices = false, deblockingDisabled = false;
    int32_t betaOffsetDiv2 = 0, tcOffsetDiv2 = 0;
    uint32_t log2MergeLevelMinus2 = 0;
    VideoUsability usability{};
};

enum class HevcPictureType : uint32_t {
    Idr,
    RandomAccess,    ///< decoding can begin here, yet orders go on
    LayerTop,        ///< of a layer above the first; no other picture refers to it
    LayerReference,  ///< of a layer above the first
    Disposable,
    Trailing,
};

/// What the slices of one picture say.
struct HevcSliceRecord {
    struct LongTerm {
        uint32_t order;
        bool isReference;
    };

    HevcPictureType type = HevcPictureType::Idr;
    bool isIntra = true;
    uint32_t layer = 0;
    uint32_t order = 0;
    std::optional<uint32_t> set{};        ///< of the sequence's; none: decoders keep no picture but these
    std::array<LongTerm, 16> longTerm{};  ///< the latest first
    uint32_t longTermCount = 0;
    uint32_t arithmeticTable = 0;
    uint32_t mergeCandidates = 5;
};

NalUnit WriteHevcVideoSet(const HevcSetRecord& sets);
NalUnit WriteHevcSequenceSet(const HevcSetRecord& sets);
NalUnit WriteHevcPictureSet(const HevcSetRecord& sets);
NalUnit WriteHevcDelimiter(bool isIntra, uint32_t layer);
/// False when the header is longer than engines take.
bool WriteHevcSliceHeader(const HevcSetRecord& sets, const HevcSliceRecord& slice, SliceTemplate& out);

/// Players can join the stream here: the picture that many orders on is whole.
NalUnit WriteHevcRecoveryPoint(uint32_t orders);

NalUnit WriteHevcMasteringDisplay(const EncodeMasteringDisplay& display);
NalUnit WriteHevcContentLight(const EncodeContentLight& light);

}  // namespace mmd
