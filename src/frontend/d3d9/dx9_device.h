#pragma once

#include "module/device_base.h"

namespace mmd {

struct HostDeviceTable;

/// The library's half of a Direct3D 9 host's device: the host's entries, and the way to its callbacks.
class Dx9GpuDevice final : public GpuDevice {
public:
    /// Entries of the host. `Create` returns null if the device can't be made.
    static GpuDevice* Create(HostHandle hostDevice, AdapterCore* adapter);
    static void Destroy(GpuDevice* device);
    /// Puts the library's entries into the host's table for this device.
    static void FillHostDeviceTable(GpuDevice* device, HostDeviceTable* table);

    /// The library's device for the host's handle; null if there is none.
    static Dx9GpuDevice* FromHostHandle(HostHandle hostDevice);

    Dx9GpuDevice(AdapterCore& adapter, HostHandle hostDevice);
    ~Dx9GpuDevice() override;

    /// Sends an escape through the host. One at a time is under way for a device.
    uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    EscapeOptions options = {}) override;
    bool HasDisplayPlane() const override { return true; }
    /// Tells the kernel-mode driver that an application begins or stops to fill the screen; only the driver
    /// knows what it optimises then. Returns false if a setting forbids it, or the driver refuses.
    bool SetFullScreenOptimization(bool on) override;

    /// Whether an application uses the display exclusively.
    bool IsExclusive() override;
    /// A state of which only the host knows the meaning. Nothing in the library depends on it.
    bool QueryHostState3() override;
    /// Whether the display shows a picture for each eye.
    bool IsStereo() override;

private:
    std::unique_ptr<GpuJobContext> CreateJobContext(EngineKind kind) override;
    Status Init();
};

}  // namespace mmd
