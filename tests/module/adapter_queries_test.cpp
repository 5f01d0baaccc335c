#include <cstring>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"
#include "power/power_capability.h"
#include "services/bytes.h"
#include "simulator/host/kernel_driver.h"
#include "simulator/host/testbed.h"

namespace mmd::adapter_queries_test {
namespace {

/// A device that only passes calls on to the kernel-mode driver.
class DriverDevice : public GpuDevice {
public:
    DriverDevice(AdapterCore& adapter, sim::KernelDriver& driver) : GpuDevice(adapter), driver_(driver) {}

    uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    EscapeOptions) override {
        return driver_.Answer(code, input, output);
    }
    bool UsesHostClockTable() override { return usesClockTable; }
    bool IsStereo() override { return true; }
    bool HasDisplayPlane() const override { return hasOverlay; }

    bool usesClockTable = false;
    bool hasOverlay = true;

private:
    sim::KernelDriver& driver_;
};

struct Computer {
    explicit Computer(const sim::HostDescription& description = {})
        : bed(description),
          driver(description, bed.journal, faults),
          device(*bed.OpenAdapter(), driver),
          info(InfoOf(device)) {}

    /// Makes the driver answer an escape or a request with these values, each at its offset.
    void Reply(uint32_t codeOrCommand, std::vector<std::pair<size_t, uint32_t>> words, uint32_t status = 0) {
        faults.Reply(codeOrCommand, [=](std::span<const std::byte>, std::span<std::byte> output) {
            for (const auto& [offset, word] : words) std::memcpy(&output[offset], &word, sizeof(word));
            return status;
        });
    }

    sim::Testbed bed;
    sim::FaultPlan faults;
    sim::KernelDriver driver;
    DriverDevice device;
    AdapterInfo& info;
};

// Messages to the kernel-mode driver.
constexpr uint32_t kUsage = 0x01000B03, kDisplay = 0x01002203, kSwitchableGraphics = 0x03003D03,
                   kDisplayValues = 0x08000103, kPowerManaged = 0x0022000F, kDisplayScaling = 0x00400105,
                   kFirmwareAndMemory = 0x00400132, kReportedClocks = 0x0040013F, kPowerSupport = 0x00C00001,
                   kClocks = 0x00C00003, kNominalClocks = 0x00C0001F, kLevelClocks = 0x00C00028,
                   kClockPair = 0x00C0003F, kSensors = 0x00C0009B;

// Clocks as the library returns them, in units of 10 kHz, and as the simulated GPU has them, in MHz.
constexpr uint32_t kEngine = 120000, kMemory = 175000, kVideo = 60000, kDecode = 70000;
const sim::HostDescription kWithClocks{
    .clocks = {.engine = 1200, .memory = 1750, .video = 600, .decode = 700}};

TEST(DriverQueries, ReturnTheDriversClocksOrNothingWhenItRefuses) {
    Computer computer(kWithClocks);
    auto& [bed, faults, driver, device, info] = computer;

    EXPECT_EQ(info.GetClocks(device)->engine, kEngine);
    EXPECT_EQ(info.GetClocks(device)->memory, kMemory);
    EXPECT_EQ(info.GetEngineClock(device), kEngine);
    EXPECT_EQ(info.QueryClockPair(device)->memory, kMemory);
    EXPECT_EQ(info.QueryReportedClocks(device)->engine, kEngine);
    const LevelClocks limits = *info.GetClockLimits(device);
    EXPECT_EQ(limits.engine, kEngine);
    EXPECT_EQ(limits.memory, kMemory);
    EXPECT_EQ(limits.video, kVideo);
    EXPECT_EQ(limits.decode, kDecode);
    EngineClocks nominal;
    EXPECT_TRUE(info.QueryClocksDirect(&device, nominal));
    EXPECT_EQ(nominal.memory, kMemory);

    for (uint32_t command : {kClocks, kClockPair, kReportedClocks, kLevelClocks, kNominalClocks}) {
        faults.FailEscape(command);
    }
    EXPECT_FALSE(info.GetClocks(device));
    EXPECT_FALSE(info.QueryClockPair(device));
    EXPECT_FALSE(info.QueryReportedClocks(device));
    EXPECT_FALSE(info.GetClockLimits(device));
    EXPECT_FALSE(info.QueryClocksDirect(&device, nominal));
    EXPECT_EQ(nominal.engine, 1200u) << "a refused query leaves the host's value, in MHz";
}

TEST(DriverQueries, ReadClocksFromTheSensorsWhenTheDriverRefusesThem) {
    Computer computer(kWithClocks);
    constexpr uint32_t kAskSensorsInstead = 3;  // the driver's answer
    constexpr int kQueries = 2;                 // that follow
    computer.faults.FailEscape(kClocks, kAskSensorsInstead, kQueries);
    EXPECT_EQ(computer.info.GetClocks(computer.device)->memory, kMemory);
    computer.faults.FailEscape(kSensors);
    EXPECT_FALSE(computer.info.GetClocks(computer.device));
}

TEST(DriverQueries, TakeClocksFromTheHostsTableInsteadOfTheDriver) {
    const uint32_t firstLevel = kEngine * 12 / 20;  // the table's first level has 60 % of the highest clock
    // The table is in MHz, but on revisions of family 141 before 20 in units of 10 kHz.
    for (const sim::Chip& chip : {sim::kChip130, sim::ChipFor(141, /*revision=*/10),
                                  sim::ChipFor(141, /*revision=*/20), sim::kChip143}) {
        SCOPED_TRACE(testing::Message() << "family " << chip.family << ", revision " << chip.revision);
        sim::HostDescription description = kWithClocks;
        description.chip = chip;
        Computer computer(description);
        computer.device.usesClockTable = true;
        EXPECT_EQ(computer.info.GetClocks(computer.device)->engine, firstLevel);
        EXPECT_EQ(computer.info.GetClockLimits(computer.device)->engine, firstLevel);
        EXPECT_EQ(computer.bed.journal.Last(kClocks), nullptr) << "the driver was asked, too";
    }
}

TEST(DriverQueries, ReadNominalClocksWithoutADeviceThroughASystemLibrary) {
    // The system's library, which passes requests on to the driver. It answers for the second display only.
    struct Library {
        static int32_t Escape(const char* display, uint32_t requestSize, const void* request,
                              uint32_t answerSize, void* answer) {
            const auto* words = static_cast<const uint32_t*>(request);
            if (std::string_view(display) != "\\\\.\\DISPLAY2") return -1;
            constexpr uint32_t kBytes = 28;  // of the request, and of the answer
            // Indexes of 32-bit values in the request, and then in the answer.
            constexpr size_t kCommand = 1, kEngineClock = 2, kMemoryClock = 4;
            if (requestSize != kBytes || answerSize != kBytes || words[kCommand] != kNominalClocks) return -1;
            static_cast<uint32_t*>(answer)[kEngineClock] = 5;
            static_cast<uint32_t*>(answer)[kMemoryClock] = 6;
            return 0;
        }
    };
    sim::HostDescription description;
    description.displays.resize(2);
    description.machine.libraries["oxqpdl64.dll"]["OxqDMM_ExtEscapeExA"] =
        reinterpret_cast<void*>(&Library::Escape);
    Computer computer(description);
    EngineClocks clocks;
    EXPECT_TRUE(computer.info.QueryClocksDirect(nullptr, clocks));
    EXPECT_EQ(clocks.engine, 5u);
    EXPECT_EQ(clocks.memory, 6u);
    computer.bed.Machine().libraries.clear();
    EXPECT_FALSE(computer.info.QueryClocksDirect(nullptr, clocks));
}

TEST(DriverQueries, ConvertMemoryNamesSuchAsGddr5ToTypeCodes) {
    // The kernel-mode driver's names, and the library's codes. Names that it doesn't know get 0.
    const std::pair<const char*, uint32_t> kNames[] = {{"DDR2", 1},  {"DDR4", 128}, {"GDDR5", 32},
                                                       {"GDDR6", 0}, {"HBM", 64},   {"HBM2", 0}};
    for (const auto& [name, code] : kNames) {
        SCOPED_TRACE(name);
        Computer computer({.memoryType = name});
        EXPECT_TRUE(computer.info.QueryMemoryInfo(computer.device));
        EXPECT_EQ(computer.info.GetMemoryTypeCode(), code);
    }
}

TEST(DriverQueries, TruncateUnterminatedFirmwareStrings) {
    Computer computer;
    auto& [bed, faults, driver, device, info] = computer;
    // The driver fills three fields completely, without a zero at their end: version, part number and date.
    // They have 24, 64 and 24 bytes. The library keeps one less of each, and ends the string there.
    faults.Reply(kFirmwareAndMemory, [](std::span<const std::byte>, std::span<std::byte> output) {
        constexpr size_t kVersion = 16, kPartNumber = 40, kDate = 104;  // offsets
        std::memset(&output[kVersion], 'v', 24);
        std::memset(&output[kPartNumber], 'p', 64);
        std::memset(&output[kDate], 'd', 24);
        return 0u;
    });
    EXPECT_TRUE(info.QueryMemoryInfo(device));
    EXPECT_EQ(info.GetFirmwareInfo().version, std::string(23, 'v'));
    EXPECT_EQ(info.GetFirmwareInfo().partNumber, std::string(63, 'p'));
    EXPECT_EQ(info.GetFirmwareInfo().date, std::string(23, 'd'));

    faults.FailEscape(kFirmwareAndMemory);
    EXPECT_FALSE(info.QueryMemoryInfo(device));
    EXPECT_EQ(info.GetFirmwareInfo().date.size(), 23u) << "a refusal changes nothing";
}

TEST(DriverQueries, ReturnSizeRotationAndIndexOfConnectedDisplays) {
    // Each display has a width, a height, bits per pixel and a refresh rate.
    Computer computer({.displays = {{1920, 1080, 32, 60, false}, {2560, 1440, 32, 60, false}}});
    auto& [bed, faults, driver, device, info] = computer;
    EXPECT_EQ(info.GetMaxTargetSize().width, 0u);
    EXPECT_TRUE(info.RefreshDisplayTargets(device));
    EXPECT_EQ(info.GetDisplayTarget(1)->height, 1440u);
    EXPECT_EQ(info.GetDisplayTarget(1)->bitsPerPixel, 32u);
    EXPECT_EQ(info.GetDisplayTargetIndex(1), 1u);
    EXPECT_FALSE(info.GetDisplayTarget(6));
    EXPECT_EQ(info.GetMaxTargetSize().width, 2560u);
    EXPECT_EQ(info.GetDesktopArea(device), 1920u * 1080 + 2560 * 1440);

    // Only displays 4 and 5 are connected, and display 4 is rotated by two quarter turns.
    constexpr size_t kRotation = 16;  // offset in the driver's answer
    faults.Reply(kDisplay, [](std::span<const std::byte> input, std::span<std::byte> output) {
        constexpr size_t kIndex = 4, kIsConnected = 4;  // offsets in the request and in the answer
        uint32_t index;
        std::memcpy(&index, &input[kIndex], sizeof(index));
        const uint32_t connected = index >= 4, rotation = index == 4 ? 2 : 0;
        std::memcpy(&output[kIsConnected], &connected, 4);
        std::memcpy(&output[kRotation], &rotation, 4);
        return 0u;
    });
    EXPECT_TRUE(info.RefreshDisplayTargets(device));
    EXPECT_EQ(info.GetDisplayTarget(4)->rotation, 180u);
    // The index counts connected displays only.
    EXPECT_EQ(info.GetDisplayTargetIndex(4), 0u);
    EXPECT_EQ(info.GetDisplayTargetIndex(5), 1u);

    // The driver's rotation is invalid: 0 to 3 quarter turns are allowed.
    computer.Reply(kDisplay, {{kRotation, 4}});
    EXPECT_FALSE(info.RefreshDisplayTargets(device));
    EXPECT_EQ(info.GetDisplayTarget(4)->rotation, 180u) << "a wrong answer changes nothing";
}

TEST(DriverQueries, ReturnTheOperatingSystemsDesktopSizeOnceItWasRead) {
    Computer computer({.displays = {{1920, 1080, 32, 60, false}}});
    auto& [bed, faults, driver, device, info] = computer;
    info.RefreshDisplayTargets(device);
    bed.Machine().displays[0].current.width = 800;  // as the system has set it
    // Until the system's sizes are read, those of the driver count, with a width of 0 for a missing display.
    EXPECT_EQ(info.GetDesktopSize(0)->width, 1920u);
    EXPECT_EQ(info.GetDesktopSize(1)->width, 0u);
    info.ReadSystemModes(/*on=*/true);
    EXPECT_EQ(info.GetDesktopSize(0)->width, 800u);
    EXPECT_FALSE(info.GetDesktopSize(1));
}

TEST(DriverQueries, ReturnConsistentValuesWhileAnotherThreadRefreshesThem) {
    Computer computer;
    auto& [bed, faults, driver, device, info] = computer;
    std::thread refresher([&info, &device] {
        for (int i = 0; i < 100; ++i) {
            info.RefreshDisplayTargets(device);
            info.QueryMemoryInfo(device);
        }
    });
    for (int i = 0; i < 100; ++i) {
        const std::string version = info.GetFirmwareInfo().version;
        // Nothing yet, or the simulated driver's version.
        EXPECT_TRUE(version.empty() || version == "7.1.0") << version;
        // Before the first refresh, both are 0.
        const DisplaySize size = info.GetMaxTargetSize();
        EXPECT_EQ(size.width == 0, size.height == 0);
    }
    refresher.join();
}

TEST(DriverQueries, PreferDisplaySizesOfTheHostToThoseOfTheDriver) {
    // With this setting, the library handles the host's events at once instead of on another thread.
    Computer computer({.settings = {{"EnableMMDQueues", "0"}}});
    auto& [bed, faults, driver, device, info] = computer;
    info.RefreshDisplayTargets(device);
    EXPECT_EQ(info.GetSixtyHzNormalizedPixelCount(device), 1920u * 1080);
    EXPECT_EQ(info.GetTargetRefreshRate(device, 0), 0u) << "refresh rates come from the host's event only";

    // The host's event lists three displays. Each has flags, the refresh rate in Hz, width and height. The
    // last one has no refresh rate, and doesn't count. Flag 4 says that the desktop spans several displays.
    // The pixels that all displays show in a second are divided by 60, so those at 120 Hz count twice.
    constexpr uint32_t kDisplaysChanged = 5;
    struct {
        uint32_t header[8]{0, /*displays*/ 3};
        uint32_t displays[3][16]{{0, 120, 1000, 600}, {4, 60, 100, 100}, {0, 0, 5000, 5000}};
    } event;
    EventDispatcher::Post(&device, kDisplaysChanged, &event);
    EXPECT_EQ(info.GetSixtyHzNormalizedPixelCount(device), 1'210'000u) << "2 * 1000 * 600 + 100 * 100";
    EXPECT_EQ(info.GetDesktopArea(device), 610'000u) << "1000 * 600 + 100 * 100";
    EXPECT_TRUE(info.GetDesktopSpanFlag(device));
    EXPECT_EQ(info.GetTargetRefreshRate(device, 0), 120u);
}

TEST(DriverQueries, ReturnOverlaysDecodersPowerAndScalingStates) {
    Computer computer;
    auto& [bed, faults, driver, device, info] = computer;
    EXPECT_FALSE(info.HasSwitchableGraphics(device));
    EXPECT_FALSE(info.IsPowerManaged(device));

    // The driver's answers: offsets of their fields, and values. Of the three display values, the first is
    // returned as 1 only if it is 1. The scaling modes are flags: 3 stands for both, of which the second
    // counts.
    computer.Reply(kUsage, {{12, 2}, {16, 3}});  // overlays, and decoders
    computer.Reply(kSwitchableGraphics, {{8, 1}});
    computer.Reply(kPowerManaged, {{8, 5}});  // any value but 0 means yes
    computer.Reply(kDisplayValues, {{0, 2}, {4, 2}, {8, 9}});
    computer.Reply(kDisplayScaling, {{44, 77}, {52, 3}});  // a value that is returned as it is, and modes
    computer.Reply(kPowerSupport, {{8, 1}});
    EXPECT_EQ(info.GetOverlaysInUse(device), 2u);
    EXPECT_EQ(info.GetActiveDecodeContexts(device), 3u);
    EXPECT_TRUE(info.HasSwitchableGraphics(device));
    EXPECT_TRUE(info.IsPowerManaged(device));
    EXPECT_EQ(info.QueryDisplayValues(device), (std::array<uint32_t, 3>{0, 2, 9}));
    // The request says that the device has stereo.
    EXPECT_EQ(bed.journal.Last(kDisplayValues)->input[0], std::byte{1});
    EXPECT_TRUE(info.RefreshDisplayScaling(device));
    EXPECT_EQ(info.GetDisplayCheckWord(), 77u);
    EXPECT_EQ(info.GetDisplayScalingMode(), 2u);
    EXPECT_TRUE(info.RefreshDisplayPowerFlag(device));
    EXPECT_TRUE(info.KeepsQualityOnBattery());

    // The driver refuses each of these queries. Overlays and decoders need the same one, so it fails twice.
    for (uint32_t code :
         {kUsage, kSwitchableGraphics, kPowerManaged, kDisplayValues, kDisplayScaling, kPowerSupport}) {
        faults.FailEscape(code, /*status=*/1, /*times=*/2);
    }
    EXPECT_EQ(info.GetOverlaysInUse(device), 0u);
    EXPECT_EQ(info.GetActiveDecodeContexts(device), 0u);
    EXPECT_FALSE(info.HasSwitchableGraphics(device));
    EXPECT_FALSE(info.IsPowerManaged(device));
    EXPECT_FALSE(info.QueryDisplayValues(device));
    EXPECT_FALSE(info.RefreshDisplayScaling(device));
    EXPECT_FALSE(info.RefreshDisplayPowerFlag(device));
    EXPECT_EQ(info.GetDisplayScalingMode(), 2u) << "a refusal changes nothing";
}

/// The driver checks the size of the answer's buffer, and the first values in it. Both are the driver's own,
/// and differ between its queries. `kPowerSupport` stands for two: one about displays, whose answer has a
/// field more, and one about clocks.
TEST(DriverQueries, PassAnswerBuffersOfTheSizeThatTheDriverExpects) {
    struct Case {
        uint32_t command;
        void (*ask)(Computer& computer);
        std::vector<uint32_t> offered;  ///< size of the buffer in bytes, and its first three values
    };
    const Case kCases[] = {
        {kFirmwareAndMemory, [](Computer& c) { c.info.QueryMemoryInfo(c.device); }, {196, 192, 0, 0}},
        {kPowerManaged, [](Computer& c) { c.info.IsPowerManaged(c.device); }, {36, 32, 32, 0}},
        {kReportedClocks, [](Computer& c) { c.info.QueryReportedClocks(c.device); }, {36, 32, 32, 0}},
        {kClockPair, [](Computer& c) { c.info.QueryClockPair(c.device); }, {40, 36, 36, 0}},
        {kPowerSupport, [](Computer& c) { c.info.RefreshDisplayPowerFlag(c.device); }, {28, 20, 20, 0}},
        {kPowerSupport, [](Computer& c) { QueryPowerEscapeSupport(c.device); }, {24, 20, 20, 0}}};
    for (const Case& c : kCases) {
        Computer computer;
        std::vector<uint32_t> offered;
        computer.faults.Reply(c.command, [&](std::span<const std::byte>, std::span<std::byte> output) {
            offered = {static_cast<uint32_t>(output.size()), At<uint32_t>(output, 0), At<uint32_t>(output, 4),
                       At<uint32_t>(output, 8)};
            return 0u;
        });
        c.ask(computer);
        EXPECT_EQ(offered, c.offered) << c.command;
    }
}

TEST(DriverQueries, ReportUnderlaySupportOnlyIfHostDeviceAndSettingAllowIt) {
    struct Case {
        bool host;            ///< the host supports underlays
        bool overlay;         ///< the device has a display plane
        const char* setting;  ///< the user's
        bool supported;       ///< expected
    };
    for (const Case& c : {Case{true, true, "1", true}, Case{false, true, "1", false},
                          Case{true, false, "1", false}, Case{true, true, "0", false}}) {
        Computer computer({.settings = {{"UnderlayHWSupport", c.setting}}, .underlay = c.host});
        computer.device.hasOverlay = c.overlay;
        EXPECT_EQ(computer.info.IsUnderlaySupported(computer.device), c.supported);
    }
}

TEST(DriverQueries, ReturnTheRegistryPathDriverFolderAndProcess) {
    sim::HostDescription description;
    description.machine.systemDirectory = "/driver/";
    description.machine.process = platform::ProcessInfo{.id = 7, .imagePath = "/apps/player"};
    Computer computer(description);
    const AdapterInfo& info = computer.info;
    EXPECT_EQ(info.GetRegistryPath(), sim::kDeviceRegistryPath);
    EXPECT_EQ(info.GetDriverDirectory(), "/driver/");
    EXPECT_EQ(info.GetProcessId(), 7u);
    EXPECT_EQ(info.GetProcessImagePath(), "/apps/player");
    EXPECT_FALSE(info.LacksDecoder(/*pipe=*/0)) << "the pipe has a decoder";
    EXPECT_FALSE(info.LacksDecoder(kDisplayPipeCount)) << "there is no such pipe";
}

TEST(DriverQueries, ConvertOperatingSystemVersionsToGenerations) {
    Computer computer;
    // major version, minor version and service pack; then the generation
    const std::pair<platform::SystemVersion, uint32_t> kSystems[] = {
        {{6, 0, 2}, 3}, {{6, 1, 1}, 4}, {{6, 3, 0}, 5}, {{10, 0, 0}, 6}};
    for (const auto& [system, generation] : kSystems) {
        computer.bed.Machine().system = system;
        EXPECT_EQ(AdapterInfo::GetSystemGeneration(), generation);
        EXPECT_EQ(AdapterInfo::GetServicePackMajor(), system.servicePack);
    }
}

TEST(DriverQueries, ReturnBitsPerPixelOfSurfaceFormats) {
    const auto fourcc = [](const char* text) {
        uint32_t code;
        std::memcpy(&code, text, 4);
        return code;
    };
    // Direct3D 9's number of a format, or its four-character code, and the bits per pixel; 0 if not known.
    // From 350 on, Direct3D 9 has no formats: these are the driver's.
    const std::pair<uint32_t, uint32_t> kFormats[] = {{19, 0},     // before the first format
                                                      {20, 24},    // R8G8B8
                                                      {22, 32},    // X8R8G8B8
                                                      {23, 16},    // R5G6B5
                                                      {116, 128},  // A32B32G32R32F
                                                      {387, 16},
                                                      {402, 1},
                                                      {403, 32},
                                                      {429, 0},  // after the last one
                                                      {fourcc("NV12"), 8},
                                                      {fourcc("YUY2"), 16},
                                                      {fourcc("AYUV"), 32},
                                                      {fourcc("P010"), 0}};
    for (const auto& [format, bits] : kFormats)
        EXPECT_EQ(AdapterInfo::FormatBitsPerPixel(format), bits) << format;
}

}  // namespace
}  // namespace mmd::adapter_queries_test
