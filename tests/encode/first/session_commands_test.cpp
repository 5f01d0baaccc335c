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
#include "encode/first/stream_film.h"
#include "platform/clock.h"
#include "services/bytes.h"
#include "services/trace.h"
#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"
#include "support/failing_heap.h"

namespace mmd::first::session_commands_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using sim::ApplicationRecord;
using sim::VideoEncoder;

enum Command : uint32_t {
    kExchangeVersions = 1,
    kCreateSession = 5,
    kControl = 7,
    kGetPictures = 8,
    kGetRate = 9,
    kEncode = 13,
    kReInitialize = 17,
    kGetTiming = 20,
    kGetLayerRate = 24,
};

/// An application with a stream and a surface, which fills the records of its commands.
struct Application {
    explicit Application(VideoEncoder::Properties properties = {.width = kWidth, .height = kHeight})
        : encoder(dx9, properties), surface(dx9.CreateSurface({.width = kWidth, .height = kHeight})) {}

    uint32_t Run(uint32_t command, ApplicationRecord& in) { return encoder.Command(command, &in, &out); }
    uint32_t Speak(uint32_t version) {
        ApplicationRecord in(16, {{8, version << 16}});
        return Run(kExchangeVersions, in);
    }
    /// Encodes a frame (`structure` 1) or one of its fields (2 and 3). If `seen` is set, the engine writes
    /// the reconstructed picture there.
    uint32_t Encode(uint32_t structure, sim::SurfaceHandle seen = {}) {
        const uint32_t count = seen.resource != 0 ? 3 : 2;
        ApplicationRecord picture(72, {{12, structure}}), items(48, {{0, 1}, {16, 2}, {32, 5}}),
            in(24, {{8, count}});
        items.Put(8, picture.Address());
        in.Put(16, items.Address());
        const std::array surfaces{surface, seen};
        return encoder.Command(kEncode, &in, &out, std::span(surfaces).first(count - 1));
    }
    /// Reads a 32-bit value of a group of parameters.
    uint32_t Read(uint32_t command, size_t offset, uint32_t layer = 0) {
        ApplicationRecord group(600), in(24, {{8, layer}});
        out.Put(8, group.Address());
        EXPECT_EQ(Run(command, in), 0u);
        return group.Get(offset);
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

ApplicationRecord RateSettings(uint32_t bitrate, ApplicationRecord::Words more = {}) {
    ApplicationRecord record(96, {{8, 4}, {12, bitrate}, {16, bitrate}, {20, 30}, {24, 1}, {44, bitrate}});
    for (const auto& [offset, word] : more) record.Put(offset, word);
    return record;
}

TEST(SessionCommands, KeepSettingsWhenAStreamTurnsToFields) {
    Application application;
    constexpr uint32_t kRate = 3'000'000;
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, RateSettings(kRate)), 0u);
    // The picture size stays: only an application that has set parameters before can say so.
    const ApplicationRecord keeps = RateSettings(kRate, {{4, 1 << 9}, {84, 1}});
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, keeps), 0u);
    // The host refuses the beginning of the new stream, then its settings.
    for (const int after : {1, 2}) {
        application.bed.faults.Fail(sim::Callback::AcquireCommandBuffer, 1, after);
        EXPECT_EQ(application.Encode(2), VideoEncoder::kFailed);
    }
    for (const uint32_t structure : {2, 3, 2, 3}) ASSERT_EQ(application.Encode(structure), 0u);
    EXPECT_EQ(application.Read(kGetRate, 12), kRate);
}

TEST(SessionCommands, KeepLongPeriodsOfRateControl) {
    Application application;
    constexpr uint32_t kPeriod = 18'000;
    ASSERT_EQ(
        application.encoder.SetParameters(VideoEncoder::kRate, RateSettings(1'000'000, {{28, kPeriod}})), 0u);
    EXPECT_EQ(application.Read(kGetRate, 28), kPeriod);
}

/// Applications may read the frame rate of each temporal layer to share out the bits. Together, the layers
/// must have the stream's frame rate.
TEST(SessionCommands, ShareAStreamsPicturesAmongItsLayers) {
    Application application({.width = kWidth, .height = kHeight, .layers = 4});
    const auto add = [&](uint32_t layers) {
        double pictures = 0;
        for (uint32_t layer = 0; layer < layers; ++layer) {
            pictures += static_cast<double>(application.Read(kGetLayerRate, 20, layer)) /
                        application.Read(kGetLayerRate, 24, layer);
        }
        return pictures;
    };
    const double all = add(1);
    for (const uint32_t layers : {3, 4, 2, 1}) {
        const ApplicationRecord pattern(60, {{12, layers - 1}});
        ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
        EXPECT_DOUBLE_EQ(add(layers), all) << layers;
        const ApplicationRecord ofStream(
            100,
            {{8, 4}, {12, 1'000'000}, {16, 1'000'000}, {20, static_cast<uint32_t>(all)}, {24, 1}, {44, 1}});
        ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, ofStream), 0u);
        EXPECT_DOUBLE_EQ(add(layers), all) << layers;
    }
}

/// For narrow pictures, the engine needs another kind of motion search, from the first picture on.
TEST(SessionCommands, HaveSearchesThatNarrowPicturesAllow) {
    constexpr uint32_t kGetSearch = 10, kStepsWord = 5;
    const auto read = [](uint32_t width, uint32_t height) {
        return Application({.width = width, .height = height}).Read(kGetSearch, 8 + 4 * kStepsWord);
    };
    EXPECT_EQ(read(96, 128), 1u);
    EXPECT_EQ(read(160, 72), 1u);
    EXPECT_EQ(read(160, 128), 2u);
}

TEST(SessionCommands, ServeOldApplicationsWithLayers) {
    Application application;
    ASSERT_EQ(application.Speak(3), 0u);
    ApplicationRecord stream(92,
                             {{8, kWidth}, {12, kHeight}, {16, 77}, {20, 40}, {28, 30}, {32, 1}, {36, 1}});
    ApplicationRecord session(40, {{8, 1}});
    session.Put(16, stream.Address());
    ASSERT_EQ(application.encoder.Command(kCreateSession, &session, nullptr), 0u);
    ASSERT_EQ(application.Encode(1), 0u);
    EXPECT_EQ(application.Encode(2), VideoEncoder::kFailed) << "layers have no fields";
    EXPECT_EQ(application.Encode(1), 0u) << "the stream goes on";

    ASSERT_EQ(application.Speak(18), 0u);
    ApplicationRecord again(60, {{8, kWidth}, {12, kHeight}, {16, 77}, {20, 40}, {24, 30}, {28, 1}, {32, 1}});
    ApplicationRecord in(24, {{8, 1}});
    in.Put(16, again.Address());
    EXPECT_EQ(application.Run(kReInitialize, in), 0u);
    EXPECT_EQ(application.Encode(1), 0u);
}

/// Memory runs out while another session begins, or while this one restarts with the same properties. This
/// one must continue.
TEST(SessionCommands, BeginOnceThereIsMemory) {
    Application application;
    ApplicationRecord stream(60, {{8, kWidth}, {12, kHeight}, {16, 77}, {20, 40}, {24, 30}, {28, 1}});
    ApplicationRecord in(24, {{8, 1}});
    in.Put(16, stream.Address());
    for (const bool isNew : {true, false}) {
        bool isMissing = true;
        for (size_t nth = 1; isMissing; ++nth) {
            const sim::HostScope host;
            const FailingHeap heap(nth);
            if (isNew) {
                const VideoEncoder other(application.dx9, {.width = kWidth, .height = kHeight});
            } else {
                application.Run(kReInitialize, in);
            }
            isMissing = heap.HasFailed();
        }
        EXPECT_EQ(application.Encode(1), 0u);
    }
}

/// The engine must not get pictures of a stream that it doesn't know.
TEST(SessionCommands, EndStreamsThatCannotBeginAnew) {
    Application application;
    const auto beginAnew = [&](uint32_t rateDenominator) {
        ApplicationRecord stream(
            60, {{8, kWidth}, {12, kHeight}, {16, 77}, {20, 40}, {24, 30}, {28, rateDenominator}});
        ApplicationRecord in(24, {{8, 1}});
        in.Put(16, stream.Address());
        return application.Run(kReInitialize, in);
    };
    ApplicationRecord start(16, {{8, 1}});
    ASSERT_EQ(application.Run(kControl, start), 0u);
    ASSERT_EQ(application.Encode(1), 0u);
    EXPECT_EQ(beginAnew(0), VideoEncoder::kFailed) << "nobody can code that";
    EXPECT_EQ(application.Encode(1), 0u) << "the old stream goes on";
    EXPECT_EQ(application.encoder.Take().size(), 2u);
    ASSERT_EQ(beginAnew(1), 0u);
    // the end of the old stream succeeds
    application.bed.faults.Fail(sim::Callback::AcquireCommandBuffer, 1, 1);
    EXPECT_EQ(beginAnew(1), VideoEncoder::kFailed);
    EXPECT_EQ(application.Encode(1), VideoEncoder::kFailed);
    EXPECT_EQ(application.Run(kControl, start), VideoEncoder::kFailed);
    ASSERT_EQ(beginAnew(1), 0u);
    EXPECT_EQ(application.Encode(1), 0u);
}

/// A viewer that drops the highest layers must not lose more than these.
TEST(SessionCommands, ChangeLayersOnlyWhereAPatternBegins) {
    Application application({.width = kWidth, .height = kHeight, .layers = 4});
    VideoEncoder& encoder = application.encoder;
    constexpr uint32_t kLayerPacket = 0x4000004;
    ASSERT_EQ(encoder.SetParameters(VideoEncoder::kLayers, ApplicationRecord(60, {{12, 3}})), 0u);
    for (int i = 0; i < 3; ++i) ASSERT_EQ(application.Encode(1), 0u);
    const size_t before = application.CountPackets(kLayerPacket);
    ASSERT_EQ(encoder.SetParameters(VideoEncoder::kLayers, ApplicationRecord(60, {{12, 1}})), 0u);
    ASSERT_EQ(encoder.SetParameters(VideoEncoder::kRate, RateSettings(1'000'000)), 0u);
    for (int i = 3; i < 8; ++i) ASSERT_EQ(application.Encode(1), 0u);
    EXPECT_EQ(application.CountPackets(kLayerPacket), before);
    ASSERT_EQ(application.Encode(1), 0u);
    EXPECT_EQ(application.CountPackets(kLayerPacket), before + 1);

    const ApplicationRecord marksBase(60, {{12, 1}, {48, 4}});
    EXPECT_EQ(encoder.SetParameters(VideoEncoder::kLayers, marksBase), VideoEncoder::kFailed);
}

TEST(SessionCommands, LeaveSettingsAloneThatCannotBeTaken) {
    Application application;
    const auto pictures = [](uint32_t idrPeriod) {
        constexpr uint32_t kBFrames = 1 << 7;
        return ApplicationRecord(132, {{4, kBFrames}, {12, 1}, {32, idrPeriod}, {112, 2}});
    };
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kPictures, pictures(40)), 0u);
    application.bed.faults.Fail(sim::Callback::AcquireCommandBuffer, 1);
    EXPECT_EQ(application.encoder.SetParameters(VideoEncoder::kPictures, pictures(80)),
              VideoEncoder::kFailed);
    EXPECT_EQ(application.Read(kGetPictures, 32), 40u);
    for (const uint32_t structure : {2, 3, 2}) ASSERT_EQ(application.Encode(structure), 0u);
    EXPECT_EQ(application.encoder.SetParameters(VideoEncoder::kPictures, pictures(80)), 0u)
        << "between the fields of a frame that waits, so they are for the next one";
    EXPECT_EQ(application.Read(kGetPictures, 32), 80u);
    EXPECT_EQ(application.Encode(3), 0u);
}

TEST(SessionCommands, CountTimeInRatesWithLargeNumbers) {
    Application application;
    const auto rate = RateSettings(3'000'000, {{20, 10'000'000}, {24, 333'333}});
    ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, rate), 0u);
    constexpr size_t kTicksOfAPicture = 12;
    EXPECT_EQ(application.Read(kGetTiming, kTicksOfAPicture), 2999u);
}

/// Applications can read a stream's output also with the records for displays.
TEST(SessionCommands, TellOfPicturesAsOfThoseOfDisplays) {
    constexpr uint32_t kCount = 56, kGetOutputs = 57, kRelease = 58;
    Application application;
    ASSERT_EQ(application.Encode(1), 0u);
    ApplicationRecord in(24, {{8, 1}}), record(80), release(16);
    ASSERT_EQ(application.Run(kCount, in), 0u);
    EXPECT_EQ(application.out.Get(8), 1u);
    application.out.Put(16, record.Address());
    ASSERT_EQ(application.Run(kGetOutputs, in), 0u);
    EXPECT_EQ(record.Get(12), 1u);
    EXPECT_EQ(record.Get(16), 4u) << "video alone";
    EXPECT_GT(record.Get(32), 1000u);
    EXPECT_EQ(application.Run(kRelease, release.Put(8, record.Get(8))), 0u);
    EXPECT_EQ(application.Run(kCount, in), 0u);
    EXPECT_EQ(application.out.Get(8), 0u);
}

TEST(SessionCommands, GiveWhatDecodersWillSee) {
    for (const std::vector<uint32_t>& structures : {std::vector{1u}, {2u, 3u}}) {
        Application application;
        sim::Dx9Device& dx9 = application.dx9;
        sim::DrawFrame(dx9.View(application.surface), encode_test::DrawPicture(0x5A));
        const sim::SurfaceHandle seen = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        for (const uint32_t structure : structures) ASSERT_EQ(application.Encode(structure, seen), 0u);
        for (const size_t plane : {0, 1}) {
            for (uint32_t row = 0; row < kHeight / (1 + plane); ++row) {
                ASSERT_TRUE(std::ranges::equal(dx9.View(seen).Row(plane, row),
                                               dx9.View(application.surface).Row(plane, row)))
                    << "plane " << plane << ", row " << row << ", " << structures.size() << " pictures";
            }
        }
    }
}

TEST(SessionCommands, NumberPicturesThatWaitForTheEngine) {
    Application application;
    application.bed.gpu.Hold();
    for (int i = 0; i < 6; ++i) ASSERT_EQ(application.Encode(1), 0u);
    application.bed.gpu.Release();
    for (size_t taken = 0; taken < 6;) {
        const size_t count = application.encoder.Take().size();
        ASSERT_NE(count, 0u);
        taken += count;
    }
    constexpr uint32_t kPicturePacket = 0x3000001;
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

/// Also on hosts that have nothing to wait with, and while pictures still wait for the engine.
TEST(SessionCommands, WaitForAnOutputWhileTheEngineIsSlow) {
    constexpr uint32_t kCountOutputs = 14, kPictures = 8;
    Application application;
    sim::Gpu& gpu = application.bed.gpu;
    gpu.Hold();
    for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(application.Encode(1), 0u);
    const std::jthread engine([&gpu](const std::stop_token& end) {
        for (; !end.stop_requested(); gpu.RunNext())
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
    });
    for (size_t taken = 0; taken < kPictures;) {
        ApplicationRecord waits(24, {{4, 1}});
        ASSERT_EQ(application.Run(kCountOutputs, waits), 0u);
        ASSERT_NE(application.out.Get(8), 0u) << "after " << taken;
        taken += application.encoder.Take().size();
    }
}

/// The pictures are kept however long the engine takes for all of them, and though the computer sleeps in
/// between.
TEST(SessionCommands, KeepPicturesOfASlowEngineWhenTheyBeginAnew) {
    struct SlowEngine final : sim::FirstEncodeEngine {
        void Run(sim::Work& work) override {
            platform::Sleep(platform::ms(300));
            FirstEncodeEngine::Run(work);
        }
    };
    constexpr uint32_t kPictures = 8;
    platform::ManualClock clock;
    Application application;
    encode_test::ReplaceEngine<SlowEngine>(application.bed);
    std::atomic<uint32_t> notices = 0;
    const auto count = [](void* context) { ++*static_cast<std::atomic<uint32_t>*>(context); };
    VideoEncoder recorder(application.dx9,
                          {.width = kWidth, .height = kHeight, .onPicture = count, .context = &notices});
    application.bed.gpu.Hold();
    for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(recorder.Encode(application.surface), 0u);
    for (int i = 0; i < 4; ++i)
        application.bed.gpu.Submit({.done = [&clock] { clock.Suspend(std::chrono::hours(8)); }});
    ApplicationRecord stream(60, {{8, kWidth}, {12, kHeight}, {16, 77}, {20, 40}, {24, 30}, {28, 1}});
    ApplicationRecord in(24, {{8, 1}});
    in.Put(16, stream.Address());
    ASSERT_EQ(recorder.Command(kReInitialize, &in, &application.out), 0u);
    EXPECT_EQ(recorder.Take().size(), kPictures);

    EXPECT_EQ(notices, kPictures);

    // If the engine hangs, the application must be told which pictures are lost, including those that waited
    // for others.
    ASSERT_EQ(recorder.SetParameters(VideoEncoder::kPictures, encode_test::PictureSettings(0, 2)), 0u);
    application.bed.gpu.StandStill();
    for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(recorder.Encode(application.surface), 0u);
    const uint32_t before = platform::UptimeMs();
    ASSERT_EQ(recorder.Command(kReInitialize, &in, &application.out), 0u);
    EXPECT_LT(platform::UptimeMs() - before, 3000u) << "it is waited for once";
    const std::vector<VideoEncoder::Output> lost = recorder.Take();
    EXPECT_EQ(lost.size(), kPictures);
    for (const VideoEncoder::Output& output : lost) EXPECT_EQ(output.status, EncodeH264Output::kLost);
    EXPECT_EQ(notices, 2 * kPictures);
    application.bed.gpu.Release();
}

/// With this logging switched on, the event log says that a picture or a restart was refused.
TEST(SessionCommands, NoteWhatTheyRefuse) {
    std::vector<uint32_t> files;
    {
        constexpr const char* kOfEncoders = "0000000000000001";
        sim::Testbed bed({.settings = {{"DebugLogLevels", kOfEncoders}}});
        bed.Machine().onEvent = [&files](const platform::LogEvent& event) {
            constexpr size_t kRecordBytes = 16, kFile = 8;
            for (size_t at = 0; at < event.data.size(); at += kRecordBytes)
                files.push_back(At<uint32_t>(event.data, at + kFile));
        };
        sim::Dx9Device& dx9 = bed.OpenDx9();
        VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
        EXPECT_EQ(encoder.Encode(dx9.CreateSurface({.width = 64, .height = 64})), VideoEncoder::kFailed);
        ApplicationRecord stream(60), in(24, {{8, 1}}), out(24);
        in.Put(16, stream.Address());
        EXPECT_EQ(encoder.Command(kReInitialize, &in, &out), VideoEncoder::kFailed);
    }
    for (const char* const file : {"h264_handler.cpp", "session_commands.cpp"}) {
        const uint32_t id = SourceFileId(std::string("src/encode/first/commands/") + file);
        EXPECT_NE(std::ranges::find(files, id), files.end()) << file;
    }
}

/// Records have grown with the versions of the interface. Memory after the end of an older application's
/// record must be ignored, whatever the flags say.
TEST(SessionCommands, KeepToWhatApplicationsKnow) {
    struct Case {
        uint32_t version, pictures, rate, search;  ///< flags
    };
    constexpr Case kCases[] = {{2, 0, 0, 0},        {3, 0x7F, 3, 0},      {4, 0xD7, 0x1FF, 0},
                               {5, 0xD7, 0x1FF, 0}, {6, 0x3D7, 0x3FF, 1}, {7, 0x3D7, 0xFFF, 1}};
    constexpr uint32_t kGetSearch = 10, kGetSecondSearch = 11, kFlags = 4, kAll = UINT32_MAX;
    constexpr uint32_t kFullness = 52, kHighestQp = 60, kSecondWord = 92;
    for (const auto& [version, pictures, rate, search] : kCases) {
        SCOPED_TRACE(version);
        Application application;
        ASSERT_EQ(application.Speak(version), 0u);
        EXPECT_EQ(application.Read(kGetPictures, kFlags), pictures);
        EXPECT_EQ(application.Read(kGetRate, kFlags), rate);
        EXPECT_EQ(application.Read(kGetSearch, kFlags), search);
        EXPECT_EQ(application.Read(kGetSecondSearch, kFlags), search);

        const ApplicationRecord all =
            RateSettings(1'000'000, {{kFlags, kAll}, {kFullness, 7}, {kHighestQp, 7}, {kSecondWord, 7}});
        ASSERT_EQ(application.encoder.SetParameters(VideoEncoder::kRate, all), 0u);
        ASSERT_EQ(application.Speak(7), 0u);
        EXPECT_EQ(application.Read(kGetRate, kFullness) == 7, version >= 3);
        EXPECT_EQ(application.Read(kGetRate, kHighestQp) == 7, version >= 4);
        EXPECT_EQ(application.Read(kGetRate, kSecondWord) == 7, version >= 7);
    }
}

/// All sessions share the engine, so none may leave it stopped.
TEST(SessionCommands, EndSessionsOfAnEngineThatStopped) {
    Application application;
    auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(application.bed);
    {
        VideoEncoder first(application.dx9, {.width = kWidth, .height = kHeight});
        ASSERT_EQ(first.Encode(application.surface), 0u);
        engine.StopAfter(0);
        ASSERT_EQ(first.Encode(application.surface), 0u);
    }
    VideoEncoder next(application.dx9, {.width = kWidth, .height = kHeight});
    ASSERT_EQ(next.Encode(application.surface), 0u);
    const auto outputs = next.Take();
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].status, 1u);
}

/// Each record holds the address of the next one.
TEST(SessionCommands, WriteNoPictureOverAnother) {
    Application application;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(application.encoder.Encode(application.surface), 0u);
    constexpr uint32_t kGetOutputs = 15;
    ApplicationRecord records(200, {{0, 0}}), in(24, {{8, 2}});
    application.out.Put(16, records.Address());
    EXPECT_EQ(application.Run(kGetOutputs, in), VideoEncoder::kInvalid);
    EXPECT_EQ(application.out.Get(8), 0u);
    EXPECT_EQ(application.encoder.Take().size(), 2u) << "they are still there";
}

}  // namespace
}  // namespace mmd::first::session_commands_test
