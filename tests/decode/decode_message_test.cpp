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

constexpr uint32_t kNowhere = UINT32_MAX;

DecodeMessage H264Message(Form form) {
    return {form, EngineCodec::NewH264, {Record::Picture, Record::H264, Record::Stream, Record::Output}};
}

std::vector<std::byte> Ramp(size_t size) {
    std::vector<std::byte> bytes(size);
    for (size_t i = 0; i < size; ++i) bytes[i] = std::byte(i * 7 + i / 256 + 1);
    return bytes;
}

TEST(DecodeMessage, EngineReadsTheSameInBothForms) {
    for (const Form form : {Form::Block, Form::Items}) {
        DecodeMessage message = H264Message(form);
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

// The fields that the simulated engine doesn't read.
TEST(DecodeMessage, PutsFieldsWhereEnginesLook) {
    struct Case {
        Field field;
        uint32_t block, item, offset;
    };
    constexpr Case kCases[] = {
        {Field::PictureFlags, kNowhere, 2, 4},
        {Field::ReferenceBytes, 36, 2, 20},
        {Field::TargetBytes, kNowhere, 2, 24},
        {Field::WorkBytes, 44, 2, 36},
        {Field::AuxBytes, kNowhere, 2, 40},
        {Field::Pitch, 52, 2, 72},
        {Field::AlignedHeight, 72, 2, 76},
        {Field::EngineMark, kNowhere, 2, 160},
        {Field::TileMode, 116, 2, 108},
        {Field::TileInfo, 156, 2, 112},
        {Field::TiledMark, 120, 2, 116},
        {Field::StackedMark, 124, 2, 120},
        {Field::LumaTiling, 144, 2, 128},
        {Field::ChromaTiling, 148, 2, 132},
        {Field::BottomLumaOffset, 132, 2, 140},
        {Field::BottomChromaOffset, 140, 2, 148},
        {Field::ScaledTileInfo, kNowhere, 15, 124},
        {Field::ScaledChromaTiling, 3428, kNowhere, 0},
        {Field::ScalerOn, 3344, 15, 44},
        {Field::ScalerPhases, 3356, 15, 56},
        {Field::ScalerRows, kNowhere, 15, 136},
        {Field::ScalerRatios, kNowhere, 15, 144},
        {Field::OutputOptions, 3432, 15, 160},
        {Field::ExplicitProfile, 3296, kNowhere, 0},
    };
    constexpr uint32_t kValue = 0xA1B2C3D4;
    for (const Case& test : kCases) {
        SCOPED_TRACE(static_cast<int>(test.field));
        for (const Form form : {Form::Block, Form::Items}) {
            DecodeMessage message = H264Message(form);
            std::vector<std::byte> expected(message.Bytes().begin(), message.Bytes().end());
            uint32_t place = test.block;
            if (form == Form::Items) place = test.item == 2 ? 104 : test.item == 15 ? 1484 : kNowhere;
            if (form == Form::Items && place != kNowhere) place += test.offset;
            if (place != kNowhere) std::memcpy(&expected[place], &kValue, sizeof kValue);
            message.Set(test.field, kValue);
            EXPECT_TRUE(std::ranges::equal(message.Bytes(), expected));
        }
    }
}

TEST(DecodeMessage, ListsItsItems) {
    const DecodeMessage message = H264Message(Form::Items);
    const std::span<const std::byte> bytes = message.Bytes();
    ASSERT_EQ(bytes.size(), 1652u);
    EXPECT_EQ(message.BufferBytes(), 1652u);
    constexpr uint32_t kHeader[] = {40, 1652, 4, 1, 0, 0};
    for (size_t i = 0; i < std::size(kHeader); ++i) EXPECT_EQ(ReadU32(bytes, 4 * i), kHeader[i]);
    constexpr uint32_t kDirectory[][4] = {
        {2, 104, 188, 0}, {6, 292, 1124, 0}, {3, 1416, 68, 0}, {15, 1484, 168, 0}};
    for (size_t i = 0; i < 16; ++i) EXPECT_EQ(ReadU32(bytes, 24 + 4 * i), kDirectory[i / 4][i % 4]) << i;
}

TEST(DecodeMessage, LeavesOutRecordsThatTheCodecHasNot) {
    DecodeMessage message(Form::Items, EngineCodec::Hevc, {Record::Picture, Record::Hevc, Record::Output});
    EXPECT_EQ(message.BufferBytes(), 40u + 3 * 16 + 188 + 276 + 168);
    const std::vector<std::byte> before(message.Bytes().begin(), message.Bytes().end());
    message.Place(Record::Stream, Ramp(68));
    message.Place(Record::References, Ramp(168));
    EXPECT_TRUE(std::ranges::equal(message.Bytes(), before));
    // Data that is too long for a record must not reach the next one.
    message.Place(Record::Hevc, Ramp(500));
    EXPECT_EQ(ReadU32(message.Bytes(), 88 + 188 + 276), 0u);
}

TEST(DecodeMessage, KeepsTheOtherBitsOfAWord) {
    DecodeMessage message = H264Message(Form::Items);
    message.SetBits(Field::PictureFlags, DecodeMessage::kInternalTargets, true);
    message.SetBits(Field::PictureFlags, DecodeMessage::kExternalBuffer, true);
    EXPECT_EQ(ReadU32(message.Bytes(), 108), 0x21u);
    message.SetBits(Field::PictureFlags, DecodeMessage::kExternalBuffer, false);
    EXPECT_EQ(ReadU32(message.Bytes(), 108), 0x1u);
}

TEST(DecodeMessage, OpensAndClosesStreams) {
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
        if (form == Form::Block) {
            EXPECT_EQ(ReadU32(buffer, 0), 3556u);
            EXPECT_EQ(ReadU32(buffer, 40), 5'000'000u);
        } else {
            EXPECT_EQ(ReadU32(buffer, 4), 1652u) << "that of the pictures' messages";
            EXPECT_EQ(ReadU32(buffer, 60), 0x300u);
        }

        message.WriteDestroy(buffer);
        view = MessageView::Open(buffer);
        ASSERT_TRUE(view);
        EXPECT_EQ(view->Type(), sim::MessageType::Destroy);
        EXPECT_EQ(view->StreamHandle(), 9u);
        EXPECT_EQ(ReadU32(buffer, 28), 0u);
    }
}

TEST(DecodeMessage, ShortBlockOfMotionJpeg) {
    DecodeMessage message(Form::Items, EngineCodec::MotionJpeg,
                          {Record::Picture, Record::None, Record::Stream, Record::Output});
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
    expected[0] = 164;
    expected[1] = 1;
    expected[2] = 5;
    expected[4] = 8;
    expected[5] = 1;
    expected[6] = 640;
    expected[18] = 480;
    expected[39] = expected[40] = 27;
    EXPECT_TRUE(std::ranges::equal(message.Bytes(), std::as_bytes(std::span(expected))));
}

}  // namespace
}  // namespace mmd::decode_message_test
