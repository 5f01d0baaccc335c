#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "encode/first/stream_film.h"
#include "platform/clock.h"
#include "services/bytes.h"
#include "services/trace.h"
#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"
#include "support/failing_heap.h"

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for. After `gpu.StandStill()` it hangs. `gpu.RunNext()` runs the oldest waiting work.

namespace mmd::first::session_commands_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using namespace encode_test::record_fields;
using sim::ApplicationRecord;
using sim::VideoEncoder;

enum Command : uint32_t {
    kExchangeVersions = 1,
    kCreateSession = 5,
    kControl = 7,
    kGetPictures = 8,
    kGetRate = 9,
    kEncode = 13,
    kReInitialize = 17,  ///< restarts the stream with other properties
    kGetTiming = 20,
    kGetLayerRate = 24,
};

// An `ApplicationRecord` has a size in bytes, and 32-bit values at byte offsets. The simulated host refuses
// calls of a callback, or drops the commands of `CommitCommandBuffer`, where `faults.Fail` says so.

enum Structure : uint32_t { kFrame = 1, kTopField = 2, kBottomField = 3 };

/// Properties of a stream of this size for `kReInitialize`, with 30 pictures in `denominator` seconds.
ApplicationRecord NewStream(uint32_t denominator = 1) {
    return ApplicationRecord(kStreamChangeBytes, {{kStreamWidth, kWidth},
                                                  {kStreamHeight, kHeight},
                                                  {kProfile, kMain},
                                                  {kLevel, 40},
                                                  {kStreamRateNumerator, 30},
                                                  {kStreamRateDenominator, denominator}});
}

/// An application with a stream and a surface, which fills the records of its commands.
struct Application {
    explicit Application(VideoEncoder::Properties properties = {.width = kWidth, .height = kHeight})
        : encoder(dx9, properties), surface(dx9.CreateSurface({.width = kWidth, .height = kHeight})) {}

    uint32_t Run(uint32_t command, ApplicationRecord& in) { return encoder.Command(command, &in, &out); }
    /// Restarts the stream. The old one ends, but outputs that weren't fetched stay.
    uint32_t Restart(ApplicationRecord stream) { return RestartStream(encoder, stream, out); }
    static uint32_t RestartStream(VideoEncoder& encoder, ApplicationRecord& stream, ApplicationRecord& out) {
        ApplicationRecord in(kNumberBytes, {{kCodec, kPlainStream}});
        in.Put(kRecord, stream.Address());
        return encoder.Command(kReInitialize, &in, &out);
    }
    /// Says that the application was compiled for this version of the interface, from 2 to 18. Later versions
    /// have further fields in their records.
    uint32_t Speak(uint32_t version) {
        ApplicationRecord in(16, {{kValue, version << 16}});
        return Run(kExchangeVersions, in);
    }
    /// Encodes a frame or one of its fields (a `Structure`). If `reconstructed` is set, the engine writes the
    /// reconstructed picture there.
    uint32_t Encode(uint32_t structure, sim::SurfaceHandle reconstructed = {}) {
        // The command takes a list of items: the picture's record, and one for each surface. The surfaces
        // themselves come with the command, in the same order.
        constexpr size_t kStructure = 12;  // offset in the picture's record
        constexpr uint32_t kPictureItem = 1, kInputItem = 2, kReconstructedItem = 5;  // kinds of items
        constexpr size_t kItemBytes = 16, kItemRecord = 8;  // size of an item, and offset of its address
        const uint32_t count = reconstructed.resource != 0 ? 3 : 2;
        ApplicationRecord picture(72, {{kStructure, structure}}),
            items(3 * kItemBytes,
                  {{0, kPictureItem}, {kItemBytes, kInputItem}, {2 * kItemBytes, kReconstructedItem}}),
            in(kNumberBytes, {{kCount, count}});
        items.Put(kItemRecord, picture.Address());
        in.Put(kRecord, items.Address());
        const std::array surfaces{surface, reconstructed};
        return encoder.Command(kEncode, &in, &out, std::span(surfaces).first(count - 1));
    }
    /// Reads the 32-bit value at `offset` of the settings that `command` returns.
    uint32_t Read(uint32_t command, size_t offset, uint32_t layer = 0) {
        constexpr size_t kSettings = 8;   // offset of the address to which the command writes them
        ApplicationRecord settings(600);  // longer than any of them
        ApplicationRecord in(kNumberBytes, {{kValue, layer}});
        out.Put(kSettings, settings.Address());
        EXPECT_EQ(Run(command, in), 0u);
        return settings.Get(offset);
    }
    /// The number of packets of this type that the engine got.
    size_t CountPackets(uint32_t type) const {
        size_t count = 0;
        for (const sim::SentWork& work : bed.journal.submissions) {
            count += static_cast<size_t>(std::ranges::count(work.dwords, type));
        }
        return count;
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    ApplicationRecord out{64};
    VideoEncoder encoder;
    sim::SurfaceHandle surface;
};

/// A bit rate that is also the peak, with 30 pictures a second, and the further fields `more`.
ApplicationRecord RateSettings(uint32_t bitrate, ApplicationRecord::Words more = {}) {
    ApplicationRecord record(kRateSettingsBytes, {{kMethod, kVariableRate},
                                                  {kBitRate, bitrate},
                                                  {kPeakBitRate, bitrate},
                                                  {kFrameRateNumerator, 30},
                                                  {kFrameRateDenominator, 1},
                                                  {kBufferBits, bitrate}});
    for (const auto& [offset, word] : more) record.Put(offset, word);
    return record;
}

/// Only the first picture shows that the application encodes fields. The library then restarts the stream,
/// and must send the settings again, also if the host refuses that at first.
TEST(H264EncoderCommands, KeepTheBitRateWhenAStreamSwitchesToFields) {
    Application application;
    constexpr uint32_t kRate = 3'000'000;
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, RateSettings(kRate)), 0u);
    // Pictures keep their size in bits when the frame rate changes. Only an application that has set a rate
    // before can ask for that.
    constexpr uint32_t kHasKeepsPictureSize = 1 << 9;
    constexpr size_t kKeepsPictureSize = 84;
    const ApplicationRecord keeps =
        RateSettings(kRate, {{kFlags, kHasKeepsPictureSize}, {kKeepsPictureSize, 1}});
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, keeps), 0u);
    // The host refuses the beginning of the new stream, then its settings.
    for (const int after : {1, 2}) {  // submissions before the refused one
        application.bed.faults.Fail(sim::Callback::AcquireCommandBuffer, /*times=*/1, after);
        EXPECT_EQ(application.Encode(kTopField), VideoEncoder::kFailed);
    }
    for (const uint32_t structure : {kTopField, kBottomField, kTopField, kBottomField})
        ASSERT_EQ(application.Encode(structure), 0u);
    EXPECT_EQ(application.Read(kGetRate, kBitRate), kRate);
}

TEST(H264EncoderCommands, AcceptRateControlPeriodsOfTenMinutes) {
    Application application;
    constexpr uint32_t kPeriod = 18'000;  // pictures: ten minutes
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate,
                                                RateSettings(1'000'000, {{kRatePeriod, kPeriod}})),
              0u);
    EXPECT_EQ(application.Read(kGetRate, kRatePeriod), kPeriod);
}

/// Applications may read the frame rate of each temporal layer to share out the bits. Together, the layers
/// must have the stream's frame rate.
TEST(H264EncoderCommands, ReturnFrameRatesOfTemporalLayersThatAddUpToThatOfTheStream) {
    Application application({.width = kWidth, .height = kHeight, .layers = 4});
    const auto addFrameRates = [&](uint32_t layers) {
        double pictures = 0;
        for (uint32_t layer = 0; layer < layers; ++layer) {
            pictures += static_cast<double>(application.Read(kGetLayerRate, kFrameRateNumerator, layer)) /
                        application.Read(kGetLayerRate, kFrameRateDenominator, layer);
        }
        return pictures;
    };
    const double all = addFrameRates(1);  // with a single layer, it has the stream's frame rate
    for (const uint32_t layers : {3, 4, 2, 1}) {
        const ApplicationRecord pattern(kLayerSettingsBytes, {{kHighestLayer, layers - 1}});
        ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
        EXPECT_DOUBLE_EQ(addFrameRates(layers), all) << layers << " layers";
        // The application sets the frame rate of the whole stream, which the layers have to share.
        const ApplicationRecord ofStream(kLongRateSettingsBytes,
                                         {{kMethod, kVariableRate},
                                          {kBitRate, 1'000'000},
                                          {kPeakBitRate, 1'000'000},
                                          {kFrameRateNumerator, static_cast<uint32_t>(all)},
                                          {kFrameRateDenominator, 1},
                                          {kBufferBits, 1}});  // doesn't matter here
        ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, ofStream), 0u);
        EXPECT_DOUBLE_EQ(addFrameRates(layers), all) << layers << " layers";
    }
}

/// For pictures with six columns or four rows of macroblocks, the engine needs another kind of motion search,
/// from the first picture on.
TEST(H264EncoderCommands, SelectAnotherMotionSearchForNarrowPictures) {
    constexpr uint32_t kGetSearch = 10;  // a command
    constexpr size_t kSearchKind = 28;   // offset in the settings that it returns
    const auto searchKind = [](uint32_t width, uint32_t height) {
        return Application({.width = width, .height = height}).Read(kGetSearch, kSearchKind);
    };
    constexpr uint32_t kForNarrow = 1, kUsual = 2;  // kinds of motion search
    EXPECT_EQ(searchKind(96, 128), kForNarrow) << "six columns";
    EXPECT_EQ(searchKind(160, 72), kForNarrow) << "four whole rows and half a row";
    EXPECT_EQ(searchKind(160, 128), kUsual);
}

/// Applications up to version 3 request temporal layers by a flag in the record of an ordinary stream.
TEST(H264EncoderCommands, CreateTemporalLayersForApplicationsOfVersion3) {
    Application application;
    ASSERT_EQ(application.Speak(3), 0u);
    // Records of version 3 have other offsets, and a field that asks for temporal layers.
    constexpr size_t kOldRateNumerator = 28, kOldRateDenominator = 32, kHasOldLayers = 36;
    ApplicationRecord stream(92, {{kStreamWidth, kWidth},
                                  {kStreamHeight, kHeight},
                                  {kProfile, kMain},
                                  {kLevel, 40},
                                  {kOldRateNumerator, 30},
                                  {kOldRateDenominator, 1},
                                  {kHasOldLayers, 1}});
    ApplicationRecord session(40, {{kCodec, kPlainStream}});
    session.Put(kRecord, stream.Address());
    ASSERT_EQ(application.encoder.Command(kCreateSession, &session, nullptr), 0u);
    ASSERT_EQ(application.Encode(kFrame), 0u);
    EXPECT_EQ(application.Encode(kTopField), VideoEncoder::kFailed) << "streams with layers have no fields";
    EXPECT_EQ(application.Encode(kFrame), 0u) << "the stream continues after the refused field";

    // An application of the newest version restarts the stream. Its record has the old field, too, which must
    // do no harm.
    constexpr uint32_t kNewestVersion = 18;
    ASSERT_EQ(application.Speak(kNewestVersion), 0u);
    constexpr size_t kHasLayersAgain = 32;  // offset of the same field in the record for a restart
    ApplicationRecord again(kStreamChangeBytes, {{kStreamWidth, kWidth},
                                                 {kStreamHeight, kHeight},
                                                 {kProfile, kMain},
                                                 {kLevel, 40},
                                                 {kStreamRateNumerator, 30},
                                                 {kStreamRateDenominator, 1},
                                                 {kHasLayersAgain, 1}});
    EXPECT_EQ(application.Restart(again), 0u);
    EXPECT_EQ(application.Encode(kFrame), 0u);
}

/// Memory runs out while another session begins, or while this one restarts with the same properties. This
/// one must continue.
TEST(H264EncoderCommands, ContinueTheStreamAfterARestartRunsOutOfMemory) {
    Application application;
    for (const bool isNew : {true, false}) {
        SCOPED_TRACE(isNew ? "another session begins" : "this session restarts");
        ApplicationRecord stream = NewStream(), in(kNumberBytes, {{kCodec, kPlainStream}});
        in.Put(kRecord, stream.Address());
        bool isMissing = true;
        // The first allocation fails, then the second one, and so on, until there are no more.
        for (size_t nth = 1; isMissing; ++nth) {
            const sim::HostScope host;  // the simulated host's own allocations don't fail
            const FailingHeap heap(nth);
            if (isNew) {
                const VideoEncoder other(application.dx9, {.width = kWidth, .height = kHeight});
            } else {
                application.Run(kReInitialize, in);
            }
            isMissing = heap.HasFailed();
        }
        EXPECT_EQ(application.Encode(kFrame), 0u);
    }
}

/// The engine must not get pictures of a stream that it doesn't know.
TEST(H264EncoderCommands, RefusePicturesAfterAFailedRestartUntilOneSucceeds) {
    Application application;
    const auto restart = [&](uint32_t rateDenominator) {
        return application.Restart(NewStream(rateDenominator));
    };
    constexpr uint32_t kStarts = 1;  // applications send this before the first picture, so that clocks rise
    ApplicationRecord start(16, {{kValue, kStarts}});
    ASSERT_EQ(application.Run(kControl, start), 0u);
    ASSERT_EQ(application.Encode(kFrame), 0u);
    EXPECT_EQ(restart(0), VideoEncoder::kFailed) << "a frame rate with denominator 0";
    EXPECT_EQ(application.Encode(kFrame), 0u) << "the old stream continues";
    EXPECT_EQ(application.encoder.Take().size(), 2u);  // the pictures before and after the refused restart
    ASSERT_EQ(restart(1), 0u);
    // The host refuses the second submission: the old stream ends, but the new one doesn't begin.
    application.bed.faults.Fail(sim::Callback::AcquireCommandBuffer, /*times=*/1, /*after=*/1);
    EXPECT_EQ(restart(1), VideoEncoder::kFailed);
    EXPECT_EQ(application.Encode(kFrame), VideoEncoder::kFailed);
    EXPECT_EQ(application.Run(kControl, start), VideoEncoder::kFailed);
    // After a successful restart, the stream continues.
    ASSERT_EQ(restart(1), 0u);
    EXPECT_EQ(application.Encode(kFrame), 0u);
}

/// A viewer that drops the highest layers must not lose more than these.
TEST(H264EncoderCommands, ChangeTemporalLayersOnlyWhenALayerPatternBegins) {
    Application application({.width = kWidth, .height = kHeight, .layers = 4});
    VideoEncoder& encoder = application.encoder;
    constexpr uint32_t kLayerPacket = 0x4000004;  // tells the engine the number of layers
    ASSERT_EQ(encoder.SetParameters(VideoEncoder::kLayers,
                                    ApplicationRecord(kLayerSettingsBytes, {{kHighestLayer, 3}})),
              0u);
    // With four layers, a pattern has eight pictures. Layers change within the first one.
    for (int i = 0; i < 3; ++i) ASSERT_EQ(application.Encode(kFrame), 0u);
    // The application changes to two layers after three pictures, and the bit rate, which is sent at once.
    const size_t before = application.CountPackets(kLayerPacket);
    ASSERT_EQ(encoder.SetParameters(VideoEncoder::kLayers,
                                    ApplicationRecord(kLayerSettingsBytes, {{kHighestLayer, 1}})),
              0u);
    ASSERT_EQ(encoder.SetParameters(VideoEncoder::kRate, RateSettings(1'000'000)), 0u);
    for (int i = 3; i < 8; ++i) ASSERT_EQ(application.Encode(kFrame), 0u);
    EXPECT_EQ(application.CountPackets(kLayerPacket), before);
    // The ninth picture begins the next pattern.
    ASSERT_EQ(application.Encode(kFrame), 0u);
    EXPECT_EQ(application.CountPackets(kLayerPacket), before + 1);

    // This field is for layers of quality, which no engine has. It must be 0.
    const ApplicationRecord marksBase(kLayerSettingsBytes, {{kHighestLayer, 1}, {kMarksBase, 4}});
    EXPECT_EQ(encoder.SetParameters(VideoEncoder::kLayers, marksBase), VideoEncoder::kFailed);
}

/// Otherwise the application would read settings that the engine has never got.
TEST(H264EncoderCommands, KeepThePictureSettingsWhenTheHostRefusesNewOnes) {
    Application application;
    const auto pictures = [](uint32_t idrPeriod) {
        return ApplicationRecord(
            kPictureSettingsBytes,
            {{kFlags, kHasBFrames}, {kCabac, 1}, {kIdrPeriod, idrPeriod}, {kBFrames, 2}});
    };
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kPictures, pictures(40)), 0u);
    application.bed.faults.Fail(sim::Callback::AcquireCommandBuffer, /*times=*/1);
    EXPECT_EQ(application.encoder.SetParameters(VideoEncoder::kPictures, pictures(80)),
              VideoEncoder::kFailed);
    EXPECT_EQ(application.Read(kGetPictures, kIdrPeriod), 40u) << "the refused settings changed something";
    // The settings may also change between the two fields of a frame, here the second one.
    for (const uint32_t structure : {kTopField, kBottomField, kTopField})
        ASSERT_EQ(application.Encode(structure), 0u);
    EXPECT_EQ(application.encoder.SetParameters(VideoEncoder::kPictures, pictures(80)), 0u)
        << "between the fields of a delayed frame: the settings apply from the next frame on";
    EXPECT_EQ(application.Read(kGetPictures, kIdrPeriod), 80u);
    EXPECT_EQ(application.Encode(kBottomField), 0u);
}

TEST(H264EncoderCommands, ComputePictureDurationsOfFrameRatesWithLargeDenominators) {
    Application application;
    const auto rate =
        RateSettings(3'000'000, {{kFrameRateNumerator, 10'000'000}, {kFrameRateDenominator, 333'333}});
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, rate), 0u);
    constexpr size_t kTicksOfAPicture = 12;  // in 1/90,000 s: 90,000 * 333,333 / 10,000,000
    EXPECT_EQ(application.Read(kGetTiming, kTicksOfAPicture), 2999u);
}

/// There are two sets of commands for outputs: those for streams of the application's pictures, and these for
/// streams to wireless displays. Applications may use the second ones for their own pictures, too.
TEST(H264EncoderCommands, ReturnOutputsThroughTheCommandsForDisplaysToo) {
    constexpr uint32_t kCountOutputs = 56, kGetOutputs = 57, kRelease = 58;
    // Offsets in the output's record.
    constexpr size_t kPictureNumber = 8, kStatus = 12, kType = 16, kBytes = 32;
    constexpr uint32_t kVideo = 4;  // the output's type
    Application application;
    ASSERT_EQ(application.Encode(kFrame), 0u);
    // The application has space for the record of one output.
    ApplicationRecord in(kNumberBytes, {{kCount, 1}}), record(80), release(16);
    ASSERT_EQ(application.Run(kCountOutputs, in), 0u);
    EXPECT_EQ(application.out.Get(kValue), 1u);
    application.out.Put(kRecord, record.Address());
    ASSERT_EQ(application.Run(kGetOutputs, in), 0u);
    EXPECT_EQ(record.Get(kStatus), kReady);
    EXPECT_EQ(record.Get(kType), kVideo);
    EXPECT_GT(record.Get(kBytes), 1000u) << "the headers alone have fewer bytes";
    // A released output isn't counted any more.
    EXPECT_EQ(application.Run(kRelease, release.Put(kValue, record.Get(kPictureNumber))), 0u);
    EXPECT_EQ(application.Run(kCountOutputs, in), 0u);
    EXPECT_EQ(application.out.Get(kValue), 0u);
}

/// Applications can compare it with their picture, to measure the quality. Here both are equal, as the
/// simulated engine codes plain blocks without loss. Two fields fill the surface one after the other.
TEST(H264EncoderCommands, WriteTheReconstructedPictureIntoTheApplicationsSurface) {
    for (const std::vector<uint32_t>& structures :
         {std::vector<uint32_t>{kFrame}, {kTopField, kBottomField}}) {
        Application application;
        sim::Dx9Device& dx9 = application.dx9;
        sim::DrawFrame(dx9.View(application.surface), encode_test::DrawPicture(0x5A));
        const sim::SurfaceHandle reconstructed = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        for (const uint32_t structure : structures)
            ASSERT_EQ(application.Encode(structure, reconstructed), 0u);
        for (const size_t plane : {0, 1}) {  // luma, and chroma with half as many rows
            for (uint32_t row = 0; row < kHeight / (1 + plane); ++row) {
                ASSERT_TRUE(std::ranges::equal(dx9.View(reconstructed).Row(plane, row),
                                               dx9.View(application.surface).Row(plane, row)))
                    << "plane " << plane << ", row " << row << ", "
                    << (structures.size() == 1 ? "a frame" : "two fields");
            }
        }
    }
}

/// Some of the six pictures wait for space in the engine, and get their packets later.
TEST(H264EncoderCommands, SendConsecutivePictureNumbersWhileTheEngineIsBusy) {
    Application application;
    application.bed.gpu.Hold();
    for (int i = 0; i < 6; ++i) ASSERT_EQ(application.Encode(kFrame), 0u);
    application.bed.gpu.Release();
    for (size_t taken = 0; taken < 6;) {
        const size_t count = application.encoder.Take().size();
        ASSERT_NE(count, 0u);
        taken += count;
    }
    constexpr uint32_t kPicturePacket = 0x3000001;
    // Distance from the packet's type to the picture's number, which is 312 bytes into the record after it.
    constexpr ptrdiff_t kNumber = 1 + 312 / 4;
    std::vector<uint32_t> numbers;
    for (const sim::SentWork& work : application.bed.journal.submissions) {
        for (auto at = work.dwords.begin();; ++at) {
            at = std::find(at, work.dwords.end(), kPicturePacket);
            if (at == work.dwords.end()) break;
            numbers.push_back(at[kNumber]);
        }
    }
    EXPECT_EQ(numbers, (std::vector<uint32_t>{0, 1, 2, 3, 4, 5}));
}

/// The command must wait also on hosts without synchronisation objects, and while pictures still wait for the
/// engine.
TEST(H264EncoderCommands, BlockUntilAnOutputIsReadyIfTheApplicationWants) {
    constexpr uint32_t kCountOutputs = 14;  // a command
    constexpr uint32_t kPictures = 8;       // more than the engine takes at once
    Application application;
    sim::Gpu& gpu = application.bed.gpu;
    gpu.Hold();
    for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(application.Encode(kFrame), 0u);
    // The GPU runs a submission every three milliseconds.
    const std::jthread engine([&gpu](const std::stop_token& end) {
        for (; !end.stop_requested(); gpu.RunNext())
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
    });
    for (size_t taken = 0; taken < kPictures;) {
        ApplicationRecord waits(kNumberBytes, {{kFlags, kWaits}});
        ASSERT_EQ(application.Run(kCountOutputs, waits), 0u);
        ASSERT_NE(application.out.Get(kValue), 0u) << "no output after " << taken << " pictures";
        taken += application.encoder.Take().size();
    }
}

/// The pictures are kept however long the engine takes for all of them, and though the computer sleeps in
/// between.
TEST(H264EncoderCommands, LoseNoPictureOfASlowEngineWhenTheStreamRestarts) {
    struct SlowEngine final : sim::FirstEncodeEngine {
        void Run(sim::Work& work) override {
            platform::Sleep(platform::ms(300));
            FirstEncodeEngine::Run(work);
        }
    };
    constexpr uint32_t kPictures = 8;
    platform::ManualClock clock;  // time advances only by this clock, and by sleeping
    Application application;
    encode_test::ReplaceEngine<SlowEngine>(application.bed);
    std::atomic<uint32_t> notices = 0;
    const auto count = [](void* context) { ++*static_cast<std::atomic<uint32_t>*>(context); };
    VideoEncoder recorder(application.dx9,
                          {.width = kWidth, .height = kHeight, .onPicture = count, .context = &notices});
    // The engine needs 2.4 s for the pictures that wait when the stream restarts.
    application.bed.gpu.Hold();
    for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(recorder.Encode(application.surface), 0u);
    // The computer sleeps for eight hours after some of the pictures.
    for (int i = 0; i < 4; ++i)
        application.bed.gpu.Submit({.done = [&clock] { clock.Suspend(std::chrono::hours(8)); }});
    ApplicationRecord stream = NewStream();
    // The restart waits for all of them.
    ASSERT_EQ(Application::RestartStream(recorder, stream, application.out), 0u);
    EXPECT_EQ(recorder.Take().size(), kPictures);
    EXPECT_EQ(notices, kPictures);

    // If the engine hangs, the application must be told which pictures are lost, including delayed B frames.
    ASSERT_EQ(recorder.SetParameters(VideoEncoder::kPictures,
                                     encode_test::PictureSettings(/*idrPeriod=*/0, /*bFrames=*/2)),
              0u);
    application.bed.gpu.StandStill();
    for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(recorder.Encode(application.surface), 0u);
    const uint32_t before = platform::UptimeMs();
    ASSERT_EQ(Application::RestartStream(recorder, stream, application.out), 0u);
    // The library gives up when no picture was ready for two seconds.
    EXPECT_LT(platform::UptimeMs() - before, 3000u) << "the library must wait for the engine only once";
    const std::vector<VideoEncoder::Output> lost = recorder.Take();
    EXPECT_EQ(lost.size(), kPictures);
    for (const VideoEncoder::Output& output : lost) EXPECT_EQ(output.status, EncodeH264Output::kLost);
    EXPECT_EQ(notices, 2 * kPictures);
    application.bed.gpu.Release();
}

/// With this logging switched on, the event log says that a picture or a restart was refused.
TEST(H264EncoderCommands, WriteRefusedPicturesAndRestartsToTheEventLog) {
    std::vector<uint32_t> files;  // ids of the source files that the events name
    {
        constexpr const char* kOfEncoders = "0000000000000001";
        sim::Testbed bed({.settings = {{"DebugLogLevels", kOfEncoders}}});
        bed.Machine().onEvent = [&files](const platform::LogEvent& event) {
            // An event has a record for each failure, with the source file at this offset.
            constexpr size_t kRecordBytes = 16, kFile = 8;
            for (size_t at = 0; at < event.data.size(); at += kRecordBytes)
                files.push_back(At<uint32_t>(event.data, at + kFile));
        };
        sim::Dx9Device& dx9 = bed.OpenDx9();
        VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
        EXPECT_EQ(encoder.Encode(dx9.CreateSurface({.width = 64, .height = 64})), VideoEncoder::kFailed);
        ApplicationRecord stream(kStreamChangeBytes), in(kNumberBytes, {{kCodec, kPlainStream}}),
            out(kNumberBytes);
        in.Put(kRecord, stream.Address());  // width and height are 0
        EXPECT_EQ(encoder.Command(kReInitialize, &in, &out), VideoEncoder::kFailed);
    }
    for (const char* const file : {"h264_handler.cpp", "session_commands.cpp"}) {
        const uint32_t id = SourceFileId(std::string("src/encode/first/commands/") + file);
        EXPECT_NE(std::ranges::find(files, id), files.end()) << "no event of " << file;
    }
}

/// Records have grown with the versions of the interface. Memory after the end of an older application's
/// record must be ignored, whatever the flags say.
TEST(H264EncoderCommands, IgnoreFieldsThatAreNewerThanTheApplicationsVersion) {
    struct Case {
        uint32_t version;
        uint32_t pictures, rate, search;  ///< flags of the fields that this version has, by record
    };
    // Each bit stands for an optional field of the record, and is set if that version has the field. Only
    // version 3 has temporal layers among the picture settings (0x28); later ones have a record for them.
    constexpr Case kCases[] = {{2, 0, 0, 0},        {3, 0x7F, 3, 0},      {4, 0xD7, 0x1FF, 0},
                               {5, 0xD7, 0x1FF, 0}, {6, 0x3D7, 0x3FF, 1}, {7, 0x3D7, 0xFFF, 1}};
    constexpr uint32_t kGetSearch = 10, kGetSecondSearch = 11, kAll = UINT32_MAX;
    // Offsets of rate settings that came with versions 3, 4 and 7.
    constexpr size_t kFullness = 52, kHighestQp = 60, kSecondWord = 92;
    for (const auto& [version, pictures, rate, search] : kCases) {
        SCOPED_TRACE(testing::Message() << "version " << version);
        Application application;
        ASSERT_EQ(application.Speak(version), 0u);
        EXPECT_EQ(application.Read(kGetPictures, kFlags), pictures);
        EXPECT_EQ(application.Read(kGetRate, kFlags), rate);
        EXPECT_EQ(application.Read(kGetSearch, kFlags), search);
        EXPECT_EQ(application.Read(kGetSecondSearch, kFlags), search);

        // The old application's record has all flags, and other data after its end.
        const ApplicationRecord all =
            RateSettings(1'000'000, {{kFlags, kAll}, {kFullness, 7}, {kHighestQp, 7}, {kSecondWord, 7}});
        ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, all), 0u);
        // Read them back with version 7, which has all of these fields. Those that the old version lacks must
        // not have got the 7 from the memory after its record.
        ASSERT_EQ(application.Speak(7), 0u);
        EXPECT_EQ(application.Read(kGetRate, kFullness) == 7, version >= 3);
        EXPECT_EQ(application.Read(kGetRate, kHighestQp) == 7, version >= 4);
        EXPECT_EQ(application.Read(kGetRate, kSecondWord) == 7, version >= 7);
    }
}

/// All sessions share the engine, so none may leave it stopped.
TEST(H264EncoderCommands, LetTheNextSessionEncodeAfterTheEngineHasStopped) {
    Application application;
    auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(application.bed);
    {
        VideoEncoder first(application.dx9, {.width = kWidth, .height = kHeight});
        ASSERT_EQ(first.Encode(application.surface), 0u);
        engine.StopAfter(0);  // the next picture isn't executed, nor is anything after it
        ASSERT_EQ(first.Encode(application.surface), 0u);
    }
    VideoEncoder next(application.dx9, {.width = kWidth, .height = kHeight});
    ASSERT_EQ(next.Encode(application.surface), 0u);
    const auto outputs = next.Take();
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].status, kReady);
}

/// Applications write into each record how long it is, and the next one begins after that. With a size of 0,
/// the second picture would overwrite the first.
TEST(H264EncoderCommands, RefuseOutputRecordsOfSizeZero) {
    Application application;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(application.encoder.Encode(application.surface), 0u);
    constexpr uint32_t kGetOutputs = 15;
    constexpr size_t kSize = 0;  // offset of a record's size
    ApplicationRecord records(200, {{kSize, 0}}), in(kNumberBytes, {{kCount, 2}});
    application.out.Put(kRecord, records.Address());
    EXPECT_EQ(application.Run(kGetOutputs, in), VideoEncoder::kInvalid);
    EXPECT_EQ(application.out.Get(kCount), 0u);
    EXPECT_EQ(application.encoder.Take().size(), 2u) << "the outputs are still there";
}

}  // namespace
}  // namespace mmd::first::session_commands_test
