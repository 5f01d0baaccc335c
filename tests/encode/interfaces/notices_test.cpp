#include <array>
#include <functional>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/framework/interface_handler.h"
#include "encode/newer/settings/h264_properties.h"
#include "mmd/extension_records.h"
#include "platform/sync.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace mmd::notices_test {
namespace {

using platform::ms;
using sim::ApplicationRecord;
using sim::PropertyEncoder;

constexpr ms kLong{20'000};

/// An application that ends its session in the notification about the first picture. As hosts demand, it
/// calls the device only after the previous call has returned.
struct Leaver {
    std::function<void()> leave;
    platform::ManualResetEvent returned{false}, gone{false};

    static void Notice(void* context) {
        auto& leaver = *static_cast<Leaver*>(context);
        EXPECT_TRUE(leaver.returned.Wait(kLong));
        leaver.leave();
        leaver.gone.Set();
    }
};

TEST(EncoderNotices, MayEndTheirSessionOnTheFirstEngine) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    Leaver leaver;
    sim::VideoEncoder encoder(
        device, {.width = 320, .height = 240, .onPicture = &Leaver::Notice, .context = &leaver});
    ASSERT_TRUE(encoder) << encoder.Result();
    const HostHandle extension = encoder.Extension();
    leaver.leave = [&] { device.Call<DeviceEntry::DestroyExtensionDevice>(extension); };
    EXPECT_EQ(encoder.Encode(device.CreateSurface({.width = 320, .height = 240})), 0u);
    leaver.returned.Set();
    EXPECT_TRUE(leaver.gone.Wait(kLong));
}

/// The application fetches outputs only after a notification, and sends no other picture before. The host
/// drops the first one, before the engine has started the session.
TEST(EncoderNotices, TellOfPicturesThatTheHostHasDropped) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    platform::ManualResetEvent isTold{false};
    const auto tell = [](void* context) { static_cast<platform::ManualResetEvent*>(context)->Set(); };
    bed.gpu.Hold();
    sim::VideoEncoder encoder(device, {.width = 320, .height = 240, .onPicture = tell, .context = &isTold});
    const sim::SurfaceHandle picture = device.CreateSurface({.width = 320, .height = 240});
    int settings = 1;  // submitted before the first picture
    for (const uint32_t status : {2u, 1u, 2u, 1u}) {
        if (status == 2) bed.faults.Fail(sim::Callback::CommitCommandBuffer, 1, std::exchange(settings, 0));
        ASSERT_EQ(encoder.Encode(picture), 0u);
        bed.gpu.Release();
        ASSERT_TRUE(isTold.Wait(ms(5000)));
        isTold.Reset();
        bed.gpu.Hold();
        EXPECT_EQ(encoder.SetParameters(sim::VideoEncoder::kPictures, ApplicationRecord(132, {{12, 1}})), 0u);
        const std::vector<sim::VideoEncoder::Output> outputs = encoder.Take();
        ASSERT_EQ(outputs.size(), 1u) << "though the engine has got settings meanwhile";
        EXPECT_EQ(outputs[0].status, status);
    }
}

TEST(EncoderNotices, MayEndTheirSessionOnNewerEngines) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    Leaver leaver;
    const PropertyEncoder::Callback callback{&leaver, &Leaver::Notice};
    PropertyEncoder encoder(device, PropertyEncoder::Interface::H264, 0, &callback);
    ASSERT_TRUE(encoder);
    leaver.leave = [&] { EXPECT_EQ(encoder.SetState(PropertyEncoder::kIdle), 0u); };
    encoder.Set(H264Property::kWidth, 320);
    encoder.Set(H264Property::kHeight, 240);
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
        encoder.SetSurface(H264Property::kInputPicture, device.CreateSurface({.width = 320, .height = 240}));
        EXPECT_EQ(encoder.Encode(), 0u);
        leaver.returned.Set();
        EXPECT_TRUE(leaver.gone.Wait(kLong));
        leaver.returned.Reset();
        leaver.gone.Reset();
    }
}

/// Engines may write fewer reports about a picture than they could, and already work on the next one.
TEST(EncoderNotices, AreNotLateWhereReportsAreFew) {
    constexpr uint32_t kMostPieces = 4;
    sim::Testbed bed({.chip = sim::kChip143});
    encode_test::ReplaceEngine<sim::PacketEncodeEngine>(bed).SetManner({.mostReports = 1});
    sim::Dx9Device& device = bed.OpenDx9();
    platform::ManualResetEvent isTold{false};
    const PropertyEncoder::Callback callback{
        &isTold, [](void* context) { static_cast<platform::ManualResetEvent*>(context)->Set(); }};
    PropertyEncoder encoder(device, PropertyEncoder::Interface::H264, 0, &callback);
    encoder.Set(H264Property::kWidth, 320);
    encoder.Set(H264Property::kHeight, 240);
    ASSERT_EQ(encoder.Set(H264Property::kOutputsPerPicture, kMostPieces), 0u);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
    encoder.SetSurface(H264Property::kInputPicture, device.CreateSurface({.width = 320, .height = 240}));
    bed.gpu.Hold();
    for (int i = 0; i < 2; ++i) ASSERT_EQ(encoder.Encode(), 0u);
    EXPECT_TRUE(bed.gpu.RunNext());
    EXPECT_TRUE(isTold.Wait(ms(5000))) << "of the first, before the second";
    bed.gpu.Release();
}

TEST(EncoderNotices, MayEndTheSessionOfAnExternalEncoder) {
    sim::Testbed bed({.chip = sim::kChip142});
    const auto bridge = InterfaceHandler::Create(*bed.OpenDx9().Library(), 201);
    const auto call = [&](uint32_t number, const void* first, const void* second) {
        ApplicationRecord command(24);
        command.Put(0, number).Put(8, first).Put(16, second);
        bridge->Execute(ClientRecord(command.Address()), {});
        return command.Get(4);
    };
    Leaver leaver;
    uint64_t session = 0;
    leaver.leave = [&] { EXPECT_EQ(call(4, reinterpret_cast<const void*>(session), nullptr), 0u); };
    ApplicationRecord wanted(24);
    wanted.Put(0, 0u).Put(4, 1u).Put(8, &leaver);
    wanted.Put(
        16, +[](void* context, uint64_t) { Leaver::Notice(context); });
    ASSERT_EQ(call(3, wanted.Address(), &session), 0u);
    const std::array<uint32_t, 4> commands{1, 2, 3, 4};
    ApplicationRecord submission(24);
    submission.Put(0, commands.data()).Put(8, 16u).Put(12, 0u);
    EXPECT_EQ(call(5, reinterpret_cast<const void*>(session), submission.Address()), 0u);
    leaver.returned.Set();
    EXPECT_TRUE(leaver.gone.Wait(kLong));
}

}  // namespace
}  // namespace mmd::notices_test
