#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <type_traits>

#include "mmd/caps_records.h"
#include "mmd/host_interface.h"
#include "simulator/host/host.h"
#include "simulator/host/resource_list.h"

namespace sim {

class Dx9Host;
template <typename Device>
class DeviceList;

/// What an application wants a surface for.
enum class Use : uint32_t {
    Plain = 0,
    DecodeTarget = mmd::HostCreateArguments::kDecodeTarget,
    CompressedBuffer = mmd::HostCreateArguments::kCompressedBuffer,
    Overlay = mmd::HostCreateArguments::kOverlay,
};

struct SurfaceDescription {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t format = kNv12;
    Use use = Use::Plain;
    uint32_t pool = 2;   ///< 1 system memory, 2 video memory
    uint32_t count = 1;  ///< surfaces of the resource
    /// The tile mode that the host chooses, or from family 141 on the swizzle mode. Tests bring the
    /// addresses.
    uint32_t tiling = 0;
    uint32_t rowStep = 2;  ///< some hosts leave room below the picture, so that it ends with a whole block
    // Of a Direct3D 11 device:
    bool isProtected = false;    ///< its context has to know when it works on them
    bool isForUnderlay = false;  ///< of the display
    bool isForEncoder = false;   ///< the library may want another swizzle mode
};

/// A Direct3D 9 device as the host has it, and the application that uses it. It exists even if the library
/// refuses to make its half.
class Dx9Device {
public:
    Dx9Device(const Dx9Device&) = delete;
    Dx9Device& operator=(const Dx9Device&) = delete;

    /// The host's name for the device, the first argument of every callback.
    HostHandle Handle() const { return handle_; }
    /// The library's device; null when it made none.
    mmd::GpuDevice* Library() const { return library_; }
    explicit operator bool() const { return library_ != nullptr; }
    /// Destroys it, while the application's surfaces and decoders remain.
    void CloseLibrary();

    /// The first surface of a new resource; none when the library refuses it or memory is short. Closing the
    /// device destroys what is left.
    SurfaceHandle CreateSurface(const SurfaceDescription& description);
    void DestroySurface(SurfaceHandle surface);

    /// A surface's pixels, as soon as the GPU is done with them.
    SurfaceView View(SurfaceHandle surface) {
        return host_.allocations.View(surface).value_or(SurfaceView{});
    }
    /// What the host knows of a surface, the library's own object included.
    SurfaceFacts Facts(SurfaceHandle surface) {
        return host_.allocations.Find(surface).value_or(SurfaceFacts{});
    }

    /// Asks the library what its adapter can do.
    uint32_t GetCaps(const mmd::HostCapsRequest& request);

    /// Calls an entry that the library put into the device's table, with a record or with a handle.
    template <mmd::DeviceEntry kEntry, typename Argument>
    uint32_t Call(Argument&& argument) {
        void* word = nullptr;
        if constexpr (std::is_integral_v<std::remove_cvref_t<Argument>>) {
            word = reinterpret_cast<void*>(static_cast<uintptr_t>(argument));
        } else {
            word = &argument;
        }
        return CallEntry(kEntry, word);
    }
    const mmd::HostDeviceTable& Table() const { return table_; }
    /// Stands in the table wherever the library put nothing.
    static uint32_t EmptyEntry(HostHandle device, void* argument);

    /// What the host answers when the library asks for its state words 1 to 3.
    std::array<std::atomic<uint32_t>, 3> hostState{};

    Host& GetHost() const { return host_; }
    /// The stream that the library calls context 0.
    HostHandle GraphicsStream() const { return graphicsStream_; }

    /// Makes a resource for the application or, through a callback, for the library itself.
    HostHandle CreateResource(mmd::HostCreateArguments arguments, MemoryRequest request, uint32_t count);
    void DestroyResource(HostHandle resource);

private:
    friend class Dx9Host;
    friend class DeviceList<Dx9Device>;

    Dx9Device(Host& host, const mmd::MmdllEntryTable& entries, HostHandle handle);

    /// Asks the library for its half.
    void Open(mmd::AdapterCore* adapter);
    void Close();

    uint32_t CallEntry(mmd::DeviceEntry entry, void* argument);

    Host& host_;
    const mmd::MmdllEntryTable& entries_;
    const HostHandle handle_;
    const HostHandle graphicsStream_;
    mmd::AdapterCore* adapter_ = nullptr;
    std::atomic<mmd::GpuDevice*> library_ = nullptr;
    mmd::GpuDevice* lastLibrary_ = nullptr;  ///< what surfaces are destroyed with, even when it is gone
    mmd::HostDeviceTable table_;
    ResourceList applicationResources_;
};

}  // namespace sim
