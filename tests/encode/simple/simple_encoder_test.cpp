#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "support/packet_list.h"

namespace mmd::simple_encoder_test {
namespace {

enum Command : uint32_t { kVersion = 100, kCreate, kDestroy, kLimits, kInitialise, kEncode, kQuery };
enum Status : uint32_t {
    kFailed = 0x80000001,
    kRefused = 0x80000003,
    kBusy = 0x80000005,
    kOther = 0x8000000A
};

/// An application that speaks to the simple encoder.
class Application {
public:
    explicit Application(sim::Dx9Device& device) : device_(device) {
        constexpr Guid kEncoders = "84ad67f6-4c21-419a-9f0b-24f0578906c1"_guid;
        HostExtensionRequest request;
        request.guid = &kEncoders;
        request.video.width = 104;
        EXPECT_EQ(device.Call<DeviceEntry::CreateExtensionDevice>(request), 0u);
        extension_ = request.extension;
        EXPECT_EQ(Send(kCreate), 0u);
        encoder_ = Get<uint64_t>(24);
    }
    ~Application() { device_.Call<DeviceEntry::DestroyExtensionDevice>(extension_); }

    uint32_t Send(Command number, const std::vector<sim::SurfaceHandle>& surfaces = {}) {
        Put(0, number);
        Put(8, encoder_);
        std::vector<HostVideoSample> samples(surfaces.size() + 1);
        for (size_t i = 0; i < surfaces.size(); ++i) samples[i + 1].resource = surfaces[i].resource;
        HostExtensionBlit blit;
        blit.extension = extension_;
        blit.data = command_.data();
        blit.samples = samples.data();
        blit.sampleCount = static_cast<uint32_t>(samples.size());
        device_.Call<DeviceEntry::ExtensionExecute>(blit);
        return Get<uint32_t>(16);
    }
    template <typename T>
    void Put(size_t offset, const T& value) {
        std::memcpy(command_.data() + offset, &value, sizeof value);
    }
    template <typename T>
    T Get(size_t offset) const {
        T value;
        std::memcpy(&value, command_.data() + offset, sizeof value);
        return value;
    }
    uint32_t Initialise(uint32_t width, uint32_t height) {
        Put(32, width);
        Put(36, height);
        return Send(kInitialise);
    }
    uint32_t Query(uint64_t picture) {
        Put(24, picture);
        return Send(kQuery);
    }

private:
    sim::Dx9Device& device_;
    HostHandle extension_ = 0;
    uint64_t encoder_ = 0;
    std::array<std::byte, 128> command_{};
};

TEST(SimpleEncoder, CodesPictureAfterPicture) {
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    Application application(dx9);
    EXPECT_EQ(application.Initialise(1920, 1088), kRefused);
    ASSERT_EQ(application.Initialise(1280, 720), 0u);
    constexpr uint32_t kSizePacket = 3, kVersionWord = 3;
    PacketList packets = PacketsOf(bed.journal.submissions);
    packets[kSizePacket][0].resize(13);
    EXPECT_EQ(packets[kSizePacket][0],
              (std::vector<uint32_t>{1280, 720, 0, 0, 0, 1280, 1280, 64, 0, 64, 0, 3, 0}));
    EXPECT_EQ(packets[1][0][kVersionWord], 12u);

    uint64_t picture = 0;
    application.Put(104, &picture);
    EXPECT_EQ(application.Send(kEncode), kRefused) << "without surfaces";
    std::vector<sim::SurfaceHandle> surfaces;
    for (int i = 0; i < 3; ++i) surfaces.push_back(dx9.CreateSurface({.width = 1280, .height = 720}));
    for (uint64_t expected = 1; expected < 4; ++expected) {
        EXPECT_EQ(application.Query(expected), kFailed) << "not there yet";
        EXPECT_EQ(application.Send(kEncode, surfaces), 0u);
        EXPECT_EQ(picture, expected);
        uint32_t status = kBusy;
        for (int i = 0; i < 100'000 && status == kBusy; ++i) status = application.Query(expected);
        EXPECT_EQ(status, 0u);
    }
    surfaces[2] = dx9.CreateSurface({.width = 64, .height = 64});
    EXPECT_EQ(application.Send(kEncode, surfaces), 0u) << "the engine knows the size of the third";
    std::swap(surfaces[1], surfaces[2]);
    EXPECT_EQ(application.Send(kEncode, surfaces), kFailed) << "smaller than the picture";
}

TEST(SimpleEncoder, KnowsItsVersionAndLimits) {
    sim::Testbed bed;
    Application application(bed.OpenDx9());
    application.Put(24, 0x30000u);
    EXPECT_EQ(application.Send(kVersion), 0u);
    application.Put(24, 0x30001u);
    EXPECT_EQ(application.Send(kVersion), kOther);
    std::array<uint32_t, 4> limits{};
    application.Put(24, &limits);
    EXPECT_EQ(application.Send(kLimits), 0u);
    EXPECT_EQ(limits, (std::array<uint32_t, 4>{0, 1920, 1080, 30}));
}

}  // namespace
}  // namespace mmd::simple_encoder_test
