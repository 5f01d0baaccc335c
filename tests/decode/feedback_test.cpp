#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "decode/decode_bed.h"
#include "decode/feedback_queue.h"
#include "decode/status_history.h"
#include "simulator/gpu/engines/message_view.h"

namespace mmd::feedback_test {
namespace {

using enum DecodeFeature;
using sim::ReadU32;

/// The status of the picture with this number. Its entry begins with the number, and has `bytes`.
PictureStatus StatusOf(uint32_t number, uint8_t bytes = 8) {
    PictureStatus status{.feedbackNumber = number, .bytes = bytes};
    std::memcpy(status.entry.data(), &number, sizeof number);
    return status;
}

/// The library prepares the feedback buffer, and the engine fills it in. Newer engines write a list of items.
TEST(DecodeFeedbackBuffer, HasSpaceForEachReportThatTheGpuSupports) {
    struct Case {
        DecodeFeatures features;
        uint32_t items;               ///< those that the GPU supports, a bit for each type
        uint32_t bytes;               ///< expected size of the buffer
        uint32_t report, logLevel;    ///< expected offsets; 0: the buffer has no log level
        std::vector<uint32_t> words;  ///< expected at the buffer's start; all others must be 0
    };
    // A list has the size of its header, that of the buffer and the number of items. After four zeros, the
    // type, offset and size of each item follow, and a zero.
    const Case cases[] = {
        // a small and a large block, which begin with their size
        {{}, 0, 2048, 4, 184, {2048}},
        {{LargeFeedback, ItemFeedback}, 0, 131072, 4, 0, {131072}},
        // lists without an item, with one, and with all
        {{ItemFeedback}, 0, 44, 12, 0, {44, 44}},
        {{ItemFeedback}, 0b10, 200, 12, 0, {44, 200, 1, 0, 0, 0, 0, 1, 60, 140}},
        {{ItemFeedback}, 0b1111111110, 81512, 12, 79928, {44, 81512, 9,     0, 0, 0, 0,  //
                                                          1,  188,   140,   0,           //
                                                          9,  328,   12,    0,           //
                                                          2,  340,   8800,  0,           //
                                                          3,  9140,  65536, 0,           //
                                                          4,  74676, 1024,  0,           //
                                                          5,  75700, 4192,  0,           //
                                                          6,  79892, 36,    0,           //
                                                          7,  79928, 512,   0,           //
                                                          8,  80440, 1072}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.bytes);
        FeedbackLayout layout{DecodeCaps({.features = test.features, .feedbackItems = test.items})};
        std::vector<std::byte> block(layout.Template().begin(), layout.Template().end());
        std::vector<uint32_t> words = test.words;
        words.resize(test.bytes / sizeof(uint32_t));
        ASSERT_TRUE(std::ranges::equal(block, std::as_bytes(std::span(words))));

        // Levels above the highest one are reduced to it. Layouts without a log stay as they are.
        layout.SetLogLevel(9);
        if (test.logLevel != 0) {
            EXPECT_EQ(ReadU32(layout.Template(), test.logLevel), 4u) << "the highest level";
        } else {
            EXPECT_TRUE(std::ranges::equal(layout.Template(), block));
        }

        // Write what the engine would report, and read it.
        constexpr uint32_t kAnswer[] = {0x12345, 2, 99};  // number of the picture, status, damaged blocks
        std::memcpy(&block[test.report], kAnswer, sizeof kAnswer);
        const PictureReport report = layout.Read(block);
        EXPECT_EQ(report.feedbackNumber, 0x12345u);
        EXPECT_EQ(report.status, 2u);
        EXPECT_EQ(report.affectedBlocks, 99u);
    }
}

TEST(DecodeStatusHistory, ReturnsTheLast512PicturesNewestFirst) {
    StatusHistory history;
    std::array<std::byte, 20> out;  // space for two entries and a half
    out.fill(std::byte{0xEE});
    // Without pictures, the application gets zeros.
    history.Take(out);
    EXPECT_TRUE(std::ranges::all_of(out, [](std::byte value) { return value == std::byte{}; }));

    for (uint32_t number = 1; number <= 5; ++number) history.Push(StatusOf(number));
    out.fill(std::byte{0xEE});
    history.Take(out);
    constexpr size_t kEntryBytes = 8;
    EXPECT_EQ(ReadU32(out, 0), 5u);
    EXPECT_EQ(ReadU32(out, kEntryBytes), 4u);
    EXPECT_EQ(ReadU32(out, 16), 0u) << "an incomplete entry";

    // The application hasn't read pictures 1 to 3 yet. Add 512 more, as many as the history has space for, so
    // that these three are dropped. The application asks for up to 600.
    for (uint32_t number = 6; number <= 517; ++number) history.Push(StatusOf(number));
    std::vector<std::byte> all(kEntryBytes * 600);
    history.Take(all);
    EXPECT_EQ(ReadU32(all, 0), 517u);
    EXPECT_EQ(ReadU32(all, kEntryBytes * 511), 6u);
    EXPECT_EQ(ReadU32(all, kEntryBytes * 512), 0u) << "older pictures are forgotten";
    history.Take(all);
    EXPECT_EQ(ReadU32(all, 0), 0u) << "each picture is returned once";
}

TEST(DecodeStatus, StoresTheGpusReportInItsLastFourBytes) {
    PictureStatus status = StatusOf(7, 12);
    status.Add({.feedbackNumber = 7, .status = 3, .affectedBlocks = 0x1234});
    EXPECT_EQ(ReadU32(status.Entry(), 0), 7u);
    EXPECT_EQ(ReadU32(status.Entry(), 8), 0x12340003u) << "the number of blocks, and the status";
}

/// A queue for three pictures.
class FeedbackQueueTest : public ::testing::Test {
protected:
    FeedbackQueueTest() { EXPECT_EQ(queue.Create(3), Status::Ok); }

    /// Adds a picture that the engine has already decoded.
    void Submit(uint32_t number) {
        ASSERT_EQ(queue.Open(), Status::Ok);
        ASSERT_EQ(queue.Push({.status = StatusOf(number)}), Status::Ok);
        // Write what the engine would report. The buffer begins with its size, then comes the picture's
        // number.
        VideoSurface& buffer = *queue.NewestBuffer();
        ASSERT_EQ(buffer.Lock(0), Status::Ok);
        EXPECT_EQ(ReadU32({buffer.MainPlane()->cpuAddress, 4}, 0), 2048u);
        std::memcpy(buffer.MainPlane()->cpuAddress + 4, &number, sizeof number);
        buffer.Unlock();
    }
    /// Returns the number of the oldest picture and removes it, or returns 0 if the engine hasn't reported on
    /// it.
    uint32_t Take(bool wait = false) {
        FeedbackQueue::Picture picture;
        PictureReport report;
        if (queue.TakeOldest(wait, picture, report) != Status::Ok) return 0;
        EXPECT_EQ(report.feedbackNumber, picture.status.feedbackNumber);
        return report.feedbackNumber;
    }

    DecodeBed bed{{}};
    FeedbackQueue queue{bed.environment};
};

TEST_F(FeedbackQueueTest, ReturnsReportsInTheOrderOfSubmission) {
    for (uint32_t round = 0; round < 3; ++round) {
        for (uint32_t number = 1; number <= 3; ++number) Submit(10 * round + number);
        EXPECT_TRUE(queue.IsFull());
        EXPECT_EQ(queue.Open(), Status::Failed);
        EXPECT_EQ(Take(), 10 * round + 1);
        Submit(10 * round + 4);  // a picture that the decoder withdraws
        queue.DropNewest();
        EXPECT_EQ(Take(), 10 * round + 2);
        EXPECT_EQ(Take(), 10 * round + 3);
        EXPECT_TRUE(queue.IsEmpty());
        EXPECT_EQ(Take(), 0u);
    }
}

TEST_F(FeedbackQueueTest, ReturnsNoReportWhileTheGpuDecodesThePicture) {
    Submit(1);
    Submit(2);
    // The engine still uses the buffer of picture 2 when it is locked once.
    bed.bed.faults.Busy(bed.HandleOf(*queue.NewestBuffer()), 1);
    EXPECT_EQ(Take(), 1u);
    EXPECT_EQ(Take(), 0u);
    constexpr bool kWait = true;
    EXPECT_EQ(Take(kWait), 2u);
}

}  // namespace
}  // namespace mmd::feedback_test
