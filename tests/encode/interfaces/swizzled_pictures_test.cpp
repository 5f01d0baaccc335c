#include <algorithm>
#include <cstdint>
#include <gtest/gtest.h>
#include <map>
#include <span>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "simulator/host/testbed.h"
#include "simulator/player/frame.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/packet_list.h"

// Surfaces that the host stores in tiles. Some tiling modes can be read by the encode engine, others are
// copied first.

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. `ChipFor(142, 145)` is a later GPU of family 142,
// which has the second generation, too.

namespace mmd::swizzled_pictures_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PropertyFilm;

/// In these tests, "tiled" means that neighbouring pieces of this size, in bytes, are swapped. Any order will
/// do, as long as only the GPU's model knows it.
constexpr uint32_t kPiece = 64;

/// Draws a picture into a tiled surface.
void DrawTiled(const sim::SurfaceView& surface, const sim::Frame& picture) {
    sim::DrawFrame(surface, picture);
    for (size_t at = 0; at + 2 * kPiece <= surface.bytes.size(); at += 2 * kPiece) {
        const auto first = surface.bytes.begin() + static_cast<ptrdiff_t>(at);
        std::swap_ranges(first, first + kPiece, first + kPiece);
    }
}

/// A GPU, and the position of the tiling in its packets.
struct Gpu {
    sim::Chip chip;
    uint32_t packet;                 ///< type of the packet that describes a picture
    size_t mode;                     ///< index of its value with the tiling mode
    uint32_t chromaPitch;            ///< expected in the packet: in pairs of samples, or in samples
    std::vector<uint32_t> readable;  ///< the host's numbers of the tiling modes that the engine can read
    std::vector<uint32_t> others;    ///< some modes that it can't read, so that pictures are copied
};
// GPU, type of the packet, index of the tiling mode in it, chroma pitch, readable modes, and others.
// `ChipFor` takes the family and the revision. A row of chroma has 512 samples, Cb and Cr by turns.
const Gpu kGpus[] = {
    {sim::kChip130, 12, 9, 512, {}, {4, 10}},
    {sim::kChip141, 12, 9, 512, {2, 6, 10}, {5, 9}},
    {sim::kChip142, 11, 8, 256, {1, 5, 9, 25}, {10}},
    {sim::ChipFor(142, 145), 15, 8, 256, {1, 5, 9, 25, 27}, {10}},
    {sim::kChip143, 15, 8, 256, {1, 5, 9, 25, 27}, {10}},
    {sim::kChip146, 15, 8, 256, {1, 5, 9, 25, 27}, {10}},
};

/// An application that encodes one picture with each encoder from a surface with the tiling `mode`.
template <typename Device>
class Recorder {
public:
    Recorder(sim::Testbed& bed, Device& device, uint32_t mode)
        : bed_(bed),
          device_(device),
          surface_(device.CreateSurface(
              {.width = kWidth, .height = kHeight, .tiling = mode, .isForEncoder = true})) {}

    /// Expects the right picture, and `expectedMode` in the engine's packet; 0: linear.
    void Record(const PropertyFilm::Codec& codec, const Gpu& gpu, uint32_t expectedMode) {
        PropertyFilm film(device_, codec);
        if (!film.encoder) return;
        ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.encoder.SetSurface(codec.input, surface_), 0u);
        const size_t sent = bed_.journal.submissions.size();
        DrawTiled(device_.View(surface_), encode_test::DrawPicture(1));
        ASSERT_EQ(film.encoder.Encode(), 0u);
        film.Collect();
        ExpectPicture(codec.decode(film.stream));
        const PacketList packets = PacketsOf(bed_.journal.submissions, sent);
        ASSERT_TRUE(packets.contains(gpu.packet));
        // The packet must describe the surface, or its linear copy.
        const std::vector<uint32_t>& picture = packets.at(gpu.packet)[0];
        constexpr size_t kPitches = 6;  // index of the pitch of luma, before that of chroma
        EXPECT_EQ(picture.at(kPitches), 512u) << "320 pixels and padding";
        EXPECT_EQ(picture.at(kPitches + 1), gpu.chromaPitch);
        EXPECT_EQ(picture.at(gpu.mode), expectedMode);
    }
    /// The same on the first encode engine, if the GPU has it.
    void RecordOnFirstEngine() {
        sim::VideoEncoder encoder(device_, {.width = kWidth, .height = kHeight});
        if (!encoder) return;
        DrawTiled(device_.View(surface_), encode_test::DrawPicture(1));
        ASSERT_EQ(encoder.Encode(surface_), 0u);
        const auto outputs = encoder.Take();
        ASSERT_EQ(outputs.size(), 1u);
        ExpectPicture(sim::DecodeH264(outputs[0].data));
    }

private:
    static void ExpectPicture(const std::vector<sim::Frame>& shown) {
        ASSERT_EQ(shown.size(), 1u);
        EXPECT_TRUE(shown[0] == encode_test::DrawPicture(1));
    }

    sim::Testbed& bed_;
    Device& device_;
    const sim::SurfaceHandle surface_;
};

template <typename Device>
void RecordWithAll(sim::Testbed& bed, Device& device, const Gpu& gpu, uint32_t mode, uint32_t expectedMode) {
    Recorder recorder(bed, device, mode);
    for (const PropertyFilm::Codec& codec : {encode_test::kHevcCodec, encode_test::kH264Codec}) {
        SCOPED_TRACE(testing::Message() << "interface " << encode_test::NameOf(codec.interface));
        recorder.Record(codec, gpu, expectedMode);
    }
    recorder.RecordOnFirstEngine();
}

/// All encoders of each GPU generation, on both Direct3D versions.
TEST(TiledSurfaces, AreEncodedCorrectlyInEachTilingMode) {
    for (const Gpu& gpu : kGpus) {
        for (const bool isReadable : {true, false}) {
            for (const uint32_t mode : isReadable ? gpu.readable : gpu.others) {
                SCOPED_TRACE(testing::Message()
                             << "GPU family " << gpu.chip.family << ", tiling mode " << mode);
                sim::Testbed bed({.chip = gpu.chip});
                // `DrawTiled` swaps the same pieces: those whose addresses differ in the bit `kPiece`.
                bed.gpu.GetMemory().SetTiles([](uint64_t, uint32_t x, uint32_t y, uint32_t pitch) {
                    return uint64_t{y} * pitch + (x ^ kPiece);
                });
                const uint32_t expectedMode = isReadable ? mode : 0;  // others are copied first
                RecordWithAll(bed, bed.OpenDx9(), gpu, mode, expectedMode);
                RecordWithAll(bed, bed.OpenDx11(), gpu, mode, expectedMode);
                if (HasFatalFailure()) return;
            }
        }
    }
}

/// Whether these bytes are in a linear surface of the GPU.
bool HasLinearCopy(const sim::Memory& memory, std::span<const std::byte> bytes) {
    return std::ranges::any_of(memory.All(), [&](const sim::Memory::Pin& block) {
        const bool isInTiles = !block->planes.empty() && block->planes[0].tiledElement != 0;
        return !isInTiles && !std::ranges::search(block->bytes, bytes).empty();
    });
}

/// Engines support tiling for the input picture only. Other surfaces that belong to a picture must be copied.
TEST(TiledSurfaces, AreCopiedIfTheyHoldQuantizerMapsOrSecondPictures) {
    struct Further {
        uint32_t mapMode, map, picture;  // ids of properties
    };
    constexpr Further kOfHevc{encode_test::Hevc102::kQpMapMode, encode_test::Hevc102::kQpMapBuffer,
                              encode_test::Hevc102::kReadPicture},
        kOfH264{encode_test::H264::kQpMapMode, encode_test::H264::kQpMapBuffer,
                encode_test::H264::kReadPicture};
    for (const sim::Chip& chip : {sim::kChip142, sim::kChip143, sim::kChip146}) {
        for (const PropertyFilm::Codec& codec : {encode_test::kHevcCodec, encode_test::kH264Codec}) {
            SCOPED_TRACE(testing::Message()
                         << "GPU family " << chip.family << ", " << encode_test::NameOf(codec.interface));
            sim::Testbed bed({.chip = chip, .tilesPictures = true});
            sim::Dx9Device& device = bed.OpenDx9();
            PropertyFilm film(device, codec);
            const Further& ids = codec.interface == encode_test::Interface::H264 ? kOfH264 : kOfHevc;
            ASSERT_EQ(film.encoder.Set(ids.mapMode, 1), 0u);  // the engine reads a map of quantisers
            ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
            const sim::SurfaceHandle map = device.CreateSurface(
                                         {.width = 32, .height = 16, .format = sim::kArgb8888}),
                                     picture = device.CreateSurface({.width = kWidth, .height = kHeight});
            // Write values into one row of each surface that are nowhere else in memory.
            const std::span<std::byte> row = device.View(map).Row(0, 5),
                                       luma = device.View(picture).Row(0, 5);
            for (size_t i = 0; i < row.size(); ++i) row[i] = std::byte(7 * i + 1);
            for (size_t i = 0; i < luma.size(); ++i) luma[i] = std::byte(5 * i + 3);
            ASSERT_EQ(film.encoder.SetSurface(ids.map, map), 0u);
            ASSERT_EQ(film.encoder.SetSurface(ids.picture, picture), 0u);
            EXPECT_EQ(film.Add(), 0u);
            EXPECT_TRUE(HasLinearCopy(bed.gpu.GetMemory(), row));
            EXPECT_TRUE(HasLinearCopy(bed.gpu.GetMemory(), luma));
            EXPECT_TRUE(film.ShowsAll());
        }
    }
}

}  // namespace
}  // namespace mmd::swizzled_pictures_test
