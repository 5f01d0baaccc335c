#include <algorithm>
#include <array>
#include <atomic>
#include <gtest/gtest.h>
#include <string>
#include <type_traits>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "encode/first/stream_film.h"
#include "mmd/h264_encoder_settings.h"
#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for.

namespace mmd::first::rough_sessions_test {
namespace {

using encode_test::Dice;
using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PictureSettings;
using encode_test::StreamFilm;
using namespace encode_test::record_fields;
using sim::ApplicationRecord;
using sim::VideoEncoder;
using Type = VideoEncoder::Type;

// `StreamFilm::Add` encodes the next picture. `HasAll` and `ShowsAll` expect all accepted ones in the decoded
// stream, unchanged: the simulated engine codes such plain pictures without loss. `HasAll` compares them in
// coding order, as not every decoder outputs them at the right time where the pattern of pictures changes.

// The simulated host refuses calls of a callback where `faults.Fail` says so. Only `CommitCommandBuffer`
// always succeeds, but drops the commands.

// Random sessions get their choices from `Dice`: `dice.Up(n)` is a number from 0 to n, and `dice.Chance(p)`
// is true in p percent of its calls.

/// Settings of rate control (a `RateMethod`) that hold over `period` pictures.
ApplicationRecord RateSettings(uint32_t method, uint32_t period, uint32_t picturesPerSecond = 30) {
    return ApplicationRecord(kLongRateSettingsBytes, {{kMethod, method},
                                                      {kBitRate, 1'000'000},
                                                      {kPeakBitRate, 1'500'000},
                                                      {kFrameRateNumerator, picturesPerSecond},
                                                      {kFrameRateDenominator, 1},
                                                      {kRatePeriod, period},
                                                      {kQpOfI, 26},
                                                      {kQpOfP, 26},
                                                      {kQpOfB, 26},
                                                      {kBufferBits, 1'000'000}});
}

/// An application that encodes the same picture again and again, and fetches each output at once.
struct StillEncoder {
    explicit StillEncoder(sim::Dx9Device& device,
                          const VideoEncoder::Properties& stream = {.width = kWidth, .height = kHeight})
        : encoder(device, stream), surface(device.CreateSurface({.width = kWidth, .height = kHeight})) {}

    VideoEncoder::Output Encode(const VideoEncoder::Request& request = {}) {
        EXPECT_EQ(encoder.Encode(surface, request), 0u);
        return encoder.Take().at(0);
    }

    VideoEncoder encoder;
    const sim::SurfaceHandle surface;
};

/// The problems around a session.
struct Trouble {
    bool refusals;  ///< the host refuses callbacks
    bool drops;     ///< the host accepts commands, but the GPU never gets them (Direct3D 9)
    bool lag;       ///< the GPU is late
    bool stops;     ///< the encode engine stops after an error
    bool isSlow;    ///< the application fetches outputs late

    bool IsNone() const { return !refusals && !drops && !lag && !stops; }
};

constexpr std::array kProfiles{66u, 77u, 100u};  // Baseline, Main, High

/// Most streams have few B pictures in a row, some have more than the engine can report at once.
uint32_t ChooseBFrames(Dice& dice) { return dice.Chance(20) ? 15 + dice.Up(49) : dice.Up(4); }

/// Changes the settings of kind `item`.
template <typename Record>
uint32_t Set(VideoEncoder& encoder, uint32_t item, const Record& settings) {
    return encoder.SetParameters(static_cast<VideoEncoder::ParameterItem>(item),
                                 ApplicationRecord(sizeof settings).Put(0, settings));
}

/// Random settings that the stream allows: no B frames and no intra refresh with temporal layers or long-term
/// references, and none of them together.
EncodeH264PictureSettings ChoosePictureSettings(const VideoEncoder::Properties& stream, Dice& dice) {
    using Settings = EncodeH264PictureSettings;
    const bool isPlain = stream.layers == 0 && stream.longTerm == 0;
    const bool refreshes = isPlain && dice.Chance(20);
    Settings settings{.flags = Settings::kHasOrder | Settings::kHasConstraintFlags | Settings::kHasRefreshed |
                               Settings::kHasBFrames,
                      .codesArithmetically = dice.Up(1),
                      .idrPeriod = dice.Up(3) * 7,
                      .iPeriod = dice.Up(2) * 5,
                      .headerPeriod = dice.Up(2) * 4,
                      .macroblocksPerSlice = dice.Chance(30) ? 40 + dice.Up(260) : 0,
                      .refresh = refreshes ? Settings::kFirstRefresh : Settings::kNoRefresh,
                      .constraintFlags = dice.Chance(30) ? 0x40u : 0,      // constraint_set1_flag
                      .refreshed = refreshes ? 15 * (1 + dice.Up(6)) : 0,  // columns of 15 macroblocks
                      .bFrames = isPlain && !refreshes ? ChooseBFrames(dice) : 0,
                      .dropsBFrames = dice.Up(1)};
    if (dice.Chance(30)) settings.crop = {dice.Up(2), dice.Up(9), dice.Up(2), dice.Up(9)};
    if (settings.bFrames == 0 && dice.Chance(40)) settings.order = 2;  // pic_order_cnt_type, in coding order
    return settings;
}

EncodeH264Usability ChooseUsability(Dice& dice) {
    return {.aspect_ratio_info_present_flag = dice.Up(1),
            .aspect_ratio_idc = dice.Up(3),
            .video_signal_type_present_flag = dice.Up(1),
            .video_full_range_flag = dice.Up(1),
            .timing_info_present_flag = dice.Up(1),
            .nal_hrd_parameters_present_flag = dice.Up(1),
            .cpb_removal_delay_length_minus1 = 16 + dice.Up(8),
            .time_offset_length = dice.Up(31),
            .pic_struct_present_flag = dice.Up(1),
            .bitstream_restriction_flag = dice.Up(1)};
}

/// Restarts the stream with a random profile, which resets its settings. Streams with temporal layers need
/// another record for that.
uint32_t ChangeProfile(VideoEncoder& encoder, const VideoEncoder::Properties& stream, Dice& dice) {
    const auto begin = [&](auto change, EncodeH264Codec codec) {
        using Change = decltype(change);
        change.flags = Change::kHasReferences | Change::kHasLongTerm;
        change.width = stream.width;
        change.height = stream.height;
        change.profile = kProfiles[dice.Up(2)];
        change.references = stream.references;
        change.keepsLongTerm = stream.longTerm != 0;
        change.longTermCount = stream.longTerm;
        ApplicationRecord in(sizeof(EncodeH264Change)), out(kNumberBytes);
        in.Put(0, EncodeH264Change{.codec = codec, .stream = &change});
        return encoder.Command(static_cast<uint32_t>(EncodeH264Command::ChangeSession), &in, &out);
    };
    if (stream.layers == 0) return begin(EncodeH264StreamChange{}, EncodeH264Codec::Plain);
    return begin(EncodeH264LayerStreamChange{.layers = stream.layers}, EncodeH264Codec::WithLayers);
}

/// Changes random settings of a random kind.
template <typename Device>
void ChangeSettings(StreamFilm<Device>& film, const VideoEncoder::Properties& stream, Dice& dice) {
    // 0 and 1: picture types, 2: VUI parameters, 3: rate control, 4: temporal layers.
    const uint32_t kind = dice.Up(stream.layers != 0 ? 4 : 3);
    if (kind <= 1) {
        Set(film.encoder, VideoEncoder::kPictures, ChoosePictureSettings(stream, dice));
    } else if (kind == 2) {
        Set(film.encoder, EncodeH264Items::kUsability, ChooseUsability(dice));
    } else if (kind == 3) {
        constexpr std::array<uint32_t, 3> kMethods{kFixedQp, kConstantRate, kVariableRate};
        const uint32_t method = kMethods[dice.Up(2)];
        const uint32_t picturesPerSecond = dice.Chance(50) ? 30 : 60;
        film.encoder.SetParameters(VideoEncoder::kRate,
                                   RateSettings(method, 1 + dice.Up(40), picturesPerSecond));
    } else {
        const ApplicationRecord pattern(kLayerSettingsBytes, {{kFlags, kHasWholeUnits},
                                                              {kHighestLayer, dice.Up(stream.layers - 1)},
                                                              {kWholeUnits, dice.Up(1)}});
        film.encoder.SetParameters(VideoEncoder::kLayers, pattern);
    }
}

/// Encodes 70 pictures with random requests and settings under `trouble`, then eight more without. Expects
/// that each accepted picture is output and decodes correctly.
template <typename Device>
void EncodeRandomSession(sim::Testbed& bed, Device& device, Dice& dice, const Trouble& trouble,
                         sim::FirstEncodeEngine& engine) {
    using enum sim::Callback;
    // The callbacks that the host may refuse.
    constexpr bool isDx11 = std::is_same_v<Device, sim::Dx11Device>;
    constexpr std::array kOfDx9{AcquireCommandBuffer, AddAllocationRefEx2, DeviceFromHandle,
                                QueryAllocationInfo,  LockAllocation,      CreateResource,
                                LockAllocationEx,     GetStateWord};
    constexpr std::array kOfDx11{DxxGetCommandBuffer,    DxxPrepareCommandBuffer, DxxAddAllocationRef,
                                 DxxCommitCommandBuffer, DxxMakeResident,         DxxCreateResource,
                                 DxxLockAllocation,      DxxSignalSyncObject};
    static_assert(kOfDx9.size() == kOfDx11.size());
    // A random stream.
    const uint32_t layers = dice.Chance(30) ? 1 + dice.Up(3) : 0;
    const uint32_t longTerm = dice.Chance(30) ? 1 + dice.Up(2) : 0;
    const VideoEncoder::Properties stream{
        .width = kWidth,
        .height = kHeight,
        .profile = kProfiles[dice.Up(2)],
        .longTerm = longTerm,
        .references = dice.Chance(50) ? 0 : longTerm + 2 + dice.Up(6),
        .layers = layers,
        .isWireless = isDx11 && layers == 0 && dice.Chance(30),  // on the engine for displays
    };
    StreamFilm film(device, stream);
    ASSERT_TRUE(film.encoder);
    film.endsSurfaces = dice.Chance(30);
    film.mayLose = trouble.drops;
    const sim::SurfaceHandle reconstructed = device.CreateSurface({.width = kWidth, .height = kHeight});
    const std::vector<std::byte> map(kWidth / 16 * kHeight / 16,
                                     std::byte{30});  // quantiser of each macroblock
    uint32_t accepted = 0;
    for (int i = 0; i < 70; ++i) {
        // Trouble begins or ends.
        if (trouble.lag && dice.Chance(10)) bed.gpu.Hold();
        if (trouble.lag && dice.Chance(30)) bed.gpu.Release();
        if (trouble.refusals && dice.Chance(15)) {
            const uint32_t which = dice.Up(kOfDx9.size() - 1);
            bed.faults.Fail(isDx11 ? kOfDx11[which] : kOfDx9[which], /*times=*/1,
                            static_cast<int>(dice.Up(12)));
        }
        if (!isDx11 && trouble.drops && dice.Chance(10)) {
            const auto times = static_cast<int>(1 + dice.Up(2)), after = static_cast<int>(dice.Up(6));
            bed.faults.Fail(CommitCommandBuffer, times, after);
        }
        if (trouble.stops && dice.Chance(5)) engine.StopAfter(dice.Up(3));
        // Settings change, or even the profile.
        if (dice.Chance(15)) ChangeSettings(film, stream, dice);
        if (trouble.IsNone() && dice.Chance(2)) {
            EXPECT_EQ(ChangeProfile(film.encoder, stream, dice), 0u);
        }
        // A picture with random wishes.
        VideoEncoder::Request request;
        constexpr std::array kTypes{Type::P, Type::I, Type::Idr, Type::Disposable, Type::B};
        if (dice.Chance(20)) request.type = kTypes[dice.Up(kTypes.size() - 1)];
        if (longTerm != 0 && request.type == Type::Automatic && dice.Chance(20)) {
            request.keepAs = dice.Up(longTerm - 1);
        } else if (longTerm != 0 && layers == 0 && request.type == Type::P && dice.Chance(50)) {
            request.useOnly = 1u << dice.Up(longTerm - 1);
        }
        if (request.type != Type::Disposable && dice.Chance(10)) request.reconstructed = reconstructed;
        if (dice.Chance(10)) request.map = map;
        request.insertsHeaders = dice.Chance(10);
        film.collects = !trouble.isSlow || dice.Chance(40);
        accepted += film.Add(request) == 0;
    }
    // The trouble ends. The session must accept new settings and pictures.
    film.collects = true;
    bed.gpu.Release();
    bed.faults = {};
    for (int i = 0; i < 4; ++i) film.Collect();
    const EncodeH264PictureSettings last = ChoosePictureSettings(stream, dice);
    EXPECT_EQ(Set(film.encoder, VideoEncoder::kPictures, last), 0u);
    for (int i = 0; i < 8; ++i) {
        film.Collect();  // the engine continues once there is space for its reports
        const VideoEncoder::Request request{.type = i == 0 ? Type::Idr : Type::Automatic};
        // The first call may return "busy" if a picture waits to be coded together with another one.
        EXPECT_TRUE(film.Add(request) == 0 || film.Add(request) == 0)
            << "the session accepts no more pictures";
    }
    EXPECT_GT(accepted, 20u) << "the session has refused most pictures";
    EXPECT_TRUE(film.HasAll());
    // The stream signals the last settings. It counts the crop in pixels, and the settings in pixel pairs.
    const strict::h264::SequenceSet signalled = film.Read().pictures.back().sequence;
    EXPECT_EQ(signalled.orderType, last.order);
    EXPECT_EQ(signalled.constraints, last.constraintFlags);
    EXPECT_TRUE(
        std::ranges::equal(signalled.crop, last.crop, {}, {}, [](uint32_t pairs) { return 2 * pairs; }));
    if (trouble.drops) bed.gpu.TakeFaults();  // pictures after lost ones lack their references
}

/// Settings change at any time, while the host refuses calls or drops commands, and the engine is late or
/// stops.
TEST(H264EncoderUnderFaults, OutputsEachAcceptedPictureInRandomSessions) {
    const auto [first, end] = encode_test::RandomSeeds(16);
    for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        Dice dice(seed);
        // A host that also refuses locks may hide that it has dropped something.
        const bool refuses = dice.Chance(50);
        const Trouble trouble{.refusals = refuses,
                              .drops = !refuses && dice.Chance(60),
                              .lag = dice.Chance(50),
                              .stops = dice.Chance(30),
                              .isSlow = dice.Chance(30)};
        // After a stop, the engine reads pictures again. Without copies, the application would already have
        // drawn others there.
        const char* const copies = trouble.stops ? "1" : "0";
        // One or two engine instances, the number of reports that the engine can hold, and whether the
        // library copies all pictures.
        sim::Testbed bed({.settings = {{"QorForceNumInstances", std::to_string(1 + dice.Up(1))},
                                       {"QorNumFeedbackH264Full", dice.Chance(25) ? "4" : "16"},
                                       {"QorEnableYUVCopy", copies},
                                       {"QorForceYUVCopyEnable", copies}}});
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        if (dice.Chance(35)) {
            EncodeRandomSession(bed, bed.OpenDx11(), dice, trouble, engine);
        } else {
            EncodeRandomSession(bed, bed.OpenDx9(), dice, trouble, engine);
        }
    }
}

/// Direct3D 9 hosts can't report that they have dropped commands. The sign of it is that the engine is idle,
/// and hasn't reported the pictures.
TEST(H264EncoderUnderFaults, ReportsPicturesDroppedByTheHostAsLost) {
    for (const char* const instances : {"1", "2"}) {
        SCOPED_TRACE(testing::Message() << instances << " engine instances");
        sim::Testbed bed({.settings = {{"QorForceNumInstances", instances}}});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/3);
        VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
        const sim::SurfaceHandle surface = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        using Outputs = std::vector<std::pair<uint32_t, uint32_t>>;  // status and type
        // Encodes pictures, and returns the outputs that are ready then.
        const auto encode = [&](int count, Type type = Type::Automatic) {
            for (int i = 0; i < count; ++i) EXPECT_EQ(encoder.Encode(surface, {.type = type}), 0u);
            Outputs outputs;
            for (const VideoEncoder::Output& output : encoder.Take())
                outputs.push_back({output.status, output.type});
            return outputs;
        };
        constexpr std::pair<uint32_t, uint32_t> kIdr{kReady, kIdrPicture}, kP{kReady, kPPicture},
            kLostPicture{kLost, 0u};
        // The host drops the first three submissions. The next picture restarts the stream, with its
        // settings.
        EXPECT_EQ(encode(1), Outputs{kLostPicture})
            << "the stream's start, settings and first picture are dropped";
        EXPECT_EQ(encode(1), Outputs{kIdr});
        EXPECT_TRUE(std::ranges::any_of(bed.journal.submissions, [](const sim::SentWork& work) {
            constexpr uint32_t kSettingsPacket = 0x4000002;
            return std::ranges::count(work.dwords, kSettingsPacket) != 0;
        }));
        // Twenty pictures fill the engine's ring of reports, so that it holds old ones.
        for (int i = 0; i < 20; ++i) ASSERT_EQ(encode(1), Outputs{kP});
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(encode(3), (Outputs{kLostPicture, kIdr, kP})) << "an IDR picture must follow the lost one";
        bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/3);
        EXPECT_EQ(encode(4), (Outputs{kLostPicture, kLostPicture, kIdr, kP}))
            << "the host drops two pictures and the stream's new start";
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(encode(1), Outputs{kLostPicture}) << "the loss must be noticed without a later picture";
        EXPECT_EQ(encode(1), Outputs{kIdr});
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(encode(1, Type::Disposable), Outputs{kLostPicture});
        EXPECT_EQ(encode(1), Outputs{kP})
            << "no picture refers to a disposable one, so no IDR picture is needed";
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(
            encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(/*idrPeriod=*/0, /*bFrames=*/0)),
            0u);
        EXPECT_EQ(encode(2), (Outputs{kIdr, kP})) << "the dropped settings must be sent again";
    }
}

/// Graphics copies the pictures. If the host drops the copy, the engine would encode the buffer's old
/// contents.
TEST(H264EncoderUnderFaults, RefusesPicturesWhoseInputCopyTheHostDrops) {
    // With these settings, all pictures are copied, also those that the engine could read itself.
    sim::Testbed bed({.settings = {{"QorEnableYUVCopy", "1"}, {"QorForceYUVCopyEnable", "1"}}});
    encode_test::StreamFilm film(bed.OpenDx9());
    for (int i = 0; i < 8; ++i) {
        const bool isDropped = i % 3 == 2;  // each third copy
        if (isDropped) bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(film.Add() != 0, isDropped) << i;
    }
    EXPECT_TRUE(film.ShowsAll());
}

/// The host has reset the GPU, but keeps the device. A new simulated engine stands for one that has forgotten
/// all streams.
TEST(H264EncoderUnderFaults, RestartsTheStreamAfterAGpuReset) {
    sim::Testbed bed;
    StillEncoder still(bed.OpenDx9());
    for (int i = 0; i < 3; ++i) ASSERT_EQ(still.Encode().status, kReady);
    encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    // The library restarts the stream when two pictures in a row are lost.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(still.Encode().status, kLost);
    bed.gpu.TakeFaults();  // pictures of an unknown stream
    EXPECT_EQ(sim::DecodeH264(still.Encode().data).size(), 1u);
    EXPECT_EQ(still.Encode().status, kReady);
}

/// An output that wasn't fetched yet is at the address to which the engine would write after the restart.
TEST(H264EncoderUnderFaults, KeepsUnfetchedOutputsWhenTheGpuIsReset) {
    sim::Testbed bed;
    StreamFilm film(bed.OpenDx9());
    film.collects = false;  // the application doesn't fetch the output of the first picture yet
    film.mayLose = true;    // `HasAll` doesn't expect pictures that are reported as lost
    ASSERT_EQ(film.Add(), 0u);
    // A new simulated engine stands for one that has forgotten the stream. The library restarts the stream
    // when two pictures in a row are lost, which it finds out when the application asks for outputs.
    encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    for (int i = 0; i < 2; ++i) {
        bed.gpu.Hold();
        ASSERT_EQ(film.Add(), 0u);
        bed.gpu.Release();
        ApplicationRecord in(kNumberBytes), out(kNumberBytes);
        EXPECT_EQ(film.encoder.Command(static_cast<uint32_t>(EncodeH264Command::CountOutputs), &in, &out),
                  0u);
    }
    // The stream can restart only after the first output is fetched here. Pictures before that are lost, and
    // the others must be encoded.
    for (int i = 0; i < 4; ++i) {
        film.Add();
        film.Collect();
    }
    bed.gpu.TakeFaults();  // pictures of an unknown stream
    EXPECT_TRUE(film.HasAll());
}

/// Changed layers normally wait for the next pattern of temporal layers, but after a reset the engine needs
/// them at once.
TEST(H264EncoderUnderFaults, SendsTheTemporalLayersAtOnceAfterAGpuReset) {
    sim::Testbed bed;
    StillEncoder still(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = 4});
    const auto setLayers = [&](uint32_t count) {
        const ApplicationRecord pattern(kLayerSettingsBytes, {{kHighestLayer, count - 1}});
        EXPECT_EQ(still.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
    };
    setLayers(3);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(still.Encode().status, kReady);
    // A new engine doesn't know the stream. The library notices that after two pictures.
    encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(still.Encode().status, kLost);
    bed.gpu.TakeFaults();  // pictures of an unknown stream
    setLayers(4);
    const auto [pictures, faults] = strict::h264::Read(still.Encode().data);
    EXPECT_EQ(faults, strict::Faults{});
    ASSERT_EQ(pictures.size(), 1u);
    EXPECT_TRUE(pictures[0].sequence.allowsGaps) << "viewers without the upper layers see gaps in frame_num";
}

/// An application that is told of a loss may lower the bit rate before it continues.
TEST(H264EncoderUnderFaults, SendsChangedSettingsAfterTheRepeatedStartOfALostStream) {
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    // The host drops the stream's start, its settings and the first picture.
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/3);
    StillEncoder still(dx9);
    ASSERT_EQ(still.Encode().status, kLost);
    EXPECT_EQ(still.encoder.SetParameters(VideoEncoder::kRate, RateSettings(kVariableRate, 30)), 0u);
    still.Encode();
    std::vector<uint32_t> order;  // the highest byte of each packet's type
    for (const sim::SentWork& work : bed.journal.submissions) {
        constexpr std::array kStartSettingsAndPicture{0x1000001u, 0x4000002u, 0x3000001u};
        for (const uint32_t packet : kStartSettingsAndPicture) {
            if (std::ranges::find(work.dwords, packet) != work.dwords.end()) order.push_back(packet >> 24);
        }
    }
    EXPECT_EQ(order, (std::vector<uint32_t>{1, 4, 3})) << "start, settings, picture";
}

/// Decoders need the headers that were lost with the first picture, so the stream must restart with an IDR
/// picture, even if intra refresh is on.
TEST(H264EncoderUnderFaults, RestartsIntraRefreshStreamsWithAnIdrPictureAfterALoss) {
    for (const int before : {0, 8}) {  // pictures before the loss: none, or more than a period
        sim::Testbed bed;
        StillEncoder still(bed.OpenDx9());
        // Intra refresh starts with every seventh picture. Each picture refreshes 45 macroblocks, which is
        // three of 20 columns.
        const ApplicationRecord settings(kPictureSettingsBytes, {{kFlags, kHasRefreshedMacroblocks},
                                                                 {kCabac, 1},
                                                                 {kIdrPeriod, 7},
                                                                 {kRefreshMode, kIntraRefresh},
                                                                 {kRefreshedMacroblocks, 45}});
        ASSERT_EQ(still.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        for (int i = 0; i < before; ++i) EXPECT_EQ(still.Encode().status, kReady);
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(still.Encode().status, kLost);
        EXPECT_EQ(sim::DecodeH264(still.Encode().data).size(), 1u)
            << "a loss after " << before << " pictures";
    }
}

/// Pictures of upper layers would refer to the lost one.
TEST(H264EncoderUnderFaults, RestartsStreamsWithTemporalLayersWithAnIdrPictureAfterALoss) {
    for (const uint32_t layers : {2u, 3u, 4u}) {
        SCOPED_TRACE(testing::Message() << layers << " layers");
        sim::Testbed bed;
        StillEncoder still(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = layers});
        const ApplicationRecord settings(kLayerSettingsBytes, {{kHighestLayer, layers - 1}});
        ASSERT_EQ(still.encoder.SetParameters(VideoEncoder::kLayers, settings), 0u);
        // Layers repeat after this number of pictures. The first one of the second pattern gets lost, and the
        // next one must be an IDR picture.
        const uint32_t pattern = 1u << (layers - 1);
        for (uint32_t i = 0; i < pattern + 2; ++i) {
            if (i == pattern) bed.faults.Fail(sim::Callback::CommitCommandBuffer);
            const VideoEncoder::Output output = still.Encode();
            EXPECT_EQ(output.status, i == pattern ? kLost : kReady) << i;
            // The type of a lost picture is 0, too.
            EXPECT_EQ(output.type == kIdrPicture, i == 0 || i >= pattern) << i;
        }
    }
}

/// The application wants to keep a picture as a long-term reference, and doesn't know that the stream has to
/// restart with it.
TEST(H264EncoderUnderFaults, AcceptsALongTermReferenceDirectlyAfterALoss) {
    sim::Testbed bed;
    StillEncoder still(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .longTerm = 2});
    still.Encode();
    bed.faults.Fail(sim::Callback::CommitCommandBuffer);
    still.Encode();  // the host drops this picture
    EXPECT_EQ(still.Encode({.keepAs = 1}).type, kIdrPicture);
}

/// The first pictures after the change may refer only to what decoders still have.
TEST(H264Encoder, OutputsAllPicturesWhenTheNumberOfBFramesChanges) {
    // B frames between two others, before and after the change.
    for (const auto& [from, to] : {std::pair{3u, 1u}, {3u, 0u}, {1u, 0u}, {0u, 3u}, {1u, 3u}}) {
        sim::Testbed bed;
        StreamFilm film(bed.OpenDx9());
        for (const uint32_t bFrames : {from, to, from}) {
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                                 PictureSettings(/*idrPeriod=*/0, bFrames)),
                      0u);
            for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u);
        }
        EXPECT_TRUE(film.HasAll()) << from << " to " << to << " B frames";
    }
}

/// With type 0, slice headers contain the picture order count. With type 2, it follows from frame_num. The
/// application changes the type and changes it back.
TEST(H264Encoder, OutputsAllPicturesWhenPicOrderCntTypeChanges) {
    sim::Testbed bed;
    StreamFilm film(bed.OpenDx9());
    for (const uint32_t order : {0, 2, 0}) {
        const ApplicationRecord settings(
            kPictureSettingsBytes, {{kFlags, kHasPicOrderCntType}, {kCabac, 1}, {kPicOrderCntType, order}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u);
    }
    EXPECT_TRUE(film.HasAll());
}

/// When the application's surfaces become protected, the engine's references are allocated again in protected
/// memory. The host refuses one callback meanwhile, so a picture may be refused, but no wrong one may be
/// coded.
TEST(H264EncoderUnderFaults, SwitchesToProtectedReferencesWhenACallbackIsRefused) {
    using enum sim::Callback;
    for (const sim::Callback callback :
         {DxxCreateResource, DxxGetCommandBuffer, DxxAddAllocationRef, DxxCommitCommandBuffer,
          DxxMakeResident, DxxPrepareCommandBuffer, DxxAllocateMemory}) {
        for (int after = 0; after < 6; ++after) {
            SCOPED_TRACE(sim::NameOf(callback) + " after " + std::to_string(after));
            sim::Testbed bed;
            StreamFilm film(bed.OpenDx11(), {.width = kWidth, .height = kHeight, .isWireless = true});
            film.endsSurfaces = true;  // each picture has a surface of its own
            // In each second case there are B frames, so that pictures wait while the references change.
            const uint32_t bFrames = after % 2 != 0 ? 2 : 0;
            film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(/*idrPeriod=*/0, bFrames));
            // Three pictures on usual surfaces, then some on protected ones, and at last a usual one.
            for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
            film.marksSurfaces = true;  // the next surfaces are protected
            bed.faults.Fail(callback, /*times=*/1, after);
            int refused = 0;
            for (int i = 0; i < 4; ++i) refused += film.Add() != 0;
            EXPECT_LT(refused, 2) << "one refused callback may cost one picture";
            bed.faults = {};
            ASSERT_EQ(film.Add(), 0u);
            film.marksSurfaces = false;
            ASSERT_EQ(film.Add(), 0u);
            EXPECT_TRUE(film.HasAll());
            EXPECT_EQ(std::ranges::count(film.types, uint32_t{kIdrPicture}), 3)
                << "one at the start, and one for each change of the references";
        }
    }
}

/// If the surface can't hold the reconstructed picture, the encoder refuses the picture. B pictures that wait
/// for it must not block the stream.
TEST(H264Encoder, RefusesSurfacesThatCannotHoldTheReconstructedPicture) {
    for (const uint32_t bFrames : {0, 2}) {
        sim::Testbed bed;
        sim::Dx9Device& dx9 = bed.OpenDx9();
        StreamFilm film(dx9);
        ASSERT_EQ(
            film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(/*idrPeriod=*/0, bFrames)),
            0u);
        for (int i = 0; i < 4; ++i) ASSERT_EQ(film.Add(), 0u);
        // Surfaces that are too small or have another format than NV12.
        const sim::SurfaceHandle picture = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        std::vector surfaces{dx9.CreateSurface({.width = kWidth / 2, .height = kHeight / 2})};
        for (const uint32_t format : {sim::kArgb8888, sim::kP010, sim::kYv12}) {
            surfaces.push_back(dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = format}));
        }
        for (const sim::SurfaceHandle surface : surfaces) {
            EXPECT_EQ(film.encoder.Encode(picture, {.reconstructed = surface}), VideoEncoder::kFailed);
        }
        for (int i = 0; i < 6; ++i) EXPECT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.HasAll());
        EXPECT_EQ(film.encoder.Encode(picture, {.reconstructed = picture}), 0u);
    }
}

/// Encodes while the library's nth allocation fails, and expects each accepted picture and its notice.
/// Returns false if there were fewer allocations.
template <typename Device>
bool EncodeWithoutMemory(Device& device, VideoEncoder::Properties stream, uint32_t bFrames, size_t nth) {
    std::atomic<uint32_t> notices = 0;
    stream.onPicture = [](void* context) { ++*static_cast<std::atomic<uint32_t>*>(context); };
    stream.context = &notices;
    StreamFilm film(device, stream);
    if (bFrames != 0)
        film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(/*idrPeriod=*/0, bFrames));
    film.endsSurfaces = true;  // each picture has a surface of its own, destroyed after the call
    film.failingAllocation = nth;
    for (int i = 0; i < 6; ++i) {
        // In a stream for a wireless display, protected pictures need references in protected memory.
        film.marksSurfaces = stream.isWireless && i >= 2;
        film.Add();
    }
    const bool hasFailed = film.failingAllocation == 0;  // `Add` resets it when the allocation has failed
    film.failingAllocation = 0;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(film.Add(), 0u) << "the session accepts no more pictures";
    EXPECT_TRUE(film.HasAll());
    encode_test::AwaitCount(notices, static_cast<uint32_t>(film.types.size()));
    EXPECT_EQ(notices, film.types.size());
    return hasFailed;
}

/// Tries each allocation of the library, in four kinds of streams.
TEST(H264EncoderUnderFaults, OutputsEachAcceptedPictureWhenAnAllocationFails) {
    const VideoEncoder::Properties plain{.width = kWidth, .height = kHeight};
    VideoEncoder::Properties layers = plain, wireless = plain;
    layers.layers = 3;
    wireless.isWireless = true;
    // Lets the first allocation fail, then the second one, and so on.
    const auto failEachAllocation = [](const char* name, auto encode) {
        for (size_t nth = 1; !HasFailure(); ++nth) {
            SCOPED_TRACE(name + std::to_string(nth));
            sim::Testbed bed;
            if (!encode(bed, nth)) break;
        }
    };
    failEachAllocation("plain, allocation ", [&](sim::Testbed& bed, size_t nth) {
        return EncodeWithoutMemory(bed.OpenDx9(), plain, /*bFrames=*/0, nth);
    });
    failEachAllocation("B frames, allocation ", [&](sim::Testbed& bed, size_t nth) {
        return EncodeWithoutMemory(bed.OpenDx9(), plain, /*bFrames=*/2, nth);
    });
    failEachAllocation("layers, allocation ", [&](sim::Testbed& bed, size_t nth) {
        return EncodeWithoutMemory(bed.OpenDx9(), layers, /*bFrames=*/0, nth);
    });
    failEachAllocation("wireless, allocation ", [&](sim::Testbed& bed, size_t nth) {
        return EncodeWithoutMemory(bed.OpenDx11(), wireless, /*bFrames=*/0, nth);
    });
}

/// The engine's ring has 16 places for reports, or fewer if settings say so, of which one always stays free.
/// Here more B pictures than that follow one another.
TEST(H264Encoder, CodesMoreBPicturesInARowThanTheEngineCanReport) {
    for (const char* const reports : {"16", "4", "2"}) {
        // The application requests each B picture, or sets 64 B frames between two others.
        for (const bool asksForEach : {false, true}) {
            SCOPED_TRACE(testing::Message() << reports << " places for reports");
            sim::Testbed bed({.settings = {{"QorNumFeedbackH264Full", reports}}});
            StreamFilm film(bed.OpenDx9());
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                                 PictureSettings(/*idrPeriod=*/0, asksForEach ? 1 : 64)),
                      0u);
            for (int i = 0; i < 40; ++i)
                ASSERT_EQ(film.Add({.type = asksForEach && i != 0 ? Type::B : Type::Automatic}), 0u) << i;
            EXPECT_TRUE(film.HasAll());
        }
    }
}

/// With these settings, pictures 1 to 20 go to the engine in pairs, but its ring has only four places for
/// reports, and often none for the second picture. The application tries again if a picture is refused.
TEST(H264Encoder, EncodesPicturesInPairsWithFewReportSlots) {
    sim::Testbed bed({.settings = {{"QorNumFeedbackH264Full", "4"},
                                   {"QorForceDualTaskSubmitStart", "1"},
                                   {"QorForceDualTaskSubmitEnd", "20"}}});
    StreamFilm film(bed.OpenDx9());
    ASSERT_EQ(
        film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(/*idrPeriod=*/0, /*bFrames=*/2)),
        0u);
    for (int i = 0; i < 30; ++i) {
        for (int again = 0; film.Add() != 0; ++again) ASSERT_LT(again, 2) << i;  // at most two refusals
    }
    EXPECT_TRUE(film.HasAll());
}

TEST(H264Encoder, AcceptsTheLongestRateControlPeriod) {
    for (const uint32_t layers : {0, 4}) {  // 0: a stream without temporal layers
        sim::Testbed bed;
        StreamFilm film(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = layers});
        EXPECT_EQ(film.encoder.SetParameters(VideoEncoder::kRate, RateSettings(kVariableRate, UINT32_MAX)),
                  0u);
        for (int i = 0; i < 9; ++i) EXPECT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.HasAll());
    }
}

}  // namespace
}  // namespace mmd::first::rough_sessions_test
