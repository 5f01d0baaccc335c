#include <array>
#include <csignal>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <sys/resource.h>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "mmd/extension_records.h"
#include "platform/process.h"
#include "services/debug_print.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_blitter.h"
#include "simulator/player/video_encoder.h"
#include "support/main_film.h"

// All logs are switched on, and none can be written. Playback and recording must give the same pictures and
// streams as without logs.

namespace mmd::lost_logs_test {
namespace {

namespace fs = std::filesystem;

using Settings = std::vector<std::pair<std::string, std::string>>;
/// Switches on every log and dump of the library.
const Settings kAllLogs{{"GetVS", "0x5A3C9601"},  // statistics of decoded streams
                        {"WimDebugLogLevels", "FFFFFFFFFFFF"},
                        {"Wimfirmwarelog", "3"},
                        {"DebugLogLevels", "FFFFFFFF"},
                        {"RIR_DebugPrintRelease", "2"},
                        {"RIR_ExportEnable", "1"},
                        {"EnableThreadTracing", "2"},
                        {"ThreadTracingFrameCount", "2"},
                        {"ThreadTracingPerfCounters", "12,x34"},
                        {"RealTimeMonitoring", "1"},
                        {"SoftwareCounters", "2"},
                        {"KelEnableLogDump", "1"},
                        {"HevcEncEnableLogDump", "1"}};

/// Returns the pictures that a player shows, and the streams of all encoders of the GPU. Without a folder, no
/// logs are written.
std::vector<std::byte> UseAll(const sim::Chip& chip, const std::string& folder) {
    sim::HostDescription description{.chip = chip};
    if (!folder.empty()) description.settings = kAllLogs;
    description.settings.emplace_back("HevcEncEnable", "1");
    if (!folder.empty()) {
        description.settings.emplace_back("LoggerDirectoryPath", folder);
        description.settings.emplace_back("QorFWStatsDumpPath", folder);
        description.machine.temporaryDirectory = folder;
    }
    // Play four pictures of 320 x 180 pixels, and collect what the window shows.
    sim::Testbed bed(std::move(description));
    sim::Dx9Device& device = bed.OpenDx9();
    std::vector<std::byte> all;
    constexpr int32_t kWidth = 160, kHeight = 96;
    const sim::SurfaceHandle window =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});
    sim::VideoBlitter blitter(device, window);
    sim::ClipPlayer player(device, MainClip());
    for (int i = 0; i < 4; ++i) {
        const sim::SurfaceHandle picture = player.NextTarget();
        EXPECT_EQ(player.DecodeNext(), 0u);
        const HostVideoSample sample{.format = uint32_t(HostSampleFormat::Progressive),
                                     .resource = picture.resource,
                                     .subresource = picture.subresource,
                                     .source = {0, 0, 320, 180},
                                     .destination = {0, 0, kWidth, kHeight}};
        EXPECT_EQ(blitter.Blit({sample}, {.target = sample.destination}), 0u);
        const std::span<const std::byte> shown = device.View(window).bytes;
        all.insert(all.end(), shown.begin(), shown.end());
    }
    // Then encode a picture with the first encoder, and with each newer one that this GPU has.
    const sim::SurfaceHandle picture = device.CreateSurface({.width = 320, .height = 240});
    sim::DrawFrame(device.View(picture), encode_test::DrawPicture(5));
    const auto keep = [&](const auto& output) {
        EXPECT_FALSE(output.data.empty());
        all.insert(all.end(), output.data.begin(), output.data.end());
    };
    if (sim::VideoEncoder first(device, {.width = 320, .height = 240}); first.Result() == 0) {
        EXPECT_EQ(first.Encode(picture), 0u);
        for (const auto& output : first.Take()) keep(output);
    }
    for (const auto& codec : encode_test::kCodecs) {
        sim::PropertyEncoder encoder(device, codec.interface);
        if (!encoder) continue;
        EXPECT_EQ(encoder.Set(codec.width, 320), 0u);
        EXPECT_EQ(encoder.Set(codec.height, 240), 0u);
        EXPECT_EQ(encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        EXPECT_EQ(encoder.SetSurface(codec.input, picture), 0u);
        EXPECT_EQ(encoder.Encode(), 0u);
        while (const auto output = encoder.Poll()) keep(*output);
    }
    return all;
}

/// Limits the size of files to `room` bytes until the end of the scope.
class FullDisk {
public:
    // Without the handler, the first write beyond the limit would end the process.
    explicit FullDisk(rlim_t room) : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit small{.rlim_cur = room, .rlim_max = before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }

private:
    rlimit before_{};
    void (*const handler_)(int);
};

TEST(UnwritableLogs, DoNotChangePicturesOrEncodedStreams) {
    const fs::path folder =
        fs::path(testing::TempDir()) / ("lost_logs_test_" + std::to_string(platform::CurrentProcess().id));
    fs::create_directories(folder);
    const std::string missing = folder / "missing", unwritable = "/proc/self/";
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        SCOPED_TRACE(chip.family);
        // The expected output is that without logs.
        const std::vector<std::byte> wanted = UseAll(chip, "");
        EXPECT_TRUE(UseAll(chip, folder) == wanted) << "the logs can be written";
        EXPECT_FALSE(fs::is_empty(folder));
        EXPECT_TRUE(UseAll(chip, missing) == wanted) << missing;
        EXPECT_TRUE(UseAll(chip, unwritable) == wanted) << unwritable;
        const bool isSame = [&] {
            const FullDisk disk(100);  // applies to standard output, too, if that is a file
            return UseAll(chip, folder) == wanted;
        }();
        EXPECT_TRUE(isSame) << "the disk is full";
    }
    SetDebugPrintFlags(0);
    EXPECT_FALSE(fs::exists(missing));
    fs::remove_all(folder);
}

}  // namespace
}  // namespace mmd::lost_logs_test
