#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>
#include <unistd.h>

#include "engine_computer.h"
#include "services/bytes.h"
#include "support/monitor_tool.h"

namespace mmd::state_report_test {
namespace {

using testing::HasSubstr;

// `EngineComputer` is a computer that selects features for videos. `kFilm` describes a decoded stream of 1920
// x 1080, and `Picture` a shown video: its size, and the best method of deinterlacing that may run.

/// The request for the current clocks, and a flag of its answer.
constexpr uint32_t kReportedClocks = 0x0040013F, kBothAreValid = 3;

/// The address 127.x.y.0 with the process's number. The tool always uses the same port, so each test process
/// needs an IP address of its own.
uint32_t OwnAddress() { return 0x7F | static_cast<uint32_t>(getpid()) << 8; }

/// A computer that reports its state to a monitoring tool. `streamsOnly` is "1" if only decoded streams are
/// reported, and `gpuClock` a clock in Hz that replaces the GPU's own one, or "0".
struct WatchedComputer {
    explicit WatchedComputer(const sim::Chip& chip, std::string streamsOnly = "0", std::string gpuClock = "0")
        : computer({.chip = chip,
                    .settings = {{"GeneratePAMessages", "1"},                          // sends reports
                                 {"MmpaSocketAddress", std::to_string(OwnAddress())},  // to this address
                                 {"GenerateTarvexMessages", streamsOnly},
                                 {"RIR_gpuClkHz", gpuClock}}}) {
        while (tool.TakeMessage()) {  // drops the reports of the start
        }
    }

    /// The newest report since the last call; empty if there was none.
    std::string TakeReport() {
        std::string last;
        while (auto report = tool.TakeMessage()) last = *report;
        return last;
    }

    static constexpr uint16_t kPort = 1234;
    MonitorTool tool{MonitorMessageKind::SystemState, OwnAddress(), kPort};
    EngineComputer computer;
};

TEST(MonitoringReports, DescribeDecodedStreamsAndRunningFeatures) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 20), sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        WatchedComputer watched(chip);
        // A stream of 1920 x 1080 begins.
        EngineComputer& computer = watched.computer;
        ASSERT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, 1), Status::Ok);
        const std::string stream = watched.TakeReport();
        EXPECT_TRUE(stream.starts_with("caps{version:14;systemInfo{asicID:" + std::to_string(chip.family)));
        EXPECT_THAT(stream, HasSubstr("eventDescription:a stream begins;"));
        EXPECT_THAT(stream, HasSubstr("numHardwareDecodeStreams:1;hardwareDecodeStreamInfo0{width:1920;"
                                      "height:1080;codec:0;interlaced:0;name:H.264;}}pcomSupported{"));

        // It is shown. The report says what has changed, and which modes run: 8 is edge-adaptive
        // deinterlacing.
        computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kEdgeAdaptive));
        const std::string shown = watched.TakeReport();
        EXPECT_THAT(shown, HasSubstr("eventDescription:shown, picture, other streams, deinterlacing"));
        EXPECT_THAT(shown, HasSubstr("streamWidth:1920;streamHeight:1080;"));
        EXPECT_THAT(shown.substr(shown.find("}current{")), HasSubstr("deinterlacing:8;"));
        EXPECT_EQ(std::ranges::count(shown, '{'), std::ranges::count(shown, '}'));

        // An application uses the display exclusively.
        computer.host.hostState[0] = 1;
        computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kEdgeAdaptive));
        EXPECT_THAT(watched.TakeReport(), HasSubstr("eventDescription:shown, exclusive mode;"));

        computer.manager.OnPower(computer.device);
        watched.TakeReport();
        computer.manager.OnPower(computer.device);
        EXPECT_EQ(watched.TakeReport(), "") << "nothing has changed since the last report";
    }
}

TEST(MonitoringReports, ContainTheSustainableClockFromTheSettings) {
    WatchedComputer watched(sim::kChip141, /*streamsOnly=*/"0", /*gpuClock=*/"777000000");
    watched.computer.manager.SetStreamInfoDX9(watched.computer.device,
                                              Picture(1920, 1080, deint::kEdgeAdaptive));
    EXPECT_THAT(watched.TakeReport(), HasSubstr("sustainableSClk:777;"));
}

/// The reports have the current clocks, whatever clocks the decisions are based on.
TEST(MonitoringReports, ContainTheCurrentClocks) {
    constexpr uint32_t kClockPair = 0x00C0003F;
    struct Case {
        sim::Chip chip;
        uint32_t request;       ///< by which the library asks the driver for the clocks
        size_t engine, memory;  ///< offsets of the clocks in the answer, in units of 10 kHz
    };
    for (const auto& [chip, request, engine, memory] :
         {Case{sim::ChipFor(110, 20), kClockPair, 8, 12}, {sim::ChipFor(130, 20), kReportedClocks, 16, 20}}) {
        WatchedComputer watched(chip);
        watched.computer.bed.faults.Reply(request, [=](auto, std::span<std::byte> answer) {
            // The newer answer has these flags. The older one has the engine's clock there.
            constexpr size_t kValid = 8;
            Put(answer, kValid, kBothAreValid);
            Put(answer, engine, 12'300u);
            Put(answer, memory, 45'600u);
            return 0u;
        });
        watched.computer.manager.SetStreamInfoDX9(watched.computer.device,
                                                  Picture(1920, 1080, deint::kEdgeAdaptive));
        EXPECT_THAT(watched.TakeReport(), HasSubstr("sClk:123;mClk:456;")) << "in MHz, on " << chip.family;
    }
}

TEST(MonitoringReports, MentionThatTheGpuWasThrottled) {
    for (const sim::Chip& chip : {sim::ChipFor(130, 20), sim::kChip141}) {
        SCOPED_TRACE(chip.family);
        WatchedComputer watched(chip);
        watched.computer.manager.SetStreamInfoDX9(watched.computer.device,
                                                  Picture(1920, 1080, deint::kEdgeAdaptive));
        watched.TakeReport();
        // From now on, the driver reports 123 and 456 MHz.
        watched.computer.bed.faults.Reply(kReportedClocks, [](auto, std::span<std::byte> answer) {
            constexpr size_t kValid = 8, kEngine = 16, kMemory = 20;  // offsets
            Put(answer, kValid, kBothAreValid);
            Put(answer, kEngine, 12'300u);
            Put(answer, kMemory, 45'600u);
            return 0u;
        });
        watched.computer.Throttle(/*engineClock=*/1);
        EXPECT_THAT(watched.TakeReport(), HasSubstr("eventDescription:the GPU became slower;"));
    }
}

TEST(MonitoringReports, CanBeLimitedToDecodedStreams) {
    WatchedComputer watched(sim::ChipFor(130, 20), /*streamsOnly=*/"1");
    EngineComputer& computer = watched.computer;
    computer.manager.SetStreamInfoDX9(computer.device, Picture(1920, 1080, deint::kEdgeAdaptive));
    EXPECT_EQ(watched.TakeReport(), "") << "a video that is only shown";
    ASSERT_EQ(computer.manager.RegisterDecodeStream(computer.device, kFilm, 1), Status::Ok);
    EXPECT_NE(watched.TakeReport(), "");
}

TEST(MonitoringReports, AreAppendedToAFileForEachDecision) {
    const std::string folder = testing::TempDir() + "system_csv_" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    sim::HostDescription description{.chip = sim::kChip141, .settings = {{"RIR_ExportEnable", "1"}}};
    description.machine.temporaryDirectory = folder;
    // Two videos of different sizes need a decision each.
    {
        EngineComputer computer(description);
        for (const uint32_t width : {1920, 1280})
            computer.manager.SetStreamInfoDX9(computer.device, Picture(width, 720));
    }
    std::ostringstream text;
    text << std::ifstream(folder + "/sys.csv", std::ios::binary).rdbuf();
    std::filesystem::remove_all(folder);
    // A line for each value, with its number, from 2 on: the GPU's family, revision and PCI revision; bits of
    // a memory channel, number of channels, clock in MHz, kind and MiB of the memory; clock in MHz and units
    // of the GPU; width, height and refresh rate of the display.
    const std::string block =
        "******************************************\r\n0000, 0001,\r\n0002,141,\r\n0003,0,\r\n0004,0,\r\n"
        "0005,32,\r\n0006,8,\r\n0007,1750,\r\n0008,0,\r\n0009,4096,\r\n000A,1200,\r\n000B,16,\r\n"
        "000C,1920,\r\n000D,1080,\r\n000E,60,\r\n \r\n";
    EXPECT_EQ(text.str(), block + block);
}

}  // namespace
}  // namespace mmd::state_report_test
