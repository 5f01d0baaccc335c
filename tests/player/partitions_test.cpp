#include <gtest/gtest.h>

#include "encode/film.h"
#include "player/film.h"
#include "simulator/bitstream/hevc_syntax.h"
#include "simulator/bitstream/mpeg4_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/hevc_stream.h"

// Pictures with partitions or references that no available encoder writes.

namespace mmd::partitions_test {
namespace {

using sim::BitWriter;
using sim::ByteList;
using sim::Frame;

/// Plays a stream with Direct3D 9 and 11, on each of two GPUs that supports the codec. Fails if a frame is
/// wrong.
void ExpectCorrectOnBothHosts(const char* name, const ByteList& stream, std::vector<Frame> frames) {
    const TestVideo video{sim::OpenClip(name, stream), std::move(frames)};
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        if (!sim::IsOffered(device, video.clip.stream)) continue;
        ExpectCorrectPlayback(device, video);
        ExpectCorrectPlayback(bed.OpenDx11(), video);
    }
}

/// Codes an intra picture with four tiles of different sizes, each in its own slice.
void CodeInTiles(ByteList& stream, const Frame& frame, const sim::hevc::SequenceSet& sequence,
                 const sim::hevc::PictureSet& set) {
    constexpr uint32_t kBlock = 64;
    const uint32_t right = (set.columnWidthsMinus1[0] + 1) * kBlock,
                   below = (set.rowHeightsMinus1[0] + 1) * kBlock;
    // The coder reads semi-planar pictures, in which Cb and Cr alternate.
    ByteList luma, chroma;
    for (const uint16_t sample : frame.planes[0]) luma.push_back(static_cast<std::byte>(sample));
    for (size_t i = 0; i < frame.planes[1].size(); ++i) {
        for (const size_t plane : {1, 2}) chroma.push_back(static_cast<std::byte>(frame.planes[plane][i]));
    }
    ByteList codedLuma(luma.size()), codedChroma(chroma.size());
    // Code the four tiles, each from its part of the picture.
    for (const uint32_t y : {0u, below}) {
        for (const uint32_t x : {0u, right}) {
            const auto placeIn = [&](ByteList& rows, ByteList& pairs) -> sim::PictureMemory {
                return {std::span(rows).subspan(size_t{y} * frame.width + x),
                        std::span(pairs).subspan(size_t{y} / 2 * frame.width + x), frame.width, frame.width};
            };
            const uint32_t width = x == 0 ? right : frame.width - right,
                           height = y == 0 ? below : frame.height - below;
            BitWriter out;
            sim::hevc::SliceHeader slice;
            slice.first = x + y == 0;
            // The index of the first block in raster order.
            slice.address = (y * frame.width / kBlock + x) / kBlock;
            sim::hevc::WriteSliceStart(out, sim::hevc::UnitHeader::kIdr, slice, sequence, set);
            out.Signed(sim::HevcBlocks::kQuantizer - 26);
            out.Unsigned(0);  // num_entry_point_offsets
            out.Close();
            sim::HevcBlocks{.width = width,
                            .height = height,
                            .shownWidth = width,
                            .shownHeight = height,
                            .input = placeIn(luma, chroma),
                            .coded = placeIn(codedLuma, codedChroma),
                            .reference = {}}
                .Write(out);
            sim::AppendUnit(stream, out.Bytes());
        }
    }
}

TEST(HevcDecoding, SupportsTilesOfDifferentSizes) {
    sim::hevc::SequenceSet sequence;
    sequence.width = 320;
    sequence.height = 192;
    sequence.log2DiffCodingBlock = sequence.log2DiffTransformBlock = 3;
    sequence.transformDepthInter = sequence.transformDepthIntra = 4;
    sim::hevc::PictureSet set;
    set.tiles = set.deblockingDisabled = true;
    set.uniformTiles = false;
    set.columnWidthsMinus1 = {1};  // the left tiles are two blocks of 64 wide, the upper ones one block high
    set.rowHeightsMinus1 = {0};
    ByteList stream;
    sim::hevc::WriteVideoSet(stream, sequence);
    sim::hevc::WriteSequenceSet(stream, sequence);
    sim::hevc::WritePictureSet(stream, set);
    std::vector<Frame> frames;
    for (const uint32_t number : {0xA5, 0x3C}) {
        frames.push_back(encode_test::DrawPicture(number, sequence.width, sequence.height));
        CodeInTiles(stream, frames.back(), sequence, set);
    }
    ExpectCorrectOnBothHosts("tiles.hevc", stream, frames);
}

/// Two grey pictures, and two that copy them: one copies a long-term reference, the other a picture older
/// than the last one.
TEST(HevcDecoding, SupportsLongTermAndOlderShortTermReferences) {
    using sim::hevc::SliceHeader;
    constexpr uint32_t kSide = 64;
    sim::hevc::SequenceSet sequence;
    sequence.width = sequence.height = kSide;
    sequence.maxPicturesMinus1 = 3;
    sequence.log2DiffCodingBlock = sequence.log2DiffTransformBlock = 3;
    sequence.transformDepthInter = sequence.transformDepthIntra = 4;
    sequence.longTermPresent = true;
    sim::hevc::PictureSet set;
    set.deblockingDisabled = true;
    ByteList stream;
    sim::hevc::WriteVideoSet(stream, sequence);
    sim::hevc::WriteSequenceSet(stream, sequence);
    sim::hevc::WritePictureSet(stream, set);

    std::vector<Frame> frames;
    // Codes a picture of the brightness `luma`. Pictures that aren't intra copy one with the same brightness.
    const auto code = [&](uint16_t luma, SliceHeader slice) {
        const std::vector<uint16_t> grey(kSide * kSide / 4, 128);
        slice.first = true;
        slice.orderCountLsb = static_cast<uint32_t>(frames.size());
        frames.push_back({kSide, kSide, {std::vector<uint16_t>(kSide * kSide, luma), grey, grey}});
        ByteList samples(kSide * kSide, static_cast<std::byte>(luma)),
            colors(kSide * kSide / 2, std::byte{128});
        const sim::PictureMemory memory{samples, colors, kSide, kSide};
        BitWriter out;
        const bool isFirst = slice.orderCountLsb == 0, isIntra = slice.type == SliceHeader::kI;
        sim::hevc::WriteSliceStart(out,
                                   isFirst ? sim::hevc::UnitHeader::kIdr : sim::hevc::UnitHeader::kTrailing,
                                   slice, sequence, set);
        if (!isIntra) {
            out.Flag(false);  // num_ref_idx_active_override_flag
            out.Unsigned(0);  // five_minus_max_num_merge_cand
        }
        out.Signed(sim::HevcBlocks::kQuantizer - 26);
        out.Close();
        sim::HevcBlocks{.isIntra = isIntra,
                        .width = kSide,
                        .height = kSide,
                        .shownWidth = kSide,
                        .shownHeight = kSide,
                        .input = memory,
                        .coded = memory,
                        .reference = memory}
            .Write(out);
        sim::AppendUnit(stream, out.Bytes());
    };
    // The braces list short-term references by their distance in output order, and long-term ones by their
    // order count, each with whether the picture uses it. Picture 0 becomes the long-term reference, so that
    // picture 2 copies it, and picture 3 copies picture 1.
    code(60, {});
    code(180, {.references = {{{-1, false}}}, .longTerm = {}});
    code(60, {.type = SliceHeader::kP, .references = {{{-1, false}}}, .longTerm = {{0, true, {}}}});
    code(180,
         {.type = SliceHeader::kP, .references = {{{-1, false}, {-2, true}}}, .longTerm = {{0, false, {}}}});
    ExpectCorrectOnBothHosts("old.hevc", stream, frames);
}

/// An intra picture of one colour, and a predicted one that copies it. With data partitioning, DC
/// coefficients and motion vectors come before a marker, and all other coefficients after the marker.
TEST(Mpeg4Decoding, SupportsDataPartitioning) {
    constexpr uint32_t kSide = 64, kBlocks = kSide / 16 * (kSide / 16), kBrighter = 5;
    sim::mpeg4::Layer layer;
    layer.width = layer.height = kSide;
    layer.dataPartitioned = true;
    ByteList stream;
    sim::mpeg4::Write(stream, layer);
    for (const uint32_t picture : {0, 1}) {
        BitWriter out;
        out.Bits(0x100 | sim::mpeg4::kPicture, 32);
        out.Bits(picture, 2);               // vop_coding_type: intra, predicted
        out.Bits(1, 2);                     // modulo_time_base 0, and a marker
        out.Bits(picture, 5);               // vop_time_increment
        out.Bits(3, 2);                     // a marker, and vop_coded
        if (picture == 1) out.Flag(false);  // vop_rounding_type
        out.Bits(0, 3);                     // intra_dc_vlc_thr
        out.Bits(4, 5);  // vop_quant: up to 4, DC coefficients are coded as the plain mean of a block
        if (picture == 0) {
            for (uint32_t i = 0; i < kBlocks; ++i) {
                out.Flag(true);  // mcbpc: an intra macroblock without coefficients of chroma
                if (i == 0) {
                    out.Bits(2 << 3 | kBrighter, 6);  // a DC difference of three bits
                } else {
                    out.Bits(3, 3);  // no DC difference
                }
                out.Bits(3 << 6 | 3 << 3 | 3, 9);  // DC differences of 0: like the neighbouring blocks
                out.Bits(0xF, 4);                  // grey
            }
            out.Bits(0x6B001, 19);                                  // dc_marker
            for (uint32_t i = 0; i < kBlocks; ++i) out.Bits(3, 5);  // no AC coefficients
        } else {
            out.Bits(1, 3);                         // vop_fcode_forward
            out.Bits((1 << kBlocks) - 1, kBlocks);  // not_coded: each macroblock is copied
            out.Bits(0x1F001, 17);                  // motion_marker
        }
        // Pad to a whole byte with a 0 and ones.
        const auto last = static_cast<uint32_t>(8 - out.Position() % 8);
        out.Bits((1u << (last - 1)) - 1, last);
        stream.insert(stream.end(), out.Bytes().begin(), out.Bytes().end());
    }
    const std::vector<uint16_t> grey(kSide * kSide / 4, 128);
    const Frame frame{kSide, kSide, {std::vector<uint16_t>(kSide * kSide, 128 + kBrighter), grey, grey}};
    ExpectCorrectOnBothHosts("partitions.m4v", stream, {frame, frame});
}

}  // namespace
}  // namespace mmd::partitions_test
