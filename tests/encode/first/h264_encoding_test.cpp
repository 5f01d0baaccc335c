#include <algorithm>
#include <array>
#include <atomic>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "encode/first/settings/config.h"
#include "encode/first/stream_film.h"
#include "mmd/dxx_interface.h"
#include "simulator/gpu/engines/first_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"
#include "support/failing_heap.h"

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for.

namespace mmd::first::h264_encoding_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PictureSettings;
using encode_test::StreamFilm;
using namespace encode_test::record_fields;
using sim::Testbed;
using sim::VideoEncoder;
using Type = VideoEncoder::Type;

// `StreamFilm::Add` encodes the next picture. `ShowsAll` and `HasAll` expect all accepted ones in the decoded
// stream, unchanged: the simulated engine codes such plain pictures without loss. `HasAll` compares them in
// coding order, as not every decoder outputs them at the right time where the pattern of pictures changes.

TEST(H264Encoder, OutputDecodesToTheInputOnEachGpuFamily) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip141}) {
        SCOPED_TRACE(testing::Message() << "GPU family " << chip.family);
        Testbed bed({.chip = chip});
        StreamFilm film(bed.OpenDx9());
        ASSERT_TRUE(film.encoder) << film.encoder.Result();
        for (int i = 0; i < 12; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
    }
}

TEST(H264Encoder, OutputDecodesToTheInputOnDirect3D11) {
    Testbed bed;
    StreamFilm film(bed.OpenDx11());
    ASSERT_TRUE(film.encoder) << film.encoder.Result();
    for (int i = 0; i < 12; ++i) ASSERT_EQ(film.Add(), 0u) << i;
    EXPECT_TRUE(film.ShowsAll());
}

/// Encodes an IDR picture, a "direct" picture and a P picture. A direct picture refers to surfaces of the
/// application. It follows the IDR picture, and so does the P picture, as the stream continues without the
/// direct one. No known GPU has an engine that can do this.
template <typename Device>
void EncodeDirectPicture(Device& device) {
    GpuDevice& library = *device.Library();
    library.Get<Config>().takesDirectPictures = true;
    VideoEncoder encoder(device, {.width = kWidth, .height = kHeight});
    std::vector<sim::Frame> given;
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight}),
                             shown = device.CreateSurface({.width = kWidth, .height = kHeight});
    std::vector<sim::ByteList> coded;
    const auto encode = [&](const VideoEncoder::Request& request) {
        given.push_back(encode_test::DrawPicture(static_cast<uint32_t>(given.size())));
        sim::DrawFrame(device.View(picture), given.back());
        const uint32_t status = encoder.Encode(picture, request);
        for (const VideoEncoder::Output& output : encoder.Take()) coded.push_back(output.data);
        return status;
    };
    // The IDR picture's reconstruction is what the direct picture refers to, in both of its surfaces.
    ASSERT_EQ(encode({.reconstructed = shown}), 0u);
    ASSERT_EQ(encode({.direct = {shown, shown}}), 0u);
    ASSERT_EQ(encode({}), 0u);
    ASSERT_EQ(coded.size(), 3u);
    // Each of the other two is decodable directly after the IDR picture.
    for (const size_t second : {1u, 2u}) {
        sim::ByteList stream = coded[0];
        stream.insert(stream.end(), coded[second].begin(), coded[second].end());
        EXPECT_EQ(sim::DecodeH264(stream), (std::vector{given[0], given[second]})) << second;
    }
    EXPECT_NE(encode({.direct = {shown}}), 0u) << "the second surface is missing";
    library.Get<Config>().takesDirectPictures = false;
    EXPECT_NE(encode({.direct = {shown, shown}}), 0u) << "an engine without direct pictures";
}
TEST(H264Encoder, EncodesDirectPicturesThatTheStreamContinuesWithout) {
    Testbed bed;
    EncodeDirectPicture(bed.OpenDx9());
    EncodeDirectPicture(bed.OpenDx11());
}

/// Either the engine converts RGB, or the library does.
TEST(H264Encoder, EncodesRgbPictures) {
    for (const char* const copies : {"0", "1"}) {
        SCOPED_TRACE(copies[0] == '1' ? "the library converts" : "the engine converts");
        Testbed bed({.settings = {{"QorEnableYUVCopy", copies}}});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const sim::SurfaceHandle picture =
            dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        encode_test::DrawTwoColors(dx9.View(picture));
        VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
        ASSERT_EQ(encoder.Encode(picture), 0u);
        const std::vector<VideoEncoder::Output> outputs = encoder.Take();
        ASSERT_EQ(outputs.size(), 1u);
        EXPECT_TRUE(encode_test::ShowsTwoColors(sim::DecodeH264(outputs[0].data)));
    }
}

/// The host keeps the application's picture and its copy resident while graphics works with both.
TEST(H264Encoder, KeepsInputAndCopyResidentOnDirect3D11) {
    Testbed bed({.settings = {{"QorForceYUVCopyEnable", "1"}}});  // has all pictures copied
    StreamFilm film(bed.OpenDx11());
    const auto count = [&bed](sim::Callback callback) {
        return std::ranges::count_if(bed.journal.calls, [callback](const sim::HostCall& call) {
            return call.callback == callback && call.Record<DxxResidency>().count == 2;  // picture and copy
        });
    };
    for (int i = 0; i < 3; ++i) ASSERT_EQ(film.Add(), 0u) << i;
    EXPECT_EQ(count(sim::Callback::DxxMakeResident), 3);
    EXPECT_EQ(count(sim::Callback::DxxEvict), 3);
}

/// Displays have an encode engine of their own, which only Direct3D 11 hosts offer.
TEST(H264Encoder, EncodesStreamsForWirelessDisplays) {
    Testbed bed;
    StreamFilm film(bed.OpenDx11(), {.width = kWidth, .height = kHeight, .isWireless = true});
    ASSERT_TRUE(film.encoder) << film.encoder.Result();
    for (int i = 0; i < 12; ++i) ASSERT_EQ(film.Add(), 0u) << i;
    EXPECT_TRUE(film.ShowsAll());
    StreamFilm other(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .isWireless = true});
    ASSERT_TRUE(other.encoder) << "Direct3D 9 ignores the request, and encodes an ordinary stream";
    for (int i = 0; i < 12; ++i) ASSERT_EQ(other.Add(), 0u) << i;
    EXPECT_TRUE(other.ShowsAll());
}

/// Settings ask for the first 100 pictures in pairs, for which the GPU would need two instances of its encode
/// engine. The library mustn't wait for a second picture.
TEST(H264Encoder, SubmitsNoPairsOfPicturesToASingleEngineInstance) {
    Testbed bed({.settings = {{"QorForceNumInstances", "1"}, {"QorForceDualTaskSubmitEnd", "100"}}});
    StreamFilm film(bed.OpenDx9());
    for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u) << i;
    EXPECT_TRUE(film.ShowsAll());
}

/// B frames are coded after the frame that follows them. Decoders must restore the order.
TEST(H264Encoder, EncodesBFramesThatDecodeInDisplayOrder) {
    for (const uint32_t bFrames : {1, 2, 5}) {
        SCOPED_TRACE(testing::Message() << bFrames << " B frames");
        Testbed bed;
        StreamFilm film(bed.OpenDx9());
        ASSERT_EQ(
            film.encoder.SetParameters(VideoEncoder::kPictures, PictureSettings(/*idrPeriod=*/0, bFrames)),
            0u);
        for (int i = 0; i < 17; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
        EXPECT_GT(std::ranges::count(film.types, uint32_t{kBPicture}), 5) << "too few B frames";
    }
}

/// Pictures of a temporal layer may refer to lower layers only. Some pictures also become long-term
/// references. With n layers, the lowest one has every 2^(n-1)th picture.
TEST(H264Encoder, OutputStaysDecodableWithoutTheUpperTemporalLayers) {
    for (const auto& [layers, longTerm] :
         {std::pair{1u, 0u}, {2u, 0u}, {3u, 0u}, {4u, 0u}, {2u, 1u}, {3u, 1u}, {4u, 1u}, {4u, 2u}}) {
        SCOPED_TRACE(testing::Message() << layers << " layers, " << longTerm << " long-term references");
        Testbed bed;
        StreamFilm film(bed.OpenDx9(),
                        {.width = kWidth, .height = kHeight, .longTerm = longTerm, .layers = 4});
        ASSERT_TRUE(film.encoder) << film.encoder.Result();
        const sim::ApplicationRecord pattern(kLayerSettingsBytes, {{kHighestLayer, layers - 1}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
        for (int i = 0; i < 33; ++i) {
            // The layer pattern alone determines which pictures are references.
            VideoEncoder::Request request{.type = i % 3 == 1 ? Type::Disposable : Type::Automatic};
            // Pictures 8 and 32 are in the lowest layer, and can become long-term references. In a stream
            // without any, the request may have no effect.
            if (i % 24 == 8) request = {.keepAs = longTerm != 0 ? longTerm - 1 : i};
            ASSERT_EQ(film.Add(request), 0u) << i;
            // The fourth picture is in an upper layer. Decoders without that layer would keep another picture
            // under this long-term index.
            if (layers == 4 && longTerm != 0 && i == 3) {
                EXPECT_NE(film.Add({.keepAs = 0}), 0u);
            }
        }
        EXPECT_TRUE(film.ShowsAll());
        // With the lowest `left` layers, decoders show each 2nd, 4th or 8th of the 33 pictures, from the
        // first one on.
        for (uint32_t left = 1; left == 1 || left < layers; ++left) {
            EXPECT_EQ(film.ShowWithoutUnneeded(1 << (layers - left)), (32 >> (layers - left)) + 1)
                << left << " layers left";
        }
    }
}

/// Decoders may drop the pictures that the application has marked as disposable.
TEST(H264Encoder, OutputStaysDecodableWithoutDisposablePictures) {
    constexpr uint32_t kFromFrameNumbers = 2;  // pictures are coded in output order
    const sim::ApplicationRecord inOrder(
        kPictureSettingsBytes,
        {{kFlags, kHasPicOrderCntType}, {kCabac, 1}, {kPicOrderCntType, kFromFrameNumbers}});
    // Expected are the pictures that remain of 30, without the 14 disposable ones. With B frames, one picture
    // of each later pair between these is a B frame and dropped, too, so that 2 + 7 remain. If pictures are
    // coded in output order (pic_order_cnt_type 2), the standard forbids two successive non-reference
    // pictures, so only the first one of each disposable pair is dropped.
    for (const auto& [settings, remaining] : {std::pair{PictureSettings(/*idrPeriod=*/0, /*bFrames=*/0), 16u},
                                              {PictureSettings(/*idrPeriod=*/0, /*bFrames=*/2), 9u},
                                              {inOrder, 23u}}) {
        SCOPED_TRACE(testing::Message() << remaining << " remaining pictures");
        Testbed bed;
        StreamFilm film(bed.OpenDx9());
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        // Of four pictures, two successive ones are disposable.
        for (int i = 0; i < 30; ++i) {
            ASSERT_EQ(film.Add({.type = i % 4 > 1 ? Type::Disposable : Type::Automatic}), 0u) << i;
        }
        EXPECT_TRUE(film.ShowsAll());
        EXPECT_EQ(film.ShowWithoutUnneeded(), remaining);
    }
}

/// Encodes with random requests, while the GPU is late now and then, and surfaces are created and destroyed.
/// `dice.Up(n)` is a number from 0 to n, and `dice.Chance(p)` is true in p percent of its calls.
template <typename Device>
void EncodeRandomRequests(Device& device, sim::Gpu& gpu, encode_test::Dice& dice) {
    // In each second session there are one to three long-term references, and else up to three B frames.
    const uint32_t longTerm = dice.Up(1) * (1 + dice.Up(2));
    StreamFilm film(device, {.width = kWidth, .height = kHeight, .longTerm = longTerm});
    const uint32_t bFrames = longTerm != 0 ? 0 : dice.Up(3);
    const auto settings = PictureSettings(/*idrPeriod=*/dice.Up(2) * 9, bFrames);
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    uint32_t accepted = 0;
    film.endsSurfaces = dice.Chance(30);  // each picture has its own surface, destroyed after the call
    for (int i = 0; i < 30; ++i) {
        if (dice.Chance(10)) gpu.Hold();
        if (dice.Chance(30)) gpu.Release();
        VideoEncoder::Request request;
        constexpr std::array kTypes{Type::Automatic, Type::Automatic, Type::Automatic, Type::Automatic,
                                    Type::P,         Type::I,         Type::Idr,       Type::Disposable};
        request.type = kTypes[dice.Up(kTypes.size() - 1)];
        // Some pictures become long-term references, and some P pictures may use only one of these.
        if (longTerm != 0 && request.type != Type::Idr && dice.Chance(25)) {
            request.keepAs = dice.Up(longTerm - 1);
        } else if (longTerm != 0 && i > 5 && request.type == Type::P && dice.Chance(50)) {
            request.useOnly = 1u << dice.Up(longTerm - 1);
        }
        accepted += film.Add(request) == 0;
    }
    gpu.Release();
    EXPECT_GT(accepted, 15u) << "the encoder has refused most pictures";
    EXPECT_TRUE(bFrames == 0 ? film.ShowsAll() : film.HasAll());
}

/// Picture types, long-term references and B frames are chosen at random, on Direct3D 9 and 11.
TEST(H264Encoder, OutputsEachAcceptedPictureOfRandomRequests) {
    const auto [first, end] = encode_test::RandomSeeds(40);
    for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        encode_test::Dice dice(seed);
        // One or two engine instances.
        Testbed bed({.settings = {{"QorForceNumInstances", std::to_string(1 + dice.Up(1))}}});
        if (seed % 4 == 0) {  // a quarter of the sessions is on Direct3D 11
            EncodeRandomRequests(bed.OpenDx11(), bed.gpu, dice);
        } else {
            EncodeRandomRequests(bed.OpenDx9(), bed.gpu, dice);
        }
    }
}

/// Temporal layers are added and removed, and pictures are kept as long-term references.
TEST(H264Encoder, OutputsEachAcceptedPictureOfRandomRequestsWithTemporalLayers) {
    const auto [first, end] = encode_test::RandomSeeds(10);
    for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        encode_test::Dice dice(seed);
        // One or two engine instances.
        Testbed bed({.settings = {{"QorForceNumInstances", std::to_string(1 + dice.Up(1))}}});
        // No or up to two long-term references, and as many references as the layers need (0) or more.
        const uint32_t longTerm = dice.Up(1) * (1 + dice.Up(1));
        const uint32_t references = dice.Up(1) * (longTerm + 2 + dice.Up(10));
        StreamFilm film(bed.OpenDx9(), {.width = kWidth,
                                        .height = kHeight,
                                        .longTerm = longTerm,
                                        .references = references,
                                        .layers = 4});
        ASSERT_TRUE(film.encoder) << film.encoder.Result();
        size_t accepted = 0;
        for (int i = 0; i < 60; ++i) {
            if (dice.Chance(10)) {  // the number of layers changes
                const uint32_t highest = dice.Up(3), wholeUnits = dice.Up(1);
                const sim::ApplicationRecord pattern(
                    kLayerSettingsBytes,
                    {{kFlags, kHasWholeUnits}, {kHighestLayer, highest}, {kWholeUnits, wholeUnits}});
                EXPECT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u) << i;
            }
            VideoEncoder::Request request;
            constexpr std::array kTypes{Type::P, Type::I, Type::Idr, Type::Disposable};
            if (dice.Chance(20)) request.type = kTypes[dice.Up(3)];
            if (longTerm != 0 && request.type == Type::Automatic && dice.Chance(20)) {
                request.keepAs = dice.Up(longTerm - 1);
            }
            accepted += film.Add(request) == 0;
        }
        EXPECT_GT(accepted, 20u) << "the encoder has refused most pictures";
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// If the host refuses a callback, the picture is either refused as well or encoded correctly. Each callback
/// fails once, after none to eleven successful calls.
TEST(H264Encoder, OutputsEachAcceptedPictureWhenADirect3D9CallbackFails) {
    using enum sim::Callback;
    struct Case {
        uint32_t bFrames, layers;  ///< B frames between two others, and temporal layers (0: none)
    };
    for (const auto& [bFrames, layers] : {Case{0, 0}, Case{2, 0}, Case{0, 4}}) {
        for (const sim::Callback callback :
             {AcquireCommandBuffer, AddAllocationRefEx2, DeviceFromHandle, QueryAllocationInfo}) {
            for (int after = 0; after < 12; ++after) {
                SCOPED_TRACE(sim::NameOf(callback) + " after " + std::to_string(after));
                Testbed bed;
                StreamFilm film(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = layers});
                const auto settings =
                    layers == 0 ? PictureSettings(/*idrPeriod=*/0, bFrames)
                                : sim::ApplicationRecord(kLayerSettingsBytes, {{kHighestLayer, layers - 1}});
                const auto item = layers == 0 ? VideoEncoder::kPictures : VideoEncoder::kLayers;
                ASSERT_EQ(film.encoder.SetParameters(item, settings), 0u);
                encode_test::EncodeThroughRefusal(film, bed.faults, callback, after, /*pictures=*/10);
                if (HasFailure()) return;
            }
        }
    }
}

/// Each callback fails once, after none to seven successful calls.
TEST(H264Encoder, OutputsEachAcceptedPictureWhenADirect3D11CallbackFails) {
    using enum sim::Callback;
    for (const uint32_t bFrames : {0, 2}) {
        for (const sim::Callback callback :
             {DxxGetCommandBuffer, DxxPrepareCommandBuffer, DxxAddAllocationRef, DxxCommitCommandBuffer}) {
            for (int after = 0; after < 8; ++after) {
                SCOPED_TRACE(sim::NameOf(callback) + " after " + std::to_string(after));
                Testbed bed;
                StreamFilm film(bed.OpenDx11());
                const auto settings = PictureSettings(/*idrPeriod=*/0, bFrames);
                ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
                encode_test::EncodeThroughRefusal(film, bed.faults, callback, after, /*pictures=*/10);
                if (HasFailure()) return;
            }
        }
    }
}

/// With these settings, pictures 1 to 24 go to the engine's two instances in pairs. A picture that doesn't
/// depend on its neighbour, as an I picture, may be finished first.
TEST(H264Encoder, EncodesPicturesInPairsOnTwoEngineInstances) {
    for (const uint32_t layers : {0, 4}) {
        Testbed bed({.settings = {{"QorForceNumInstances", "2"},
                                  {"QorForceDualTaskSubmitStart", "1"},
                                  {"QorForceDualTaskSubmitEnd", "24"}}});
        StreamFilm film(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = layers});
        const auto settings = layers == 0 ? PictureSettings(/*idrPeriod=*/0, /*bFrames=*/2)
                                          : sim::ApplicationRecord(kLayerSettingsBytes, {{kHighestLayer, 3}});
        const auto item = layers == 0 ? VideoEncoder::kPictures : VideoEncoder::kLayers;
        ASSERT_EQ(film.encoder.SetParameters(item, settings), 0u);
        for (int i = 0; i < 40; ++i) {
            ASSERT_EQ(film.Add({.type = i % 5 > 2 ? Type::I : Type::Automatic}), 0u) << i;
        }
        EXPECT_TRUE(film.HasAll()) << layers << " layers";
    }
}

/// The engine stops after one more picture, and ignores all tasks until the library tells it to continue. The
/// library must submit the missing ones again.
TEST(H264Encoder, LosesNoPictureWhenTheEngineStopsAndIsRestarted) {
    struct Case {
        const char* instances;  ///< of the encode engine
        uint32_t layers;        ///< temporal layers; 0: none
    };
    for (const auto& [instances, layers] : {Case{"1", 0}, Case{"2", 0}, Case{"2", 4}}) {
        Testbed bed({.settings = {{"QorForceNumInstances", instances}}});
        auto& engine = encode_test::ReplaceEngine<sim::FirstEncodeEngine>(bed);
        StreamFilm film(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .layers = layers});
        for (int i = 0; i < 4; ++i) ASSERT_EQ(film.Add(), 0u);
        engine.StopAfter(1);  // one more picture
        for (int i = 0; i < 6; ++i) ASSERT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// Each picture has a surface of its own, which is destroyed as soon as the picture was accepted.
TEST(H264Encoder, EncodesPicturesWhoseSurfaceIsDestroyedDirectlyAfterTheCall) {
    for (const bool isBusy : {false, true}) {
        SCOPED_TRACE(isBusy ? "the GPU is busy" : "the GPU is idle");
        Testbed bed;
        StreamFilm film(bed.OpenDx9());
        film.endsSurfaces = true;
        ASSERT_EQ(film.Add(), 0u);
        if (isBusy) bed.gpu.Hold();
        for (int i = 0; i < 8; ++i) ASSERT_EQ(film.Add(), 0u);
        bed.gpu.Release();
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// The application closes the session while five pictures are pending on a GPU that makes no progress.
/// Another session must work later.
TEST(H264Encoder, EndsTheSessionAlthoughTheEngineHangs) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    {
        StreamFilm film(dx9);
        ASSERT_EQ(film.Add(), 0u);
        bed.gpu.Hold();
        for (int i = 0; i < 5; ++i) EXPECT_EQ(film.Add(), 0u);
    }
    bed.gpu.Release();
    StreamFilm next(dx9);
    ASSERT_EQ(next.Add(), 0u);
    EXPECT_TRUE(next.ShowsAll());
}

/// The setting skips the engine, to measure how long everything else takes. After 40 pictures, the 16 reports
/// of the engine's ring have been used more than twice.
TEST(H264Encoder, ReturnsEmptyOutputsWhenADebugSettingSkipsTheEngine) {
    constexpr const char* kNoEngine = "80";  // the library pretends that the engine has finished
    Testbed bed({.settings = {{"QorTossPoints", kNoEngine}}});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
    const sim::SurfaceHandle surface = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    for (int i = 0; i < 40; ++i) {
        ASSERT_EQ(encoder.Encode(surface), 0u) << i;
        const std::vector<VideoEncoder::Output> outputs = encoder.Take();
        ASSERT_EQ(outputs.size(), 1u);
        EXPECT_EQ(outputs[0].status, kReady);
        EXPECT_TRUE(outputs[0].data.empty());
    }
}

/// With this test setting, applications can use the encoder, but get no outputs.
TEST(H264Encoder, SubmitsNothingToTheEngineWhenASettingDisablesSubmissions) {
    Testbed bed({.settings = {{"QorDisableTaskSubmission", "1"}}});
    const auto encode = [](auto& device) {
        VideoEncoder encoder(device, {.width = kWidth, .height = kHeight});
        ASSERT_TRUE(encoder) << encoder.Result();
        const sim::SurfaceHandle surface = device.CreateSurface({.width = kWidth, .height = kHeight});
        EXPECT_EQ(encoder.Encode(surface), 0u);
        EXPECT_TRUE(encoder.Take().empty());
    };
    encode(bed.OpenDx9());
    encode(bed.OpenDx11());
    for (const sim::SentWork& work : bed.journal.submissions) EXPECT_NE(work.engine, sim::Engine::Packets);
}

/// Allocations would cost time in each picture, and could fail in the middle of a recording.
TEST(H264Encoder, AllocatesNoHeapMemoryPerPicture) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    VideoEncoder encoder(dx9, {.width = 1920, .height = 1080});
    const sim::SurfaceHandle surface = dx9.CreateSurface({.width = 1920, .height = 1080});
    const sim::HostScope application;  // its own allocations don't count
    const auto step = [&] {
        ASSERT_EQ(encoder.Encode(surface), 0u);
        ASSERT_EQ(encoder.Take().size(), 1u);
    };
    EXPECT_EQ(CountAllocationsAfterWarmUp(step, /*first=*/10, /*rounds=*/5), 0u);
}

/// Three threads have a device each, and two streams of different sizes on it.
TEST(H264Encoder, EncodesSeveralStreamsOnSeveralThreads) {
    Testbed bed;
    bed.OpenAdapter();
    const auto encode = [](auto* device) {
        StreamFilm first(*device), second(*device, {.width = 176, .height = 144});
        for (int i = 0; i < 8; ++i) {
            EXPECT_EQ(first.Add(), 0u);
            EXPECT_EQ(second.Add(), 0u);
        }
        EXPECT_TRUE(first.ShowsAll());
        EXPECT_TRUE(second.ShowsAll());
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < 2; ++i) threads.emplace_back(encode, &bed.OpenDx9());
    threads.emplace_back(encode, &bed.OpenDx11());
}

/// The callbacks come on a thread of the library, so the test waits for them.
TEST(H264Encoder, CallsTheApplicationBackAfterEachPicture) {
    Testbed bed;
    std::atomic<int> pictures = 0;
    const auto count = [](void* context) { ++*static_cast<std::atomic<int>*>(context); };
    StreamFilm film(bed.OpenDx9(),
                    {.width = kWidth, .height = kHeight, .onPicture = count, .context = &pictures});
    for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u);
    encode_test::AwaitCount(pictures, 5);
    EXPECT_EQ(pictures, 5);
    EXPECT_TRUE(film.ShowsAll());
}

/// The host refuses to signal the fence after the second picture. A wait for that value would never end.
TEST(H264Encoder, WaitsOnlyForFenceValuesThatTheHostWillSignal) {
    using enum sim::Callback;
    Testbed bed;
    StreamFilm film(bed.OpenDx11());
    ASSERT_EQ(film.Add(), 0u);
    bed.faults.Fail(DxxSignalSyncObject);
    ASSERT_EQ(film.Add(), 0u);
    constexpr uint32_t kCountOutputs = 14;  // a command that waits for the engine if the flag is set
    sim::ApplicationRecord waiting(16, {{kFlags, kWaits}}), count(16);
    EXPECT_EQ(film.encoder.Command(kCountOutputs, &waiting, &count), 0u);

    // Find the last value that the host has signalled, and the last one for which the library has waited.
    uint32_t signalled = 0, waitedFor = UINT32_MAX;
    for (const sim::HostCall& call : bed.journal.calls) {
        if (call.callback == DxxSignalSyncObject && call.result == 0) {
            signalled = call.Record<DxxSyncSignal>().value;
        }
        if (call.callback == DxxWaitSyncObject) waitedFor = call.Record<DxxSyncWait>().value;
    }
    EXPECT_EQ(waitedFor, signalled);
    EXPECT_NE(signalled, 0u) << "a fence has this value before there is any work";
}

TEST(H264Encoder, RefusesACallbackIfTheHostHasNoSyncObjects) {
    Testbed bed({.syncObjects = false});
    const auto nothing = [](void*) {};
    const VideoEncoder encoder(bed.OpenDx9(), {.width = kWidth, .height = kHeight, .onPicture = nothing});
    EXPECT_EQ(encoder.Result(), VideoEncoder::kFailed);
}

/// Decoders couldn't play such streams, or the engine couldn't encode them.
TEST(H264Encoder, RefusesInvalidSizesProfilesLevelsAndReferenceCounts) {
    struct Case {
        const char* name;
        VideoEncoder::Properties properties;
    };
    const Case cases[] = {{"too large", {.width = 8192, .height = kHeight}},
                          {"too small", {.width = 32, .height = 32}},
                          // profile_idc 88 is Extended profile
                          {"unsupported profile", {.width = kWidth, .height = kHeight, .profile = 88}},
                          // level 3.1 ends with 1280 x 720 pixels
                          {"above its level", {.width = 1920, .height = 1080, .level = 31}},
                          {"too many references", {.width = kWidth, .height = kHeight, .references = 17}}};
    for (const auto& [name, properties] : cases) {
        Testbed bed;
        const VideoEncoder encoder(bed.OpenDx9(), properties);
        EXPECT_FALSE(encoder) << name;
        EXPECT_EQ(encoder.Result(), VideoEncoder::kFailed) << name;
    }
}

/// The application fetches no outputs until the encoder has no more space for them.
TEST(H264Encoder, IsBusyUntilOutputsAreReleased) {
    Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    VideoEncoder encoder(dx9, {.width = kWidth, .height = kHeight});
    const sim::SurfaceHandle surface = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    uint32_t status = 0;
    int accepted = 0;
    for (; status == 0 && accepted < 100; ++accepted) status = encoder.Encode(surface);
    EXPECT_EQ(status, VideoEncoder::kBusy);
    EXPECT_GT(accepted, 8) << "the encoder must have space for more outputs";
    EXPECT_FALSE(encoder.Take().empty());
    EXPECT_EQ(encoder.Encode(surface), 0u);
    const sim::SurfaceHandle small = dx9.CreateSurface({.width = 64, .height = 64});
    EXPECT_EQ(encoder.Encode(small), VideoEncoder::kFailed) << "a source smaller than the picture";
}

}  // namespace
}  // namespace mmd::first::h264_encoding_test
