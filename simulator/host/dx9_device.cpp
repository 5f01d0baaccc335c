/*
 * Joins one Direct3D 9 device of the host to the library's device behind it. Open has the library
 * create its device and fill the entry table. After that, surfaces are made in steps that
 * alternate between the library, which gives the layout, and the host's allocations, which give
 * the memory. Calls into the library run inside a LibraryScope. Close goes in reverse: first the
 * application's surfaces, then the library's device, then the graphics context.
 */
#include "simulator/host/dx9_device.h"

#include <algorithm>

#include "simulator/host/dx9_host.h"

namespace sim {

Dx9Device::Dx9Device(Host& host, const mmd::MmdllEntryTable& entries, HostHandle handle)
    : host_(host),
      entries_(entries),
      handle_(handle),
      graphicsStream_(host.contexts.Create(Engine::Graphics)) {
    // Filled before the library sees the table, so that an entry it leaves unset reports a misuse
    // when called.
    table_.entries.fill(EmptyEntry);
}

void Dx9Device::Open(mmd::AdapterCore* adapter) {
    adapter_ = adapter;
    const LibraryScope scope(host_.journal);
    // library_ is still null while CreateDevice runs, so CreateResource refuses a request that
    // comes during it.
    library_ = lastLibrary_ = entries_.CreateDevice(handle_, adapter);
    if (library_) entries_.FillHostDeviceTable(library_, &table_);
}

void Dx9Device::Close() {
    while (const HostHandle newest = applicationResources_.Newest()) DestroySurface({newest});
    CloseLibrary();
    host_.contexts.Destroy(graphicsStream_);
}

void Dx9Device::CloseLibrary() {
    if (!library_) return;
    const HostScope scope;
    const LibraryScope libraryScope(host_.journal);
    entries_.DestroyDevice(library_);
    // Cleared only after DestroyDevice returns, so that callbacks during it still see the device.
    // A second call then returns at once.
    library_ = nullptr;
}

SurfaceHandle Dx9Device::CreateSurface(const SurfaceDescription& description) {
    const HostScope scope;
    MemoryRequest request{.format = description.format,
                          .width = description.width,
                          .height = description.height,
                          .rowStep = description.rowStep,
                          .tiling = description.tiling};
    if (description.pool == mmd::HostCreateArguments::kVideoMemory) host_.allocations.ChooseTiles(request);
    const HostHandle resource = CreateResource({.format = description.format,
                                                .pool = description.pool,
                                                .flags = static_cast<uint32_t>(description.use)},
                                               request, description.count);
    // Resources made by calling CreateResource directly aren't listed, so Close and DestroySurface
    // leave them alone.
    if (resource != 0) applicationResources_.Add(resource);
    return {resource};
}

void Dx9Device::DestroySurface(SurfaceHandle surface) {
    const HostScope scope;
    if (applicationResources_.Remove(surface.resource)) DestroyResource(surface.resource);
}

uint32_t Dx9Device::GetCaps(const mmd::HostCapsRequest& request) {
    const LibraryScope scope(host_.journal);
    return entries_.GetCaps(adapter_, &request);
}

HostHandle Dx9Device::CreateResource(mmd::HostCreateArguments arguments, MemoryRequest request,
                                     uint32_t count) {
    // One read of the atomic, so that all surfaces of the resource go to the same device.
    mmd::GpuDevice* device = library_;
    if (!device) {
        host_.journal.Misuse("a resource before there is a device");
        return 0;
    }
    arguments.resource = host_.allocations.CreateResource(count);
    for (uint32_t i = 0; i < count; ++i) {
        mmd::HostAllocationRecord record{.width = request.width,
                                         .height = request.height,
                                         .format = request.format,
                                         .resource = arguments.resource};
        const SurfaceHandle handle{arguments.resource, i};
        mmd::Ticket surface = mmd::Ticket::None;
        {
            const LibraryScope scope(host_.journal);
            surface = entries_.CreateSurface(device, &arguments, i, &record);
        }
        // Noted before placement, so that DestroyResource can find this surface if Place fails.
        host_.allocations.Change(handle, [&](SurfaceFacts& facts) { facts.library = surface; });

        // Starts from the request again for each surface, so that heaps or a format from the
        // previous one don't carry over.
        MemoryRequest wanted = request;
        wanted.format = record.format;
        if (record.heapCount != 0) {
            wanted.heaps =
                std::span(record.heaps).first(std::min<size_t>(record.heapCount, record.heaps.size()));
        }
        wanted.bytes = record.layoutSize;
        wanted.alignment = record.layoutAlignment;
        // If the third of four surfaces finds no memory, the whole resource goes, with the two
        // placed before it, and the caller gets 0.
        if (surface == mmd::Ticket::None || !host_.allocations.Place(handle, wanted)) {
            DestroyResource(arguments.resource);
            return 0;
        }
        const LibraryScope scope(host_.journal);
        entries_.SetSurfaceSize(device, surface, host_.allocations.Find(handle)->bytes);
    }
    return arguments.resource;
}

void Dx9Device::DestroyResource(HostHandle resource) {
    for (const mmd::Ticket surface : host_.allocations.LibrarySurfaces(resource)) {
        const LibraryScope scope(host_.journal);
        entries_.DestroySurface(lastLibrary_, surface);
    }
    // The allocations are looked up while the resource still exists, so displays hear of them
    // before the host drops it.
    for (const HostHandle allocation : host_.allocations.AllocationsOf(resource))
        host_.displays.OnFreed(allocation);
    host_.allocations.DestroyResource(resource);
}

uint32_t Dx9Device::CallEntry(mmd::DeviceEntry entry, void* argument) {
    const LibraryScope scope(host_.journal);
    return table_[entry](handle_, argument);
}

uint32_t Dx9Device::EmptyEntry(HostHandle device, void*) {
    if (const Dx9Device* owner = Dx9Host::FindDevice(device)) {
        owner->host_.journal.Misuse("call of an entry that the library doesn't have");
    }
    return mmd::kHostCallNotImplemented;
}

}  // namespace sim
