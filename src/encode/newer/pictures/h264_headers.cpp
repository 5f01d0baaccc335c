#include "encode/newer/pictures/h264_headers.h"

#include <algorithm>
#include <array>

#include "encode/framework/h264_levels.h"
#include "encode/newer/pictures/slice_writer.h"

namespace mmd {
namespace {

/// How each kind of unit begins.
struct FirstByte {
    enum : uint32_t { Information = 6, Delimiter = 9, Prefix = 14, SequenceSet = 0x67, PictureSet = 0x68 };
};

/// What a stream may promise besides its profile. Applications choose it, yet not everything is true.
uint32_t ConstraintsOf(const H264ParameterSets& sets) {
    enum Promise : uint32_t {
        kBaseline = 0x80,
        kMain = 0x40,
        kExtended = 0x20,
        kLowestLevelPlus = 0x10,
        kOnlyFrames = 0x08,
        kNoPairs = 0x04
    };
    constexpr uint32_t kHighProfile = 100, kLevelOfPlus = 11;
    uint32_t kept = kMain;
    if (!sets.usesCabac) kept |= kExtended;
    if (!sets.usesCabac && sets.framesOnly && !sets.implicitWeights) kept |= kBaseline;
    if (sets.level == kLevelOfPlus && sets.profile != kHighProfile) kept |= kLowestLevelPlus;
    if (sets.profile != kH264Baseline) kept |= kNoPairs;
    if (sets.profile != kH264Baseline && sets.framesOnly) kept |= kOnlyFrames;
    return sets.constraints & kept;
}

bool TellsChromaFormat(uint32_t profile) {
    constexpr std::array<uint32_t, 10> kProfiles{100, 110, 122, 244, 44, 83, 86, 118, 128, 138};
    return std::ranges::find(kProfiles, profile) != kProfiles.end();
}

void WriteH264Usability(HeaderBits& out, const H264ParameterSets& sets) {
    const VideoUsability& usability = sets.usability;
    usability.WriteSignal(out);
    out.Flag(usability.timing.has_value());
    if (usability.timing) {
        out.Bits(usability.timing->unitsInTick, 32);
        out.Bits(usability.timing->timeScale, 32);
        out.Bits(usability.timing->isFixed, 1);
    }
    out.Bits(0, 3);  // no buffering parameters, no structure of pictures
    out.Flag(true);
    out.Flag(true);  // vectors may lead out of the picture
    constexpr uint32_t kNoLimit = 0, kLog2LongestVector = 16, kReordered = 0;
    for (const uint32_t value :
         {kNoLimit, kNoLimit, kLog2LongestVector, kLog2LongestVector, kReordered, sets.referenceFrames}) {
        out.Unsigned(value);
    }
}

void WriteReference(HeaderBits& out, const H264SliceHeader& slice) {
    constexpr uint32_t kBackwards = 0, kLongTerm = 2, kEnd = 3;
    const bool isOther = slice.longTermReference || slice.shortTermReference != 0;
    out.Flag(isOther);
    if (!isOther) return;
    out.Unsigned(slice.longTermReference ? kLongTerm : kBackwards);
    out.Unsigned(slice.longTermReference.value_or(slice.shortTermReference));
    out.Unsigned(kEnd);
}

void WriteMarking(HeaderBits& out, const H264SliceHeader& slice) {
    if (slice.isIdr) {
        out.Flag(false);
        out.Flag(slice.longTermIndex.has_value());
        return;
    }
    constexpr uint32_t kEnd = 0, kForget = 1, kSetLimit = 4, kKeepAs = 6;
    out.Flag(slice.forgotten || slice.longTermIndex);
    if (!slice.forgotten && !slice.longTermIndex) return;
    if (slice.forgotten) {
        out.Unsigned(kForget);
        out.Unsigned(*slice.forgotten);
    }
    if (slice.longTermIndex) {
        out.Unsigned(kSetLimit);
        out.Unsigned(slice.longTermLimit);
        out.Unsigned(kKeepAs);
        out.Unsigned(*slice.longTermIndex);
    }
    out.Unsigned(kEnd);
}

}  // namespace

NalUnit WriteH264SequenceSet(const H264ParameterSets& sets) {
    NalWriter out(FirstByte::SequenceSet, 1);
    out.Bits(sets.profile, 8);
    out.Bits(ConstraintsOf(sets), 8);
    out.Bits(sets.level, 8);
    out.Unsigned(0);
    if (TellsChromaFormat(sets.profile)) {
        out.Unsigned(1);  // 4:2:0
        out.Unsigned(0);  // 8 bits each
        out.Unsigned(0);
        out.Bits(0, 2);  // always quantised, no matrices
    }
    out.Unsigned(sets.frameNumberBits - 4);
    out.Unsigned(sets.orderCountType);
    if (sets.orderCountType == 0) out.Unsigned(sets.log2MaxOrderCountLsbMinus4);
    out.Unsigned(sets.referenceFrames);
    out.Flag(sets.allowsFrameNumberGaps);
    out.Unsigned(sets.width / 16 - 1);
    out.Unsigned(sets.height / 16 - 1);
    out.Flag(sets.framesOnly);
    if (!sets.framesOnly) out.Flag(false);
    out.Flag(true);  // direct vectors of 8 x 8 blocks
    const bool isCropped = sets.cropRight != 0 || sets.cropBottom != 0;
    out.Flag(isCropped);
    if (isCropped) {
        for (const uint32_t offset : {0u, sets.cropRight, 0u, sets.cropBottom}) out.Unsigned(offset);
    }
    out.Flag(true);
    WriteH264Usability(out, sets);
    return out.Close();
}

NalUnit WriteH264PictureSet(const H264ParameterSets& sets) {
    NalWriter out(FirstByte::PictureSet, 1);
    out.Unsigned(0);
    out.Unsigned(0);
    out.Flag(sets.usesCabac);
    out.Flag(false);
    out.Unsigned(0);
    out.Unsigned(0);  // one reference in each list
    out.Unsigned(0);
    out.Flag(false);
    out.Bits(sets.implicitWeights ? 2 : 0, 2);
    for (int i = 0; i < 3; ++i) out.Signed(0);
    out.Flag(true);  // slices tell about deblocking
    out.Flag(sets.constrainedIntra);
    out.Flag(false);
    return out.Close();
}

NalUnit WriteH264Delimiter(bool isIntra) {
    NalWriter out(FirstByte::Delimiter, 1);
    out.Bits(isIntra ? 0 : 1, 3);
    return out.Close();
}

NalUnit WriteH264RecoveryPoint(uint32_t frames) {
    constexpr uint32_t kMessage = 6;
    HeaderBits payload;
    payload.Unsigned(frames);
    payload.Bits(0, 4);  // nearly exact, nothing broken, no slice groups
    return WriteMessage(FirstByte::Information, 1, kMessage, payload);
}

NalUnit WriteH264Prefix(bool isIdr, bool isReference, uint32_t temporalId) {
    const uint32_t importance = isIdr ? 3 : isReference ? 2 : 0;
    constexpr uint32_t kScalable = 0x800000, kIdr = 0x400000, kOnlyTemporal = 0x8000, kShown = 7;
    const uint32_t layer = kScalable | (isIdr ? kIdr : 0) | kOnlyTemporal | temporalId << 5 | kShown;
    NalWriter out((importance << 5 | FirstByte::Prefix) << 24 | layer, 4);
    if (isReference) out.Bits(0, 2);
    return out.Close();
}

bool WriteH264SliceHeader(const H264ParameterSets& sets, const H264SliceHeader& slice, SliceTemplate& out) {
    constexpr uint32_t kSlice = 0x01, kReferenceSlice = 0x41, kIdrSlice = 0x65;
    constexpr uint32_t kOnlyP = 5, kOnlyI = 7;
    SliceWriter header;
    header.Bits(slice.isIdr ? kIdrSlice : slice.isReference ? kReferenceSlice : kSlice, 8);
    header.Gap(SliceStep::FirstMacroblock);
    header.Unsigned(slice.isIntra ? kOnlyI : kOnlyP);
    header.Unsigned(0);
    header.Bits(slice.frameNumber, sets.frameNumberBits);
    if (slice.field != H264SliceHeader::Field::None) {
        header.Flag(true);
        header.Flag(slice.field == H264SliceHeader::Field::Bottom);
    }
    if (slice.isIdr) header.Unsigned(slice.idrId);
    if (sets.orderCountType == 0) header.Bits(slice.orderCount, sets.log2MaxOrderCountLsbMinus4 + 4);
    if (!slice.isIntra) {
        header.Flag(false);  // as many references as always
        WriteReference(header, slice);
    }
    if (slice.isIdr || slice.isReference) WriteMarking(header, slice);
    if (sets.usesCabac && !slice.isIntra) header.Unsigned(slice.cabacInitIdc);
    header.Gap(SliceStep::MacroblockQpDelta);
    header.Unsigned(slice.deblockingDisabled ? 1 : 0);
    if (!slice.deblockingDisabled) {
        header.Signed(slice.alphaOffsetDiv2);
        header.Signed(slice.betaOffsetDiv2);
    }
    return header.Close(out);
}

}  // namespace mmd
