#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mmd/h264_records.h"
#include "mmd/hevc_records.h"
#include "mmd/mpeg2_records.h"
#include "mmd/picture_records.h"
#include "player/film.h"
#include "services/trace.h"
#include "simulator/gpu/engines/decode_engine.h"

namespace mmd::misuse_test {
namespace {

using mmd::HostCompressedBuffer;
using mmd::HostShortSlice;
using mmd::HostSlice;
using sim::BufferKind;
using sim::PictureBuffers;
using sim::Testbed;
using sim::VideoDecoder;

// Results of the host's calls.
constexpr uint32_t kOk = 0, kOutOfMemory = 0x8007000E, kStillDrawing = 0x8876086D, kInvalidCall = 0x8876086C,
                   kFailed = 0x80004005;

/// A host interface, and its error codes for wrong calls.
struct Host {
    const char* name;
    std::unique_ptr<sim::VideoPath> (*open)(Testbed& bed);
    uint32_t refused;    ///< for invalid buffers
    uint32_t unbegun;    ///< for the end of a picture that wasn't begun
    uint32_t unwritten;  ///< for the end of a picture whose target no engine can write
    /// for the end of a picture that can't be decoded; the interface may also report success and leave the
    /// picture black
    uint32_t unfinished;
};
constexpr Host kHosts[] = {
    {"Direct3D 9", [](Testbed& bed) { return sim::MakeVideoPath(bed.OpenDx9()); }, kOutOfMemory, kInvalidCall,
     kStillDrawing, kStillDrawing},
    {"Direct3D 11", [](Testbed& bed) { return sim::MakeVideoPath(bed.OpenDx11()); }, kFailed, kFailed,
     kFailed, kOk},
};

PictureBuffers Without(PictureBuffers buffers, std::initializer_list<BufferKind> kinds) {
    std::erase_if(buffers, [&](const sim::PictureBuffer& buffer) {
        return std::ranges::find(kinds, buffer.kind) != kinds.end();
    });
    return buffers;
}

/// A wrong call, or several, that an application makes before it decodes a picture correctly.
struct Mistake {
    const char* name;
    void (*make)(const Host& host, VideoDecoder& decoder, sim::SurfaceHandle target,
                 const PictureBuffers& buffers);
};

uint32_t Execute(VideoDecoder& decoder, const PictureBuffers& buffers) {
    return decoder.Execute(decoder.Fill(buffers));
}

constexpr Mistake kMistakes[] = {
    {"the end of no picture",
     [](auto& host, auto& decoder, auto, auto&) { EXPECT_EQ(decoder.End(), host.unbegun); }},
    {"a picture without a beginning",
     [](auto& host, auto& decoder, auto, auto& buffers) {
         EXPECT_EQ(Execute(decoder, buffers), kOk);
         EXPECT_EQ(decoder.End(), host.unbegun);
     }},
    // Applications may end a picture for which they have sent nothing, but not an incomplete one.
    {"a picture without buffers",
     [](auto&, auto& decoder, auto target, auto&) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(decoder.End(), kOk);
     }},
    {"a picture without data",
     [](auto& host, auto& decoder, auto target, auto& buffers) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(Execute(decoder, Without(buffers, {BufferKind::Bitstream, BufferKind::SliceControl})),
                   kOk);
         EXPECT_EQ(decoder.End(), host.unfinished);
     }},
    {"a picture without parameters",
     [](auto& host, auto& decoder, auto target, auto& buffers) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(Execute(decoder, Without(buffers, {BufferKind::Parameters})), kOk);
         EXPECT_EQ(decoder.End(), host.unfinished);
     }},
    {"a target that no engine writes",
     [](auto& host, auto& decoder, auto, auto& buffers) {
         const sim::SurfaceHandle window = decoder.Device().CreateSurface(
             {.width = 1024, .height = 768, .format = sim::kXrgb8888, .use = sim::Use::DecodeTarget});
         EXPECT_EQ(decoder.Decode(window, buffers), host.unwritten);
         decoder.Device().DestroySurface(window);
     }},
    {"a picture that is dropped",
     [](auto&, auto& decoder, auto target, auto& buffers) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(Execute(decoder, buffers), kOk);
     }},
};

TEST(VideoDecoder, DecodesTheNextPictureAfterWrongCalls) {
    for (const Host& host : kHosts) {
        for (const auto& [name, chip] : kVideoOfEachCodec) {
            for (const Mistake& mistake : kMistakes) {
                SCOPED_TRACE(std::string(mistake.name) + " in " + name + " through " + host.name);
                Testbed bed({.chip = chip});
                CheckedPlayback playback(host.open(bed), TestVideo::Get(name));
                if (!playback.Next()) break;
                mistake.make(host, playback.player.Decoder(), playback.player.NextTarget(),
                             playback.player.Next().buffers);
                playback.Next();
            }
        }
    }
}

/// A buffer that an application has filled wrongly.
struct Damage {
    const char* name;
    BufferKind kind;  ///< of the damaged buffer; not every codec has all kinds
    void (*apply)(HostCompressedBuffer& buffer, std::span<std::byte> data, sim::SurfaceHandle target);
};

/// Changes the location of a slice, which is in one of two record types.
void ChangeSlice(const HostCompressedBuffer& buffer, std::span<std::byte> data, uint32_t location) {
    constexpr uint32_t kBytes = 0x20;  // size of the slice
    if (buffer.dataSize % sizeof(HostSlice) == 0) {
        const HostSlice slice{.bits = 8 * kBytes, .location = location};
        std::memcpy(data.data(), &slice, sizeof(slice));
    } else {
        const HostShortSlice slice{.location = location, .bytes = kBytes};
        std::memcpy(data.data(), &slice, sizeof(slice));
    }
}

constexpr Damage kDamages[] = {
    {"short parameters", BufferKind::Parameters, [](auto& buffer, auto, auto) { --buffer.dataSize; }},
    {"long parameters", BufferKind::Parameters, [](auto& buffer, auto, auto) { ++buffer.dataSize; }},
    {"short matrices", BufferKind::Matrices, [](auto& buffer, auto, auto) { buffer.dataSize = 100; }},
    {"empty matrices", BufferKind::Matrices, [](auto& buffer, auto, auto) { buffer.dataSize = 0; }},
    {"a picture in place of a buffer", BufferKind::Parameters,
     [](auto& buffer, auto, auto target) { buffer.resource = target.resource; }},
    {"a slice after the end of the bitstream", BufferKind::SliceControl,
     [](auto& buffer, auto data, auto) { ChangeSlice(buffer, data, 0x100000); }},
    {"a slice whose end overflows 32 bits", BufferKind::SliceControl,
     [](auto& buffer, auto data, auto) { ChangeSlice(buffer, data, 0xFFFFFFF0); }},
};

/// Decodes a picture with the wrong buffer, and then correctly. Fails if the decoder accepts the buffer, or
/// doesn't decode the correct picture.
void ExpectRefused(const Host& host, const ClipOfCodec& video, const Damage& damage) {
    Testbed bed({.chip = video.chip});
    CheckedPlayback playback(host.open(bed), TestVideo::Get(video.name));
    if (!playback.Next()) return;
    VideoDecoder& decoder = playback.player.Decoder();
    const sim::SurfaceHandle target = playback.player.NextTarget();
    const PictureBuffers& picture = playback.player.Next().buffers;
    const auto damaged = std::ranges::find(picture, damage.kind, &sim::PictureBuffer::kind);
    if (damaged == picture.end()) return;
    std::vector<HostCompressedBuffer> buffers = decoder.Fill(picture);
    HostCompressedBuffer& buffer = buffers[static_cast<size_t>(damaged - picture.begin())];
    damage.apply(buffer, decoder.Device().View({buffer.resource}).bytes, target);
    EXPECT_EQ(decoder.Begin(target), kOk);
    EXPECT_EQ(decoder.Execute(buffers), host.refused);
    EXPECT_EQ(decoder.End(), host.unfinished);
    playback.Next();
}

/// With this logging switched on, the event log says that a picture was refused, and by which source file.
TEST(VideoDecoder, LogsTheSourceFileThatRefusesABuffer) {
    for (const BufferKind kind : {BufferKind::Parameters, BufferKind::Matrices, BufferKind::Bitstream}) {
        // Decode a picture with a buffer of one byte, and collect the files that the log names.
        std::vector<uint32_t> files;
        {
            Testbed bed({.settings = {{"DebugLogLevels", std::string(44, 'F')}}});  // switches on all logs
            bed.Machine().onEvent = [&files](const platform::LogEvent& event) {
                constexpr size_t kRecordBytes = 16, kFile = 8;  // an event has several records
                for (size_t at = 0; at < event.data.size(); at += kRecordBytes)
                    files.push_back(sim::ReadU32(event.data, at + kFile));
            };
            sim::ClipPlayer player(bed.OpenDx9(), TestVideo::Get("h264_high.h264").clip);
            PictureBuffers buffers = player.Next().buffers;
            std::ranges::find(buffers, kind, &sim::PictureBuffer::kind)->data.resize(1);
            player.Decoder().Decode(player.NextTarget(), buffers);
        }
        EXPECT_THAT(files, testing::Contains(SourceFileId("src/decode/codecs/vld_decoder_base.cpp")))
            << static_cast<int>(kind);
    }
}

TEST(VideoDecoder, RefusesInvalidBuffersAndDecodesTheNextPicture) {
    for (const Host& host : kHosts) {
        for (const ClipOfCodec& video : kVideoOfEachCodec) {
            const std::string name = video.name;
            // For these codecs, the engine finds slices itself, and the decoder ignores slice control.
            const bool findsSlices = name.ends_with(".hevc") || name.ends_with(".vp9");
            for (const Damage& damage : kDamages) {
                SCOPED_TRACE(std::string(damage.name) + " in " + name + " through " + host.name);
                if (damage.kind == BufferKind::SliceControl && findsSlices) continue;
                ExpectRefused(host, video, damage);
            }
        }
    }
}

TEST(VideoDecoder, ContinuesAfterPicturesWithImpossibleSizeOrReferenceCount) {
    // A clip, and a change of a picture's parameters.
    struct Nonsense {
        const char* video;
        void (*write)(PictureBuffers& buffers);
    };
    // Pictures of 32768 blocks in each direction, and 200 references, where the standards allow 16.
    constexpr Nonsense kNonsense[] = {
        {"h264_main.h264",
         [](PictureBuffers& buffers) {
             Change<HostH264Parameters>(buffers, BufferKind::Parameters, [](HostH264Parameters& record) {
                 record.widthInMbsMinus1 = record.heightInMbsMinus1 = 0x7FFF;
             });
         }},
        {"h264_main.h264",
         [](PictureBuffers& buffers) {
             Change<HostH264Parameters>(buffers, BufferKind::Parameters,
                                        [](HostH264Parameters& record) { record.referenceFrames = 200; });
         }},
        {"hevc_main.hevc",
         [](PictureBuffers& buffers) {
             Change<HostHevcParameters>(buffers, BufferKind::Parameters, [](HostHevcParameters& record) {
                 record.widthInMinBlocks = record.heightInMinBlocks = 0x7FFF;
             });
         }},
        {"hevc_main.hevc",
         [](PictureBuffers& buffers) {
             Change<HostHevcParameters>(buffers, BufferKind::Parameters,
                                        [](HostHevcParameters& record) { record.maxPicturesMinus1 = 200; });
         }},
    };
    for (const Host& host : kHosts) {
        for (const auto& [video, write] : kNonsense) {
            SCOPED_TRACE(std::string(video) + " through " + host.name);
            Testbed bed;
            CheckedPlayback playback(host.open(bed), TestVideo::Get(video));
            // Play three pictures, then decode the next one with wrong parameters into another target.
            for (int i = 0; i < 3; ++i) ASSERT_TRUE(playback.Next());
            const sim::Clip::Picture& picture = playback.player.Next();
            PictureBuffers buffers = picture.buffers;
            write(buffers);
            VideoDecoder& decoder = playback.player.Decoder();
            const sim::SurfaceHandle target =
                decoder.Device().CreateSurface({.width = picture.width, .height = picture.height});
            EXPECT_NE(decoder.Decode(target, buffers), kOk);
            // From this picture on, the application decodes correctly.
            for (int i = 0; i < 6; ++i) ASSERT_TRUE(playback.Next());
            decoder.Device().DestroySurface(target);
        }
    }
}

TEST(VideoDecoder, DecodesIntoTargetsThatTheApplicationHasLocked) {
    for (const Host& host : kHosts) {
        SCOPED_TRACE(host.name);
        Testbed bed;
        CheckedPlayback playback(host.open(bed), TestVideo::Get("h264_main.h264"));
        while (playback.player.HasNext() && !HasFailure()) {
            const sim::SurfaceHandle target = playback.player.NextTarget();
            ASSERT_TRUE(bed.allocations.Lock(target, {}));
            playback.Next();
            EXPECT_TRUE(bed.allocations.Unlock(target));
        }
    }
}

/// The decoder resets the stream after a wrong report. After the fourth one in a row, it refuses a picture.
/// From the next key frame on, all pictures must be correct.
TEST(VideoDecoder, RecoversWhenTheGpuReportsWrongPictureNumbers) {
    const TestVideo& video = TestVideo::Get("h264_baseline.h264");
    constexpr int kNextKeyFrame = 6;
    for (const auto& [wrongAnswers, refusedPictures] : {std::pair(1, 0), {4, 1}}) {
        Testbed bed;
        auto newEngine = std::make_unique<sim::DecodeEngine>();
        sim::DecodeEngine& engine = *newEngine;
        bed.gpu.SetEngine(sim::Engine::Decode, std::move(newEngine));
        sim::ClipPlayer player(bed.OpenDx9(), video.clip);
        int refused = 0;
        for (int i = 0; i < kNextKeyFrame; ++i) {
            constexpr uint32_t kWrongNumber = 1000;
            if (i < wrongAnswers) engine.AnswerNext(0, kWrongNumber);
            refused += player.DecodeNext() == kOutOfMemory;
        }
        EXPECT_EQ(refused, refusedPictures);
        player.Show();
        while (player.HasNext()) {
            const size_t picture = player.Next().shown;
            EXPECT_EQ(player.DecodeNext(), kOk);
            EXPECT_THAT(player.Show(), testing::ElementsAre(video.frames[picture]));
        }
    }
}

}  // namespace
}  // namespace mmd::misuse_test
