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

constexpr size_t kPictures = 2;

/// An application that ignores all errors. Only the library runs out of memory, not the application.
void PlayStart(sim::Dx9Device& device, const Film& film) {
    const sim::HostScope application;
    ClipPlayer player(device, film.clip);
    for (size_t i = 0; i < kPictures && player.Decoder(); ++i) player.DecodeNext();
    if (player.Decoder()) player.Decoder().TakeReports();
}

void ExpectStart(sim::Dx9Device& device, const Film& film) {
    Screening screening(device, film);
    for (size_t i = 0; i < kPictures; ++i) ASSERT_TRUE(screening.Next());
}

/// Callbacks that no host refuses: something would be left that can't be released.
constexpr Callback kNeverRefused[] = {
    Callback::DeviceFromHandle, Callback::DestroyResource,    Callback::UnlockAllocation,
    Callback::DestroyContext,   Callback::DestroyObject,      Callback::DestroySyncObject,
    Callback::ReleaseObject,    Callback::DxxDestroyResource, Callback::DxxUnlockAllocation};

TEST(Refusals, OfTheHostAtAnyStep) {
    constexpr int kSteps = 40;  // of a frequent callback, refuse about this many calls, one in each run
    const Film& film = Film::Get("hevc_default_lists.hevc");
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
        Testbed bed({.chip = chip, .settings = {{"HWWim_NumInputBuffers", "2"}}});
        sim::Dx9Device& device = bed.OpenDx9();
        PlayStart(device, film);
        bed.journal.calls.clear();
        PlayStart(device, film);
        std::map<Callback, int> calls;
        for (const sim::HostCall& call : bed.journal.calls) ++calls[call.callback];
        for (const auto& [callback, count] : calls) {
            if (std::ranges::find(kNeverRefused, callback) != std::end(kNeverRefused)) continue;
            for (int i = 0; i < count; i += std::max(1, count / kSteps)) {
                SCOPED_TRACE(sim::NameOf(callback) + " " + std::to_string(i) + " on " +
                             std::to_string(chip.family));
                bed.faults.Fail(callback, 1, i);
                PlayStart(device, film);
                bed.faults = {};
                bed.gpu.TakeFaults();  // commands may refer to objects that the host refused to create
                ExpectStart(device, film);
                if (HasFailure()) return;
            }
        }
    }
}

TEST(Refusals, OfMemoryAtAnyStep) {
    const Film& film = Film::Get("hevc_default_lists.hevc");
    for (const char* multiThread : {"0", "1"}) {
        Testbed bed({.settings = {{"HWWim_NumInputBuffers", "2"}, {"EnableDx9MTDecoder", multiThread}}});
        sim::Dx9Device& device = bed.OpenDx9();
        bool hasFailed = true;
        for (int nth = 1; hasFailed; ++nth) {
            SCOPED_TRACE(nth);
            {
                const FailingHeap heap(nth);
                PlayStart(device, film);
                hasFailed = heap.HasFailed();
            }
            ExpectStart(device, film);
            if (HasFailure()) return;
        }

        constexpr int kSurfaces = 30;  // more than a decoder needs with its buffers and targets
        for (int nth = 1; nth <= kSurfaces; ++nth) {
            SCOPED_TRACE(nth);
            bed.faults.FailAllocation(nth);
            PlayStart(device, film);
            bed.faults = {};
            ExpectStart(device, film);
            if (HasFailure()) return;
        }
    }
}

/// Whether the codec's pictures have numbers. If the engine doesn't know a stream, its reports lack them, and
/// the library opens the stream again. MPEG-2 and Motion JPEG films need a new decoder then.
bool HasNumbers(const FilmOfCodec& film) {
    const std::string_view name = film.name;
    return !name.starts_with("mpeg2") && !name.starts_with("jpeg");
}

/// Direct3D 9 hosts can't report that they have dropped commands.
TEST(Refusals, OfAStreamsStart) {
    for (const FilmOfCodec& codec : kFilmOfEachCodec) {
        SCOPED_TRACE(codec.name);
        const Film& film = Film::Get(codec.name);
        Testbed bed({.chip = codec.chip});
        sim::Dx9Device& device = bed.OpenDx9();
        bed.faults.Fail(Callback::CommitCommandBuffer);
        {
            Screening screening(device, film);
            for (size_t i = 0; i < kPictures; ++i) screening.player.DecodeNext();
            screening.player.Decoder().TakeReports();
            bed.gpu.TakeFaults();  // it got pictures of an unknown stream
            screening.player.Rewind();
            for (size_t i = 0; i < kPictures && HasNumbers(codec); ++i) EXPECT_TRUE(screening.Next());
        }
        bed.gpu.TakeFaults();  // it had to close an unknown stream
        ExpectStart(device, film);
    }
}

/// When the library notices that from the first picture, the engine hasn't come to the second one yet.
TEST(Refusals, OfAStreamsStartWhereTheEngineIsLate) {
    for (const FilmOfCodec& codec : kFilmOfEachCodec) {
        if (!HasNumbers(codec)) continue;
        SCOPED_TRACE(codec.name);
        const Film& film = Film::Get(codec.name);
        Testbed bed({.chip = codec.chip});
        bed.gpu.Delay({sim::Engine::Decode}, std::chrono::hours{1});
        bed.faults.Fail(Callback::CommitCommandBuffer);
        ClipPlayer player(bed.OpenDx9(), film.clip);
        for (size_t i = 0; i < kPictures; ++i) player.DecodeNext();
        player.Read(film.clip.pictures[0]);  // waits for the engine
        player.Rewind();
        size_t shown = 0;
        for (const sim::Frame& frame : player.Play()) EXPECT_TRUE(film.Shows(frame, shown++));
        bed.gpu.TakeFaults();  // it got pictures of an unknown stream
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

/// The library doesn't need reports on pictures without numbers, and the engine may not write them.
TEST(Refusals, OfReports) {
    for (const FilmOfCodec& film : kFilmOfEachCodec) {
        if (HasNumbers(film)) continue;
        SCOPED_TRACE(film.name);
        Testbed bed({.chip = film.chip});
        bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<SilentEngine>());
        ExpectFilm(bed.OpenDx9(), Film::Get(film.name));
    }
}

/// Direct3D 9 hosts can't report that they defer commands until the next call, either.
TEST(Refusals, ToRunAPicturesCommandsAtOnce) {
    for (const FilmOfCodec& film : kFilmOfEachCodec) {
        SCOPED_TRACE(film.name);
        Testbed bed({.chip = film.chip});
        Screening screening(bed.OpenDx9(), Film::Get(film.name));
        for (int i = 0; i < 6; ++i) {
            bed.faults.Fail(Callback::ReleaseCommandBuffer);
            ASSERT_TRUE(screening.Next());
        }
    }
}

/// The host has reset the GPU, but keeps the device, and may drop all commands for a while.
TEST(Refusals, OfStreamsThatTheEngineHasForgotten) {
    for (const FilmOfCodec& film : kFilmOfEachCodec) {
        if (!HasNumbers(film)) continue;
        const std::string name = film.name;
        for (const int dropped : {0, 6}) {
            SCOPED_TRACE(name + ", " + std::to_string(dropped));
            Testbed bed({.chip = film.chip});
            Screening screening(bed.OpenDx9(), Film::Get(name));
            const auto decode = [&](size_t pictures) {
                for (size_t i = 0; i < pictures; ++i) screening.player.DecodeNext();
                screening.player.Rewind();
            };
            decode(kPictures);
            bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<sim::DecodeEngine>());
            bed.faults.Fail(Callback::CommitCommandBuffer, 1000);
            for (int i = 0; i < dropped; ++i) decode(1);
            while (bed.faults.TakeFailure(Callback::CommitCommandBuffer)) {
            }
            decode(kPictures + 1);
            screening.player.Decoder().TakeReports();
            bed.gpu.TakeFaults();  // it got pictures of an unknown stream
            for (size_t i = 0; i < kPictures; ++i) EXPECT_TRUE(screening.Next());
        }
    }
}

/// The result of these callbacks doesn't show in the result of a decode call.
constexpr Callback kNotForPictures[] = {Callback::CommitCommandBuffer, Callback::ReleaseCommandBuffer};

/// Decodes the beginning of a video. Each callback during one of its pictures is refused once. If the call
/// succeeds all the same, the picture must be right; if it fails, the application sends the picture again,
/// and playback continues.
class PictureWithRefusals {
public:
    using Open = std::unique_ptr<sim::VideoPath> (*)(Testbed& bed);

    PictureWithRefusals(const FilmOfCodec& codec, Open open, size_t index)
        : codec_(codec), film_(Film::Get(codec.name)), open_(open), index_(index) {}

    void RefuseEachCall() const {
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
                Play([&](Testbed& bed) { bed.faults.Fail(callback, 1, i); }, [](Testbed&) {});
            }
        }
    }

private:
    template <typename Before, typename After>
    void Play(Before before, After after) const {
        Testbed bed(
            {.chip = codec_.chip, .settings = {{"HWWim_NumInputBuffers", "3"}, {"EnableMTDecoder", "0"}}});
        ClipPlayer player(open_(bed), film_.clip);
        size_t shown = 0;
        const auto show = [&] {
            for (const sim::Frame& frame : player.Show()) {
                EXPECT_TRUE(film_.Shows(frame, shown)) << "picture " << shown << " in output order";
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
            EXPECT_EQ(player.Decoder().Decode(target, picture.buffers), 0u) << "again";
        }
        show();
        constexpr int kFurther = 3;
        for (int i = 0; i < kFurther && player.HasNext(); ++i, show()) EXPECT_EQ(player.DecodeNext(), 0u);
    }

    const FilmOfCodec codec_;
    const Film& film_;
    const Open open_;
    const size_t index_;
};

TEST(Refusals, ShowInTheAnswerForAPicture) {
    constexpr PictureWithRefusals::Open kHosts[] = {
        [](Testbed& bed) { return sim::MakeVideoPath(bed.OpenDx9()); },
        [](Testbed& bed) { return sim::MakeVideoPath(bed.OpenDx11()); }};
    for (const auto open : kHosts) {
        // the stream begins with another size
        PictureWithRefusals({"h264_main.h264"}, open, 0).RefuseEachCall();
        PictureWithRefusals({"mpeg2_main.m2v"}, open, 2).RefuseEachCall();
        PictureWithRefusals({"jpeg_420.mjpeg"}, open, 2).RefuseEachCall();
    }
}

/// Protected pictures need other memory for the engine. If the allocation fails, one picture may be lost.
TEST(Refusals, OfMemoryAsProtectionBegins) {
    const sim::Clip macroblocks = sim::MakeMacroblockClip({Film::Get("mpeg2_mixture.m2v").frames[0]});
    for (const sim::Clip* const clip : {&Film::Get("h264_main.h264").clip, &macroblocks}) {
        const sim::Clip::Picture& picture = clip->pictures[0];
        Testbed bed;
        sim::Dx11Device& device = bed.OpenDx11();
        const auto makeTarget = [&](bool isProtected) {
            return device.CreateSurface({.width = picture.width,
                                         .height = picture.height,
                                         .use = sim::Use::DecodeTarget,
                                         .isProtected = isProtected});
        };
        const sim::SurfaceHandle plain = makeTarget(false), secret = makeTarget(true);
        sim::VideoDecoder decoder(device, clip->stream, picture.width, picture.height);
        const auto expectBothPictures = [&] {
            EXPECT_EQ(decoder.Decode(secret, picture.buffers), 0u);
            EXPECT_EQ(decoder.Decode(plain, picture.buffers), 0u);
            EXPECT_TRUE(std::ranges::equal(device.View(secret).bytes, device.View(plain).bytes));
        };
        expectBothPictures();
        bed.faults.FailAllocation(1);
        EXPECT_NE(decoder.Decode(secret, picture.buffers), 0u);
        expectBothPictures();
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
