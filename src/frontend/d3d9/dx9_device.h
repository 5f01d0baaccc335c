#pragma once

#include "module/device_base.h"

namespace mmd {

struct HostDeviceTable;

/// The device of the Direct3D 9 front end: one for each device of the host.
class Dx9GpuDevice final : public GpuDevice {
public:
    /// The host's entries. Null when the device can't be made.
    static GpuDevice* Create(HostHandle hostDevice, AdapterCore* adapter);
    static void Destroy(GpuDevice* device);
    /// Puts the library's entries into the host's table for this device.
    static void FillHostDeviceTable(GpuDevice* device, HostDeviceTable* table);

    /// The device that the host keeps under this name; null when it knows none.
    static Dx9GpuDevice* FromHostHandle(HostHandle hostDevice);

    Dx9GpuDevice(AdapterCore& adapter, HostHandle hostDevice);
    ~Dx9GpuDevice() override;

    uint32_t Escape(uint32_t code, std::span<const std::byte> input, std::span<std::byte> output,
                    EscapeOptions options = {}) override;
    bool HasDisplayPlane() const override { return true; }
    bool SetFullScreenOptimization(bool on) override;

    bool IsExclusive() override;
    bool QueryHostState3() override;
    bool IsStereo() override;

private:
    std::unique_ptr<GpuJobContext> CreateJobContext(EngineKind kind) override;
    Status Init();
};

}  // namespace mmd
