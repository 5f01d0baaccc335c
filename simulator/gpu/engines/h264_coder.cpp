/*
 * Turns one coded picture into the H.264 units that a decoder reads: parameter sets if the picture
 * asks for them, then its messages, then its slices. The macroblock writer cuts the picture into
 * slices and calls back for the header of each. Nothing is kept between calls, so frame numbers,
 * order and reference commands must come from the caller. Parameter sets and slice headers are
 * derived from the same stream properties, which must stay unchanged until new sets are sent, or
 * decoders would misread the headers.
 */
#include "simulator/gpu/engines/h264_coder.h"

#include <algorithm>

#include "simulator/bitstream/h264_syntax.h"
#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

// The sequence set stores this width minus 4, so 4 is the least possible. Frame numbers wrap at
// 16.
constexpr uint32_t kH264Block = 16, kFrameNumberBits = 4;

void WriteHeaders(ByteList& out, const H264Coder::Stream& stream) {
    const uint32_t columns = (stream.width + kH264Block - 1) / kH264Block,
                   rows = (stream.height + kH264Block - 1) / kH264Block;
    h264::SequenceSet sequence;
    sequence.profile = stream.profile;
    sequence.constraintFlags = stream.constraintFlags;
    sequence.level = stream.level;
    sequence.log2MaxFrameNumMinus4 = kFrameNumberBits - 4;
    sequence.log2MaxOrderCountLsbMinus4 = stream.orderBits - 4;
    sequence.orderCountType = stream.orderType;
    sequence.referenceFrames = stream.references;
    sequence.mayLackNumbers = stream.hasLayers;
    sequence.widthInMbs = columns;
    sequence.heightInMapUnits = rows;
    sequence.frameMbsOnly = !stream.isOfFields;
    const uint32_t fields = stream.isOfFields ? 2 : 1;
    // An explicit crop counts in units of two samples and replaces the automatic one, so it must
    // include the padding to whole macroblocks. Otherwise only the padding is cut: a height of
    // 1080 gives 68 rows, or 1088 lines, and a bottom crop of 8. For fields, the height is that of
    // one field, hence the doubling.
    if (const auto& crop = stream.crop; crop != std::array<uint32_t, 4>{}) {
        sequence.cropLeft = 2 * crop[0];
        sequence.cropRight = 2 * crop[1];
        sequence.cropTop = 2 * fields * crop[2];
        sequence.cropBottom = 2 * fields * crop[3];
    } else {
        sequence.cropRight = columns * kH264Block - stream.width;
        sequence.cropBottom = (rows * kH264Block - stream.height) * fields;
    }
    const auto writeUsability = [&](BitWriter& set) { stream.messages.WriteUsability(set); };
    if (stream.messages.usability) {
        h264::WriteSequenceSet(out, sequence, writeUsability);
    } else {
        h264::WriteSequenceSet(out, sequence);
    }
    BitWriter set;
    set.Bits(0x68, 8);
    set.Unsigned(0);
    set.Unsigned(0);
    set.Flag(stream.isArithmetic);
    set.Flag(false);
    // One slice group, then one active reference in each list by default, which slice headers rely
    // on when they don't override the number.
    set.Unsigned(0);
    set.Unsigned(0);
    set.Unsigned(0);
    set.Bits(0, 3);  // weighted_pred_flag, weighted_bipred_idc
    for (int i = 0; i < 3; ++i) set.Signed(0);
    set.Bits(0b100, 3);  // slice headers switch deblocking off
    set.Close();
    AppendUnit(out, set.Bytes());
}

void WriteSliceHeader(BitWriter& out, const H264Coder::Picture& picture, const H264Coder::Stream& stream,
                      uint32_t macroblock) {
    // Gives 0x65 for an IDR picture, 0x61 for another reference and 0x01 for the rest. An IDR
    // picture must also be marked as a reference.
    out.Bits((picture.isReference ? 0x60 : 0) | (picture.isIdr ? 5 : 1), 8);
    out.Unsigned(macroblock);
    out.Unsigned(static_cast<uint32_t>(picture.type));
    out.Unsigned(0);
    out.Bits(picture.frameNumber % (1 << kFrameNumberBits), kFrameNumberBits);
    if (stream.isOfFields) out.Flag(true);
    if (stream.isOfFields) out.Flag(picture.isBottom);
    if (picture.isIdr) out.Unsigned(picture.idrId);
    const uint32_t order = (stream.isOfFields ? 1 : 2) * picture.order;  // each field counts
    // Frames advance by two: with 4 bits, order 9 becomes 18 and is written as 2.
    if (stream.orderType == 0) out.Bits(order % (1 << stream.orderBits), stream.orderBits);
    const size_t lists = picture.type == H264Coder::Type::I ? 0 : picture.type == H264Coder::Type::B ? 2 : 1;
    if (lists == 2) out.Flag(true);   // direct_spatial_mv_pred_flag
    if (lists != 0) out.Flag(false);  // num_ref_idx_active_override_flag
    for (size_t list = 0; list < lists; ++list) {
        out.Flag(!picture.lists[list].empty());
        if (picture.lists[list].empty()) continue;
        for (const auto& [kind, value] : picture.lists[list]) {
            // Command 0 subtracts from the predicted picture number, so its value must already be
            // the difference minus one; command 2 names a long-term picture. 3 ends the list.
            out.Unsigned(kind == 1 ? 0 : 2);
            out.Unsigned(value);
        }
        out.Unsigned(3);
    }
    constexpr uint32_t kForget = 1, kForgetLongTerm = 2, kKeep = 3, kLimit = 4, kKeepThis = 6;
    if (picture.isIdr) {
        out.Flag(false);
        // An IDR picture has no list of commands, just this flag to become a long-term reference;
        // other markings are ignored.
        out.Flag(
            std::ranges::any_of(picture.markings, [](const auto& m) { return m.operation == kKeepThis; }));
    } else if (picture.isReference) {
        out.Flag(!picture.markings.empty());
        for (const auto& [operation, first, second] : picture.markings) {
            out.Unsigned(operation);
            if (operation == kForget || operation == kKeep) out.Unsigned(first);
            if (operation == kForgetLongTerm || operation == kKeep || operation == kLimit ||
                operation == kKeepThis) {
                out.Unsigned(second);
            }
        }
        if (!picture.markings.empty()) out.Unsigned(0);
    }
    if (stream.isArithmetic && lists != 0) out.Unsigned(0);
    // The picture set starts at quantizer 26, so this difference gives 0.
    constexpr int32_t kToQuantizer0 = -26;
    out.Signed(kToQuantizer0);
    out.Unsigned(1);
    while (stream.isArithmetic && out.Position() % 8 != 0) out.Flag(true);
}

}  // namespace

ByteList H264Coder::Code(const Stream& stream, const Picture& picture) {
    ByteList units;
    if (picture.insertsHeaders) WriteHeaders(units, stream);
    stream.messages.AppendTo(units, picture.messages);
    const H264Macroblocks blocks{.type = picture.type,
                                 .width = stream.width,
                                 .height = stream.height,
                                 .input = picture.input,
                                 .coded = picture.coded,
                                 .references = picture.references,
                                 .chromaShift = picture.chromaShift,
                                 .isArithmetic = stream.isArithmetic,
                                 .freshFrom = picture.freshFrom,
                                 .freshEnd = picture.freshEnd,
                                 .perSlice = stream.macroblocksPerSlice};
    // The header goes into the same bit writer as the macroblocks, since without arithmetic coding
    // they follow it without alignment.
    blocks.Write(units,
                 [&](BitWriter& out, uint32_t first) { WriteSliceHeader(out, picture, stream, first); });
    return units;
}

}  // namespace sim
