#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "decode/decode_policy_module.h"
#include "decode/decoder_enable_module.h"
#include "decode/frame_rate_tracker.h"
#include "gpu/heap_type_module.h"
#include "gpu/surface_layout_policy.h"
#include "mmd/host_interface.h"
#include "module/blit_module.h"
#include "module/gpu_job_context.h"
#include "module/resource_module.h"
#include "module/tracked_object.h"
#include "platform/sync.h"
#include "services/driver_escapes.h"
#include "services/status.h"

namespace mmd {

class AdapterCore;
class BindingTable;
class GpuEntryTable;
class PacketWriter;
class PerfMonitor;
struct DecodeConfig;

/// Switches of the passes that copy and convert surfaces.
struct BltTestSettings {
    enum Profiling : uint32_t { kTinyImages = 1, kPointSampling = 2 };

    std::atomic<uint32_t> tossPoints = 0;
    std::atomic<uint32_t> profiling = 0;  ///< bits of `Profiling`
};

/// What the devices of both front ends share. Everything below the front ends reaches the host and the
/// kernel-mode driver through it, and finds a command writer for each engine here.
class MmdDeviceBase : public TrackedObject, public DriverEscapes {
public:
    /// `hostDevice` is the host's name for the device, the first argument of every callback.
    explicit MmdDeviceBase(AdapterCore& adapter, HostHandle hostDevice = 0);
    ~MmdDeviceBase() override;

    AdapterCore& Adapter() const { return adapter_; }
    HostHandle HostDevice() const { return hostDevice_; }
    /// Counts the devices of the process.
    uint32_t SerialNumber() const { return serialNumber_; }

    /// Null only while the device is made or torn down.
    PacketWriter* GetEngineWriter(EngineKind kind) const { return writers_[static_cast<size_t>(kind)].get(); }
    PacketWriter* MainWriter() const { return GetEngineWriter(EngineKind::Graphics); }

    /// What the device's next draw or dispatch reads and writes; made on first use.
    BindingTable& GetBindingTable();

    ResourceModule& GetResourceModule() { return resourceModule_; }
    HeapTypeModule& GetHeapTypeModule() { return heapTypeModule_; }
    const SurfaceLayoutPolicy& GetLayoutPolicy() const { return layoutPolicy_; }
    BlitModule& GetBlitModule() { return blitModule_; }
    DecodePolicyModule& GetDecodePolicyModule() { return decodePolicyModule_; }
    const DecoderEnableModule& GetDecoderEnableModule() const { return decoderEnableModule_; }
    /// How the device's decoders work.
    const DecodeConfig& GetDecodeConfig() const { return *decodeConfig_; }
    BltTestSettings& GetBltTestSettings() { return bltTestSettings_; }
    /// Of the pictures that the device decodes.
    FrameRateTracker& GetFrameRateTracker() { return frameRateTracker_; }
    /// The border colours of samplers. Null only while the device is made or torn down.
    GpuEntryTable* GetEntryTable() const { return entryTable_.get(); }
    PerfMonitor& GetPerfMonitor() const { return *perfMonitor_; }

    /// States that the host keeps for the device; what they mean is the host's business.
    virtual bool QueryHostState1() { return false; }
    virtual bool QueryHostState3() { return false; }
    virtual bool QueryHostState2Bit6() { return false; }
    /// Whether clocks come from the table that the host handed over at the adapter's opening.
    virtual bool UseVcopForClocks() { return false; }
    virtual bool HasOverlayHelper() const { return false; }
    /// A register of the GPU, as the kernel-mode driver reads it; 0 when it refuses.
    virtual uint32_t QueryKernelWord(uint32_t /*number*/) { return 0; }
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

private:
    static constexpr size_t kEvents = 4;
    static constexpr size_t kLocks = 5;

    void RegisterInRegistry();
    void UnregisterFromRegistry();

    AdapterCore& adapter_;
    const HostHandle hostDevice_;
    const uint32_t serialNumber_;
    ResourceModule resourceModule_{*this};
    HeapTypeModule heapTypeModule_{*this};
    SurfaceLayoutPolicy layoutPolicy_{*this};
    BlitModule blitModule_{*this};
    DecodePolicyModule decodePolicyModule_{*this};
    const DecoderEnableModule decoderEnableModule_;
    const std::unique_ptr<DecodeConfig> decodeConfig_;
    BltTestSettings bltTestSettings_;
    FrameRateTracker frameRateTracker_;
    std::unique_ptr<BindingTable> bindingTable_;
    std::array<std::unique_ptr<PacketWriter>, kEngineKindCount> writers_;
    std::unique_ptr<GpuEntryTable> entryTable_;
    const std::unique_ptr<PerfMonitor> perfMonitor_;
    std::array<platform::Signal, kEvents> events_;
    std::array<platform::Mutex, kLocks> locks_;
};

}  // namespace mmd
