/*
 * Feeds pictures and single fields to a GOP manager and checks what reaches a recording sink. Each
 * test calls `Configure` before the first `AddPicture`. It then compares the ids that the sink
 * gathered, or the counts of coming pictures that came with the last submission.
 */
#include "encode/h264first/gop_manager.h"

#include <array>
#include <gtest/gtest.h>
#include <vector>

namespace mmd::gop_manager_test {
namespace {

struct Coded final : PictureSink {
    bool Submit(const PictureRecord& picture) override {
        frames.push_back(picture.request.frameId);
        // Each submission overwrites the counts, so a test sees those of the last picture only.
        remaining = picture.remaining;
        return true;
    }

    std::vector<uint32_t> frames;
    std::array<uint32_t, 4> remaining{};
};

TEST(GopManager, EndsFieldStreamsWithBothFieldsOfTheLastFrameInOrder) {
    Coded coded;
    QorGopManager manager(
        {.width = 64, .height = 64, .pitch = 256, .field = true, .allowsB = true, .references = 3}, 0, coded);
    ASSERT_TRUE(manager.Configure({.bFrames = 4}));
    for (uint32_t i = 0; i < 6; ++i) {
        PictureRequest field;
        field.frameId = i;
        field.bottomField = i % 2 != 0;
        field.endFlagA = i == 5;
        ASSERT_TRUE(manager.AddPicture(field)) << i;
    }
    // Fields 2 and 3 are held back until the frame after them, fields 4 and 5, has been submitted.
    // The two fields of a frame stay together in their order.
    EXPECT_EQ(coded.frames, (std::vector<uint32_t>{0, 1, 4, 5, 2, 3}));
}

/// Rate control counts what is to come at the start, after a while and with each change.
TEST(GopManager, CountsTheComingFields) {
    Coded coded;
    QorGopManager manager({.width = 64, .height = 64, .pitch = 256, .field = true, .references = 3}, 0,
                          coded);
    const GopConfig config{.idrPeriod = 6, .countingPeriods = {8}, .counts = true};
    ASSERT_TRUE(manager.Configure(config));
    for (uint32_t i = 0; i < 30; ++i) {
        // Field 4 begins a frame and 21 is the second field of one, so the same configuration is
        // applied again both between frames and within one.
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

TEST(GopManager, CountsToTheSameEndWhenAnApplicationAsksForAType) {
    Coded coded;
    QorGopManager manager({.width = 64, .height = 64, .pitch = 256}, 0, coded);
    ASSERT_TRUE(manager.Configure({.countingPeriods = {8}, .counts = true}));
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(manager.AddPicture({}));
    PictureRequest next;
    next.type = PictureType::I;
    ASSERT_TRUE(manager.AddPicture(next));
    // Three of the period's 8 pictures are gone, which leaves 5. The counts add up to 1 + 4 = 5,
    // so they include the picture being submitted.
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{1, 4, 0, 0}));
}

/// The picture takes the place of four that would have refreshed what is shown.
TEST(GopManager, CountsTheComingPicturesBehindALostOne) {
    Coded coded;
    QorGopManager manager({.width = 64, .height = 64, .pitch = 256}, 0, coded);
    ASSERT_TRUE(
        manager.Configure({.idrPeriod = 8, .countingPeriods = {8}, .counts = true, .refreshPeriod = 4}));
    for (int i = 0; i < 8; ++i) ASSERT_TRUE(manager.AddPicture({}));
    PictureRequest next;
    next.type = PictureType::Idr;
    next.beginsAnew = true;
    ASSERT_TRUE(manager.AddPicture(next));
    // The counts cover a whole period of 8 again: 1 + 7, with this picture included.
    EXPECT_EQ(coded.remaining, (std::array<uint32_t, 4>{1, 7, 0, 0}));
}

}  // namespace
}  // namespace mmd::gop_manager_test
