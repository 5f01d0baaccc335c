#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "mmd/dxx_interface.h"

namespace sim {

/// A GPU that the library drives: `mmd/adapter_fields.h` says which there are. What each can do depends on
/// both numbers.
struct OutsideGpu {
    uint32_t family = 130;
    uint32_t revision = 80;
};

/// How the host keeps a surface.
struct OutsideMemory {
    bool isProtected = false;  ///< for pictures that nobody may copy; Direct3D 9 has no such
    bool isTiled = false;      ///< as most hosts keep what the GPU draws, and not row by row
};

/// Where a byte of a row lies in a tiled surface. Real tiles are less simple, and only a GPU's host knows
/// them.
constexpr size_t InTiles(size_t byte) { return byte ^ 64; }

/// The simulated host and GPU for programs outside this build. They need this header, include/mmd and
/// libsimulated_host.so; the program brings the library itself. Once the device is open, all threads may ask
/// for surfaces, rows and entries, by the rules of `mmd/host_interface.h`.
class __attribute__((visibility("default"))) OutsideHost {
public:
    explicit OutsideHost(const OutsideGpu& gpu = {});
    OutsideHost(const OutsideHost&) = delete;
    OutsideHost& operator=(const OutsideHost&) = delete;
    ~OutsideHost();

    // What a host hands over.
    mmd::MmdllHostRecord Callbacks() const;
    const mmd::HostAdapterRecordA& RecordA() const;
    const mmd::HostAdapterRecordB& RecordB() const;

    /// Makes a device and has the library make its half. False when that refuses.
    bool OpenDevice(const mmd::MmdllEntryTable& entries, mmd::AdapterCore* adapter);
    /// Ends all that was made on it. Only `Problems` may be called afterwards.
    void CloseDevice();
    /// The library's half.
    mmd::GpuDevice* Device() const;

    // What an application asks of the device.

    /// An entry of the library's, with its record.
    uint32_t Call(mmd::DeviceEntry entry, void* record);
    /// 0 when there can't be one. `flags` are those of `HostCreateArguments`.
    mmd::HostHandle CreateSurface(uint32_t width, uint32_t height, uint32_t format, uint32_t flags = 0,
                                  const OutsideMemory& memory = {});
    /// Gives it back. What is left goes with the device; afterwards this does nothing.
    void DestroySurface(mmd::HostHandle surface);
    /// A row of pixels, once the GPU is done with them. Tiled ones go on until their last tile ends.
    std::span<std::byte> Row(mmd::HostHandle surface, uint32_t plane, uint32_t row);

    /// What the host and the GPU found wrong. Ask when the device is closed.
    std::vector<std::string> Problems();

private:
    struct Parts;
    const std::unique_ptr<Parts> parts_;
};

/// The same with Direct3D 11, where the host has one call to make and applications need the table.
class __attribute__((visibility("default"))) OutsideDx11Host {
public:
    explicit OutsideDx11Host(const OutsideGpu& gpu = {});
    OutsideDx11Host(const OutsideDx11Host&) = delete;
    OutsideDx11Host& operator=(const OutsideDx11Host&) = delete;
    ~OutsideDx11Host();

    /// Hands callbacks and records to the library's export. Null when that refuses.
    const mmd::DxxFunctionTable* OpenDevice(decltype(&MmdDxxCreateDevice) create);
    void CloseDevice();

    /// Null when there can't be one. Formats and flags are those of Direct3D 9. RGB of ten bits is
    /// D3DFMT_A2B10G10R10 (31), with red in the lowest ones; Direct3D 11 has no other.
    const mmd::Ticket* CreateSurface(uint32_t width, uint32_t height, uint32_t format, uint32_t flags = 0,
                                     const OutsideMemory& memory = {});
    /// Gives it back. What is left goes with the device; afterwards this does nothing.
    void DestroySurface(const mmd::Ticket* surface);
    std::span<std::byte> Row(const mmd::Ticket* surface, uint32_t plane, uint32_t row);

    std::vector<std::string> Problems();

private:
    struct Parts;
    const std::unique_ptr<Parts> parts_;
};

}  // namespace sim
