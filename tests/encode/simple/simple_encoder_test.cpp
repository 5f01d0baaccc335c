#include <array>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

#include "encode/framework/client_record.h"
#include "simulator/host/testbed.h"
#include "simulator/player/encoder_channel.h"
#include "support/packet_list.h"

// The simulated GPU runs work at once. From `gpu.Hold()` to `gpu.Release()` it is busy, and runs only what
// the library waits for.

namespace mmd::simple_encoder_test {
namespace {

enum Command : uint32_t { kVersion = 100, kCreate, kDestroy, kLimits, kInitialize, kEncode, kQuery };
enum Status : uint32_t {
    kFailed = 0x80000001,
    kRefused = 0x80000003,
    kBusy = 0x80000005,
    kOther = 0x8000000A
};
// Byte offsets in the record of a command. The same places have other meanings in different commands.
enum Field : size_t {
    kNumber = 0,
    kEncoder = 8,
    kStatus = 16,
    kArgument = 24,  ///< version, limits, new encoder, or picture whose state is queried
    kWidth = 32,
    kHeight = 36,
    kPictureNumber = 104,  ///< address that the number of a new picture is written to
};

/// An application that uses the encoder interface without settings. The engine encodes each picture from
/// three surfaces: the input, the reconstructed picture and the reference.
class Application {
public:
    /// Opens the encoder on a device of either host.
    template <typename Device>
    explicit Application(Device& device) : channel_(device, kSimple) {
        EXPECT_EQ(Send(kCreate), 0u);
        encoder_ = Get<uint64_t>(kArgument);
    }

    /// Sends the command with the values that were put into its record. Returns its status.
    uint32_t Send(Command number, const std::vector<sim::SurfaceHandle>& surfaces = {}) {
        Put(kNumber, number);
        Put(kEncoder, encoder_);
        channel_.Send(command_.data(), surfaces);
        return Get<uint32_t>(kStatus);
    }
    template <typename T>
    void Put(size_t offset, const T& value) {
        ClientRecord(command_.data()).Put(offset, value);
    }
    template <typename T>
    T Get(size_t offset) {
        return ClientRecord(command_.data()).Get<T>(offset);
    }
    uint32_t Initialize(uint32_t width, uint32_t height) {
        Put(kWidth, width);
        Put(kHeight, height);
        return Send(kInitialize);
    }
    /// Asks whether a picture is encoded: 0, or `kBusy`.
    uint32_t Query(uint64_t picture) {
        Put(kArgument, picture);
        return Send(kQuery);
    }

private:
    static constexpr uint32_t kSimple = 104;  // the interface's number
    const sim::EncoderChannel channel_;
    uint64_t encoder_ = 0;
    std::array<std::byte, 128> command_{};
};

/// Encodes three pictures, and then passes surfaces that the engine can't read.
template <typename Device>
void EncodePictures(sim::Testbed& bed, Device& device) {
    Application application(device);
    EXPECT_EQ(application.Initialize(1920, 1088), kRefused) << "more than 1080 rows";
    ASSERT_EQ(application.Initialize(1280, 720), 0u);
    // The engine gets the size, at the indices 5 and 6 the pitches of its own pictures, and constants after
    // that.
    constexpr uint32_t kSessionPacket = 1, kSizePacket = 3, kVersionWord = 3;
    PacketList packets = PacketsOf(bed.journal.submissions);
    packets[kSizePacket][0].resize(13);  // the rest of the packet isn't checked here
    EXPECT_EQ(packets[kSizePacket][0],
              (std::vector<uint32_t>{1280, 720, 0, 0, 0, 1280, 1280, 64, 0, 64, 0, 3, 0}));
    EXPECT_EQ(packets[kSessionPacket][0][kVersionWord], 12u) << "the version of the packets";

    // Encode three pictures. They are numbered from 1 on.
    uint64_t picture = 0;
    application.Put(kPictureNumber, &picture);
    EXPECT_EQ(application.Send(kEncode), kRefused) << "without surfaces";
    std::vector<sim::SurfaceHandle> surfaces;
    for (int i = 0; i < 3; ++i) surfaces.push_back(device.CreateSurface({.width = 1280, .height = 720}));
    for (uint64_t expected = 1; expected < 4; ++expected) {
        EXPECT_EQ(application.Query(expected), kFailed) << "the picture doesn't exist yet";
        EXPECT_EQ(application.Send(kEncode, surfaces), 0u);
        EXPECT_EQ(picture, expected);
        uint32_t status = kBusy;
        for (int i = 0; i < 100'000 && status == kBusy; ++i) status = application.Query(expected);
        EXPECT_EQ(status, 0u);
    }
    // Surfaces: 0 is the input, 1 gets the reconstructed picture, 2 is the reference.
    surfaces[2] = device.CreateSurface({.width = 64, .height = 64});
    EXPECT_EQ(application.Send(kEncode, surfaces), 0u) << "the reference may be smaller";
    for (sim::SurfaceHandle& surface : surfaces) {
        const sim::SurfaceHandle linear =
            std::exchange(surface, device.CreateSurface({.width = 1280, .height = 720, .tiling = 4}));
        EXPECT_EQ(application.Send(kEncode, surfaces), kFailed) << "a tiled surface";
        surface = linear;
    }
    std::swap(surfaces[1], surfaces[2]);
    EXPECT_EQ(application.Send(kEncode, surfaces), kFailed) << "the reconstructed picture doesn't fit";
}

TEST(SimpleEncoder, EncodesPicturesAndRefusesUnsuitableSurfaces) {
    sim::Testbed dx9, dx11;
    EncodePictures(dx9, dx9.OpenDx9());
    EncodePictures(dx11, dx11.OpenDx11());
}

/// An application that asks for a picture that the engine never got would otherwise wait for ever.
TEST(SimpleEncoder, ReportsPicturesDroppedByTheHostAsFailed) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    Application application(device);
    ASSERT_EQ(application.Initialize(320, 240), 0u);
    uint64_t picture = 0;
    application.Put(kPictureNumber, &picture);
    const std::vector surfaces(3, device.CreateSurface({.width = 320, .height = 240}));
    for (const bool isDropped : {true, false}) {  // the first picture is dropped, the second one isn't
        if (isDropped) bed.faults.Fail(sim::Callback::CommitCommandBuffer);
        bed.gpu.Hold();
        EXPECT_EQ(application.Send(kEncode, surfaces), 0u);
        EXPECT_EQ(application.Query(picture), isDropped ? kFailed : kBusy);
        bed.gpu.Release();
        EXPECT_EQ(application.Query(picture), isDropped ? kFailed : 0u);
    }
    EXPECT_EQ(application.Query(1), kFailed) << "a later picture must not hide the loss of the first";
}

/// Beside the 32 KiB of commands, a submission may have 128 references to memory.
TEST(SimpleEncoder, RequestsACommandBufferOf32KilobytesFromTheHost) {
    sim::Testbed bed;
    const Application application(bed.OpenDx11());
    const auto* const call = bed.journal.Last(sim::Callback::DxxCreateContext);
    ASSERT_TRUE(call);
    const auto request = call->Record<DxxContextRequest>();
    EXPECT_EQ(request.commandSize, 32768u);
    EXPECT_EQ(request.allocationCount, 128u);
}

/// Applications ask for both before they create an encoder.
TEST(SimpleEncoder, ReportsItsVersionAndTheLargestPictures) {
    sim::Testbed bed;
    Application application(bed.OpenDx9());
    // Version 3.0 is accepted, 3.1 isn't.
    application.Put(kArgument, 0x30000u);
    EXPECT_EQ(application.Send(kVersion), 0u);
    application.Put(kArgument, 0x30001u);
    EXPECT_EQ(application.Send(kVersion), kOther);
    std::array<uint32_t, 4> limits{};
    application.Put(kArgument, &limits);
    EXPECT_EQ(application.Send(kLimits), 0u);
    EXPECT_EQ(limits, (std::array<uint32_t, 4>{0, 1920, 1080, 30}))
        << "after a reserved value: width, height, pictures per second";
}

}  // namespace
}  // namespace mmd::simple_encoder_test
