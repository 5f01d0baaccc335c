#include <algorithm>
#include <array>
#include <atomic>
#include <gtest/gtest.h>
#include <string>
#include <type_traits>

#include "encode/film.h"
#include "encode/first/stream_film.h"
#include "mmd/h264_encoder_settings.h"
#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"

namespace mmd::first::rough_sessions_test {
namespace {

using encode_test::Dice;
using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PictureSettings;
using encode_test::StreamFilm;
using sim::ApplicationRecord;
using sim::VideoEncoder;
using Type = VideoEncoder::Type;

ApplicationRecord RateSettings(uint32_t method, uint32_t period, uint32_t picturesPerSecond = 30) {
    return ApplicationRecord(100, {{8, method},
                                   {12, 1'000'000},
                                   {16, 1'500'000},
                                   {20, picturesPerSecond},
                                   {24, 1},
                                   {28, period},
                                   {32, 26},
                                   {36, 26},
                                   {40, 26},
                                   {44, 1'000'000}});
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

/// The problems around a session. `isSlow`: the application fetches outputs late.
struct Trouble {
    bool refusals, drops, lag, stops, isSlow;

    bool IsNone() const { return !refusals && !drops && !lag && !stops; }
};

constexpr std::array kProfiles{66u, 77u, 100u};

/// Most streams have few B pictures in a row, some have more than the engine can report at once.
uint32_t ChooseBFrames(Dice& dice) { return dice.Chance(20) ? 15 + dice.Up(49) : dice.Up(4); }

template <typename Record>
uint32_t Set(VideoEncoder& encoder, uint32_t item, const Record& settings) {
    return encoder.SetParameters(static_cast<VideoEncoder::ParameterItem>(item),
                                 ApplicationRecord(sizeof settings).Put(0, settings));
}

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
                      .constraintFlags = dice.Chance(30) ? 0x40u : 0,
                      .refreshed = refreshes ? 15 * (1 + dice.Up(6)) : 0,
                      .bFrames = isPlain && !refreshes ? ChooseBFrames(dice) : 0,
                      .dropsBFrames = dice.Up(1)};
    if (dice.Chance(30)) settings.crop = {dice.Up(2), dice.Up(9), dice.Up(2), dice.Up(9)};
    if (settings.bFrames == 0 && dice.Chance(40)) settings.order = 2;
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

/// Restarts the stream with another profile, which resets its settings.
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
        ApplicationRecord in(sizeof(EncodeH264Change)), out(24);
        in.Put(0, EncodeH264Change{.codec = codec, .stream = &change});
        return encoder.Command(static_cast<uint32_t>(EncodeH264Command::ChangeSession), &in, &out);
    };
    if (stream.layers == 0) return begin(EncodeH264StreamChange{}, EncodeH264Codec::Plain);
    return begin(EncodeH264LayerStreamChange{.layers = stream.layers}, EncodeH264Codec::WithLayers);
}

template <typename Device>
void ChangeSettings(StreamFilm<Device>& film, const VideoEncoder::Properties& stream, Dice& dice) {
    const uint32_t kind = dice.Up(stream.layers != 0 ? 4 : 3);
    if (kind <= 1) {
        Set(film.encoder, VideoEncoder::kPictures, ChoosePictureSettings(stream, dice));
    } else if (kind == 2) {
        Set(film.encoder, EncodeH264Items::kUsability, ChooseUsability(dice));
    } else if (kind == 3) {
        constexpr std::array<uint32_t, 3> kMethods{0, 3, 4};
        const uint32_t method = kMethods[dice.Up(2)];
        const uint32_t picturesPerSecond = dice.Chance(50) ? 30 : 60;
        film.encoder.SetParameters(VideoEncoder::kRate,
                                   RateSettings(method, 1 + dice.Up(40), picturesPerSecond));
    } else {
        const ApplicationRecord pattern(60, {{4, 1}, {12, dice.Up(stream.layers - 1)}, {52, dice.Up(1)}});
        film.encoder.SetParameters(VideoEncoder::kLayers, pattern);
    }
}

template <typename Device>
void Play(sim::Testbed& bed, Device& device, Dice& dice, const Trouble& trouble,
          sim::FirstEncodeEngine& engine) {
    using enum sim::Callback;
    constexpr bool isNewer = std::is_same_v<Device, sim::Dx11Device>;
    constexpr std::array kOld{AcquireCommandBuffer, AddAllocationRefEx2, DeviceFromHandle,
                              QueryAllocationInfo,  LockAllocation,      CreateResource,
                              LockAllocationEx,     GetStateWord};
    constexpr std::array kNewer{DxxGetCommandBuffer,    DxxPrepareCommandBuffer, DxxAddAllocationRef,
                                DxxCommitCommandBuffer, DxxMakeResident,         DxxCreateResource,
                                DxxLockAllocation,      DxxSignalSyncObject};
    static_assert(kOld.size() == kNewer.size());
    const uint32_t layers = dice.Chance(30) ? 1 + dice.Up(3) : 0;
    const uint32_t longTerm = dice.Chance(30) ? 1 + dice.Up(2) : 0;
    const VideoEncoder::Properties stream{
        .width = kWidth,
        .height = kHeight,
        .profile = kProfiles[dice.Up(2)],
        .longTerm = longTerm,
        .references = dice.Chance(50) ? 0 : longTerm + 2 + dice.Up(6),
        .layers = layers,
        .isWireless = isNewer && layers == 0 && dice.Chance(30),
    };
    StreamFilm film(device, stream);
    ASSERT_TRUE(film.encoder);
    film.endsSurfaces = dice.Chance(30);
    film.mayLose = trouble.drops;
    const sim::SurfaceHandle reconstructed = device.CreateSurface({.width = kWidth, .height = kHeight});
    const std::vector<std::byte> map(kWidth / 16 * kHeight / 16, std::byte{30});
    uint32_t accepted = 0;
    for (int i = 0; i < 70; ++i) {
        if (trouble.lag && dice.Chance(10)) bed.gpu.Hold();
        if (trouble.lag && dice.Chance(30)) bed.gpu.Release();
        if (trouble.refusals && dice.Chance(15)) {
            const uint32_t which = dice.Up(kOld.size() - 1);
            bed.faults.Fail(isNewer ? kNewer[which] : kOld[which], 1, static_cast<int>(dice.Up(12)));
        }
        if (!isNewer && trouble.drops && dice.Chance(10)) {
            const auto times = static_cast<int>(1 + dice.Up(2)), after = static_cast<int>(dice.Up(6));
            bed.faults.Fail(CommitCommandBuffer, times, after);
        }
        if (trouble.stops && dice.Chance(5)) engine.StopAfter(dice.Up(3));
        if (dice.Chance(15)) ChangeSettings(film, stream, dice);
        if (trouble.IsNone() && dice.Chance(2)) {
            EXPECT_EQ(ChangeProfile(film.encoder, stream, dice), 0u);
        }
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
        EXPECT_TRUE(film.Add(request) == 0 || film.Add(request) == 0) << "the session is dead";
    }
    EXPECT_GT(accepted, 20u);
    EXPECT_TRUE(film.HasAll());
    const strict::h264::SequenceSet told = film.Read().pictures.back().sequence;
    EXPECT_EQ(told.orderType, last.order);
    EXPECT_EQ(told.constraints, last.constraintFlags);
    EXPECT_TRUE(std::ranges::equal(told.crop, last.crop, {}, {}, [](uint32_t pairs) { return 2 * pairs; }));
    if (trouble.drops) bed.gpu.TakeFaults();  // pictures after lost ones lack their references
}

/// Settings change at any time, while the host refuses calls or drops commands, and the engine is late or
/// stops.
TEST(RoughSessions, GiveWhatTheyAccept) {
    const auto [first, end] = encode_test::RandomSeeds(16);
    for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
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
        sim::Testbed bed({.settings = {{"QorForceNumInstances", std::to_string(1 + dice.Up(1))},
                                       {"QorNumFeedbackH264Full", dice.Chance(25) ? "4" : "16"},
                                       {"QorEnableYUVCopy", copies},
                                       {"QorForceYUVCopyEnable", copies}}});
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        if (dice.Chance(35)) {
            Play(bed, bed.OpenDx11(), dice, trouble, engine);
        } else {
            Play(bed, bed.OpenDx9(), dice, trouble, engine);
        }
    }
}

/// Direct3D 9 hosts can't report that they have dropped commands. The sign of it is that the engine is idle,
/// and hasn't reported the pictures.
TEST(RoughSessions, TellOfPicturesThatTheHostHasDropped) {
    for (const char* const instances : {"1", "2"}) {
        SCOPED_TRACE(instances);
        sim::Testbed bed({.settings = {{"QorForceNumInstances", instances}}});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        bed.faults.Fail(sim::Callback::CommitCommandBuffer, 3);
        VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
        const sim::SurfaceHandle surface = dx9.CreateSurface({.width = kWidth, .height = kHeight});
        using Outputs = std::vector<std::pair<uint32_t, uint32_t>>;
        const auto encode = [&](int count, Type type = Type::Automatic) {
            for (int i = 0; i < count; ++i) EXPECT_EQ(encoder.Encode(surface, {.type = type}), 0u);
            Outputs outputs;
            for (const VideoEncoder::Output& output : encoder.Take())
                outputs.push_back({output.status, output.type});
            return outputs;
        };
        constexpr std::pair kIdr{1u, 0u}, kP{1u, 2u}, kLost{2u, 0u};
        EXPECT_EQ(encode(1), Outputs{kLost}) << "as well as the stream's start and settings";
        EXPECT_EQ(encode(1), Outputs{kIdr});
        EXPECT_TRUE(std::ranges::any_of(bed.journal.submissions, [](const sim::SentWork& work) {
            constexpr uint32_t kSettingsPacket = 0x4000002;
            return std::ranges::count(work.dwords, kSettingsPacket) != 0;
        }));
        // The buffers hold old reports.
        for (int i = 0; i < 20; ++i) ASSERT_EQ(encode(1), Outputs{kP});
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(encode(3), (Outputs{kLost, kIdr, kP})) << "needs nothing that is lost";
        bed.faults.Fail(sim::Callback::CommitCommandBuffer, 3);
        EXPECT_EQ(encode(4), (Outputs{kLost, kLost, kIdr, kP})) << "the third was the stream's new start";
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(encode(1), Outputs{kLost}) << "without a later one";
        EXPECT_EQ(encode(1), Outputs{kIdr});
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(encode(1, Type::Disposable), Outputs{kLost});
        EXPECT_EQ(encode(1), Outputs{kP}) << "no other one needs it";
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(0, 0)), 0u);
        EXPECT_EQ(encode(2), (Outputs{kIdr, kP})) << "the settings go once more";
    }
}

/// Graphics copies the pictures. If the host drops the copy, the engine would encode the buffer's old
/// contents.
TEST(RoughSessions, RefusePicturesWhoseCopyTheHostDrops) {
    sim::Testbed bed({.settings = {{"QorEnableYUVCopy", "1"}, {"QorForceYUVCopyEnable", "1"}}});
    encode_test::StreamFilm film(bed.OpenDx9());
    for (int i = 0; i < 8; ++i) {
        const bool isDropped = i % 3 == 2;
        if (isDropped) bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(film.Add() != 0, isDropped) << i;
    }
    EXPECT_TRUE(film.ShowsAll());
}

/// The host has reset the GPU, but keeps the device.
TEST(RoughSessions, GoOnWithAnEngineThatHasForgottenThem) {
    sim::Testbed bed;
    StillEncoder still(bed.OpenDx9());
    constexpr uint32_t kDone = 1, kLost = 2;
    for (int i = 0; i < 3; ++i) ASSERT_EQ(still.Encode().status, kDone);
    encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(still.Encode().status, kLost);
    bed.gpu.TakeFaults();  // pictures of an unknown stream
    EXPECT_EQ(sim::DecodeH264(still.Encode().data).size(), 1u);
    EXPECT_EQ(still.Encode().status, kDone);
}

/// An output that wasn't fetched yet is at the address to which the engine would write after the restart.
TEST(RoughSessions, KeepOutputsWhereALateEngineHasForgottenThem) {
    sim::Testbed bed;
    StreamFilm film(bed.OpenDx9());
    film.collects = false;
    film.mayLose = true;
    ASSERT_EQ(film.Add(), 0u);
    encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    for (int i = 0; i < 2; ++i) {
        bed.gpu.Hold();
        ASSERT_EQ(film.Add(), 0u);
        bed.gpu.Release();
        ApplicationRecord in(24), out(24);
        EXPECT_EQ(film.encoder.Command(static_cast<uint32_t>(EncodeH264Command::CountOutputs), &in, &out),
                  0u);
    }
    // The stream can restart only after the first output is fetched. Pictures before that are lost.
    for (int i = 0; i < 4; ++i) {
        film.Add();
        film.Collect();
    }
    bed.gpu.TakeFaults();  // pictures of an unknown stream
    EXPECT_TRUE(film.HasAll());
}

/// Changed layers normally wait for the next pattern of temporal layers, but after a reset the engine needs
/// them at once.
TEST(RoughSessions, TellAnEngineThatHasForgottenThemOfTheirLayers) {
    sim::Testbed bed;
    StillEncoder still(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = 4});
    const auto setLayers = [&](uint32_t count) {
        const ApplicationRecord pattern(60, {{12, count - 1}});
        EXPECT_EQ(still.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
    };
    setLayers(3);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(still.Encode().status, 1u);
    encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(still.Encode().status, 2u);
    bed.gpu.TakeFaults();  // pictures of an unknown stream
    setLayers(4);
    const auto [pictures, faults] = strict::h264::Read(still.Encode().data);
    EXPECT_EQ(faults, strict::Faults{});
    ASSERT_EQ(pictures.size(), 1u);
    EXPECT_TRUE(pictures[0].sequence.allowsGaps);
}

/// An application that is told of a loss may lower the bit rate before it continues.
TEST(RoughSessions, KeepSettingsThatChangeBehindALostStart) {
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    bed.faults.Fail(sim::Callback::CommitCommandBuffer, 3);
    StillEncoder still(dx9);
    ASSERT_EQ(still.Encode().status, 2u);
    EXPECT_EQ(still.encoder.SetParameters(VideoEncoder::kRate, RateSettings(4, 30)), 0u);
    still.Encode();
    std::vector<uint32_t> order;
    for (const sim::SentWork& work : bed.journal.submissions) {
        constexpr std::array kStartSettingsAndPicture{0x1000001u, 0x4000002u, 0x3000001u};
        for (const uint32_t packet : kStartSettingsAndPicture) {
            if (std::ranges::find(work.dwords, packet) != work.dwords.end()) order.push_back(packet >> 24);
        }
    }
    EXPECT_EQ(order, (std::vector<uint32_t>{1, 4, 3}));
}

/// Decoders need the headers that were lost with the first picture, so the stream must restart with an IDR
/// picture, even if intra refresh is on.
TEST(RoughSessions, BeginAnewBehindLostPictures) {
    for (const int before : {0, 8}) {
        sim::Testbed bed;
        StillEncoder still(bed.OpenDx9());
        // Intra refresh starts with every seventh picture, some columns at a time.
        constexpr uint32_t kRefresh = 1 << 6;
        const ApplicationRecord settings(132, {{4, kRefresh}, {12, 1}, {32, 7}, {68, 6}, {108, 45}});
        ASSERT_EQ(still.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        for (int i = 0; i < before; ++i) EXPECT_EQ(still.Encode().status, 1u);
        bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        EXPECT_EQ(still.Encode().status, 2u);
        EXPECT_EQ(sim::DecodeH264(still.Encode().data).size(), 1u) << "after " << before;
    }
}

/// Pictures of upper layers would refer to the lost one.
TEST(RoughSessions, BeginPatternsOfLayersAnewBehindLostPictures) {
    for (const uint32_t layers : {2u, 3u, 4u}) {
        SCOPED_TRACE(layers);
        sim::Testbed bed;
        StillEncoder still(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = layers});
        const ApplicationRecord settings(60, {{12, layers - 1}});
        ASSERT_EQ(still.encoder.SetParameters(VideoEncoder::kLayers, settings), 0u);
        const uint32_t pattern = 1u << (layers - 1);
        for (uint32_t i = 0; i < pattern + 2; ++i) {
            if (i == pattern) bed.faults.Fail(sim::Callback::CommitCommandBuffer);
            const VideoEncoder::Output output = still.Encode();
            EXPECT_EQ(output.status, i == pattern ? 2u : 1u) << i;
            EXPECT_EQ(output.type == 0, i == 0 || i >= pattern) << i;
        }
    }
}

/// The application wants to keep a picture as a long-term reference, and doesn't know that the stream has to
/// restart with it.
TEST(RoughSessions, KeepPicturesBehindLostOnes) {
    sim::Testbed bed;
    StillEncoder still(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .longTerm = 2});
    still.Encode();
    bed.faults.Fail(sim::Callback::CommitCommandBuffer);
    still.Encode();
    EXPECT_EQ(still.Encode({.keepAs = 1}).type, 0u);
}

/// The first pictures after the change may refer only to what decoders still have.
TEST(RoughSessions, ChangeHowManyPicturesWait) {
    for (const auto& [from, to] : {std::pair{3u, 1u}, {3u, 0u}, {1u, 0u}, {0u, 3u}, {1u, 3u}}) {
        sim::Testbed bed;
        StreamFilm film(bed.OpenDx9());
        for (const uint32_t bFrames : {from, to, from}) {
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(0, bFrames)), 0u);
            for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u);
        }
        EXPECT_TRUE(film.HasAll()) << from << " to " << to;
    }
}

/// The picture order count follows from the position in the stream, or from the frame number.
TEST(RoughSessions, ChangeHowPicturesAreNumbered) {
    sim::Testbed bed;
    StreamFilm film(bed.OpenDx9());
    for (const uint32_t order : {0, 2, 0}) {
        const ApplicationRecord settings(132, {{4, 1}, {12, 1}, {84, order}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u);
    }
    EXPECT_TRUE(film.HasAll());
}

/// When the host marks pictures, the engine's references are allocated again. Until then, none may be used.
TEST(RoughSessions, OutliveNewReferences) {
    using enum sim::Callback;
    for (const sim::Callback callback :
         {DxxCreateResource, DxxGetCommandBuffer, DxxAddAllocationRef, DxxCommitCommandBuffer,
          DxxMakeResident, DxxPrepareCommandBuffer, DxxAllocateMemory}) {
        for (int after = 0; after < 6; ++after) {
            SCOPED_TRACE(sim::NameOf(callback) + " after " + std::to_string(after));
            sim::Testbed bed;
            StreamFilm film(bed.OpenDx11(), {.width = kWidth, .height = kHeight, .isWireless = true});
            film.endsSurfaces = true;
            const uint32_t bFrames = after % 2 * 2;  // some pictures wait while the references change
            film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(0, bFrames));
            for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u);
            film.marksSurfaces = true;
            bed.faults.Fail(callback, 1, after);
            int refused = 0;
            for (int i = 0; i < 4; ++i) refused += film.Add() != 0;
            EXPECT_LT(refused, 2);
            bed.faults = {};
            ASSERT_EQ(film.Add(), 0u);
            film.marksSurfaces = false;
            ASSERT_EQ(film.Add(), 0u);
            EXPECT_TRUE(film.HasAll());
            EXPECT_EQ(std::ranges::count(film.types, 0u), 3) << "one for each kind of references";
        }
    }
}

/// If the surface can't hold the reconstructed picture, the encoder refuses the picture. B pictures that wait
/// for it must not block the stream.
TEST(RoughSessions, RefuseReconstructedPicturesThatFitNowhere) {
    for (const uint32_t bFrames : {0, 2}) {
        sim::Testbed bed;
        sim::Dx9Device& dx9 = bed.OpenDx9();
        StreamFilm film(dx9);
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(0, bFrames)), 0u);
        for (int i = 0; i < 4; ++i) ASSERT_EQ(film.Add(), 0u);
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

/// Encodes while the nth allocation fails. Returns false if there were fewer allocations.
template <typename Device>
bool EncodeWithoutMemory(Device& device, VideoEncoder::Properties stream, uint32_t bFrames, size_t nth) {
    std::atomic<uint32_t> notices = 0;
    stream.onPicture = [](void* context) { ++*static_cast<std::atomic<uint32_t>*>(context); };
    stream.context = &notices;
    StreamFilm film(device, stream);
    if (bFrames != 0) film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(0, bFrames));
    film.endsSurfaces = true;
    film.failingAllocation = nth;
    for (int i = 0; i < 6; ++i) {
        film.marksSurfaces = stream.isWireless && i >= 2;
        film.Add();
    }
    const bool hasFailed = film.failingAllocation == 0;
    film.failingAllocation = 0;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(film.Add(), 0u) << "the session is dead";
    EXPECT_TRUE(film.HasAll());
    encode_test::AwaitCount(notices, static_cast<uint32_t>(film.types.size()));
    EXPECT_EQ(notices, film.types.size());
    return hasFailed;
}

TEST(RoughSessions, LoseNothingWhenMemoryRunsShort) {
    const VideoEncoder::Properties plain{.width = kWidth, .height = kHeight};
    VideoEncoder::Properties layers = plain, wireless = plain;
    layers.layers = 3;
    wireless.isWireless = true;
    const auto attack = [](const char* name, auto encode) {
        for (size_t nth = 1; !HasFailure(); ++nth) {
            SCOPED_TRACE(name + std::to_string(nth));
            sim::Testbed bed;
            if (!encode(bed, nth)) break;
        }
    };
    attack("plain ",
           [&](sim::Testbed& bed, size_t nth) { return EncodeWithoutMemory(bed.OpenDx9(), plain, 0, nth); });
    attack("waiting ",
           [&](sim::Testbed& bed, size_t nth) { return EncodeWithoutMemory(bed.OpenDx9(), plain, 2, nth); });
    attack("layers ",
           [&](sim::Testbed& bed, size_t nth) { return EncodeWithoutMemory(bed.OpenDx9(), layers, 0, nth); });
    attack("wireless ", [&](sim::Testbed& bed, size_t nth) {
        return EncodeWithoutMemory(bed.OpenDx11(), wireless, 0, nth);
    });
}

/// The engine can report 15 pictures at once, or fewer if settings say so.
TEST(RoughSessions, HaveAnyNumberOfBPicturesInARow) {
    for (const char* const reports : {"16", "4", "2"}) {
        for (const bool asksInTurn : {false, true}) {
            SCOPED_TRACE(reports);
            sim::Testbed bed({.settings = {{"QorNumFeedbackH264Full", reports}}});
            StreamFilm film(bed.OpenDx9());
            ASSERT_EQ(
                film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(0, asksInTurn ? 1 : 64)),
                0u);
            for (int i = 0; i < 40; ++i)
                ASSERT_EQ(film.Add({.type = asksInTurn && i != 0 ? Type::B : Type::Automatic}), 0u) << i;
            EXPECT_TRUE(film.HasAll());
        }
    }
}

/// With these settings, pictures go to the engine in pairs, but there isn't always space for a second one.
TEST(RoughSessions, GoOnWherePicturesWaitForOthers) {
    sim::Testbed bed({.settings = {{"QorNumFeedbackH264Full", "4"},
                                   {"QorForceDualTaskSubmitStart", "1"},
                                   {"QorForceDualTaskSubmitEnd", "20"}}});
    StreamFilm film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(0, 2)), 0u);
    for (int i = 0; i < 30; ++i) {
        for (int again = 0; film.Add() != 0; ++again) ASSERT_LT(again, 2) << i;
    }
    EXPECT_TRUE(film.HasAll());
}

TEST(RoughSessions, TakeAnyPeriodOfRateControl) {
    for (const uint32_t layers : {0, 4}) {
        sim::Testbed bed;
        StreamFilm film(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = layers});
        EXPECT_EQ(film.encoder.SetParameters(VideoEncoder::kRate, RateSettings(4, UINT32_MAX)), 0u);
        for (int i = 0; i < 9; ++i) EXPECT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.HasAll());
    }
}

}  // namespace
}  // namespace mmd::first::rough_sessions_test
