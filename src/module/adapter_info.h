#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "mmd/adapter_records.h"
#include "module/adapter_hw_record.h"
#include "platform/sync.h"

namespace mmd {

class GpuDevice;

/// Which kind of host has opened the adapter.
enum class FrontEnd : uint8_t { Direct3d9, Direct3d11 };

/// Clocks in units of 10 kHz.
struct EngineClocks {
    uint32_t engine = 0;
    uint32_t memory = 0;
};
/// The highest clocks of a power level, and the lowest of two of them, in units of 10 kHz.
struct LevelClocks {
    uint32_t engine = 0;
    uint32_t memory = 0;
    uint32_t video = 0;
    uint32_t decode = 0;
    uint32_t lowestEngine = 0;
    uint32_t lowestMemory = 0;
};

/// A display as the kernel-mode driver reports it.
struct DisplayTarget {
    uint32_t flags = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t bitsPerPixel = 0;
    uint32_t rotation = 0;  ///< degrees
    bool valid = true;
};
inline constexpr size_t kDisplayTargetCount = 6;

struct DisplaySize {
    uint32_t width = 0;
    uint32_t height = 0;
};

struct FirmwareInfo {
    std::string version;
    std::string date;
    std::string partNumber;
};

/// Everything the library asks about an adapter's GPU and platform. Getters without a device answer from the
/// hardware record, which never changes, or from what the last refresh found. Questions with a device go to
/// the kernel-mode driver; an empty answer means that it refused. Any thread may ask.
class AdapterInfo {
public:
    AdapterInfo(const AdapterHwRecord& record, const HostAdapterRecordA& a, const HostAdapterRecordB& b,
                FrontEnd frontEnd = FrontEnd::Direct3d9);
    AdapterInfo(const AdapterInfo&) = delete;
    AdapterInfo& operator=(const AdapterInfo&) = delete;

    /// What the GPU is and has, in fields.
    const AdapterHwRecord& Hardware() const { return record_; }

    // Identity.
    uint32_t GetFamilyId() const { return record_.familyId; }
    uint32_t GetRevisionId() const { return record_.revisionId; }
    uint32_t GetDeviceIdLow() const { return record_.deviceIds & 0xFFFF; }
    /// Path of the device's own registry key.
    std::string_view GetRegistryPath() const;
    /// Folder of the driver's data files, with its last separator.
    std::string_view GetDriverDirectory() const;
    uint32_t GetProcessId() const { return processId_; }
    const std::string& GetProcessImagePath() const { return processImagePath_; }

    // Engines.
    uint32_t GetHostEngine(EngineKind kind) const { return record_.hostEngines[static_cast<size_t>(kind)]; }
    /// Whether the host has an engine for a kind.
    bool HasEngine(EngineKind kind) const { return record_.enginePresent[static_cast<size_t>(kind)]; }

    // Display pipes. There are at most four; a question about another gets a pipe without anything.
    DisplayPipe GetEngineRecord(size_t pipe) const;
    bool LacksDecoder(size_t pipe) const { return GetEngineRecord(pipe).missing & DisplayPipe::kDecoder; }
    bool LacksJpegDecoder(size_t pipe) const {
        return GetEngineRecord(pipe).missing & DisplayPipe::kJpegDecoder;
    }

    FrontEnd GetFrontEnd() const { return frontEnd_; }

    // The platform.
    static bool IsCompositionEnabled();
    /// 3 to 6; newer systems have higher numbers.
    static uint32_t GetSystemGeneration();
    static uint32_t GetServicePackMajor();
    static bool IsWow64Process();

    // Use of the adapter.
    uint32_t GetOverlaysInUse(GpuDevice& device) const;
    uint32_t GetActiveDecodeContexts(GpuDevice& device) const;
    /// Whether the pictures of the device may go to an underlay plane.
    bool IsUnderlaySupported(const GpuDevice& device) const;
    /// Whether a second GPU can take over from this one.
    bool HasSwitchableGraphics(GpuDevice& device) const;
    bool IsPowerManaged(GpuDevice& device) const;

    // Clocks.
    /// The clocks of this moment: the host's own table where the device uses it, else the driver's answer.
    std::optional<EngineClocks> GetClocks(GpuDevice& device) const;
    std::optional<uint32_t> GetEngineClock(GpuDevice& device) const;
    /// Those of the host's table, on battery or on mains.
    EngineClocks GetCachedClocks(const GpuDevice& device) const;
    /// Two older forms of the question. In the second, the driver may leave one clock out.
    std::optional<EngineClocks> QueryClockPair(GpuDevice& device) const;
    struct ReportedClocks {
        std::optional<uint32_t> engine;
        std::optional<uint32_t> memory;
    };
    std::optional<ReportedClocks> QueryReportedClocks(GpuDevice& device) const;
    std::optional<LevelClocks> GetLevelClocks(GpuDevice& device, uint32_t level) const;
    /// The clocks of the highest level, no higher than the engine and memory run at present.
    std::optional<LevelClocks> GetClockLimits(GpuDevice& device) const;

    // Firmware and memory, as the last successful refresh found them.
    bool QueryMemoryInfo(GpuDevice& device);
    FirmwareInfo GetFirmwareInfo() const;
    /// 0 for an unknown type.
    uint32_t GetMemoryTypeCode() const;

    // Displays.
    /// Asks the driver for all displays. False when the last of them can't be told.
    bool RefreshDisplayTargets(GpuDevice& device);
    /// The same; a failure is traced.
    void RefreshDisplays(GpuDevice& device);
    bool RefreshDisplayScaling(GpuDevice& device);
    bool RefreshDisplayPowerFlag(GpuDevice& device);
    bool GetDisplayPowerFlag() const;
    std::optional<DisplayTarget> GetDisplayTarget(size_t index) const;
    /// Where the event dispatcher's records have the target.
    uint32_t GetDisplayTargetIndex(size_t index) const;
    /// Room for the desktop of any display, as it is turned.
    DisplaySize GetMaxTargetSize() const;
    std::optional<DisplaySize> GetDesktopSize(size_t index) const;

    // What the host's last event told of the displays; without one, the sizes are those of the targets.
    /// The pixels of all displays, as if each were drawn 60 times a second.
    uint32_t GetSixtyHzNormalizedPixelCount(const GpuDevice& device) const;
    uint32_t GetDesktopArea(const GpuDevice& device) const;
    /// Whether some displays form one desktop.
    bool GetDesktopSpanFlag(const GpuDevice& device) const;
    uint32_t GetTargetRefreshRate(const GpuDevice& device, size_t index) const;

    /// Bits per pixel of a Direct3D 9 format or four-character code; 0 for others.
    static uint32_t FormatBitsPerPixel(uint32_t format);

    // For tools that look at a computer. The library itself doesn't ask these.
    static bool RunsUnderHypervisor();
    /// Asks the driver; without a device, through the display library of the system. False: nobody answered,
    /// and `clocks` are the nominal ones that the host gave, in MHz.
    bool QueryClocksDirect(GpuDevice* device, EngineClocks& clocks) const;
    uint32_t GetDisplayCheckWord() const;
    /// 1 or 2; 0 before the driver reported one.
    uint32_t GetDisplayScalingMode() const;
    /// Lets GetDesktopSize answer with the modes that the system has set, not with the driver's targets.
    void ReadSystemModes(bool on);
    std::optional<std::array<uint32_t, 3>> QueryDisplayValues(GpuDevice& device) const;

private:
    struct Reported {
        FirmwareInfo firmware;
        uint32_t memoryType = 0;
        bool readsSystemModes = false;
        bool displayPowerFlag = false;
        uint32_t displayCheckWord = 0;
        uint32_t displayScalingMode = 0;
        std::array<DisplayTarget, kDisplayTargetCount> targets{};
        std::array<uint32_t, kDisplayTargetCount> targetIndices{};
    };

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
