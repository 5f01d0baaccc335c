#include "encode/first/pictures/gop_manager.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <map>
#include <vector>

namespace mmd::first::picture_order_test {
namespace {

/// Records what the manager sends to be coded.
struct Coded final : PictureSink {
    bool Submit(const PictureRecord& picture) override {
        frames.push_back(picture.request.frameId);
        remaining = picture.remaining;
        return true;
    }

    std::vector<uint32_t> frames;         // numbers of the pictures, in coding order
    std::array<uint32_t, 4> remaining{};  // I, P and B pictures that are expected in the rate control period,
                                          // and P of an intra refresh
};

/// Three frames with two fields each, of which the second one waits as a B frame. The stream ends with the
/// third frame, to which the B frame refers.
TEST(GopManager, CodesBothFieldsOfTheLastFrameBeforeTheDelayedBFields) {
    Coded coded;
    GopManager manager(
        {.width = 64, .height = 64, .pitch = 256, .field = true, .allowsB = true, .references = 3},
        /*firstIdrId=*/0, coded);
    ASSERT_TRUE(manager.Configure({.bFrames = 4}));
    for (uint32_t i = 0; i < 6; ++i) {
        PictureRequest field;
        field.frameId = i;
        field.bottomField = i % 2 != 0;
        field.end.first = i == 5;  // the stream ends with this field
        ASSERT_TRUE(manager.AddPicture(field)) << i;
    }
    EXPECT_EQ(coded.frames, (std::vector<uint32_t>{0, 1, 4, 5, 2, 3})) << "the first, third and second frame";
}

/// Rate control gets the number of upcoming pictures of each type at the start of a period, and with each
/// change.
TEST(GopManager, CodesAllFieldsWhileItPredictsPictureTypesForRateControl) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256, .field = true, .references = 3},
                       /*firstIdrId=*/0, coded);
    // An IDR picture comes with every sixth field, and new counts for rate control with every eighth one.
    const GopConfig config{.idrPeriod = 6, .countingPeriods = {8}, .counts = true};
    ASSERT_TRUE(manager.Configure(config));
    for (uint32_t i = 0; i < 30; ++i) {
        // Settings change before the third and within the eleventh frame.
        if (i == 4 || i == 21) {
            ASSERT_TRUE(manager.Configure(config));
        }
        PictureRequest field;
        field.frameId = i;
        field.bottomField = i % 2 != 0;
        if (i == 10) field.type = PictureType::I;  // an unexpected type in the middle of a period
        ASSERT_TRUE(manager.AddPicture(field)) << i;
    }
    EXPECT_EQ(coded.frames.size(), 30u) << "a prediction has changed what is coded";
}

/// For such a long period, the manager doesn't go through all pictures, but calculates with IDR periods.
TEST(GopManager, PredictsPictureTypesForLongRateControlPeriods) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256}, /*firstIdrId=*/0, coded);
    ASSERT_TRUE(manager.Configure({.idrPeriod = 8, .countingPeriods = {800'000}, .counts = true}));
    ASSERT_TRUE(manager.AddPicture({}));
    // Each eighth of the 800,000 pictures is an IDR picture, the others are P pictures.
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{100'000, 700'000, 0, 0}));
}

/// The period has eight pictures. After three of them, five are left: the requested I picture and four P
/// pictures.
TEST(GopManager, DoesNotExtendTheRateControlPeriodAfterARequestedIPicture) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256}, /*firstIdrId=*/0, coded);
    ASSERT_TRUE(manager.Configure({.countingPeriods = {8}, .counts = true}));
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(manager.AddPicture({}));
    PictureRequest next;
    next.type = PictureType::I;
    ASSERT_TRUE(manager.AddPicture(next));
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{1, 4, 0, 0})) << "I, P and B, and P of a refresh";
}

/// After a loss, an IDR picture is forced where an intra refresh cycle would begin, and replaces its four
/// pictures. So the next eight are the IDR picture and seven P pictures, none of them of an intra refresh.
TEST(GopManager, PredictsPictureTypesAfterAForcedIdrPicture) {
    Coded coded;
    GopManager manager({.width = 64, .height = 64, .pitch = 256}, /*firstIdrId=*/0, coded);
    ASSERT_TRUE(
        manager.Configure({.idrPeriod = 8, .countingPeriods = {8}, .counts = true, .refreshPeriod = 4}));
    for (int i = 0; i < 8; ++i) ASSERT_TRUE(manager.AddPicture({}));
    PictureRequest next;
    next.type = PictureType::Idr;
    next.forcesIdr = true;
    ASSERT_TRUE(manager.AddPicture(next));
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{1, 7, 0, 0}));
}

/// The refused picture may refer to long-term references only, and there are none.
TEST(GopManager, KeepsAllReferencesWhenItRefusesAPicture) {
    for (const PictureType type : {PictureType::Automatic, PictureType::B, PictureType::I}) {
        Coded coded;
        GopManager manager({.width = 64, .height = 64, .pitch = 256, .allowsB = true, .references = 3},
                           /*firstIdrId=*/0, coded);
        ASSERT_TRUE(manager.Configure({.bFrames = 2}));
        for (int i = 0; i < 2; ++i) ASSERT_TRUE(manager.AddPicture({}));
        PictureRequest masked;
        masked.type = type;
        masked.longTermMask = uint16_t{1};  // only long-term reference 0
        EXPECT_FALSE(manager.AddPicture(masked));
        for (int i = 0; i < 5; ++i) ASSERT_TRUE(manager.AddPicture({})) << i;
        EXPECT_TRUE(manager.Flush());
        EXPECT_EQ(coded.frames.size(), 7u) << "two pictures before the refused one, and five after it";
    }
}

/// The DPB of a decoder for an interlaced stream with three references.
struct Decoder final : PictureSink {
    /// Keeps and drops references as the standard demands of a decoder.
    bool Submit(const PictureRecord& picture) override {
        if (picture.type == PictureType::Idr) fields.clear();
        if (!picture.isReference) return true;
        bool hasMarking = false;  // else the oldest reference is dropped if there are three
        for (const Marking& marking : picture.markings) {
            if (marking.operation != Marking::kForget) continue;
            hasMarking = true;
            // difference_of_pic_nums_minus1 counts fields, and frame_num counts frames.
            const auto frame = fields.find(picture.frameNumber - (marking.pictureDifference + 1) / 2);
            if (--frame->second == 0) fields.erase(frame);
        }
        const bool isNew = !fields.contains(picture.frameNumber);
        if (isNew && !hasMarking && fields.size() == 3) fields.erase(fields.begin());
        ++fields[picture.frameNumber];
        most = std::max(most, fields.size());
        return true;
    }

    std::map<uint32_t, int> fields;  // number of reference fields, by frame_num
    size_t most = 0;                 // most frames that were in the DPB
};

/// The session has three reference frames, also while B frames need a second one.
TEST(GopManager, NeverKeepsMoreReferencesThanTheDecodersDpbHolds) {
    // Codes 20 frames. From the tenth on, the number of B frames or the types change. Returns the size of the
    // fullest DPB.
    const auto code = [](uint32_t laterBFrames, PictureType laterType) {
        Decoder decoder;
        GopManager manager(
            {.width = 64, .height = 64, .pitch = 256, .field = true, .allowsB = true, .references = 3},
            /*firstIdrId=*/0, decoder);
        EXPECT_TRUE(manager.Configure({.bFrames = 2}));
        for (uint32_t i = 0; i < 40; ++i) {
            if (i == 18) {
                EXPECT_TRUE(manager.Configure({.bFrames = laterBFrames}));
            }
            PictureRequest field;
            field.bottomField = i % 2 != 0;
            // The first fields of two out of three frames.
            if (i >= 18 && (i % 6 == 0 || i % 6 == 2)) field.type = laterType;
            EXPECT_TRUE(manager.AddPicture(field)) << i;
        }
        return decoder.most;
    };
    EXPECT_EQ(code(/*laterBFrames=*/4, PictureType::Automatic), 3u);
    EXPECT_EQ(code(/*laterBFrames=*/2, PictureType::B), 3u);
}

}  // namespace
}  // namespace mmd::first::picture_order_test
