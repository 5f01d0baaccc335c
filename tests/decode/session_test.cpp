#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <unistd.h>
#include <vector>

#include "decode/decode_bed.h"
#include "decode/decode_session.h"
#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/test_picture.h"
#include "support/failing_heap.h"
#include "support/monitor_tool.h"
#include "support/plain_decoder.h"

namespace mmd::session_test {
namespace {

using enum DecodeFeature;
using sim::Callback;
using sim::MessageType;
using sim::TestPicture;
using testing::ElementsAre;

/// A decode session with an application. It uses a simple decoder, for which the simulated engine draws test
/// pictures.
struct Stream : DecodeBed {
    explicit Stream(const DecodeConfig& settings = {}, const DecodeCaps::Traits& traits = {},
                    const sim::HostDescription& description = {})
        : DecodeBed(traits, settings, description) {
        EXPECT_EQ(CreateSurface(environment.device, target, 320, 240, SurfaceFormat::NV12,
                                {.heapType = HeapType::Visible}),
                  Status::Ok);
    }
    ~Stream() { session.Destroy(); }

    Status Create() {
        if (const Status status = session.CreateSubmitter(info); status != Status::Ok) return status;
        const Status status = session.CreateDecoder(info);
        if (status == Status::Ok) session.SetRenderTarget(target.get());
        return status;
    }

    /// Passes the parameters and the bitstream of a picture.
    Status Execute(uint32_t number, uint32_t width = 320, uint32_t height = 240) {
        const PlainDecoder::Parameters parameters{number, width, height};
        const auto slice = PlainDecoder::SliceOf(uint32_t(bitstream.size()));
        const HostBuffer buffers[] = {
            {SurfaceFormat::PictureParamsData, std::as_bytes(std::span(&parameters, 1))},
            {SurfaceFormat::BitStreamData, bitstream},
            {SurfaceFormat::SliceControlData, slice}};
        return session.Execute(buffers);
    }
    Status Decode(uint32_t number, uint32_t width = 320, uint32_t height = 240) {
        session.BeginFrame();
        const Status executed = Execute(number, width, height);
        const Status ended = session.EndFrame();
        session.CompleteFrame();
        return executed != Status::Ok ? executed : ended;
    }

    /// The test picture in the target, which the engine has drawn.
    TestPicture Shown() {
        const sim::SurfaceView view = dx9.View(HandleOf(*target));
        return TestPicture::Read(view.bytes, target->MainPlane()->pitch, target->GetWidth());
    }
    /// The test picture that the engine draws for the picture `number`.
    TestPicture Expected(uint32_t number) const {
        return {static_cast<uint8_t>(PlainDecoder::kCodec), number, sim::Crc32(bitstream)};
    }

    DecodeStreamInfo info{.width = 320, .height = 240, .codec = CodecFlag::Vc1};
    OwnedSurface target;
    std::vector<std::byte> bitstream = std::vector<std::byte>(256, std::byte{0x5A});
    DecodeSession session{environment, PlainDecoder::Find};
};

/// Replaces the engine: records the messages and buffers that it gets, and reports nothing.
class Listener : public sim::VideoEngine {
public:
    struct Notes {
        std::vector<MessageType> messages;
        std::map<uint32_t, uint64_t> buffers;  ///< addresses in the last job, by use
    };

    explicit Listener(Notes& notes) : notes_(notes) {}
    void Run(sim::Work& work) override {
        notes_.buffers.clear();
        for (const sim::EngineBuffer& buffer : ReadDecodeJob(work)) {
            notes_.buffers[buffer.use] = buffer.address;
        }
        const auto message = work.ResolveRest(notes_.buffers[sim::EngineBuffer::Message]);
        notes_.messages.push_back(sim::MessageView::Open(message)->Type());
    }

private:
    Notes& notes_;
};

TEST(DecodeSession, DecodesPicturesAndReturnsTheirStatus) {
    Stream stream;
    ASSERT_EQ(stream.Create(), Status::Ok);
    // Each picture has another size of its bitstream, by which its test picture can be recognised.
    for (uint32_t number = 1; number <= 50; ++number) {
        stream.bitstream.resize(128 * number);
        ASSERT_EQ(stream.Decode(number), Status::Ok);
        ASSERT_EQ(stream.Shown(), stream.Expected(number));
    }
    EXPECT_EQ(stream.session.GetPictureNumber(), 50u);
    EXPECT_EQ(stream.target->Blobs().Blob(0)[0], std::byte{1}) << "marked as decoded";

    // The application has space for three reports. It gets those on the last pictures: their numbers and
    // status.
    std::array<uint32_t, 6> reports{};
    EXPECT_EQ(stream.session.ReadStatus(std::as_writable_bytes(std::span(reports))), Status::Ok);
    // the engine's report for a test picture, with an unknown number of damaged blocks
    constexpr uint32_t kIsTestPicture = 0xFFFF0003;
    EXPECT_THAT(reports, ElementsAre(50, kIsTestPicture, 49, kIsTestPicture, 48, kIsTestPicture));
}

TEST(DecodeSession, KeepsDecodingAfterCallsInTheWrongOrder) {
    Stream stream;
    DecodeSession& session = stream.session;
    bool reusable = false;
    const auto expectAllCallsToFail = [&] {
        session.BeginFrame();
        EXPECT_EQ(stream.Execute(1), Status::Failed);
        EXPECT_EQ(session.EndFrame(), Status::Failed);
        EXPECT_EQ(session.ReadStatus(stream.bitstream), Status::Failed);
        EXPECT_EQ(session.QuerySurfaceBusy(nullptr, reusable), Status::Failed);
        EXPECT_EQ(session.SetVideoDescription({160, 120}), Status::Failed);
        EXPECT_EQ(session.SetHostNotify(true), Status::Failed);
        EXPECT_EQ(session.GetWidth(), 0u);
    };
    // Before the session is created, and after it is destroyed, all calls fail.
    expectAllCallsToFail();
    session.Destroy();
    ASSERT_EQ(stream.Create(), Status::Ok);
    EXPECT_EQ(stream.Create(), Status::Failed) << "created twice";

    // After each of these mistakes, the next picture must be decoded correctly.
    struct Case {
        const char* name;
        std::function<Status()> calls;
        Status answer;      ///< expected from the last of the calls
        Status lastResult;  ///< expected from `GetLastResult`: how the last picture that ended was decoded
    };
    constexpr Status kFailed = Status::Failed;
    const Case cases[] = {
        {"end without begin", [&] { return session.EndFrame(); }, kFailed, kFailed},
        // Applications may end a picture for which they have sent nothing.
        {"a picture without buffers", [&] { return session.BeginFrame(), session.EndFrame(); }, Status::Ok,
         DecodeSession::kNothingSubmitted},
        {"a picture without a bitstream",
         [&] { return session.BeginFrame(), session.Execute({}), session.EndFrame(); },
         DecoderBase::kPictureIncomplete, DecoderBase::kPictureIncomplete},
        {"no target",
         [&] {
             session.SetRenderTarget(nullptr);
             const Status status = stream.Decode(5);
             session.SetRenderTarget(stream.target.get());
             return status;
         },
         kFailed, kFailed},
        {"a picture that never ends", [&] { return session.BeginFrame(), stream.Execute(6); }, Status::Ok,
         Status::Ok},
        // The session only counts beginnings and ends, and the picture before this one had no end.
        {"a picture that never began", [&] { return stream.Execute(7), session.EndFrame(); }, Status::Ok,
         Status::Ok},
        {"a picture larger than its target", [&] { return stream.Decode(8, 352, 288); }, kFailed, kFailed},
    };
    uint32_t number = 100;  // of the correct pictures
    for (const Case& test : cases) {
        EXPECT_EQ(test.calls(), test.answer) << test.name;
        EXPECT_EQ(session.GetLastResult(), test.lastResult) << test.name;
        ASSERT_EQ(stream.Decode(++number), Status::Ok) << "after " << test.name;
        EXPECT_EQ(stream.Shown(), stream.Expected(number)) << "after " << test.name;
    }
    session.Destroy();
    expectAllCallsToFail();
    EXPECT_EQ(stream.Create(), Status::Ok) << "a destroyed session can be created again";
    EXPECT_EQ(stream.Decode(1), Status::Ok);
}

TEST(DecodeSession, ReopensItsGpuStreamWhenThePictureSizeChanges) {
    using enum MessageType;
    for (const bool delayed : {false, true}) {
        Listener::Notes notes;
        std::vector<MessageType>& messages = notes.messages;
        DecodeConfig config;
        config.opensStreamLater = delayed;
        Stream stream(config);
        stream.bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<Listener>(notes));
        ASSERT_EQ(stream.Create(), Status::Ok);
        // A setting delays the opening of the stream until the first picture.
        EXPECT_EQ(messages.size(), delayed ? 0u : 1u);
        stream.session.Destroy();
        if (delayed) {
            EXPECT_TRUE(messages.empty()) << "no stream was opened";
        } else {
            EXPECT_THAT(messages, ElementsAre(Create, Destroy));
        }

        // A new size closes the stream and opens another one.
        messages.clear();
        ASSERT_EQ(stream.Create(), Status::Ok);
        ASSERT_EQ(stream.Decode(1), Status::Ok);
        ASSERT_EQ(stream.Decode(2, 160, 128), Status::Ok) << "another size";
        stream.session.Destroy();
        EXPECT_THAT(messages, ElementsAre(Create, Decode, Destroy, Create, Decode, Destroy));
    }
}

/// Applications can set several external buffers. The engine only gets the first one.
TEST(DecodeSession, PassesTheApplicationsExternalBufferToTheGpu) {
    constexpr uint32_t kExternalBuffer = 1027;  // the engine's number for this use of a buffer
    Listener::Notes notes;
    Stream stream;
    DecodeSession& session = stream.session;
    stream.bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<Listener>(notes));
    ASSERT_EQ(stream.Create(), Status::Ok);
    OwnedSurface buffer;
    ASSERT_EQ(CreateSurface(stream.environment.device, buffer, 1024, 1, SurfaceFormat::X8,
                            PictureRequest(/*isProtected=*/false)),
              Status::Ok);
    // The arguments are the buffer's index, an offset in bytes, and the surface.
    EXPECT_EQ(session.SetExternalBuffer(0, 64, nullptr), Status::Failed);
    EXPECT_EQ(session.SetExternalBuffer(DecodeSession::kExternalBuffers, 64, buffer.get()), Status::Failed);
    EXPECT_EQ(session.SetExternalBuffer(0, (uint64_t{1} << 32) + 64, buffer.get()), Status::Failed)
        << "after the end of the surface";
    // A buffer with index 3 is accepted, but doesn't reach the engine. One with index 0 does.
    EXPECT_EQ(session.SetExternalBuffer(3, 64, buffer.get()), Status::Ok);
    ASSERT_EQ(stream.Decode(1), Status::Ok);
    EXPECT_FALSE(notes.buffers.contains(kExternalBuffer));

    EXPECT_EQ(session.SetExternalBuffer(0, 64, buffer.get()), Status::Ok);
    ASSERT_EQ(stream.Decode(2), Status::Ok);
    EXPECT_EQ(notes.buffers[kExternalBuffer], buffer->MainPlane()->GetGpuAddress() + 64);
    session.ClearExternalBuffers();
    ASSERT_EQ(stream.Decode(3), Status::Ok);
    EXPECT_FALSE(notes.buffers.contains(kExternalBuffer));
}

TEST(DecodeSession, ReportsTargetsAsBusyUntilTheyAreDecoded) {
    Stream stream;
    ASSERT_EQ(stream.Create(), Status::Ok);
    const auto isFree = [&](const VideoSurface* surface) {
        bool reusable = false;
        EXPECT_EQ(stream.session.QuerySurfaceBusy(surface, reusable), Status::Ok);
        return reusable;
    };
    // The GPU begins to decode only when it is released.
    stream.bed.gpu.Hold();
    ASSERT_EQ(stream.Decode(1), Status::Ok);
    EXPECT_FALSE(isFree(stream.target.get()));
    stream.bed.gpu.Release();
    EXPECT_TRUE(isFree(stream.target.get()));
}

TEST(DecodeSession, KeepsDecodingAfterStatusReportsAboutWrongPictures) {
    Stream stream;
    auto engine = std::make_unique<sim::DecodeEngine>();
    sim::DecodeEngine& decodes = *engine;
    stream.bed.gpu.SetEngine(sim::Engine::Decode, std::move(engine));
    ASSERT_EQ(stream.Create(), Status::Ok);
    for (uint32_t number = 1; number < 20; ++number) {
        // Every third report has another picture's number. Only four such reports in a row make a call fail.
        constexpr uint32_t kSuccess = 0;
        if (number % 3 == 0) decodes.AnswerNext(kSuccess, number + 1000);
        EXPECT_EQ(stream.Decode(number), Status::Ok);
        EXPECT_EQ(stream.Shown(), stream.Expected(number));
    }
}

/// The setting keeps the engine's memory at the size for the first pictures.
TEST(DecodeSession, RefusesPicturesThatAreTooLargeForItsReferenceMemory) {
    Stream stream({}, {}, {.settings = {{"HWWim_DisableMemSizeChange", "1"}}});
    ASSERT_EQ(CreateSurface(stream.environment.device, stream.target, 640, 480, SurfaceFormat::NV12,
                            {.heapType = HeapType::Visible}),
              Status::Ok);
    ASSERT_EQ(stream.Create(), Status::Ok);
    ASSERT_EQ(stream.Decode(1), Status::Ok);
    EXPECT_EQ(stream.Decode(2, 640, 480), Status::Failed) << "the memory for references is too small";
    EXPECT_EQ(stream.Decode(3, 160, 128), Status::Ok);
    EXPECT_EQ(stream.Decode(4), Status::Ok);
}

/// Pictures of 640 x 480 are decoded into a target of 320 x 240.
TEST(DecodeSession, DownscalesPicturesToTheRequestedSize) {
    // What the decode engine of this GPU needs and offers.
    Stream stream({},
                  {.features = {ItemMessage, SecondEngine, ShortPrefix},
                   .codecs = CodecSet(CodecFlag::Hevc),
                   .scaling = OutputScaling::AnyRatio},
                  {.chip = sim::kChip143});
    stream.info = {.width = 640, .height = 480, .codec = CodecFlag::Hevc};
    ASSERT_EQ(stream.Create(), Status::Ok);
    EXPECT_EQ(stream.Decode(1, 640, 480), Status::Failed) << "too large for the target";
    EXPECT_EQ(stream.session.SetVideoDescription({1280, 960}), Status::Failed) << "the engine can't upscale";
    ASSERT_EQ(stream.session.SetVideoDescription({320, 240}), Status::Ok);
    ASSERT_EQ(stream.Decode(2, 640, 480), Status::Ok);
    EXPECT_EQ(stream.Shown(), stream.Expected(2));
    ASSERT_EQ(stream.session.SetVideoDescription({640, 480}), Status::Ok);
    EXPECT_EQ(stream.Decode(3, 640, 480), Status::Failed) << "too large for the target without scaling";
}

TEST(DecodeSession, RefusesCodecsWithoutADecoder) {
    Stream stream;
    stream.info.codec = PlainDecoder::kNoDecoder;
    ASSERT_EQ(stream.session.CreateSubmitter(stream.info), Status::Ok);
    EXPECT_EQ(stream.session.CreateDecoder(stream.info), Status::Failed);
    EXPECT_EQ(stream.session.SetMarkDecoded(true), Status::Ok) << "the session still has its submitter";
    stream.info = {.width = PlainDecoder::kWidestPicture + 1, .height = 240, .codec = CodecFlag::Vc1};
    EXPECT_EQ(stream.session.CreateDecoder(stream.info), Status::Failed);
    EXPECT_EQ(stream.session.SetMarkDecoded(true), Status::Failed) << "the failure has destroyed the session";
}

TEST(DecodeSession, DecodesAgainAfterAnyCallbackOfTheHostFails) {
    constexpr Callback kCallbacks[] = {Callback::CreateResource,       Callback::LockAllocation,
                                       Callback::AcquireCommandBuffer, Callback::CreateContextEx,
                                       Callback::CreateSyncObject,     Callback::Escape,
                                       Callback::LockAllocationEx,     Callback::GetCommandBufferSize};
    for (const Callback callback : kCallbacks) {
        Stream stream;
        // Lets the callback fail once during some calls. If the session is lost by that, creates it anew.
        const auto callWithFailure = [&](const auto& calls) {
            stream.bed.faults.Fail(callback);
            calls();
            stream.bed.faults.TakeFailure(callback);
            if (!stream.session.IsInitialized()) {
                ASSERT_EQ(stream.Create(), Status::Ok) << callback;
            }
        };
        // The callback fails while the session is created, in its first picture, and when its size changes.
        callWithFailure([&] { stream.Create(); });
        callWithFailure([&] { stream.Decode(1); });
        callWithFailure([&] { stream.Decode(2, 160, 128); });
        ASSERT_EQ(stream.Decode(3), Status::Ok) << callback;
        ASSERT_EQ(stream.Shown(), stream.Expected(3)) << callback;
    }
}

/// A tool that plans the GPU's time needs the new size also if the engine's stream can't be reopened.
TEST(DecodeSession, ReportsItsNewSizeToToolsEvenIfTheStreamCannotReopen) {
    // An address of this machine (127.x.y.z) that no other process uses.
    const uint32_t address = 0x7F | static_cast<uint32_t>(getpid()) << 8;
    constexpr int kPort = 1234;
    MonitorTool tool(MonitorMessageKind::SystemState, address, kPort);
    const auto lastReport = [&] {
        std::string last;
        while (auto report = tool.TakeMessage()) last = *report;
        return last;
    };
    // The settings have the library report its streams to the tool.
    Stream stream(
        {}, {}, {.settings = {{"GeneratePAMessages", "1"}, {"MmpaSocketAddress", std::to_string(address)}}});
    lastReport();  // drops reports from before the stream
    ASSERT_EQ(stream.Create(), Status::Ok);
    ASSERT_EQ(stream.Decode(1), Status::Ok);
    EXPECT_THAT(lastReport(), testing::HasSubstr("{width:320;height:240;"));
    // The host has a command buffer for the end of the old stream, but none for the start of the new one.
    constexpr int kEndOfOldStream = 1;  // calls that succeed before the failure
    stream.bed.faults.Fail(Callback::AcquireCommandBuffer, /*times=*/1, kEndOfOldStream);
    EXPECT_NE(stream.Decode(2, 160, 128), Status::Ok);
    EXPECT_THAT(lastReport(), testing::HasSubstr("{width:160;height:128;"));
    ASSERT_EQ(stream.Decode(3, 160, 128), Status::Ok);
}

TEST(DecodeSession, SurvivesEachFailingAllocation) {
    // First, allocations of GPU memory fail: in each round a later one, until the session needs fewer.
    Stream stream;
    bool failed = true;
    size_t refused = 0;
    for (int nth = 1; failed; ++nth) {
        stream.bed.faults.FailAllocation(nth);  // counted from 1
        failed = stream.Create() != Status::Ok;
        refused += failed;
        stream.session.Destroy();
        stream.bed.faults.FailAllocation(0);  // no more failures
    }
    EXPECT_GT(refused, 5u) << "a session makes more allocations than that";
    // Then allocations of the process's memory (`new`) fail in the same way. The session may throw.
    failed = true;
    for (size_t nth = 1; failed; ++nth) {
        {
            const FailingHeap heap(nth);
            try {
                stream.Create();
            } catch (const std::bad_alloc&) {
            }
            failed = heap.HasFailed();
        }
        stream.session.Destroy();
    }
    EXPECT_EQ(stream.Create(), Status::Ok);
    EXPECT_EQ(stream.Decode(1), Status::Ok);
}

/// Developers measure the time of the other steps like this.
TEST(DecodeSession, SkipsDecodingStepsThatASettingSwitchesOff) {
    struct Case {
        DecodeConfig::TossPoint point;
        size_t submissions;  ///< that the engine gets: 1 if only its stream is opened
        Status lastResult;   ///< of each picture
    };
    const Case cases[] = {
        // Without these steps, nothing reaches the engine, but decoding still succeeds.
        {DecodeConfig::kCreateSubmitter, 0, Status::Ok},
        {DecodeConfig::kSubmit, 0, Status::Ok},
        {DecodeConfig::kSendCommands, 0, Status::Ok},
        // Without these, the stream is opened, but its pictures have no data, or don't end.
        {DecodeConfig::kExecute, 1, DecoderBase::kPictureIncomplete},
        {DecodeConfig::kFinishPicture, 1, DecodeSession::kNothingSubmitted},
    };
    for (const auto& [point, submissions, lastResult] : cases) {
        DecodeConfig config;
        config.tossPoints = point;
        Stream stream(config);
        ASSERT_EQ(stream.Create(), Status::Ok) << point;
        // Decode more pictures than the decoder has buffers: those of skipped pictures must become free.
        for (uint32_t number = 1; number < 70; ++number) {
            stream.Decode(number);
            ASSERT_EQ(stream.session.GetLastResult(), lastResult) << point;
        }
        EXPECT_EQ(stream.bed.journal.submissions.size(), submissions) << point;
    }
}

}  // namespace
}  // namespace mmd::session_test
