#include <gtest/gtest.h>

#include "codecs/messages.h"
#include "simulator/bitstream/vc1_syntax.h"
#include "simulator/gpu/engines/vc1_picture.h"

namespace mmd::vc1_test {
namespace {

using sim::BitWriter;
using sim::ByteList;

// There are no VC-1 clips, so these tests write pictures bit by bit: intra pictures of a single colour.

constexpr uint32_t kWidth = 176, kHeight = 96, kColumns = kWidth / 16, kRows = kHeight / 16;
// Values in the engine's record: profiles, structures of a picture, no reference, and flags of the sequence.
constexpr uint32_t kSimple = 0, kMain = 1, kAdvanced = 2;
constexpr uint32_t kTop = 1, kBottom = 2, kFrame = 3, kNoSurface = 0xFFFF;
constexpr uint32_t kInterlaced = 1 << 5, kFastChromaVectors = 1 << 4;

/// Writes the quantiser between a picture's type and its macroblocks.
void WriteQuantizer(BitWriter& out) {
    constexpr uint32_t kSteps = 4;  // with this value, a DC step is one sample value
    out.Bits(kSteps, 5);
    out.Flag(false);
}

/// Writes macroblocks whose first block is brighter than grey by `brighter` (1 or 2). The others are
/// predicted from their neighbours.
void WriteBlocks(BitWriter& out, uint32_t brighter, uint32_t rows, bool choosesPrediction) {
    out.Bits(0, 2);   // tables for AC coefficients
    out.Flag(false);  // table for DC coefficients
    for (uint32_t block = 0; block < kColumns * rows; ++block) {
        out.Flag(true);                          // no AC coefficients
        if (choosesPrediction) out.Flag(false);  // no AC prediction
        if (block == 0) {
            out.Bits(1, brighter == 1 ? 2 : 4);  // a DC difference of 1 or 2
            out.Flag(false);                     // its sign: brighter
        } else {
            out.Flag(true);  // no DC difference
        }
        // no DC difference in the other five blocks
        out.Bits(7, 3);
        out.Bits(0, 4);
    }
    out.Close();
}

ByteList MakeMainPicture(uint32_t brighter) {
    BitWriter out;
    out.Bits(0, 2);   // frame count
    out.Flag(false);  // intra
    out.Bits(0, 7);   // buffer fullness
    WriteQuantizer(out);
    WriteBlocks(out, brighter, kRows, /*choosesPrediction=*/true);
    return out.Bytes();
}

/// Writes the bit plane for AC prediction, row by row: no macroblock uses it.
void WriteNoPrediction(BitWriter& out, uint32_t rows) {
    out.Flag(false);
    out.Bits(2, 3);
    out.Bits(0, rows);
}

ByteList MakeAdvancedPicture(uint32_t brighter) {
    BitWriter out;
    out.Bits(0x10D, 32);  // start code of a frame
    out.Bits(6, 3);       // intra
    out.Flag(false);
    WriteQuantizer(out);
    WriteNoPrediction(out, kRows);
    WriteBlocks(out, brighter, kRows, /*choosesPrediction=*/false);
    return out.Bytes();
}

ByteList MakeField(uint32_t brighter, bool isSecond) {
    BitWriter out;
    out.Bits(isSecond ? 0x10C : 0x10D, 32);  // start code of a field or a frame
    if (!isSecond) {
        out.Bits(3, 2);  // fields
        out.Bits(0, 3);  // both intra
        out.Bits(0, 2);  // rounding control, chroma sampling
    }
    WriteQuantizer(out);
    WriteNoPrediction(out, kRows / 2);
    WriteBlocks(out, brighter, kRows / 2, /*choosesPrediction=*/false);
    return out.Bytes();
}

/// Decodes one picture. Returns the first luma samples of its first two lines, or nothing if there is no
/// picture. Fails if the lines of a field have more than one colour.
std::vector<int> Decode(sim::Vc1Picture& decoder, uint32_t profile, uint32_t structure, ByteList data,
                        uint32_t forward = kNoSurface, std::string* damage = nullptr) {
    MessageContent content;
    content.codec = sim::Codec::Vc1;
    content.width = kWidth;
    content.height = kHeight;
    content.record.resize(36);
    // offsets in the engine's record
    constexpr size_t kProfile = 0, kSequence = 8, kTools = 12, kStructure = 16, kChromaFormat = 20,
                     kForward = 28, kBackward = 30;
    PutU32(content.record, kProfile, profile);
    PutU32(content.record, kTools, kFastChromaVectors);  // the simple profile needs it
    PutU32(content.record, kSequence, structure == kFrame ? 0 : kInterlaced);
    PutU32(content.record, kStructure, structure);
    PutU32(content.record, kChromaFormat, 1);  // 4:2:0
    PutU16(content.record, kForward, forward);
    PutU16(content.record, kBackward, kNoSurface);
    data.resize((data.size() + 127) / 128 * 128);
    const ByteList message = WriteMessage(Form::Fixed, content);
    sim::Complaints complaints;
    const auto decoded = decoder.Decode(*sim::MessageView::Open(message), data, complaints);
    if (damage) *damage = complaints.damage;
    if (!decoded) return {};
    std::vector<int> lines;
    for (uint32_t y = 0; y < kHeight; ++y) {
        const auto* const row =
            static_cast<const uint8_t*>(decoded->planes[0].samples) + y * decoded->planes[0].stride;
        for (uint32_t x = 0; x < kWidth; ++x) EXPECT_EQ(row[x], row[0]) << x << ", " << y;
        if (y < 2) lines.push_back(row[0]);
        EXPECT_EQ(row[0], lines[y % 2]);
    }
    return lines;
}

TEST(SimulatedVc1Decoder, DecodesEachProfile) {
    for (const uint32_t brighter : {1, 2}) {
        // The older profiles have a DC of 1024 for grey, which the transform multiplies by 9 / 64, so that
        // they begin at 144. The advanced profile begins at 128.
        const int old = 144 + static_cast<int>(brighter), expected = 128 + static_cast<int>(brighter);
        const std::vector<int> oldFlat{old, old}, flat{expected, expected};
        sim::Vc1Picture simple, main, advanced;
        EXPECT_EQ(Decode(simple, kSimple, kFrame, MakeMainPicture(brighter)), oldFlat);
        EXPECT_EQ(Decode(main, kMain, kFrame, MakeMainPicture(brighter)), oldFlat);
        EXPECT_EQ(Decode(advanced, kAdvanced, kFrame, MakeAdvancedPicture(brighter)), flat);
    }
}

TEST(SimulatedVc1Decoder, ReturnsAFrameAfterItsSecondField) {
    sim::Vc1Picture decoder;
    // The lines of a field have the value 128 and what it is brighter than grey: 129 and 130 by turns.
    for (int frame = 0; frame < 2; ++frame) {
        EXPECT_TRUE(Decode(decoder, kAdvanced, kTop, MakeField(/*brighter=*/1, /*isSecond=*/false)).empty());
        EXPECT_EQ(Decode(decoder, kAdvanced, kBottom, MakeField(/*brighter=*/2, /*isSecond=*/true)),
                  (std::vector{129, 130}));
    }
}

TEST(SimulatedVc1Decoder, ReportsPicturesWhoseReferenceIsMissing) {
    constexpr uint32_t kElsewhere = 5;  // a surface without a picture
    sim::Vc1Picture decoder;
    EXPECT_TRUE(Decode(decoder, kMain, kFrame, MakeMainPicture(/*brighter=*/1), kElsewhere).empty());
    EXPECT_FALSE(Decode(decoder, kMain, kFrame, MakeMainPicture(/*brighter=*/1)).empty());
    // The decoder reports the missing reference for each field, as the second field may never come.
    for (const uint32_t field : {kTop, kBottom}) {
        std::string damage;
        Decode(decoder, kAdvanced, field, MakeField(1, field == kBottom), kElsewhere, &damage);
        EXPECT_EQ(damage, sim::kLacksReference) << field;
    }
}

TEST(SimulatedVc1Decoder, ReportsDamagedBitstreams) {
    sim::Vc1Picture decoder;
    std::string damage;
    EXPECT_FALSE(
        Decode(decoder, kMain, kFrame, MakeMainPicture(/*brighter=*/1), kNoSurface, &damage).empty());
    EXPECT_EQ(damage, "");
    Decode(decoder, kMain, kFrame, ByteList(300, std::byte{0x5A}), kNoSurface, &damage);
    EXPECT_NE(damage, "");
}

}  // namespace
}  // namespace mmd::vc1_test
