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

class MmdDeviceBase;
enum class EngineKind : uint32_t;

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

    // Identity.
    uint32_t GetFamilyId() const { return record_.familyId; }
    uint32_t GetRevisionId() const { return record_.revisionId; }
    uint32_t GetDeviceIdLow() const { return record_.deviceIds & 0xFFFF; }
    uint32_t GetDeviceIdHigh() const { return record_.deviceIds >> 16; }
    uint32_t GetIdWord2Low() const { return record_.subsystemIds & 0xFFFF; }
    uint32_t GetIdWord2High() const { return record_.subsystemIds >> 16; }
    /// Path of the device's own registry key.
    std::string_view GetRegistryPath() const { return recordA_.TextAt(0xE8, 256); }
    /// Folder of the driver's data files, with its last separator.
    std::string_view GetDriverDirectory() const { return recordB_.TextAt(0x3128, 100); }
    uint32_t GetProcessId() const { return processId_; }
    const std::string& GetProcessImagePath() const { return processImagePath_; }

    // Memory, units and engines.
    uint64_t GetMemorySize() const { return record_.memorySize; }
    uint32_t GetActiveUnitCount() const { return record_.activeUnitCount; }
    uint32_t GetPairValue(size_t pair, size_t element) const { return record_.unitMasks[pair][element]; }
    uint32_t GetSecondUnitMask(size_t index) const { return record_.secondUnitMasks[index]; }
    uint32_t GetHostEngine(EngineKind kind) const { return record_.hostEngines[static_cast<size_t>(kind)]; }
    /// Whether the host has an engine for a kind.
    bool GetIndexedFlag(size_t kind) const { return kind < kEngineKindCount && record_.enginePresent[kind]; }

    /// Which of two decode engines the host keeps for the library; -1 when it keeps none.
    int32_t GetDecodeInstance() const { return record_.decodeInstance; }

    // Display pipes. There are at most four; a question about another gets a pipe without anything.
    uint32_t GetHwWord154() const { return record_.pipeCount; }
    DisplayPipe GetEngineRecord(size_t pipe) const;
    bool GetEngineFlagA(size_t pipe) const { return GetEngineRecord(pipe).missing & DisplayPipe::kDecoder; }
    bool GetEngineFlagB(size_t pipe) const {
        return GetEngineRecord(pipe).missing & DisplayPipe::kJpegDecoder;
    }

    FrontEnd GetFrontEnd() const { return frontEnd_; }

    // The hardware record's further fields; AdapterHwRecord tells what is known of them.
    uint32_t GetHwWord4() const { return record_.hwWord4; }
    uint32_t GetHwWord8() const { return record_.hwWord8; }
    /// No host fills it.
    static constexpr uint32_t GetHwWord9() { return 0; }
    uint32_t GetHwWord10() const { return record_.hwWord10; }
    uint32_t GetHwWord11() const { return record_.hwWord11; }
    uint32_t GetHwWord12() const { return record_.hwWord12; }
    uint32_t GetHwWord13() const { return record_.hwWord13; }
    uint32_t GetHwWord14() const { return record_.hwWord14; }
    uint32_t GetHwWord15() const { return record_.hwWord15; }
    uint32_t GetHwWord16() const { return record_.hwWord16; }
    uint32_t GetHwWord17() const { return record_.hwWord17; }
    uint32_t GetHwWord18() const { return record_.hwWord18; }
    uint32_t GetHwWord19() const { return record_.hwWord19; }
    uint32_t GetHwWord20() const { return record_.hwWord20; }
    uint32_t GetHwWord21() const { return record_.hwWord21; }
    bool GetHwWord23Bit16() const { return record_.hwWord23 >> 16 & 1; }
    uint32_t GetHwWord28() const { return record_.hwWord28; }
    uint32_t GetHwWord33() const { return record_.hwWord33; }
    uint32_t GetHwWord34() const { return record_.hwWord34; }
    uint32_t GetHwWord35() const { return record_.hwWord35; }
    uint32_t GetHwWord87() const { return record_.hwWord87; }
    uint32_t GetHwWord88() const { return record_.hwWord88; }
    uint32_t GetHwWord90() const { return record_.hwWord90; }
    uint32_t GetHwWord91() const { return record_.hwWord91; }
    uint32_t GetHwWord93() const { return record_.hwWord93; }
    uint32_t GetHwWord94() const { return record_.hwWord94; }
    uint32_t GetHwWord96() const { return record_.hwWord96; }
    uint32_t GetHwWord97() const { return record_.hwWord97; }
    uint32_t GetHwWord110() const { return record_.hwWord110; }
    uint32_t GetHwWord111() const { return record_.hwWord111; }
    uint32_t GetHwWord114() const { return record_.hwWord114; }
    uint32_t GetHwWord115() const { return record_.hwWord115; }
    std::span<const uint32_t> GetHwArrayA() const { return {record_.hwArrayA.data(), record_.hwArrayACount}; }
    std::span<const uint32_t> GetHwArrayB() const { return {record_.hwArrayB.data(), record_.hwArrayBCount}; }
    DisplayFormatTriple GetValueTriple() const { return record_.displayFormat; }
    bool GetHwFlag144() const { return record_.hwFlag144; }
    bool GetHwFlag356() const { return record_.hwFlag356; }
    bool GetHwFlag357() const { return record_.hwFlag357; }
    bool GetHwFlag368() const { return record_.hwFlag368; }
    bool GetHwFlag380() const { return record_.hwFlag380; }
    bool GetHwFlag381() const { return record_.hwFlag381; }
    bool GetHwFlag428() const { return record_.hwFlag428; }
    bool GetHwFlag429() const { return record_.hwFlag429; }
    bool GetHwFlag430() const { return record_.hwFlag430; }
    bool GetHwFlag431() const { return record_.hwFlag431; }
    bool GetHwFlag432() const { return record_.hwFlag432; }
    bool GetHwFlag433() const { return record_.hwFlag433; }
    bool GetHwFlag448() const { return record_.hwFlag448; }
    bool GetHwFlag449() const { return record_.hwFlag449; }
    bool GetHwFlag461() const { return record_.hwFlag461; }
    bool GetHwFlag462() const { return record_.hwFlag462; }
    bool GetHwFlag468() const { return record_.hwFlag468; }
    bool GetHwFlag469() const { return record_.hwFlag469; }
    uint32_t GetHostWord0xBC() const { return recordA_.At<uint32_t>(0xBC); }
    bool GetHostFlag0x1F6() const { return recordA_.At<uint8_t>(0x1F6) & 1; }

    // The platform.
    /// False only without a device.
    static bool IsHwDecodeAvailable(const MmdDeviceBase* device) { return device != nullptr; }
    static bool RunsUnderHypervisor();
    static bool IsCompositionEnabled();
    /// 3 to 6; newer systems have higher numbers.
    static uint32_t GetSystemGeneration();
    static uint32_t GetServicePackMajor();
    static bool IsWow64Process();
    /// The same on every platform of today.
    static constexpr bool GetPlatformFlag() { return true; }
    static constexpr uint32_t GetPlatformCode() { return 2; }

    // Use of the adapter.
    uint32_t GetOverlaysInUse(MmdDeviceBase& device) const;
    uint32_t GetActiveDecodeContexts(MmdDeviceBase& device) const;
    /// Whether the pictures of the device may go to an underlay plane.
    bool IsUnderlaySupported(const MmdDeviceBase& device) const;
    /// Whether a second GPU can take over from this one.
    bool HasSwitchableGraphics(MmdDeviceBase& device) const;
    bool IsPowerManaged(MmdDeviceBase& device) const;

    // Clocks.
    /// The clocks of this moment: the host's own table where the device uses it, else the driver's answer.
    std::optional<EngineClocks> GetClocks(MmdDeviceBase& device) const;
    std::optional<uint32_t> GetEngineClock(MmdDeviceBase& device) const;
    /// Those of the host's table, on battery or on mains.
    EngineClocks GetCachedClocks(const MmdDeviceBase& device) const;
    /// Asks the driver; without a device, through the display library of the system. False: nobody answered,
    /// and `clocks` are the nominal ones that the host gave, in MHz.
    bool QueryClocksDirect(MmdDeviceBase* device, EngineClocks& clocks) const;
    /// Two older forms of the question. In the second, the driver may leave one clock out.
    std::optional<EngineClocks> QueryClockPair(MmdDeviceBase& device) const;
    struct ReportedClocks {
        std::optional<uint32_t> engine;
        std::optional<uint32_t> memory;
    };
    std::optional<ReportedClocks> QueryReportedClocks(MmdDeviceBase& device) const;
    std::optional<LevelClocks> GetLevelClocks(MmdDeviceBase& device, uint32_t level) const;
    /// The clocks of the highest level, no higher than the engine and memory run at present.
    std::optional<LevelClocks> GetClockLimits(MmdDeviceBase& device) const;

    // Firmware and memory, as the last successful refresh found them.
    bool QueryMemoryInfo(MmdDeviceBase& device);
    FirmwareInfo GetFirmwareInfo() const;
    /// 0 for an unknown type.
    uint32_t GetMemoryTypeCode() const;

    // Displays.
    /// Asks the driver for all displays. False when the last of them can't be told.
    bool RefreshDisplayTargets(MmdDeviceBase& device);
    /// The same; a failure is traced.
    void CheckedQuery122(MmdDeviceBase& device);
    bool RefreshDisplayScaling(MmdDeviceBase& device);
    bool RefreshDisplayPowerFlag(MmdDeviceBase& device);
    uint32_t GetDisplayCheckWord() const;
    /// 1 or 2; 0 before the driver reported one.
    uint32_t GetDisplayScalingMode() const;
    bool GetDisplayPowerFlag() const;
    std::optional<DisplayTarget> GetDisplayTarget(size_t index) const;
    /// Where the event dispatcher's records have the target.
    uint32_t GetDisplayTargetIndex(size_t index) const;
    DisplaySize GetMaxTargetSize() const;
    std::optional<DisplaySize> GetDesktopSize(size_t index) const;
    /// Lets GetDesktopSize answer with the modes that the system has set, not with the driver's targets.
    void ReadSystemModes(bool on);

    // What the host's last event told of the displays; without one, the sizes are those of the targets.
    /// The pixels of all displays, as if each were drawn 60 times a second.
    uint32_t GetSixtyHzNormalizedPixelCount(const MmdDeviceBase& device) const;
    uint32_t GetDesktopArea(const MmdDeviceBase& device) const;
    /// Whether some displays form one desktop.
    bool GetDesktopSpanFlag(const MmdDeviceBase& device) const;
    uint32_t GetTargetRefreshRate(const MmdDeviceBase& device, size_t index) const;

    std::optional<std::array<uint32_t, 3>> QueryDisplayValues(MmdDeviceBase& device) const;
    /// Bits per pixel of a Direct3D 9 format or four-character code; 0 for others.
    static uint32_t FormatBitsPerPixel(uint32_t format);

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
