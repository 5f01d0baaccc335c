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

/// An empty folder for the library's logs.
class LogFiles : public testing::Test {
protected:
    LogFiles() { fs::create_directories(folder_); }
    ~LogFiles() override { fs::remove_all(folder_); }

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

/// The layout of the engine's reports differs between these GPUs.
constexpr sim::Chip kReports[] = {sim::kChip110, sim::kChip130, sim::kChip143};

/// Descrambles the records of a statistics file. Words 24 and 25 are zero in plain records, so the file shows
/// the key and its step there.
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

TEST_F(LogFiles, HoldStatisticsOfEachPicture) {
    const Film& film = Film::Get("h264_main.h264");
    for (const sim::Chip& chip : kReports) {
        SCOPED_TRACE(chip.family);
        {
            sim::Testbed bed(With(chip, {{"GetVS", "0x5A3C9601"}}));
            ExpectFilm(bed.OpenDx9(), film);
        }
        ASSERT_THAT(Names(), testing::ElementsAre(testing::MatchesRegex("WimStats\\.[0-9A-F]{8}\\.bin")));
        const ByteList file = Read(Names()[0]);
        const uint32_t handle = static_cast<uint32_t>(std::stoul(Names()[0].substr(9, 8), nullptr, 16));
        EXPECT_EQ(std::memcmp(file.data(), "STAT\x08\0\0\0\xFF\xFF\xFF\x3F", 12), 0);
        const auto records = Decipher(file);
        ASSERT_EQ(records.size(), film.clip.pictures.size());
        for (uint32_t i = 0; i < records.size(); ++i) {
            const size_t bitstream = film.clip.pictures[i].buffers[2].data.size();
            EXPECT_EQ(records[i][0], i);
            EXPECT_THAT(records[i][1], testing::AllOf(testing::Ge(bitstream), testing::Lt(bitstream + 128)));
            EXPECT_EQ(records[i][2], handle);
            EXPECT_EQ(records[i][3], i + 1) << "the engine's number of the picture";
            EXPECT_GT(records[i][4], 0u) << "the time";
        }
        fs::remove(folder_ + Names()[0]);
    }
}

/// A decoder that ends before it has collected its reports still logs those of the last pictures.
TEST_F(LogFiles, HoldStatisticsOfTheLastPicturesAlone) {
    {
        sim::Testbed bed(With(sim::kChip130, {{"GetVS", "0x5A3C9603"}}));
        sim::ClipPlayer player(bed.OpenDx9(), Film::Get("h264_main.h264").clip);
        EXPECT_EQ(player.Decoder().Decode(player.NextTarget(), player.Next().buffers), 0u);
    }
    ASSERT_EQ(Names().size(), 1u);
    const auto records = Decipher(Read(Names()[0]));
    ASSERT_EQ(records.size(), 1u);
    EXPECT_EQ(records[0][3], 1u) << "the engine's number of the picture";
}

TEST_F(LogFiles, HoldWhatWentThroughTheEngine) {
    const Film& film = Film::Get("h264_baseline.h264");
    {
        sim::Testbed bed(
            With(sim::kChip143, {{"WimDebugLogLevels", "FFFF03010101"}, {"Wimfirmwarelog", "3"}}));
        Screening screening(bed.OpenDx9(), film);
        for (int i = 0; i < 2; ++i) ASSERT_TRUE(screening.Next());
    }
    using testing::MatchesRegex;
    // The pictures named X8 are the decode engine's reference memory.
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
    const sim::PictureBuffers& buffers = film.clip.pictures[1].buffers;
    EXPECT_EQ(Read("streamname.1.pic"), buffers[0].data);
    EXPECT_EQ(Read("streamname.1.aux"), buffers[3].data);
    const ByteList& bitstream = buffers[2].data;
    const ByteList sent = Read("HWWim_BitstreamBuffer.1.bin");
    ASSERT_GE(sent.size(), bitstream.size());
    EXPECT_TRUE(std::ranges::equal(bitstream, std::span(sent).first(bitstream.size())));

    EXPECT_EQ(Read("streamname.1.fb").size(), 28u + 48 + 320) << "three parts of the firmware's log";

    const ByteList picture = Read("streamname.320x192.NV12.1.yuv");
    const std::vector<uint16_t>& luma = film.frames[1].planes[0];
    ASSERT_EQ(picture.size(), 320u * 192 * 3 / 2);
    EXPECT_TRUE(std::ranges::equal(luma, std::span(picture).first(luma.size()), {}, {},
                                   [](std::byte sample) { return std::to_integer<uint16_t>(sample); }));
}

TEST_F(LogFiles, HoldPicturesThatTheCpuCantRead) {
    const Film& film = Film::Get("hevc_main10.hevc");
    const std::vector<uint16_t>& luma = film.frames[0].planes[0];
    for (const bool isOn11 : {false, true}) {
        {
            sim::Testbed bed(With(sim::kChip143, {{"WimDebugLogLevels", "000001"}}));
            bed.gpu.Delay({sim::Engine::Decode});
            sim::ClipPlayer player = isOn11 ? sim::ClipPlayer(bed.OpenDx11(), film.clip)
                                            : sim::ClipPlayer(bed.OpenDx9(), film.clip);
            ASSERT_EQ(player.DecodeNext(), 0u);
        }
        ASSERT_EQ(Names().size(), 1u);
        const ByteList picture = Read(Names()[0]);
        ASSERT_GE(picture.size(), 3 * luma.size());
        size_t differences = 0;
        for (size_t i = 0; i < luma.size(); ++i) differences += sim::ReadU16(picture, 2 * i) >> 6 != luma[i];
        EXPECT_EQ(differences, 0u) << isOn11;
    }
}

}  // namespace
}  // namespace mmd::diagnostics_test
