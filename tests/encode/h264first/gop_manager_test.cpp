#include "encode/h264first/gop_manager.h"

#include <gtest/gtest.h>
#include <vector>

namespace mmd::gop_manager_test {
namespace {

struct Coded final : PictureSink {
    bool Submit(const PictureRecord& picture) override {
        frames.push_back(picture.request.frameId);
        return true;
    }

    std::vector<uint32_t> frames;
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
    EXPECT_EQ(coded.frames, (std::vector<uint32_t>{0, 1, 4, 5, 2, 3}));
}

}  // namespace
}  // namespace mmd::gop_manager_test
