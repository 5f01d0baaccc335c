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

/// What an application uses a surface for.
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
    uint32_t count = 1;  ///< number of surfaces in the resource
    /// Tile mode, or from family 141 on swizzle mode, that the host chooses; 0: linear. The test has to
    /// provide the tiled addresses (`Memory::SetTiles`).
    uint32_t tiling = 0;
    uint32_t rowStep = 2;  ///< luma rows are padded to a multiple of this, as some hosts do
    // Only for Direct3D 11:
    bool isProtected = false;    ///< protected memory
    bool isForUnderlay = false;  ///< will be shown on a display's underlay
    bool isForEncoder = false;   ///< for an encoder's input; the library may choose another swizzle mode
};

/// A Direct3D 9 device of the host, with the surfaces of the application that uses it. It exists even if the
/// library refuses to create its device for it.
class Dx9Device {
public:
    Dx9Device(const Dx9Device&) = delete;
    Dx9Device& operator=(const Dx9Device&) = delete;

    /// The host's name for the device, the first argument of every callback.
    HostHandle Handle() const { return handle_; }
    /// The library's device; null when it made none.
    mmd::GpuDevice* Library() const { return library_; }
    explicit operator bool() const { return library_ != nullptr; }
    /// Destroys only the library's device, while the application's surfaces and decoders still exist.
    void CloseLibrary();

    /// Creates a resource for the application, and returns its first surface. The handle is empty if the
    /// library refuses, or if there is no memory. Surfaces that are left are destroyed with the device.
    SurfaceHandle CreateSurface(const SurfaceDescription& description);
    void DestroySurface(SurfaceHandle surface);

    /// A surface's pixels, once the GPU has finished with them.
    SurfaceView View(SurfaceHandle surface) {
        return host_.allocations.View(surface).value_or(SurfaceView{});
    }
    /// What the host knows of a surface.
    SurfaceFacts Facts(SurfaceHandle surface) {
        return host_.allocations.Find(surface).value_or(SurfaceFacts{});
    }

    /// Queries the capabilities of the library's adapter.
    uint32_t GetCaps(const mmd::HostCapsRequest& request);

    /// Calls an entry that the library has added to the device's table. The argument is the entry's record or
    /// a handle.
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
    /// Fills the entries of the table that the library hasn't set, and reports their calls as misuses.
    static uint32_t EmptyEntry(HostHandle device, void* argument);

    /// What `HostGetStateWord` returns for the state words 1 to 3.
    std::array<std::atomic<uint32_t>, 3> hostState{};

    Host& GetHost() const { return host_; }
    /// The device's graphics context, which the library passes as context 0.
    HostHandle GraphicsStream() const { return graphicsStream_; }

    /// Creates a resource for the application or, in a callback, for the library itself. Returns 0 if that
    /// fails.
    HostHandle CreateResource(mmd::HostCreateArguments arguments, MemoryRequest request, uint32_t count);
    void DestroyResource(HostHandle resource);

private:
    friend class Dx9Host;
    friend class DeviceList<Dx9Device>;

    Dx9Device(Host& host, const mmd::MmdllEntryTable& entries, HostHandle handle);

    /// Has the library create its device, and add its entries to the table.
    void Open(mmd::AdapterCore* adapter);
    void Close();

    uint32_t CallEntry(mmd::DeviceEntry entry, void* argument);

    Host& host_;
    const mmd::MmdllEntryTable& entries_;
    const HostHandle handle_;
    const HostHandle graphicsStream_;
    mmd::AdapterCore* adapter_ = nullptr;
    std::atomic<mmd::GpuDevice*> library_ = nullptr;
    mmd::GpuDevice* lastLibrary_ = nullptr;  ///< also after `CloseLibrary`: surfaces are destroyed with it
    mmd::HostDeviceTable table_;
    ResourceList applicationResources_;
};

}  // namespace sim
