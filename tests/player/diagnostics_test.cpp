#include <cstring>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <iterator>

#include "platform/process.h"
#include "player/film.h"
#include "simulator/gpu/engines/message_view.h"

namespace mmd::diagnostics_test {
namespace {

namespace fs = std::filesystem;
using sim::ByteList;

/// An empty folder for the files that the library writes about decoding if settings ask for them.
class DecodeLogFiles : public testing::Test {
protected:
    DecodeLogFiles() { fs::create_directories(folder_); }
    ~DecodeLogFiles() override { fs::remove_all(folder_); }

    /// A host with this GPU and these settings, whose logs are in the folder.
    sim::HostDescription With(const sim::Chip& chip,
                              std::vector<std::pair<std::string, std::string>> settings) const {
        settings.emplace_back("LoggerDirectoryPath", folder_);
        return {.chip = chip, .settings = std::move(settings)};
    }
    std::vector<std::string> Names() const {
        std::vector<std::string> names;
        for (const auto& file : fs::directory_iterator(folder_)) names.push_back(file.path().filename());
        return names;
    }
    ByteList Read(const std::string& name) const {
        std::ifstream file(folder_ + name, std::ios::binary);
        const std::string text{std::istreambuf_iterator<char>(file), {}};
        const sim::ByteView bytes = std::as_bytes(std::span(text));
        return {bytes.begin(), bytes.end()};
    }

    const std::string folder_ =
        testing::TempDir() + "diagnostics_test_" + std::to_string(platform::CurrentProcess().id) + "/";
};

/// The buffers of a picture in an H.264 clip.
enum BufferIndex : size_t { kParameters, kMatrices, kBitstream, kSliceControl };

/// GPUs whose decode engines report in different layouts.
constexpr sim::Chip kReports[] = {sim::kChip110, sim::kChip130, sim::kChip143};

/// Descrambles the records of a statistics file. Each 32-bit value is scrambled with a key that grows by a
/// constant step. Values 24 and 25 are zero before, so the file has the key itself there.
std::vector<std::array<uint32_t, 38>> Decipher(const ByteList& file) {
    constexpr size_t kHeader = 32, kZeros = 24;
    std::vector<std::array<uint32_t, 38>> records((file.size() - kHeader) / sizeof(records[0]));
    std::memcpy(records.data(), &file[kHeader], records.size() * sizeof(records[0]));
    const uint32_t step = records.at(0)[kZeros + 1] - records[0][kZeros];
    uint32_t key = records[0][kZeros] - static_cast<uint32_t>(kZeros) * step;
    for (auto& record : records) {
        for (uint32_t& word : record) word ^= std::exchange(key, key + step);
    }
    return records;
}

TEST_F(DecodeLogFiles, ContainStatisticsOfEachPicture) {
    // Indices of the 32-bit values in a record.
    constexpr size_t kIndex = 0, kBitstreamBytes = 1, kHandle = 2, kNumber = 3, kTime = 4;
    const TestVideo& video = TestVideo::Get("h264_main.h264");
    for (const sim::Chip& chip : kReports) {
        SCOPED_TRACE(chip.family);
        {
            sim::Testbed bed(With(chip, {{"GetVS", "0x5A3C9601"}}));  // switches all statistics on
            ExpectCorrectPlayback(bed.OpenDx9(), video);
        }
        ASSERT_THAT(Names(), testing::ElementsAre(testing::MatchesRegex("WimStats\\.[0-9A-F]{8}\\.bin")));
        const ByteList file = Read(Names()[0]);
        // The file's name has the number of the engine's stream.
        const uint32_t handle = static_cast<uint32_t>(std::stoul(Names()[0].substr(9, 8), nullptr, 16));
        // Tools recognise the file by the start of its header.
        EXPECT_EQ(std::memcmp(file.data(), "STAT\x08\0\0\0\xFF\xFF\xFF\x3F", 12), 0);
        const auto records = Decipher(file);
        ASSERT_EQ(records.size(), video.clip.pictures.size());
        for (uint32_t i = 0; i < records.size(); ++i) {
            const size_t bitstream = video.clip.pictures[i].buffers[kBitstream].data.size();
            constexpr size_t kPadding = 128;  // bitstreams are padded to a multiple of this
            EXPECT_EQ(records[i][kIndex], i);
            EXPECT_THAT(records[i][kBitstreamBytes],
                        testing::AllOf(testing::Ge(bitstream), testing::Lt(bitstream + kPadding)));
            EXPECT_EQ(records[i][kHandle], handle);
            EXPECT_EQ(records[i][kNumber], i + 1) << "the engine's number of the picture";
            EXPECT_GT(records[i][kTime], 0u);
        }
        fs::remove(folder_ + Names()[0]);
    }
}

/// With this setting, a record isn't completed when the engine reports on its picture, but only when the
/// decoder closes. The application never asks for reports here.
TEST_F(DecodeLogFiles, ContainStatisticsOfTheLastPictureWhenTheDecoderCloses) {
    {
        sim::Testbed bed(With(sim::kChip130, {{"GetVS", "0x5A3C9603"}}));
        sim::ClipPlayer player(bed.OpenDx9(), TestVideo::Get("h264_main.h264").clip);
        EXPECT_EQ(player.Decoder().Decode(player.NextTarget(), player.Next().buffers), 0u);
    }
    ASSERT_EQ(Names().size(), 1u);
    const auto records = Decipher(Read(Names()[0]));
    ASSERT_EQ(records.size(), 1u);
    constexpr size_t kNumber = 3;  // index of the engine's number of the picture
    EXPECT_EQ(records[0][kNumber], 1u);
}

TEST_F(DecodeLogFiles, ContainTheBuffersOfEachDecodedPicture) {
    const TestVideo& video = TestVideo::Get("h264_baseline.h264");
    {
        sim::Testbed bed(
            // Two digits switch on files of each group: the application's buffers, the engine's buffers,
            // pictures, feedback, and the messages that open and close the stream.
            With(sim::kChip143, {{"WimDebugLogLevels", "FFFF03010101"}, {"Wimfirmwarelog", "3"}}));
        CheckedPlayback playback(bed.OpenDx9(), video);
        for (int i = 0; i < 2; ++i) ASSERT_TRUE(playback.Next());
    }
    using testing::MatchesRegex;
    // For each of the two pictures: the application's buffers (parameters, matrices, bitstream, slices), the
    // engine's feedback, the decoded picture, and the engine's buffers. The pictures named X8 are its memory
    // for references.
    EXPECT_THAT(
        Names(),
        testing::UnorderedElementsAre(
            "streamname.0.pic", "streamname.0.qm", "streamname.0.bs", "streamname.0.aux", "streamname.0.fb",
            "streamname.320x192.NV12.0.yuv", "streamname.1024x180.X8.0.yuv", "HWWim_MessageBuffer.0.bin",
            "HWWim_BitstreamBuffer.0.bin", "HWWim_ITScalingsBuffer.0.bin", "streamname.1.pic",
            "streamname.1.qm", "streamname.1.bs", "streamname.1.aux", "streamname.1.fb",
            "streamname.320x192.NV12.1.yuv", "streamname.1024x180.X8.1.yuv", "HWWim_MessageBuffer.1.bin",
            "HWWim_BitstreamBuffer.1.bin", "HWWim_ITScalingsBuffer.1.bin",
            MatchesRegex("HWWim_CreateMessage0x[0-9a-f]+\\.bin"),
            MatchesRegex("HWWim_DestroyMessage0x[0-9a-f]+\\.bin")));
    const sim::PictureBuffers& buffers = video.clip.pictures[1].buffers;
    EXPECT_EQ(Read("streamname.1.pic"), buffers[kParameters].data);
    EXPECT_EQ(Read("streamname.1.aux"), buffers[kSliceControl].data);
    const ByteList& bitstream = buffers[kBitstream].data;
    const ByteList sent = Read("HWWim_BitstreamBuffer.1.bin");
    ASSERT_GE(sent.size(), bitstream.size());
    EXPECT_TRUE(std::ranges::equal(bitstream, std::span(sent).first(bitstream.size())));

    EXPECT_EQ(Read("streamname.1.fb").size(), 28u + 48 + 320) << "three parts of the firmware's log";

    const ByteList picture = Read("streamname.320x192.NV12.1.yuv");
    const std::vector<uint16_t>& luma = video.frames[1].planes[0];
    ASSERT_EQ(picture.size(), 320u * 192 * 3 / 2);
    EXPECT_TRUE(std::ranges::equal(luma, std::span(picture).first(luma.size()), {}, {},
                                   [](std::byte sample) { return std::to_integer<uint16_t>(sample); }));
}

/// The library has to copy these pictures to other memory first. The engine is late, so the copy must wait
/// for it.
TEST_F(DecodeLogFiles, ContainDecodedPicturesFromMemoryThatTheCpuCannotRead) {
    const TestVideo& video = TestVideo::Get("hevc_main10.hevc");
    const std::vector<uint16_t>& luma = video.frames[0].planes[0];
    for (const bool isOn11 : {false, true}) {
        {
            sim::Testbed bed(With(sim::kChip143, {{"WimDebugLogLevels", "000001"}}));
            bed.gpu.Delay({sim::Engine::Decode});
            sim::ClipPlayer player = isOn11 ? sim::ClipPlayer(bed.OpenDx11(), video.clip)
                                            : sim::ClipPlayer(bed.OpenDx9(), video.clip);
            ASSERT_EQ(player.DecodeNext(), 0u);
        }
        ASSERT_EQ(Names().size(), 1u);
        const ByteList picture = Read(Names()[0]);
        ASSERT_GE(picture.size(), 3 * luma.size());
        size_t differences = 0;
        // Samples of ten bits are in the upper bits of 16.
        for (size_t i = 0; i < luma.size(); ++i) differences += sim::ReadU16(picture, 2 * i) >> 6 != luma[i];
        EXPECT_EQ(differences, 0u) << (isOn11 ? "Direct3D 11" : "Direct3D 9");
    }
}

}  // namespace
}  // namespace mmd::diagnostics_test
