// The simulated host for programs outside this build: a thin layer over `Dx9Host` and `Dx11Host`, whose
// headers those programs can't include.

#include "simulator/host/outside_host.h"

#include <map>
#include <mutex>

#include "simulator/host/adapter_records.h"
#include "simulator/host/dx11_host.h"
#include "simulator/host/dx9_host.h"

namespace sim {
namespace {

HostDescription Describe(const OutsideGpu& gpu) { return {.chip = ChipFor(gpu.family, gpu.revision)}; }

/// Switches the journal off, which only tests read, and sets the tiling that `InTiles` describes.
void Prepare(Host& host) {
    host.journal.recording = false;
    // Widening `y` first keeps the product from overflowing 32 bits. With a pitch of 256, byte 70
    // of row 2 lands at 2 * 256 + (70 ^ 64) = 518.
    host.gpu.GetMemory().SetTiles(
        [](uint64_t, uint32_t x, uint32_t y, uint32_t pitch) { return uint64_t{y} * pitch + InTiles(x); });
}

SurfaceDescription Describe(const Host& host, uint32_t flags, const OutsideMemory& memory) {
    constexpr uint32_t kTileMode = 4, kSwizzleMode = 9;
    // The family decides which of the two tiled values applies: 130, the default of `OutsideGpu`,
    // gets 4, while 141 and above get 9. Linear memory gets 0 in either case, which `RowOf` tests
    // for.
    const uint32_t tiling = host.gpu.GetModel().family < 141 ? kTileMode : kSwizzleMode;
    return {.use = static_cast<Use>(flags),
            .tiling = memory.isTiled ? tiling : 0,
            .isProtected = memory.isProtected};
}

/// Rows of tiled surfaces include their padding.
template <typename Device>
std::span<std::byte> RowOf(Device& device, SurfaceHandle surface, uint32_t plane, uint32_t row) {
    // A tiled row spans the whole pitch because `InTiles` can move a pixel's byte past the visible
    // width: in a row of 100 bytes, byte 50 is stored at 50 ^ 64 = 114.
    const SurfaceView view = device.View(surface);
    if (device.Facts(surface).tiling == 0) return view.Row(plane, row);
    const SurfacePlane& shape = view.layout.planes[plane];
    return view.bytes.subspan(shape.offset + uint64_t{row} * shape.pitch, shape.pitch);
}

}  // namespace

// The order of the members matters: the records and the host are built from `description`, and
// `dx9` works on `host`, so it is built after it and destroyed before it. `device` is null until
// `OpenDevice` and again after `CloseDevice`.
struct OutsideHost::Parts {
    const HostDescription description;
    const mmd::HostAdapterRecordA recordA = MakeAdapterRecordA(description);
    const mmd::HostAdapterRecordB recordB = MakeAdapterRecordB(description);
    Host host{description};
    Dx9Host dx9{host};
    Dx9Device* device = nullptr;
};

OutsideHost::OutsideHost(const OutsideGpu& gpu) : parts_(new Parts{Describe(gpu)}) { Prepare(parts_->host); }

// Defined here because `unique_ptr` needs the complete `Parts` to delete it, and the header only
// declares that type.
OutsideHost::~OutsideHost() = default;

mmd::MmdllHostRecord OutsideHost::Callbacks() const { return parts_->dx9.Callbacks(); }

const mmd::HostAdapterRecordA& OutsideHost::RecordA() const { return parts_->recordA; }

const mmd::HostAdapterRecordB& OutsideHost::RecordB() const { return parts_->recordB; }

bool OutsideHost::OpenDevice(const mmd::MmdllEntryTable& entries, mmd::AdapterCore* adapter) {
    // The entries have to be in place before the device is opened with them. `device` is set even
    // if the library refuses, so only the returned value tells success.
    parts_->dx9.SetEntries(entries);
    parts_->device = &parts_->dx9.OpenDevice(adapter);
    return bool(*parts_->device);
}

void OutsideHost::CloseDevice() {
    parts_->dx9.CloseDevices();
    parts_->device = nullptr;
}

mmd::GpuDevice* OutsideHost::Device() const { return parts_->device->Library(); }

uint32_t OutsideHost::Call(mmd::DeviceEntry entry, void* record) {
    const Dx9Device& device = *parts_->device;
    // Lives until the entry has returned, so the whole call into the library falls within the
    // scope.
    const LibraryScope scope(parts_->host.journal);
    return device.Table().entries[static_cast<size_t>(entry)](device.Handle(), record);
}

mmd::HostHandle OutsideHost::CreateSurface(uint32_t width, uint32_t height, uint32_t format, uint32_t flags,
                                           const OutsideMemory& memory) {
    if (memory.isProtected) return 0;
    SurfaceDescription surface = Describe(parts_->host, flags, memory);
    surface.width = width;
    surface.height = height;
    surface.format = format;
    return parts_->device->CreateSurface(surface).resource;
}

void OutsideHost::DestroySurface(mmd::HostHandle surface) {
    // The null check is what makes a late call harmless once `CloseDevice` has reset the pointer.
    if (parts_->device) parts_->device->DestroySurface({surface});
}

std::span<std::byte> OutsideHost::Row(mmd::HostHandle surface, uint32_t plane, uint32_t row) {
    return RowOf(*parts_->device, {surface}, plane, row);
}

std::vector<std::string> OutsideHost::Problems() { return parts_->host.Problems(); }

// Callers hold tickets, but the device works with surface handles, so `surfaces` maps one to the
// other. As with Direct3D 9, members are built in order, each from those above it.
struct OutsideDx11Host::Parts {
    const HostDescription description;
    const mmd::HostAdapterRecordA recordA = MakeAdapterRecordA(description);
    const mmd::HostAdapterRecordB recordB = MakeAdapterRecordB(description);
    Host host{description};
    Dx11Host dx11{host};
    Dx11Device* device = nullptr;

    // Returns a copy, so the lock is held for the lookup only and not while the caller uses the
    // surface. A ticket that isn't in the map makes `at` throw `std::out_of_range`.
    SurfaceHandle Find(const mmd::Ticket* place) {
        const std::scoped_lock guard(lock);
        return surfaces.at(place);
    }

    std::mutex lock{};  // guards `surfaces`
    std::map<const mmd::Ticket*, SurfaceHandle> surfaces{};
};

OutsideDx11Host::OutsideDx11Host(const OutsideGpu& gpu) : parts_(new Parts{Describe(gpu)}) {
    Prepare(parts_->host);
}

OutsideDx11Host::~OutsideDx11Host() = default;

const mmd::DxxFunctionTable* OutsideDx11Host::OpenDevice(decltype(&MmdDxxCreateDevice) create) {
    parts_->device = &parts_->dx11.OpenDevice(create, parts_->recordA, parts_->recordB);
    return *parts_->device ? &parts_->device->Table() : nullptr;
}

void OutsideDx11Host::CloseDevice() {
    // With the map empty, a later `DestroySurface` finds no entry and returns before it would use
    // the null `device`.
    parts_->surfaces.clear();
    parts_->dx11.CloseDevices();
    parts_->device = nullptr;
}

const mmd::Ticket* OutsideDx11Host::CreateSurface(uint32_t width, uint32_t height, uint32_t format,
                                                  uint32_t flags, const OutsideMemory& memory) {
    constexpr uint32_t kBeginsWithRed = 31;  // D3DFMT_A2B10G10R10
    // Format 31 is passed on as `kRgb2101010` below, so a caller's own `kRgb2101010`, which has
    // another channel order, must be refused first or the two would be confused. Other formats
    // pass unchanged.
    if (format == kRgb2101010) return nullptr;
    SurfaceDescription description = Describe(parts_->host, flags, memory);
    description.width = width;
    description.height = height;
    description.format = format == kBeginsWithRed ? kRgb2101010 : format;
    const SurfaceHandle surface = parts_->device->CreateSurface(description);
    const mmd::Ticket* const place = surface ? parts_->device->PlaceOf(surface.resource) : nullptr;
    if (!place) return nullptr;
    // Taken only now, so that threads can create surfaces without waiting for each other here;
    // just the insertion needs it.
    const std::scoped_lock guard(parts_->lock);
    parts_->surfaces[place] = surface;
    return place;
}

void OutsideDx11Host::DestroySurface(const mmd::Ticket* surface) {
    SurfaceHandle handle;
    {
        const std::scoped_lock guard(
            parts_->lock);  // the pointer may be reused once the surface is destroyed
        // Finds and removes the entry in one step, so if two threads destroy the same surface, one
        // gets the handle and the other an empty node. An unknown ticket gives an empty node too.
        const auto node = parts_->surfaces.extract(surface);
        if (!node) return;
        handle = node.mapped();
    }
    parts_->device->DestroySurface(handle);
}

std::span<std::byte> OutsideDx11Host::Row(const mmd::Ticket* surface, uint32_t plane, uint32_t row) {
    return RowOf(*parts_->device, parts_->Find(surface), plane, row);
}

std::vector<std::string> OutsideDx11Host::Problems() { return parts_->host.Problems(); }

}  // namespace sim
