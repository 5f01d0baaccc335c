#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mmd/h264_records.h"
#include "player/film.h"
#include "simulator/gpu/engines/decode_engine.h"

namespace {

using mmd::HostCompressedBuffer;
using mmd::HostH264Parameters;
using mmd::HostShortSlice;
using sim::BufferKind;
using sim::PictureBuffers;
using sim::Testbed;
using sim::VideoDecoder;

constexpr uint32_t kOk = 0, kOutOfMemory = 0x8007000E, kStillDrawing = 0x8876086D;

/// What a careless application does before it decodes a picture properly.
struct Slip {
    const char* name;
    void (*make)(VideoDecoder& decoder, sim::SurfaceHandle target, const PictureBuffers& buffers);
};

uint32_t Execute(VideoDecoder& decoder, const PictureBuffers& buffers) {
    return decoder.Execute(decoder.Fill(buffers));
}

constexpr Slip kSlips[] = {
    {"the end of no picture", [](auto& decoder, auto, auto&) { EXPECT_EQ(decoder.End(), kStillDrawing); }},
    {"a picture without a beginning",
     [](auto& decoder, auto, auto& buffers) {
         EXPECT_EQ(Execute(decoder, buffers), kOk);
         EXPECT_EQ(decoder.End(), kStillDrawing);
     }},
    {"a picture without buffers",
     [](auto& decoder, auto target, auto&) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(decoder.End(), kOk);
     }},
    {"a picture without slices",
     [](auto& decoder, auto target, auto& buffers) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(Execute(decoder, {buffers[0], buffers[1]}), kOk);
         EXPECT_EQ(decoder.End(), kStillDrawing);
     }},
    {"a picture without parameters",
     [](auto& decoder, auto target, auto& buffers) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(Execute(decoder, {buffers[1], buffers[2], buffers[3]}), kOk);
         EXPECT_EQ(decoder.End(), kStillDrawing);
     }},
    {"a picture that is dropped",
     [](auto& decoder, auto target, auto& buffers) {
         EXPECT_EQ(decoder.Begin(target), kOk);
         EXPECT_EQ(Execute(decoder, buffers), kOk);
     }},
};

TEST(Misuse, OfOnePictureSparesTheNext) {
    for (const char* name : {"h264_main.h264", "hevc_main.hevc"}) {
        Testbed bed;
        Screening screening(bed.OpenDx9(), Film::Get(name));
        for (const Slip& slip : kSlips) {
            SCOPED_TRACE(std::string(slip.name) + " in " + name);
            slip.make(screening.player.Decoder(), screening.player.NextTarget(),
                      screening.player.Next().buffers);
            if (!screening.Next()) break;
        }
    }
}

struct Damage {
    const char* name;
    void (*apply)(std::vector<HostCompressedBuffer>& buffers, std::span<std::byte> slices,
                  sim::SurfaceHandle target);
};

/// In the order in which the clips have their buffers.
enum Buffer : size_t { kParameters, kMatrices, kBitstream, kSliceControl };

void ChangeSlice(std::span<std::byte> slices, uint32_t location, uint32_t bytes) {
    const HostShortSlice slice{.location = location, .bytes = bytes};
    std::memcpy(slices.data(), &slice, sizeof(slice));
}

constexpr Damage kDamages[] = {
    {"short parameters", [](auto& buffers, auto, auto) { --buffers[kParameters].dataSize; }},
    {"long parameters", [](auto& buffers, auto, auto) { ++buffers[kParameters].dataSize; }},
    {"short matrices", [](auto& buffers, auto, auto) { --buffers[kMatrices].dataSize; }},
    {"empty matrices", [](auto& buffers, auto, auto) { buffers[kMatrices].dataSize = 0; }},
    {"a picture in place of a buffer",
     [](auto& buffers, auto, auto target) { buffers[kMatrices].resource = target.resource; }},
    {"a bitstream shorter than its first slice",
     [](auto& buffers, auto, auto) { buffers[kBitstream].dataSize = 16; }},
    {"a slice behind the bitstream",
     [](auto& buffers, auto slices, auto) { ChangeSlice(slices, buffers[kBitstream].dataSize, 1); }},
    {"a slice around the end of all numbers",
     [](auto&, auto slices, auto) { ChangeSlice(slices, 0xFFFFFFF0, 0x20); }},
};
/// HEVC needs no slice control.
constexpr std::span kHevcDamages = std::span(kDamages).first(5);

TEST(Misuse, OfBuffersIsRefused) {
    const std::pair<const char*, std::span<const Damage>> films[] = {{"h264_main.h264", kDamages},
                                                                     {"hevc_main.hevc", kHevcDamages}};
    for (const auto& [name, damages] : films) {
        Testbed bed;
        Screening screening(bed.OpenDx9(), Film::Get(name));
        for (const Damage& damage : damages) {
            SCOPED_TRACE(std::string(damage.name) + " in " + name);
            VideoDecoder& decoder = screening.player.Decoder();
            const sim::SurfaceHandle target = screening.player.NextTarget();
            std::vector<HostCompressedBuffer> buffers = decoder.Fill(screening.player.Next().buffers);
            const sim::SurfaceHandle slices{buffers[kSliceControl].resource};
            damage.apply(buffers, decoder.Device().View(slices).bytes, target);
            EXPECT_EQ(decoder.Begin(target), kOk);
            EXPECT_EQ(decoder.Execute(buffers), kOutOfMemory);
            EXPECT_EQ(decoder.End(), kStillDrawing);
            if (!screening.Next()) break;
        }
    }
}

TEST(Misuse, OfALockedTarget) {
    Testbed bed;
    Screening screening(bed.OpenDx9(), Film::Get("h264_main.h264"));
    while (screening.player.HasNext() && !HasFailure()) {
        const sim::SurfaceHandle target = screening.player.NextTarget();
        ASSERT_TRUE(bed.allocations.Lock(target, {}));
        screening.Next();
        EXPECT_TRUE(bed.allocations.Unlock(target));
    }
}

/// The engine mixes up its pictures' numbers.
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
