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
#include "encode/first/record_fields.h"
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

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for. After `gpu.StandStill()` it hangs. `gpu.RunNext()` runs the oldest waiting work.
// `gpu.Delay` has the named engines run as late as possible.

namespace mmd::first::display_stream_test {
namespace {

using encode_test::SumOfSection;
using encode_test::TransportReader;
using encode_test::record_fields::kCount;
using encode_test::record_fields::kRecord;
using encode_test::record_fields::kValue;
using sim::ApplicationRecord;

// An `ApplicationRecord` has a size in bytes, and 32-bit values at byte offsets.

/// Offsets in a command's record.
enum CommandField : size_t { kNumber = 0, kSession = 8, kStatus = 16, kInput = 24, kOutput = 32 };

/// The commands and records with which an application uses a display's session: those for displays, or those
/// for other sessions.
struct CommandSet {
    uint32_t start, getOutputs, release, destroy;  // commands
    uint32_t recordBytes;                          // of an output
    size_t data, size;                             // offsets of an output's data and size in its record
    size_t type = 0;                               // offset of its type, if the record has one
};
constexpr CommandSet kDisplayCommands{.start = 54,
                                      .getOutputs = 57,
                                      .release = 58,
                                      .destroy = 51,
                                      .recordBytes = 80,
                                      .data = 24,
                                      .size = 32,
                                      .type = 16};
constexpr CommandSet kOrdinaryCommands{
    .start = 7, .getOutputs = 15, .release = 16, .destroy = 6, .recordBytes = 56, .data = 16, .size = 24};

constexpr uint32_t kWidth = 640, kHeight = 480;     // of the display
constexpr uint32_t kLargePictureBytes = 1'800'000;  // of a picture; the engine allows 1,887,440

// The engine writes pictures into a ring buffer that has space for three of the largest ones (5.7 MB), and a
// report about each into a ring of 16, of which one always stays free. The application releases pictures in
// order, which makes space in both. While the engine works on a picture, the library reserves the largest
// size.

/// Removes the separate encode engine for displays, which only Direct3D 11 devices can reach. The engine for
/// other pictures then encodes the display as well, on Direct3D 9 and 11.
void ShareEncodeEngine(sim::Testbed& bed) { encode_test::UseOldDisplayEngine(bed.recordB); }

/// An application that encodes the contents of a display.
class DisplayFilm {
public:
    // Kinds of output: video and audio in transport packets, or plain H.264.
    static constexpr uint32_t kPackets = 1, kVideoAlone = 4;

    /// Creates a session for a display with 59.94 frames per second.
    DisplayFilm(GpuDevice& device, uint32_t width, uint32_t height,
                const CommandSet& commands = kDisplayCommands, uint32_t kind = kVideoAlone)
        : commands_(commands), interface_(InterfaceHandler::Create(device, kFirstH264)) {
        constexpr uint32_t kBaseline = 66;
        // Offsets in the display's record. `kFlavour` is the kind of wireless display, which determines PIDs.
        constexpr size_t kFlavour = 12, kDisplayWidth = 16, kDisplayHeight = 20, kProfile = 24, kLevel = 28,
                         kRateNumerator = 32, kRateDenominator = 36, kKind = 44;
        ApplicationRecord version(12, {{kValue, 0x60000}});  // version 6
        Call(kExchangeVersions, version);
        ApplicationRecord display(72, {{kFlavour, DisplayStream::kSecond},
                                       {kDisplayWidth, width},
                                       {kDisplayHeight, height},
                                       {kProfile, kBaseline},
                                       {kLevel, 40},
                                       {kRateNumerator, 60000},
                                       {kRateDenominator, 1001},
                                       {kKind, kind}});
        result = Call(kCreate, display);
    }
    ~DisplayFilm() {
        if (display_ == 0) return;
        constexpr size_t kFlags = 4;  // of optional fields in the answer
        out_.Put(kFlags, UINT32_MAX);
        EXPECT_EQ(Call(commands_.destroy, reinterpret_cast<const void*>(display_)), 0u);
        EXPECT_EQ(out_.Get(kFlags), 0u) << "the answer has no optional fields";
    }

    /// Encodes the next picture.
    uint32_t Add() {
        constexpr uint32_t kCapture = 1;
        ApplicationRecord request(16, {{kValue, kCapture}});
        return Call(commands_.start, request);
    }
    /// Sets a constant bit rate, in bits per second. It limits the size of the pictures.
    uint32_t SetConstantRate(uint32_t bits) {
        constexpr uint32_t kSetParameters = 53, kConstant = 3;
        constexpr size_t kMethod = 20, kBitRate = 24, kPeakBitRate = 28,
                         kPeriod = 32;   // offsets in the settings
        constexpr size_t kSettings = 8;  // offset of their address
        ApplicationRecord rate(100,
                               {{kMethod, kConstant}, {kBitRate, bits}, {kPeakBitRate, bits}, {kPeriod, 60}}),
            in(24);
        return Call(kSetParameters, in.Put(kSettings, rate.Address()));
    }
    /// Fetches and releases the outputs that are ready, `most` at once.
    void Collect(uint32_t most = 4) {
        ApplicationRecord records(commands_.recordBytes * most), in(24, {{kCount, most}}), release(12);
        constexpr size_t kPicture = 8;         // offset of the picture's number in an output's record
        for (uint32_t i = 0; i < most; ++i) {  // each record begins with its size
            records.Put(size_t{i} * commands_.recordBytes, commands_.recordBytes);
        }
        out_.Put(kRecord, records.Address());
        ASSERT_EQ(Call(commands_.getOutputs, in), 0u);
        const uint32_t count = out_.Get(kCount);
        // Append the data to the stream or the sound, and release each picture after its last output.
        for (uint32_t i = 0; i < count; ++i) {
            const size_t record = size_t{i} * commands_.recordBytes;
            const auto* const data = records.Get<const std::byte*>(record + commands_.data);
            const bool isSecond =
                commands_.type != 0 && records.Get(record + commands_.type) == kSecondOutput;
            sim::ByteList& to = isSecond ? sound : stream;
            to.insert(to.end(), data, data + records.Get(record + commands_.size));
            const bool isLast = i + 1 == count || records.Get(record + commands_.recordBytes + kPicture) !=
                                                      records.Get(record + kPicture);
            if (!isLast) continue;  // both outputs of a picture have its number
            ++(records.Get(record + offsetof(EncodeDisplayOutput, status)) == kLost ? lost : pictures);
            EXPECT_EQ(Call(commands_.release, release.Put(kValue, records.Get(record + kPicture))), 0u);
        }
    }

    uint32_t Call(uint32_t number, ApplicationRecord& in) { return Call(number, in.Address()); }

    uint32_t result = 0;
    sim::ByteList stream, sound;
    size_t pictures = 0;  ///< fetched pictures
    size_t lost = 0;      ///< pictures that were reported as lost

private:
    static constexpr uint32_t kFirstH264 = 101;  // the number of the encoder's interface
    enum Command : uint32_t { kExchangeVersions = 49, kCreate = 50 };
    static constexpr uint32_t kSecondOutput = 5, kLost = 2;

    uint32_t Call(uint32_t number, const void* in) {
        ApplicationRecord command(40, {{kNumber, number}});
        command.Put(kSession, display_).Put(kInput, in).Put(kOutput, out_.Address());
        interface_->Execute(ClientRecord(command.Address()), {});
        if (number == kCreate) display_ = command.Get<uint64_t>(kSession);
        return command.Get(kStatus);
    }

    const CommandSet commands_;
    const std::unique_ptr<InterfaceHandler> interface_;
    uint64_t display_ = 0;
    ApplicationRecord out_{64};
};

/// Expects the first `count` pictures that the simulated engine captures of the display, whose rows differ.
void ExpectDisplay(const std::vector<sim::Frame>& frames, size_t count) {
    ASSERT_EQ(frames.size(), count);
    for (uint32_t picture = 0; picture < count; ++picture) {
        const sim::Frame& frame = frames[picture];
        for (uint32_t row = 0; row < frame.height; row += 37) {  // some rows are enough
            EXPECT_EQ(static_cast<std::byte>(frame.planes[0][row * frame.width]),
                      sim::FirstEncodeEngine::DisplaySample(picture, row));
        }
    }
}

/// If the host refuses the submission of a picture, only that picture is missing.
TEST(WirelessDisplayEncoder, EncodesThePicturesThatTheDisplayShows) {
    // Successful submissions before the refused one; 0: none is refused.
    for (const int refused : {0, 1, 4}) {
        SCOPED_TRACE(testing::Message() << "refused submission: " << refused);
        sim::Testbed bed;
        ShareEncodeEngine(bed);
        DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight);
        ASSERT_EQ(film.result, 0u);
        if (refused != 0) bed.faults.Fail(sim::Callback::AcquireCommandBuffer, /*times=*/1, refused);
        size_t accepted = 0;
        for (uint32_t picture = 0; picture < 20; ++picture) {
            accepted += film.Add() == 0;
            film.Collect();
        }
        EXPECT_EQ(accepted, refused != 0 ? 19u : 20u) << "a refused submission costs one picture";
        ExpectDisplay(sim::DecodeH264(film.stream), accepted);
    }
}

/// The application requests 20 pictures before it fetches any, but only 15 reports fit into the engine's
/// ring. In the second round, their places must be free again.
TEST(WirelessDisplayEncoder, ReturnsAllAcceptedPicturesToASlowApplication) {
    for (const bool isDx11 : {false, true}) {
        SCOPED_TRACE(isDx11 ? "Direct3D 11" : "Direct3D 9");
        sim::Testbed bed;
        ShareEncodeEngine(bed);
        bed.gpu.Delay({sim::Engine::Packets, sim::Engine::Registers}, std::chrono::milliseconds(20));
        DisplayFilm film(isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), kWidth, kHeight);
        ASSERT_EQ(film.result, 0u);
        // Request pictures, then fetch all that were accepted.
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
            // Not always 15, as settings take some of the places, too.
            EXPECT_GE(accepted, before + 12) << "the engine has space for more reports";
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

/// At 100 Mbit/s and 59.94 pictures a second, each picture has 209 KB, so that about 18 of them fit into the
/// engine's output buffer beside the space for a largest one. The library doesn't know their size beforehand,
/// and the engine may be late. The 40 requests must fill up the buffer, but not overwrite anything.
TEST(WirelessDisplayEncoder, KeepsLargePicturesUntilTheApplicationFetchesThem) {
    for (const bool isDx11 : {false, true})
        for (const bool isHeld : {false, true})
            for (const size_t small : {0u, 3u}) {
                SCOPED_TRACE(testing::Message()
                             << (isDx11 ? "Direct3D 11" : "Direct3D 9") << (isHeld ? ", late GPU, " : ", ")
                             << small << " small pictures first");
                // With 64 reports, only the output buffer limits the number of pictures.
                sim::Testbed bed({.settings = {{"QorNumFeedbackH264Display", "64"}}});
                ShareEncodeEngine(bed);
                DisplayFilm film(isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), kWidth,
                                 kHeight);
                for (size_t i = 1; i <= small; ++i) {
                    ASSERT_EQ(film.Add(), 0u);
                    while (film.pictures < i) film.Collect();
                }
                ASSERT_EQ(film.SetConstantRate(100'000'000), 0u);
                if (isHeld) bed.gpu.Hold();
                size_t accepted = small;
                for (int i = 0; i < 40; ++i) accepted += film.Add() == 0;
                if (isHeld) bed.gpu.Release();
                EXPECT_GE(accepted, 12u) << "about 18 would fit";
                EXPECT_LT(accepted, 40u) << "so many don't fit";
                // After the application has fetched them, there is space for the next picture.
                while (film.pictures < accepted) film.Collect();
                EXPECT_EQ(film.Add(), 0u);
                while (film.pictures <= accepted) film.Collect();
                ExpectDisplay(sim::DecodeH264(film.stream), accepted + 1);
            }
}

/// Small pictures follow while large ones still wait in the output buffer, so the space for them can't be
/// estimated by the latest bit rate alone: 15 pictures of 209 KB and 60 of 71 KB would need 7.4 MB, and the
/// buffer has 5.7 MB.
TEST(WirelessDisplayEncoder, DoesNotOverwriteLargePicturesWithLaterSmallOnes) {
    // With 64 reports, only the output buffer limits the number of pictures.
    sim::Testbed bed({.settings = {{"QorNumFeedbackH264Display", "64"}}});
    ShareEncodeEngine(bed);
    DisplayFilm film(*bed.OpenDx11().Library(), kWidth, kHeight);
    bed.gpu.Hold();
    size_t accepted = 0;
    for (const auto& [rate, count] : {std::pair(100'000'000u, 15), {34'000'000u, 60}}) {  // bits per second
        ASSERT_EQ(film.SetConstantRate(rate), 0u);
        for (int i = 0; i < count; ++i) accepted += film.Add() == 0;
    }
    bed.gpu.Release();
    while (film.pictures < accepted) film.Collect();
    ExpectDisplay(sim::DecodeH264(film.stream), accepted);
}

/// Without a bit rate, a picture may have any size up to the engine's limit, which is known only afterwards.
TEST(WirelessDisplayEncoder, DoesNotOverwriteLargePicturesWhenTheGpuIsLate) {
    for (const bool isDx11 : {false, true}) {
        SCOPED_TRACE(isDx11 ? "Direct3D 11" : "Direct3D 9");
        sim::Testbed bed;
        ShareEncodeEngine(bed);
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        DisplayFilm film(isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), kWidth, kHeight);
        size_t accepted = 0;
        // Rounds of usual and of large pictures, in each of which the GPU does nothing until ten are
        // requested.
        for (const uint32_t bytes : {0u, kLargePictureBytes, 0u, kLargePictureBytes}) {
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

/// A display whose GPU is late from the second picture on: submissions wait until the test runs them. The
/// engine also writes reports on settings, as not every engine does.
struct LateDisplay {
    LateDisplay() {
        engine.ReportSettings();
        EXPECT_EQ(film.Add(), 0u);
        film.Collect();
        bed.gpu.Hold();
        bed.faults.GiveUpWaiting(true);  // a wait for the GPU doesn't make it continue
    }
    static sim::FirstEncodeEngine& EngineOf(sim::Testbed& bed) {
        ShareEncodeEngine(bed);
        return encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    }

    sim::Testbed bed;
    sim::FirstEncodeEngine& engine = EngineOf(bed);
    DisplayFilm film{*bed.OpenDx9().Library(), kWidth, kHeight};
};

/// The report on settings that come before a picture doesn't free space in the output buffer.
TEST(WirelessDisplayEncoder, DoesNotOverwriteLargePicturesAfterSettingsChange) {
    LateDisplay display;
    auto& [bed, engine, film] = display;
    engine.FillPictures(kLargePictureBytes);
    ASSERT_EQ(film.SetConstantRate(1'000'000), 0u);  // the settings, on which the engine reports
    size_t accepted = 1;                             // the first one, of `LateDisplay`
    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < 5; ++i) accepted += film.Add() == 0;
        EXPECT_EQ(accepted, 4u) << "three large pictures fill the output buffer";
        // The GPU runs the settings, which free no space, and after the last round a picture.
        EXPECT_TRUE(bed.gpu.RunNext());
    }
    bed.gpu.Release();
    while (film.pictures < accepted) film.Collect();
    ExpectDisplay(sim::DecodeH264(film.stream), accepted);
}

/// The report on settings that come after a failed picture doesn't belong to that picture.
TEST(WirelessDisplayEncoder, ReportsAFailedPictureAsLostWhenNewSettingsFollow) {
    LateDisplay display;
    auto& [bed, engine, film] = display;
    ASSERT_EQ(film.Add(), 0u);
    ASSERT_EQ(film.SetConstantRate(1'000'000), 0u);
    engine.GiveNothing(true, /*fault=*/1);  // the picture fails
    bed.gpu.Release();
    film.Collect();
    EXPECT_EQ(film.lost, 1u);
}

/// After the loss, the next picture must be decodable on its own.
TEST(WirelessDisplayEncoder, ReportsPicturesDroppedByTheHostAsLost) {
    sim::Testbed bed;
    ShareEncodeEngine(bed);
    DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight);
    ASSERT_EQ(film.Add(), 0u);
    film.Collect();
    // The host drops 40 pictures, more than the engine can report, and all that the library submits between
    // them.
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/1000);
    for (int i = 0; i < 40; ++i) EXPECT_EQ(film.Add(), 0u);
    while (bed.faults.TakeFailure(sim::Callback::CommitCommandBuffer)) {  // from now on, it drops nothing
    }
    film.stream.clear();
    EXPECT_EQ(film.Add(), 0u);
    for (int i = 0; i < 11; ++i) film.Collect();  // 41 outputs, four at a time
    EXPECT_EQ(film.lost, 40u);
    EXPECT_EQ(sim::DecodeH264(film.stream).size(), 1u);
}

/// The engine may have forgotten the stream, but a restart would overwrite outputs that weren't fetched yet.
TEST(WirelessDisplayEncoder, KeepsUnfetchedPicturesWhenLaterOnesAreLost) {
    sim::Testbed bed;
    ShareEncodeEngine(bed);
    DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight);
    // Three pictures that the application doesn't fetch yet, and two that the host drops. After two lost ones
    // in a row, the library would usually restart the stream.
    for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/2);
    for (int i = 0; i < 2; ++i) ASSERT_EQ(film.Add(), 0u);
    ASSERT_EQ(film.SetConstantRate(100'000'000), 0u);
    ASSERT_EQ(film.Add(), 0u);
    film.Collect(8);  // more than the six outputs
    EXPECT_EQ(film.lost, 2u);
    ExpectDisplay(sim::DecodeH264(film.stream), 4);  // the three before the loss, and the one after it
}

/// A stream of audio only may be silent for a long time, and the engine may fail to encode pictures.
TEST(WirelessDisplayEncoder, ContinuesAfterPicturesWithoutOutput) {
    for (const uint32_t fault : {0u, 1u}) {
        SCOPED_TRACE(fault != 0 ? "the engine reports failures" : "the engine reports pictures without data");
        sim::Testbed bed;
        ShareEncodeEngine(bed);
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight);
        constexpr size_t kPictures = 10;
        // Ten pictures without output, then ten usual ones.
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

/// The application changes the rate and fetches outputs at random times, while the host refuses or drops
/// commands and the GPU is late. Each accepted picture must be returned once and in order, or reported as
/// lost. `dice.Up(n)` is a number from 0 to n, and `dice.Chance(p)` is true in p percent of its calls.
TEST(WirelessDisplayEncoder, ReturnsEachPictureOnceOrReportsItAsLostInRandomSessions) {
    using enum sim::Callback;
    // The callbacks that may fail, for each Direct3D version.
    constexpr std::array kOfDx9{ReleaseCommandBuffer, CommitCommandBuffer, AcquireCommandBuffer};
    constexpr std::array kOfDx11{DxxReleaseCommandBuffer, DxxCommitCommandBuffer, DxxGetCommandBuffer};
    const auto [first, end] = encode_test::RandomSeeds(4);
    for (uint32_t seed = first; seed < end; ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        // Four successive seeds have all combinations of both.
        const bool isDx11 = seed % 2 != 0, reportsSettings = seed / 2 % 2 != 0;
        encode_test::Dice dice(seed);
        sim::Testbed bed;
        ShareEncodeEngine(bed);
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        if (reportsSettings) engine.ReportSettings();  // the library must not take these for pictures
        DisplayFilm film(isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library(), kWidth, kHeight);
        size_t accepted = 0;
        for (int step = 0; step < 100; ++step) {
            // The bit rate or the size of pictures changes, the GPU stops or continues, or a callback fails.
            if (dice.Chance(10)) film.SetConstantRate(1'000'000 * (1 + dice.Up(99)));
            if (dice.Chance(10)) engine.FillPictures(dice.Chance(30) ? kLargePictureBytes : 0);
            if (dice.Chance(10)) bed.gpu.StandStill();
            if (dice.Chance(10)) bed.gpu.Release();
            if (dice.Chance(10)) bed.faults.Fail((isDx11 ? kOfDx11 : kOfDx9)[dice.Up(2)]);
            // The application fetches outputs, or requests a picture.
            if (dice.Chance(20)) film.Collect(1 + dice.Up(3));
            if (dice.Chance(50)) accepted += film.Add() == 0;
        }
        // All problems end. Fetch the remaining outputs.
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

/// Without colours in the VUI, players would guess them by the size, each in its own way.
TEST(WirelessDisplayEncoder, SignalsBt601ForSmallAndBt709ForLargeDisplays) {
    constexpr uint32_t kBt709 = 1, kBt601 = 6;  // matrix_coefficients
    for (const auto& [width, height, matrix] : {std::tuple(640u, 480u, kBt601), {1280u, 720u, kBt709}}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        sim::Testbed bed;
        ShareEncodeEngine(bed);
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

/// If the library answers that displays can be encoded, an application can create such a stream, and only
/// then.
TEST(WirelessDisplayEncoder, CanBeCreatedIfTheLibraryReportsItAsSupported) {
    const auto isOffered = [](GpuDevice& device) {
        constexpr uint32_t kQuery = 25, kDisplays = 3, kYes = 1;  // the command, the question and the answer
        constexpr uint32_t kFirstH264 = 101;                      // the encoder's interface
        constexpr size_t kAnswer = 8;  // offset of the address that the answer is written to
        ApplicationRecord in(24, {{kValue, kDisplays}}), answer(12), out(16),
            command(40, {{kNumber, kQuery}});
        out.Put(kAnswer, answer.Address());
        command.Put(kInput, in.Address()).Put(kOutput, out.Address());
        InterfaceHandler::Create(device, kFirstH264)->Execute(ClientRecord(command.Address()), {});
        return answer.Get(kValue) == kYes;
    };
    // The GPU has an encode engine for displays, or only the one that also encodes other pictures.
    for (const bool isShared : {false, true}) {
        sim::Testbed bed;
        if (isShared) ShareEncodeEngine(bed);
        for (GpuDevice* const device :
             std::array<GpuDevice*, 2>{bed.OpenDx9().Library(), bed.OpenDx11().Library()}) {
            const bool canBe = DisplayFilm(*device, kWidth, kHeight).result == 0;
            EXPECT_EQ(isOffered(*device), canBe);
        }
    }
}

/// Only the picture that was requested before the library notices the loss may be missing.
TEST(WirelessDisplayEncoder, RestartsTheStreamIfTheHostDropsItsStart) {
    sim::Testbed bed;
    bed.onProblem = [](const std::string&) {};  // the engine may report a picture of an unknown stream
    ShareEncodeEngine(bed);
    GpuDevice& device = *bed.OpenDx9().Library();
    bed.faults.Fail(sim::Callback::CommitCommandBuffer);  // drops the first submission: the stream's start
    DisplayFilm film(device, kWidth, kHeight);
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(film.Add(), 0u);
        film.Collect();
    }
    ExpectDisplay(sim::DecodeH264(film.stream), 3);
    EXPECT_EQ(film.lost, 1u);
}

/// The host has reset the GPU, but keeps the device. A new simulated engine, which doesn't know the stream,
/// stands for that. The library notices the loss after two pictures.
TEST(WirelessDisplayEncoder, RestartsTheStreamAfterAGpuReset) {
    sim::Testbed bed;
    ShareEncodeEngine(bed);
    DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight);
    for (int i = 0; i < 8; ++i) {
        if (i == 3) encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        EXPECT_EQ(film.Add(), 0u);
        film.Collect();
    }
    bed.gpu.TakeFaults();                                // pictures of an unknown stream
    EXPECT_EQ(sim::DecodeH264(film.stream).size(), 6u);  // eight pictures without the two lost ones
    EXPECT_EQ(film.lost, 2u);
}

/// Video and audio, each alone, as two outputs, or multiplexed into one transport stream. An application that
/// fetches a single output at a time gets all of them, too, and the engine's records may be longer than
/// usual.
TEST(WirelessDisplayEncoder, OutputsVideoAndAudioSeparatelyOrAsATransportStream) {
    struct Kind {
        uint32_t number;  // of the kind in the application's request
        bool hasVideo, hasSound;
        bool isPacked;  // all data are in one output, as a transport stream
    };
    constexpr uint32_t kVideoPid = 0x1011, kSoundPid = 0x1100;
    constexpr Kind kKinds[] = {{1, true, true, true},   {2, true, true, false}, {3, true, false, true},
                               {4, true, false, false}, {5, false, true, true}, {6, false, true, false}};
    constexpr uint32_t kPictures = 7;
    constexpr uint32_t kSoundBytes = 1920, kSoundTicks = 900;  // of a block of audio: 10 ms, in 1/90,000 s
    for (const Kind& kind : kKinds) {
        for (const uint32_t most : {1u, 4u}) {
            // Bits per second; 0: variable. With a constant rate, the library adds filling to the pictures.
            for (const uint32_t constantRate : {0u, 40'000'000u}) {
                SCOPED_TRACE(testing::Message() << "kind " << kind.number << ", " << most
                                                << " outputs at a time, " << constantRate << " bit/s");
                // The setting makes the engine's records longer, by a number of bytes.
                sim::Testbed bed({.settings = {{"QorExtraFeedbackSize", most == 4 ? "6" : "0"}}});
                ShareEncodeEngine(bed);
                DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight, kDisplayCommands, kind.number);
                ASSERT_EQ(film.result, 0u);
                if (constantRate != 0) {
                    ASSERT_EQ(film.SetConstantRate(constantRate), 0u);
                }
                for (uint32_t picture = 0; picture < kPictures; ++picture) {
                    ASSERT_EQ(film.Add(), 0u);
                    if (picture % 2 != 0) film.Collect(most);
                }
                // Each picture has at most two outputs.
                for (uint32_t i = 0; i < 2 * kPictures; ++i) film.Collect(most);

                // Find video and audio in the transport stream, if it is one.
                sim::ByteList video = film.stream, sound = film.sound;
                if (kind.isPacked) {
                    TransportReader reader;
                    reader.Take(film.stream);
                    EXPECT_EQ(reader.faults, std::vector<std::string>{});
                    video = reader.parts[kVideoPid].data;
                    sound = reader.parts[kSoundPid].data;
                    if (kind.hasVideo) {
                        EXPECT_EQ(reader.parts[kVideoPid].times.size(), kPictures);
                    }
                }
                if (kind.hasVideo) {
                    ExpectDisplay(sim::DecodeH264(video), kPictures);
                    EXPECT_EQ(strict::h264::Read(video).faults, strict::Faults{});
                } else {
                    EXPECT_TRUE(video.empty());
                }
                // There are as many blocks of audio as begin while the pictures last, at 60,000 / 1001
                // pictures a second. Each has its number in the first byte, after a header of four bytes if
                // it is in packets.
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

/// Expects that a stream's first submission gives the engine two pairs of memory areas to share with the
/// driver. They are in the reference buffer, after two NV12 pictures (1.5 * 480 rows each), from the next
/// multiple of 256 bytes on. The packet has offset and size of the first pair, four reserved values, and the
/// second pair.
void ExpectSharedAreas(std::span<const uint32_t> start) {
    constexpr uint32_t kSession = 0x1000001, kScratch = 0x5000002, kStreamKind = 0x1000003;  // packets
    constexpr uint32_t kBytes = 27904;                                                       // of each area
    constexpr size_t kPitch = 6,
                     kHasSharedMemory = 5;  // indices of 32-bit values in the first and the last packet
    const auto find = [start](uint32_t packet, size_t word) {
        return *(std::ranges::find(start, packet) + static_cast<ptrdiff_t>(1 + word));
    };
    const uint32_t pitch = find(kSession, kPitch), begin = (3 * pitch * 480 + 255) / 256 * 256;
    const std::array<uint32_t, 16> expected{
        begin, kBytes, begin + kBytes, kBytes, 0, 0, 0, 0, begin + 2 * kBytes, kBytes, begin + 3 * kBytes,
        kBytes};
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(find(kScratch, i), expected[i]) << i;
    EXPECT_EQ(find(kStreamKind, kHasSharedMemory), 1u);
}

/// Engines may share memory with the kernel-mode driver. No known GPU has one that does.
TEST(WirelessDisplayEncoder, SharesAMemoryBufferWithTheKernelModeDriver) {
    constexpr uint32_t kEscape = 0x02000000;  // a call of the kernel-mode driver,
    constexpr uint32_t kSize = 0x150052, kShare = 0x150050, kEnd = 0x150051;  // with these commands
    for (const bool isDx11 : {false, true}) {
        for (const uint32_t refused : {0u, kSize, kShare}) {
            SCOPED_TRACE(testing::Message() << (isDx11 ? "Direct3D 11" : "Direct3D 9")
                                            << ", refused command: " << std::hex << refused);
            sim::Testbed bed;
            ShareEncodeEngine(bed);
            GpuDevice& device = isDx11 ? *bed.OpenDx11().Library() : *bed.OpenDx9().Library();
            device.Get<Config>().hasDriverBuffer = true;
            bed.journal.recording = true;
            if (refused == kSize) bed.faults.FailEscape(kEscape);
            if (refused == kShare) {  // all commands but `kSize` fail, whose record has 20 bytes
                bed.faults.Reply(kEscape, [](std::span<const std::byte> in, std::span<std::byte> out) {
                    if (in.size() != 20) return 1u;
                    out[9] = std::byte{16};  // the second byte of the size: 4 KiB
                    return 0u;
                });
            }
            // A session can only start if the driver accepts both commands. Then it encodes as usual.
            {
                DisplayFilm film(device, kWidth, kHeight);
                EXPECT_EQ(film.result == 0, refused == 0);
                if (film.result == 0) ExpectSharedAreas(bed.journal.submissions.back().dwords);
                for (uint32_t i = 0; film.result == 0 && i < 3; ++i) {
                    ASSERT_EQ(film.Add(), 0u);
                    film.Collect();
                }
                if (film.result == 0) ExpectDisplay(sim::DecodeH264(film.stream), 3);
            }
            // The driver is asked for the size, gets the memory, and hears of the end. A record begins with
            // its size in bytes, that of its header (16), the command and two reserved values. If there is
            // more, the size of that part follows (36 or 16).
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
                // The second command passes on the host's number of the allocation.
                const uint32_t allocation = sent[1][7];
                EXPECT_NE(allocation, 0u);
                expected.push_back({52, 16, kShare, 0, 0, 36, 0, allocation, 0, 0, 0, 0, 0, 0});
            }
            if (refused == 0) expected.push_back({32, 16, kEnd, 0, 0, 16, 0, 0, 0});
            EXPECT_EQ(sent, expected);
        }
    }
}

/// An application may start a display's stream and fetch its outputs with the commands that it uses for other
/// streams.
TEST(WirelessDisplayEncoder, AcceptsTheCommandsOfOrdinaryH264Streams) {
    sim::Testbed bed;
    ShareEncodeEngine(bed);
    DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight, kOrdinaryCommands);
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
        constexpr uint32_t kFailed = 0x80000000;
        EXPECT_EQ(film.Call(command, in), kFailed) << "command " << command;
    }
}

TEST(WirelessDisplayEncoder, RefusesSettingsWhoseBufferSizeOverflows32Bits) {
    // A report has 768 bytes, or more if the second setting says so. In 32 bits, 1,431,655,766 of them would
    // have 512 bytes, and one with 4,294,966,528 more bytes none.
    const std::pair<const char*, const char*> settings[] = {{"QorNumFeedbackH264Display", "1431655766"},
                                                            {"QorExtraFeedbackSize", "4294966528"}};
    for (const auto& [name, value] : settings) {
        SCOPED_TRACE(name);
        sim::Testbed bed({.settings = {{name, value}}});
        ShareEncodeEngine(bed);
        EXPECT_NE(DisplayFilm(*bed.OpenDx9().Library(), kWidth, kHeight).result, 0u);
    }
    sim::Testbed bed({.settings = {{settings[1].first, settings[1].second}}});
    EXPECT_FALSE(sim::VideoEncoder(bed.OpenDx9(), {.width = kWidth, .height = kHeight}));
}

/// The engine's reports give the place and size of each output in a ring buffer. These are some that a
/// correct engine never writes: two outputs that both wrap around the ring, one that begins after its end,
/// and more padding than there is space. The library mustn't read or write outside of the ring.
TEST(WirelessDisplayEncoder, StaysWithinTheOutputBufferOnInvalidEngineReports) {
    sim::Testbed bed;
    ShareEncodeEngine(bed);
    DisplayFilm film(*bed.OpenDx9().Library(), kWidth, kHeight, kDisplayCommands, DisplayFilm::kPackets);
    ASSERT_EQ(film.result, 0u);
    const std::vector<uint32_t>& start = bed.journal.submissions.back().dwords;
    const auto memoryOf = [&](uint32_t packet, uint32_t recordBytes) {
        const auto found = std::ranges::find(start, packet);
        if (start.end() - found < 4) return std::span<std::byte>{};
        return bed.gpu.GetMemory().Resolve(uint64_t{found[1]} << 32 | found[2], found[3] * recordBytes);
    };
    constexpr uint32_t kOutput = 0x5000004,
                       kReports = 0x5000005;  // packets with the address and size of a buffer
    constexpr uint32_t kRecordBytes = 768;
    const std::span<std::byte> output = memoryOf(kOutput, 1), feedback = memoryOf(kReports, kRecordBytes);
    ASSERT_FALSE(output.empty() || feedback.empty());
    const auto size = static_cast<uint32_t>(output.size());
    // Mark the first bytes of the two outputs that wrap around.
    output[size - 8] = std::byte{1};
    output[size - 4] = std::byte{2};
    // Status, whether there is a first and a second output, start, size, and bytes of padding.
    const std::array<uint32_t, 6> records[] = {
        {0, 1, 0, size - 8, 16, 0}, {0, 1, 0, size, 16, 0}, {0, 1, 0, size - 4, 4096, 0xFFFFFFF0}};
    // The reports follow two numbers of four bytes, of which the second counts what the engine has written.
    constexpr size_t kWritten = 4, kFirstReport = 8;
    for (size_t i = 0; i < std::size(records); ++i)
        std::memcpy(&feedback[kFirstReport + i * kRecordBytes], &records[i], sizeof records[i]);
    feedback[kWritten] = std::byte{std::size(records)};

    // The application gets the outputs that wrap around, and nothing of the one after the ring's end.
    film.Collect();
    ASSERT_EQ(film.stream.size(), 16u + 4096);  // sizes of the first and the third output
    EXPECT_EQ(film.stream[0], std::byte{1});
    EXPECT_EQ(film.stream[16], std::byte{2});
}

/// The tables say which streams the transport stream contains. With its checksum included, the CRC of a table
/// is 0.
TEST(WirelessDisplayEncoder, WritesTransportStreamTablesWithValidChecksums) {
    for (const auto flavour : {DisplayStream::kFirst, DisplayStream::kSecond, DisplayStream::kThird}) {
        for (const uint32_t audio : {0x1241u, 0x2002u, 0x0003u}) {  // LPCM, AAC and AC-3
            constexpr uint32_t kBaseline = 66;                      // profile_idc
            constexpr uint32_t kVersion21 = 0x21;                   // of the protection: 2.1
            const DisplayStream stream{
                .flavour = flavour, .profile = kBaseline, .protection = kVersion21, .audio = audio};
            for (const DisplayTable& table : {MakeProgramAssociation(), MakeProgramMap(stream)}) {
                // A packet's header has five bytes, the section after it its length in the third.
                const size_t size = 3 + static_cast<size_t>(table[7]);
                ASSERT_LT(5 + size, table.size());
                EXPECT_EQ(SumOfSection(std::span(table).subspan(5, size)), 0u);
                EXPECT_EQ(table[5 + size], std::byte{0xFF});
            }
        }
    }
}

TEST(WirelessDisplayEncoder, PadsPicturesWithValidTransportPackets) {
    // One packet with the start of a picture: a header of four bytes, and a PES header. The PID is 0x1011,
    // the packet's number 7.
    constexpr size_t kPacketBytes = 188;
    std::vector<std::byte> picture(kPacketBytes, std::byte{0xAA});
    const uint8_t start[] = {0x47, 0x50, 0x11, 0x17, 0, 0, 1, 0xE0, 0, 0, 0x80, 0x80, 5, 1, 2, 3, 4, 5};
    std::ranges::transform(start, picture.begin(), [](uint8_t byte) { return std::byte{byte}; });
    // Two more packets have 200 bytes of filling. Beside its headers (4 and 14 bytes), the first one has
    // space for 170 of the 188. The other 30 are an adaptation field, whose length doesn't count its own
    // byte.
    const std::vector<std::byte> filled = AppendStuffing(picture, 200, 0x1011);
    ASSERT_EQ(filled.size(), 3 * kPacketBytes);
    EXPECT_TRUE(std::equal(picture.begin(), picture.end(), filled.begin()));
    EXPECT_EQ(filled[kPacketBytes + 3], std::byte{0x18}) << "the second packet has number 8";
    EXPECT_TRUE(std::equal(picture.begin() + 4, picture.begin() + 18, filled.begin() + kPacketBytes + 4))
        << "the second packet has the same PES header";
    EXPECT_EQ(filled[2 * kPacketBytes + 3], std::byte{0x39})
        << "the third has number 9 and an adaptation field";
    EXPECT_EQ(filled[2 * kPacketBytes + 4], std::byte{29}) << "length of the adaptation field";
    EXPECT_TRUE(AppendStuffing(picture, kPacketBytes - 1, 0x1011).empty())
        << "less than the picture already has";

    constexpr uint32_t kFull = 170 + 184;  // fills two packets, as the second one has no PES header
    EXPECT_EQ(AppendStuffing(picture, kFull, 0x1011).back(), std::byte{0x80})
        << "the stop bit after the filler data";
    // A single further byte is the length of an adaptation field without contents.
    const std::vector<std::byte> longer = AppendStuffing(picture, kFull + 1, 0x1011);
    EXPECT_EQ(longer[3 * kPacketBytes + 4], std::byte{0});
    EXPECT_EQ(longer[3 * kPacketBytes + 5], std::byte{0xFF}) << "an empty adaptation field has no flags";
}

}  // namespace
}  // namespace mmd::first::display_stream_test
