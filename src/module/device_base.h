#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <type_traits>

#include "mmd/host_handle.h"
#include "module/device_parts.h"
#include "module/gpu_job_context.h"
#include "module/hosted_object.h"
#include "module/tracked_object.h"
#include "platform/sync.h"
#include "services/driver_escapes.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class BlitModule;
class GpuEntryTable;
class PacketWriter;
class PerfMonitor;
class ResourceModule;
struct DecodeConfig;

/// Switches of the passes that copy and convert surfaces.
struct BlitTestSettings {
    enum Profiling : uint32_t { kTinyImages = 1, kPointSampling = 2 };

    std::atomic<uint32_t> tossPoints = 0;
    std::atomic<uint32_t> profiling = 0;  ///< bits of `Profiling`
};

/// What the devices of both front ends share. Everything below the front ends reaches the host and the
/// kernel-mode driver through it, and finds a command writer for each engine here.
class GpuDevice : public TrackedObject, public DriverEscapes {
public:
    /// How the device's host makes, copies and fills surfaces.
    struct HostModules {
        std::unique_ptr<ResourceModule> resources;
        std::unique_ptr<BlitModule> blits;
    };

    /// `hostDevice` is the host's name for the device, the first argument of every callback. A device without
    /// modules has no surfaces.
    explicit GpuDevice(AdapterCore& adapter, HostHandle hostDevice = 0);
    GpuDevice(AdapterCore& adapter, HostHandle hostDevice, HostModules modules);
    ~GpuDevice() override;

    AdapterCore& Adapter() const { return *adapter_; }
    HostHandle HostDevice() const { return hostDevice_; }
    /// Counts the devices of the process.
    uint32_t SerialNumber() const { return serialNumber_; }

    /// Whoever records or sends commands has the device's lock, since applications work on several threads:
    /// keep the pointer until the sequence is complete. Null only while the device is made or torn down.
    platform::Locked<PacketWriter> GetEngineWriter(EngineKind kind) {
        return {sharedLock_, writers_[static_cast<size_t>(kind)].get()};
    }
    platform::Locked<PacketWriter> MainWriter() { return GetEngineWriter(EngineKind::Graphics); }
    /// What any thread may ask of an engine at any time. Only who has the writer changes it.
    const GpuJobContext* GetContext(EngineKind kind) const;
    /// The same lock, for work that takes several steps. Nobody waits for the GPU with it.
    platform::Mutex& GraphicsLock() { return sharedLock_; }

    /// What the host has made on the device.
    HostedObjects& Hosted() { return hosted_; }
    ResourceModule& GetResourceModule() { return *modules_.resources; }
    BlitModule& GetBlitModule() { return *modules_.blits; }

    /// The device's one `Part`, an object that several fields share, with the lock unless it is
    /// `ForAnyThread`. First use makes it and may find no memory.
    template <typename Part>
    decltype(auto) Get() {
        if constexpr (std::is_base_of_v<ForAnyThread, Part>) {
            return parts_.Get<Part>();
        } else {
            return platform::Locked<Part>(sharedLock_, [this] { return &parts_.Get<Part>(); });
        }
    }

    template <typename Part>
    void End() {
        parts_.End<Part>();
    }

    /// How the device's decoders work.
    const DecodeConfig& GetDecodeConfig() const { return *decodeConfig_; }
    BlitTestSettings& GetBlitTestSettings() { return blitTestSettings_; }
    /// The border colours of samplers. Null only while the device is made or torn down.
    GpuEntryTable* GetEntryTable() const { return entryTable_.get(); }
    PerfMonitor& GetPerfMonitor() const { return *perfMonitor_; }

    /// Whether the application has the display for itself.
    virtual bool IsExclusive() { return false; }
    /// Whether the display shows a picture for each eye.
    virtual bool IsStereo() { return false; }
    /// Only the host knows what this state means.
    virtual bool QueryHostState3() { return false; }
    /// Whether clocks come from the table that the host handed over at the adapter's opening.
    virtual bool UsesClockTable();
    virtual bool HasDisplayPlane() const { return false; }
    /// A register of the GPU, as the kernel-mode driver reads it; 0 when it refuses.
    virtual uint32_t QueryKernelWord(uint32_t number);
    /// Does nothing where the host alone may write registers.
    virtual void WriteKernelWord(uint32_t /*number*/, uint32_t /*value*/) {}
    /// False when it is not allowed or the driver refuses.
    virtual bool SetFullScreenOptimization(bool /*on*/) { return false; }

    /// The lock for work of one kind, such as making a decode device. That of `NoticeKind::Device` is held
    /// during each escape.
    platform::Mutex& LockOf(NoticeKind kind) { return locks_[static_cast<size_t>(kind)]; }
    /// Returns once no announced work of this kind runs; false when the time ran out.
    bool WaitEvent(NoticeKind kind, std::optional<platform::ms> limit = {}) const;
    /// Follows a notice about such work: `WaitEvent` waits from its beginning to its end.
    void SetEventState(const RegistryNotice& notice);

    void OnRegistryNotification(RegistryNotice& notice) override;

protected:
    /// Null fails the device's initialisation.
    virtual std::unique_ptr<GpuJobContext> CreateJobContext(EngineKind /*kind*/) { return nullptr; }

    /// Makes what both front ends need. Whatever it answers, `Teardown` must follow before the device goes.
    Status Initialize();
    void Teardown();

    /// In place of what the settings make of the usual configuration.
    void SetDecodeConfig(const DecodeConfig& config);

private:
    static constexpr size_t kEvents = 4;
    static constexpr size_t kLocks = 5;

    void RegisterInRegistry();
    void UnregisterFromRegistry();

    struct AdapterRelease {
        void operator()(AdapterCore* adapter) const;
    };
    const std::unique_ptr<AdapterCore, AdapterRelease> adapter_;  // the first member: it goes last
    const HostHandle hostDevice_;
    const uint32_t serialNumber_;
    HostedObjects hosted_;
    const HostModules modules_;
    const std::unique_ptr<DecodeConfig> decodeConfig_;
    BlitTestSettings blitTestSettings_;
    platform::Mutex sharedLock_;
    std::array<std::unique_ptr<PacketWriter>, kEngineKindCount> writers_;
    DeviceParts parts_{*this, sharedLock_};
    std::unique_ptr<GpuEntryTable> entryTable_;
    const std::unique_ptr<PerfMonitor> perfMonitor_;
    std::array<platform::ManualResetEvent, kEvents> events_;
    std::array<platform::Mutex, kLocks> locks_;
};

}  // namespace mmd
