#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <vector>

#include "decode/decode_bed.h"
#include "decode/decode_message.h"
#include "decode/decode_submitter.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/gpu/engines/video_engine.h"
#include "support/failing_heap.h"

namespace mmd {
namespace {

using enum DecodeFeature;
using sim::Callback;
using sim::EngineBuffer;
using sim::TestPicture;

/// A GPU, and how its engine is driven.
struct Gpu {
    sim::Chip chip;
    DecodeFeatures features{};
    uint32_t commandAlignment = 16;
};

constexpr DecodeFeatures kNewEngine{ItemMessage, SecondEngine};
const Gpu kGpus[] = {
    {sim::kChip110, {EndsJobs}, 0},
    {sim::kChip120, {EndsJobs}, 0},
    {sim::kChip125, {EndsJobs}, 0},
    {sim::kChip130},
    {sim::kChip135},
    {sim::kChip141},
    {sim::kChip142, kNewEngine},
    {sim::ChipFor(142, 145), {ItemMessage, SecondEngine, ShortPrefix}},
    {sim::kChip143, {ItemMessage, SecondEngine, ShortPrefix}},
    {sim::ChipFor(143, 50), {ItemMessage, SecondEngine, ShortPrefix, BufferTable, ArrayOfTextures}},
    {sim::kChip146, {ItemMessage, SecondEngine, ShortPrefix, BufferTable, ArrayOfTextures}},
};

/// A stream of made-up pictures.
struct Stream : DecodeBed {
    static constexpr uint32_t kWidth = 320, kHeight = 240;

    explicit Stream(const Gpu& gpu = {sim::kChip130}, const DecodeConfig& settings = {})
        : DecodeBed({.features = gpu.features, .commandAlignment = gpu.commandAlignment}, settings,
                    {.chip = gpu.chip}),
          message(gpu.features.Has(ItemMessage) ? DecodeMessage::Form::Items : DecodeMessage::Form::Block,
                  EngineCodec::Mpeg4, {DecodeMessage::Record::Picture}) {
        for (const DecodeBuffer buffer :
             {DecodeBuffer::Message, DecodeBuffer::Bitstream, DecodeBuffer::Feedback}) {
            Add(buffer, SurfaceFormat::X8, 1024, 8);
        }
    }
    ~Stream() { submitter.Release(); }

    VideoSurface& Add(DecodeBuffer role, SurfaceFormat format = SurfaceFormat::NV12, uint32_t width = kWidth,
                      uint32_t height = kHeight) {
        OwnedSurface& surface = surfaces[static_cast<size_t>(role)];
        EXPECT_EQ(CreateSurface(environment.device, surface, width, height, format,
                                {.heapType = HeapType::Visible}),
                  Status::Ok);
        submission[role] = surface.get();
        return *surface;
    }
    static void Fill(VideoSurface& buffer, std::span<const std::byte> data) {
        ASSERT_EQ(buffer.Lock(0), Status::Ok);
        std::ranges::copy(data, buffer.MainPlane()->cpuAddress);
        buffer.Unlock();
    }
    std::span<const std::byte> Look(const VideoSurface& surface) { return dx9.View(HandleOf(surface)).bytes; }

    /// Opens the engine's stream.
    Status Open() {
        uint32_t handle = 0;
        if (const Status status = submitter.Init(handle); status != Status::Ok) return status;
        message.SetStreamHandle(handle);
        std::vector<std::byte> create(message.BufferBytes());
        message.WriteCreate(create, {.codec = EngineCodec::Mpeg4, .width = kWidth, .height = kHeight});
        Fill(*submission[DecodeBuffer::Message], create);
        DecodeSubmission opening;
        opening[DecodeBuffer::Message] = submission[DecodeBuffer::Message];
        return submitter.Submit(opening, false);
    }
    void PreparePicture(uint32_t number, std::span<const std::byte> bitstream) {
        using Field = DecodeMessage::Field;
        const VideoSurface& target = Add(DecodeBuffer::Target);
        const SurfaceView& planes = *submission[DecodeBuffer::Target]->GetPlane(PlaneRole::Frame);
        message.Set(Field::FeedbackNumber, number);
        message.Set(Field::Codec, static_cast<uint32_t>(EngineCodec::Mpeg4));
        message.Set(Field::Width, target.GetWidth());
        message.Set(Field::Height, target.GetHeight());
        message.Set(Field::BitstreamBytes, static_cast<uint32_t>(bitstream.size()));
        message.Set(Field::LumaPitch, planes.GetPlaneResource(0)->pitch);
        message.Set(Field::ChromaPitch, planes.GetPlaneResource(1)->pitch);
        message.Set(Field::ChromaOffset, static_cast<uint32_t>(planes.GetPlaneResource(1)->offset));
        Fill(*submission[DecodeBuffer::Message], message.Bytes());
        Fill(*submission[DecodeBuffer::Bitstream], bitstream);
        constexpr uint32_t kFeedbackBytes = 2048;
        Fill(*submission[DecodeBuffer::Feedback], std::as_bytes(std::span(&kFeedbackBytes, 1)));
    }

    std::array<OwnedSurface, kDecodeBufferCount> surfaces;
    DecodeSubmission submission;
    DecodeMessage message;
    DecodeSubmitter submitter{environment};
};

/// In the place of the engine: notes what it is given.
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

class EveryGpu : public testing::TestWithParam<Gpu> {};

TEST_P(EveryGpu, DecodesPictures) {
    Stream stream(GetParam());
    ASSERT_EQ(stream.Open(), Status::Ok);
    const std::vector<std::byte> bitstream(300, std::byte{0x5A});
    stream.PreparePicture(77, bitstream);
    ASSERT_EQ(stream.submitter.Submit(stream.submission, true), Status::Ok);

    const auto feedback = stream.Look(*stream.submission[DecodeBuffer::Feedback]);
    EXPECT_EQ(sim::ReadU32(feedback, 4), 77u);
    VideoSurface& target = *stream.submission[DecodeBuffer::Target];
    const TestPicture expected{static_cast<uint8_t>(EngineCodec::Mpeg4), 77, sim::Crc32(bitstream)};
    EXPECT_EQ(TestPicture::Read(stream.Look(target), target.MainPlane()->pitch, Stream::kWidth), expected);
}

TEST_P(EveryGpu, FindsEveryBuffer) {
    constexpr std::pair<uint32_t, DecodeBuffer> kUses[] = {
        {EngineBuffer::Message, DecodeBuffer::Message},
        {1, DecodeBuffer::Reference},
        {EngineBuffer::Target, DecodeBuffer::Target},
        {EngineBuffer::Feedback, DecodeBuffer::Feedback},
        {4, DecodeBuffer::Probabilities},
        {5, DecodeBuffer::Aux},
        {EngineBuffer::Bitstream, DecodeBuffer::Bitstream},
        {512, DecodeBuffer::PictureParameters},
        {513, DecodeBuffer::MacroblockControl},
        {514, DecodeBuffer::Residual},
        {515, DecodeBuffer::Deblocking},
        {516, DecodeBuffer::Matrices},
        {EngineBuffer::ScaledTarget, DecodeBuffer::ScaledTarget},
        {518, DecodeBuffer::Work},
        {1025, DecodeBuffer::ScalerCoefficients},
        {1027, DecodeBuffer::External},
    };
    Stream stream(GetParam());
    std::map<uint32_t, uint64_t> found, expected;
    stream.bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<Listener>(found));
    ASSERT_EQ(stream.Open(), Status::Ok);
    for (const auto& [use, buffer] : kUses) expected[use] = stream.Add(buffer).MainPlane()->GetGpuAddress();
    stream.submission.bitstreamOffset = 0x140;
    stream.submission.externalOffset = 0x80;
    expected[EngineBuffer::Bitstream] += 0x140;
    expected[1027] += 0x80;
    OwnedSurface reference;
    ASSERT_EQ(CreateSurface(stream.environment.device, reference, 64, 64, SurfaceFormat::NV12), Status::Ok);
    stream.submission.internalTargets[0] = reference.get();

    ASSERT_EQ(stream.submitter.Submit(stream.submission, true), Status::Ok);
    const DecodeFeatures& features = GetParam().features;
    if (features.Has(BufferTable)) expected.erase(515);  // the table has no place for it
    if (features.Has(EndsJobs)) expected[EngineBuffer::EndOfJob] = 0;
    EXPECT_EQ(found, expected);

    const sim::SentWork& work = stream.bed.journal.submissions.back();
    EXPECT_EQ(work.references.size(),
              expected.size() + features.Has(ArrayOfTextures) - features.Has(EndsJobs));
    if (!features.Has(BufferTable) && GetParam().commandAlignment != 0) {
        EXPECT_EQ(work.dwords.size() % GetParam().commandAlignment, 0u);
    }
}

INSTANTIATE_TEST_SUITE_P(, EveryGpu, testing::ValuesIn(kGpus), [](const auto& gpu) {
    return std::to_string(gpu.param.chip.family) + "r" + std::to_string(gpu.param.chip.revision);
});

TEST(DecodeSubmitter, RefusesWhatTheEngineCannotTake) {
    Stream stream;
    EXPECT_EQ(stream.submitter.Submit(stream.submission, true), Status::Failed) << "no stream";
    ASSERT_EQ(stream.Open(), Status::Ok);
    stream.PreparePicture(1, {});
    const auto submit = [&] { return stream.submitter.Submit(stream.submission, true); };
    const size_t sent = stream.bed.journal.submissions.size();

    VideoSurface& target = *stream.submission[DecodeBuffer::Target];
    ASSERT_EQ(target.Lock(0), Status::Ok);
    EXPECT_EQ(submit(), Status::Failed) << "the CPU has the target";
    target.Unlock();
    stream.bed.faults.Fail(Callback::AcquireCommandBuffer);
    EXPECT_EQ(submit(), Status::Failed) << "no room for commands";
    EXPECT_EQ(stream.bed.journal.submissions.size(), sent);
    EXPECT_EQ(submit(), Status::Ok);
}

TEST(DecodeSubmitter, NotesDecodedTargets) {
    Stream stream;
    EXPECT_EQ(stream.submitter.SetExternalTarget(true), Status::Failed) << "no stream";
    ASSERT_EQ(stream.Open(), Status::Ok);
    stream.PreparePicture(1, {});
    VideoSurface& target = *stream.submission[DecodeBuffer::Target];
    std::array<std::byte, 24> record;
    record.fill(std::byte{9});
    target.Blobs().SetBlob(0, record);
    const auto expect = [&](int decoded, int external, bool accessible) {
        ASSERT_EQ(stream.submitter.Submit(stream.submission, true), Status::Ok);
        record[0] = std::byte(decoded);
        record[1] = std::byte(external);
        EXPECT_TRUE(std::ranges::equal(target.Blobs().Blob(0), record));
        EXPECT_EQ(target.IsGpuAccessible(), accessible);
    };
    expect(9, 0, false);
    stream.submitter.SetMarkDecoded(true);
    stream.submitter.SetHostNotify(true);
    expect(1, 0, true);
    ASSERT_EQ(stream.submitter.SetExternalTarget(true), Status::Ok);
    expect(0, 1, false);
}

TEST(DecodeSubmitter, DropsCommandsWhenTold) {
    Stream stream({sim::kChip130}, {.tossPoints = DecodeConfig::kSendCommands});
    ASSERT_EQ(stream.Open(), Status::Ok);
    stream.PreparePicture(1, {});
    stream.submitter.SetMarkDecoded(true);
    EXPECT_EQ(stream.submitter.Submit(stream.submission, true), Status::Ok);
    EXPECT_TRUE(stream.bed.journal.submissions.empty());
    EXPECT_EQ(stream.submission[DecodeBuffer::Target]->Blobs().Blob(0)[0], std::byte{1});
}

TEST(DecodeSubmitter, AllocatesNothingForAPicture) {
    Stream stream;
    ASSERT_EQ(stream.Open(), Status::Ok);
    stream.PreparePicture(1, {});
    ASSERT_EQ(stream.submitter.Submit(stream.submission, true), Status::Ok);
    const size_t before = CountedAllocations();
    ASSERT_EQ(stream.submitter.Submit(stream.submission, true), Status::Ok);
    EXPECT_EQ(CountedAllocations(), before);
}

}  // namespace
}  // namespace mmd
