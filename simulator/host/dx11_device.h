#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "mmd/dxx_interface.h"
#include "simulator/host/dx9_device.h"
#include "simulator/host/host.h"
#include "simulator/host/resource_list.h"

namespace sim {

class Dx11Host;

/// Converts the host's surface formats (Direct3D 9 numbers and FOURCCs) to DXGI_FORMAT and back; 0 if there
/// is no such format.
uint32_t DxgiFormatOf(uint32_t format);
uint32_t FormatOfDxgi(uint32_t dxgi);

/// Type of the library's export `MmdDxxCreateDevice`.
using CreateDxxDevice = uint32_t (*)(const mmd::DxxDeviceArgs* args, mmd::DxxFunctionTable* table);

/// A Direct3D 11 device of the host, with the surfaces of the application that uses it. It exists even if the
/// library refuses to create its device for it.
class Dx11Device {
public:
    Dx11Device(const Dx11Device&) = delete;
    Dx11Device& operator=(const Dx11Device&) = delete;

    HostHandle Handle() const { return handle_; }
    mmd::DxxDevice* Library() const { return table_.device; }
    explicit operator bool() const { return Library() != nullptr; }
    /// Destroys only the library's device, while the application's surfaces and decoders still exist.
    void CloseLibrary();
    /// What `MmdDxxCreateDevice` has returned.
    uint32_t Result() const { return result_; }
    const mmd::DxxFunctionTable& Table() const { return table_; }

    /// Calls an entry of the library's table, such as `&DxxFunctionTable::CreateDecoder`.
    template <typename Result, typename... Parameters, typename... Arguments>
    Result Call(Result (*mmd::DxxFunctionTable::*entry)(mmd::DxxDevice*, Parameters...),
                Arguments&&... arguments) {
        const LibraryScope scope(host_.journal);
        return (table_.*entry)(table_.device, std::forward<Arguments>(arguments)...);
    }

    /// Creates a resource for the application, whose surfaces are its slices. Returns an empty handle if the
    /// library refuses, or if there is no memory. Surfaces that are left are destroyed with the device.
    SurfaceHandle CreateSurface(const SurfaceDescription& description);
    void DestroySurface(SurfaceHandle surface);
    SurfaceView View(SurfaceHandle surface) {
        return host_.allocations.View(surface).value_or(SurfaceView{});
    }
    SurfaceFacts Facts(SurfaceHandle surface) {
        return host_.allocations.Find(surface).value_or(SurfaceFacts{});
    }
    /// Where the host keeps the library's ticket for a resource. Entries take this pointer; it stays valid as
    /// long as the resource.
    const mmd::Ticket* PlaceOf(HostHandle resource);

    /// State flags that the library may query (`DxxQueryDeviceState`).
    std::atomic<uint32_t> state = 0;

    Host& GetHost() const { return host_; }
    HostHandle GraphicsContext() const { return graphicsContext_; }

    /// Creates a resource for the application or, in a callback, for the library itself. Returns 0 if that
    /// fails.
    HostHandle CreateResource(mmd::DxxResourceArguments arguments, const MemoryRequest& request);
    void DestroyResource(HostHandle resource);
    /// Reports address and layout of a surface to the library.
    uint32_t SendLayout(SurfaceHandle surface);

private:
    friend class Dx11Host;
    friend class DeviceList<Dx11Device>;

    Dx11Device(Host& host, HostHandle handle);

    /// Has the library create its device. `args` and `table` contain their sizes, and may be those of another
    /// version.
    void Open(CreateDxxDevice create, mmd::DxxDeviceArgs& args, mmd::DxxFunctionTable& table);
    void Close();

    Host& host_;
    const HostHandle handle_;
    const HostHandle graphicsContext_;
    uint32_t result_ = 0;
    mmd::DxxFunctionTable table_;
    std::mutex placesLock_;
    std::map<HostHandle, std::unique_ptr<mmd::Ticket>> places_;
    ResourceList applicationResources_;
};

}  // namespace sim
