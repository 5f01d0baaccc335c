#include "simulator/host/dx11_callbacks.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <string>
#include <utility>

#include "simulator/host/dx11_host.h"
#include "simulator/host/entrance.h"

/// The callbacks of a Direct3D 11 host. They check what the library passes as strictly as a host that only
/// knows certain values would, and report everything else as a misuse. In a namespace of their own, since
/// they have names in common with the callbacks of Direct3D 9.
namespace sim::dx11 {
namespace {

constexpr uint32_t kSuccess = 0;
constexpr uint32_t kFailure = 0x80004005;

uint32_t Answer(bool isDone) { return isDone ? kSuccess : kFailure; }

/// The part of the simulated GPU that stands for the host's engine `type`; empty if there is no such engine.
std::optional<Engine> EngineOfType(uint32_t type) {
    switch (type) {
        case 0:
        case 3:
        case 7:
        case 8: return Engine::Graphics;
        case 2:
        case 13:
        case 19:
        case 24: return Engine::Decode;
        case 9:
        case 14:
        case 23: return Engine::Jpeg;
        case 22: return Engine::Registers;
        default: return type < 38 ? std::optional(Engine::Packets) : std::nullopt;
    }
}

/// Whether the record is there, and states its own size correctly.
template <typename Record>
bool IsWhole(Dx11Device& device, const Record* record) {
    if (record && record->size == sizeof(Record)) return true;
    device.GetHost().journal.Misuse("a record of a wrong size");
    return false;
}

/// Flags of contexts and synchronisation objects: bit 7 is always set, and the lower bits and bit 8 hold a
/// power state and a mode.
bool IsOwn(uint32_t flags) { return (flags & ~0x17Fu) == 0x80; }

// Resources

/// Checks the values of a resource's description that are always the same, or follow from each other: hosts
/// reject others.
bool IsDescription(const mmd::DxxCreateRecord* record) {
    std::array<uint32_t, 37> words;
    std::memcpy(words.data(), record, sizeof words);
    const uint32_t usage = words[7], flags = words[8], heaps = words[10];
    const bool isWritten = usage == 1 || usage == 2;
    return words[5] == 1 && words[6] == 3 && usage <= 3 && (flags & 3) == (isWritten ? 2 : 3) &&
           words[9] == 64 && heaps >= 1 && heaps <= 5;
}

uint32_t CreateResource(Dx11Device& device, const mmd::DxxCreateRecord* record,
                        mmd::DxxCreatedSurface* created) {
    if (!IsWhole(device, record) || !IsWhole(device, created)) return kFailure;
    if (!IsDescription(record)) {
        device.GetHost().journal.Misuse("a description that the host doesn't know");
        return kFailure;
    }
    constexpr uint32_t kProtected = 0x40;
    MemoryRequest request{.format = FormatOfDxgi(record->format),
                          .width = record->width,
                          .height = record->height,
                          .isLibrarys = true};
    // Surfaces that the CPU may access stay linear.
    constexpr uint32_t kHidden = 2;
    const bool isForGpu = CpuAccess{record->usage} == CpuAccess::None && record->placement.count != 0 &&
                          record->placement.heaps[0] == kHidden;
    if (isForGpu && record->swizzle == 0) device.GetHost().allocations.ChooseTiles(request);
    const HostHandle resource = device.CreateResource(
        {.width = record->width,
         .height = record->height,
         .miscFlags = record->flags & kProtected ? mmd::DxxResourceArguments::kProtected : 0u,
         .format = record->format,
         .placement = record->placement},
        request);
    if (resource == 0) return kFailure;
    device.GetHost().allocations.Change(
        {resource}, [&](SurfaceFacts& facts) { facts.access = CpuAccess{record->usage}; });
    created->surface = *device.PlaceOf(resource);
    return kSuccess;
}

uint32_t DestroyResource(Dx11Device& device, HostHandle resource) {
    device.DestroyResource(resource);
    return kSuccess;
}

/// Allocates memory without a resource, for a range of GPU addresses that the library builds from several
/// allocations.
uint32_t AllocateMemory(Dx11Device& device, const mmd::DxxMemoryRequest* request, mmd::DxxMemory* memory) {
    if (!IsWhole(device, request) || !IsWhole(device, memory)) return kFailure;
    Allocations& allocations = device.GetHost().allocations;
    std::vector<uint32_t> heaps;
    for (uint32_t i = 0; i < request->placement.count; ++i) heaps.push_back(request->placement.heaps[i] - 1);
    const HostHandle resource = allocations.CreateResource(1);
    if (!allocations.Place({resource},
                           {.format = kBytes, .width = request->bytes, .height = 1, .heaps = heaps})) {
        allocations.DestroyResource(resource);
        return kFailure;
    }
    const SurfaceFacts facts = device.Facts({resource});
    memory->allocation = facts.allocation;
    memory->gpuAddress = facts.address;
    return kSuccess;
}

uint32_t FreeMemory(Dx11Device& device, const mmd::DxxMemoryRelease* release) {
    const SurfaceHandle memory = device.GetHost().allocations.SurfaceOf(release->allocation);
    if (memory) device.GetHost().allocations.DestroyResource(memory.resource);
    return Answer(bool(memory));
}

/// Maps allocations into one range of GPU addresses. Here they have their addresses already, so this only
/// checks that they follow each other without gaps.
uint32_t MapRange(Dx11Device& device, const mmd::DxxRangeMapping* mapping, uint32_t count) {
    if (!IsWhole(device, mapping) || count != mapping->count) return kFailure;
    Host& host = device.GetHost();
    uint64_t next = count != 0 ? mapping->pieces[0].gpuAddress : 0;
    for (const mmd::DxxRangeMapping::Piece& piece : std::span(mapping->pieces, count)) {
        const SurfaceHandle memory = host.allocations.SurfaceOf(piece.allocation);
        if (!memory || !IsWhole(device, &piece)) return kFailure;
        if (piece.gpuAddress != next || piece.bytes > device.Facts(memory).bytes) {
            host.journal.Misuse("a gap in a range");
        }
        next += piece.bytes;
    }
    return Answer(count != 0 && !host.gpu.GetMemory().Resolve(next - 1, 1).empty());
}

/// Records identify a surface by the allocation of its array's first slice, and by the index of the slice.
SurfaceHandle Resolve(Dx11Device& device, HostHandle allocation, uint32_t slice) {
    const SurfaceHandle first = device.GetHost().allocations.SurfaceOf(allocation);
    if (first && first.subresource != 0) device.GetHost().journal.Misuse("not the allocation of slice 0");
    return {first.resource, slice};
}

/// Whether the CPU may lock the surface in this way: the library has said when it created the surface whether
/// the CPU reads, writes or never accesses it, and real hosts choose the memory accordingly.
bool IsAsAsked(Dx11Device& device, SurfaceHandle surface, uint32_t flags) {
    const auto access = device.Facts(surface).access;
    if (!access) return true;
    const bool isLockable = *access == CpuAccess::Writes || *access == CpuAccess::Reads;
    const bool isDiscarded = flags & mmd::DxxLockRequest::kDiscard;
    if (isLockable && (!isDiscarded || *access == CpuAccess::Writes)) return true;
    device.GetHost().journal.Misuse(isLockable ? "old contents go that were to stay"
                                               : "the CPU locks what was asked for the GPU alone");
    return false;
}

/// Locks a surface. The library passes the flags twice: in the record, and as a separate argument with other
/// bits.
uint32_t LockAllocation(Dx11Device& device, const mmd::DxxLockRequest* request, mmd::DxxLockedMemory* memory,
                        uint32_t flags) {
    constexpr uint32_t kDiscard = 1, kDoNotWait = 2;
    if (!IsWhole(device, request)) return kFailure;
    const uint32_t told = (flags & kDiscard ? mmd::DxxLockRequest::kDiscard : 0u) |
                          (flags & kDoNotWait ? mmd::DxxLockRequest::kDoNotWait : 0u);
    if (told != request->flags) device.GetHost().journal.Misuse("two ways to lock at once");
    const SurfaceHandle surface = Resolve(device, request->allocation, request->slice);
    if (!surface || !IsAsAsked(device, surface, request->flags)) return kFailure;
    const uint64_t address = device.Facts(surface).address;
    memory->data = device.GetHost().allocations.Lock(
        surface, {.discard = (request->flags & mmd::DxxLockRequest::kDiscard) != 0,
                  .wait = (request->flags & mmd::DxxLockRequest::kDoNotWait) == 0,
                  .overwrites = true});
    const SurfaceFacts facts = device.Facts(surface);
    memory->pitch = facts.layout.Pitch();
    // A discarding lock may have given the surface new memory.
    if (facts.address != address) device.SendLayout(surface);
    return Answer(memory->data != nullptr);
}

uint32_t UnlockAllocation(Dx11Device& device, const mmd::DxxUnlockRequest* request, uint32_t, uint32_t) {
    if (!IsWhole(device, request)) return kFailure;
    const SurfaceHandle surface = Resolve(device, request->allocation, request->slice);
    return Answer(surface && device.GetHost().allocations.Unlock(surface));
}

mmd::HostRect RectOf(const mmd::DxxBox& box) {
    const auto edge = [](uint32_t value) { return static_cast<int32_t>(value); };
    return {edge(box.left), edge(box.top), edge(box.right), edge(box.bottom)};
}

/// Checks that handle and ticket are of the same surface: the library passes the host's handle, and the
/// ticket that the host keeps for the resource. Further slices have tickets of their own, which the host
/// doesn't know.
bool IsNamedAlike(Dx11Device& device, SurfaceHandle surface, mmd::Ticket ticket) {
    const mmd::Ticket* const known = device.PlaceOf(surface.resource);
    const bool isRight = surface.subresource == 0 ? known && *known == ticket : ticket != mmd::Ticket::None;
    if (isRight) return true;
    device.GetHost().journal.Misuse("a surface under the name of another");
    return false;
}

/// The host copies and fills with commands in the device's graphics context. If that is in protected mode,
/// they can only write to protected surfaces, and else only to others.
void CheckMode(Dx11Device& device, SurfaceHandle target) {
    Host& host = device.GetHost();
    const auto facts = host.allocations.Find(target);
    const auto stream = host.contexts.Find(device.GraphicsContext());
    if (facts && stream && facts->isProtected != stream->isProtected)
        host.journal.Misuse("a copy or fill whose protection isn't its target's");
}

uint32_t Blt(Dx11Device& device, const mmd::DxxBltRecord* blit, mmd::Ticket destinationTicket,
             mmd::Ticket sourceTicket) {
    if (!IsWhole(device, blit)) return kFailure;
    for (const auto& [side, ticket] :
         {std::pair{blit->destination, destinationTicket}, {blit->source, sourceTicket}})
        if (!IsNamedAlike(device, Resolve(device, side.allocation, side.slice), ticket)) return kFailure;
    const auto view = [&](const mmd::DxxBltRecord::Side& side) {
        return device.GetHost().allocations.View(Resolve(device, side.allocation, side.slice));
    };
    const auto source = view(blit->source), destination = view(blit->destination);
    if (!source || !destination) return kFailure;
    const mmd::HostRect to = RectOf(*blit->destination.box), from = RectOf(*blit->source.box);
    if (!LiesOn(source->layout, from) || !LiesOn(destination->layout, to))
        device.GetHost().journal.Misuse("a copy beyond a surface");
    CheckMode(device, Resolve(device, blit->destination.allocation, blit->destination.slice));
    return Answer(Copy(*destination, to, *source, from));
}

uint32_t ColorFill(Dx11Device& device, const mmd::DxxFillRecord* fill, mmd::Ticket ticket,
                   const std::array<float, 4>* edges) {
    if (!IsWhole(device, fill) || !edges) return kFailure;
    if (!IsNamedAlike(device, Resolve(device, fill->allocation, fill->slice), ticket)) return kFailure;
    const auto surface = device.GetHost().allocations.View(Resolve(device, fill->allocation, fill->slice));
    if (!surface) return kFailure;
    if (!LiesOn(surface->layout, RectOf(*fill->box)))
        device.GetHost().journal.Misuse("a fill beyond the surface");
    CheckMode(device, Resolve(device, fill->allocation, fill->slice));
    const auto part = [&](size_t index) { return static_cast<uint32_t>(fill->color[index] * 255 + 0.5f); };
    Fill(*surface, RectOf(*fill->box), part(3) << 24 | part(0) << 16 | part(1) << 8 | part(2));
    return kSuccess;
}

uint32_t BltOnContext(Dx11Device& device, HostHandle context, const mmd::DxxContextBltRecord* blit) {
    return Answer(IsWhole(device, blit) && device.GetHost().contexts.Find(context).has_value());
}

/// The library announces which surfaces an engine uses from now on (`begins`), or no longer uses.
uint32_t NoteResidency(Dx11Device& device, const mmd::DxxResidency* residency, bool begins) {
    if (!IsWhole(device, residency)) return kFailure;
    Host& host = device.GetHost();
    const auto engine = EngineOfType(residency->engine);
    if (!engine) host.journal.Misuse("surfaces for no engine");
    const std::span entries(residency->entries, residency->count);
    return Answer(std::ranges::all_of(entries, [&](const mmd::DxxResidency::Entry& entry) {
        const SurfaceHandle surface = host.allocations.SurfaceOf(entry.allocation);
        if (surface && surface.subresource != entry.slice)
            host.journal.Misuse("a slice's memory as another's");
        if (engine && begins) host.contexts.BeginUse(*engine, entry.allocation, entry.flag != 0);
        if (engine && !begins) host.contexts.EndUse(*engine, entry.allocation);
        return entry.size == sizeof(entry) && surface;
    }));
}
uint32_t MakeResident(Dx11Device& device, const mmd::DxxResidency* residency) {
    return NoteResidency(device, residency, true);
}
uint32_t Evict(Dx11Device& device, const mmd::DxxResidency* residency) {
    return NoteResidency(device, residency, false);
}

// Contexts

/// Creates a context for an engine. Contexts for copies come with `data` and without flags.
uint32_t CreateContext(Dx11Device& device, const mmd::DxxContextRequest* request,
                       mmd::DxxCreatedObject* created, const void* data) {
    if (!IsWhole(device, request) || !IsWhole(device, created)) return kFailure;
    const auto engine = EngineOfType(request->engine);
    if (!engine || !(data ? request->flags == 0 : IsOwn(request->flags))) {
        device.GetHost().journal.Misuse("no such context of an engine of type " +
                                        std::to_string(request->engine));
        return kFailure;
    }
    created->handle = device.GetHost().contexts.Create(*engine);
    return kSuccess;
}

uint32_t DestroyContext(Dx11Device& device, const mmd::DxxObjectRecord* context) {
    return Answer(IsWhole(device, context) && device.GetHost().contexts.Destroy(context->handle));
}

uint32_t PrepareCommandBuffer(Dx11Device& device, HostHandle context, uint32_t dwords, uint32_t references) {
    constexpr uint32_t kBuffersAreGone = 1;
    return device.GetHost().contexts.Prepare(context, dwords, references) ? 0 : kBuffersAreGone;
}

void* GetCommandBuffer(Dx11Device& device, HostHandle context, uint32_t dwords) {
    return device.GetHost().contexts.AcquirePrepared(context, dwords);
}

uint32_t CommitCommandBuffer(Dx11Device& device, HostHandle context, uint32_t dwords) {
    return Answer(device.GetHost().contexts.Commit(context, dwords));
}

uint32_t ReleaseCommandBuffer(Dx11Device& device, HostHandle context) {
    return Answer(device.GetHost().contexts.Release(context));
}

uint32_t AddAllocationRef(Dx11Device& device, const mmd::DxxAllocationRef* reference) {
    if (!IsWhole(device, reference)) return kFailure;
    AddressNote note{
        .allocation = reference->allocation,
        .low = {.value = reference->lowValue, .kind = reference->lowKind, .dword = reference->lowDword},
        .lastValue = reference->lastValue};
    if (reference->flags & mmd::DxxAllocationRef::kHasHigh) {
        note.high = {
            .value = reference->highValue, .kind = reference->highKind, .dword = reference->highDword};
    }
    return Answer(device.GetHost().contexts.Note(reference->context, note));
}

uint32_t QueryContext(Dx11Device& device, const mmd::DxxContextQuery* query, mmd::DxxContextInfo* info) {
    if (!IsWhole(device, query) || !IsWhole(device, info)) return kFailure;
    const auto stream = device.GetHost().contexts.Find(query->context);
    if (!stream) return kFailure;
    info->streamStart = stream->start;
    info->streamAddress = stream->address;
    return kSuccess;
}

uint32_t SetContextMode(Dx11Device& device, const mmd::DxxContextMode* mode) {
    return Answer(IsWhole(device, mode) &&
                  device.GetHost().contexts.SetProtection(mode->context, mode->mode != 0));
}

uint32_t SendEngineValues(Dx11Device& device, const mmd::DxxEngineValues* values) {
    if (!IsWhole(device, values) || values->code != mmd::DxxEngineValues::kCode) return kFailure;
    return Answer(device.GetHost().contexts.SetEngineValues(values->context, values->mask, values->values));
}

uint32_t RegisterEngine(Dx11Device& device, const mmd::DxxEngineRegistration* registration,
                        mmd::DxxCreatedObject* registered) {
    if (!IsWhole(device, registration) || !IsWhole(device, registered)) return kFailure;
    const auto engine = EngineOfType(registration->engine);
    if (!engine) return kFailure;
    if (!IsOwn(registration->flags) || registration->value == 0)
        device.GetHost().journal.Misuse("no such stream of an engine");
    registered->handle = device.GetHost().contexts.CreateSyncObject(*engine, registration->value);
    return kSuccess;
}

uint32_t UnregisterEngine(Dx11Device& device, const mmd::DxxObjectRecord* registration) {
    return Answer(IsWhole(device, registration) &&
                  device.GetHost().contexts.DestroySyncObject(registration->handle));
}

uint32_t CreateSyncObject(Dx11Device& device, mmd::DxxSyncObject* syncObject) {
    if (!IsWhole(device, syncObject)) return kFailure;
    syncObject->handle = ShortNameOf(device.GetHost().contexts.CreateObject());
    return kSuccess;
}

uint32_t SignalSyncObject(Dx11Device& device, const mmd::DxxSyncSignal* signal) {
    return Answer(IsWhole(device, signal) &&
                  device.GetHost().contexts.Signal(signal->context, HandleOf(signal->handle), signal->value));
}

uint32_t WaitSyncObject(Dx11Device& device, const mmd::DxxSyncWait* wait, uint32_t syncObject) {
    return Answer(IsWhole(device, wait) && wait->handle == syncObject &&
                  device.GetHost().contexts.Await(HandleOf(syncObject), wait->value));
}

uint32_t DestroySyncObject(Dx11Device& device, uint32_t syncObject) {
    return Answer(device.GetHost().contexts.DestroyObject(HandleOf(syncObject)));
}

// The rest of the host

uint32_t Escape(Dx11Device& device, const mmd::DxxEscapeRecord* escape) {
    mmd::DxxEscapeHeader header;
    if (!IsWhole(device, escape) || escape->blockSize < sizeof(header)) return kFailure;
    const std::span block(static_cast<std::byte*>(escape->block), escape->blockSize);
    std::memcpy(&header, block.data(), sizeof(header));
    if (!IsWhole(device, &header) || header.version != mmd::DxxEscapeHeader::kVersion) return kFailure;
    const EscapeExtras extras{.flags = escape->flag, .word = escape->flags32, .longWord = escape->longWord};
    header.status = device.GetHost().driver.Answer(header.code, block.subspan(sizeof(header)), extras);
    std::memcpy(block.data(), &header, sizeof(header));
    return kSuccess;
}

uint32_t QueryDeviceState(Dx11Device& device, mmd::DxxDeviceState* state) {
    if (!IsWhole(device, state)) return kFailure;
    state->flags = device.state;
    return kSuccess;
}

using Callbacks = CallbackRecord<mmd::DxxRuntimeCallbacks, kDxxCallbacks, Dx11Host::FindDevice>;

/// Fills the record of callbacks. Those that aren't listed here fail, and are reported as misuses.
mmd::DxxRuntimeCallbacks MakeCallbacks(const FaultPlan& faults) {
    mmd::DxxRuntimeCallbacks record = Callbacks::Make();
#define SERVE(name) record.name = Entrance<Callback::Dxx##name, name, Dx11Host::FindDevice>::Call
    SERVE(Escape);
    SERVE(QueryDeviceState);
    SERVE(AllocateMemory);
    SERVE(FreeMemory);
    SERVE(MapRange);
    SERVE(CreateResource);
    SERVE(DestroyResource);
    SERVE(LockAllocation);
    SERVE(UnlockAllocation);
    SERVE(CreateContext);
    SERVE(DestroyContext);
    SERVE(ReleaseCommandBuffer);
    SERVE(PrepareCommandBuffer);
    SERVE(GetCommandBuffer);
    SERVE(CommitCommandBuffer);
    SERVE(AddAllocationRef);
    SERVE(Blt);
    SERVE(ColorFill);
    SERVE(QueryContext);
    SERVE(MakeResident);
    SERVE(Evict);
    SERVE(BltOnContext);
    SERVE(SetContextMode);
    SERVE(CreateSyncObject);
    SERVE(SignalSyncObject);
    SERVE(WaitSyncObject);
    SERVE(DestroySyncObject);
    SERVE(RegisterEngine);
    SERVE(UnregisterEngine);
    SERVE(SendEngineValues);
#undef SERVE

    Callbacks::Thin(record, faults);
    record.size = sizeof(record);
    record.reserved4 = 0;
    return record;
}

}  // namespace
}  // namespace sim::dx11

namespace sim {

mmd::DxxRuntimeCallbacks Dx11Callbacks(const FaultPlan& faults) { return dx11::MakeCallbacks(faults); }

}  // namespace sim
