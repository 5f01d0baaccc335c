/*
 * Builds, byte by byte, the messages with which the engine creates, decodes or destroys a stream,
 * along with the scaling matrices and the bitstream for them. A Describe function turns one
 * picture of a clip into a MessageContent with codec, size and the codec's own record, and leaves
 * the stream handle, the targets and the type of message to its caller. WriteMessage then lays the
 * content out in one of two forms, at fixed offsets or as a list of items. Numbers are written
 * through Put, which fills any space it adds with zeros, so a field that nobody writes reads as 0.
 */
#include "codecs/messages.h"

#include <algorithm>

using sim::ByteList;
using sim::Codec;
using sim::MessageType;

// The offsets in this file are those at which the engine expects the values. Each value's name says what it
// is.

namespace {

/// The engine's types of items: fields that all codecs have, what holds for the whole stream, and the scaled
/// output.
constexpr uint32_t kPictureItem = 2, kStreamItem = 3, kOutputItem = 15;

// Writes the lowest bytes of the value, least significant first, and drops the rest: 0x1234 with a
// size of 2 becomes 0x34, 0x12. The list grows to fit but never shrinks, so fields can be written
// in any order. The size must be at most 4, as the shift would otherwise exceed the 32 bits of the
// value.
void Put(ByteList& bytes, size_t offset, uint32_t value, size_t size) {
    if (bytes.size() < offset + size) bytes.resize(offset + size);
    for (size_t i = 0; i < size; ++i) bytes[offset + i] = static_cast<std::byte>(value >> 8 * i);
}

// Grows the list as Put does. It doesn't limit the length of what it copies, so the caller must
// see to it that the bytes don't reach into the next field.
void PutBytes(ByteList& bytes, size_t offset, const ByteList& from) {
    if (bytes.size() < offset + from.size()) bytes.resize(offset + from.size());
    std::ranges::copy(from, bytes.begin() + static_cast<ptrdiff_t>(offset));
}

/// Types and sizes in bytes of the items for a picture of this codec. The types 6, 13 and 7 are for the
/// codecs' own records.
std::vector<std::pair<uint32_t, uint32_t>> ItemsOf(Codec codec) {
    // The order here is the order of the items in the message, and WriteItems derives all offsets
    // from these sizes. The sizes 1124 and 276 must match the records that the two Describe
    // functions make. A codec without a case gets no item for a record, so its record isn't
    // written.
    switch (codec) {
        case Codec::H264:
        case Codec::H264Next: return {{kPictureItem, 188}, {6, 1124}, {kStreamItem, 68}, {kOutputItem, 168}};
        case Codec::Hevc: return {{kPictureItem, 188}, {13, 276}, {kOutputItem, 168}};
        case Codec::Vc1: return {{kPictureItem, 188}, {7, 36}, {kOutputItem, 168}};
        default: return {{kPictureItem, 188}, {kOutputItem, 168}};
    }
}

/// Writes each value at the offset that the engine expects.
ByteList WriteFixed(const MessageContent& content) {
    constexpr uint32_t kBytes = 3556;  // size of the whole message
    // The message has its full size for all types, so a Destroy message is three values followed
    // by zeros.
    ByteList bytes(kBytes);
    PutU32(bytes, 0, kBytes);
    PutU32(bytes, 4, static_cast<uint32_t>(content.type));
    PutU32(bytes, 8, content.streamHandle);
    if (content.type == MessageType::Destroy) return bytes;
    PutU32(bytes, 16, static_cast<uint32_t>(content.codec));
    if (content.type == MessageType::Create) {
        // Offset 28 has the width here, but the height in a message for decoding, where both
        // values are 4 bytes earlier.
        PutU32(bytes, 28, content.width);
        PutU32(bytes, 32, content.height);
        return bytes;
    }
    PutU32(bytes, 12, content.feedbackNumber);
    PutU32(bytes, 24, content.width);
    PutU32(bytes, 28, content.height);
    PutU32(bytes, 88, content.bitstreamBytes);
    PutU32(bytes, 112, content.target.lumaPitch);
    PutU32(bytes, 128, content.target.lumaOffset);
    PutU32(bytes, 136, content.target.chromaOffset);
    PutU32(bytes, 152, content.target.chromaPitch);
    PutU32(bytes, 3304, content.scaledTarget.lumaPitch);
    PutU32(bytes, 3308, content.scaledTarget.chromaPitch);
    PutU32(bytes, 3324, content.scaledTarget.lumaOffset);
    PutU32(bytes, 3332, content.scaledTarget.chromaOffset);
    // The record must end before the scaled target's values at 3304, which this copy would
    // otherwise overwrite. The record for H.264 has 1124 bytes and ends at 1348.
    PutBytes(bytes, 224, content.record);
    return bytes;
}

/// Writes a header of 24 bytes, a list with an entry of 16 bytes for each item, a gap of 16, and the items.
ByteList WriteItems(const MessageContent& content) {
    constexpr uint32_t kHeader = 24, kEntry = 16, kGap = 16, kMark = 40;
    constexpr size_t kItemCount = 8;  // offset in the header
    // There is no entry yet, so this is 40 bytes. The writes below make the list longer as they
    // need it.
    ByteList bytes(kHeader + kGap);
    PutU32(bytes, 0, kMark);
    PutU32(bytes, 12, static_cast<uint32_t>(content.type));
    PutU32(bytes, 16, content.streamHandle);
    if (content.type == MessageType::Destroy) {
        PutU32(bytes, kItemCount, 1);
        return bytes;
    }
    if (content.type == MessageType::Create) {
        // One item, which has the codec and the size.
        constexpr uint32_t kType = 1, kItem = kHeader + kEntry + kGap, kItemBytes = 16;
        // The only item starts at 24 + 16 + 16 = 56, and writing its last value at 68 makes the
        // message 72 bytes long. The 4 bytes between codec and width stay 0.
        PutU32(bytes, kItemCount, 1);
        PutU32(bytes, kHeader, kType);
        PutU32(bytes, kHeader + 4, kItem);
        PutU32(bytes, kHeader + 8, kItemBytes);
        PutU32(bytes, kItem, static_cast<uint32_t>(content.codec));
        PutU32(bytes, kItem + 8, content.width);
        PutU32(bytes, kItem + 12, content.height);
        return bytes;
    }
    PutU32(bytes, 20, content.feedbackNumber);
    const auto items = ItemsOf(content.codec);
    PutU32(bytes, kItemCount, static_cast<uint32_t>(items.size()));
    // The first item's place depends on the number of entries before it. With the four items for
    // H.264 it is 24 + 4 * 16 + 16 = 104, and the items start at 104, 292, 1416 and 1484.
    size_t offset = kHeader + kEntry * items.size() + kGap;
    // The list has type, offset and size of each item. The items follow it.
    for (size_t i = 0; i < items.size(); ++i) {
        const auto [type, size] = items[i];
        const size_t entry = kHeader + kEntry * i;
        PutU32(bytes, entry, type);
        PutU32(bytes, entry + 4, static_cast<uint32_t>(offset));
        PutU32(bytes, entry + 8, size);
        // Values within an item are relative to its own start, so they stay right when the number
        // or the order of items changes.
        if (type == kPictureItem) {
            PutU32(bytes, offset, static_cast<uint32_t>(content.codec));
            PutU32(bytes, offset + 8, content.width);
            PutU32(bytes, offset + 12, content.height);
            PutU32(bytes, offset + 16, content.bitstreamBytes);
            PutU32(bytes, offset + 100, content.target.lumaPitch);
            PutU32(bytes, offset + 104, content.target.chromaPitch);
            PutU32(bytes, offset + 136, content.target.lumaOffset);
            PutU32(bytes, offset + 144, content.target.chromaOffset);
        } else if (type == kOutputItem && content.scaledWidth > 0) {
            // A scaled width of 0 means that there is no scaled output, and the item then stays in
            // the list with zeros as content. If the width is set, the scaled height must be set
            // too, as it is a divisor below.
            PutU32(bytes, offset + 4, content.scaledTarget.lumaPitch);
            PutU32(bytes, offset + 8, content.scaledTarget.chromaPitch);
            PutU32(bytes, offset + 24, content.scaledTarget.lumaOffset);
            PutU32(bytes, offset + 32, content.scaledTarget.chromaOffset);
            // The ratios of coded to scaled size, with 24 fractional bits, the last five of which are 0.
            PutU32(bytes, offset + 148, (content.height << 19) / content.scaledHeight * 32);
            // Scaling a width of 1920 to 960 gives (1920 << 19) / 960 * 32 = 33554432, which is 2
            // << 24. Shifting by 19 first and multiplying by 32 after the division keeps the
            // intermediate value within 32 bits for sizes up to 8191.
            PutU32(bytes, offset + 156, (content.width << 19) / content.scaledWidth * 32);
        } else if (type != kStreamItem && type != kOutputItem) {
            // Only the codecs' own types of items get here. A record shorter than its item leaves
            // zeros at the end, and a longer one would reach into the item that follows.
            PutBytes(bytes, offset, content.record);
        }
        // The next item starts after the declared size, however much of this one was written.
        offset += size;
    }
    // The last item may have been written in part or not at all, so the list is brought to the end
    // of that item before its length goes into the header. For H.264 this is 1652 bytes.
    bytes.resize(offset);
    PutU32(bytes, 4, static_cast<uint32_t>(offset));
    return bytes;
}

}  // namespace

// These three differ only in how many low bytes they keep. A negative number cast to uint32_t is
// therefore stored in two's complement at the width of the field.
void PutU32(ByteList& bytes, size_t offset, uint32_t value) { Put(bytes, offset, value, 4); }
void PutU16(ByteList& bytes, size_t offset, uint32_t value) { Put(bytes, offset, value, 2); }
void PutU8(ByteList& bytes, size_t offset, uint32_t value) { Put(bytes, offset, value, 1); }

ByteList WriteMessage(Form form, const MessageContent& content) {
    if (form == Form::Fixed) return WriteFixed(content);
    // Only decoding is special for JPEG. Its Create and Destroy messages have the form with items,
    // like those of other codecs.
    if (content.codec != Codec::MotionJpeg || content.type != MessageType::Decode) return WriteItems(content);
    // For JPEG, the message is the beginning of the fixed layout.
    ByteList bytes = WriteFixed(content);
    constexpr uint32_t kJpegBytes = 164;
    // This cuts off the record and the scaled target, but keeps the target's values, the last of
    // which ends at 156. The size at offset 0 is still that of the whole layout and has to be
    // written again.
    bytes.resize(kJpegBytes);
    PutU32(bytes, 0, kJpegBytes);
    return bytes;
}

// The index must be that of an existing picture. The result always names H264Next as the codec, so
// a caller who wants the other H.264 codec has to change it.
MessageContent Describe(const sim::H264Clip& clip, size_t index) {
    const sim::H264Clip::Picture& picture = clip.Pictures()[index];
    const sim::h264::SequenceSet& sequence = picture.sequence;
    const sim::h264::PictureSet& set = picture.set;
    ByteList record(1124);
    // Offsets in the record.
    constexpr size_t kLevel = 4, kSequenceFlags = 8, kPictureFlags = 12, kSizes = 16, kScalingLists = 36;
    // The arrays fill the space between these offsets exactly: 16 frame numbers of 4 bytes from
    // 264 end at 328, and 16 pairs of order counts from 336 end at 464.
    constexpr size_t kFrameNum = 260, kReferenceFrameNums = 264, kOrderCounts = 328,
                     kReferenceOrderCounts = 336;
    constexpr size_t kSurface = 464, kReferenceCount = 468, kReferences = 472, kUsedFields = 1120;
    constexpr uint32_t kLevel41 = 41;
    PutU32(record, kLevel, kLevel41);
    PutU32(record, kSequenceFlags,
           sequence.direct8x8Inference | sequence.mbAdaptiveFields << 1 | sequence.frameMbsOnly << 2 |
               sequence.deltaOrderAlwaysZero << 3);
    // The value weightedBipredIdc takes two bits, 4 and 5, so the next flag is at bit 6. A value
    // of 2 gives 0x20.
    PutU32(record, kPictureFlags,
           set.transform8x8 | set.redundantCountPresent << 1 | set.constrainedIntra << 2 |
               set.deblockingControlPresent << 3 | set.weightedBipredIdc << 4 | set.weightedPrediction << 6 |
               set.orderPresent << 7 | set.entropyCoding << 8);
    // The position in this array is the offset from kSizes, so the order matters. The seven values
    // take the bytes 16 to 22.
    const uint32_t sizes[] = {sequence.chromaFormat,         sequence.bitDepthLumaMinus8,
                              sequence.bitDepthChromaMinus8, sequence.log2MaxFrameNumMinus4,
                              sequence.orderCountType,       sequence.log2MaxOrderCountLsbMinus4,
                              sequence.referenceFrames};
    for (size_t i = 0; i < std::size(sizes); ++i) PutU8(record, kSizes + i, sizes[i]);
    // These four can be negative, and the low byte keeps the sign: -3 is stored as 0xFD.
    PutU8(record, 24, static_cast<uint32_t>(set.initQpMinus26));
    PutU8(record, 25, static_cast<uint32_t>(set.initQsMinus26));
    PutU8(record, 26, static_cast<uint32_t>(set.chromaQpOffset[0]));
    PutU8(record, 27, static_cast<uint32_t>(set.chromaQpOffset[1]));
    PutU8(record, 30, set.activeReferencesMinus1[0]);
    PutU8(record, 31, set.activeReferencesMinus1[1]);
    // The 224 bytes of matrices end at 260, just where the frame number starts.
    PutBytes(record, kScalingLists, Matrices(picture));
    PutU32(record, kFrameNum, picture.firstSlice.frameNum);
    PutU32(record, kOrderCounts, static_cast<uint32_t>(picture.orderCount[0]));
    PutU32(record, kOrderCounts + 4, static_cast<uint32_t>(picture.orderCount[1]));
    PutU32(record, kSurface, picture.surface);
    PutU32(record, kReferenceCount, static_cast<uint32_t>(picture.references.size()));
    uint32_t used = 0;
    // The list of references, with an entry of 0xFF where there is none.
    for (uint32_t i = 0; i < 16; ++i) {
        // The mark is written first and replaced below if there is a reference, so exactly 16
        // entries are set for any number of references.
        PutU8(record, kReferences + i, 0xFF);
        if (i >= picture.references.size()) continue;
        const sim::H264Clip::Reference& reference = picture.references[i];
        // A reference has only the index of its picture in the clip. The surface and both order
        // counts come from that picture.
        const sim::H264Clip::Picture& source = clip.Pictures()[reference.picture];
        PutU32(record, kReferenceFrameNums + 4 * i,
               reference.frameNum | static_cast<uint32_t>(reference.longTerm) << 31);
        PutU32(record, kReferenceOrderCounts + 8 * i, static_cast<uint32_t>(source.orderCount[0]));
        PutU32(record, kReferenceOrderCounts + 8 * i + 4, static_cast<uint32_t>(source.orderCount[1]));
        // The top bit tells that the reference is long-term, so the surface must be below 128.
        // Surface 5 gives 0x85 if it is long-term.
        PutU8(record, kReferences + i, source.surface | static_cast<uint32_t>(reference.longTerm) << 7);
        // Each reference has two bits, so three references give 0x3F, and the sixteenth takes the
        // top two bits of the word.
        used |= 3u << 2 * i;  // both fields
    }
    PutU32(record, kUsedFields, used);
    MessageContent content;
    content.codec = Codec::H264Next;
    content.width = sequence.Width();
    content.height = sequence.Height();
    content.record = record;
    return content;
}

// Works like the function for H.264, but this record has no full scaling matrices, only their DC
// factors. A caller who needs the lists themselves gets them from Matrices.
MessageContent Describe(const sim::HevcClip& clip, size_t index) {
    const sim::HevcClip::Picture& picture = clip.Pictures()[index];
    const sim::hevc::SequenceSet& sequence = picture.sequence;
    const sim::hevc::PictureSet& set = picture.set;
    ByteList record(276);
    // Offsets in the record.
    constexpr size_t kSequenceFlags = 0, kPictureFlags = 4, kSizes = 8, kColumnWidths = 36, kRowHeights = 74;
    constexpr size_t kInitialQp = 116, kPredictedFrom = 117, kSurface = 118, kOrderCount = 120;
    constexpr size_t kReferences = 124, kReferenceOrderCounts = 140;
    constexpr size_t kBefore = 204, kAfter = 212, kLongTerm = 220;  // three lists of eight references
    constexpr size_t kDcFactors = 228, kConstant = 236;
    // The first flag becomes bit 0, the next one bit 1, and so on: true, false, true gives 5. A
    // flag added or removed in the middle of a list therefore moves all those after it.
    const auto pack = [](std::initializer_list<bool> flags) {
        uint32_t word = 0, bit = 0;
        for (bool flag : flags) word |= static_cast<uint32_t>(flag) << bit++;
        return word;
    };
    PutU32(record, kSequenceFlags,
           pack({sequence.scalingEnabled, sequence.asymmetricPartitions, sequence.sampleAdaptiveOffset,
                 sequence.pcm, sequence.pcmLoopFilterDisabled, sequence.longTermPresent,
                 sequence.temporalVectors, sequence.strongIntraSmoothing, sequence.separateColorPlanes}));
    PutU32(record, kPictureFlags,
           pack({set.dependentSlices,
                 set.outputFlagPresent,
                 set.signHiding,
                 set.cabacInitPresent,
                 set.constrainedIntra,
                 set.transformSkip,
                 set.qpDelta,
                 set.sliceChromaQpOffsets,
                 set.weightedPrediction,
                 set.weightedBiprediction,
                 set.transquantBypass,
                 set.tiles,
                 set.entropySync,
                 set.uniformTiles,
                 set.loopFilterAcrossTiles,
                 set.loopFilterAcrossSlices,
                 set.deblockingOverride,
                 set.deblockingDisabled,
                 set.listChangesPresent,
                 set.sliceExtensionPresent}));
    // As for H.264, the position gives the offset. The 28 values take the bytes 8 to 35, and the
    // column widths start right after them, so there is no room for another.
    const uint32_t sizes[] = {sequence.chromaFormat,
                              sequence.bitDepthLumaMinus8,
                              sequence.bitDepthChromaMinus8,
                              sequence.log2MaxOrderCountLsbMinus4,
                              sequence.maxPicturesMinus1,
                              sequence.log2MinCodingBlockMinus3,
                              sequence.log2DiffCodingBlock,
                              sequence.log2MinTransformBlockMinus2,
                              sequence.log2DiffTransformBlock,
                              sequence.transformDepthInter,
                              sequence.transformDepthIntra,
                              sequence.pcmBitDepthLumaMinus1,
                              sequence.pcmBitDepthChromaMinus1,
                              sequence.log2MinPcmBlockMinus3,
                              sequence.log2DiffPcmBlock,
                              set.extraSliceBits,
                              static_cast<uint32_t>(sequence.referenceSets.size()),
                              static_cast<uint32_t>(sequence.longTerm.size()),
                              set.activeReferencesMinus1[0],
                              set.activeReferencesMinus1[1],
                              static_cast<uint32_t>(set.cbQpOffset),
                              static_cast<uint32_t>(set.crQpOffset),
                              static_cast<uint32_t>(set.betaOffsetDiv2),
                              static_cast<uint32_t>(set.tcOffsetDiv2),
                              set.qpDeltaDepth,
                              static_cast<uint32_t>(set.columnWidthsMinus1.size()),
                              static_cast<uint32_t>(set.rowHeightsMinus1.size()),
                              set.log2MergeLevelMinus2};
    for (size_t i = 0; i < std::size(sizes); ++i) PutU8(record, kSizes + i, sizes[i]);
    // There is room for 19 widths before the row heights at 74, and for 21 heights before the
    // initial QP at 116. More would overwrite what follows.
    for (size_t i = 0; i < set.columnWidthsMinus1.size(); ++i)
        PutU16(record, kColumnWidths + 2 * i, set.columnWidthsMinus1[i]);
    for (size_t i = 0; i < set.rowHeightsMinus1.size(); ++i)
        PutU16(record, kRowHeights + 2 * i, set.rowHeightsMinus1[i]);
    PutU8(record, kInitialQp, static_cast<uint32_t>(set.initQpMinus26));
    PutU8(record, kPredictedFrom, picture.firstSlice.predictedFrom);
    PutU8(record, kSurface, picture.surface);
    PutU32(record, kOrderCount, static_cast<uint32_t>(picture.orderCount));
    // The list of references, with 0x7F where there is none, and three lists of indices in it: those before
    // and after the picture in output order, and long-term references.
    for (size_t i = 0; i < 15; ++i) PutU8(record, kReferences + i, 0x7F);
    // This fills all three lists of indices at once, as they lie next to each other from 204 to
    // 227. Here 0xFF marks an empty entry, since 0 is a valid index.
    for (size_t i = 0; i < 24; ++i) PutU8(record, kBefore + i, 0xFF);
    size_t before = kBefore, after = kAfter, longTerm = kLongTerm;  // of the next entry in each list
    for (uint32_t i = 0; i < picture.references.size(); ++i) {
        const sim::HevcClip::Reference& reference = picture.references[i];
        PutU8(record, kReferences + i, clip.Pictures()[reference.picture].surface);
        PutU32(record, kReferenceOrderCounts + 4 * i, static_cast<uint32_t>(reference.orderCount));
        // A reference that this picture doesn't use keeps its surface and order count above, but
        // none of the three lists has its index.
        if (!reference.used) continue;
        // This is a reference to one of the three counters, so the increment below moves only that
        // list on. Long-term is tested first, whatever the order count is. For a picture with
        // order count 8 and used references 4, 12 and a long-term 0, the lists start with 0, 1 and
        // 2. More than eight in one list would run into the next.
        size_t& place = reference.longTerm                          ? longTerm
                        : reference.orderCount < picture.orderCount ? before
                                                                    : after;
        PutU8(record, place++, i);
    }
    // The copy below depends on Matrices adding the DC factors last. They fill the bytes 228 to
    // 235, up to kConstant.
    const ByteList matrices = Matrices(picture);
    // The lists for large blocks have a separate DC factor. These eight are in the record, too.
    std::copy(matrices.end() - 8, matrices.end(), record.begin() + kDcFactors);
    PutU8(record, kConstant, 255);  // the engine expects this value
    MessageContent content;
    content.codec = Codec::Hevc;
    content.width = sequence.width;
    content.height = sequence.height;
    content.record = record;
    return content;
}

// The lists are stored in scan order, and the tables give the place in the block for each index.
// Factor i of list 1 goes to 16 + kZigZag4x4[i], for example. Six lists of 16 and two of 64 make
// 224 bytes.
ByteList Matrices(const sim::H264Clip::Picture& picture) {
    ByteList bytes(224);
    for (size_t list = 0; list < 6; ++list) {
        for (size_t i = 0; i < 16; ++i) {
            PutU8(bytes, 16 * list + sim::h264::kZigZag4x4[i], picture.set.scaling.lists4x4[list][i]);
        }
    }
    constexpr size_t k8x8 = 6 * 16;  // after the lists for blocks of 4 x 4
    for (size_t list = 0; list < 2; ++list) {
        for (size_t i = 0; i < 64; ++i) {
            PutU8(bytes, k8x8 + 64 * list + sim::h264::kZigZag8x8[i], picture.set.scaling.lists8x8[list][i]);
        }
    }
    return bytes;
}

// The picture's own lists take precedence over those of the sequence. Unlike for H.264, the
// factors are written in the order in which they are stored, without going through a scan table.
ByteList Matrices(const sim::HevcClip::Picture& picture) {
    const sim::hevc::ScalingLists& lists =
        picture.set.scalingPresent ? picture.set.scaling : picture.sequence.scaling;
    ByteList bytes;
    const auto add = [&bytes](const auto& list) {
        for (uint8_t factor : list) bytes.push_back(std::byte{factor});
    };
    for (const auto& list : lists.lists4x4) add(list);
    for (const auto& list : lists.lists8x8) add(list);
    for (const auto& list : lists.lists16x16) add(list);
    for (const auto& list : lists.lists32x32) add(list);
    // The DC factors must stay at the end, because Describe takes the last eight bytes for its
    // record.
    add(lists.dc16x16);
    add(lists.dc32x32);
    return bytes;
}

// Puts the start code 0, 0, 1 before each slice and keeps the order of the slices.
ByteList WriteBitstream(const std::vector<sim::ByteView>& slices) {
    ByteList stream;
    for (sim::ByteView slice : slices) {
        stream.insert(stream.end(), {std::byte{0}, std::byte{0}, std::byte{1}});
        stream.insert(stream.end(), slice.begin(), slice.end());
    }
    // Fills up with zeros to a multiple of 128 bytes. Slices of 100 and 50 bytes make 156 with
    // their start codes, and so 256. A length that is already a multiple stays, and without slices
    // the result is empty.
    stream.resize((stream.size() + 127) / 128 * 128);
    return stream;
}
