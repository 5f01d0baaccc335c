#include <algorithm>
#include <array>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

#include "encode/newer/engine/packet_builder.h"
#include "encode/newer/pictures/h264_headers.h"
#include "encode/newer/pictures/hevc_headers.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/h264_stream.h"
#include "simulator/gpu/engines/hevc_stream.h"
#include "simulator/gpu/engines/slice_header.h"
#include "simulator/player/plain_decode.h"

namespace mmd::stream_headers_test {
namespace {

using Gap = sim::SliceHeaderPacket::Gap;

/// A picture, and the memory in which an engine keeps it.
struct Picture {
    Picture(uint32_t pictureWidth, uint32_t rows)
        : width(pictureWidth), luma(size_t{width} * rows), chroma(size_t{width} * rows / 2) {}

    sim::PictureMemory Memory() { return {luma, chroma, width, width}; }
    /// Draws blocks of 32 x 32 samples, some of which change from one picture to the next. The formulas only
    /// have to give neighbouring blocks different colours, and details different samples.
    void Draw(uint32_t number, bool hasDetails = false) {
        const auto color = [&](size_t x, size_t y, uint32_t plane) {
            const size_t block = x / 32 + 5 * (y / 32);
            const size_t details = hasDetails ? x * y % 23 + (x / 2 + y) % 32 : 0;
            return static_cast<std::byte>(
                40 + (block * 37 + plane * 60 + (number >> block % 3) * 50 + details) % 180);
        };
        for (size_t i = 0; i < luma.size(); ++i) luma[i] = color(i % width, i / width, /*plane=*/0);
        for (size_t i = 0; i < chroma.size(); ++i) {
            chroma[i] = color(i % width, 2 * (i / width), 1 + static_cast<uint32_t>(i % 2));
        }
    }
    bool Equals(const sim::Frame& frame) const {
        for (uint32_t y = 0; y < frame.height; ++y) {
            for (uint32_t x = 0; x < frame.width; ++x) {
                if (frame.planes[0][y * frame.width + x] != std::to_integer<uint32_t>(luma[y * width + x]))
                    return false;
                const auto& plane = frame.planes[1 + x % 2];
                if (plane[y / 2 * (frame.width / 2) + x / 2] !=
                    std::to_integer<uint32_t>(chroma[y / 2 * width + x / 2 * 2 + x % 2])) {
                    return false;
                }
            }
        }
        return true;
    }

    /// Whether no sample of luma differs by more than `mayDiffer`.
    bool IsLike(const Picture& other, int mayDiffer = 2) const {
        return std::ranges::equal(luma, other.luma, [mayDiffer](std::byte a, std::byte b) {
            return std::abs(std::to_integer<int>(a) - std::to_integer<int>(b)) <= mayDiffer;
        });
    }

    uint32_t width;
    std::vector<std::byte> luma, chroma;
};

/// Appends a unit with its start code.
void Append(sim::ByteList& stream, const NalUnit& unit) {
    stream.insert(stream.end(), unit.Bytes().begin(), unit.Bytes().end());
}

/// The packet with the slice header as the simulated engine reads it.
sim::SliceHeaderPacket SendToEngine(PacketBuilder& packets, const SliceTemplate& header) {
    packets.WriteSliceHeader(header);
    return {packets.Words().subspan(2), false};
}

/// Expects that the decoder shows all pictures, cropped as the parameter sets say.
template <typename Sets>
void ExpectShown(const std::vector<sim::Frame>& shown, const std::vector<Picture>& expected,
                 const Sets& sets) {
    ASSERT_EQ(shown.size(), expected.size());
    for (size_t i = 0; i < shown.size(); ++i) EXPECT_TRUE(expected[i].Equals(shown[i])) << "picture " << i;
    EXPECT_EQ(shown[0].width, sets.width - 2 * sets.cropRight);
    EXPECT_EQ(shown[0].height, sets.height - 2 * sets.cropBottom);
}

/// The library writes parameter sets and slice headers, and the simulated engine the macroblocks. A software
/// decoder must show exactly the pictures that the engine has reconstructed.
TEST(H264Headers, AreDecodableWithEachSetting) {
    struct Case {
        const char* name;
        H264ParameterSets sets;
        uint32_t table = 0;           ///< cabac_init_idc
        size_t mostBytes = SIZE_MAX;  ///< in a slice
    };
    const VideoUsability usability{
        .aspectRatio = VideoUsability::AspectRatio{255, 4, 3},  // by width and height
        .overscan = 1,
        .signal = EncodeSignal{.isFullRange = 1},
        .chromaLocation = VideoUsability::ChromaLocation{1, 1},
        .timing = EncodeTiming{.unitsInTick = 1001, .timeScale = 60000, .isFixed = 1}};
    // Name and parameter sets, then cabac_init_idc and the most bytes of a slice if they aren't the default.
    const Case cases[] = {
        {"plain", {}},
        {"cropped", {.cropRight = 5, .cropBottom = 4}},
        {"pic_order_cnt_type 2", {.orderCountType = 2}},
        {"longer picture order counts", {.log2MaxOrderCountLsbMinus4 = 3}},
        {"VUI", {.usability = usability}},
        {"High profile", {.profile = 100}},
        {"CABAC", {.usesCabac = true}},
        {"CABAC, second table", {.usesCabac = true}, 1},
        {"CABAC, third table", {.usesCabac = true, .constrainedIntra = true}, 2},
        {"CAVLC, few bytes", {}, 0, 6000},
        {"CABAC, few bytes", {.usesCabac = true}, 1, 6000},
    };
    constexpr uint32_t kWidth = 320, kHeight = 192;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        H264ParameterSets sets = test.sets;
        sets.width = kWidth;
        sets.height = kHeight;
        sim::ByteList stream;
        Append(stream, WriteH264SequenceSet(sets));
        Append(stream, WriteH264PictureSet(sets));
        // The engine reconstructs pictures in two buffers by turns, as each refers to the one before.
        std::array<Picture, 2> coded{Picture(kWidth, kHeight), Picture(kWidth, kHeight)};
        std::vector<Picture> expected;
        // The library writes the headers, the simulated engine the macroblocks of an IDR picture and five P
        // pictures.
        for (uint32_t number = 0; number < 6; ++number) {
            Picture input(kWidth, kHeight);
            input.Draw(number);
            SliceTemplate header;
            ASSERT_TRUE(WriteH264SliceHeader(sets,
                                             {.isIdr = number == 0,
                                              .isIntra = number == 0,
                                              .frameNumber = number,
                                              .orderCount = 2 * number,
                                              .cabacInitIdc = test.table},
                                             header));
            // The engine copies the header, and fills its gaps.
            PacketBuilder packets(PacketDialect::Of(PacketEngine::GenerationC));
            sim::BitWriter slice;
            SendToEngine(packets, header).Write(slice, [&](Gap gap) {
                if (gap == Gap::FirstMacroblock) slice.Unsigned(0);
                if (gap == Gap::MacroblockQuantizer) slice.Signed(-26);  // slice_qp_delta: quantiser 0
            });
            // With CABAC, macroblocks begin with a new byte (cabac_alignment_one_bit).
            while (sets.usesCabac && slice.Position() % 8 != 0) slice.Flag(true);
            using Type = sim::H264Macroblocks::Type;
            const sim::H264Macroblocks blocks{.type = number == 0 ? Type::I : Type::P,
                                              .width = kWidth,
                                              .height = kHeight,
                                              .input = input.Memory(),
                                              .coded = coded[number % 2].Memory(),
                                              .references = {coded[1 - number % 2].Memory()},
                                              .isArithmetic = sets.usesCabac,
                                              .arithmeticTable = test.table,
                                              .constrainedIntra = sets.constrainedIntra,
                                              .mostBytes = test.mostBytes};
            blocks.Write(slice);
            Append(stream, WriteH264Delimiter(number == 0));
            sim::AppendUnit(stream, slice.Bytes());
            expected.push_back(coded[number % 2]);
        }
        ExpectShown(sim::DecodeH264(stream), expected, sets);
    }
}

/// The same for HEVC, whose slices have more settings.
TEST(HevcHeaders, AreDecodableWithEachSetting) {
    struct Case {
        const char* name;
        HevcParameterSets sets;
        uint32_t table = 0;  ///< cabac_init_flag
        uint32_t maxMergeCandidates = 5;
        bool hasDetails = false;      ///< of the pictures
        size_t mostBytes = SIZE_MAX;  ///< in a slice
    };
    const VideoUsability usability{
        .aspectRatio = VideoUsability::AspectRatio{255, 4, 3},  // by width and height
        .signal = EncodeSignal{.isFullRange = 1},
        .chromaLocation = VideoUsability::ChromaLocation{1, 1},
        .displayWindow = std::array<uint32_t, 4>{1, 2, 3, 100000},  // the last one has a long code
        .timing = EncodeTiming{.unitsInTick = 1001, .timeScale = 60000, .isFixed = 1, .ticksMinus1 = 4}};
    // Name and parameter sets, then what isn't the default: cabac_init_flag, number of merge candidates,
    // whether pictures have details, and the most bytes of a slice.
    const Case cases[] = {
        {"plain", {}},
        {"cropped", {.cropRight = 5, .cropBottom = 4}},
        {"VUI", {.usability = usability}},
        {"sample adaptive offset and loop filter",
         {.sampleAdaptiveOffset = true, .filtersAcrossSlices = true}},
        {"loop filter", {.filtersAcrossSlices = true, .betaOffsetDiv2 = 6, .tcOffsetDiv2 = 6}},
        {"quantisers", {.qpDeltaEnabled = true, .cbQpOffset = 7, .crQpOffset = -12}},
        {"second table", {.transformSkip = true}, 1, 3},
        {"one merge candidate", {.deblockingDisabled = true}, 0, 1},
        {"constrained intra prediction", {.constrainedIntra = true, .log2MergeLevelMinus2 = 4}},
        {"details", {}, 0, 5, true},
        {"details, constrained intra prediction", {.constrainedIntra = true}, 1, 5, true},
        {"details, few bytes", {}, 0, 5, true, 20000},
    };
    constexpr uint32_t kWidth = 320, kHeight = 176;  // the last blocks are smaller
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        HevcParameterSets sets = test.sets;
        sets.width = kWidth;
        sets.height = kHeight;
        sim::ByteList stream;
        for (const auto write : {WriteHevcVideoSet, WriteHevcSequenceSet, WriteHevcPictureSet}) {
            Append(stream, write(sets));
        }
        // The engine reconstructs pictures in two buffers by turns, as each refers to the one before.
        std::array<Picture, 2> coded{Picture(kWidth, kHeight), Picture(kWidth, kHeight)};
        std::vector<Picture> expected;
        // The library writes the headers, the simulated engine the blocks of an IDR picture and five others.
        for (uint32_t number = 0; number < 6; ++number) {
            Picture input(kWidth, kHeight);
            input.Draw(number, test.hasDetails);
            HevcSliceHeader record{.isIntra = number == 0,
                                   .orderCount = number,
                                   .cabacInitMode = test.table,
                                   .maxMergeCandidates = test.maxMergeCandidates};
            if (number != 0) {
                record.type = HevcPictureType::TrailR;
                record.referenceSet = 0;
            }
            SliceTemplate header;
            ASSERT_TRUE(WriteHevcSliceHeader(sets, record, header));
            // The engine copies the header, and fills its gaps.
            PacketBuilder packets(PacketDialect::Of(PacketEngine::GenerationC));
            sim::BitWriter slice;
            SendToEngine(packets, header).Write(slice, [&](Gap gap) {
                if (gap == Gap::FirstSegment) slice.Flag(true);
                if (gap == Gap::Quantizer) slice.Signed(sim::HevcBlocks::kQuantizer - 26);  // slice_qp_delta
                if (gap == Gap::SampleOffsets) slice.Bits(0, 2);  // none for luma and chroma
                if (gap == Gap::LoopFilter) slice.Flag(true);
            });
            slice.Close();
            const sim::HevcBlocks blocks{.isIntra = number == 0,
                                         .width = kWidth,
                                         .height = kHeight,
                                         .shownWidth = kWidth,
                                         .shownHeight = kHeight,
                                         .input = input.Memory(),
                                         .coded = coded[number % 2].Memory(),
                                         .reference = coded[1 - number % 2].Memory(),
                                         .usesOtherTable = test.table == 1,
                                         .mergeCandidates = test.maxMergeCandidates,
                                         .tellsQuantizer = sets.qpDeltaEnabled,
                                         .chromaQuantizer = {sets.cbQpOffset, sets.crQpOffset},
                                         .constrainedIntra = sets.constrainedIntra,
                                         .mostBytes = test.mostBytes};
            blocks.Write(slice);
            Append(stream, WriteHevcDelimiter(number == 0, 0));
            sim::AppendUnit(stream, slice.Bytes());
            // The coded picture may only differ from the input if it has details, or a limited size.
            EXPECT_LT(slice.Bytes().size(), test.mostBytes);
            if (test.mostBytes != SIZE_MAX && number == 0) {
                EXPECT_GT(slice.Bytes().size(), test.mostBytes / 2)
                    << "the picture could have used more of the allowed bytes";
            }
            if (!test.hasDetails) {
                EXPECT_EQ(coded[number % 2].luma, input.luma);
            } else if (test.mostBytes == SIZE_MAX) {
                EXPECT_TRUE(coded[number % 2].IsLike(input));
            }
            expected.push_back(coded[number % 2]);
        }
        ExpectShown(sim::DecodeHevc(stream), expected, sets);
    }
}

/// In a noisy video, each picture changes everywhere, and needs more space than there is: as many bytes as it
/// has as NV12. The loss must be spread, not visible in single places.
TEST(SimulatedH264Engine, SpreadsTheLossOverNoisyPictures) {
    constexpr uint32_t kWidth = 320, kHeight = 192, kNoise = 4, kSlope = 5;
    std::mt19937 random(1);
    std::array<Picture, 2> coded{Picture(kWidth, kHeight), Picture(kWidth, kHeight)};
    // An I picture and a P picture that refers to it, with CAVLC and with CABAC.
    for (const bool isArithmetic : {false, true}) {
        for (uint32_t number = 0; number < 2; ++number) {
            Picture input(kWidth, kHeight);
            for (size_t i = 0; i < input.luma.size(); ++i)
                input.luma[i] = static_cast<std::byte>(50 + i % kWidth / kSlope + random() % kNoise);
            for (std::byte& sample : input.chroma) sample = static_cast<std::byte>(120 + random() % kNoise);
            sim::BitWriter slice;
            const sim::H264Macroblocks blocks{
                .type = number == 0 ? sim::H264Macroblocks::Type::I : sim::H264Macroblocks::Type::P,
                .width = kWidth,
                .height = kHeight,
                .input = input.Memory(),
                .coded = coded[number].Memory(),
                .references = {coded[0].Memory()},
                .isArithmetic = isArithmetic,
                .mostBytes = kWidth * kHeight * 3 / 2};
            blocks.Write(slice);
            EXPECT_LE(slice.Bytes().size(), blocks.mostBytes);
            // Within a macroblock, samples only differ by the slope over 16 columns and the noise.
            EXPECT_TRUE(coded[number].IsLike(input, 16 / kSlope + kNoise + 1)) << "picture " << number;
        }
    }
}

/// A picture with more changes than there is space for. Only blocks that have hardly changed, here those of
/// one row, may be coded without samples.
TEST(SimulatedH264Engine, SkipsOnlyMacroblocksThatHardlyChange) {
    constexpr uint32_t kWidth = 320, kHeight = 192, kBlock = 16, kCalmRow = 9;
    constexpr uint32_t kLittle = 34, kMuch = 60;  // greatest change of a sample, in that row and elsewhere
    std::mt19937 random(1);
    // Random samples that grow from one picture to the next, by less than `change`.
    Picture before(kWidth, kHeight), now(kWidth, kHeight), coded(kWidth, kHeight);
    for (size_t i = 0; i < now.luma.size(); ++i) {
        const uint32_t last = 1 + random() % 180, change = i / kWidth / kBlock == kCalmRow ? kLittle : kMuch;
        before.luma[i] = std::byte(last);
        now.luma[i] = std::byte(last + random() % change);
    }
    for (Picture* const picture : {&before, &now}) std::ranges::fill(picture->chroma, std::byte{128});
    sim::BitWriter slice;
    const sim::H264Macroblocks blocks{.type = sim::H264Macroblocks::Type::P,
                                      .width = kWidth,
                                      .height = kHeight,
                                      .input = now.Memory(),
                                      .coded = coded.Memory(),
                                      .references = {before.Memory()},
                                      .mostBytes = kWidth * kHeight * 3 / 2};
    blocks.Write(slice);
    EXPECT_LE(slice.Bytes().size(), blocks.mostBytes);
    EXPECT_TRUE(coded.IsLike(now, kLittle)) << "a block that changes much was skipped";
}

/// Chroma of a field with the other parity lies between its rows, so the edges can't be copied unchanged.
TEST(SimulatedH264Engine, KeepsChromaOfFieldsThatReferToTheOtherParity) {
    constexpr uint32_t kWidth = 320, kHeight = 192;
    Picture reference(kWidth, kHeight);
    reference.Draw(3);
    // What the standard adds to vertical chroma vectors: nothing, or 2 or -2 if the parities differ.
    for (const int32_t shift : {0, 2, -2}) {
        SCOPED_TRACE(testing::Message() << "chroma shift " << shift);
        Picture coded(kWidth, kHeight);
        sim::BitWriter slice;
        const sim::H264Macroblocks blocks{.type = sim::H264Macroblocks::Type::P,
                                          .width = kWidth,
                                          .height = kHeight,
                                          .input = reference.Memory(),
                                          .coded = coded.Memory(),
                                          .references = {reference.Memory()},
                                          .chromaShift = shift};
        blocks.Write(slice);
        EXPECT_EQ(coded.chroma, reference.chroma);
        EXPECT_EQ(slice.Bytes().size() > 1000, shift != 0)
            << "only a reference of the same parity can be copied";
    }
}

/// The bytes of a NAL unit with its start code, as text.
std::string Hex(const NalUnit& unit) {
    std::string text;
    for (const std::byte byte : unit.Bytes()) {
        constexpr std::string_view kDigits = "0123456789ABCDEF";
        text += kDigits[std::to_integer<size_t>(byte >> 4)];
        text += kDigits[std::to_integer<size_t>(byte & std::byte{15})];
    }
    return text;
}

/// Decoders skip these units or hardly read them, so other tests wouldn't find a wrong one. Each begins with
/// the start code 00000001 and the NAL unit header, and ends with a stop bit.
TEST(StreamHeaders, HaveTheBytesThatTheStandardsDefine) {
    EXPECT_EQ(Hex(WriteH264Delimiter(/*isIntra=*/true)), "000000010910");
    EXPECT_EQ(Hex(WriteH264Delimiter(/*isIntra=*/false)), "000000010930");
    EXPECT_EQ(Hex(WriteH264Prefix(/*isIdr=*/true, /*isReference=*/true, /*temporalId=*/0)),
              "000000016EC0800720");
    EXPECT_EQ(Hex(WriteH264Prefix(/*isIdr=*/false, /*isReference=*/false, /*temporalId=*/2)),
              "000000010E808047");
    EXPECT_EQ(Hex(WriteHevcDelimiter(/*isIntra=*/false, /*layer=*/2)), "00000001460330");
    EXPECT_EQ(Hex(WriteHevcContentLight({.brightest = 1000, .brightestMean = 400})),
              "000000014E01900403E8019080");
    EXPECT_EQ(WriteHevcMasteringDisplay({}).Bytes().size(), 44u) << "with emulation prevention";
    EXPECT_EQ(Hex(WriteHevcVideoSet(
                  {.level = 120, .hasTenBits = true, .layers = 4, .maxDecPicBufferingMinus1 = 4})),
              "0000000140010C07FFFF022000000300B0000003000003007800001702"
              "40");
}

}  // namespace
}  // namespace mmd::stream_headers_test
