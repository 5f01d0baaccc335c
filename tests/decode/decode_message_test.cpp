#include "decode/decode_message.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "simulator/gpu/engines/message_view.h"

namespace mmd::decode_message_test {
namespace {

using Field = DecodeMessage::Field;
using Form = DecodeMessage::Form;
using Record = DecodeMessage::Record;
using sim::MessageView;
using sim::ReadU32;

/// The offset of fields that a form of message doesn't have.
constexpr uint32_t kNowhere = UINT32_MAX;

/// Size of a message that is one block, in bytes.
constexpr uint32_t kBlockBytes = 3556;

// The first item of a message begins after the header, the list of items with an entry for each, and a gap.
// All sizes are in bytes.
constexpr uint32_t kHeaderAndGap = 40, kEntryBytes = 16;
constexpr uint32_t kPictureBytes = 188, kHevcBytes = 276, kOutputBytes = 168;  // sizes of items

DecodeMessage H264Message(Form form) {
    return {form, EngineCodec::NewH264, {Record::Picture, Record::H264, Record::Stream, Record::Output}};
}

/// Data of which neighbouring bytes differ.
std::vector<std::byte> Ramp(size_t size) {
    std::vector<std::byte> bytes(size);
    for (size_t i = 0; i < size; ++i) bytes[i] = std::byte(i * 7 + i / 256 + 1);
    return bytes;
}

/// The simulated engine reads the message.
TEST(DecodeMessage, ContainsTheSameValuesInBothGpuLayouts) {
    for (const Form form : {Form::Block, Form::Items}) {
        DecodeMessage message = H264Message(form);
        // The codec's record for H.264 has 1124 bytes.
        const std::vector<std::byte> record = Ramp(1124);
        message.SetStreamHandle(0x1234);
        message.Set(Field::FeedbackNumber, 77);
        message.Set(Field::Codec, static_cast<uint32_t>(EngineCodec::NewH264));
        message.Set(Field::Width, 1920);
        message.Set(Field::Height, 1088);
        message.Set(Field::BitstreamBytes, 4096);
        message.Set(Field::LumaPitch, 2048);
        message.Set(Field::ChromaPitch, 1024);
        message.Set(Field::LumaOffset, 256);
        message.Set(Field::ChromaOffset, 0x220000);
        // pitches of luma and chroma, tiling, two flags, offsets of luma (top, bottom) and chroma, and tiling
        // again
        message.Set(Field::ScaledTarget, {960, 480, 0, 0, 0, 512, 0, 0x80000, 0, 0});
        message.Place(Record::H264, record);

        const auto view = MessageView::Open(message.Bytes());
        ASSERT_TRUE(view);
        EXPECT_EQ(view->Type(), sim::MessageType::Decode);
        EXPECT_EQ(view->StreamHandle(), 0x1234u);
        EXPECT_EQ(view->FeedbackNumber(), 77u);
        EXPECT_EQ(view->GetCodec(), sim::Codec::H264Next);
        EXPECT_EQ(view->Width(), 1920u);
        EXPECT_EQ(view->Height(), 1088u);
        EXPECT_EQ(view->BitstreamBytes(), 4096u);
        const sim::PlaneFields target = view->Target(), scaled = view->ScaledTarget();
        EXPECT_EQ(target.lumaPitch, 2048u);
        EXPECT_EQ(target.chromaPitch, 1024u);
        EXPECT_EQ(target.lumaOffset, 256u);
        EXPECT_EQ(target.chromaOffset, 0x220000u);
        EXPECT_EQ(scaled.lumaPitch, 960u);
        EXPECT_EQ(scaled.chromaPitch, 480u);
        EXPECT_EQ(scaled.lumaOffset, 512u);
        EXPECT_EQ(scaled.chromaOffset, 0x80000u);
        EXPECT_TRUE(std::ranges::equal(view->Record(), record));
    }
}

/// These are the fields that the simulated engine doesn't read.
TEST(DecodeMessage, WritesEachValueAtTheOffsetThatTheGpuExpects) {
    struct Case {
        Field field;
        uint32_t block;   ///< offset in a message that is one block, in bytes
        uint32_t item;    ///< type of the item with the field, in a message of items
        uint32_t offset;  ///< offset in this item, in bytes
    };
    constexpr uint32_t kPicture = 2, kOutput = 15;                  // types of items
    constexpr uint32_t kPictureOffset = 104, kOutputOffset = 1484;  // where these items begin in the message
    constexpr Case kCases[] = {
        {Field::PictureFlags, kNowhere, kPicture, 4},
        {Field::ReferenceBytes, 36, kPicture, 20},
        {Field::TargetBytes, kNowhere, kPicture, 24},
        {Field::WorkBytes, 44, kPicture, 36},
        {Field::AuxBytes, kNowhere, kPicture, 40},
        {Field::Pitch, 52, kPicture, 72},
        {Field::AlignedHeight, 72, kPicture, 76},
        {Field::EngineMark, kNowhere, kPicture, 160},
        {Field::TileMode, 116, kPicture, 108},
        {Field::TileInfo, 156, kPicture, 112},
        {Field::TiledMark, 120, kPicture, 116},
        {Field::StackedMark, 124, kPicture, 120},
        {Field::LumaTiling, 144, kPicture, 128},
        {Field::ChromaTiling, 148, kPicture, 132},
        {Field::BottomLumaOffset, 132, kPicture, 140},
        {Field::BottomChromaOffset, 140, kPicture, 148},
        {Field::ScaledTileInfo, kNowhere, kOutput, 124},
        {Field::ScaledChromaTiling, 3428, kNowhere, 0},
        {Field::ScalerOn, 3344, kOutput, 44},
        {Field::ScalerPhases, 3356, kOutput, 56},
        {Field::ScalerRows, kNowhere, kOutput, 136},
        {Field::ScalerRatios, kNowhere, kOutput, 144},
        {Field::OutputOptions, 3432, kOutput, 160},
        {Field::ExplicitProfile, 3296, kNowhere, 0},
    };
    constexpr uint32_t kValue = 0xA1B2C3D4;
    for (const Case& test : kCases) {
        SCOPED_TRACE(static_cast<int>(test.field));
        for (const Form form : {Form::Block, Form::Items}) {
            DecodeMessage message = H264Message(form);
            std::vector<std::byte> expected(message.Bytes().begin(), message.Bytes().end());
            // Only the four bytes at the field's offset may change, and nothing if the message lacks the
            // field.
            uint32_t place = test.block;
            if (form == Form::Items)
                place = test.item == kPicture  ? kPictureOffset
                        : test.item == kOutput ? kOutputOffset
                                               : kNowhere;
            if (form == Form::Items && place != kNowhere) place += test.offset;
            if (place != kNowhere) std::memcpy(&expected[place], &kValue, sizeof kValue);
            message.Set(test.field, kValue);
            EXPECT_TRUE(std::ranges::equal(message.Bytes(), expected));
        }
    }
}

TEST(DecodeMessage, BeginsWithTypeOffsetAndSizeOfEachItem) {
    const DecodeMessage message = H264Message(Form::Items);
    const std::span<const std::byte> bytes = message.Bytes();
    // Header and gap have 40 bytes, the list 4 * 16, and the items 188, 1124, 68 and 168.
    ASSERT_EQ(bytes.size(), 1652u);
    EXPECT_EQ(message.BufferBytes(), 1652u);
    // a mark, the message's size, the number of items, the message's type, the stream, and the picture's
    // number
    constexpr uint32_t kHeader[] = {40, 1652, 4, 1, 0, 0};
    for (size_t i = 0; i < std::size(kHeader); ++i) EXPECT_EQ(ReadU32(bytes, 4 * i), kHeader[i]);
    // type, offset and size of each item, and 0
    constexpr uint32_t kDirectory[][4] = {
        {2, 104, 188, 0}, {6, 292, 1124, 0}, {3, 1416, 68, 0}, {15, 1484, 168, 0}};
    for (size_t i = 0; i < 16; ++i) EXPECT_EQ(ReadU32(bytes, 24 + 4 * i), kDirectory[i / 4][i % 4]) << i;
}

TEST(DecodeMessage, IgnoresParametersOfOtherCodecs) {
    DecodeMessage message(Form::Items, EngineCodec::Hevc, {Record::Picture, Record::Hevc, Record::Output});
    EXPECT_EQ(message.BufferBytes(),
              kHeaderAndGap + 3 * kEntryBytes + kPictureBytes + kHevcBytes + kOutputBytes);
    const std::vector<std::byte> before(message.Bytes().begin(), message.Bytes().end());
    message.Place(Record::Stream, Ramp(68));
    message.Place(Record::References, Ramp(168));
    EXPECT_TRUE(std::ranges::equal(message.Bytes(), before));
    // Data that is too long for a record must not overwrite the next one.
    // After the header and the three entries of the list, items follow: picture, HEVC, output.
    constexpr uint32_t kFirstItem = 88;
    message.Place(Record::Hevc, Ramp(500));
    EXPECT_EQ(ReadU32(message.Bytes(), kFirstItem + kPictureBytes + kHevcBytes), 0u);
}

TEST(DecodeMessage, SettingAFlagKeepsTheOtherFlags) {
    constexpr size_t kPictureFlags = 108;  // offset in the message
    DecodeMessage message = H264Message(Form::Items);
    message.SetBits(Field::PictureFlags, DecodeMessage::kInternalTargets, true);
    message.SetBits(Field::PictureFlags, DecodeMessage::kExternalBuffer, true);
    EXPECT_EQ(ReadU32(message.Bytes(), kPictureFlags), 0x21u) << "bit 0 and bit 5";
    message.SetBits(Field::PictureFlags, DecodeMessage::kExternalBuffer, false);
    EXPECT_EQ(ReadU32(message.Bytes(), kPictureFlags), 0x1u);
}

TEST(DecodeMessage, WritesMessagesThatOpenAndCloseAStream) {
    for (const Form form : {Form::Block, Form::Items}) {
        DecodeMessage message = H264Message(form);
        message.SetStreamHandle(9);
        std::vector<std::byte> buffer(message.BufferBytes(), std::byte{0xEE});
        message.WriteCreate(buffer, {.codec = EngineCodec::NewH264,
                                     .option = 0x300,
                                     .width = 720,
                                     .height = 576,
                                     .referenceBytes = 5'000'000});
        auto view = MessageView::Open(buffer);
        ASSERT_TRUE(view);
        EXPECT_EQ(view->Type(), sim::MessageType::Create);
        EXPECT_EQ(view->StreamHandle(), 9u);
        EXPECT_EQ(view->GetCodec(), sim::Codec::H264Next);
        EXPECT_EQ(view->Width(), 720u);
        EXPECT_EQ(view->Height(), 576u);
        // Each form has a value that the other one lacks: the size of the references, or the option.
        if (form == Form::Block) {
            constexpr size_t kMessageBytes = 0, kReferenceBytes = 40;  // offsets in a block
            EXPECT_EQ(ReadU32(buffer, kMessageBytes), kBlockBytes);
            EXPECT_EQ(ReadU32(buffer, kReferenceBytes), 5'000'000u);
        } else {
            constexpr size_t kMessageBytes = 4, kOption = 60;  // offsets in a message of items
            EXPECT_EQ(ReadU32(buffer, kMessageBytes), 1652u) << "the size of the messages for pictures";
            EXPECT_EQ(ReadU32(buffer, kOption), 0x300u);
        }

        // The same buffer is used for the message that closes the stream, which is only a header.
        message.WriteDestroy(buffer);
        view = MessageView::Open(buffer);
        ASSERT_TRUE(view);
        EXPECT_EQ(view->Type(), sim::MessageType::Destroy);
        EXPECT_EQ(view->StreamHandle(), 9u);
        // The message that opened the stream had its width or the offset of its item here. A header is
        // shorter in both forms.
        constexpr size_t kAfterTheHeader = 28;
        EXPECT_EQ(ReadU32(buffer, kAfterTheHeader), 0u) << "left from the other message";
    }
}

TEST(DecodeMessage, HasAShorterLayoutForMotionJpeg) {
    DecodeMessage message(Form::Items, EngineCodec::MotionJpeg,
                          {Record::Picture, Record::None, Record::Stream, Record::Output});
    // The buffer also has to hold the message that opens the stream, which is in the longer layout of items.
    EXPECT_EQ(message.BufferBytes(), 528u);
    message.SetStreamHandle(5);
    message.Set(Field::PictureFlags, 1);
    message.Set(Field::Codec, 8);
    message.Set(Field::Width, 640);
    message.Set(Field::AlignedHeight, 480);
    message.Set(Field::TileInfo, 27);
    message.Set(Field::ScaledTarget, {1, 2, 3});  // past the end of the block
    message.Place(Record::Stream, Ramp(68));

    std::vector<uint32_t> expected(41);
    expected[0] = 164;                 // size of the message in bytes
    expected[1] = 1;                   // its type: decode a picture
    expected[2] = 5;                   // stream
    expected[4] = 8;                   // codec
    expected[5] = 1;                   // flags
    expected[6] = 640;                 // width
    expected[18] = 480;                // height
    expected[39] = expected[40] = 27;  // swizzle mode
    EXPECT_TRUE(std::ranges::equal(message.Bytes(), std::as_bytes(std::span(expected))));
}

}  // namespace
}  // namespace mmd::decode_message_test
