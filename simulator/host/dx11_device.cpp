/*
 * Plays the host's part for one Direct3D 11 device: it lets the library create its own device,
 * then reaches it through the function table that came back. A resource goes through fixed steps:
 * the host makes a handle, the library answers with a ticket, and then slice by slice the library
 * opens it, the host places memory and the layout is reported. The tickets lie in a map with a
 * lock of its own, because the library's threads may look them up through callbacks meanwhile.
 * Closing goes backwards: surfaces, the library's device, the graphics context.
 */
#include "simulator/host/dx11_device.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <iterator>

#include "simulator/host/dx11_host.h"

namespace sim {
namespace {

/// A surface format as a Direct3D 9 number or FOURCC, and as a DXGI_FORMAT.
struct DxgiFormat {
    uint32_t format;
    uint32_t dxgi;
};
// Both searches stop at the first match, so the order of rows counts. `kNv12` has two rows: 103
// and 106 both convert to it, but `kNv12` converts back to 103.
constexpr DxgiFormat kDxgiFormats[] = {
    {kNv12, 103},    {kNv12, 106},     {kP010, 104},    {kYuy2, 107},      {kAyuv, 100},
    {kArgb8888, 87}, {kXrgb8888, 88},  {kAbgr8888, 28}, {kRgb2101010, 24}, {kBiased2101010, 89},
    {kBytes, 61},    {kBytePairs, 49}, {116, 2},        {113, 10},         {115, 17}};

/// Formats of buffers for a decoder's input, in the order in which Direct3D 11 counts them from 1.
constexpr uint32_t kDecoderBuffers[] = {150, 151, 152, 153, 154, 155, 156};

}  // namespace

uint32_t DxgiFormatOf(uint32_t format) {
    const auto row = std::ranges::find(kDxgiFormats, format, &DxgiFormat::format);
    return row == std::end(kDxgiFormats) ? 0 : row->dxgi;
}

uint32_t FormatOfDxgi(uint32_t dxgi) {
    const auto row = std::ranges::find(kDxgiFormats, dxgi, &DxgiFormat::dxgi);
    return row == std::end(kDxgiFormats) ? 0 : row->format;
}

// The graphics context exists before the library is asked for anything, since `Open` passes it in
// the arguments. `Close` destroys it whether or not the library has created a device.
Dx11Device::Dx11Device(Host& host, HostHandle handle)
    : host_(host), handle_(handle), graphicsContext_(host.contexts.Create(Engine::Graphics)) {}

void Dx11Device::Open(CreateDxxDevice create, mmd::DxxDeviceArgs& args, mmd::DxxFunctionTable& table) {
    args.device = handle_;
    args.context = graphicsContext_;
    {
        const LibraryScope scope(host_.journal);
        result_ = create(&args, &table);
    }
    // The caller's table may be of another size than this one, so the smaller size limits the
    // copy. Entries beyond it keep what `table_` held before.
    std::memcpy(static_cast<void*>(&table_), &table, std::min<size_t>(table.size, sizeof(table_)));
}

// Surfaces go first, because destroying them calls entries of the library's table.
// `DestroySurface` takes the handle off the list, which lets `Newest` move on until it returns 0.
void Dx11Device::Close() {
    while (const HostHandle newest = applicationResources_.Newest()) DestroySurface({newest});
    CloseLibrary();
    host_.contexts.Destroy(graphicsContext_);
}

void Dx11Device::CloseLibrary() {
    const HostScope scope;
    // Meanwhile, the library destroys the resources that it has created itself.
    if (table_.device) Call(&mmd::DxxFunctionTable::DestroyDevice);
    // Makes a second call skip `DestroyDevice`, so `Close` may follow an earlier `CloseLibrary`.
    table_.device = nullptr;
}

// The lock covers just the search. Tickets lie in memory blocks of their own, which inserting
// other resources doesn't move, so the pointer holds until `DestroyResource` erases the entry.
const mmd::Ticket* Dx11Device::PlaceOf(HostHandle resource) {
    const std::scoped_lock lock(placesLock_);
    const auto place = places_.find(resource);
    return place == places_.end() ? nullptr : place->second.get();
}

SurfaceHandle Dx11Device::CreateSurface(const SurfaceDescription& description) {
    const HostScope scope;
    const auto buffer = std::ranges::find(kDecoderBuffers, description.format);
    const bool isBuffer = buffer != std::end(kDecoderBuffers);
    mmd::DxxResourceArguments arguments{.width = description.width,
                                        .height = description.height,
                                        .slices = description.count,
                                        .format = DxgiFormatOf(description.format)};
    // The position in the list plus 1: format 152 has index 2 and becomes buffer 3.
    if (isBuffer) arguments.decoderBuffer = static_cast<uint32_t>(buffer - kDecoderBuffers) + 1;
    // This flag is assigned and the encoder's is added afterwards, so a decode target that is also
    // for the encoder keeps both.
    if (description.use == Use::DecodeTarget) arguments.bindFlags = mmd::DxxResourceArguments::kDecodes;
    if (description.isForEncoder) arguments.bindFlags |= mmd::DxxResourceArguments::kEncodes;
    if (description.isProtected) arguments.miscFlags = mmd::DxxResourceArguments::kProtected;
    if (description.isForUnderlay) {
        arguments.miscFlags |= mmd::DxxResourceArguments::kUnderlayA | mmd::DxxResourceArguments::kUnderlayB;
    }
    MemoryRequest request{.format = isBuffer ? kBytes : description.format,
                          .width = description.width,
                          .height = description.height,
                          .rowStep = description.rowStep,
                          .tiling = description.tiling};
    // Has to precede `CreateResource`, which offers the chosen tiling to the library.
    host_.allocations.ChooseTiles(request);
    const HostHandle resource = CreateResource(arguments, request);
    if (resource != 0) applicationResources_.Add(resource);
    return {resource};
}

// A handle that isn't on the list is ignored, such as the empty one of a failed creation or one
// already destroyed.
void Dx11Device::DestroySurface(SurfaceHandle surface) {
    const HostScope scope;
    if (applicationResources_.Remove(surface.resource)) DestroyResource(surface.resource);
}

// Works as all or nothing: if a slice fails after the library has accepted the resource,
// `DestroyResource` undoes the whole and the caller gets 0.
HostHandle Dx11Device::CreateResource(mmd::DxxResourceArguments arguments, const MemoryRequest& request) {
    using Table = mmd::DxxFunctionTable;
    if (!table_.CreateResource) {
        host_.journal.Misuse("a resource before there is a device");
        return 0;
    }
    // These formats store one pair of chroma values for two by two pixels, so a size such as 1921
    // x 1080 is refused.
    const bool sharesChroma = request.format == kNv12 || request.format == kP010;
    if (sharesChroma && (arguments.width % 2 != 0 || arguments.height % 2 != 0)) {
        host_.journal.Misuse("pixels that share their chroma with nobody");
        return 0;
    }
    // The library receives this handle in the arguments, so it has to exist before the call. No
    // ticket is stored yet if the library refuses, and giving back the handle is enough.
    arguments.resource = host_.allocations.CreateResource(arguments.slices);
    mmd::DxxResourceResult result;
    if (Call(&Table::CreateResource, &arguments, &result) != 0) {
        host_.allocations.DestroyResource(arguments.resource);
        return 0;
    }
    {
        const std::scoped_lock lock(placesLock_);
        places_[arguments.resource] = std::make_unique<mmd::Ticket>(result.resource);
    }
    std::vector<uint32_t> heaps;
    // The library counts heaps from 1 and the host from 0, so 2 becomes 1.
    for (uint32_t i = 0; i < std::min(result.placement.count, mmd::DxxPlacement::kHeaps); ++i) {
        heaps.push_back(result.placement.heaps[i] - 1);
    }
    const bool hasSwizzleModes = host_.gpu.GetModel().family >= 141;
    // Each slice is opened, gets memory as the library wants it, and has its layout reported to the library.
    for (uint32_t slice = 0; slice < arguments.slices; ++slice) {
        const SurfaceHandle surface{arguments.resource, slice};
        // From family 141 on, the tiling is offered as a mask with one bit: tiling 9 becomes 1 <<
        // 9 = 512.
        const mmd::DxxSliceArguments opened{.resource = result.resource,
                                            .slice = slice,
                                            .width = arguments.width,
                                            .height = arguments.height,
                                            .swizzleModes = hasSwizzleModes ? 1u << request.tiling : 1};
        mmd::DxxSliceResult room;
        // Each slice starts from the original request, so the library's wishes for one don't carry
        // over to the next.
        MemoryRequest wanted = request;
        wanted.isProtected = arguments.miscFlags & mmd::DxxResourceArguments::kProtected;
        if (!heaps.empty()) wanted.heaps = heaps;
        bool isReady = Call(&Table::OpenSlice, &opened, &room) == 0;
        // Reverses the shift above: a mask of 8 gives tiling 3. Of several bits, the lowest wins.
        if (hasSwizzleModes) wanted.tiling = static_cast<uint32_t>(std::countr_zero(room.swizzleModes));
        wanted.bytes = room.bytes;
        wanted.alignment = room.alignment;
        // The order matters: `SendLayout` reports the address that `Place` has given, and neither
        // runs after a failure.
        isReady = isReady && host_.allocations.Place(surface, wanted) && SendLayout(surface) == 0;
        if (!isReady) {
            DestroyResource(arguments.resource);
            return 0;
        }
    }
    return arguments.resource;
}

uint32_t Dx11Device::SendLayout(SurfaceHandle surface) {
    const mmd::Ticket* const place = PlaceOf(surface.resource);
    const SurfaceFacts facts = Facts(surface);
    if (!place) return 1;
    // Serves as the height of luma and as the row where chroma starts: after 1088 rows of luma,
    // chroma begins at row 1088.
    const uint32_t lumaRows = facts.layout.planes[0].rows;
    mmd::DxxSliceLayout layout{.resource = *place,
                               .slice = surface.subresource,
                               .allocation = facts.allocation,
                               .gpuAddress = facts.address,
                               .pitch = facts.layout.Pitch(),
                               .allRows = facts.layout.Rows(),
                               .chromaRow = lumaRows,
                               .allocationPitch = facts.layout.Pitch(),
                               .allocationNumber = ShortNameOf(facts.allocation),
                               .lumaRows = lumaRows};
    (host_.gpu.GetModel().family < 141 ? layout.tileMode : layout.swizzle) = facts.tiling;
    return Call(&mmd::DxxFunctionTable::SetSliceLayout, &layout);
}

void Dx11Device::DestroyResource(HostHandle resource) {
    using Table = mmd::DxxFunctionTable;
    if (const mmd::Ticket* const place = PlaceOf(resource)) {
        // Counted while the allocations still know the resource; they forget it at the end.
        const auto slices = static_cast<uint32_t>(host_.allocations.CountSurfaces(resource));
        for (uint32_t slice = 0; slice < slices; ++slice) Call(&Table::DestroySlice, *place, slice);
        Call(&Table::DestroyResource, *place);
        // Until here, threads of the library that still use the resource may have called the host for it.
        const std::scoped_lock lock(placesLock_);
        places_.erase(resource);
    }
    host_.allocations.DestroyResource(resource);
}

}  // namespace sim
