#include <chrono>
#include <gtest/gtest.h>
#include <random>

#include "simulator/host/testbed.h"
#include "simulator/player/clip.h"

namespace {

/// Spoils what an application hands over: bytes of the records, lengths and offsets of the buffers.
class Spoiler {
public:
    explicit Spoiler(uint32_t seed) : random_(seed) {}

    sim::PictureBuffers Spoil(sim::PictureBuffers buffers) {
        for (int i = Below(4); i >= 0; --i) {
            sim::ByteList& data = buffers[Below(buffers.size())].data;
            if (data.empty()) continue;
            // Most of what decides about sizes stands at the front of the records.
            const size_t at = Below(Below(2) ? std::min<size_t>(data.size(), 64) : data.size());
            constexpr uint8_t kTelling[] = {0, 1, 0x7F, 0x80, 0xFF};
            data[at] =
                std::byte{Below(2) ? kTelling[Below(std::size(kTelling))] : static_cast<uint8_t>(Below(256))};
            if (Below(16) == 0) data.resize(Below(data.size()));
        }
        return buffers;
    }

    void Spoil(std::vector<mmd::HostCompressedBuffer>& descriptions) {
        if (Below(3) != 0) return;
        mmd::HostCompressedBuffer& description = descriptions[Below(descriptions.size())];
        constexpr uint32_t kTelling[] = {0, 1, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};
        uint32_t& field = Below(2) ? description.dataOffset : description.dataSize;
        field = Below(2) ? kTelling[Below(std::size(kTelling))] : static_cast<uint32_t>(Below(1 << 20));
    }

private:
    size_t Below(size_t limit) { return std::uniform_int_distribution<size_t>(0, limit - 1)(random_); }

    std::mt19937 random_;
};

class HostBuffers : public testing::TestWithParam<const char*> {};

/// Whatever the buffers hold, nothing outside of them is touched, and a new decoder shows the film again.
TEST_P(HostBuffers, MayHoldAnything) {
    constexpr auto kTime = std::chrono::seconds(4);
    constexpr size_t kPictures = 6;
    const sim::Clip film = sim::OpenClip(GetParam());
    const auto end = std::chrono::steady_clock::now() + kTime;
    for (uint32_t seed = 1; std::chrono::steady_clock::now() < end; ++seed) {
        SCOPED_TRACE(seed);
        Spoiler spoiler(seed);
        sim::Testbed bed({.chip = seed % 2 ? sim::kChip130 : sim::kChip143});
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::Clip::Picture& first = film.pictures[0];
        const sim::SurfaceHandle target = device.CreateSurface({.width = first.width,
                                                                .height = first.height,
                                                                .format = film.stream.format,
                                                                .use = sim::Use::DecodeTarget});
        {
            sim::VideoDecoder decoder(device, film.stream, first.width, first.height);
            ASSERT_TRUE(decoder);
            for (size_t i = 0; i < std::min(kPictures, film.pictures.size()); ++i) {
                if (decoder.Begin(target) != 0) continue;
                auto descriptions = decoder.Fill(spoiler.Spoil(film.pictures[i].buffers));
                spoiler.Spoil(descriptions);
                decoder.Execute(descriptions);
                decoder.End();
            }
        }
        bed.gpu.TakeFaults();  // it complains about nonsense in the messages

        sim::VideoDecoder decoder(device, film.stream, first.width, first.height);
        ASSERT_TRUE(decoder);
        EXPECT_EQ(decoder.Decode(target, first.buffers), 0u);
        if (HasFailure()) return;
    }
}

INSTANTIATE_TEST_SUITE_P(Codecs, HostBuffers,
                         testing::Values("h264_main.h264", "hevc_main.hevc", "jpeg_420.mjpeg"));

}  // namespace
