#include <chrono>
#include <cstring>
#include <gtest/gtest.h>
#include <random>

#include "decode/codecs/codec_profiles.h"
#include "decode/codecs/h264_records.h"
#include "simulator/gpu/engines/decode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/macroblock_clip.h"

namespace mmd::host_buffers_test {
namespace {

// Passes a clip's decode buffers with random changes to the decode entries. Neither the library nor the
// engine may touch memory of others, and a new decoder must work. The round's number is the random seed.

using mmd::HostCompressedBuffer;
using sim::BufferKind;
using sim::ByteList;
using sim::PictureBuffers;

/// The buffer kind in which some applications describe a stream's views.
constexpr auto kViewRecord = static_cast<BufferKind>(151);

/// Changes the buffers of an application at random: their records, the bitstream, and the buffers'
/// descriptions.
class Mutator {
public:
    explicit Mutator(uint32_t seed) : random_(seed) {}

    size_t Below(size_t count) { return random_() % count; }
    bool OneIn(size_t count) { return Below(count) == 0; }

    void Change(PictureBuffers& buffers) {
        if (OneIn(16)) std::swap(buffers[Below(buffers.size())], buffers[Below(buffers.size())]);
        if (OneIn(32)) buffers.erase(buffers.begin() + static_cast<ptrdiff_t>(Below(buffers.size())));
        if (OneIn(32)) buffers.push_back(buffers[Below(buffers.size())]);
        for (auto& [kind, data, macroblocks] : buffers) {
            if (OneIn(3)) Change(data);
        }
    }

    void Change(std::vector<HostCompressedBuffer>& buffers) {
        for (HostCompressedBuffer& buffer : buffers) {
            if (OneIn(24)) buffer.dataOffset = Number();
            if (OneIn(24)) buffer.dataSize = Number();
            if (OneIn(24)) buffer.dataSize += static_cast<uint32_t>(Below(9)) - 4;
            if (OneIn(24)) buffer.macroblockCount = Number();
            if (OneIn(48)) buffer.resource = buffers[Below(buffers.size())].resource;
        }
    }

private:
    /// A random number, often near the limits of a type or a range, where faults are most likely.
    uint32_t Number() {
        constexpr uint32_t kEdges[] = {0,      1,      0x7F,       0x80,       0xFF,      0x7FFF,
                                       0x8000, 0xFFFF, 0x7FFFFFFF, 0x80000000, UINT32_MAX};
        const auto number = static_cast<uint32_t>(random_());
        return OneIn(2) ? kEdges[Below(std::size(kEdges))] : number >> Below(32);
    }

    void Change(ByteList& data) {
        if (OneIn(16)) data.resize(Below(2 * data.size() + 1));
        for (size_t changes = 1 + Below(4); changes > 0 && !data.empty(); --changes) {
            const uint32_t number = Number();
            // The library reads only the beginning of a bitstream closely, so most changes are made there.
            const size_t at = Below(OneIn(4) ? data.size() : std::min<size_t>(data.size(), 256));
            if (OneIn(2)) {
                data[at] ^= static_cast<std::byte>(1u << Below(8));
            } else {
                const size_t size = std::min<size_t>(size_t{1} << Below(3), data.size() - at);
                std::memcpy(&data[at], &number, size);
            }
        }
    }

    std::mt19937 random_;
};

/// A clip with a single view, for decoders that expect two.
sim::Clip WithViews(sim::Clip clip, const mmd::Guid& profile) {
    constexpr size_t kStereoParameters = 2411;  // bytes of the picture's record
    clip.stream.profile = profile;
    for (sim::Clip::Picture& picture : clip.pictures) {
        if (profile == mmd::profile::kH264Stereo) {
            picture.buffers[0].data.resize(kStereoParameters);
        } else {
            picture.buffers.push_back({kViewRecord, ByteList(sizeof(mmd::H264ViewRecord))});
        }
    }
    return clip;
}

/// Decodes pictures of the clip with random changes, for a while. Fails if the GPU reports a fault, or if a
/// new decoder doesn't work.
void DecodeDamaged(const sim::Clip& clip, const sim::HostDescription& host) {
    constexpr std::chrono::milliseconds kTime(400);
    constexpr int kPictures = 20;
    sim::Testbed bed(host);
    // The engine draws test pictures (`false`), as real decoders aren't tested here.
    bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<sim::DecodeEngine>(false));
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle largeTarget = device.CreateSurface(
        {.width = 1024, .height = 768, .format = clip.stream.format, .use = sim::Use::DecodeTarget});
    const auto end = std::chrono::steady_clock::now() + kTime;
    for (uint32_t round = 0; std::chrono::steady_clock::now() < end; ++round) {
        SCOPED_TRACE(round);
        Mutator mutator(round);
        sim::ClipPlayer player(device, clip);
        // A new decoder must still decode a picture.
        ASSERT_EQ(player.DecodeNext(), 0u);
        sim::VideoDecoder& decoder = player.Decoder();
        for (int i = 0; i < kPictures; ++i) {
            // Then it gets changed buffers and descriptions, which it may refuse. Half of the pictures go
            // into a surface that is larger than the video.
            PictureBuffers buffers = clip.pictures[mutator.Below(clip.pictures.size())].buffers;
            mutator.Change(buffers);
            decoder.Begin(mutator.OneIn(2) ? largeTarget : player.NextTarget());
            std::vector<HostCompressedBuffer> descriptions = decoder.Fill(buffers);
            mutator.Change(descriptions);
            decoder.Execute(descriptions);
            decoder.End();
        }
        for (const sim::Fault& fault : bed.gpu.TakeFaults()) ADD_FAILURE() << fault.detail;
        if (testing::Test::HasFailure()) return;
    }
}

TEST(DamagedDecodeBuffers, OfH264CauseNoGpuFaults) {
    const sim::Clip clip = sim::OpenClip("h264_cavlc.h264");
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143, sim::kChip146}) {
        DecodeDamaged(clip, {.chip = chip});
    }
    // With the first setting, the engine's memory for references keeps its size. The second one chooses
    // another type of buffers for bitstreams.
    DecodeDamaged(clip, {.settings = {{"HWWim_DisableMemSizeChange", "1"}}});
    DecodeDamaged(clip, {.settings = {{"HWWim_BitstreamBufferType", "0"}}});
}

TEST(DamagedDecodeBuffers, OfStereoH264CauseNoGpuFaults) {
    const sim::Clip clip = sim::OpenClip("h264_cavlc.h264");
    for (const mmd::Guid& profile : {mmd::profile::kH264Stereo, mmd::profile::kH264View}) {
        DecodeDamaged(WithViews(clip, profile), {.chip = sim::kChip130});
        DecodeDamaged(WithViews(clip, profile), {.chip = sim::kChip143});
    }
}

TEST(DamagedDecodeBuffers, OfHevcCauseNoGpuFaults) {
    DecodeDamaged(sim::OpenClip("hevc_lists.hevc"), {.chip = sim::kChip130});
    DecodeDamaged(sim::OpenClip("hevc_lists.hevc"), {.chip = sim::kChip143});
    DecodeDamaged(sim::OpenClip("hevc_main10.hevc"), {.chip = sim::kChip146});
}

TEST(DamagedDecodeBuffers, OfMpegAndVc1CauseNoGpuFaults) {
    for (const char* name : {"mpeg2_mixture.m2v", "mpeg4_quarter.m4v", "vc1_blocks.vc1"}) {
        DecodeDamaged(sim::OpenClip(name), {.chip = sim::kChip130});
        DecodeDamaged(sim::OpenClip(name), {.chip = sim::kChip142});
    }
    DecodeDamaged(sim::OpenPrivateMpeg4Clip("mpeg4_quarter.m4v"), {.chip = sim::kChip142});
}

TEST(DamagedDecodeBuffers, WithMacroblocksCauseNoGpuFaults) {
    // Three frames in one colour, whose macroblocks the application has already parsed.
    const std::vector<sim::Frame> frames(
        3, {64,
            32,
            {std::vector<uint16_t>(64 * 32, 90), std::vector<uint16_t>(32 * 16, 110),
             std::vector<uint16_t>(32 * 16, 140)}});
    const sim::Clip clip = sim::MakeMacroblockClip(frames);
    DecodeDamaged(clip, {.chip = sim::kChip130});
    DecodeDamaged(clip, {.chip = sim::kChip142});
    DecodeDamaged(sim::ForVc1(clip), {.chip = sim::kChip120});
}

TEST(DamagedDecodeBuffers, OfVp9CauseNoGpuFaults) {
    DecodeDamaged(sim::OpenClip("vp9_segments.vp9"), {.chip = sim::kChip143});
    DecodeDamaged(sim::OpenClip("vp9_ten_bits.vp9"), {.chip = sim::kChip146});
}

TEST(DamagedDecodeBuffers, OfAv1CauseNoGpuFaults) {
    DecodeDamaged(sim::OpenClip("av1_grain.av1"), {.chip = sim::kChip146});
    DecodeDamaged(sim::OpenClip("av1_matrices.av1"), {.chip = sim::ChipFor(143, 40)});
}

TEST(DamagedDecodeBuffers, OfMotionJpegCauseNoGpuFaults) {
    DecodeDamaged(sim::OpenClip("jpeg_422.mjpeg"), {.chip = sim::kChip130});
    DecodeDamaged(sim::OpenClip("jpeg_422.mjpeg"), {.chip = sim::kChip143});
}

}  // namespace
}  // namespace mmd::host_buffers_test
