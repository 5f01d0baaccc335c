/*
 * Plays H.264 clips through a DirectX 9 device on simulated GPUs and checks each picture. Frames
 * of the first five clips must equal those of a plain decode. For the interlaced clip, the drawn
 * test picture must hold the codec, the picture's number and a checksum of its bitstream.
 */
#include <algorithm>
#include <gtest/gtest.h>
#include <string>

#include "simulator/gpu/engines/test_picture.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/plain_decode.h"

namespace {

/// GPUs with the older engine, with messages in a block, with messages made of items, and with a table of
/// buffers.
constexpr sim::Chip kChips[] = {sim::kChip110, sim::kChip130, sim::kChip143, sim::kChip146};

class H264Pictures : public testing::TestWithParam<sim::Chip> {
protected:
    // GoogleTest builds a new fixture for each test and chip, but the five clips of one test share
    // this testbed.
    sim::Testbed bed{{.chip = GetParam()}};
};

// A failed ASSERT also skips the clips that remain.
TEST_P(H264Pictures, EqualAPlainDecode) {
    for (const std::string name : {"baseline", "main", "high", "cavlc", "sizes"}) {
        SCOPED_TRACE(name);
        const std::string file = "h264_" + name + ".h264";
        const sim::Clip clip = sim::OpenClip(file);
        sim::ClipPlayer player(bed.OpenDx9(), clip);
        const std::vector<sim::Frame> frames = player.Play(), expected = sim::DecodeH264(sim::LoadClip(file));
        ASSERT_EQ(frames.size(), expected.size());
        for (size_t i = 0; i < frames.size(); ++i) {
            ASSERT_TRUE(frames[i] == expected[i]) << "picture " << i;
        }
        // The newest report comes first: after n pictures, its number is n and its surface is the
        // last picture's.
        const std::vector<sim::PictureReport> reports = player.Decoder().TakeReports();
        ASSERT_EQ(reports.size(), frames.size());
        EXPECT_EQ(reports[0], (sim::PictureReport{.number = static_cast<uint32_t>(frames.size()),
                                                  .surface = clip.pictures.back().surface}));
    }
}

/// The engine can't decode fields. What it draws instead tells what it got.
TEST_P(H264Pictures, OfFieldsReachTheEngine) {
    const sim::Clip clip = sim::OpenClip("h264_interlaced.h264");
    sim::Dx9Device& device = bed.OpenDx9();
    sim::ClipPlayer player(device, clip);
    const uint8_t codec = GetParam().family == 110 ? 0 : 7;
    for (uint32_t number = 1; player.HasNext(); ++number) {
        const sim::SurfaceHandle target = player.NextTarget();
        const auto& buffers = player.Next().buffers;
        // Copied before DecodeNext moves on to the following picture, and because the padding must
        // not alter the player's buffer.
        sim::ByteList bitstream =
            std::ranges::find(buffers, sim::BufferKind::Bitstream, &sim::PictureBuffer::kind)->data;
        // The checksum covers whole blocks of 128 bytes: 300 bytes grow to 384, while 256 stay
        // 256.
        bitstream.resize((bitstream.size() + 127) / 128 * 128);
        ASSERT_EQ(player.DecodeNext(), 0u);
        const sim::SurfaceView view = device.View(target);
        const sim::TestPicture expected{codec, number, sim::Crc32(bitstream)};
        EXPECT_EQ(sim::TestPicture::Read(view.bytes, view.layout.Pitch(), view.layout.width), expected);
    }
}

// Test names must be unique and without punctuation other than underscores.
INSTANTIATE_TEST_SUITE_P(Gpu, H264Pictures, testing::ValuesIn(kChips), [](const auto& test) {
    return std::to_string(test.param.family) + "_" + std::to_string(test.param.revision);
});

}  // namespace
