#include "encode/newer/pictures/hevc_headers.h"

#include <bit>

#include "encode/newer/pictures/hevc_layers.h"
#include "encode/newer/pictures/slice_writer.h"

namespace mmd {
namespace {

enum UnitType : uint32_t {
    kDisposable = 0,
    kTrailing = 1,
    kLayerTop = 2,
    kLayerReference = 3,
    kFirstRandomAccess = 16,
    kIdr = 20,
    kRandomAccess = 21,
    kVideoSet = 32,
    kSequenceSet = 33,
    kPictureSet = 34,
    kDelimiter = 35,
    kInformation = 39,
};

constexpr uint32_t HeaderOf(uint32_t type, uint32_t layer = 0) { return type << 9 | (layer + 1); }

constexpr uint32_t kLog2LargestBlock = 6, kLog2SmallestBlock = 3;

void WriteProfile(HeaderBits& out, const HevcParameterSets& sets) {
    constexpr uint32_t kMain = 1, kMainTen = 2;
    constexpr uint32_t kMainPlayers = 0x60000000, kMainTenPlayers = 0x20000000;
    constexpr uint32_t kProgressiveFrames = 0xB0000000;
    out.Bits(0, 2);
    out.Bits(sets.tier, 1);
    out.Bits(sets.hasTenBits ? kMainTen : kMain, 5);
    out.Bits(sets.hasTenBits ? kMainTenPlayers : kMainPlayers, 32);
    out.Bits(kProgressiveFrames, 32);
    out.Bits(0, 16);
    out.Bits(sets.level, 8);
    // The layers have no profiles or levels of their own.
    if (sets.layers > 1) out.Bits(0, 16);
}

void WriteMemory(HeaderBits& out, const HevcParameterSets& sets) {
    out.Flag(false);  // the same for all layers
    out.Unsigned(sets.maxDecPicBufferingMinus1);
    out.Unsigned(0);  // pictures come in the order in which they are shown
    out.Unsigned(0);
}

void WriteReferenceSets(HeaderBits& out, const HevcParameterSets& sets) {
    const HevcLayers& layers = HevcLayers::Of(sets.layers);
    out.Unsigned(static_cast<uint32_t>(layers.sets.size()));
    for (size_t i = 0; i < layers.sets.size(); ++i) {
        const std::array<uint8_t, 2>& distances = layers.sets[i].distances;
        if (i > 0) out.Flag(false);
        out.Unsigned(distances[1] != 0 ? 2 : 1);
        out.Unsigned(0);
        out.Unsigned(distances[0] - 1u);
        out.Flag(true);
        if (distances[1] == 0) continue;
        out.Unsigned(distances[1] - distances[0] - 1u);
        out.Flag(false);
    }
}

void WriteHevcUsability(HeaderBits& out, const VideoUsability& usability) {
    usability.WriteSignal(out);
    out.Bits(0, 3);  // no fields
    out.Flag(usability.displayWindow.has_value());
    if (usability.displayWindow) {
        for (const uint32_t offset : *usability.displayWindow) out.Unsigned(offset);
    }
    out.Flag(usability.timing.has_value());
    if (usability.timing) {
        out.Bits(usability.timing->unitsInTick, 32);
        out.Bits(usability.timing->timeScale, 32);
        out.Flag(usability.timing->isFixed != 0);
        if (usability.timing->isFixed != 0) out.Unsigned(usability.timing->ticksMinus1);
        out.Flag(false);
    }
    out.Flag(false);
}

uint32_t UnitTypeOf(HevcPictureType type) {
    constexpr std::array<uint32_t, 6> kTypes{kIdr,        kRandomAccess, kLayerTop, kLayerReference,
                                             kDisposable, kTrailing};
    return kTypes[static_cast<size_t>(type)];
}

void WriteKeptPictures(HeaderBits& out, const HevcParameterSets& sets, const HevcSliceHeader& slice) {
    const auto setCount = static_cast<uint32_t>(HevcLayers::Of(sets.layers).sets.size());
    out.Flag(slice.set.has_value());
    if (slice.set) {
        out.Bits(*slice.set, static_cast<uint32_t>(std::bit_width(setCount - 1)));
    } else {
        out.Flag(false);
        out.Unsigned(0);
        out.Unsigned(0);
    }
    if (sets.longTermSlots == 0) return;
    out.Unsigned(slice.longTermCount);
    uint32_t rounds = slice.orderCount >> sets.log2MaxOrderCountLsb;
    for (const auto& [orderCount, isReference] : std::span(slice.longTerm).first(slice.longTermCount)) {
        out.Bits(orderCount, sets.log2MaxOrderCountLsb);
        out.Flag(isReference);
        out.Flag(true);
        out.Unsigned(rounds - (orderCount >> sets.log2MaxOrderCountLsb));
        rounds = orderCount >> sets.log2MaxOrderCountLsb;
    }
}

}  // namespace

NalUnit WriteHevcVideoSet(const HevcParameterSets& sets) {
    NalWriter out(HeaderOf(kVideoSet), 2);
    out.Bits(0, 4);
    out.Bits(3, 2);  // the base layer is there
    out.Bits(0, 6);  // and no other
    out.Bits(sets.layers - 1, 3);
    out.Flag(true);
    out.Bits(0xFFFF, 16);
    WriteProfile(out, sets);
    WriteMemory(out, sets);
    out.Bits(0, 6);
    out.Unsigned(0);
    out.Flag(false);
    out.Flag(false);
    return out.Close();
}

NalUnit WriteHevcSequenceSet(const HevcParameterSets& sets) {
    NalWriter out(HeaderOf(kSequenceSet), 2);
    out.Bits(0, 4);
    out.Bits(sets.layers - 1, 3);
    out.Flag(true);
    WriteProfile(out, sets);
    out.Unsigned(0);
    out.Unsigned(1);  // 4:2:0
    out.Unsigned(sets.width);
    out.Unsigned(sets.height);
    const bool isCropped = sets.cropRight != 0 || sets.cropBottom != 0;
    out.Flag(isCropped);
    if (isCropped) {
        for (const uint32_t offset : {0u, sets.cropRight, 0u, sets.cropBottom}) out.Unsigned(offset);
    }
    for (int i = 0; i < 2; ++i) out.Unsigned(sets.hasTenBits ? 2 : 0);
    out.Unsigned(sets.log2MaxOrderCountLsb - 4);
    WriteMemory(out, sets);
    constexpr uint32_t kDepth = kLog2LargestBlock - kLog2SmallestBlock;
    // Blocks, transforms, and how often transforms are divided.
    for (const uint32_t value :
         {kLog2SmallestBlock - 3, kDepth, kLog2SmallestBlock - 3, kDepth, kDepth + 1, kDepth + 1}) {
        out.Unsigned(value);
    }
    out.Flag(false);
    out.Flag(sets.asymmetricPartitions);
    out.Flag(sets.sampleAdaptiveOffset);
    out.Flag(false);
    WriteReferenceSets(out, sets);
    out.Flag(sets.longTermSlots != 0);
    if (sets.longTermSlots != 0) out.Unsigned(0);
    out.Flag(false);
    out.Flag(sets.strongSmoothing);
    out.Flag(sets.usability.HasAny());
    if (sets.usability.HasAny()) WriteHevcUsability(out, sets.usability);
    out.Flag(false);
    return out.Close();
}

NalUnit WriteHevcPictureSet(const HevcParameterSets& sets) {
    NalWriter out(HeaderOf(kPictureSet), 2);
    out.Unsigned(0);
    out.Unsigned(0);
    out.Flag(true);  // slices have segments
    out.Bits(0, 5);
    out.Flag(true);   // slices choose the arithmetic coder's table
    out.Unsigned(0);  // one reference in each list
    out.Unsigned(0);
    out.Signed(0);
    out.Flag(sets.constrainedIntra);
    out.Flag(sets.transformSkip);
    out.Flag(sets.qpDeltaEnabled);
    if (sets.qpDeltaEnabled) out.Unsigned(0);
    out.Signed(sets.cbQpOffset);
    out.Signed(sets.crQpOffset);
    out.Bits(0, 6);  // no weights, no tiles, nothing without loss
    out.Flag(sets.filtersAcrossSlices);
    out.Flag(true);
    out.Flag(false);
    out.Flag(sets.deblockingDisabled);
    if (!sets.deblockingDisabled) {
        out.Signed(sets.betaOffsetDiv2);
        out.Signed(sets.tcOffsetDiv2);
    }
    out.Bits(0, 2);
    out.Unsigned(sets.log2MergeLevelMinus2);
    out.Bits(0, 2);
    return out.Close();
}

NalUnit WriteHevcDelimiter(bool isIntra, uint32_t layer) {
    NalWriter out(HeaderOf(kDelimiter, layer), 2);
    out.Bits(isIntra ? 0 : 1, 3);
    return out.Close();
}

bool WriteHevcSliceHeader(const HevcParameterSets& sets, const HevcSliceHeader& slice, SliceTemplate& out) {
    constexpr uint32_t kPSlice = 1, kISlice = 2;
    const uint32_t type = UnitTypeOf(slice.type);
    SliceWriter header;
    header.Bits(HeaderOf(type, slice.layer), 16);
    header.Gap(SliceStep::FirstSegment);
    if (type >= kFirstRandomAccess) header.Flag(false);
    header.Unsigned(0);
    header.Gap(SliceStep::SegmentAddress);
    header.Gap(SliceStep::SliceBegin);
    header.Unsigned(slice.isIntra ? kISlice : kPSlice);
    if (type != kIdr) {
        header.Bits(slice.orderCount, sets.log2MaxOrderCountLsb);
        WriteKeptPictures(header, sets, slice);
    }
    if (sets.sampleAdaptiveOffset) header.Gap(SliceStep::SaoFlags);
    if (!slice.isIntra) {
        header.Flag(false);
        header.Flag((slice.cabacInitMode & 1) != 0);
        header.Unsigned(5 - slice.maxMergeCandidates);
    }
    header.Gap(SliceStep::SliceQpDelta);
    // Whether the flag stands there may depend on what the engine does with the samples.
    if (sets.filtersAcrossSlices && sets.sampleAdaptiveOffset) {
        header.Gap(SliceStep::LoopFilterFlag);
    } else if (sets.filtersAcrossSlices && !sets.deblockingDisabled) {
        header.Flag(true);
    }
    return header.Close(out);
}

NalUnit WriteHevcRecoveryPoint(uint32_t orders) {
    constexpr uint32_t kMessage = 6;
    HeaderBits payload;
    payload.Signed(static_cast<int32_t>(orders));
    payload.Bits(0, 2);  // nearly exact, and nothing broken
    return WriteMessage(HeaderOf(kInformation), 2, kMessage, payload);
}

NalUnit WriteHevcMasteringDisplay(const EncodeMasteringDisplay& display) {
    constexpr uint32_t kMessage = 137;
    HeaderBits payload;
    for (size_t i = 0; i < 3; ++i) {
        payload.Bits(display.x[i], 16);
        payload.Bits(display.y[i], 16);
    }
    payload.Bits(display.whiteX, 16);
    payload.Bits(display.whiteY, 16);
    payload.Bits(display.brightest, 32);
    payload.Bits(display.darkest, 32);
    return WriteMessage(HeaderOf(kInformation), 2, kMessage, payload);
}

NalUnit WriteHevcContentLight(const EncodeContentLight& light) {
    constexpr uint32_t kMessage = 144;
    HeaderBits payload;
    payload.Bits(light.brightest, 16);
    payload.Bits(light.brightestMean, 16);
    return WriteMessage(HeaderOf(kInformation), 2, kMessage, payload);
}

}  // namespace mmd
