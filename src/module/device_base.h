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
class BorderColorTable;
class PacketWriter;
class PerfMonitor;
class ResourceModule;
struct DecodeConfig;

/// Developers' settings for the passes that copy and convert surfaces.
struct BlitTestSettings {
    /// Bits by which parts of the GPU's work become negligible, so that the time of the rest can be measured.
    enum Profiling : uint32_t { kTinyImages = 1, kPointSampling = 2 };

    std::atomic<uint32_t> tossPoints = 0;  ///< bits for kinds of work that are skipped
    std::atomic<uint32_t> profiling = 0;   ///< bits of `Profiling`
};

/// The part of a device that both front ends share. All code below the front ends reaches the host and the
/// kernel-mode driver through it, and gets the command writers of the GPU's engines from it.
class GpuDevice : public TrackedObject, public DriverEscapes {
public:
    /// The parts that create, copy and fill surfaces, each in its host's way.
    struct HostModules {
        std::unique_ptr<ResourceModule> resources;
        std::unique_ptr<BlitModule> blits;
    };

    /// `hostDevice`: the host's handle, the first argument of all callbacks. Surfaces need `modules`.
    explicit GpuDevice(AdapterCore& adapter, HostHandle hostDevice = 0);
    GpuDevice(AdapterCore& adapter, HostHandle hostDevice, HostModules modules);
    ~GpuDevice() override;

    AdapterCore& Adapter() const { return *adapter_; }
    HostHandle HostDevice() const { return hostDevice_; }
    /// A number that no other device of the process has.
    uint32_t SerialNumber() const { return serialNumber_; }

    /// Returns an engine's writer with the device's lock, as applications work on several threads. Keep the
    /// pointer until the sequence is complete. Null only while the device is created or destroyed.
    platform::Locked<PacketWriter> GetEngineWriter(EngineKind kind) {
        return {graphicsLock_, writers_[static_cast<size_t>(kind)].get()};
    }
    platform::Locked<PacketWriter> MainWriter() { return GetEngineWriter(EngineKind::Graphics); }
    /// Returns an engine's context. Any thread may call its `const` functions. To change it, get the writer.
    const GpuJobContext* GetContext(EngineKind kind) const;
    /// The lock that comes with the writers, for work in several steps. Don't wait for the GPU with it held.
    platform::Mutex& GraphicsLock() { return graphicsLock_; }

    /// The objects that the host has created on the device.
    HostedObjects& Hosted() { return hosted_; }
    ResourceModule& GetResourceModule() { return *modules_.resources; }
    BlitModule& GetBlitModule() { return *modules_.blits; }

    /// Returns the device's `Part`: an object of which each device has one. It comes with the device's lock
    /// unless it is `ForAnyThread`. The first call creates it, and may run out of memory.
    template <typename Part>
    decltype(auto) Get() {
        if constexpr (std::is_base_of_v<ForAnyThread, Part>) {
            return parts_.Get<Part>();
        } else {
            return platform::Locked<Part>(graphicsLock_, [this] { return &parts_.Get<Part>(); });
        }
    }

    /// Destroys the `Part` if there is one. The next `Get` creates a new one.
    template <typename Part>
    void End() {
        parts_.End<Part>();
    }

    /// The configuration of the device's decoders.
    const DecodeConfig& GetDecodeConfig() const { return *decodeConfig_; }
    BlitTestSettings& GetBlitTestSettings() { return blitTestSettings_; }
    /// The table of samplers' border colours. Null only while the device is created or destroyed.
    BorderColorTable* GetBorderColors() const { return borderColors_.get(); }
    PerfMonitor& GetPerfMonitor() const { return *perfMonitor_; }

    /// Whether the application uses the whole screen exclusively.
    virtual bool IsExclusive() { return false; }
    /// Whether the display shows separate pictures for both eyes.
    virtual bool IsStereo() { return false; }
    /// Asks for a state of which only the host knows the meaning.
    virtual bool QueryHostState3() { return false; }
    /// Whether clocks come from the table that the host sent when it opened the adapter.
    virtual bool UsesHostClockTable();
    virtual bool HasDisplayPlane() const { return false; }
    /// Reads a register of the GPU through the kernel-mode driver. Returns 0 if the driver refuses.
    virtual uint32_t ReadRegister(uint32_t number);
    /// Writes a register of the GPU. Does nothing if only the host may do that.
    virtual void WriteRegister(uint32_t /*number*/, uint32_t /*value*/) {}
    /// Tells the driver whether the application fills the screen. False if it refuses, or that isn't allowed.
    virtual bool SetFullScreenOptimization(bool /*on*/) { return false; }

    /// Returns the lock for one kind of work, such as creating a decode device. The one of
    /// `NoticeKind::Device` is held during each request to the driver.
    platform::Mutex& LockOf(NoticeKind kind) { return locks_[static_cast<size_t>(kind)]; }
    /// Waits until no exclusive work of this kind is running: decoders and video processors send a notice
    /// when they begin and end it (`ExclusiveWork`). Returns false if that takes longer than `limit`.
    bool WaitForOtherWork(NoticeKind kind, std::optional<platform::ms> limit = {}) const;
    /// Takes a notice about such work: `WaitForOtherWork` waits between those of its beginning and its end.
    void OnWorkNotice(const RegistryNotice& notice);

    void OnRegistryNotification(RegistryNotice& notice) override;

protected:
    /// Creates the context of an engine. If it returns null, the device can't be initialised.
    virtual std::unique_ptr<GpuJobContext> CreateJobContext(EngineKind /*kind*/) { return nullptr; }

    /// Creates what both front ends need. Call `Teardown` before the device is destroyed, even if this fails.
    Status Initialize();
    /// Destroys what the host has left on the device. Destructors call this first, and `Teardown` last.
    void EndHosted();
    void Teardown();

    /// Replaces the configuration that follows from the settings.
    void SetDecodeConfig(const DecodeConfig& config);

private:
    // Events and locks have the numbers of `NoticeKind`: 0 for processing video, 1 for decoding, 2 unused,
    // 3 for decode devices. Only the locks have number 4, for requests to the driver.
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
    platform::Mutex graphicsLock_;  ///< comes with `writers_` and `parts_`: see `GraphicsLock`
    std::array<std::unique_ptr<PacketWriter>, kEngineKindCount> writers_;
    DeviceParts parts_{*this, graphicsLock_};
    std::unique_ptr<BorderColorTable> borderColors_;
    const std::unique_ptr<PerfMonitor> perfMonitor_;
    std::array<platform::ManualResetEvent, kEvents> events_;  ///< set while no exclusive work runs
    std::array<platform::Mutex, kLocks> locks_;
};

}  // namespace mmd
