#include <algorithm>
#include <array>
#include <cstddef>
#include <gtest/gtest.h>
#include <map>
#include <vector>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "simulator/bitstream/h264_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"
#include "support/strict_h264.h"

namespace mmd::first::field_encoding_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using namespace encode_test::record_fields;
using sim::ApplicationRecord;
using sim::VideoEncoder;

/// An application that encodes the two fields of its pictures one by one.
class Fields {
public:
    explicit Fields(sim::Dx9Device& dx9, uint32_t references = 0)
        : encoder(dx9, {.width = kWidth, .height = kHeight, .references = references}),
          surface_(dx9.CreateSurface({.width = kWidth, .height = kHeight})) {}

    /// Encodes the next field, top fields first. `ends`: it is the last one of the stream.
    uint32_t Add(VideoEncoder::Type type = VideoEncoder::Type::Automatic, bool ends = false) {
        using enum VideoEncoder::Part;
        uint32_t frameId = 0;
        const uint32_t status = encoder.Encode(surface_,
                                               {.type = type,
                                                .ends = ends,
                                                .part = next_ % 2 == 0 ? TopField : BottomField,
                                                .reconstructed = reconstructed},
                                               &frameId);
        if (status == 0) {
            places[frameId] = next_++;
            given.push_back(frameId);
        }
        Collect();
        return status;
    }
    void Collect() {
        for (const VideoEncoder::Output& output : encoder.Take()) {
            // An output comes again if the library couldn't be told that it was fetched.
            const bool isNew = std::ranges::find(coded, output.frameId) == coded.end();
            if (output.status != kReady || !isNew) continue;
            coded.push_back(output.frameId);
            stream.insert(stream.end(), output.data.begin(), output.data.end());
            for (const sim::ByteView unit : sim::SplitUnits(output.data)) {
                constexpr std::byte kRefIdc{0x60};  // nal_ref_idc, which is 0 for non-reference pictures
                if (sim::h264::UnitHeader(unit[0]).IsSlice())
                    areReferences.push_back((unit[0] & kRefIdc) != std::byte{0});
            }
        }
    }

    /// Continues with the next frame.
    void SkipField() { ++next_; }

    VideoEncoder encoder;
    sim::SurfaceHandle reconstructed{};  // surface for the next reconstructed fields
    std::vector<uint32_t> given, coded;
    std::map<uint32_t, uint32_t> places;  // position of each accepted picture, in fields
    std::vector<bool> areReferences;      // of the coded fields: whether other pictures may refer to them
    sim::ByteList stream;

private:
    const sim::SurfaceHandle surface_;
    uint32_t next_ = 0;
};

// The simulated host refuses calls of a callback where `faults.Fail` says so. Only `CommitCommandBuffer`
// always succeeds, but drops the commands.

/// Successful submissions before that of a field: copies of the luma and the chroma of its picture.
constexpr int kCopies = 2;
/// Before the first field, three more submissions start the stream.
constexpr int kCopiesAndStart = 5;

/// The number of submissions with settings for the engine.
auto CountSettings(const sim::Testbed& bed) {
    return std::ranges::count_if(bed.journal.submissions, [](const sim::SentWork& work) {
        constexpr uint32_t kSettingsPacket = 0x4000002;
        return std::ranges::find(work.dwords, kSettingsPacket) != work.dwords.end();
    });
}

/// Fields with random types and settings. In each second session the host refuses callbacks, and the
/// application passes a refused field again. The simulated engine reports missing references as faults.
/// `dice.Up(n)` is a number from 0 to n, and `dice.Chance(p)` is true in p percent of its calls.
TEST(H264FieldEncoding, OutputsBothFieldsOfAFrameTogetherInRandomSessions) {
    using Type = VideoEncoder::Type;
    const auto [first, end] = encode_test::RandomSeeds(30);
    for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        encode_test::Dice dice(seed);
        sim::Testbed bed;
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Fields fields(dx9);
        const sim::SurfaceHandle reconstructed = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        const bool refuses = seed % 2 != 0;
        const auto settings = [&] {  // random ones; pic_order_cnt_type 2 allows no B frames
            const uint32_t bFrames = dice.Up(dice.Chance(20) ? 64 : 4);
            return ApplicationRecord(kPictureSettingsBytes, {{kFlags, kHasPicOrderCntType | kHasBFrames},
                                                             {kCabac, dice.Up(1)},
                                                             {kIdrPeriod, dice.Up(3) * 6},
                                                             {kIPeriod, dice.Up(2) * 5},
                                                             {kPicOrderCntType, bFrames == 0 ? 2 : 0},
                                                             {kBFrames, bFrames}});
        };
        ASSERT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings()), 0u);
        constexpr int kFields = 40;
        for (int i = 0; i < kFields; ++i) {
            const bool isLast = i == kFields - 1;
            constexpr Type kTypes[] = {Type::Disposable, Type::I, Type::P, Type::Idr};
            const Type type = dice.Chance(80) ? Type::Automatic : kTypes[dice.Up(3)];
            // The host may refuse one of the next calls, and the application may want the reconstructed
            // field.
            if (refuses && dice.Chance(20)) {
                using enum sim::Callback;
                constexpr std::array kCalls{AcquireCommandBuffer, AddAllocationRefEx2, DeviceFromHandle,
                                            LockAllocation};
                bed.faults.Fail(kCalls[dice.Up(3)], /*times=*/1, static_cast<int>(dice.Up(8)));
            }
            fields.reconstructed = dice.Chance(40) ? reconstructed : sim::SurfaceHandle{};
            uint32_t status = fields.Add(type, isLast);
            if (status != 0 && fields.reconstructed.resource != 0) {
                // A non-reference field can't be reconstructed. The application tries without that, or gives
                // up the second field.
                fields.reconstructed = {};
                if (!refuses && i % 2 != 0 && !isLast && dice.Chance(50)) {
                    fields.SkipField();
                    continue;
                }
                status = fields.Add(type, isLast);
            }
            for (int again = 0; refuses && status != 0 && again < 4; ++again)
                status = fields.Add(type, isLast);
            ASSERT_EQ(status, 0u) << i;
            // Settings change now and then.
            if (dice.Chance(10)) {
                const uint32_t result = fields.encoder.SetParameters(VideoEncoder::kPictures, settings());
                EXPECT_TRUE(result == 0 || refuses) << i;
                // New settings have all waiting pictures coded first, which may be more than the engine can
                // hold at once.
                for (int again = 0; again < 5; ++again) fields.Collect();
            }
        }
        // All accepted fields are output, and those of a frame one after the other.
        bed.faults = {};
        EXPECT_EQ(fields.encoder.Finish(), 0u);
        for (int i = 0; i < 3; ++i) fields.Collect();
        EXPECT_EQ(strict::h264::Read(fields.stream).faults, strict::Faults{});
        ASSERT_EQ(fields.coded.size(), fields.given.size());
        for (size_t i = 0; i < fields.coded.size(); ++i) {
            const uint32_t place = fields.places.at(fields.coded[i]);
            if (place % 2 == 0) continue;  // a top field
            ASSERT_GT(i, 0u);
            EXPECT_EQ(fields.places.at(fields.coded[i - 1]), place - 1)
                << "the top field isn't directly before its bottom field";
        }
    }
}

/// The application marks one field or both as disposable. In both cases decoders may drop this frame, but no
/// other.
TEST(H264FieldEncoding, MarksBothFieldsOfADisposableFrameAsNonReference) {
    using enum VideoEncoder::Type;
    for (const VideoEncoder::Type second : {Automatic, Disposable}) {
        sim::Testbed bed;
        Fields fields(bed.OpenDx9());
        for (const VideoEncoder::Type type :
             {Automatic, Automatic, Disposable, second, Automatic, Automatic, Automatic, Automatic}) {
            ASSERT_EQ(fields.Add(type), 0u);
        }
        EXPECT_EQ(fields.areReferences,
                  (std::vector<bool>{true, true, false, false, true, true, true, true}));
    }
}

/// The engine can return only the reconstruction of reference pictures. If the application wants that of a
/// second field whose first one was disposable, the field is refused, and the application continues with the
/// next frame.
TEST(H264FieldEncoding, RefusesToReconstructTheSecondFieldOfADisposableFrame) {
    using enum VideoEncoder::Type;
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    Fields fields(dx9);
    const sim::SurfaceHandle reconstructed = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    fields.reconstructed = reconstructed;
    // "Disposable" is requested for a second field, so it would apply to the next frame. That is
    // reconstructed, too, so it can't be disposable, and the request is ignored.
    for (const VideoEncoder::Type type : {Automatic, Disposable, Automatic, Automatic}) {
        EXPECT_EQ(fields.Add(type), 0u);
    }
    // The first field of the third frame is disposable. Its second field can't be reconstructed.
    fields.reconstructed = {};
    EXPECT_EQ(fields.Add(Disposable), 0u);
    fields.reconstructed = reconstructed;
    EXPECT_EQ(fields.Add(), VideoEncoder::kFailed);
    fields.SkipField();
    for (int i = 0; i < 4; ++i) EXPECT_EQ(fields.Add(), 0u) << i;
    EXPECT_EQ(fields.areReferences,
              (std::vector<bool>{true, true, true, true, false, true, true, true, true}));
}

/// If the host refuses a second field, the application goes on with the next frame. It passes a refused first
/// field again.
TEST(H264FieldEncoding, ContinuesWithTheNextFrameAfterARefusedField) {
    for (const uint32_t bFrames : {0, 1, 3}) {
        SCOPED_TRACE(testing::Message() << bFrames << " B frames");
        sim::Testbed bed;
        Fields fields(bed.OpenDx9());
        const ApplicationRecord settings(kPictureSettingsBytes,
                                         {{kFlags, kHasBFrames}, {kCabac, 1}, {kBFrames, bFrames}});
        ASSERT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        for (int i = 0; i < 23; ++i) {
            // Fields 1, 9 and 18 are the second ones of frames, which the application gives up. It passes the
            // first field 10 again.
            const bool isSecondRefused = i == 1 || i == 9 || i == 18, isRefused = isSecondRefused || i == 10;
            if (isRefused) bed.faults.Fail(sim::Callback::AcquireCommandBuffer);
            const uint32_t status = fields.Add();
            bed.faults = {};
            ASSERT_EQ(status != 0, isRefused) << i;
            if (isSecondRefused) fields.SkipField();
        }
        EXPECT_EQ(fields.encoder.Finish(), 0u);
        fields.Collect();
        std::ranges::sort(fields.coded);
        EXPECT_EQ(fields.coded, fields.given);
        EXPECT_EQ(strict::h264::Read(fields.stream).faults, strict::Faults{});
    }
}

TEST(H264FieldEncoding, LosesOnlyOneFrameWhenTheHostDropsAField) {
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    for (int i = 0; i < 10; ++i) {
        if (i == 4)  // the first field of the third frame
            bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/1,
                            kCopies);  // drops the field itself
        ASSERT_EQ(fields.Add(VideoEncoder::Type::P), 0u);
    }
    EXPECT_EQ(fields.coded.size(), 8u) << "both fields of the frame are lost, but no others";
}

/// The host drops the first field of a frame. It may have carried settings, so the library must send them
/// again, but can't do that between two fields.
TEST(H264FieldEncoding, SendsSettingsAgainAfterALossIsNoticedBetweenTwoFields) {
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    ASSERT_EQ(
        fields.encoder.SetParameters(
            VideoEncoder::kPictures,
            ApplicationRecord(kPictureSettingsBytes, {{kFlags, kHasBFrames}, {kCabac, 1}, {kBFrames, 2}})),
        0u);
    // Two frames, and the first field of the third one, which the host drops.
    for (int i = 0; i < 4; ++i) ASSERT_EQ(fields.Add(), 0u);
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/1,
                    kCopies);  // drops the field itself
    ASSERT_EQ(fields.Add(), 0u);
    const auto before = CountSettings(bed);
    // The library notices the loss with the second field, and sends the settings with the next frame.
    for (int i = 0; i < 7; ++i) ASSERT_EQ(fields.Add(), 0u);
    EXPECT_EQ(CountSettings(bed), before + 1);
}

/// The stream is started again between the two fields. The engine would code the second one without settings,
/// as it doesn't know the old ones.
TEST(H264FieldEncoding, SendsNewSettingsBetweenTwoFieldsIfTheFirstIsLost) {
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/1,
                    kCopiesAndStart);  // drops the field itself
    ASSERT_EQ(fields.Add(), 0u);
    ASSERT_TRUE(fields.coded.empty());
    const auto before = CountSettings(bed);
    EXPECT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, ApplicationRecord(kPictureSettingsBytes)),
              0u);
    ASSERT_EQ(fields.Add(), 0u);
    EXPECT_EQ(CountSettings(bed), before + 1);
    bed.gpu.TakeFaults();  // the engine reports that the first field is missing
}

/// Settings apply after the frames that still wait, and these must not come between the two fields of another
/// frame.
TEST(H264FieldEncoding, AppliesNewSettingsOnlyAfterBothFieldsOfAFrame) {
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    const ApplicationRecord settings(kPictureSettingsBytes,
                                     {{kFlags, kHasBFrames}, {kCabac, 1}, {kBFrames, 2}});
    ASSERT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    // The second of two frames waits as a B frame. Then comes the first field of a P frame.
    for (int i = 0; i < 4; ++i) ASSERT_EQ(fields.Add(), 0u);
    ASSERT_EQ(fields.Add(VideoEncoder::Type::P), 0u);
    const auto before = CountSettings(bed);
    EXPECT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    ASSERT_EQ(fields.Add(), 0u);
    EXPECT_EQ(CountSettings(bed), before);
    // The waiting frame was coded after both fields of the P frame. The next frame comes with the settings.
    const std::vector<uint32_t>& given = fields.given;
    EXPECT_EQ(fields.coded,
              (std::vector<uint32_t>{given[0], given[1], given[4], given[5], given[2], given[3]}));
    ASSERT_EQ(fields.Add(), 0u);
    EXPECT_EQ(CountSettings(bed), before + 1);
}

/// A picture type that is requested for a second field applies to the next frame. That can't be a B frame
/// here, but must be accepted nevertheless.
TEST(H264FieldEncoding, AcceptsARequestForABFieldInStreamsWithoutBFrames) {
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    for (const VideoEncoder::Type type : {VideoEncoder::Type::Automatic, VideoEncoder::Type::B,
                                          VideoEncoder::Type::Automatic, VideoEncoder::Type::Automatic}) {
        EXPECT_EQ(fields.Add(type), 0u);
    }
}

/// Only the first picture shows that the stream consists of fields. By then, each picture of an intra refresh
/// refreshes as many macroblocks as a frame has, and a field has only half of them.
TEST(H264FieldEncoding, AcceptsTheFirstFieldWhenIntraRefreshIsOn) {
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    const ApplicationRecord settings(kPictureSettingsBytes,
                                     {{kCabac, 1}, {kIdrPeriod, 8}, {kRefreshMode, kIntraRefresh}});
    ASSERT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    EXPECT_EQ(fields.Add(), 0u);
}

/// The crop removes 128 lines, which is half of a frame, but all of a field. It is ignored, so the stream has
/// its whole height.
TEST(H264FieldEncoding, IgnoresACropThatWouldRemoveTheWholeField) {
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    constexpr uint32_t kPairsOfField = 64;  // pairs of lines: a field has 120 lines, in whole macroblocks 128
    const ApplicationRecord settings(kPictureSettingsBytes, {{kCabac, 1}, {kCropBottom, kPairsOfField}});
    ASSERT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(fields.Add(), 0u);
    const strict::h264::Stream stream = strict::h264::Read(fields.stream);
    EXPECT_EQ(stream.faults, strict::Faults{});
    ASSERT_EQ(stream.pictures.size(), 2u);
    EXPECT_EQ(stream.pictures[0].sequence.Height(), kHeight);
}

/// The application reserves as many references as frames need: one, or two with B frames. Fields need one
/// more, which the library must add.
TEST(H264FieldEncoding, WorksWithAsFewReferencesAsFramesNeed) {
    for (const uint32_t references : {1, 2}) {
        SCOPED_TRACE(testing::Message() << references << " references");
        sim::Testbed bed;
        Fields fields(bed.OpenDx9(), references);
        const ApplicationRecord settings(kPictureSettingsBytes,
                                         {{kFlags, kHasBFrames}, {kCabac, 1}, {kBFrames, references - 1}});
        ASSERT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        for (int i = 0; i < 6; ++i) ASSERT_EQ(fields.Add(), 0u) << i;
        EXPECT_EQ(fields.encoder.Finish(), 0u);
        fields.Collect();
        std::ranges::sort(fields.coded);
        EXPECT_EQ(fields.coded, fields.given);
        EXPECT_EQ(strict::h264::Read(fields.stream).faults, strict::Faults{});
    }
}

/// An intra refresh cycle ends when each column was refreshed once.
TEST(H264FieldEncoding, RefreshesEachMacroblockColumnOncePerIntraRefreshCycle) {
    constexpr uint32_t kRows = 8;     // of macroblocks in a field
    constexpr uint32_t kColumns = 4;  // refreshed with each field
    constexpr uint32_t kPeriod = 40;  // fields from one cycle to the next
    sim::Testbed bed;
    Fields fields(bed.OpenDx9());
    const ApplicationRecord settings(kPictureSettingsBytes, {{kFlags, kHasRefreshedMacroblocks},
                                                             {kCabac, 1},
                                                             {kIdrPeriod, kPeriod},
                                                             {kRefreshMode, kIntraRefresh},
                                                             {kRefreshedMacroblocks, kColumns * kRows}});
    ASSERT_EQ(fields.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    // The first period begins with an IDR picture, and the second one with the only intra refresh.
    for (uint32_t i = 0; i < 2 * kPeriod; ++i) ASSERT_EQ(fields.Add(), 0u);
    uint32_t refreshing = 0;  // pictures of the intra refresh
    for (const sim::SentWork& work : bed.journal.submissions) {
        constexpr uint32_t kPicturePacket = 0x3000001;
        constexpr ptrdiff_t kIsInIntraRefresh = 1 + 340 / 4;  // distance from the packet's type
        const auto picture = std::ranges::find(work.dwords, kPicturePacket);
        if (picture != work.dwords.end()) refreshing += picture[kIsInIntraRefresh];
    }
    EXPECT_EQ(refreshing, kWidth / 16 / kColumns);  // 20 columns of macroblocks, four with each field
}

/// The second field of an IDR frame refers to the first one, so it is lost, too.
TEST(H264FieldEncoding, ReportsBothFieldsOfALostIdrFrameAsLost) {
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
    const sim::SurfaceHandle surface = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    std::vector<std::pair<uint32_t, uint32_t>> outputs;  // status and type
    for (int i = 0; i < 8; ++i) {
        if (i == 4)
            bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/1,
                            kCopies);  // drops the field itself
        using enum VideoEncoder::Part;
        const auto type = i == 4 ? VideoEncoder::Type::Idr : VideoEncoder::Type::Automatic;
        EXPECT_EQ(encoder.Encode(surface, {.type = type, .part = i % 2 == 0 ? TopField : BottomField}), 0u);
        for (const VideoEncoder::Output& output : encoder.Take())
            outputs.push_back({output.status, output.type});
    }
    constexpr std::pair<uint32_t, uint32_t> kIdr{kReady, kIdrPicture}, kP{kReady, kPPicture},
        kLostField{kLost, 0u};
    EXPECT_EQ(outputs, (std::vector{kIdr, kP, kP, kP, kLostField, kLostField, kIdr, kP}));
}

}  // namespace
}  // namespace mmd::first::field_encoding_test
