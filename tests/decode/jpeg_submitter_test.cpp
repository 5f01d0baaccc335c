#include <gtest/gtest.h>
#include <vector>

#include "decode/decode_bed.h"
#include "decode/decode_message.h"
#include "decode/decode_submission.h"
#include "decode/jpeg_decode_submitter.h"
#include "simulator/gpu/engines/test_picture.h"

namespace mmd {
namespace {

using enum DecodeFeature;
using sim::TestPicture;

/// A GPU with an engine for JPEG, and a stream for it.
struct JpegStream : DecodeBed {
    explicit JpegStream(const sim::Chip& chip, DecodeFeatures features = {ItemMessage, SecondEngine},
                        const DecodeConfig& settings = {})
        : DecodeBed({.features = features}, settings, {.chip = chip}) {
        using Field = DecodeMessage::Field;
        submission[DecodeBuffer::Message] = Make(message, SurfaceFormat::X8, 1024, 1);
        submission[DecodeBuffer::Bitstream] = Make(bitstream, SurfaceFormat::X8, 1024, 1);
        submission[DecodeBuffer::Target] = Make(target, SurfaceFormat::NV12, 320, 240);
        submission.bitstreamOffset = 256;

        const SurfaceView& planes = *target->GetPlane(PlaneRole::Frame);
        DecodeMessage picture(DecodeMessage::Form::Items, EngineCodec::MotionJpeg, {});
        picture.Set(Field::BitstreamBytes, static_cast<uint32_t>(image.size()));
        picture.Set(Field::LumaPitch, planes.GetPlaneResource(0)->pitch);
        picture.Set(Field::ChromaPitch, planes.GetPlaneResource(1)->pitch);
        picture.Set(Field::ChromaOffset, static_cast<uint32_t>(planes.GetPlaneResource(1)->offset));
        Fill(*message, 0, picture.Bytes());
        Fill(*bitstream, submission.bitstreamOffset, image);
    }

    VideoSurface* Make(OwnedSurface& surface, SurfaceFormat format, uint32_t width, uint32_t height) const {
        EXPECT_EQ(CreateSurface(environment.device, surface, width, height, format,
                                {.heapType = HeapType::Visible}),
                  Status::Ok);
        return surface.get();
    }
    static void Fill(VideoSurface& surface, size_t start, std::span<const std::byte> data) {
        ASSERT_EQ(surface.Lock(0), Status::Ok);
        std::ranges::copy(data, surface.MainPlane()->cpuAddress + start);
        surface.Unlock();
    }
    Status Submit() { return submitter.Submit(submission, true); }
    /// What the engine has drawn in place of an image that it cannot read, as wide as the rows allow.
    TestPicture Result() {
        const uint32_t pitch = target->MainPlane()->pitch;
        return TestPicture::Read(dx9.View(HandleOf(*target)).bytes, pitch, pitch);
    }

    const std::vector<std::byte> image = std::vector<std::byte>(400, std::byte{0x33});
    const TestPicture expected{static_cast<uint8_t>(EngineCodec::MotionJpeg), 0, sim::Crc32(image)};
    OwnedSurface message, bitstream, target;
    DecodeSubmission submission;
    JpegDecodeSubmitter submitter{environment};
};

TEST(JpegDecodeSubmitter, DecodesOnEveryEngine) {
    const std::pair<sim::Chip, DecodeFeatures> kGpus[] = {
        {sim::kChip141, {}},
        {sim::kChip142, {ItemMessage, SecondEngine}},
        {sim::ChipFor(142, 145), {ItemMessage, SecondEngine}},
        {sim::kChip143, {ItemMessage, SecondEngine}},
        {sim::kChip146, {ItemMessage, SecondEngine}},
    };
    for (const auto& [chip, features] : kGpus) {
        SCOPED_TRACE(chip.family);
        JpegStream stream(chip, features);
        uint32_t handle = 0;
        ASSERT_EQ(stream.submitter.Init(handle), Status::Ok);
        EXPECT_EQ(stream.submitter.Submit(stream.submission, false), Status::Ok) << "no picture";
        EXPECT_TRUE(stream.bed.journal.submissions.empty());
        stream.submitter.SetMarkDecoded(true);
        EXPECT_EQ(stream.Submit(), Status::Ok);
        EXPECT_EQ(stream.Result(), stream.expected);
        EXPECT_EQ(stream.target->Blobs().Blob(0)[0], std::byte{1});
        stream.submitter.Release();
    }
}

TEST(JpegDecodeSubmitter, RefusesWhatTheEngineCannotTake) {
    JpegStream stream(sim::kChip143);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "no stream";
    uint32_t handle = 0;
    ASSERT_EQ(stream.submitter.Init(handle), Status::Ok);
    ASSERT_EQ(stream.target->Lock(0), Status::Ok);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the CPU has the target";
    stream.target->Unlock();
    ASSERT_EQ(stream.message->Lock(0), Status::Ok);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the CPU has the message";
    stream.message->Unlock();
    stream.bed.faults.Fail(sim::Callback::AcquireCommandBuffer);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "no room for commands";
    EXPECT_TRUE(stream.bed.journal.submissions.empty());
    EXPECT_EQ(stream.Submit(), Status::Ok);
    stream.submission[DecodeBuffer::Message] = nullptr;
    EXPECT_EQ(stream.Submit(), Status::Failed);
    stream.submitter.Release();
}

TEST(JpegDecodeSubmitter, StreamsOfADeviceShareTheEngine) {
    JpegStream stream(sim::kChip143);
    JpegDecodeSubmitter other(stream.environment);
    uint32_t handle = 0;
    ASSERT_EQ(other.Init(handle), Status::Ok);
    ASSERT_EQ(stream.submitter.Init(handle), Status::Ok);
    other.Release();
    EXPECT_EQ(stream.Submit(), Status::Ok);
    EXPECT_EQ(stream.Result(), stream.expected);
    stream.submitter.Release();
}

}  // namespace
}  // namespace mmd
