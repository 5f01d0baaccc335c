#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <utility>

#include "module/process_use.h"
#include "services/debug_levels.h"
#include "services/status.h"

namespace mmd {

class ActivitySource;
class AdapterInfo;
class QualityManager;
class ChipQuirks;
class ComputerState;
class DecodeCaps;
class DecodePowerQueue;
class EventDispatcher;
class GpuJobFence;
class GpuDevice;
class PowerServices;
class Settings;
class SystemInfo;
class ThreadPool;
class TweakParameters;
class VideoLoadTracker;
class ControlPanel;
enum class FrontEnd : uint8_t;
enum class GpuVariant : uint8_t;
struct AdapterHwRecord;
struct HostAdapterRecordA;
struct HostAdapterRecordB;
struct HostCapsRequest;

/// One GPU, as the host has opened it, with all that its devices share. It's counted: the host holds it from
/// `Open` to `Close`, and each device as long as it lives; the last one that lets go deletes it.
class AdapterCore {
public:
    /// Entries that the host calls. `records[1]` is a `HostAdapterRecordB`; the first element isn't read.
    static AdapterCore* Open(void* ignored, const HostAdapterRecordA* a, const void* const* records);
    static void Close(AdapterCore* adapter);
    static uint32_t ForwardGetCaps(AdapterCore* adapter, const HostCapsRequest* request);

    AdapterCore();
    explicit AdapterCore(FrontEnd frontEnd);
    AdapterCore(const AdapterCore&) = delete;
    AdapterCore& operator=(const AdapterCore&) = delete;
    virtual ~AdapterCore();

    /// Reads the host's records and creates the services. On failure, the adapter can't be used.
    Status Initialize(const HostAdapterRecordA& a, const HostAdapterRecordB& b);

    /// Add and remove a holder. The code that creates an adapter is the first one.
    AdapterCore* Hold();
    void LetGo();

    const Settings& GetSettings() const { return *settings_; }
    AdapterInfo& Info() const { return *info_; }
    GpuVariant Variant() const { return variant_; }
    ChipQuirks& Quirks() const { return *quirks_; }
    DecodeCaps& GetDecodeCaps() const { return *decodeCaps_; }
    ComputerState& Computer() const { return *computer_; }
    EventDispatcher& Dispatcher() const { return *dispatcher_; }
    ControlPanel& Panel() const { return *panel_; }
    SystemInfo& GetSystemInfo() const { return *systemInfo_; }
    DecodePowerQueue& PowerQueue() const { return *powerQueue_; }
    VideoLoadTracker& Loads() const;
    ActivitySource& Activity() const;
    TweakParameters& Tweaks() const { return *tweaks_; }
    GpuJobFence& Fences() const { return *fences_; }
    QualityManager& Quality() const { return *manager_; }
    /// The thread pool for background work. Null if the settings switch that off, or without memory.
    ThreadPool* Pool() const { return pool_.get(); }

    /// Tell the adapter's services that a device was created, or that it's going to be destroyed.
    void OnDeviceCreated(GpuDevice& device);
    void OnDeviceDestroyed(GpuDevice& device);

    /// Engine and memory clock of a level in the host's table. Levels come in pairs: on mains, on battery.
    std::pair<uint32_t, uint32_t> CachedClocks(size_t level) const { return cachedClocks_[level]; }

protected:
    // Tests replace what these create.
    virtual std::unique_ptr<ControlPanel> CreatePanel();
    virtual std::unique_ptr<SystemInfo> CreateSystemInfo();
    virtual std::unique_ptr<QualityManager> CreateQualityManager();

private:
    Status CreateServices(const AdapterHwRecord& record);
    void CreateBackgroundServices();

    const ProcessUse process_;  // keeps what all adapters share, such as the logger, from being destroyed
    std::atomic<uint32_t> holders_ = 1;
    const FrontEnd frontEnd_;  // Direct3D 9 or 11
    GpuVariant variant_{};
    std::array<std::pair<uint32_t, uint32_t>, 18> cachedClocks_{};

    // Members are destroyed from the last to the first. Each may use those above it until its end.
    const std::unique_ptr<Settings> settings_;
    std::unique_ptr<AdapterInfo> info_;
    DebugLevels::Use debugLevels_;
    std::unique_ptr<GpuJobFence> fences_;
    std::unique_ptr<PowerServices> powerServices_;
    std::unique_ptr<ThreadPool> pool_;
    std::unique_ptr<ControlPanel> panel_;
    std::unique_ptr<SystemInfo> systemInfo_;
    std::unique_ptr<TweakParameters> tweaks_;
    std::unique_ptr<ChipQuirks> quirks_;
    std::unique_ptr<DecodeCaps> decodeCaps_;
    std::unique_ptr<ComputerState> computer_;
    std::unique_ptr<DecodePowerQueue> powerQueue_;
    std::unique_ptr<EventDispatcher> dispatcher_;
    std::unique_ptr<QualityManager> manager_;
};

}  // namespace mmd
