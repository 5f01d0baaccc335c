#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <vector>

#include "decode/decode_message.h"
#include "decode/decode_submitter.h"
#include "decode/decode_target.h"
#include "decode/submission_bed.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/gpu/engines/video_engine.h"
#include "support/failing_heap.h"

namespace mmd::submitter_test {
namespace {

using enum DecodeFeature;
using sim::Callback;
using sim::EngineBuffer;
using sim::TestPicture;

/// GPUs that differ in their decode engines or in how these are controlled.
constexpr sim::Chip kChips[] = {
    sim::kChip110, sim::kChip120, sim::kChip125, sim::ChipFor(130, 0),   sim::kChip130, sim::kChip135,
    sim::kChip141, sim::kChip142, sim::kChip143, sim::ChipFor(142, 145), sim::kChip146, sim::ChipFor(143, 50),
};

/// A stream of the decode engine, and a submission with a picture for it.
struct Stream : SubmissionBed {
    explicit Stream(const sim::Chip& chip = sim::kChip130, const DecodeConfig& settings = {})
        : SubmissionBed({.chip = chip}, settings) {
        for (const DecodeBuffer buffer :
             {DecodeBuffer::Message, DecodeBuffer::Bitstream, DecodeBuffer::Feedback}) {
            AddBytes(buffer);
        }
        AddPicture(DecodeBuffer::Target);
    }
    ~Stream() { submitter.Release(); }

    VideoSurface& Target() { return *submission[DecodeBuffer::Target]; }
    Status Submit() { return submitter.Submit(submission, /*isPicture=*/true); }

    /// Opens the stream of the engine.
    Status Open() {
        uint32_t handle = 0;
        if (const Status status = submitter.Init(handle); status != Status::Ok) return status;
        message.SetStreamHandle(handle);
        std::vector<std::byte> create(message.BufferBytes());
        message.WriteCreate(create, {.codec = EngineCodec::Vc1, .width = kWidth, .height = kHeight});
        Fill(DecodeBuffer::Message, create);
        DecodeSubmission opening;
        opening[DecodeBuffer::Message] = submission[DecodeBuffer::Message];
        return submitter.Submit(opening, /*isPicture=*/false);
    }
    /// Fills the submission's buffers for a picture.
    void PreparePicture(uint32_t number, std::span<const std::byte> bitstream = {}) {
        using Field = DecodeMessage::Field;
        message.Set(Field::FeedbackNumber, number);
        message.Set(Field::Codec, static_cast<uint32_t>(EngineCodec::Vc1));
        message.Set(Field::Width, kWidth);
        message.Set(Field::Height, kHeight);
        message.Set(Field::BitstreamBytes, static_cast<uint32_t>(bitstream.size()));
        WriteTargetDescription(environment, Target(), /*omitsOneValue=*/false, message);
        Fill(DecodeBuffer::Message, message.Bytes());
        Fill(DecodeBuffer::Bitstream, bitstream);
        constexpr std::array<uint32_t, 512> kFeedback{2048};  // begins with its size in bytes
        Fill(DecodeBuffer::Feedback, std::as_bytes(std::span(kFeedback)));
    }

    const bool hasItems = environment.caps.Has(ItemMessage);
    DecodeMessage message{hasItems ? DecodeMessage::Form::Items : DecodeMessage::Form::Block,
                          EngineCodec::Vc1,
                          {DecodeMessage::Record::Picture}};
    DecodeSubmitter submitter{environment};
};

/// Replaces the engine, and records the buffers that it gets.
class Listener : public sim::VideoEngine {
public:
    explicit Listener(std::map<uint32_t, uint64_t>& addresses) : addresses_(addresses) {}
    void Run(sim::Work& work) override {
        addresses_.clear();
        for (const EngineBuffer& buffer : ReadDecodeJob(work)) addresses_[buffer.use] = buffer.address;
    }

private:
    std::map<uint32_t, uint64_t>& addresses_;
};

class DecodeSubmitterOnEachGpu : public testing::TestWithParam<sim::Chip> {};

TEST_P(DecodeSubmitterOnEachGpu, DecodesPictures) {
    Stream stream(GetParam());
    ASSERT_EQ(stream.Open(), Status::Ok);
    const std::vector<std::byte> bitstream(300, std::byte{0x5A});
    stream.PreparePicture(77, bitstream);
    ASSERT_EQ(stream.Submit(), Status::Ok);

    const auto feedback = stream.Look(*stream.submission[DecodeBuffer::Feedback]);
    constexpr size_t kPictureNumber = 4;  // offset in the feedback buffer
    EXPECT_EQ(sim::ReadU32(feedback, kPictureNumber), 77u);
    // The engine draws a test picture, which has the codec, the picture's number and a checksum of the
    // bitstream.
    const TestPicture expected{static_cast<uint8_t>(EngineCodec::Vc1), 77, sim::Crc32(bitstream)};
    const uint32_t pitch = stream.Target().MainPlane()->pitch;
    EXPECT_EQ(TestPicture::Read(stream.Look(stream.Target()), pitch, Stream::kWidth), expected);
}

TEST_P(DecodeSubmitterOnEachGpu, PassesTheAddressOfEachBufferToTheGpu) {
    constexpr uint32_t kDeblocking = 515, kExternal = 1027;
    // The engine's number for each use of a buffer.
    constexpr std::pair<uint32_t, DecodeBuffer> kUses[] = {
        {0, DecodeBuffer::Message},
        {1, DecodeBuffer::Reference},
        {2, DecodeBuffer::Target},
        {3, DecodeBuffer::Feedback},
        {4, DecodeBuffer::Probabilities},
        {5, DecodeBuffer::Aux},
        {256, DecodeBuffer::Bitstream},
        {512, DecodeBuffer::PictureParameters},
        {513, DecodeBuffer::MacroblockControl},
        {514, DecodeBuffer::Residual},
        {kDeblocking, DecodeBuffer::Deblocking},
        {516, DecodeBuffer::Matrices},
        {517, DecodeBuffer::ScaledTarget},
        {518, DecodeBuffer::Work},
        {1025, DecodeBuffer::ScalerCoefficients},
        {kExternal, DecodeBuffer::External},
    };
    Stream stream(GetParam());
    std::map<uint32_t, uint64_t> found, expected;
    stream.bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<Listener>(found));
    ASSERT_EQ(stream.Open(), Status::Ok);
    for (const auto& [use, buffer] : kUses) {
        expected[use] = stream.AddPicture(buffer).MainPlane()->GetGpuAddress();
    }
    // The data may begin after the start of two of the buffers.
    stream.submission.bitstreamOffset = 0x140;
    stream.submission.externalOffset = 0x80;
    expected[EngineBuffer::Bitstream] += 0x140;
    expected[kExternal] += 0x80;
    OwnedSurface reference;
    ASSERT_EQ(CreateSurface(stream.device, reference, 64, 64, SurfaceFormat::NV12,
                            PictureRequest(/*isProtected=*/false)),
              Status::Ok);
    stream.submission.internalTargets[0] = reference.get();

    // The engine must get the addresses of all buffers, apart from what differs between GPUs.
    ASSERT_EQ(stream.Submit(), Status::Ok);
    const DecodeCaps& caps = stream.environment.caps;
    if (caps.Has(BufferTable)) expected.erase(kDeblocking);  // the table of buffers has no entry for this one
    // GPUs with this feature also get the surface of the reference picture.
    const size_t allocations = expected.size() + caps.Has(ArrayOfTextures);
    if (caps.Has(EndsJobs)) expected[EngineBuffer::EndOfJob] = 0;
    EXPECT_EQ(found, expected);

    const sim::SentWork& work = stream.bed.journal.submissions.back();
    EXPECT_EQ(work.references.size(), allocations) << "the host must know which surfaces the job uses";
    if (caps.GetCommandAlignment() != 0 && !caps.Has(BufferTable)) {
        EXPECT_EQ(work.dwords.size() % caps.GetCommandAlignment(), 0u);
    }
}

INSTANTIATE_TEST_SUITE_P(, DecodeSubmitterOnEachGpu, testing::ValuesIn(kChips), [](const auto& gpu) {
    return std::to_string(gpu.param.family) + "r" + std::to_string(gpu.param.revision);
});

TEST(DecodeSubmitter, SendsNothingToTheGpuIfASubmissionFails) {
    Stream stream;
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the stream isn't open";
    ASSERT_EQ(stream.Open(), Status::Ok);
    stream.PreparePicture(1);
    const size_t sent = stream.bed.journal.submissions.size();

    VideoSurface& target = stream.Target();
    ASSERT_EQ(target.Lock(0), Status::Ok);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the CPU has locked the target";
    target.Unlock();
    stream.bed.faults.Fail(Callback::AcquireCommandBuffer);
    EXPECT_EQ(stream.Submit(), Status::Failed) << "the host has no command buffer";
    EXPECT_EQ(stream.bed.journal.submissions.size(), sent);
    EXPECT_EQ(stream.Submit(), Status::Ok);
}

/// Each target has a record for other parts of the library, whose first bytes say whether a decoder has
/// written the target, and whether it is external.
TEST(DecodeSubmitter, MarksTargetsAsDecodedOrExternal) {
    Stream stream;
    EXPECT_EQ(stream.submitter.SetExternalTarget(true), Status::Failed) << "the stream isn't open";
    ASSERT_EQ(stream.Open(), Status::Ok);
    VideoSurface& target = stream.Target();
    std::array<std::byte, 24> record;
    record.fill(std::byte{9});
    target.Blobs().SetBlob(0, record);
    // Submits a picture. Fails if the first two bytes of the record aren't `decoded` and `external`, or if
    // the CPU's access to the target isn't as expected.
    const auto submitAndExpect = [&](int decoded, int external, bool accessible) {
        stream.PreparePicture(1);
        ASSERT_EQ(stream.Submit(), Status::Ok);
        record[0] = std::byte(decoded);
        record[1] = std::byte(external);
        EXPECT_TRUE(std::ranges::equal(target.Blobs().Blob(0), record));
        EXPECT_EQ(target.NeedsCpuCopy(), accessible);
    };
    // Without a request, the first byte keeps its old value (9).
    submitAndExpect(/*decoded=*/9, /*external=*/0, /*accessible=*/false);
    stream.submitter.SetMarkDecoded(true);
    stream.submitter.SetHostNotify(true);
    submitAndExpect(/*decoded=*/1, /*external=*/0, /*accessible=*/true);
    // The request to mark targets as decoded doesn't apply to external ones.
    ASSERT_EQ(stream.submitter.SetExternalTarget(true), Status::Ok);
    submitAndExpect(/*decoded=*/0, /*external=*/1, /*accessible=*/false);
}

TEST(DecodeSubmitter, SendsNoCommandsWhenASettingSwitchesThemOff) {
    Stream stream(sim::kChip130, {.tossPoints = DecodeConfig::kSendCommands});
    ASSERT_EQ(stream.Open(), Status::Ok);
    stream.PreparePicture(1);
    stream.submitter.SetMarkDecoded(true);
    EXPECT_EQ(stream.Submit(), Status::Ok);
    EXPECT_TRUE(stream.bed.journal.submissions.empty());
    EXPECT_EQ(stream.Target().Blobs().Blob(0)[0], std::byte{1});
}

TEST(DecodeSubmitter, SubmitsPicturesWithoutHeapAllocations) {
    Stream stream;
    ASSERT_EQ(stream.Open(), Status::Ok);
    stream.PreparePicture(1);
    ASSERT_EQ(stream.Submit(), Status::Ok);
    stream.PreparePicture(2);
    const size_t before = CountedAllocations();
    ASSERT_EQ(stream.Submit(), Status::Ok);
    EXPECT_EQ(CountedAllocations(), before);
}

}  // namespace
}  // namespace mmd::submitter_test
