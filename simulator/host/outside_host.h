#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "mmd/dxx_interface.h"

namespace sim {

/// A GPU, by family and revision, which determine what it can do: `mmd/adapter_fields.h` says which ones the
/// library drives.
struct OutsideGpu {
    uint32_t family = 130;
    uint32_t revision = 80;
};

/// The kind of memory that a surface gets.
struct OutsideMemory {
    bool isProtected = false;  ///< for content that can't be copied; only with Direct3D 11
    bool isTiled = false;      ///< not linear, as with most hosts for surfaces that the GPU draws to
};

/// Offset of a row's byte in a tiled surface. This simple tiling swaps neighbouring blocks of 64 bytes; that
/// of real GPUs is more complex, and only their hosts know it.
constexpr size_t InTiles(size_t byte) { return byte ^ 64; }

/// The simulated Direct3D 9 host and GPU, for programs outside this build. They need this header,
/// `include/mmd` and libsimulated_host.so, and load the library themselves. Once the device is open, all
/// threads may create surfaces, access rows and call entries, by the rules of `mmd/host_interface.h`.
class __attribute__((visibility("default"))) OutsideHost {
public:
    explicit OutsideHost(const OutsideGpu& gpu = {});
    OutsideHost(const OutsideHost&) = delete;
    OutsideHost& operator=(const OutsideHost&) = delete;
    ~OutsideHost();

    // What a host passes to the library.
    mmd::MmdllHostRecord Callbacks() const;
    const mmd::HostAdapterRecordA& RecordA() const;
    const mmd::HostAdapterRecordB& RecordB() const;

    /// Creates a device, and has the library create its own for it. Returns false if the library refuses.
    bool OpenDevice(const mmd::MmdllEntryTable& entries, mmd::AdapterCore* adapter);
    /// Destroys the device with everything on it. Only `Problems` may be called afterwards.
    void CloseDevice();
    /// The library's device.
    mmd::GpuDevice* Device() const;

    // What an application asks of the device.

    /// Calls an entry of the library with its record.
    uint32_t Call(mmd::DeviceEntry entry, void* record);
    /// Returns 0 if the surface can't be created. `flags` are those of `HostCreateArguments`.
    mmd::HostHandle CreateSurface(uint32_t width, uint32_t height, uint32_t format, uint32_t flags = 0,
                                  const OutsideMemory& memory = {});
    /// Surfaces that are left are destroyed with the device; afterwards this does nothing.
    void DestroySurface(mmd::HostHandle surface);
    /// A row of pixels, once the GPU has finished with them. Rows of tiled surfaces include their padding.
    std::span<std::byte> Row(mmd::HostHandle surface, uint32_t plane, uint32_t row);

    /// What the host and the GPU found wrong. Ask when the device is closed.
    std::vector<std::string> Problems();

private:
    struct Parts;
    const std::unique_ptr<Parts> parts_;
};

/// The same for Direct3D 11, where a host opens a device with a single call, and applications use the table
/// of entries that it returns.
class __attribute__((visibility("default"))) OutsideDx11Host {
public:
    explicit OutsideDx11Host(const OutsideGpu& gpu = {});
    OutsideDx11Host(const OutsideDx11Host&) = delete;
    OutsideDx11Host& operator=(const OutsideDx11Host&) = delete;
    ~OutsideDx11Host();

    /// Passes callbacks and records to the library's export, and returns the device's entries; null if the
    /// library refuses.
    const mmd::DxxFunctionTable* OpenDevice(decltype(&MmdDxxCreateDevice) create);
    void CloseDevice();

    /// Returns null if the surface can't be created. Formats and flags are those of Direct3D 9. Ten-bit RGB
    /// has to be D3DFMT_A2B10G10R10 (31), with red in the lowest bits, as Direct3D 11 has no other.
    const mmd::Ticket* CreateSurface(uint32_t width, uint32_t height, uint32_t format, uint32_t flags = 0,
                                     const OutsideMemory& memory = {});
    /// Surfaces that are left are destroyed with the device; afterwards this does nothing.
    void DestroySurface(const mmd::Ticket* surface);
    std::span<std::byte> Row(const mmd::Ticket* surface, uint32_t plane, uint32_t row);

    std::vector<std::string> Problems();

private:
    struct Parts;
    const std::unique_ptr<Parts> parts_;
};

}  // namespace sim
