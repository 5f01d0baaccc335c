/*
 * Answers the calls that the library makes to a Direct3D 9 host. `Dx9Callbacks` fills a record
 * with entrances that find the device and lead to the functions here; these check the arguments
 * and pass the work on to the host's allocations, contexts, displays or driver. Arguments that a
 * real host wouldn't understand are reported to the journal as misuses, often without ending the
 * call. Success has two forms, 0 for callbacks with an error code and 1 for those that tell
 * whether they did it, so a function must return the constant of its own kind.
 */
#include "simulator/host/dx9_callbacks.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>

#include "mmd/surface_query.h"
#include "simulator/host/dx9_host.h"
#include "simulator/host/entrance.h"

namespace sim {
namespace {

constexpr uint32_t kDone = 0;      // success of callbacks that return an error code
constexpr uint32_t kAccepted = 1;  // success of callbacks that return whether they did it
// The failure of callbacks with an error code. Those that tell whether they did it fail with 0,
// which would mean success here.
constexpr uint32_t kRefused = mmd::kHostCallNotImplemented;

/// The part of the simulated GPU that stands for the host's engines with these numbers.
struct EngineNumbers {
    Engine engine;
    uint64_t numbers;  ///< a bit for each
};
// The 1 is widened to 64 bits before the shift, since the numbers go up to 63. For example, {0, 4,
// 8, 19} gives 1 + 16 + 256 + 524288 = 0x80111.
constexpr uint64_t Numbers(std::initializer_list<uint32_t> numbers) {
    uint64_t bits = 0;
    for (const uint32_t number : numbers) bits |= uint64_t{1} << number;
    return bits;
}
constexpr EngineNumbers kEngines[] = {
    {Engine::Graphics, Numbers({0, 4, 8, 19})},
    {Engine::Decode, Numbers({3, 28, 35, 41, 44, 48})},
    {Engine::Jpeg, Numbers({20, 29, 38})},
    {Engine::Packets, Numbers({9, 10, 22, 23, 30, 31, 32, 33, 36, 37, 45, 46, 47, 61, 62, 63})},
};

std::optional<Engine> EngineOf(uint32_t number) {
    for (const auto& [engine, numbers] : kEngines) {
        // The limit is tested first, because shifting a 64-bit value by 64 or more is undefined.
        // Number 28 misses the graphics row and matches the decode row; number 5 is in no row and
        // gives an empty result.
        if (number < 64 && numbers >> number & 1) return engine;
    }
    return {};
}

/// The library passes 0 for the device's own graphics context.
HostHandle ContextOf(const Dx9Device& device, HostHandle context) {
    return context == 0 ? device.GraphicsStream() : context;
}

// A null record and one of another size end alike, with a report and `false`. Callers then return
// their own kind of failure without reading further fields.
template <typename Record>
bool HasSize(Dx9Device& device, const Record* record) {
    if (record && record->size == sizeof(Record)) return true;
    device.GetHost().journal.Misuse("a record of a wrong size");
    return false;
}

/// Reports a misuse unless `isKnown`: real hosts accept only certain values here, and misunderstand all
/// others.
void Expect(Dx9Device& device, bool isKnown, const char* what) {
    // Reports without stopping anything: the caller goes on, so the code after an `Expect` still
    // has to cope with the values that it objects to.
    if (!isKnown) device.GetHost().journal.Misuse(std::string("the host doesn't know ") + what);
}

// Resources

mmd::GpuDevice* DeviceFromHandle(Dx9Device& device) { return device.Library(); }

HostHandle CreateResource(Dx9Device& device, const mmd::HostCreateRecord* record) {
    constexpr uint32_t kVideoMemory = 2;
    if (!HasSize(device, record)) return 0;
    Expect(device, record->count == 1 && record->heapCount <= record->heaps.size(), "such a resource");
    // The line above has merely reported a `heapCount` that is too large. The cut keeps the span
    // below within the array.
    const size_t heaps = std::min<size_t>(record->heapCount, record->heaps.size());
    MemoryRequest request{.format = record->format,
                          .width = record->width,
                          .height = record->height,
                          .heaps = std::span(record->heaps).first(heaps),
                          .isLibrarys = true};
    // The host tiles surfaces that the CPU can't access anyway, unless the library asks for linear ones: by
    // swizzle code 0 from family 141 on, by an alignment before. X8R8G8B8 surfaces stay linear, since the
    // library also uses them as buffers of bytes.
    constexpr uint32_t kHidden = 1;
    // The first heap decides alone, and it counts only if `heapCount` isn't 0, since entries
    // beyond the count aren't part of the request.
    const bool isForGpu = heaps != 0 && record->heaps[0] == kHidden && record->format != kXrgb8888;
    // A swizzle of 0 is a wish for a linear surface if `kSwizzled` is set, and no wish at all if
    // it isn't. The host chooses tiles in the second case; any other value leaves the request as
    // it is.
    if (isForGpu && record->swizzle == 0 && !(record->flags & mmd::HostCreateRecord::kSwizzled))
        device.GetHost().allocations.ChooseTiles(request);
    return device.CreateResource({.format = record->format, .pool = kVideoMemory}, request, 1);
}

/// Destroys a resource that the library has created. The library also passes its own ticket of the surface,
/// if it has one.
void DestroyResource(Dx9Device& device, HostHandle resource, mmd::Ticket surface) {
    // The ticket is just a cross-check: after a report, the resource is destroyed all the same,
    // since its handle decides. `Ticket::None` skips the check.
    if (surface != mmd::Ticket::None && surface != device.Facts({resource}).library)
        device.GetHost().journal.Misuse("a surface under the name of another");
    device.DestroyResource(resource);
}

void* LockAllocation(Dx9Device& device, HostHandle resource, uint32_t subresource, uint32_t flags,
                     uint64_t zero) {
    constexpr uint32_t kDiscard = 1;
    constexpr uint32_t kDoNotWait = 2;
    Expect(device, (flags & ~(kDiscard | kDoNotWait)) == 0 && zero == 0, "such a lock");
    // The second flag is turned around on its way: flags 0 keep the contents and wait, 2 keeps
    // them without waiting, and 3 discards them without waiting.
    return device.GetHost().allocations.Lock(
        {resource, subresource}, {.discard = (flags & kDiscard) != 0, .wait = (flags & kDoNotWait) == 0});
}

void UnlockAllocation(Dx9Device& device, HostHandle resource, uint32_t subresource, uint32_t) {
    device.GetHost().allocations.Unlock({resource, subresource});
}

// Locks nothing and leaves `output` unwritten. It checks the arguments and tells by its result
// whether the surface exists.
uint32_t LockAllocationEx(Dx9Device& device, const mmd::HostAccessRecord* access, void* output,
                          mmd::GpuDevice* caller) {
    if (!output || caller != device.Library()) {
        device.GetHost().journal.Misuse("no place for an answer, or another device's surface");
        return kRefused;
    }
    constexpr uint32_t kUses = mmd::HostAccessRecord::kRead | mmd::HostAccessRecord::kWrite;
    // A use has to be reading, writing or both; flags of 0 are reported like unknown bits.
    Expect(device, access->flags != 0 && (access->flags & ~kUses) == 0, "such a use");
    return device.GetHost().allocations.Find({access->resource, access->subresource}) ? kDone : kRefused;
}

void QueryAllocationInfo(Dx9Device& device, HostHandle resource, uint32_t subresource, uint32_t query,
                         void* answer) {
    Host& host = device.GetHost();
    const auto facts = host.allocations.Find({resource, subresource});
    // The callback has no result, so for an unknown surface `answer` simply stays as it was.
    if (!facts) return;
    // The type of the value decides how many bytes are written, so a case has to pass exactly the
    // type that the library expects for its query. Copying bytes also works if `answer` isn't
    // aligned for that type.
    const auto put = [&](auto value) { std::memcpy(answer, &value, sizeof(value)); };
    switch (static_cast<mmd::HostSurfaceQuery>(query)) {
        using enum mmd::HostSurfaceQuery;
        case LibrarySurface: return put(facts->library);
        case Allocation: return put(facts->allocation);
        case Address:
        case ExtendedAddress:
            // Which of the two queries fits depends on the callbacks on offer: `Address` if
            // `AddAllocationRefEx` is missing, `ExtendedAddress` if it is there. The other one is
            // reported, but gets the address too.
            Expect(device,
                   host.faults.IsMissing(Callback::AddAllocationRefEx) ==
                       (query == static_cast<uint32_t>(Address)),
                   "addresses of this kind");
            return put(facts->address);
        case TileMode:
        case SwizzleMode: return put(facts->tiling);
        case TileSwizzle:
        case LayoutWordA:
        case LayoutWordB: return put(uint32_t{0});
        case Pitch: return put(facts->layout.Pitch());
        case AllocationNumber: return put(ShortNameOf(facts->allocation));
        case Rows: return put(facts->layout.Rows());
        case Word13:
        case Word14:
        // Relies on consecutive numbers for the three queries: `Word13` reads index 0 and `Word15`
        // index 2.
        case Word15: return put(facts->hostWords[query - static_cast<uint32_t>(Word13)]);
        default: host.journal.Misuse("no query " + std::to_string(query));
    }
}

uint32_t SetColorConversion(Dx9Device& device, HostHandle resource, uint32_t subresource,
                            const mmd::HostColorConversion* conversion) {
    // Keeps whether there is a conversion, but none of its contents; null switches it off again.
    // `Change` returns false if it doesn't find the surface.
    const bool isKnown = device.GetHost().allocations.Change(
        {resource, subresource}, [&](SurfaceFacts& facts) { facts.convertsColors = conversion != nullptr; });
    return isKnown ? kDone : kRefused;
}

uint32_t SetAllocationProperty(Dx9Device& device, HostHandle resource, uint32_t subresource,
                               const mmd::HostAllocationProperty* property) {
    if (!HasSize(device, property)) return kRefused;
    using Property = mmd::HostAllocationProperty;
    // Stays empty unless the property is a link, so a plain property clears a link that was set
    // before.
    SurfaceHandle link;
    if (property->kind == Property::kLink) link = {property->resource, property->subresource};
    Expect(device, property->kind == Property::kPlain || property->kind == Property::kLink,
           "such a property");
    const bool isKnown = device.GetHost().allocations.Change({resource, subresource},
                                                             [&](SurfaceFacts& facts) { facts.link = link; });
    return isKnown ? kDone : kRefused;
}

uint32_t ColorFill(Dx9Device& device, const mmd::HostFillRecord* fill) {
    if (!HasSize(device, fill)) return 0;
    const auto surface = device.GetHost().allocations.View({fill->resource, fill->subresource});
    // This callback tells whether it did the fill, hence 0 for a surface that doesn't exist.
    if (!surface) return 0;
    if (!LiesOn(surface->layout, fill->rect)) device.GetHost().journal.Misuse("a fill beyond the surface");
    Fill(*surface, fill->rect, fill->color);
    return kAccepted;
}

/// The source rectangle, enlarged to whole pixels if it has fractions.
mmd::HostRect SourceOf(const mmd::HostBltRecord& blit) {
    if ((blit.flags & mmd::HostBltRecord::kFractionalSource) == 0) return blit.sourceRect;
    const auto& [left, top, right, bottom] = blit.fractionalSourceRect;
    // Left and top are rounded down, right and bottom up, so that partly covered pixels are
    // included: (0.5, 1.25, 99.5, 50) becomes (0, 1, 100, 50).
    return {static_cast<int32_t>(std::floor(left)), static_cast<int32_t>(std::floor(top)),
            static_cast<int32_t>(std::ceil(right)), static_cast<int32_t>(std::ceil(bottom))};
}

uint32_t Blt(Dx9Device& device, const mmd::HostBltRecord* blit) {
    if (!HasSize(device, blit)) return 0;
    using Record = mmd::HostBltRecord;
    Expect(device, (blit->flags & ~Record::kFractionalSource) == 0 && blit->operation == Record::kSourceCopy,
           "such a copy");
    Allocations& allocations = device.GetHost().allocations;
    const auto source = allocations.View({blit->source, blit->sourceSubresource});
    const auto destination = allocations.View({blit->destination, blit->destinationSubresource});
    // Has to precede the checks of the rectangles, which read the layouts of both surfaces.
    if (!source || !destination) return 0;
    if (!LiesOn(source->layout, SourceOf(*blit)) || !LiesOn(destination->layout, blit->destinationRect))
        device.GetHost().journal.Misuse("a copy beyond a surface");
    return Copy(*destination, blit->destinationRect, *source, SourceOf(*blit));
}

// Copies nothing: a record of the right size is accepted without a look at its other fields.
uint32_t BltEx(Dx9Device& device, const mmd::HostBltExRecord* record) {
    return HasSize(device, record) ? kAccepted : 0;
}

// Overlays

using Overlay = mmd::OverlayDescription;

/// Whether an overlay comes with a description of the right size, and with an existing allocation.
bool IsValid(Dx9Device& device, const Overlay* description, uint64_t size, uint32_t allocation) {
    // The size comes twice, beside the description and inside it, and both have to match the type.
    // The pointer is tested before the inner size is read. An allocation without memory also gives
    // `false`, but without a report.
    if (description && size == sizeof(Overlay) && description->size == size)
        return device.GetHost().allocations.MemoryOf(HandleOf(allocation)).has_value();
    device.GetHost().journal.Misuse("an overlay without a description");
    return false;
}

uint32_t CreateOverlay(Dx9Device& device, void* argument) {
    auto& record = *static_cast<mmd::HostCreateOverlayRecord*>(argument);
    const mmd::HostOverlayInfo& info = record.info;
    // `IsValid` has to stand on the left: if it fails, `Show` isn't called and the description,
    // which may be null, isn't dereferenced. The same goes for moving and flipping below.
    const bool isShown = IsValid(device, info.description, info.descriptionSize, info.allocation) &&
                         device.GetHost().displays.Show(device.GraphicsStream(), record.displaySource,
                                                        HandleOf(info.allocation), info.destination,
                                                        *info.description, record.overlay);
    return isShown ? kDone : kRefused;
}

uint32_t UpdateOverlay(Dx9Device& device, void* argument) {
    const auto& record = *static_cast<const mmd::HostUpdateOverlayRecord*>(argument);
    const mmd::HostOverlayInfo& info = record.info;
    const bool isMoved =
        IsValid(device, info.description, info.descriptionSize, info.allocation) &&
        device.GetHost().displays.Move(device.GraphicsStream(), record.overlay, HandleOf(info.allocation),
                                       info.destination, *info.description);
    return isMoved ? kDone : kRefused;
}

// Unlike an update, a flip carries no destination, so the displays get just an allocation and its
// description.
uint32_t FlipOverlay(Dx9Device& device, void* argument) {
    const auto& record = *static_cast<const mmd::HostFlipOverlayRecord*>(argument);
    const bool isFlipped = IsValid(device, record.description, record.descriptionSize, record.allocation) &&
                           device.GetHost().displays.Flip(device.GraphicsStream(), record.overlay,
                                                          HandleOf(record.allocation), *record.description);
    return isFlipped ? kDone : kRefused;
}

uint32_t DestroyOverlay(Dx9Device& device, void* argument) {
    const auto& record = *static_cast<const mmd::HostDestroyOverlayRecord*>(argument);
    return device.GetHost().displays.Hide(device.GraphicsStream(), record.overlay) ? kDone : kRefused;
}

// Contexts

HostHandle MakeContext(Dx9Device& device, uint32_t engine) {
    Host& host = device.GetHost();
    // Both generations of context creation end here. Number 28 creates a context of the decode
    // engine; number 5 belongs to no engine, is reported and gives 0.
    if (const auto kind = EngineOf(engine)) return host.contexts.Create(*kind);
    host.journal.Misuse("no engine " + std::to_string(engine));
    return 0;
}

HostHandle CreateContext(Dx9Device& device, uint32_t engine, uint32_t zero) {
    Expect(device, zero == 0, "such a context");
    return MakeContext(device, engine);
}

/// Flags of contexts and synchronisation objects: bit 7 is always set, and the lower bits hold a power state
/// and a mode.
bool IsOwn(uint32_t flags) { return (flags & ~0x7Fu) == 0x80; }

uint32_t CreateContextEx(Dx9Device& device, const mmd::HostContextRequest* request,
                         mmd::HostCreatedObject* answer) {
    Expect(device, IsOwn(request->flags), "such a context");
    // Written on failure too, as 0, so that the answer doesn't keep an older handle.
    answer->handle = MakeContext(device, request->engine);
    return answer->handle != 0 ? kDone : kRefused;
}

// Doesn't go through `ContextOf`: if 0 were translated here, the library could destroy the
// device's own graphics context with it.
uint32_t DestroyContext(Dx9Device& device, HostHandle context) {
    return device.GetHost().contexts.Destroy(context) ? kDone : kRefused;
}

// This callback and the next three have to translate the context alike, so that a buffer acquired
// under 0 is measured, committed and released in the same context.
void* AcquireCommandBuffer(Dx9Device& device, HostHandle context, uint32_t dwords, uint32_t allocations) {
    return device.GetHost().contexts.Acquire(ContextOf(device, context), dwords, allocations);
}

uint32_t GetCommandBufferSize(Dx9Device& device, HostHandle context) {
    return device.GetHost().contexts.Capacity(ContextOf(device, context));
}

void CommitCommandBuffer(Dx9Device& device, HostHandle context, uint32_t dwords) {
    device.GetHost().contexts.Commit(ContextOf(device, context), dwords);
}

void ReleaseCommandBuffer(Dx9Device& device, HostHandle context) {
    device.GetHost().contexts.Release(ContextOf(device, context));
}

/// The three generations of this callback: addresses with only their low half in the commands, in two halves
/// with a call each, and in two halves with one call.
uint32_t AddAllocationRef(Dx9Device& device, HostHandle context, void* position, HostHandle allocation,
                          uint32_t value, uint32_t kind, uint32_t lastValue, uint32_t dword) {
    // All three generations become the same kind of note, and differ in what they set:
    // `isLowAlone` here, `isFirstHalf` in the second, and `high` in the third.
    return device.GetHost().contexts.Note(ContextOf(device, context),
                                          {.position = position,
                                           .allocation = allocation,
                                           .low = {.value = value, .kind = kind, .dword = dword},
                                           .lastValue = lastValue,
                                           .isLowAlone = true});
}

uint32_t AddAllocationRefEx(Dx9Device& device, const mmd::HostAllocationRef* reference) {
    // One address takes two calls in this generation. The flag marks the first of them, and the
    // other comes without it.
    return device.GetHost().contexts.Note(
        ContextOf(device, reference->context),
        {.position = reference->position,
         .allocation = reference->allocation,
         .low = {.value = reference->value, .kind = reference->kind, .dword = reference->dword},
         .lastValue = reference->lastValue,
         .isFirstHalf = (reference->flags & mmd::HostAllocationRef::kFirstHalf) != 0});
}

uint32_t AddAllocationRefEx2(Dx9Device& device, const mmd::HostAllocationRef64* reference) {
    return device.GetHost().contexts.Note(
        ContextOf(device, reference->context),
        {.position = reference->position,
         .allocation = reference->allocation,
         .low = {.value = reference->lowValue, .kind = reference->lowKind, .dword = reference->lowDword},
         .high = {.value = reference->highValue, .kind = reference->highKind, .dword = reference->highDword},
         .lastValue = reference->lastValue});
}

uint32_t QueryContextInfo(Dx9Device& device, uint32_t query, const mmd::HostContextQuery* input,
                          uint32_t inputSize, mmd::HostContextInfo* output, uint32_t outputSize) {
    constexpr uint32_t kStream = 1;
    Host& host = device.GetHost();
    // The sizes are compared before either record is read or written; `sizeof` itself doesn't
    // follow the pointers.
    if (query != kStream || inputSize != sizeof(*input) || outputSize != sizeof(*output)) {
        host.journal.Misuse("no query " + std::to_string(query) + " with records of these sizes");
        return 0;
    }
    const auto stream = host.contexts.Find(ContextOf(device, input->context));
    if (!stream) return 0;
    *output = {.streamStart = stream->start, .streamAddress = stream->address, .hung = stream->hangs};
    return kAccepted;
}

uint32_t SendEngineValues(Dx9Device& device, const mmd::HostEngineValues* values) {
    Host& host = device.GetHost();
    // A wrong code ends the call, in contrast to `Expect`, so the mask and values of such a record
    // never reach the contexts.
    if (values->code != mmd::HostEngineValues::kCode) {
        host.journal.Misuse("no engine values have the code " + std::to_string(values->code));
        return kRefused;
    }
    return host.contexts.SetEngineValues(ContextOf(device, values->context), values->mask, values->values)
               ? kDone
               : kRefused;
}

uint32_t CreateSyncObject(Dx9Device& device, const mmd::HostSyncObjectRequest* request,
                          mmd::HostCreatedObject* answer) {
    Host& host = device.GetHost();
    const auto engine = EngineOf(request->engine);
    // Without an engine, nothing is created and `answer` stays untouched, whereas
    // `CreateContextEx` writes 0 in that case.
    if (!engine) {
        host.journal.Misuse("no engine " + std::to_string(request->engine));
        return kRefused;
    }
    // Flags or a starting value that fail this check are reported, but the object is still
    // created, with the value as given.
    Expect(device, IsOwn(request->flags) && request->value != 0, "such a sync object");
    answer->handle = host.contexts.CreateSyncObject(*engine, request->value);
    return kDone;
}

uint32_t DestroySyncObject(Dx9Device& device, HostHandle syncObject) {
    return device.GetHost().contexts.DestroySyncObject(syncObject) ? kDone : kRefused;
}

HostHandle CreateObject(Dx9Device& device, uint32_t mask, uint32_t zero) {
    // Both arguments are checked and then dropped, as `CreateObject` takes none.
    Expect(device, mask == 0x0FFFFFFF && zero == 0, "such an object");
    return device.GetHost().contexts.CreateObject();
}

uint32_t DestroyObject(Dx9Device& device, HostHandle object) {
    return device.GetHost().contexts.DestroyObject(object) ? kDone : kRefused;
}

uint32_t ForEachObject(Dx9Device& device, HostHandle context, std::span<const HostHandle> objects,
                       bool (Contexts::*operation)(HostHandle, HostHandle)) {
    Contexts& contexts = device.GetHost().contexts;
    // Stops at the first object that fails and undoes nothing: if the second of three fails, the
    // operation on the first stands and the third isn't tried. An empty list counts as done.
    const bool isDone = std::ranges::all_of(objects, [&](HostHandle object) {
        return (contexts.*operation)(ContextOf(device, context), object);
    });
    return isDone ? kDone : kRefused;
}

uint32_t AcquireObject(Dx9Device& device, HostHandle context, uint32_t count, HostHandle* objects) {
    return ForEachObject(device, context, {objects, count}, &Contexts::Hold);
}

uint32_t ReleaseObject(Dx9Device& device, HostHandle context, uint32_t count, HostHandle* objects) {
    return ForEachObject(device, context, {objects, count}, &Contexts::GiveBack);
}

// The rest of the host

uint32_t Escape(Dx9Device& device, const mmd::HostEscapeRecord* escape) {
    using Record = mmd::HostEscapeRecord;
    if (!HasSize(device, escape)) return kRefused;
    // A value other than 0 needs its flag, but a flag may come with a value of 0: word 5 with
    // flags 0 is reported, word 0 with `kHasWord` isn't. The last condition leaves room for the
    // lowest three bits alone.
    Expect(device,
           (escape->word == 0 || (escape->flags & Record::kHasWord) != 0) &&
               (escape->longWord == 0 || (escape->flags & Record::kHasLongWord) != 0) && escape->flags < 8,
           "what this escape carries");
    return device.GetHost().driver.Answer(escape->code,
                                          {static_cast<const std::byte*>(escape->input), escape->inputSize},
                                          {static_cast<std::byte*>(escape->output), escape->outputSize},
                                          {.stream = device.GraphicsStream(),
                                           .flags = escape->flags,
                                           .word = escape->word,
                                           .longWord = escape->longWord});
}

uint32_t GetStateWord(Dx9Device& device, mmd::HostState kind, void* answer) {
    const auto number = static_cast<uint32_t>(kind);
    // The kinds count from 1 and the array from 0, so kind 1 reads `hostState[0]`. Kind 0 has to
    // be refused before the subtraction below, which would wrap around.
    if (number < 1 || number > device.hostState.size()) {
        device.GetHost().journal.Misuse("no state word " + std::to_string(number));
        return kRefused;
    }
    const uint32_t word = device.hostState[number - 1];
    // `Display` is answered with a record, of which just `flags` is written; the other kinds get
    // the bare 32-bit word.
    if (kind == mmd::HostState::Display)
        static_cast<mmd::HostDisplayState*>(answer)->flags = word;
    else
        std::memcpy(answer, &word, sizeof(word));
    return kDone;
}

using Callbacks = CallbackRecord<mmd::MmdllHostRecord, 0, Dx9Host::FindDevice>;

}  // namespace

/// Callbacks that aren't listed here fail, and are reported as misuses.
mmd::MmdllHostRecord Dx9Callbacks(const FaultPlan& faults) {
    // Starts with a record in which the entries are already filled, so those without a line below
    // keep their failing entrance.
    mmd::MmdllHostRecord record = Callbacks::Make();
// One name stands for three things: `SERVE(Blt)` sets the field `HostBlt` to an entrance made from
// the number `Callback::Blt` and the function `Blt` above. A new callback therefore needs a
// function with the same name as its number and field, and a line here.
#define SERVE(name) record.Host##name = Entrance<Callback::name, name, Dx9Host::FindDevice>::Call
    SERVE(DeviceFromHandle);
    SERVE(CreateResource);
    SERVE(DestroyResource);
    SERVE(LockAllocation);
    SERVE(UnlockAllocation);
    SERVE(LockAllocationEx);
    SERVE(QueryAllocationInfo);
    SERVE(SetColorConversion);
    SERVE(SetAllocationProperty);
    SERVE(ColorFill);
    SERVE(Blt);
    SERVE(BltEx);
    SERVE(CreateOverlay);
    SERVE(UpdateOverlay);
    SERVE(FlipOverlay);
    SERVE(DestroyOverlay);
    SERVE(CreateContext);
    SERVE(CreateContextEx);
    SERVE(DestroyContext);
    SERVE(AcquireCommandBuffer);
    SERVE(GetCommandBufferSize);
    SERVE(CommitCommandBuffer);
    SERVE(ReleaseCommandBuffer);
    SERVE(AddAllocationRef);
    SERVE(AddAllocationRefEx);
    SERVE(AddAllocationRefEx2);
    SERVE(QueryContextInfo);
    SERVE(SendEngineValues);
    SERVE(CreateSyncObject);
    SERVE(DestroySyncObject);
    SERVE(CreateObject);
    SERVE(DestroyObject);
    SERVE(AcquireObject);
    SERVE(ReleaseObject);
    SERVE(Escape);
    SERVE(GetStateWord);
#undef SERVE

    // Has to come last: `Thin` applies the faults to the finished record, and assignments made
    // after it would put back what it has changed.
    Callbacks::Thin(record, faults);
    return record;
}

}  // namespace sim
