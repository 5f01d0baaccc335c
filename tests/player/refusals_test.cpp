#include <gtest/gtest.h>
#include <map>

#include "player/film.h"
#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/player/macroblock_clip.h"
#include "support/failing_heap.h"

namespace mmd::refusals_test {
namespace {

using sim::Callback;
using sim::ClipPlayer;
using sim::Testbed;

// The setting HWWim_NumInputBuffers limits how many pictures a stream decodes at a time, and
// EnableDx9MTDecoder lets a helper thread create the decoder.

constexpr size_t kPictures = 2;  // that each test decodes at the start of a video

/// Decodes the first pictures like an application that ignores all errors. Only the library runs out of
/// memory, not the application.
void PlayStart(sim::Dx9Device& device, const TestVideo& video) {
    const sim::HostScope application;
    ClipPlayer player(device, video.clip);
    for (size_t i = 0; i < kPictures && player.Decoder(); ++i) player.DecodeNext();
    if (player.Decoder()) player.Decoder().TakeReports();
}

/// Decodes the first pictures with a new decoder. Fails if they aren't correct.
void ExpectCorrectStart(sim::Dx9Device& device, const TestVideo& video) {
    CheckedPlayback playback(device, video);
    for (size_t i = 0; i < kPictures; ++i) ASSERT_TRUE(playback.Next());
}

/// Callbacks that never fail in these tests: without them, something would be left that can't be released.
constexpr Callback kNeverRefused[] = {
    Callback::DeviceFromHandle, Callback::DestroyResource,    Callback::UnlockAllocation,
    Callback::DestroyContext,   Callback::DestroyObject,      Callback::DestroySyncObject,
    Callback::ReleaseObject,    Callback::DxxDestroyResource, Callback::DxxUnlockAllocation};

TEST(DecoderRecovery, WorksAfterAnyCallbackOfTheHostFails) {
    constexpr int kSteps = 40;  // of a frequent callback, about this many calls fail, one in each run
    const TestVideo& video = TestVideo::Get("hevc_default_lists.hevc");
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        Testbed bed({.chip = chip, .settings = {{"HWWim_NumInputBuffers", "2"}}});
        sim::Dx9Device& device = bed.OpenDx9();
        // Count the calls of each callback, once the device has made what it keeps.
        PlayStart(device, video);
        bed.journal.calls.clear();
        PlayStart(device, video);
        std::map<Callback, int> calls;
        for (const sim::HostCall& call : bed.journal.calls) ++calls[call.callback];
        // Let one of these calls fail in each run.
        for (const auto& [callback, count] : calls) {
            if (std::ranges::find(kNeverRefused, callback) != std::end(kNeverRefused)) continue;
            for (int i = 0; i < count; i += std::max(1, count / kSteps)) {
                SCOPED_TRACE(sim::NameOf(callback) + " " + std::to_string(i) + " on " +
                             std::to_string(chip.family));
                bed.faults.Fail(callback, /*times=*/1, /*after=*/i);
                PlayStart(device, video);
                bed.faults = {};
                bed.gpu.TakeFaults();  // commands may refer to objects that the host refused to create
                ExpectCorrectStart(device, video);
                if (HasFailure()) return;
            }
        }
    }
}

TEST(DecoderRecovery, WorksAfterAnyAllocationFails) {
    const TestVideo& video = TestVideo::Get("hevc_default_lists.hevc");
    for (const char* multiThread : {"0", "1"}) {
        Testbed bed({.settings = {{"HWWim_NumInputBuffers", "2"}, {"EnableDx9MTDecoder", multiThread}}});
        sim::Dx9Device& device = bed.OpenDx9();
        // Memory of the process: each time, a later allocation fails, until none does.
        bool hasFailed = true;
        for (int nth = 1; hasFailed; ++nth) {
            SCOPED_TRACE(nth);
            {
                const FailingHeap heap(nth);
                PlayStart(device, video);
                hasFailed = heap.HasFailed();
            }
            ExpectCorrectStart(device, video);
            if (HasFailure()) return;
        }

        // GPU memory
        constexpr int kSurfaces = 30;  // more than a decoder needs with its buffers and targets
        for (int nth = 1; nth <= kSurfaces; ++nth) {
            SCOPED_TRACE(nth);
            bed.faults.FailAllocation(nth);
            PlayStart(device, video);
            bed.faults = {};
            ExpectCorrectStart(device, video);
            if (HasFailure()) return;
        }
    }
}

/// Whether the codec's pictures have numbers. If the engine doesn't know a stream, its reports lack these
/// numbers, and so the library opens the stream again. MPEG-2 and Motion JPEG have no numbers, and need a new
/// decoder then.
bool HasNumbers(const ClipOfCodec& video) {
    const std::string_view name = video.name;
    return !name.starts_with("mpeg2") && !name.starts_with("jpeg");
}

/// Direct3D 9 hosts can't report that they have dropped commands. Here, they drop those that open the
/// engine's stream.
TEST(DecoderRecovery, ReopensStreamsWhoseFirstCommandsWereDropped) {
    for (const ClipOfCodec& codec : kVideoOfEachCodec) {
        SCOPED_TRACE(codec.name);
        const TestVideo& video = TestVideo::Get(codec.name);
        Testbed bed({.chip = codec.chip});
        sim::Dx9Device& device = bed.OpenDx9();
        bed.faults.Fail(Callback::CommitCommandBuffer);
        {
            CheckedPlayback playback(device, video);
            for (size_t i = 0; i < kPictures; ++i) playback.player.DecodeNext();
            playback.player.Decoder().TakeReports();
            bed.gpu.TakeFaults();  // the engine got pictures of an unknown stream
            playback.player.Rewind();
            // By the reports on these pictures, the library has learned that the stream isn't open.
            for (size_t i = 0; i < kPictures && HasNumbers(codec); ++i) EXPECT_TRUE(playback.Next());
        }
        // With all codecs, a new decoder must work.
        bed.gpu.TakeFaults();  // the engine had to close an unknown stream
        ExpectCorrectStart(device, video);
    }
}

/// The library notices from the report on the first picture that the stream isn't open. The engine hasn't
/// processed the second picture by then.
TEST(DecoderRecovery, ReopensStreamsWithDroppedCommandsOnASlowGpu) {
    for (const ClipOfCodec& codec : kVideoOfEachCodec) {
        if (!HasNumbers(codec)) continue;
        SCOPED_TRACE(codec.name);
        const TestVideo& video = TestVideo::Get(codec.name);
        Testbed bed({.chip = codec.chip});
        bed.gpu.Delay({sim::Engine::Decode}, std::chrono::hours{1});
        bed.faults.Fail(Callback::CommitCommandBuffer);
        ClipPlayer player(bed.OpenDx9(), video.clip);
        for (size_t i = 0; i < kPictures; ++i) player.DecodeNext();
        player.Read(video.clip.pictures[0]);  // makes the engine work, and waits for it
        player.Rewind();
        size_t shown = 0;
        for (const sim::Frame& frame : player.Play()) EXPECT_TRUE(video.Matches(frame, shown++));
        bed.gpu.TakeFaults();  // the engine got pictures of an unknown stream
    }
}

/// Decodes pictures, but leaves their feedback buffers as they are.
class SilentEngine : public sim::DecodeEngine {
    void Run(sim::Work& work) override {
        std::span<std::byte> feedback;
        for (const sim::EngineBuffer& buffer : ReadDecodeJob(work)) {
            if (buffer.use == sim::EngineBuffer::Feedback) feedback = work.ResolveRest(buffer.address);
        }
        const std::vector<std::byte> before(feedback.begin(), feedback.end());
        DecodeEngine::Run(work);
        std::ranges::copy(before, feedback.begin());
    }
};

/// Pictures of these codecs have no numbers, so the library doesn't need reports on them.
TEST(DecoderRecovery, PlaysMpeg2AndJpegWithoutStatusReportsFromTheGpu) {
    for (const ClipOfCodec& video : kVideoOfEachCodec) {
        if (HasNumbers(video)) continue;
        SCOPED_TRACE(video.name);
        Testbed bed({.chip = video.chip});
        bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<SilentEngine>());
        ExpectCorrectPlayback(bed.OpenDx9(), TestVideo::Get(video.name));
    }
}

/// Direct3D 9 hosts can't report that they defer commands until the next call, either.
TEST(DecoderRecovery, PlaysCorrectlyWhenTheHostDefersCommands) {
    for (const ClipOfCodec& video : kVideoOfEachCodec) {
        SCOPED_TRACE(video.name);
        Testbed bed({.chip = video.chip});
        CheckedPlayback playback(bed.OpenDx9(), TestVideo::Get(video.name));
        for (int i = 0; i < 6; ++i) {
            bed.faults.Fail(Callback::ReleaseCommandBuffer);
            ASSERT_TRUE(playback.Next());
        }
    }
}

/// The host has reset the GPU, so that the engine has lost its streams. The host keeps the device, and may
/// drop all commands for a while.
TEST(DecoderRecovery, ReopensStreamsAfterAGpuReset) {
    for (const ClipOfCodec& video : kVideoOfEachCodec) {
        if (!HasNumbers(video)) continue;
        const std::string name = video.name;
        // Six pictures are more than the wrong reports that a decoder accepts in a row (three).
        for (const int dropped : {0, 6}) {
            SCOPED_TRACE(name + ", dropped pictures: " + std::to_string(dropped));
            Testbed bed({.chip = video.chip});
            CheckedPlayback playback(bed.OpenDx9(), TestVideo::Get(name));
            const auto decode = [&](size_t pictures) {
                for (size_t i = 0; i < pictures; ++i) playback.player.DecodeNext();
                playback.player.Rewind();
            };
            decode(kPictures);
            // A new engine knows no streams.
            bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<sim::DecodeEngine>());
            constexpr int kUntilTaken =
                1000;  // more calls than there are before `TakeFailure` ends the failure
            bed.faults.Fail(Callback::CommitCommandBuffer, kUntilTaken);
            for (int i = 0; i < dropped; ++i) decode(1);
            while (bed.faults.TakeFailure(Callback::CommitCommandBuffer)) {
            }
            // By the reports on these pictures, the library learns that the stream is gone. From the first
            // picture on, all must be correct again.
            decode(kPictures + 1);
            playback.player.Decoder().TakeReports();
            bed.gpu.TakeFaults();  // the engine got pictures of an unknown stream
            for (size_t i = 0; i < kPictures; ++i) EXPECT_TRUE(playback.Next());
        }
    }
}

/// Callbacks whose failure a decode call can't return, as the library doesn't learn of it.
constexpr Callback kNotForPictures[] = {Callback::CommitCommandBuffer, Callback::ReleaseCommandBuffer};

/// Decodes the beginning of a video. Each callback during one of its pictures fails once. If the decode call
/// succeeds all the same, the picture must be correct. If the call fails, the application sends the picture
/// again, and this and all later pictures must be correct.
class PictureWithFailures {
public:
    using Open = std::unique_ptr<sim::VideoPath> (*)(Testbed& bed);

    PictureWithFailures(const ClipOfCodec& codec, Open open, size_t index)
        : codec_(codec), video_(TestVideo::Get(codec.name)), open_(open), index_(index) {}

    /// Counts the callbacks during the picture, and then lets one of them fail in each run.
    void FailEachCallback() const {
        std::map<Callback, int> calls;
        Play([&](Testbed& bed) { bed.journal.calls.clear(); },
             [&](Testbed& bed) {
                 for (const sim::HostCall& call : bed.journal.calls) ++calls[call.callback];
             });
        for (const auto& [callback, count] : calls) {
            if (std::ranges::find(kNeverRefused, callback) != std::end(kNeverRefused)) continue;
            if (std::ranges::find(kNotForPictures, callback) != std::end(kNotForPictures)) continue;
            for (int i = 0; i < count; ++i) {
                SCOPED_TRACE(std::string(codec_.name) + ", picture " + std::to_string(index_) + ": " +
                             sim::NameOf(callback) + " " + std::to_string(i));
                Play([&](Testbed& bed) { bed.faults.Fail(callback, /*times=*/1, /*after=*/i); },
                     [](Testbed&) {});
            }
        }
    }

private:
    /// Plays the video. Calls `before` and `after` before and after it decodes the picture.
    template <typename Before, typename After>
    void Play(Before before, After after) const {
        Testbed bed(
            {.chip = codec_.chip, .settings = {{"HWWim_NumInputBuffers", "3"}, {"EnableMTDecoder", "0"}}});
        ClipPlayer player(open_(bed), video_.clip);
        size_t shown = 0;
        const auto show = [&] {
            for (const sim::Frame& frame : player.Show()) {
                EXPECT_TRUE(video_.Matches(frame, shown)) << "picture " << shown << " in output order";
                ++shown;
            }
        };
        for (size_t i = 0; i < index_; ++i, show()) ASSERT_EQ(player.DecodeNext(), 0u);
        const sim::Clip::Picture& picture = player.Next();
        const sim::SurfaceHandle target = player.NextTarget();
        before(bed);
        const uint32_t result = player.DecodeNext();
        after(bed);
        bed.faults = {};
        if (result != 0) {
            EXPECT_EQ(player.Decoder().Decode(target, picture.buffers), 0u) << "the second attempt";
        }
        show();
        constexpr int kFurther = 3;
        for (int i = 0; i < kFurther && player.HasNext(); ++i, show()) EXPECT_EQ(player.DecodeNext(), 0u);
    }

    const ClipOfCodec codec_;
    const TestVideo& video_;
    const Open open_;
    const size_t index_;
};

TEST(DecoderRecovery, ReportsFailureForEachPictureThatIsNotDecoded) {
    constexpr PictureWithFailures::Open kHosts[] = {
        [](Testbed& bed) { return sim::MakeVideoPath(bed.OpenDx9()); },
        [](Testbed& bed) { return sim::MakeVideoPath(bed.OpenDx11()); }};
    for (const auto open : kHosts) {
        // The last argument is the index of the picture. The H.264 stream begins with another size than its
        // decoder has.
        PictureWithFailures({"h264_main.h264"}, open, 0).FailEachCallback();
        PictureWithFailures({"mpeg2_main.m2v"}, open, 2).FailEachCallback();
        PictureWithFailures({"jpeg_420.mjpeg"}, open, 2).FailEachCallback();
    }
}

/// The engine needs protected memory for protected pictures. If its allocation fails, one picture may be
/// lost.
TEST(DecoderRecovery, SwitchesToProtectedMemoryAfterAnAllocationFailed) {
    const sim::Clip macroblocks = sim::MakeMacroblockClip({TestVideo::Get("mpeg2_mixture.m2v").frames[0]});
    for (const sim::Clip* const clip : {&TestVideo::Get("h264_main.h264").clip, &macroblocks}) {
        const sim::Clip::Picture& picture = clip->pictures[0];
        Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        const auto makeTarget = [&](bool isProtected) {
            return device.CreateSurface({.width = picture.width,
                                         .height = picture.height,
                                         .use = sim::Use::DecodeTarget,
                                         .isProtected = isProtected});
        };
        const sim::SurfaceHandle plain = makeTarget(/*isProtected=*/false),
                                 secret = makeTarget(/*isProtected=*/true);
        sim::VideoDecoder decoder(device, clip->stream, picture.width, picture.height);
        const auto expectBothPictures = [&] {
            EXPECT_EQ(decoder.Decode(secret, picture.buffers), 0u);
            EXPECT_EQ(decoder.Decode(plain, picture.buffers), 0u);
            EXPECT_TRUE(std::ranges::equal(device.View(secret).bytes, device.View(plain).bytes));
        };
        expectBothPictures();
        bed.faults.FailAllocation(1);  // there is no protected memory for the engine
        EXPECT_NE(decoder.Decode(secret, picture.buffers), 0u);
        expectBothPictures();
        // Let each allocation of the process's memory fail, one in each round.
        bool hasFailed = true;
        for (size_t nth = 1; hasFailed && !HasFailure(); ++nth) {
            SCOPED_TRACE(nth);
            {
                const FailingHeap heap(nth);
                const sim::HostScope application;
                decoder.Decode(secret, picture.buffers);
                hasFailed = heap.HasFailed();
            }
            expectBothPictures();
        }
    }
}

}  // namespace
}  // namespace mmd::refusals_test
