/*
 * Runs a JPEG submitter against a simulated GPU and checks what reaches the engine. A fixture
 * fills a message and a bitstream buffer, submits them, and reads back the picture that the engine
 * drew in the target. That picture carries a checksum of the image, so a comparison shows whether
 * the engine read the right bytes. A stream must be opened with `Init` before pictures can be
 * submitted. The failure cases also look at the simulator's journal, to prove that no work was
 * sent.
 */
#include <gtest/gtest.h>
#include <vector>

#include "decode/codecs/jpeg_decode_submitter.h"
#include "decode/decode_message.h"
#include "decode/decode_target.h"
#include "decode/submission_bed.h"
#include "simulator/gpu/engines/test_picture.h"

namespace mmd::jpeg_submitter_test {
namespace {

using sim::TestPicture;

/// A stream for the GPU's JPEG engine. The submission has an image of 400 bytes.
struct JpegStream : SubmissionBed {
    explicit JpegStream(const sim::Chip& chip) : SubmissionBed({.chip = chip}) {
        using Field = DecodeMessage::Field;
        AddBytes(DecodeBuffer::Message);
        AddBytes(DecodeBuffer::Bitstream);
        submission.bitstreamOffset = 256;  // the image needn't be at the start of its buffer
        DecodeMessage picture(DecodeMessage::Form::Items, EngineCodec::MotionJpeg, {});
        picture.Set(Field::BitstreamBytes, static_cast<uint32_t>(image.size()));
        WriteTargetDescription(environment, target, /*omitsOneValue=*/false, picture);
        Fill(DecodeBuffer::Message, picture.Bytes());
        // The image takes up bytes 256 to 655 of the buffer. A submitter that ignored the offset
        // would make the engine read other bytes, and the checksum in the result would differ.
        Fill(DecodeBuffer::Bitstream, image, submission.bitstreamOffset);
    }
    // This body runs before the members and the base are destroyed, so the environment and the
    // target still exist during the release.
    ~JpegStream() { submitter.Release(); }

    Status Submit() { return submitter.Submit(submission, /*isPicture=*/true); }
    /// The engine draws a test picture in place of an image that it can't read. Returns this picture, which
    /// is as wide as the pitch.
    TestPicture Result() {
        const uint32_t pitch = target.MainPlane()->pitch;
        return TestPicture::Read(Look(target), pitch, pitch);
    }

    // The order of these members matters: `expected` computes its checksum from `image`, which
    // must therefore be initialised first.
    const std::vector<std::byte> image = std::vector<std::byte>(400, std::byte{0x33});
    const TestPicture expected{static_cast<uint8_t>(EngineCodec::MotionJpeg), 0, sim::Crc32(image)};
    VideoSurface& target = AddPicture(DecodeBuffer::Target);
    JpegDecodeSubmitter submitter{environment};
};

TEST(JpegDecodeSubmitter, DecodesImagesOnEachGpuWithAJpegEngine) {
    for (const sim::Chip& chip :
         {sim::kChip141, sim::kChip142, sim::ChipFor(142, 145), sim::kChip143, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        // Each chip gets a new stream, so the journal starts empty and the check for no
        // submissions holds on every pass.
        JpegStream stream(chip);
        uint32_t handle = 0;
        ASSERT_EQ(stream.submitter.Init(handle), Status::Ok);
        constexpr bool kIsPicture = true;
        EXPECT_EQ(stream.submitter.Submit(stream.submission, !kIsPicture), Status::Ok);
        EXPECT_TRUE(stream.bed.journal.submissions.empty())
            << "this engine needs no messages to open a stream";
        // This must come before the picture's submission, whose effect on the first byte of the
        // target's blob is checked below.
        stream.submitter.SetMarkDecoded(true);
        EXPECT_EQ(stream.Submit(), Status::Ok);
        EXPECT_EQ(stream.Result(), stream.expected);
        EXPECT_EQ(stream.target.Blobs().Blob(0)[0], std::byte{1}) << "the target isn't marked as decoded";
    }
}

TEST(JpegDecodeSubmitter, SendsNothingToTheGpuIfASubmissionFails) {
    JpegStream stream(sim::kChip143);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the stream isn't open";
    uint32_t handle = 0;
    ASSERT_EQ(stream.submitter.Init(handle), Status::Ok);
    ASSERT_EQ(stream.target.Lock(0), Status::Ok);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the CPU has locked the target";
    // Each obstacle is removed before the next one is set up, so that every failure has a single
    // cause.
    stream.target.Unlock();
    VideoSurface& message = *stream.submission[DecodeBuffer::Message];
    ASSERT_EQ(message.Lock(0), Status::Ok);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the CPU has locked the message";
    message.Unlock();
    stream.bed.faults.Fail(sim::Callback::AcquireCommandBuffer);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the host has no command buffer";
    // This check has to precede the next submission, which succeeds. That success also shows that
    // the injected fault affected one attempt, and that the failures left the stream usable.
    EXPECT_TRUE(stream.bed.journal.submissions.empty());
    EXPECT_EQ(stream.Submit(), Status::Ok);
    stream.submission[DecodeBuffer::Message] = nullptr;
    EXPECT_EQ(stream.Submit(), Status::Failed) << "there is no message";
}

TEST(JpegDecodeSubmitter, RefusesInvalidRequestsForCpuReadableCopies) {
    JpegStream stream(sim::kChip143);
    uint32_t handle = 0, pitch = 0;
    ASSERT_EQ(stream.submitter.Init(handle), Status::Ok);
    const auto configure = [&](const Submitter::IntermediateRequest& request) {
        return stream.submitter.ConfigureIntermediateSurfaces(request, pitch);
    };
    constexpr uint32_t kScaled = 3;  // any mode but 0 requests copies of the given size
    EXPECT_EQ(configure({.scalingMode = kScaled, .height = 64}), Status::Failed) << "no width";
    EXPECT_EQ(configure({}), Status::Ok);
    EXPECT_EQ(stream.submitter.ResizeIntermediateSurfaces(64, 64), Status::Ok);
    EXPECT_EQ(stream.submitter.SetExternalTarget(true), Status::Ok);
    // The same request succeeded above, so the external target is what makes it fail here.
    EXPECT_EQ(configure({}), Status::Failed) << "external targets have no copies";
}

TEST(JpegDecodeSubmitter, KeepsDecodingAfterAnotherStreamCloses) {
    JpegStream stream(sim::kChip143);
    JpegDecodeSubmitter other(stream.environment);
    uint32_t handle = 0;
    // Both streams use one environment, and the other one opens first. Its release must not take
    // away anything that the remaining stream still needs.
    ASSERT_EQ(other.Init(handle), Status::Ok);
    ASSERT_EQ(stream.submitter.Init(handle), Status::Ok);
    other.Release();
    EXPECT_EQ(stream.Submit(), Status::Ok);
    EXPECT_EQ(stream.Result(), stream.expected);
}

}  // namespace
}  // namespace mmd::jpeg_submitter_test
