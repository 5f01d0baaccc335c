/*
 * Keeps the tables of resources and their surfaces, gives surfaces GPU memory and decides when the
 * CPU may touch it. A surface starts without memory: its request may pass through `ChooseTiles`,
 * then goes to `Place`, which picks a heap and a layout and calls `TakeMemory`. Submissions
 * bracket their work with `BeginUse` and `EndUse`; `IsBusy` reads the marks these leave, and
 * `Lock` and `View` wait on them through `WaitFor`. Public methods that touch the tables take
 * `lock_` themselves, so none may call another while holding it. The private helpers expect it to
 * be held.
 */
#include "simulator/host/allocations.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <limits>
#include <new>
#include <ranges>
#include <utility>

namespace sim {
namespace {

// These are indices into `room_`, so they must match the order in which the constructor fills it.
constexpr uint32_t kVisible = 0, kHidden = 1, kSystem = 2;  // heaps; the CPU can't access hidden memory
// Used if a request names no heaps. System memory comes last and has no practical limit, so large
// surfaces end up there once the other two are full.
constexpr uint32_t kHostsChoice[] = {kHidden, kVisible, kSystem};

PlaneLayout::Rgb RgbOf(uint32_t format) {
    if (format == kArgb8888 || format == kXrgb8888) return PlaneLayout::Rgb::BlueFirst;
    return format == kAbgr8888 ? PlaneLayout::Rgb::RedFirst : PlaneLayout::Rgb::None;
}

/// Fills the start of new memory with 0xA5, as real memory still holds what others have left there. Filling
/// all of a large surface would take too much time.
void LeaveOldContents(std::span<std::byte> memory) {
    constexpr size_t kMost = size_t{1} << 20;
    if (!memory.empty()) std::memset(memory.data(), 0xA5, std::min(memory.size(), kMost));
}

/// The layout of a tiled surface of a host that pads surfaces to whole tiles: the pitch ends with a whole
/// tile, too, and not at a multiple of 256 bytes. `hasBlocks`: the GPU has blocks of 64 KiB instead of tiles.
SurfaceLayout LayoutInTiles(const MemoryRequest& request, bool hasBlocks) {
    // The usual layout supplies the planes' rows and element sizes; only pitches and offsets are
    // replaced below.
    SurfaceLayout layout(request.format, request.width, request.height, request.rowStep);
    const uint32_t bytes = layout.planes[0].elementBytes;
    const uint32_t tile = !hasBlocks ? 64 : bytes < 4 ? 256 : 128;  // width in elements
    uint64_t offset = 0;
    for (SurfacePlane& plane : std::span(layout.planes).first(layout.planeCount)) {
        // Rounds the width up to whole tiles: with blocks and elements of one byte, a width of
        // 1920 becomes 2048. All planes get the pitch that follows from the first plane's element
        // size.
        plane.pitch = (request.width + tile - 1) / tile * tile * bytes;
        // Gives the plane the running offset, then moves that past the plane. The pitch must be
        // set before, as it decides how far.
        plane.offset = std::exchange(offset, offset + uint64_t{plane.pitch} * plane.rows);
    }
    return layout;
}

}  // namespace

Allocations::Allocations(const HostDescription& description, Gpu& gpu, Journal& journal, FaultPlan& faults)
    : gpu_(gpu),
      journal_(journal),
      faults_(faults),
      tilesPictures_(description.tilesPictures),
      room_{description.visibleMemory, description.hiddenMemory, std::numeric_limits<uint64_t>::max(),
            std::numeric_limits<uint64_t>::max()} {}

// The handle is known only after `Add`, so each surface is looked up again to store its own handle
// in its facts.
HostHandle Allocations::CreateResource(uint32_t surfaces) {
    const std::scoped_lock lock(lock_);
    std::vector<HostHandle> allocations(surfaces);
    for (HostHandle& allocation : allocations) {
        allocation = surfaces_.Add({});
        surfaces_.Find(allocation)->facts.allocation = allocation;
    }
    return resources_.Add(std::move(allocations));
}

// Doesn't wait for the GPU. A thread that waits for one of these surfaces meanwhile finds it gone
// when `WaitFor` looks it up again. The resource's own entry goes last, because the loop reads the
// list stored in it.
void Allocations::DestroyResource(HostHandle resource) {
    const std::scoped_lock lock(lock_);
    const std::vector<HostHandle>* allocations = resources_.Find(resource);
    if (!allocations) return journal_.Misuse("no resource " + Describe(resource));
    for (const HostHandle allocation : *allocations) {
        Surface& surface = *surfaces_.Find(allocation);
        if (surface.locks > 0) journal_.Misuse(Describe(resource) + " is destroyed while locked");
        GiveMemoryBack(surface);
        surfaces_.Remove(allocation);
    }
    resources_.Remove(resource);
}

size_t Allocations::CountSurfaces(HostHandle resource) {
    const std::scoped_lock lock(lock_);
    const std::vector<HostHandle>* allocations = resources_.Find(resource);
    return allocations ? allocations->size() : 0;
}

// Must run before `Place`, which reads the fields it sets. A request that already has a tile mode
// stays as it is. It takes no lock, as it reads nothing that `lock_` guards.
void Allocations::ChooseTiles(MemoryRequest& request) const {
    constexpr uint32_t kTileMode = 4, kSwizzleMode = 9, kHalfFloats = 113;
    constexpr uint32_t kPictures[] = {kNv12,     kP010,       kArgb8888,      kXrgb8888,
                                      kAbgr8888, kRgb2101010, kBiased2101010, kHalfFloats};
    const bool isPicture = std::ranges::find(kPictures, request.format) != std::end(kPictures);
    const bool isLine = request.height == 1;  // a list of numbers, which would leave most of each tile empty
    if (!tilesPictures_ || request.tiling != 0 || !isPicture || isLine) return;
    request.tiling = gpu_.GetModel().family < 141 ? kTileMode : kSwizzleMode;
    request.isInTiles = true;
}

// Takes the first heap with enough room and stops there: if `TakeMemory` then fails, later heaps
// aren't tried. An unknown heap number also ends the search, but only if no earlier heap had room.
bool Allocations::Place(SurfaceHandle handle, const MemoryRequest& request) {
    const std::scoped_lock lock(lock_);
    Surface* surface = FindSurface(handle);
    constexpr uint32_t kLargestSide = 16384;  // of a picture; other surfaces may be long buffers
    const bool isPicture = request.format == kNv12 || request.format == kP010,
               isTooLarge = isPicture && std::max(request.width, request.height) > kLargestSide;
    if (!surface || isTooLarge) return false;
    const SurfaceLayout layout =
        request.isInTiles && request.rowStep > 2
            ? LayoutInTiles(request, gpu_.GetModel().family >= 141)
            : SurfaceLayout(request.format, request.width, request.height, request.rowStep);
    // The larger size wins, so a request can add space but can't get less than its layout needs.
    const uint64_t bytes = std::max(layout.Bytes(), request.bytes);
    for (const uint32_t heap : request.heaps.empty() ? std::span(kHostsChoice) : request.heaps) {
        if (heap >= room_.size()) {
            journal_.Misuse("no heap " + std::to_string(heap));
            return false;
        }
        if (room_[heap] < bytes) continue;
        surface->facts.heap = heap;
        // Only a heap that the library named itself makes the surface off limits for the CPU. If
        // the host chose the hidden heap, `Lock` still works.
        surface->isHidden = heap == kHidden && request.isLibrarys && !request.heaps.empty();
        // The facts must be complete before `TakeMemory`, which reads the heap, layout, tiling and
        // protection from them.
        surface->facts.layout = layout;
        surface->facts.tiling = request.tiling;
        surface->facts.isInTiles = request.isInTiles && request.tiling != 0;
        surface->facts.isProtected = request.isProtected;
        if (!TakeMemory(*surface, bytes, request.alignment)) return false;
        if (request.isLibrarys && IsLibraryCalled()) LeaveOldContents(surface->bytes);
        return true;
    }
    return false;
}

std::optional<SurfaceFacts> Allocations::Find(SurfaceHandle handle) {
    const std::scoped_lock lock(lock_);
    const Surface* surface = FindSurface(handle);
    return surface ? std::optional(surface->facts) : std::nullopt;
}

// `change` runs with `lock_` held, so it must not call methods of this class that lock, or it
// would block forever. It should leave `heap` and `bytes` alone: `GiveMemoryBack` uses them to
// return the right amount to the right heap.
bool Allocations::Change(SurfaceHandle handle, const std::function<void(SurfaceFacts&)>& change) {
    const std::scoped_lock lock(lock_);
    Surface* surface = FindSurface(handle);
    if (surface) change(surface->facts);
    return surface != nullptr;
}

std::vector<HostHandle> Allocations::AllocationsOf(HostHandle resource) {
    const std::scoped_lock lock(lock_);
    const std::vector<HostHandle>* const allocations = resources_.Find(resource);
    return allocations ? *allocations : std::vector<HostHandle>{};
}

// Surfaces without a library name are left out, so a position in the result need not be the number
// of the surface in its resource.
std::vector<mmd::Ticket> Allocations::LibrarySurfaces(HostHandle resource) {
    const std::scoped_lock lock(lock_);
    std::vector<mmd::Ticket> surfaces;
    const std::vector<HostHandle>* allocations = resources_.Find(resource);
    if (!allocations) return surfaces;
    for (const HostHandle allocation : *allocations) {
        const mmd::Ticket surface = surfaces_.Find(allocation)->facts.library;
        if (surface != mmd::Ticket::None) surfaces.push_back(surface);
    }
    return surfaces;
}

// Checks go from lasting refusals to passing ones: hidden, protected and tiled surfaces fail
// whatever the mode, and only then does it matter whether the GPU is busy. Protected surfaces fail
// without a misuse.
void* Allocations::Lock(SurfaceHandle handle, LockMode mode) {
    std::unique_lock lock(lock_);
    Surface* surface = FindSurface(handle);
    if (!surface) return nullptr;
    if (surface->isHidden) {
        journal_.Misuse("the CPU doesn't see the memory of " + Describe(handle.resource));
        return nullptr;
    }
    if (surface->facts.isProtected) return nullptr;
    if (surface->facts.isInTiles) {
        journal_.Misuse("the CPU locks the tiles of " + Describe(handle.resource));
        return nullptr;
    }
    if (!mode.wait && faults_.TakeBusy(handle)) return nullptr;
    // New memory has no finished or pending uses, so the lock needn't wait for old ones. A
    // submission still between `BeginUse` and `EndUse` keeps the surface busy all the same. If no
    // new memory can be had, the surface is left without any, and later locks return null.
    if (mode.discard && IsBusy(*surface)) {
        GiveMemoryBack(*surface);
        if (!TakeMemory(*surface, surface->facts.bytes, 0)) return nullptr;
    }
    if (!mode.wait && IsBusy(*surface)) {
        // A caller that polls does nothing else in between: if there was no submission since the last
        // refusal, run one that the GPU holds back, or the caller would poll forever.
        const bool asksAgain = std::exchange(refusedAfter_, lastUse_) == lastUse_;
        // `RunNext` does GPU work, so `lock_` must be free by then. Example: with `lastUse_` at 7,
        // the first refusal stores 7 and runs nothing; the second finds 7 again and runs one
        // submission.
        lock.unlock();
        if (asksAgain && !faults_.GivesUpWaiting()) gpu_.RunNext();
        return nullptr;
    }
    // The busy check comes first, so that a planned failure isn't used up by a lock that wouldn't
    // have waited.
    if (IsBusy(*surface) && faults_.TakeWait()) return nullptr;
    // The wait may release `lock_`, so the old pointer can't be trusted afterwards and is replaced
    // by a fresh one.
    surface = WaitFor(handle, lock);
    if (!surface || surface->bytes.empty()) return nullptr;
    // A second lock is reported but still succeeds and counts, so it takes a second `Unlock` to
    // undo.
    if (surface->locks++ > 0) journal_.Misuse(Describe(handle.resource) + " is locked a second time");
    if (mode.discard && mode.overwrites) std::ranges::fill(surface->bytes, std::byte{0xDD});
    return surface->bytes.data();
}

bool Allocations::Unlock(SurfaceHandle handle) {
    const std::scoped_lock lock(lock_);
    Surface* surface = FindSurface(handle);
    if (!surface) return false;
    if (surface->locks == 0) {
        journal_.Misuse(Describe(handle.resource) + " is not locked");
        return false;
    }
    --surface->locks;
    return true;
}

// Waits as `Lock` does, but doesn't count as a lock and doesn't refuse hidden, protected or tiled
// surfaces. Empty if the surface has no memory.
std::optional<SurfaceView> Allocations::View(SurfaceHandle handle) {
    std::unique_lock lock(lock_);
    const Surface* surface = WaitFor(handle, lock);
    if (!surface || surface->bytes.empty()) return {};
    return SurfaceView{surface->facts.layout, surface->bytes};
}

// Searches the lists of all resources, as a surface doesn't record its owner. The position in the
// list is the subresource number.
SurfaceHandle Allocations::SurfaceOf(HostHandle allocation) {
    const std::scoped_lock lock(lock_);
    for (const auto& [resource, allocations] : resources_) {
        const auto found = std::ranges::find(allocations, allocation);
        if (found != allocations.end()) return {resource, static_cast<uint32_t>(found - allocations.begin())};
    }
    journal_.Misuse("no allocation " + Describe(allocation));
    return {};
}

std::optional<SurfaceView> Allocations::ViewAllocation(HostHandle allocation) {
    const SurfaceHandle surface = SurfaceOf(allocation);
    return surface ? View(surface) : std::nullopt;
}

// An allocation that exists but has no memory yet gives 0, not an empty result.
std::optional<uint32_t> Allocations::MemoryOf(HostHandle allocation) {
    const std::scoped_lock lock(lock_);
    if (const Surface* surface = surfaces_.Find(allocation)) return surface->memory;
    journal_.Misuse("no allocation " + Describe(allocation));
    return {};
}

// Counts instead of setting a flag, since several submissions may overlap. `EndUse` must get the
// same list, or the count won't return to zero and waiters would hang.
void Allocations::BeginUse(std::span<const HostHandle> allocations) {
    const std::scoped_lock lock(lock_);
    for (const HostHandle allocation : allocations) {
        if (Surface* surface = surfaces_.Find(allocation)) ++surface->submitting;
    }
}

void Allocations::EndUse(std::span<const HostHandle> allocations, uint64_t number) {
    {
        const std::scoped_lock lock(lock_);
        // Threads may get here in another order than their numbers, so the newest number must not
        // go back.
        lastUse_ = std::max(lastUse_, number);
        for (const HostHandle allocation : allocations) {
            Surface* surface = surfaces_.Find(allocation);
            if (!surface) continue;
            --surface->submitting;
            // Forget uses that are done, but only up to the first that isn't: there may be thousands, and
            // later ones are seldom done before it.
            std::vector<uint64_t>& uses = surface->uses;
            // If 5 and 6 are done, 7 isn't and 8 is, this leaves 7 and 8. `IsBusy` asks about each
            // one that stays, so a finished use does no harm.
            uses.erase(uses.begin(),
                       std::ranges::find_if(uses, [this](uint64_t use) { return !gpu_.IsDone(use); }));
            if (!gpu_.IsDone(number)) uses.push_back(number);
        }
    }
    // Wakes all waiters, since they may wait for different surfaces, and does so after the lock is
    // released, so that they can take it at once.
    submitted_.notify_all();
}

std::vector<std::string> Allocations::Leftovers() {
    const std::scoped_lock lock(lock_);
    std::vector<std::string> leftovers;
    for (const auto& [resource, allocations] : resources_) {
        for (const HostHandle allocation : allocations) {
            const Surface& surface = *surfaces_.Find(allocation);
            const SurfaceLayout& layout = surface.facts.layout;
            leftovers.push_back((surface.locks > 0 ? "left behind and locked: " : "left behind: ") +
                                Describe(resource) + ", " + std::to_string(layout.width) + " x " +
                                std::to_string(layout.height) + ", format " + Hex(layout.format));
        }
    }
    return leftovers;
}

Allocations::Surface* Allocations::FindSurface(SurfaceHandle handle) {
    const std::vector<HostHandle>* allocations = resources_.Find(handle.resource);
    if (allocations && handle.subresource < allocations->size()) {
        return surfaces_.Find((*allocations)[handle.subresource]);
    }
    journal_.Misuse(allocations
                        ? Describe(handle.resource) + " has no surface " + std::to_string(handle.subresource)
                        : "no resource " + Describe(handle.resource));
    return nullptr;
}

// Work that is being submitted has no number to ask the GPU about yet, so the count stands in for
// it.
bool Allocations::IsBusy(const Surface& surface) const {
    return surface.submitting > 0 ||
           std::ranges::any_of(surface.uses, [this](uint64_t use) { return !gpu_.IsDone(use); });
}

// Expects the surface to hold no memory, and its facts to be filled in. Room is deducted only on
// success, and the caller must have checked that there is enough.
bool Allocations::TakeMemory(Surface& surface, uint64_t bytes, uint64_t alignment) {
    if (faults_.TakeAllocationFailure()) return false;
    try {
        const Allocation memory = gpu_.GetMemory().Allocate(bytes, alignment, surface.facts.isProtected);
        std::vector<PlaneLayout> planes;
        for (const SurfacePlane& plane : surface.facts.layout.Planes()) {
            planes.push_back({.offset = plane.offset,
                              .pitch = plane.pitch,
                              .height = plane.rows,
                              .rgb = RgbOf(surface.facts.layout.format),
                              .tiledElement = surface.facts.isInTiles ? plane.elementBytes : 0});
        }
        gpu_.GetMemory().SetPlanes(memory.id, std::move(planes));
        surface.memory = memory.id;
        surface.bytes = memory.bytes;
        surface.facts.address = memory.address;
        surface.facts.bytes = bytes;
        // Earlier submissions used the previous memory, so they no longer make this surface busy.
        surface.uses.clear();
        room_[surface.facts.heap] -= bytes;
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

// Does nothing without memory, so the room can't be credited twice. `facts.bytes` stays, and
// `Lock` uses it as the size of the replacement.
void Allocations::GiveMemoryBack(Surface& surface) {
    if (surface.memory == 0) return;
    gpu_.GetMemory().Free(std::exchange(surface.memory, 0));
    room_[surface.facts.heap] += surface.facts.bytes;
    surface.bytes = {};
}

// Each round looks the surface up anew, because it may be destroyed or submitted again while the
// lock is free. It returns only once a check under the lock finds the surface idle or gone.
Allocations::Surface* Allocations::WaitFor(SurfaceHandle handle, std::unique_lock<std::mutex>& lock) {
    for (;;) {
        Surface* surface = FindSurface(handle);
        if (!surface || !IsBusy(*surface)) return surface;
        if (surface->submitting > 0) {
            // There is no number to wait for until `EndUse` supplies one and signals.
            submitted_.wait(lock);
            continue;
        }
        // A copy, as other threads may change the list once the lock is released.
        const std::vector<uint64_t> uses = surface->uses;
        lock.unlock();
        // Starts with the newest: if work finishes in order, the remaining waits return at once.
        for (const uint64_t use : uses | std::views::reverse) gpu_.Wait(use);
        lock.lock();
    }
}

}  // namespace sim
