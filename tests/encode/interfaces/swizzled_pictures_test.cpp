#include <algorithm>
#include <cstdint>
#include <gtest/gtest.h>
#include <map>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "simulator/host/testbed.h"
#include "simulator/player/frame.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/packet_list.h"

// Pictures that the host doesn't keep row by row.

namespace mmd::swizzled_pictures_test {
namespace {

using encode_test::kHeight;
using encode_test::kWidth;
using encode_test::PropertyFilm;

/// Any order does that only the GPU's model knows.
constexpr uint32_t kPiece = 64;

/// Draws a picture into a surface that is swizzled so.
void Draw(const sim::SurfaceView& surface, const sim::Frame& picture) {
    sim::DrawFrame(surface, picture);
    for (size_t at = 0; at + 2 * kPiece <= surface.bytes.size(); at += 2 * kPiece) {
        const auto first = surface.bytes.begin() + static_cast<ptrdiff_t>(at);
        std::swap_ranges(first, first + kPiece, first + kPiece);
    }
}

/// A GPU, and where its packets of pictures tell what.
struct Gpu {
    sim::Chip chip;
    uint32_t packet;
    size_t mode;           ///< a word
    uint32_t chromaPitch;  ///< in pairs of samples, or in samples
    std::vector<uint32_t> readable, others;
};
const Gpu kGpus[] = {
    {sim::kChip130, 12, 9, 512, {}, {4, 10}},
    {sim::kChip141, 12, 9, 512, {2, 6, 10}, {5, 9}},
    {sim::kChip142, 11, 8, 256, {1, 5, 9, 25}, {10}},
    {sim::ChipFor(142, 145), 15, 8, 256, {1, 5, 9, 25, 27}, {10}},
    {sim::kChip143, 15, 8, 256, {1, 5, 9, 25, 27}, {10}},
    {sim::kChip146, 15, 8, 256, {1, 5, 9, 25, 27}, {10}},
};

template <typename Device>
class Recorder {
public:
    Recorder(sim::Testbed& bed, Device& device, uint32_t mode)
        : bed_(bed),
          device_(device),
          surface_(device.CreateSurface(
              {.width = kWidth, .height = kHeight, .tiling = mode, .isForEncoder = true})) {}

    void Record(const PropertyFilm::Codec& codec, const Gpu& gpu, uint32_t told) {
        PropertyFilm film(device_, codec);
        if (!film.encoder) return;
        ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.encoder.SetSurface(codec.input, surface_), 0u);
        const size_t sent = bed_.journal.submissions.size();
        Draw(device_.View(surface_), encode_test::DrawPicture(1));
        ASSERT_EQ(film.encoder.Encode(), 0u);
        film.Collect();
        ExpectPicture(codec.decode(film.stream));
        const PacketList packets = PacketsOf(bed_.journal.submissions, sent);
        ASSERT_TRUE(packets.contains(gpu.packet));
        const std::vector<uint32_t>& picture = packets.at(gpu.packet)[0];
        constexpr size_t kPitches = 6;
        EXPECT_EQ(picture.at(kPitches), 512u);
        EXPECT_EQ(picture.at(kPitches + 1), gpu.chromaPitch);
        EXPECT_EQ(picture.at(gpu.mode), told);
    }
    void RecordOnFirstEngine() {
        sim::VideoEncoder encoder(device_, {.width = kWidth, .height = kHeight});
        if (!encoder) return;
        Draw(device_.View(surface_), encode_test::DrawPicture(1));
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
void RecordWithAll(sim::Testbed& bed, Device& device, const Gpu& gpu, uint32_t mode, uint32_t told) {
    Recorder recorder(bed, device, mode);
    for (const PropertyFilm::Codec& codec : {encode_test::kCodecs[0], encode_test::kCodecs[1]}) {
        SCOPED_TRACE(testing::Message() << "interface " << static_cast<uint32_t>(codec.interface));
        recorder.Record(codec, gpu, told);
    }
    recorder.RecordOnFirstEngine();
}

TEST(SwizzledPictures, AreRecorded) {
    for (const Gpu& gpu : kGpus) {
        for (const bool isReadable : {true, false}) {
            for (const uint32_t mode : isReadable ? gpu.readable : gpu.others) {
                SCOPED_TRACE(testing::Message() << gpu.chip.family << ", mode " << mode);
                sim::Testbed bed({.chip = gpu.chip});
                bed.gpu.GetMemory().SetTiles([](uint64_t, uint32_t x, uint32_t y, uint32_t pitch) {
                    return uint64_t{y} * pitch + (x ^ kPiece);
                });
                const uint32_t told = isReadable ? mode : 0;  // others are copied first
                RecordWithAll(bed, bed.OpenDx9(), gpu, mode, told);
                RecordWithAll(bed, bed.OpenDx11(), gpu, mode, told);
                if (HasFatalFailure()) return;
            }
        }
    }
}

}  // namespace
}  // namespace mmd::swizzled_pictures_test
