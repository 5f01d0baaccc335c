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

/// DXGI format numbers by the numbers that the host's surfaces go by, and back; 0 for none.
uint32_t DxgiFormatOf(uint32_t format);
uint32_t FormatOfDxgi(uint32_t dxgi);

/// What the host passes to the library's export.
using CreateDxxDevice = uint32_t (*)(const mmd::DxxDeviceArgs* args, mmd::DxxFunctionTable* table);

/// A Direct3D 11 device as the host has it, and the application that uses it. It exists even if the library
/// refuses to make its half.
class Dx11Device {
public:
    Dx11Device(const Dx11Device&) = delete;
    Dx11Device& operator=(const Dx11Device&) = delete;

    HostHandle Handle() const { return handle_; }
    mmd::DxxDevice* Library() const { return table_.device; }
    explicit operator bool() const { return Library() != nullptr; }
    /// Destroys it, while the application's surfaces and decoders remain.
    void CloseLibrary();
    /// What the library's export answered.
    uint32_t Result() const { return result_; }
    const mmd::DxxFunctionTable& Table() const { return table_; }

    /// Calls an entry of the table.
    template <typename Result, typename... Parameters, typename... Arguments>
    Result Call(Result (*mmd::DxxFunctionTable::*entry)(mmd::DxxDevice*, Parameters...),
                Arguments&&... arguments) {
        const LibraryScope scope(host_.journal);
        return (table_.*entry)(table_.device, std::forward<Arguments>(arguments)...);
    }

    /// A resource whose surfaces are its slices; none when the library refuses it or memory is short. Closing
    /// the device destroys what is left.
    SurfaceHandle CreateSurface(const SurfaceDescription& description);
    void DestroySurface(SurfaceHandle surface);
    SurfaceView View(SurfaceHandle surface) {
        return host_.allocations.View(surface).value_or(SurfaceView{});
    }
    SurfaceFacts Facts(SurfaceHandle surface) {
        return host_.allocations.Find(surface).value_or(SurfaceFacts{});
    }
    /// The place in the host's memory that holds the library's name for a resource.
    const mmd::Ticket* PlaceOf(HostHandle resource);

    /// The flags that the library may ask for.
    std::atomic<uint32_t> state = 0;

    Host& GetHost() const { return host_; }
    HostHandle GraphicsContext() const { return graphicsContext_; }

    /// Makes a resource for the application or, through a callback, for the library itself.
    HostHandle CreateResource(mmd::DxxResourceArguments arguments, const MemoryRequest& request);
    void DestroyResource(HostHandle resource);
    /// Tells the library where a surface lies.
    uint32_t SendLayout(SurfaceHandle surface);

private:
    friend class Dx11Host;
    friend class DeviceList<Dx11Device>;

    Dx11Device(Host& host, HostHandle handle);

    /// The library knows records of the sizes that `args` and `table` name.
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
