#include <array>
#include <functional>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/first/record_fields.h"
#include "encode/framework/interface_handler.h"
#include "encode/newer/settings/h264_properties.h"
#include "mmd/extension_records.h"
#include "platform/sync.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for. `gpu.RunNext()` runs the oldest waiting work.

namespace mmd::notices_test {
namespace {

using platform::ms;
using sim::ApplicationRecord;
using sim::PropertyEncoder;

constexpr ms kLongest{20'000};  // a wait that takes longer has failed
constexpr uint32_t kWidth = 320, kHeight = 240;

/// An application that ends its session in the callback for the first picture, where a lock could block for
/// ever. As hosts demand, it calls the device only after the previous call has returned.
struct Leaver {
    std::function<void()> leave;
    platform::ManualResetEvent returned{false};  ///< the application's call that encodes the picture
    platform::ManualResetEvent gone{false};      ///< the session has ended

    static void Notice(void* context) {
        auto& leaver = *static_cast<Leaver*>(context);
        EXPECT_TRUE(leaver.returned.Wait(kLongest));
        leaver.leave();
        leaver.gone.Set();
    }
};

/// The library mustn't wait for the callback in which it is called.
TEST(EncoderCallbacks, MayCloseTheirSessionOnTheFirstEncodeEngine) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    Leaver leaver;
    sim::VideoEncoder encoder(
        device, {.width = kWidth, .height = kHeight, .onPicture = &Leaver::Notice, .context = &leaver});
    ASSERT_TRUE(encoder) << encoder.Result();
    const HostHandle extension = encoder.Extension();
    leaver.leave = [&] { device.Call<DeviceEntry::DestroyExtensionDevice>(extension); };
    EXPECT_EQ(encoder.Encode(device.CreateSurface({.width = kWidth, .height = kHeight})), 0u);
    leaver.returned.Set();
    EXPECT_TRUE(leaver.gone.Wait(kLongest));
}

/// The application fetches outputs only after a callback, and sends no other picture before. The host drops
/// the first picture, before the engine has started the session, and the third one.
TEST(EncoderCallbacks, ComeAlsoForPicturesThatTheHostDrops) {
    using namespace encode_test::record_fields;
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    platform::ManualResetEvent isCalled{false};
    const auto notice = [](void* context) { static_cast<platform::ManualResetEvent*>(context)->Set(); };
    bed.gpu.Hold();
    sim::VideoEncoder encoder(
        device, {.width = kWidth, .height = kHeight, .onPicture = notice, .context = &isCalled});
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWidth, .height = kHeight});
    int before = 1;  // the first picture comes after the submission of settings, later ones come at once
    for (const uint32_t status : {kLost, kReady, kLost, kReady}) {
        // The host drops the submission with the picture.
        if (status == kLost)
            bed.faults.Fail(sim::Callback::CommitCommandBuffer, /*times=*/1, std::exchange(before, 0));
        ASSERT_EQ(encoder.Encode(picture), 0u);
        bed.gpu.Release();
        ASSERT_TRUE(isCalled.Wait(ms(5000)));
        isCalled.Reset();
        // New settings, about which the engine reports, too, come before the outputs are fetched.
        bed.gpu.Hold();
        EXPECT_EQ(encoder.SetParameters(sim::VideoEncoder::kPictures,
                                        ApplicationRecord(kPictureSettingsBytes, {{kCabac, 1}})),
                  0u);
        const std::vector<sim::VideoEncoder::Output> outputs = encoder.Take();
        ASSERT_EQ(outputs.size(), 1u) << "the engine's report on the settings isn't one on the picture";
        EXPECT_EQ(outputs[0].status, status);
    }
}

/// The session is stopped in the callback, and started again for a second picture.
TEST(EncoderCallbacks, MayStopTheirSessionOnNewerEncodeEngines) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    Leaver leaver;
    const PropertyEncoder::Callback callback{&leaver, &Leaver::Notice};
    PropertyEncoder encoder(device, PropertyEncoder::Interface::H264, /*mode=*/0, &callback);
    ASSERT_TRUE(encoder);
    leaver.leave = [&] { EXPECT_EQ(encoder.SetState(PropertyEncoder::kIdle), 0u); };
    encoder.Set(H264Property::kWidth, kWidth);
    encoder.Set(H264Property::kHeight, kHeight);
    // Start the session and encode a picture, whose callback stops the session.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
        encoder.SetSurface(H264Property::kInputPicture,
                           device.CreateSurface({.width = kWidth, .height = kHeight}));
        EXPECT_EQ(encoder.Encode(), 0u);
        leaver.returned.Set();
        EXPECT_TRUE(leaver.gone.Wait(kLongest));
        leaver.returned.Reset();
        leaver.gone.Reset();
    }
}

/// The application allows four outputs for each picture, but the engine writes only one. The callback for the
/// first picture mustn't wait until the engine has finished the second.
TEST(EncoderCallbacks, DoNotWaitForTheNextPictureToBeEncoded) {
    constexpr uint32_t kMostPieces = 4;  // outputs for each picture
    sim::Testbed bed({.chip = sim::kChip143});
    // The simulated engine reports each picture as a single output.
    encode_test::ReplaceEngine<sim::PacketEncodeEngine>(bed).SetManner({.mostReports = 1});
    sim::Dx9Device& device = bed.OpenDx9();
    platform::ManualResetEvent isCalled{false};
    const PropertyEncoder::Callback callback{
        &isCalled, [](void* context) { static_cast<platform::ManualResetEvent*>(context)->Set(); }};
    PropertyEncoder encoder(device, PropertyEncoder::Interface::H264, /*mode=*/0, &callback);
    encoder.Set(H264Property::kWidth, kWidth);
    encoder.Set(H264Property::kHeight, kHeight);
    ASSERT_EQ(encoder.Set(H264Property::kOutputsPerPicture, kMostPieces), 0u);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
    encoder.SetSurface(H264Property::kInputPicture,
                       device.CreateSurface({.width = kWidth, .height = kHeight}));
    bed.gpu.Hold();
    for (int i = 0; i < 2; ++i) ASSERT_EQ(encoder.Encode(), 0u);
    EXPECT_TRUE(bed.gpu.RunNext());  // the engine encodes only the first picture
    EXPECT_TRUE(isCalled.Wait(ms(5000))) << "the first picture is finished, the second isn't";
    bed.gpu.Release();
}

/// Here an encoder library of the application writes the packets, and the callback comes after each
/// submission.
TEST(EncoderCallbacks, MayCloseTheSessionOfAnExternalEncoder) {
    sim::Testbed bed({.chip = sim::kChip142});
    constexpr uint32_t kExternal = 201;  // the interface's number
    enum Command : uint32_t { kCreate = 3, kDestroy = 4, kSubmit = 5 };
    const auto interface = InterfaceHandler::Create(*bed.OpenDx9().Library(), kExternal);
    const auto call = [&](uint32_t number, const void* first, const void* second) {
        ApplicationRecord command(24);
        constexpr size_t kNumber = 0, kStatus = 4, kFirst = 8, kSecond = 16;  // offsets
        command.Put(kNumber, number).Put(kFirst, first).Put(kSecond, second);
        interface->Execute(ClientRecord(command.Address()), {});
        return command.Get(kStatus);
    };
    Leaver leaver;
    uint64_t session = 0;
    leaver.leave = [&] { EXPECT_EQ(call(kDestroy, reinterpret_cast<const void*>(session), nullptr), 0u); };
    // Create a session. These are offsets of the engine's index and kind, and of the callback with its
    // argument.
    constexpr size_t kEngine = 0, kKind = 4, kContext = 8, kFunction = 16;
    ApplicationRecord wanted(24);
    wanted.Put(kEngine, 0u).Put(kKind, 1u).Put(kContext, &leaver);
    wanted.Put(
        kFunction, +[](void* context, uint64_t) { Leaver::Notice(context); });
    ASSERT_EQ(call(kCreate, wanted.Address(), &session), 0u);
    // Submit packets, whose contents don't matter here. These are offsets in the submission's record.
    const std::array<uint32_t, 4> commands{1, 2, 3, 4};
    constexpr size_t kCommands = 0, kBytes = 8, kResourceCount = 12;
    ApplicationRecord submission(24);
    submission.Put(kCommands, commands.data()).Put(kBytes, 16u).Put(kResourceCount, 0u);
    EXPECT_EQ(call(kSubmit, reinterpret_cast<const void*>(session), submission.Address()), 0u);
    leaver.returned.Set();
    EXPECT_TRUE(leaver.gone.Wait(kLongest));
}

}  // namespace
}  // namespace mmd::notices_test
