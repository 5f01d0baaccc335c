#include "frontend/decode_device.h"

#include <gtest/gtest.h>
#include <thread>

#include "decode/decode_bed.h"
#include "support/plain_decoder.h"

namespace mmd::decode_device_test {
namespace {

/// A decode device that creates its decoder on a thread in the background. It returns from `Create` at once,
/// and its first picture waits for the decoder.
struct Stream : DecodeBed {
    /// `startupSyncFrames`: number of first pictures after which the device waits for the GPU.
    explicit Stream(uint32_t startupSyncFrames = 0) : DecodeBed({.startupSyncFrames = startupSyncFrames}) {
        EXPECT_EQ(CreateSurface(environment.device, target, 320, 240, SurfaceFormat::NV12,
                                {.heapType = HeapType::Visible}),
                  Status::Ok);
    }
    ~Stream() { device.Destroy(); }

    /// Decodes a picture with `PlainDecoder`, a simple decoder of the tests.
    Status Decode() {
        const PlainDecoder::Parameters parameters{.number = 1, .width = 320, .height = 240};
        const std::array<std::byte, 128> bitstream{};
        const auto slice = PlainDecoder::SliceOf(bitstream.size());
        const HostBuffer buffers[] = {
            {SurfaceFormat::PictureParamsData, std::as_bytes(std::span(&parameters, 1))},
            {SurfaceFormat::BitStreamData, bitstream},
            {SurfaceFormat::SliceControlData, slice}};
        DecodeSession& session = device.Session();
        session.SetRenderTarget(target.get());
        session.BeginFrame();
        const Status status = session.Execute(buffers);
        return status == Status::Ok ? device.EndFrame() : status;
    }

    /// `PlainDecoder` decodes nearly all codecs, so this one is as good as others.
    const DecodeStreamInfo info{.width = 320, .height = 240, .codec = CodecFlag::Mpeg4};
    OwnedSurface target;
    ThreadedDecodeDevice device{environment, PlainDecoder::Find};
};

TEST(BackgroundDecoderCreation, AppliesSettingsMadeBeforeTheDecoderIsReady) {
    for (const bool waits : {false, true}) {
        Stream stream;
        ASSERT_EQ(stream.device.Create(stream.info), Status::Ok);
        if (waits) stream.device.Session();                         // returns once the decoder is ready
        EXPECT_EQ(stream.device.SetMarkDecoded(true), Status::Ok);  // targets are marked as decoded video
        EXPECT_EQ(stream.device.SetHostNotify(true), Status::Ok);   // the host is told when one was written
        EXPECT_EQ(stream.device.Create(stream.info), Status::Failed) << "a second decoder";
        ASSERT_EQ(stream.Decode(), Status::Ok);
        EXPECT_TRUE(stream.target->NeedsCpuCopy()) << "set when the host is notified";
    }
}

TEST(BackgroundDecoderCreation, WaitsForTheGpuAfterTheFirstPicturesOnly) {
    constexpr int kWaitedFor = 2;
    Stream stream(kWaitedFor);
    ASSERT_EQ(stream.device.Create(stream.info), Status::Ok);
    for (int frame = 1; frame <= 3; ++frame) {
        // The host reports the target as busy three times. If the device doesn't wait, some of them are left.
        stream.bed.faults.Busy(DecodeBed::HandleOf(*stream.target), /*locks=*/3);
        ASSERT_EQ(stream.Decode(), Status::Ok);
        EXPECT_EQ(stream.bed.faults.TakeBusy(DecodeBed::HandleOf(*stream.target)), frame > kWaitedFor);
    }
}

/// The allocation fails on the thread in the background. The first picture then creates the decoder.
TEST(BackgroundDecoderCreation, RetriesWithTheFirstPictureAfterAnAllocationFails) {
    Stream stream;
    stream.bed.faults.FailAllocation(/*nth=*/1);
    ASSERT_EQ(stream.device.Create(stream.info), Status::Ok);
    EXPECT_EQ(stream.device.SetHostNotify(true), Status::Ok);
    EXPECT_EQ(stream.Decode(), Status::Ok);
    EXPECT_TRUE(stream.target->NeedsCpuCopy()) << "the host was notified";
}

TEST(BackgroundDecoderCreation, RetriesWithEachPictureUntilTheHostAgrees) {
    Stream stream;
    stream.bed.faults.Fail(sim::Callback::CreateResource, /*times=*/2);
    ASSERT_EQ(stream.device.Create(stream.info), Status::Ok) << "the background thread hasn't failed yet";
    EXPECT_EQ(stream.device.SetMarkDecoded(true), Status::Ok);
    // The host refuses the background thread, and then the first picture. The context of the failed decoder
    // must be destroyed on the application's thread, not in the background.
    EXPECT_EQ(stream.Decode(), Status::Failed);
    const sim::HostCall* const end = stream.bed.journal.Last(sim::Callback::DestroyContext);
    ASSERT_TRUE(end);
    EXPECT_EQ(end->thread, std::this_thread::get_id()) << "which may use the engine for another decoder";
    EXPECT_EQ(stream.Decode(), Status::Ok);
}

/// Each time, the thread in the background may be at another place of its work.
TEST(BackgroundDecoderCreation, CanBeDestroyedBeforeTheDecoderIsReady) {
    for (int i = 0; i < 20; ++i) {
        Stream stream;
        ASSERT_EQ(stream.device.Create(stream.info), Status::Ok);
    }
}

TEST(DecodePermission, IsGrantedUnlessTheDriverForbidsDecoding) {
    for (const bool forbidden : {false, true}) {
        sim::HostDescription description;
        description.decodeForbidden = forbidden;
        sim::Testbed bed(description);
        GpuDevice& device = *bed.OpenDx9().Library();
        EXPECT_EQ(ForbidsDecoding(device), forbidden);
        bed.faults.Fail(sim::Callback::Escape);
        EXPECT_FALSE(ForbidsDecoding(device)) << "the driver doesn't answer";
    }
}

}  // namespace
}  // namespace mmd::decode_device_test
