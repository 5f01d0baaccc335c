#include "encode/first/pictures/gop_manager.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <map>
#include <vector>

namespace mmd::first::picture_order_test {
namespace {

struct Coded final : PictureSink {
    bool Submit(const PictureRecord& picture) override {
        frames.push_back(picture.request.frameId);
        remaining = picture.remaining;
        return true;
    }

    std::vector<uint32_t> frames;
    std::array<uint32_t, 4> remaining{};
};

TEST(GopManager, EndsFieldStreamsWithBothFieldsOfTheLastFrameInOrder) {
    Coded coded;
    GopManager manager(
        {.width = 64, .height = 64, .pitch = 256, .field = true, .allowsB = true, .references = 3}, 0, coded);
    ASSERT_TRUE(manager.Configure({.bFrames = 4}));
    for (uint32_t i = 0; i < 6; ++i) {
        PictureRequest field;
        field.frameId = i;
        field.bottomField = i % 2 != 0;
        field.end.first = i == 5;
        ASSERT_TRUE(manager.AddPicture(field)) << i;
    }
    EXPECT_EQ(coded.frames, (std::vector<uint32_t>{0, 1, 4, 5, 2, 3}));
}

/// Rate control gets the number of coming pictures at the start, from time to time, and with each change.
TEST(GopManager, CountsTheComingFields) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256, .field = true, .references = 3}, 0, coded);
    const GopConfig config{.idrPeriod = 6, .countingPeriods = {8}, .counts = true};
    ASSERT_TRUE(manager.Configure(config));
    for (uint32_t i = 0; i < 30; ++i) {
        if (i == 4 || i == 21) {
            ASSERT_TRUE(manager.Configure(config));
        }
        PictureRequest field;
        field.frameId = i;
        field.bottomField = i % 2 != 0;
        if (i == 10) field.type = PictureType::I;
        ASSERT_TRUE(manager.AddPicture(field)) << i;
    }
    EXPECT_EQ(coded.frames.size(), 30u);
}

/// Only a part of these pictures is simulated one by one.
TEST(GopManager, CountsTheComingPicturesOfLongPeriods) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256}, 0, coded);
    ASSERT_TRUE(manager.Configure({.idrPeriod = 8, .countingPeriods = {800'000}, .counts = true}));
    ASSERT_TRUE(manager.AddPicture({}));
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{100'000, 700'000, 0, 0}));
}

TEST(GopManager, CountsToTheSameEndWhenAnApplicationAsksForAType) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256}, 0, coded);
    ASSERT_TRUE(manager.Configure({.countingPeriods = {8}, .counts = true}));
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(manager.AddPicture({}));
    PictureRequest next;
    next.type = PictureType::I;
    ASSERT_TRUE(manager.AddPicture(next));
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{1, 4, 0, 0}));
}

/// The picture replaces four that would have continued the intra refresh.
TEST(GopManager, CountsTheComingPicturesBehindALostOne) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256}, 0, coded);
    ASSERT_TRUE(
        manager.Configure({.idrPeriod = 8, .countingPeriods = {8}, .counts = true, .refreshPeriod = 4}));
    for (int i = 0; i < 8; ++i) ASSERT_TRUE(manager.AddPicture({}));
    PictureRequest next;
    next.type = PictureType::Idr;
    next.forcesIdr = true;
    ASSERT_TRUE(manager.AddPicture(next));
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{1, 7, 0, 0}));
}

/// Only long-term pictures may be referred to, and there are none.
TEST(GopManager, KeepsReferencesThatARefusedPictureWouldForget) {
    for (const PictureType type : {PictureType::Automatic, PictureType::B, PictureType::I}) {
        Coded coded;
        GopManager manager({.width = 64, .height = 64, .pitch = 256, .allowsB = true, .references = 3}, 0,
                           coded);
        ASSERT_TRUE(manager.Configure({.bFrames = 2}));
        for (int i = 0; i < 2; ++i) ASSERT_TRUE(manager.AddPicture({}));
        PictureRequest masked;
        masked.type = type;
        masked.longTermMask = uint16_t{1};
        EXPECT_FALSE(manager.AddPicture(masked));
        for (int i = 0; i < 5; ++i) ASSERT_TRUE(manager.AddPicture({})) << i;
        EXPECT_TRUE(manager.Flush());
        EXPECT_EQ(coded.frames.size(), 7u);
    }
}

/// The DPB of a decoder for an interlaced stream with three references.
struct Decoder final : PictureSink {
    bool Submit(const PictureRecord& picture) override {
        if (picture.type == PictureType::Idr) fields.clear();
        if (!picture.isReference) return true;
        bool isTold = false;
        for (const Marking& marking : picture.markings) {
            if (marking.operation != Marking::kForget) continue;
            isTold = true;
            const auto frame = fields.find(picture.frameNumber - (marking.pictureDifference + 1) / 2);
            if (--frame->second == 0) fields.erase(frame);
        }
        const bool isNew = !fields.contains(picture.frameNumber);
        if (isNew && !isTold && fields.size() == 3) fields.erase(fields.begin());
        ++fields[picture.frameNumber];
        most = std::max(most, fields.size());
        return true;
    }

    std::map<uint32_t, int> fields;  // by their frame number
    size_t most = 0;
};

TEST(GopManager, LeavesDecodersRoomForBFrames) {
    const auto code = [](uint32_t laterBFrames, PictureType laterType) {
        Decoder decoder;
        GopManager manager(
            {.width = 64, .height = 64, .pitch = 256, .field = true, .allowsB = true, .references = 3}, 0,
            decoder);
        EXPECT_TRUE(manager.Configure({.bFrames = 2}));
        for (uint32_t i = 0; i < 40; ++i) {
            if (i == 18) {
                EXPECT_TRUE(manager.Configure({.bFrames = laterBFrames}));
            }
            PictureRequest field;
            field.bottomField = i % 2 != 0;
            if (i >= 18 && (i % 6 == 0 || i % 6 == 2)) field.type = laterType;
            EXPECT_TRUE(manager.AddPicture(field)) << i;
        }
        return decoder.most;
    };
    EXPECT_EQ(code(4, PictureType::Automatic), 3u);
    EXPECT_EQ(code(2, PictureType::B), 3u);
}

}  // namespace
}  // namespace mmd::first::picture_order_test
