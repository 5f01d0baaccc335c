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

constexpr uint32_t kOk = 0, kOutOfMemory = 0x8007000E, kStillDrawing = 0x8876086D, kInvalidCall = 0x8876086C,
                   kFailed = 0x80004005;

/// A host interface, and its error codes for senseless calls.
struct Host {
    const char* name;
    std::unique_ptr<sim::VideoPath> (*open)(Testbed& bed);
    uint32_t refused;    ///< for buffers that make no sense
    uint32_t unbegun;    ///< for the end of a picture that wasn't begun
    uint32_t unwritten;  ///< for the end of a picture whose target no engine can write
    /// for the end of a picture that can't be decoded; the interface may also report success and leave it
    /// black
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

/// A mistake that an application makes before it decodes a picture properly.
struct Slip {
    const char* name;
    void (*make)(const Host& host, VideoDecoder& decoder, sim::SurfaceHandle target,
                 const PictureBuffers& buffers);
};

uint32_t Execute(VideoDecoder& decoder, const PictureBuffers& buffers) {
    return decoder.Execute(decoder.Fill(buffers));
}

constexpr Slip kSlips[] = {
    {"the end of no picture",
     [](auto& host, auto& decoder, auto, auto&) { EXPECT_EQ(decoder.End(), host.unbegun); }},
    {"a picture without a beginning",
     [](auto& host, auto& decoder, auto, auto& buffers) {
         EXPECT_EQ(Execute(decoder, buffers), kOk);
         EXPECT_EQ(decoder.End(), host.unbegun);
     }},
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

TEST(Misuse, OfOnePictureSparesTheNext) {
    for (const Host& host : kHosts) {
        for (const auto& [name, chip] : kFilmOfEachCodec) {
            for (const Slip& slip : kSlips) {
                SCOPED_TRACE(std::string(slip.name) + " in " + name + " through " + host.name);
                Testbed bed({.chip = chip});
                Screening screening(host.open(bed), Film::Get(name));
                if (!screening.Next()) break;
                slip.make(host, screening.player.Decoder(), screening.player.NextTarget(),
                          screening.player.Next().buffers);
                screening.Next();
            }
        }
    }
}

struct Damage {
    const char* name;
    BufferKind kind;  ///< of the damaged buffer; not every codec has all kinds
    void (*apply)(HostCompressedBuffer& buffer, std::span<std::byte> data, sim::SurfaceHandle target);
};

/// Changes the location of a slice, which is in one of two record types.
void ChangeSlice(const HostCompressedBuffer& buffer, std::span<std::byte> data, uint32_t location) {
    constexpr uint32_t kBytes = 0x20;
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
    {"a slice behind the bitstream", BufferKind::SliceControl,
     [](auto& buffer, auto data, auto) { ChangeSlice(buffer, data, 0x100000); }},
    {"a slice around the end of all numbers", BufferKind::SliceControl,
     [](auto& buffer, auto data, auto) { ChangeSlice(buffer, data, 0xFFFFFFF0); }},
};

void ExpectRefused(const Host& host, const FilmOfCodec& film, const Damage& damage) {
    Testbed bed({.chip = film.chip});
    Screening screening(host.open(bed), Film::Get(film.name));
    if (!screening.Next()) return;
    VideoDecoder& decoder = screening.player.Decoder();
    const sim::SurfaceHandle target = screening.player.NextTarget();
    const PictureBuffers& picture = screening.player.Next().buffers;
    const auto damaged = std::ranges::find(picture, damage.kind, &sim::PictureBuffer::kind);
    if (damaged == picture.end()) return;
    std::vector<HostCompressedBuffer> buffers = decoder.Fill(picture);
    HostCompressedBuffer& buffer = buffers[static_cast<size_t>(damaged - picture.begin())];
    damage.apply(buffer, decoder.Device().View({buffer.resource}).bytes, target);
    EXPECT_EQ(decoder.Begin(target), kOk);
    EXPECT_EQ(decoder.Execute(buffers), host.refused);
    EXPECT_EQ(decoder.End(), host.unfinished);
    screening.Next();
}

/// With this logging switched on, the event log says that a picture was refused, and where in the code.
TEST(Misuse, OfBuffersIsNoted) {
    for (const BufferKind kind : {BufferKind::Parameters, BufferKind::Matrices, BufferKind::Bitstream}) {
        std::vector<uint32_t> files;
        {
            Testbed bed({.settings = {{"DebugLogLevels", std::string(44, 'F')}}});
            bed.Machine().onEvent = [&files](const platform::LogEvent& event) {
                constexpr size_t kRecordBytes = 16, kFile = 8;
                for (size_t at = 0; at < event.data.size(); at += kRecordBytes)
                    files.push_back(sim::ReadU32(event.data, at + kFile));
            };
            sim::ClipPlayer player(bed.OpenDx9(), Film::Get("h264_high.h264").clip);
            PictureBuffers buffers = player.Next().buffers;
            std::ranges::find(buffers, kind, &sim::PictureBuffer::kind)->data.resize(1);
            player.Decoder().Decode(player.NextTarget(), buffers);
        }
        EXPECT_THAT(files, testing::Contains(SourceFileId("src/decode/codecs/vld_decoder_base.cpp")))
            << static_cast<int>(kind);
    }
}

TEST(Misuse, OfBuffersIsRefused) {
    for (const Host& host : kHosts) {
        for (const FilmOfCodec& film : kFilmOfEachCodec) {
            const std::string name = film.name;
            const bool findsSlices = name.ends_with(".hevc") || name.ends_with(".vp9");
            for (const Damage& damage : kDamages) {
                SCOPED_TRACE(std::string(damage.name) + " in " + name + " through " + host.name);
                if (damage.kind == BufferKind::SliceControl && findsSlices) continue;
                ExpectRefused(host, film, damage);
            }
        }
    }
}

/// A picture is refused if its size or its number of references makes no sense. Decoding continues with the
/// next one.
TEST(Misuse, OfSizesSparesTheStream) {
    struct Nonsense {
        const char* film;
        void (*write)(PictureBuffers& buffers);
    };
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
        for (const auto& [film, write] : kNonsense) {
            SCOPED_TRACE(std::string(film) + " through " + host.name);
            Testbed bed;
            Screening screening(host.open(bed), Film::Get(film));
            for (int i = 0; i < 3; ++i) ASSERT_TRUE(screening.Next());
            const sim::Clip::Picture& picture = screening.player.Next();
            PictureBuffers buffers = picture.buffers;
            write(buffers);
            VideoDecoder& decoder = screening.player.Decoder();
            const sim::SurfaceHandle target =
                decoder.Device().CreateSurface({.width = picture.width, .height = picture.height});
            EXPECT_NE(decoder.Decode(target, buffers), kOk);
            for (int i = 0; i < 6; ++i) ASSERT_TRUE(screening.Next());
            decoder.Device().DestroySurface(target);
        }
    }
}

TEST(Misuse, OfALockedTarget) {
    for (const Host& host : kHosts) {
        SCOPED_TRACE(host.name);
        Testbed bed;
        Screening screening(host.open(bed), Film::Get("h264_main.h264"));
        while (screening.player.HasNext() && !HasFailure()) {
            const sim::SurfaceHandle target = screening.player.NextTarget();
            ASSERT_TRUE(bed.allocations.Lock(target, {}));
            screening.Next();
            EXPECT_TRUE(bed.allocations.Unlock(target));
        }
    }
}

/// The engine reports wrong picture numbers.
TEST(Misuse, OfFeedbackByTheEngine) {
    const Film& film = Film::Get("h264_baseline.h264");
    constexpr int kNextKeyPicture = 6;
    for (const auto& [wrongAnswers, refusedPictures] : {std::pair(1, 0), {4, 1}}) {
        Testbed bed;
        auto newEngine = std::make_unique<sim::DecodeEngine>();
        sim::DecodeEngine& engine = *newEngine;
        bed.gpu.SetEngine(sim::Engine::Decode, std::move(newEngine));
        sim::ClipPlayer player(bed.OpenDx9(), film.clip);
        int refused = 0;
        for (int i = 0; i < kNextKeyPicture; ++i) {
            if (i < wrongAnswers) engine.AnswerNext(0, 1000);
            refused += player.DecodeNext() == kOutOfMemory;
        }
        EXPECT_EQ(refused, refusedPictures);
        player.Show();
        while (player.HasNext()) {
            const size_t picture = player.Next().shown;
            EXPECT_EQ(player.DecodeNext(), kOk);
            EXPECT_THAT(player.Show(), testing::ElementsAre(film.frames[picture]));
        }
    }
}

}  // namespace
}  // namespace mmd::misuse_test
