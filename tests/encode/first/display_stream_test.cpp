#include <algorithm>
#include <array>
#include <chrono>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <tuple>
#include <vector>

#include "encode/film.h"
#include "encode/first/displays/display_tables.h"
#include "encode/first/engine/stream_filling.h"
#include "encode/first/settings/config.h"
#include "encode/first/transport_reader.h"
#include "encode/framework/interface_handler.h"
#include "frontend/d3d11/dxx_device.h"
#include "mmd/display_encoder_records.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/strict_h264.h"

namespace mmd::first::display_stream_test {
namespace {

using encode_test::SumOfSection;
using encode_test::TransportReader;
using sim::ApplicationRecord;

/// The commands and records with which an application uses a display's session: those for displays, or those
/// for other sessions.
struct Language {
    uint32_t start, getOutputs, release, destroy;
    uint32_t recordBytes;
    size_t data, size;  // offsets of an output's data and size in its record
    size_t type = 0;    // offset of its type, if the record has one
};
constexpr Language kOfDisplays{54, 57, 58, 51, 80, 24, 32, 16}, kOfAll{7, 15, 16, 6, 56, 16, 24};

/// An application that encodes the contents of a display.
class DisplayFilm {
public:
    static constexpr uint32_t kPackets = 1, kVideoAlone = 4;

    DisplayFilm(GpuDevice& device, uint32_t width, uint32_t height, const Language& language = kOfDisplays,
                uint32_t kind = kVideoAlone)
        : language_(language), interface_(InterfaceHandler::Create(device, 101)) {
        constexpr uint32_t kBaseline = 66;
        ApplicationRecord version(12, {{8, 0x60000}});
        Call(kExchangeVersions, version);
        ApplicationRecord display(72, {{12, DisplayStream::kSecond},
                                       {16, width},
                                       {20, height},
                                       {24, kBaseline},
                                       {28, 40},
                                       {32, 60000},
                                       {36, 1001},
                                       {44, kind}});
        result = Call(kCreate, display);
    }
    ~DisplayFilm() {
        if (display_ == 0) return;
        out_.Put(4, UINT32_MAX);
        EXPECT_EQ(Call(language_.destroy, reinterpret_cast<const void*>(display_)), 0u);
        EXPECT_EQ(out_.Get(4), 0u) << "nothing optional was answered";
    }

    /// Encodes the next picture.
    uint32_t Add() {
        ApplicationRecord request(16, {{8, 1}});
        return Call(language_.start, request);
    }
    uint32_t SetConstantRate(uint32_t bits) {
        constexpr uint32_t kSetParameters = 53, kConstant = 3;
        ApplicationRecord rate(100, {{20, kConstant}, {24, bits}, {28, bits}, {32, 60}}), in(24);
        return Call(kSetParameters, in.Put(8, rate.Address()));
    }
    void Collect(uint32_t most = 4) {
        ApplicationRecord records(language_.recordBytes * most), in(24, {{8, most}}), release(12);
        for (uint32_t i = 0; i < most; ++i) {
            records.Put(size_t{i} * language_.recordBytes, language_.recordBytes);
        }
        out_.Put(16, records.Address());
        ASSERT_EQ(Call(language_.getOutputs, in), 0u);
        const uint32_t count = out_.Get(8);
        for (uint32_t i = 0; i < count; ++i) {
            const size_t record = size_t{i} * language_.recordBytes;
            const auto* const data = records.Get<const std::byte*>(record + language_.data);
            const bool isSecond =
                language_.type != 0 && records.Get(record + language_.type) == kSecondOutput;
            sim::ByteList& to = isSecond ? sound : stream;
            to.insert(to.end(), data, data + records.Get(record + language_.size));
            const bool isLast =
                i + 1 == count || records.Get(record + language_.recordBytes + 8) != records.Get(record + 8);
            if (!isLast) continue;  // both outputs of a picture have its number
            ++(records.Get(record + offsetof(EncodeDisplayOutput, status)) == kLost ? lost : pictures);
            EXPECT_EQ(Call(language_.release, release.Put(8, records.Get(record + 8))), 0u);
        }
    }

    uint32_t Call(uint32_t number, ApplicationRecord& in) { return Call(number, in.Address()); }

    uint32_t result = 0;
    sim::ByteList stream, sound;
    size_t pictures = 0;  ///< fetched pictures
    size_t lost = 0;      ///< pictures that were reported as lost

private:
    enum Command : uint32_t { kExchangeVersions = 49, kCreate = 50 };
    static constexpr uint32_t kSecondOutput = 5, kLost = 2;

    uint32_t Call(uint32_t number, const void* in) {
        ApplicationRecord command(40, {{0, number}});
        command.Put(8, display_).Put(24, in).Put(32, out_.Address());
        interface_->Execute(ClientRecord(command.Address()), {});
        if (number == kCreate) display_ = command.Get<uint64_t>(8);
        return command.Get(16);
    }

    const Language language_;
    const std::unique_ptr<InterfaceHandler> interface_;
    uint64_t display_ = 0;
    ApplicationRecord out_{64};
};

/// Expects the first `count` pictures of a display.
void ExpectDisplay(const std::vector<sim::Frame>& frames, size_t count) {
    ASSERT_EQ(frames.size(), count);
    for (uint32_t picture = 0; picture < count; ++picture) {
        const sim::Frame& frame = frames[picture];
        for (uint32_t row = 0; row < frame.height; row += 37) {
            EXPECT_EQ(static_cast<std::byte>(frame.planes[0][row * frame.width]),
                      sim::FirstEncodeEngine::DisplaySample(picture, row));
        }
    }
}

/// Each accepted picture is in the stream, whatever the host refuses.
TEST(DisplayStream, ShowsTheDisplay) {
    for (const int refused : {0, 1, 4}) {
        SCOPED_TRACE(refused);
        sim::Testbed bed;
        encode_test::UseOldDisplayEngine(bed.recordB);
        DisplayFilm film(*bed.OpenDx9().Library(), 640, 480);
        ASSERT_EQ(film.result, 0u);
        if (refused != 0) bed.faults.Fail(sim::Callback::AcquireCommandBuffer, 1, refused);
        size_t accepted = 0;
        for (uint32_t picture = 0; picture < 20; ++picture) {
            accepted += film.Add() == 0;
            film.Collect();
        }
        EXPECT_EQ(accepted, refused != 0 ? 19u : 20u);
        ExpectDisplay(sim::DecodeH264(film.stream), accepted);
    }
}

/// The application requests more pictures than the engine can report before it fetches any.
TEST(DisplayStream, LosesNoPictureThatItHasAccepted) {
    for (const bool is11 : {false, true}) {
        SCOPED_TRACE(is11);
        sim::Testbed bed;
        encode_test::UseOldDisplayEngine(bed.recordB);
        bed.gpu.Delay({sim::Engine::Packets, sim::Engine::Registers}, std::chrono::milliseconds(20));
        DisplayFilm film(is11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), 640, 480);
        ASSERT_EQ(film.result, 0u);
        size_t accepted = 0;
        for (int round = 0; round < 2; ++round) {
            const size_t before = accepted;
            for (int i = 0; i < 20; ++i) {
                const uint32_t answer = film.Add();
                accepted += answer == 0;
                if (answer != 0) {
                    EXPECT_EQ(answer, static_cast<uint32_t>(ClientStatus::Busy));
                }
            }
            EXPECT_GE(accepted, before + 12);
            platform::WaitUntil(
                [&] {
                    film.Collect();
                    return film.pictures >= accepted;
                },
                std::chrono::seconds(5));
        }
        ExpectDisplay(sim::DecodeH264(film.stream), accepted);
    }
}

/// Only a few pictures of this size fit into the engine's output buffer. The library doesn't know their size
/// beforehand, and the engine may be late.
TEST(DisplayStream, KeepsLargePicturesUntilTheyAreTaken) {
    for (const bool isDx11 : {false, true})
        for (const bool isHeld : {false, true})
            for (const size_t small : {0u, 3u}) {
                SCOPED_TRACE(testing::Message() << isDx11 << isHeld << small);
                sim::Testbed bed({.settings = {{"QorNumFeedbackH264Display", "64"}}});
                encode_test::UseOldDisplayEngine(bed.recordB);
                DisplayFilm film(isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), 640, 480);
                for (size_t i = 1; i <= small; ++i) {
                    ASSERT_EQ(film.Add(), 0u);
                    while (film.pictures < i) film.Collect();
                }
                ASSERT_EQ(film.SetConstantRate(100'000'000), 0u);
                if (isHeld) bed.gpu.Hold();
                size_t accepted = small;
                for (int i = 0; i < 40; ++i) accepted += film.Add() == 0;
                if (isHeld) bed.gpu.Release();
                EXPECT_GE(accepted, 12u);
                EXPECT_LT(accepted, 40u);
                while (film.pictures < accepted) film.Collect();
                EXPECT_EQ(film.Add(), 0u);
                while (film.pictures <= accepted) film.Collect();
                ExpectDisplay(sim::DecodeH264(film.stream), accepted + 1);
            }
}

TEST(DisplayStream, KeepsLargePicturesWhereLaterOnesAreSmaller) {
    sim::Testbed bed({.settings = {{"QorNumFeedbackH264Display", "64"}}});
    encode_test::UseOldDisplayEngine(bed.recordB);
    DisplayFilm film(*bed.OpenDx11().Library(), 640, 480);
    bed.gpu.Hold();
    size_t accepted = 0;
    for (const auto& [rate, count] : {std::pair(100'000'000u, 15), {34'000'000u, 60}}) {
        ASSERT_EQ(film.SetConstantRate(rate), 0u);
        for (int i = 0; i < count; ++i) accepted += film.Add() == 0;
    }
    bed.gpu.Release();
    while (film.pictures < accepted) film.Collect();
    ExpectDisplay(sim::DecodeH264(film.stream), accepted);
}

/// Without a bit rate, a picture may have any size up to the engine's limit, which is known only afterwards.
TEST(DisplayStream, KeepsLargePicturesWhereTheGpuIsLate) {
    for (const bool isDx11 : {false, true}) {
        SCOPED_TRACE(isDx11);
        sim::Testbed bed;
        encode_test::UseOldDisplayEngine(bed.recordB);
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        DisplayFilm film(isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), 640, 480);
        size_t accepted = 0;
        for (const uint32_t bytes : {0u, 1'800'000u, 0u, 1'800'000u}) {
            engine.FillPictures(bytes);
            bed.gpu.StandStill();
            const size_t before = accepted;
            for (int i = 0; i < 10; ++i) accepted += film.Add() == 0;
            bed.gpu.Release();
            EXPECT_GT(accepted, before);
            while (film.pictures < accepted) film.Collect();
        }
        ExpectDisplay(sim::DecodeH264(film.stream), accepted);
    }
}

/// The GPU is late from the second picture on. Its engine reports on settings, too.
struct LateDisplay {
    LateDisplay() {
        engine.ReportSettings();
        EXPECT_EQ(film.Add(), 0u);
        film.Collect();
        bed.gpu.Hold();
        bed.faults.GiveUpWaiting(true);  // a wait for the GPU doesn't make it continue
    }
    static sim::FirstEncodeEngine& EngineOf(sim::Testbed& bed) {
        encode_test::UseOldDisplayEngine(bed.recordB);
        return encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    }

    sim::Testbed bed;
    sim::FirstEncodeEngine& engine = EngineOf(bed);
    DisplayFilm film{*bed.OpenDx9().Library(), 640, 480};
};

/// The report on settings that come before a picture doesn't free space in the output buffer.
TEST(DisplayStream, KeepsLargePicturesBehindSettings) {
    LateDisplay display;
    auto& [bed, engine, film] = display;
    engine.FillPictures(1'800'000);
    ASSERT_EQ(film.SetConstantRate(1'000'000), 0u);
    size_t accepted = 1;
    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < 5; ++i) accepted += film.Add() == 0;
        EXPECT_EQ(accepted, 4u);
        EXPECT_TRUE(bed.gpu.RunNext());
    }
    bed.gpu.Release();
    while (film.pictures < accepted) film.Collect();
    ExpectDisplay(sim::DecodeH264(film.stream), accepted);
}

/// The report on settings that come after a failed picture doesn't belong to that picture.
TEST(DisplayStream, TellsOfPicturesThatFailBeforeSettings) {
    LateDisplay display;
    auto& [bed, engine, film] = display;
    ASSERT_EQ(film.Add(), 0u);
    ASSERT_EQ(film.SetConstantRate(1'000'000), 0u);
    engine.GiveNothing(true, 1);
    bed.gpu.Release();
    film.Collect();
    EXPECT_EQ(film.lost, 1u);
}

TEST(DisplayStream, TellsOfPicturesThatTheHostHasDropped) {
    sim::Testbed bed;
    encode_test::UseOldDisplayEngine(bed.recordB);
    DisplayFilm film(*bed.OpenDx9().Library(), 640, 480);
    ASSERT_EQ(film.Add(), 0u);
    film.Collect();
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, 1000);
    for (int i = 0; i < 40; ++i) EXPECT_EQ(film.Add(), 0u);
    while (bed.faults.TakeFailure(sim::Callback::CommitCommandBuffer)) {
    }
    film.stream.clear();
    EXPECT_EQ(film.Add(), 0u);
    for (int i = 0; i < 11; ++i) film.Collect();
    EXPECT_EQ(film.lost, 40u);
    EXPECT_EQ(sim::DecodeH264(film.stream).size(), 1u);
}

/// The engine may have forgotten the stream, but a restart would overwrite outputs that weren't fetched yet.
TEST(DisplayStream, KeepsPicturesThatWaitWhereOthersAreLost) {
    sim::Testbed bed;
    encode_test::UseOldDisplayEngine(bed.recordB);
    DisplayFilm film(*bed.OpenDx9().Library(), 640, 480);
    for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, 2);
    for (int i = 0; i < 2; ++i) ASSERT_EQ(film.Add(), 0u);
    ASSERT_EQ(film.SetConstantRate(100'000'000), 0u);
    ASSERT_EQ(film.Add(), 0u);
    film.Collect(8);
    EXPECT_EQ(film.lost, 2u);
    ExpectDisplay(sim::DecodeH264(film.stream), 4);
}

/// A stream of audio only may be silent for a long time, and the engine may fail to encode pictures.
TEST(DisplayStream, GoesOnAfterPicturesWithoutOutputs) {
    for (const uint32_t fault : {0u, 1u}) {
        SCOPED_TRACE(fault);
        sim::Testbed bed;
        encode_test::UseOldDisplayEngine(bed.recordB);
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        DisplayFilm film(*bed.OpenDx9().Library(), 640, 480);
        constexpr size_t kPictures = 10;
        for (const bool givesNothing : {true, false}) {
            engine.GiveNothing(givesNothing, fault);
            for (size_t i = 0; i < kPictures; ++i) {
                EXPECT_EQ(film.Add(), 0u) << i;
                film.Collect();
            }
        }
        EXPECT_EQ(film.lost, fault != 0 ? kPictures : 0);
        EXPECT_EQ(film.pictures, kPictures);
    }
}

/// Whatever the application, the host and the GPU do, each accepted picture is returned once and in order, or
/// reported as lost.
TEST(DisplayStream, TellsOfEachPictureOnRoughHosts) {
    using enum sim::Callback;
    constexpr std::array kOfDx9{ReleaseCommandBuffer, CommitCommandBuffer, AcquireCommandBuffer};
    constexpr std::array kOfDx11{DxxReleaseCommandBuffer, DxxCommitCommandBuffer, DxxGetCommandBuffer};
    const auto [first, end] = encode_test::RandomSeeds(4);
    for (uint32_t seed = first; seed < end; ++seed) {
        SCOPED_TRACE(seed);
        const bool isDx11 = seed % 2 != 0;
        encode_test::Dice dice(seed);
        sim::Testbed bed;
        encode_test::UseOldDisplayEngine(bed.recordB);
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        if (seed / 2 % 2 != 0) engine.ReportSettings();
        DisplayFilm film(isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), 640, 480);
        size_t accepted = 0;
        for (int step = 0; step < 100; ++step) {
            if (dice.Chance(10)) film.SetConstantRate(1'000'000 * (1 + dice.Up(99)));
            if (dice.Chance(10)) engine.FillPictures(dice.Chance(30) ? 1'800'000 : 0);
            if (dice.Chance(10)) bed.gpu.StandStill();
            if (dice.Chance(10)) bed.gpu.Release();
            if (dice.Chance(10)) bed.faults.Fail((isDx11 ? kOfDx11 : kOfDx9)[dice.Up(2)]);
            if (dice.Chance(20)) film.Collect(1 + dice.Up(3));
            if (dice.Chance(50)) accepted += film.Add() == 0;
        }
        bed.faults = {};
        bed.gpu.Release();
        const auto isOver = [&] {
            film.Collect();
            return film.pictures + film.lost >= accepted;
        };
        EXPECT_TRUE(platform::WaitUntil(isOver, std::chrono::seconds(5)));
        film.Collect();
        EXPECT_EQ(film.pictures + film.lost, accepted);
        ExpectDisplay(sim::DecodeH264(film.stream), film.pictures);
    }
}

TEST(DisplayStream, TellsItsColours) {
    constexpr uint32_t kBt709 = 1, kBt601 = 6;
    for (const auto& [width, height, matrix] : {std::tuple(640u, 480u, kBt601), {1280u, 720u, kBt709}}) {
        SCOPED_TRACE(width);
        sim::Testbed bed;
        encode_test::UseOldDisplayEngine(bed.recordB);
        DisplayFilm film(*bed.OpenDx9().Library(), width, height);
        ASSERT_EQ(film.Add(), 0u);
        film.Collect();
        const auto [pictures, faults] = strict::h264::Read(film.stream);
        EXPECT_EQ(faults, strict::Faults{});
        ASSERT_EQ(pictures.size(), 1u);
        const auto& signal = pictures[0].sequence.usability->event;
        EXPECT_TRUE(signal.hasColors);
        EXPECT_FALSE(signal.isFullRange);
        EXPECT_EQ(signal.matrix, matrix);
    }
}

/// Where the library reports that displays can be encoded, it works.
TEST(DisplayStream, IsThereWhereItIsOffered) {
    const auto isOffered = [](GpuDevice& device) {
        constexpr uint32_t kQuery = 25, kDisplays = 3, kYes = 1;
        ApplicationRecord in(24, {{8, kDisplays}}), answer(12), out(16), command(40, {{0, kQuery}});
        out.Put(8, answer.Address());
        command.Put(24, in.Address()).Put(32, out.Address());
        InterfaceHandler::Create(device, 101)->Execute(ClientRecord(command.Address()), {});
        return answer.Get(8) == kYes;
    };
    for (const bool hasOldEngine : {false, true}) {
        sim::Testbed bed;
        if (hasOldEngine) encode_test::UseOldDisplayEngine(bed.recordB);
        for (GpuDevice* const device :
             std::array<GpuDevice*, 2>{bed.OpenDx9().Library(), bed.OpenDx11().Library()}) {
            const bool canBe = DisplayFilm(*device, 640, 480).result == 0;
            EXPECT_EQ(isOffered(*device), canBe);
        }
    }
}

/// Only the picture that was requested before the loss is noticed may be missing.
TEST(DisplayStream, StartsOnceMoreWhereTheHostHasDroppedItsStart) {
    sim::Testbed bed;
    bed.onProblem = [](const std::string&) {};  // the engine may report the first picture
    encode_test::UseOldDisplayEngine(bed.recordB);
    GpuDevice& device = *bed.OpenDx9().Library();
    bed.faults.Fail(sim::Callback::CommitCommandBuffer);
    DisplayFilm film(device, 640, 480);
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(film.Add(), 0u);
        film.Collect();
    }
    ExpectDisplay(sim::DecodeH264(film.stream), 3);
    EXPECT_EQ(film.lost, 1u);
}

/// The host has reset the GPU, but keeps the device.
TEST(DisplayStream, GoesOnWithAnEngineThatHasForgottenIt) {
    sim::Testbed bed;
    encode_test::UseOldDisplayEngine(bed.recordB);
    DisplayFilm film(*bed.OpenDx9().Library(), 640, 480);
    for (int i = 0; i < 8; ++i) {
        if (i == 3) encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        EXPECT_EQ(film.Add(), 0u);
        film.Collect();
    }
    bed.gpu.TakeFaults();  // pictures of an unknown stream
    EXPECT_EQ(sim::DecodeH264(film.stream).size(), 6u);
    EXPECT_EQ(film.lost, 2u);
}

/// Video and audio, each alone, as two outputs, or multiplexed into one transport stream. An application that
/// fetches a single output at a time gets all of them, too, and the engine's records may be longer than
/// usual.
TEST(DisplayStream, HasVideoAndSound) {
    struct Kind {
        uint32_t number;
        bool hasVideo, hasSound, isPacked;
    };
    constexpr Kind kKinds[] = {{1, true, true, true},   {2, true, true, false}, {3, true, false, true},
                               {4, true, false, false}, {5, false, true, true}, {6, false, true, false}};
    constexpr uint32_t kPictures = 7, kSoundBytes = 1920, kSoundTicks = 900;
    for (const Kind& kind : kKinds) {
        for (const uint32_t most : {1u, 4u}) {
            for (const uint32_t constantRate : {0u, 40'000'000u}) {
                SCOPED_TRACE(testing::Message()
                             << kind.number << ", " << most << " at a time, " << constantRate);
                sim::Testbed bed({.settings = {{"QorExtraFeedbackSize", most == 4 ? "6" : "0"}}});
                encode_test::UseOldDisplayEngine(bed.recordB);
                DisplayFilm film(*bed.OpenDx9().Library(), 640, 480, kOfDisplays, kind.number);
                ASSERT_EQ(film.result, 0u);
                if (constantRate != 0) {
                    ASSERT_EQ(film.SetConstantRate(constantRate), 0u);
                }
                for (uint32_t picture = 0; picture < kPictures; ++picture) {
                    ASSERT_EQ(film.Add(), 0u);
                    if (picture % 2 != 0) film.Collect(most);
                }
                for (uint32_t i = 0; i < 2 * kPictures; ++i) film.Collect(most);

                sim::ByteList video = film.stream, sound = film.sound;
                if (kind.isPacked) {
                    TransportReader reader;
                    reader.Take(film.stream);
                    EXPECT_EQ(reader.faults, std::vector<std::string>{});
                    video = reader.parts[0x1011].data;
                    sound = reader.parts[0x1100].data;
                    if (kind.hasVideo) {
                        EXPECT_EQ(reader.parts[0x1011].times.size(), kPictures);
                    }
                }
                if (kind.hasVideo) {
                    ExpectDisplay(sim::DecodeH264(video), kPictures);
                    EXPECT_EQ(strict::h264::Read(video).faults, strict::Faults{});
                } else {
                    EXPECT_TRUE(video.empty());
                }
                const size_t blocks = kPictures * 1001 * 90'000 / 60'000 / kSoundTicks + 1;
                const size_t header = kind.isPacked ? 4 : 0;
                EXPECT_EQ(sound.size(), kind.hasSound ? blocks * (kSoundBytes + header) : 0);
                for (size_t i = 0; i < sound.size(); i += kSoundBytes + header) {
                    EXPECT_EQ(sound[i + header], static_cast<std::byte>(i / (kSoundBytes + header)));
                }
            }
        }
    }
}

/// Expects two pairs of memory areas after the references of a picture with 480 rows.
void ExpectAreas(std::span<const uint32_t> start) {
    constexpr uint32_t kSession = 0x1000001, kScratch = 0x5000002, kStreamKind = 0x1000003, kBytes = 27904;
    const auto find = [start](uint32_t packet, size_t word) {
        return *(std::ranges::find(start, packet) + static_cast<ptrdiff_t>(1 + word));
    };
    const uint32_t pitch = find(kSession, 6), begin = (3 * pitch * 480 + 255) / 256 * 256;
    const std::array<uint32_t, 16> expected{
        begin, kBytes, begin + kBytes, kBytes, 0, 0, 0, 0, begin + 2 * kBytes, kBytes, begin + 3 * kBytes,
        kBytes};
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(find(kScratch, i), expected[i]) << i;
    EXPECT_EQ(find(kStreamKind, 5), 1u);
}

/// Engines may share memory with the kernel-mode driver. No known GPU has one that does.
TEST(DisplayStream, SharesMemoryWithTheDriver) {
    constexpr uint32_t kEscape = 0x02000000, kSize = 0x150052, kShare = 0x150050, kEnd = 0x150051;
    for (const bool is11 : {false, true}) {
        for (const uint32_t refused : {0u, kSize, kShare}) {
            SCOPED_TRACE(testing::Message() << is11 << ", refused: " << refused);
            sim::Testbed bed;
            encode_test::UseOldDisplayEngine(bed.recordB);
            GpuDevice& device = is11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library();
            device.Get<Config>().hasDriverBuffer = true;
            bed.journal.recording = true;
            if (refused == kSize) bed.faults.FailEscape(kEscape);
            if (refused == kShare) {
                bed.faults.Reply(kEscape, [](std::span<const std::byte> in, std::span<std::byte> out) {
                    if (in.size() != 20) return 1u;
                    out[9] = std::byte{16};  // 4 KiB
                    return 0u;
                });
            }
            {
                DisplayFilm film(device, 640, 480);
                EXPECT_EQ(film.result == 0, refused == 0);
                if (film.result == 0) ExpectAreas(bed.journal.submissions.back().dwords);
                for (uint32_t i = 0; film.result == 0 && i < 3; ++i) {
                    ASSERT_EQ(film.Add(), 0u);
                    film.Collect();
                }
                if (film.result == 0) ExpectDisplay(sim::DecodeH264(film.stream), 3);
            }
            std::vector<std::vector<uint32_t>> sent;
            for (const sim::EscapeCall& call : bed.journal.escapes) {
                if (call.code != kEscape) continue;
                std::vector<uint32_t>& words = sent.emplace_back(call.input.size() / 4);
                std::memcpy(words.data(), call.input.data(), call.input.size());
            }
            std::vector<std::vector<uint32_t>> expected{{16, 16, kSize, 0, 0}};
            if (refused != kSize) {
                ASSERT_GE(sent.size(), 2u);
                ASSERT_EQ(sent[1].size(), 14u);
                const uint32_t allocation = sent[1][7];
                EXPECT_NE(allocation, 0u);
                expected.push_back({52, 16, kShare, 0, 0, 36, 0, allocation, 0, 0, 0, 0, 0, 0});
            }
            if (refused == 0) expected.push_back({32, 16, kEnd, 0, 0, 16, 0, 0, 0});
            EXPECT_EQ(sent, expected);
        }
    }
}

TEST(DisplayStream, TakesTheCommandsOfOtherStreams) {
    sim::Testbed bed;
    encode_test::UseOldDisplayEngine(bed.recordB);
    DisplayFilm film(*bed.OpenDx9().Library(), 640, 480, kOfAll);
    ASSERT_EQ(film.result, 0u);
    for (int i = 0; i < 5; ++i) {
        ASSERT_EQ(film.Add(), 0u);
        film.Collect();
    }
    EXPECT_EQ(sim::DecodeH264(film.stream).size(), 5u);
    // The application has no pictures of its own here, so it can't set parameters for them.
    constexpr uint32_t kGetPictures = 8, kSetParameters = 12, kEncode = 13, kReInitialize = 17;
    for (const uint32_t command : {kGetPictures, kSetParameters, kEncode, kReInitialize}) {
        ApplicationRecord in(40);
        EXPECT_EQ(film.Call(command, in), 0x80000000u) << command;
    }
}

TEST(DisplayStream, RefusesMoreRecordsThanMemoryHolds) {
    // These sizes would overflow 32 bits and become small.
    const std::pair<const char*, const char*> settings[] = {{"QorNumFeedbackH264Display", "1431655766"},
                                                            {"QorExtraFeedbackSize", "4294966528"}};
    for (const auto& [name, value] : settings) {
        SCOPED_TRACE(name);
        sim::Testbed bed({.settings = {{name, value}}});
        encode_test::UseOldDisplayEngine(bed.recordB);
        EXPECT_NE(DisplayFilm(*bed.OpenDx9().Library(), 640, 480).result, 0u);
    }
    sim::Testbed bed({.settings = {{settings[1].first, settings[1].second}}});
    EXPECT_FALSE(sim::VideoEncoder(bed.OpenDx9(), {.width = 640, .height = 480}));
}

/// Records that a correct engine never writes: two outputs that both wrap around the ring, one that begins
/// after its end, and more padding than there is space.
TEST(DisplayStream, SurvivesWildRecords) {
    sim::Testbed bed;
    encode_test::UseOldDisplayEngine(bed.recordB);
    DisplayFilm film(*bed.OpenDx9().Library(), 640, 480, kOfDisplays, DisplayFilm::kPackets);
    ASSERT_EQ(film.result, 0u);
    const std::vector<uint32_t>& start = bed.journal.submissions.back().dwords;
    const auto memoryOf = [&](uint32_t packet, uint32_t recordBytes) {
        const auto found = std::ranges::find(start, packet);
        if (start.end() - found < 4) return std::span<std::byte>{};
        return bed.gpu.GetMemory().Resolve(uint64_t{found[1]} << 32 | found[2], found[3] * recordBytes);
    };
    constexpr uint32_t kRecordBytes = 768;
    const std::span<std::byte> output = memoryOf(0x5000004, 1), feedback = memoryOf(0x5000005, kRecordBytes);
    ASSERT_FALSE(output.empty() || feedback.empty());
    const auto size = static_cast<uint32_t>(output.size());
    output[size - 8] = std::byte{1};
    output[size - 4] = std::byte{2};
    const std::array<uint32_t, 6> records[] = {
        {0, 1, 0, size - 8, 16, 0}, {0, 1, 0, size, 16, 0}, {0, 1, 0, size - 4, 4096, 0xFFFFFFF0}};
    for (size_t i = 0; i < std::size(records); ++i)
        std::memcpy(&feedback[8 + i * kRecordBytes], &records[i], sizeof records[i]);
    feedback[4] = std::byte{std::size(records)};

    film.Collect();
    ASSERT_EQ(film.stream.size(), 16u + 4096);
    EXPECT_EQ(film.stream[0], std::byte{1});
    EXPECT_EQ(film.stream[16], std::byte{2});
}

/// With its check sum included, the CRC of a section is 0.
TEST(DisplayStream, TellsReceiversWhatItHolds) {
    for (const auto flavour : {DisplayStream::kFirst, DisplayStream::kSecond, DisplayStream::kThird}) {
        for (const uint32_t audio : {0x1241u, 0x2002u, 0x0003u}) {
            const DisplayStream stream{.flavour = flavour, .profile = 66, .protection = 0x21, .audio = audio};
            for (const DisplayTable& table : {MakeProgramAssociation(), MakeProgramMap(stream)}) {
                const size_t size = 3 + static_cast<size_t>(table[7]);
                ASSERT_LT(5 + size, table.size());
                EXPECT_EQ(SumOfSection(std::span(table).subspan(5, size)), 0u);
                EXPECT_EQ(table[5 + size], std::byte{0xFF});
            }
        }
    }
}

TEST(DisplayStream, FillsPacketsUp) {
    std::vector<std::byte> picture(188, std::byte{0xAA});
    const uint8_t start[] = {0x47, 0x50, 0x11, 0x17, 0, 0, 1, 0xE0, 0, 0, 0x80, 0x80, 5, 1, 2, 3, 4, 5};
    std::ranges::transform(start, picture.begin(), [](uint8_t byte) { return std::byte{byte}; });
    const std::vector<std::byte> filled = AppendStuffing(picture, 200, 0x1011);
    ASSERT_EQ(filled.size(), 3u * 188);
    EXPECT_TRUE(std::equal(picture.begin(), picture.end(), filled.begin()));
    EXPECT_EQ(filled[188 + 3], std::byte{0x18}) << "the next packet's number";
    EXPECT_TRUE(std::equal(picture.begin() + 4, picture.begin() + 18, filled.begin() + 188 + 4));
    EXPECT_EQ(filled[376 + 3], std::byte{0x39});
    EXPECT_EQ(filled[376 + 4], std::byte{29});
    EXPECT_TRUE(AppendStuffing(picture, 187, 0x1011).empty());

    constexpr uint32_t kFull = 170 + 184;  // fills two packets, the first of which has the PES header
    EXPECT_EQ(AppendStuffing(picture, kFull, 0x1011).back(), std::byte{0x80}) << "the unit's end";
    const std::vector<std::byte> longer = AppendStuffing(picture, kFull + 1, 0x1011);
    EXPECT_EQ(longer[3 * 188 + 4], std::byte{0});
    EXPECT_EQ(longer[3 * 188 + 5], std::byte{0xFF}) << "an empty adaptation field has no flags";
}

}  // namespace
}  // namespace mmd::first::display_stream_test
