#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "gpu/plane_bed.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/test_picture.h"

namespace mmd::hw_surface_engines_test {
namespace {

using sim::EngineBuffer;
using testing::ElementsAre;

/// From family 142 on, GPUs have other video engines.
EngineKind KindFor(const sim::Chip& chip, EngineKind older, EngineKind newer) {
    return chip.family < 142 ? older : newer;
}

/// An engine that only stores what `read` finds in its commands.
template <auto read>
struct Listener : sim::VideoEngine {
    using Found = decltype(read(std::declval<sim::Work&>()));

    explicit Listener(Found& to) : found(to) {}
    void Run(sim::Work& work) override { found = read(work); }

    Found& found;
};

TEST(SurfacePlane, SendsItsAddressToTheDecodeEngine) {
    for (const sim::Chip& chip : kPlaneChips) {
        PlaneBed bed(chip);
        std::vector<EngineBuffer> buffers;
        bed.bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<Listener<sim::ReadDecodeJob>>(buffers));
        const OwnedSurface surface = bed.Make(256, 4, SurfaceFormat::XRGB8888);
        const HwSurface& plane = *surface->MainPlane();
        bed.Run(
            [&](PacketWriter&) {
                plane.SendDecodeCommand(EngineBuffer::Message, /*start=*/0);
                plane.SendDecodeCommand(EngineBuffer::Bitstream, /*start=*/512);
            },
            KindFor(chip, EngineKind::Decode, EngineKind::NewDecode));
        const uint64_t address = plane.GetGpuAddress();
        // The last numbers are the positions of the commands in the stream, in dwords.
        EXPECT_THAT(buffers, ElementsAre(EngineBuffer{EngineBuffer::Message, address, 5},
                                         EngineBuffer{EngineBuffer::Bitstream, address + 512, 11}))
            << NameOf(chip);
    }
}

/// The fields of a decode message that describe the target.
JpegPicture DescribePicture(const VideoSurface& target, uint32_t bytes) {
    constexpr size_t kBitstreamBytes = 22, kLumaPitch = 28, kChromaOffset = 34, kChromaPitch = 38;  // dwords
    const SurfaceView& frame = *const_cast<VideoSurface&>(target).GetPlane(PlaneRole::Frame);
    std::array<uint32_t, 41> message{};
    message[kBitstreamBytes] = bytes;
    message[kLumaPitch] = frame.GetPlaneResource(0)->pitch;
    message[kChromaPitch] = frame.GetPlaneResource(1)->pitch;
    message[kChromaOffset] = static_cast<uint32_t>(frame.GetPlaneResource(1)->offset);
    return JpegPicture::FromMessage(std::as_bytes(std::span(message)));
}

TEST(SurfacePlane, ReceivesThePictureOfTheJpegEngine) {
    for (const sim::Chip& chip : kPlaneChips) {
        SCOPED_TRACE(NameOf(chip));
        constexpr uint32_t kStart = 256, kBytes = 300;
        PlaneBed bed(chip);
        const EngineKind engine = KindFor(chip, EngineKind::Jpeg, EngineKind::NewJpeg);
        const OwnedSurface bitstream = bed.Make(256, 1, SurfaceFormat::XRGB8888);
        const OwnedSurface target = bed.Make(500, 64, SurfaceFormat::NV12);
        const JpegPicture picture = DescribePicture(*target, kBytes);
        // If the data isn't an image, the engine draws its check sum into the target.
        const auto image = bed.dx9.View(bed.HandleOf(*bitstream)).bytes.subspan(kStart, kBytes);
        std::ranges::generate(image, [n = 0]() mutable { return std::byte(n++); });
        bed.Run(
            [&](PacketWriter&) {
                bitstream->MainPlane()->ProgramJpegEngine(JpegUse::Bitstream, kStart, picture);
                target->MainPlane()->ProgramJpegEngine(JpegUse::Picture, 0, picture);
                bitstream->MainPlane()->ProgramJpegEngine(JpegUse::Completion, 0, picture);
            },
            engine);
        // Older GPUs have no JPEG engine, so the target stays 0. The first and the last chroma value, 128 for
        // grey, show that the whole picture is written.
        const sim::SurfaceView result = bed.dx9.View(bed.HandleOf(*target));
        const bool hasEngine = chip.family >= 130;
        EXPECT_EQ(bed.bed.journal.submissions.empty(), !hasEngine);
        const auto shown = sim::TestPicture::Read(result.bytes, result.layout.Pitch(), result.layout.Pitch());
        EXPECT_EQ(shown.checksum, hasEngine ? sim::Crc32(image) : 0);
        EXPECT_EQ(result.Row(1, 0)[0], std::byte{hasEngine ? uint8_t{128} : uint8_t{0}});
        EXPECT_EQ(result.Row(1, 31)[499], std::byte{hasEngine ? uint8_t{128} : uint8_t{0}});
    }
}

TEST(SurfacePlane, ProgramsTheRegistersOfEachGenerationOfJpegEngine) {
    struct Case {
        sim::Chip chip;
        std::vector<std::pair<uint32_t, uint32_t>> registers;  // expected numbers and values
    };
    const Case cases[] = {
        // The tiling of luma and chroma. The lowest byte has the picture's tile mode and kind of tiling, and
        // the other bits the size of the plane's tiles.
        {sim::kChip130, {{0x3A1E, 0x30353}, {0x3A1C, 0x53}}},
        {sim::kChip141, {{0x801E, 0x303AB}, {0x801C, 0xAB}}},
        // The lowest byte has the swizzle mode instead, and 2 for its order of pixels. The third register is
        // polled until the picture is complete.
        {sim::kChip142, {{0x801E, 0x303B2}, {0x801C, 0xB2}, {0x8367, 0x8000}}},
        // The swizzle mode of luma and chroma, and the order of pixels of both: 2 << 2 | 2.
        {sim::kChip143, {{0x4024, 22}, {0x4025, 22}, {0x4027, 10}}},
    };
    const JpegPicture picture{.tiling = {0x300003, 0}, .tileMode = 3, .tilingKind = 21, .swizzleMode = 22};
    for (const Case& c : cases) {
        SCOPED_TRACE(NameOf(c.chip));
        PlaneBed bed(c.chip);
        std::vector<sim::RegisterAccess> accesses;
        bed.bed.gpu.SetEngine(sim::Engine::Jpeg,
                              std::make_unique<Listener<sim::ReadRegisterAccesses>>(accesses));
        const OwnedSurface surface = bed.Make(64, 64, SurfaceFormat::NV12);
        bed.Run([&](PacketWriter&) { surface->MainPlane()->ProgramJpegEngine(JpegUse::Picture, 0, picture); },
                KindFor(c.chip, EngineKind::Jpeg, EngineKind::NewJpeg));
        for (const auto& [number, value] : c.registers) {
            const auto access = std::ranges::find(accesses, number, &sim::RegisterAccess::number);
            ASSERT_NE(access, accesses.end()) << number;
            EXPECT_EQ(access->value, value) << number;
        }
    }
}

}  // namespace
}  // namespace mmd::hw_surface_engines_test
