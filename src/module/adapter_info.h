#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "mmd/adapter_records.h"
#include "module/adapter_hw_record.h"
#include "platform/sync.h"

namespace mmd {

class GpuDevice;

/// The kind of host that has opened the adapter.
enum class FrontEnd : uint8_t { Direct3d9, Direct3d11 };

/// Clocks in units of 10 kHz.
struct EngineClocks {
    uint32_t engine = 0;  ///< of the shader units
    uint32_t memory = 0;
};
/// The highest clocks of a power level and, for two of them, the lowest, in units of 10 kHz.
struct LevelClocks {
    uint32_t engine = 0;  ///< of the shader units
    uint32_t memory = 0;
    uint32_t video = 0;   ///< of the engine that processes video
    uint32_t decode = 0;  ///< of the engine that decodes
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
};

/// A display as the kernel-mode driver reports it. Nothing reads `flags` and `valid`.
struct DisplayTarget {
    uint32_t flags = 0;  ///< 31 once the driver was asked for the display
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t bitsPerPixel = 0;
    uint32_t rotation = 0;  ///< clockwise, in degrees
    bool valid = true;      ///< true for all displays
};
inline constexpr size_t kDisplayTargetCount = 6;

struct DisplaySize {
    uint32_t width = 0;
    uint32_t height = 0;
};

/// Version texts of the GPU's firmware.
struct FirmwareInfo {
    std::string version;
    std::string date;
    std::string partNumber;
};

/// Answers all questions about an adapter's GPU and the computer. Functions without a device answer from the
/// hardware record, which never changes, or with what the last `Refresh` function found. Those with a device
/// ask the kernel-mode driver; an empty answer means that it refused. Any thread may ask.
class AdapterInfo {
public:
    AdapterInfo(const AdapterHwRecord& record, const HostAdapterRecordA& a, const HostAdapterRecordB& b,
                FrontEnd frontEnd = FrontEnd::Direct3d9);
    AdapterInfo(const AdapterInfo&) = delete;
    AdapterInfo& operator=(const AdapterInfo&) = delete;

    /// What the host has said about the GPU.
    const AdapterHwRecord& Hardware() const { return record_; }

    // Identity.
    uint32_t GetFamilyId() const { return record_.familyId; }
    uint32_t GetRevisionId() const { return record_.revisionId; }
    uint32_t GetDeviceIdLow() const { return record_.deviceIds & 0xFFFF; }
    /// Path of the device's registry key.
    std::string_view GetRegistryPath() const;
    /// Folder with the driver's data files, including the last separator.
    std::string_view GetDriverDirectory() const;
    uint32_t GetProcessId() const { return processId_; }
    const std::string& GetProcessImagePath() const { return processImagePath_; }

    // Engines.
    uint32_t GetHostEngine(EngineKind kind) const { return record_.hostEngines[static_cast<size_t>(kind)]; }
    bool HasEngine(EngineKind kind) const { return record_.enginePresent[static_cast<size_t>(kind)]; }

    // Display pipes, from 0 to 3. Other numbers give a pipe without any engine.
    DisplayPipe GetEngineRecord(size_t pipe) const;
    bool LacksDecoder(size_t pipe) const { return GetEngineRecord(pipe).missing & DisplayPipe::kDecoder; }
    bool LacksJpegDecoder(size_t pipe) const {
        return GetEngineRecord(pipe).missing & DisplayPipe::kJpegDecoder;
    }

    FrontEnd GetFrontEnd() const { return frontEnd_; }

    // The platform.
    /// Whether the desktop is composed of windows that applications draw separately.
    static bool IsCompositionEnabled();
    /// The system's generation, from 3 to 6: newer systems have higher numbers.
    static uint32_t GetSystemGeneration();
    static uint32_t GetServicePackMajor();
    static bool IsWow64Process();

    // Use of the adapter.
    uint32_t GetOverlaysInUse(GpuDevice& device) const;
    uint32_t GetActiveDecodeContexts(GpuDevice& device) const;
    /// Whether pictures of the device may be shown on an underlay.
    bool IsUnderlaySupported(const GpuDevice& device) const;
    /// Whether another GPU can take over from this one.
    bool HasSwitchableGraphics(GpuDevice& device) const;
    bool IsPowerManaged(GpuDevice& device) const;

    // Clocks.
    /// The current clocks: from the host's table if the device uses it, or else from the driver.
    std::optional<EngineClocks> GetClocks(GpuDevice& device) const;
    std::optional<uint32_t> GetEngineClock(GpuDevice& device) const;
    /// The clocks in the host's table, on mains or on battery.
    EngineClocks GetCachedClocks(const GpuDevice& device) const;
    /// The driver's current clocks, for families before 120. Only for reports; others call `GetClocks`.
    std::optional<EngineClocks> QueryClockPair(GpuDevice& device) const;
    struct ReportedClocks {
        std::optional<uint32_t> engine;  ///< of the shader units
        std::optional<uint32_t> memory;
    };
    /// The same for newer families. Their drivers may leave out a clock.
    std::optional<ReportedClocks> QueryReportedClocks(GpuDevice& device) const;
    /// `level` is a `DecodePowerLevel`, or 0 for the current clocks.
    std::optional<LevelClocks> GetLevelClocks(GpuDevice& device, uint32_t level) const;
    /// The clocks of the highest power level, but not higher than those that engine and memory have now.
    std::optional<LevelClocks> GetClockLimits(GpuDevice& device) const;

    // Firmware and memory. `QueryMemoryInfo` asks the driver; the others return its last answer.
    bool QueryMemoryInfo(GpuDevice& device);
    FirmwareInfo GetFirmwareInfo() const;
    /// A code for the type of memory, such as DDR4; 0 if it's unknown.
    uint32_t GetMemoryTypeCode() const;

    // Displays.
    /// Asks the driver for all displays. Returns false if it doesn't know the last one.
    bool RefreshDisplayTargets(GpuDevice& device);
    /// Asks the driver for all displays, and logs a failure.
    void RefreshDisplays(GpuDevice& device);
    bool RefreshDisplayScaling(GpuDevice& device);
    bool RefreshDisplayPowerFlag(GpuDevice& device);
    bool KeepsQualityOnBattery() const;  ///< if set, videos keep their quality on battery
    std::optional<DisplayTarget> GetDisplayTarget(size_t index) const;
    /// The display's index in the list of the host's events, which only has connected ones; 0 for others.
    uint32_t GetDisplayTargetIndex(size_t index) const;
    /// A size in which the desktop of each display fits, as it is rotated.
    DisplaySize GetMaxTargetSize() const;
    std::optional<DisplaySize> GetDesktopSize(size_t index) const;

    // What the host's last event said about the displays. Without one, the sizes are those of the targets.
    /// How many pixels all displays show in a second, divided by 60.
    uint32_t GetSixtyHzNormalizedPixelCount(const GpuDevice& device) const;
    uint32_t GetDesktopArea(const GpuDevice& device) const;
    /// Whether several displays form one desktop.
    bool GetDesktopSpanFlag(const GpuDevice& device) const;
    uint32_t GetTargetRefreshRate(const GpuDevice& device, size_t index) const;

    /// Bits per pixel of a Direct3D 9 format or FOURCC; 0 if it's unknown.
    static uint32_t FormatBitsPerPixel(uint32_t format);

    // For tools that examine a computer. The library itself doesn't need these.
    static bool RunsUnderHypervisor();
    /// Asks the driver for the nominal clocks; without a device, through the system's display library.
    /// Returns false if neither answers: `clocks` then are those that the host gave, in MHz.
    bool QueryClocksDirect(GpuDevice* device, EngineClocks& clocks) const;
    /// A word that came with the displays' scaling mode. Its meaning isn't known.
    uint32_t GetDisplayCheckWord() const;
    /// Which of two kinds of scaling displays have: 1 or 2, whose effect isn't known; 0 if not reported.
    uint32_t GetDisplayScalingMode() const;
    /// Has `GetDesktopSize` return the modes that the system has set, instead of the driver's targets.
    void ReadSystemModes(bool on);
    std::optional<std::array<uint32_t, 3>> QueryDisplayValues(GpuDevice& device) const;  ///< meaning unknown

private:
    /// The driver's last answers to `QueryMemoryInfo` and the `Refresh` functions, and a test setting.
    struct Reported {
        FirmwareInfo firmware;
        uint32_t memoryType = 0;
        bool readsSystemModes = false;  ///< see `ReadSystemModes`
        bool displayPowerFlag = false;  ///< see `KeepsQualityOnBattery`
        uint32_t displayCheckWord = 0;
        uint32_t displayScalingMode = 0;
        std::array<DisplayTarget, kDisplayTargetCount> targets{};
        std::array<uint32_t, kDisplayTargetCount> targetIndices{};  ///< see `GetDisplayTargetIndex`
    };

    /// Returns a member of `reported_`, which other threads may be changing.
    template <typename T>
    T Read(T Reported::*member) const {
        const std::scoped_lock lock(lock_);
        return reported_.*member;
    }
    uint32_t GetTargetArea() const;

    const AdapterHwRecord record_;
    const FrontEnd frontEnd_;
    const HostAdapterRecordA recordA_;
    const HostAdapterRecordB recordB_;
    uint32_t processId_;
    std::string processImagePath_;
    mutable platform::Mutex lock_;  ///< guards `reported_`
    Reported reported_;
};

}  // namespace mmd
