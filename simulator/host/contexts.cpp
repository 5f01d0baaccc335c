/*
 * Collects command buffers per context, submits them to the simulated GPU and orders the
 * submissions. `Acquire` makes a stretch current, `Note` and `Commit` fill it in, and
 * `FinishStretch` moves it to `ready` or, if nothing was committed, to `spare_`. `Release` submits
 * the ready stretches and then puts them into `spare_`, where `TakeStretch` finds memory for later
 * buffers. Ordering rests on submission numbers: `GiveBack` and the announced uses supply those
 * that the next release must wait for. Shared state is guarded by `lock_`, which is dropped before
 * submitting or waiting.
 */
#include "simulator/host/contexts.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <functional>
#include <new>
#include <span>
#include <utility>

namespace sim {

Contexts::Contexts(Gpu& gpu, Allocations& allocations, Displays& displays, Journal& journal,
                   FaultPlan& faults)
    : gpu_(gpu), allocations_(allocations), displays_(displays), journal_(journal), faults_(faults) {}

HostHandle Contexts::Create(Engine engine) {
    const std::scoped_lock lock(lock_);
    return contexts_.Add({.engine = engine});
}

bool Contexts::Destroy(HostHandle handle) {
    {
        const std::scoped_lock lock(lock_);
        Context* context = FindContext(handle);
        if (!context) return false;
        faults_.EndHang(context->engine);
        // Neither the current buffer nor the committed ones that were not released will run. Only
        // their memory is kept, for other contexts to reuse.
        if (context->current) spare_.push_back(std::move(*context->current));
        std::ranges::move(context->ready, std::back_inserter(spare_));
        contexts_.Remove(handle);
    }
    gpu_.CloseContext(handle);
    return true;
}

uint32_t* Contexts::Acquire(HostHandle handle, uint32_t dwords, size_t references) {
    const std::scoped_lock lock(lock_);
    Context* context = FindContext(handle);
    if (!context) return nullptr;
    // Finishing the old buffer first puts its memory into `spare_` if nothing was committed, so
    // `TakeStretch` below can consider it again.
    FinishStretch(*context);
    context->capacity = dwords;
    context->current = TakeStretch(context->capacity);
    if (context->current) {
        context->current->mostReferences = references;
        context->current->writer = std::this_thread::get_id();
    }
    return context->current ? reinterpret_cast<uint32_t*>(context->current->memory.bytes.data()) : nullptr;
}

bool Contexts::Prepare(HostHandle handle, uint32_t dwords, size_t references) {
    const std::scoped_lock lock(lock_);
    Context* context = FindContext(handle);
    if (!context) return false;
    // Only the sizes are stored, and a second call replaces them. A size of 0 counts as nothing
    // prepared.
    context->preparedDwords = dwords;
    context->preparedReferences = references;
    return true;
}

uint32_t* Contexts::AcquirePrepared(HostHandle handle, uint32_t dwords) {
    size_t references = 0;
    {
        const std::scoped_lock lock(lock_);
        Context* context = FindContext(handle);
        // The exchange uses up the preparation even if the request then fails. After preparing
        // 1024 dwords, asking for 2000 returns null, and so does asking for 500 next, until
        // `Prepare` is called again.
        const uint32_t prepared = context ? std::exchange(context->preparedDwords, 0) : 0;
        if (prepared == 0 || dwords > prepared) return nullptr;
        references = context->preparedReferences;
    }
    // `Acquire` locks `lock_` itself, and a `std::mutex` must not be locked twice by one thread,
    // so the block above has to end first. The context is looked up anew there.
    return Acquire(handle, dwords, references);
}

uint32_t Contexts::Capacity(HostHandle handle) {
    const std::scoped_lock lock(lock_);
    const Context* context = FindContext(handle);
    return context ? context->capacity : 0;
}

bool Contexts::Note(HostHandle handle, const AddressNote& note) {
    Relocation relocation{
        .low = note.low, .high = note.high, .lastValue = note.lastValue, .isLowAlone = note.isLowAlone};
    // A reference to no allocation skips the lookup and keeps the default memory in the
    // relocation.
    if (note.allocation != 0) {
        const auto memory = allocations_.MemoryOf(note.allocation);
        if (!memory) return false;
        relocation.allocation = *memory;
    }

    const std::scoped_lock lock(lock_);
    Context* context = FindContext(handle);
    if (!context) return false;
    // Byte offset from the start of the buffer. Without a position, counting starts after the last
    // commit: with 100 dwords committed, that is byte 400.
    const auto offsetIn = [&](const Stretch& stretch) {
        return note.position ? static_cast<const std::byte*>(note.position) - stretch.memory.bytes.data()
                             : static_cast<ptrdiff_t>(stretch.committed * sizeof(uint32_t));
    };
    const ptrdiff_t offset = context->current ? offsetIn(*context->current) : 0;
    if (!context->current || offset < 0 || offset > std::ssize(context->current->memory.bytes)) {
        journal_.Misuse("a reference outside of the command buffer of " + Describe(handle));
        return false;
    }
    if (!IsOwn(handle, *context->current)) return false;
    // The note counts dwords from its position, the relocation from the start of the buffer. With
    // 100 dwords committed and no position given, dword 2 of the note becomes dword 102.
    const auto position = static_cast<uint32_t>(offset / sizeof(uint32_t));
    relocation.low.dword += position;
    if (relocation.high.kind != 0) relocation.high.dword += position;

    Stretch& stretch = *context->current;
    // The second half of an address completes the previous reference instead of adding one, so it
    // is accepted even when the list is full. The check for an empty list protects the `back()`
    // below.
    const bool isSecondHalf = !stretch.references.empty() && context->expectsSecondHalf;
    // Equality is enough, as the list starts empty and grows by one at a time.
    if (stretch.references.size() == stretch.mostReferences && !isSecondHalf) {
        journal_.Misuse("more references than " + std::to_string(stretch.mostReferences) + " in " +
                        Describe(handle));
        return false;
    }
    context->expectsSecondHalf = note.isFirstHalf;
    if (isSecondHalf) {
        stretch.references.back().high = relocation.low;
    } else {
        // The two lists grow together, so that an index means the same reference in both.
        // `FinishStretch` relies on this when it cuts them to one length.
        stretch.references.push_back(relocation);
        stretch.allocations.push_back(note.allocation);
    }
    return true;
}

bool Contexts::Commit(HostHandle handle, uint32_t dwords) {
    const std::scoped_lock lock(lock_);
    Context* context = FindContext(handle);
    if (!context) return false;
    // The buffer is tested first because `capacity` is set even if `Acquire` got no memory. The
    // subtraction can't wrap, as `committed` never exceeds `capacity`: with 1000 dwords and 600
    // committed, up to 400 more fit.
    if (!context->current || dwords > context->capacity - context->current->committed) {
        journal_.Misuse(std::to_string(dwords) + " dwords don't fit into the buffer of " + Describe(handle));
        return false;
    }
    Stretch& stretch = *context->current;
    if (!IsOwn(handle, stretch)) return false;
    // The first commit has no earlier setting to differ from. A mix is only reported: the commit
    // goes on, and the newest setting then applies to the whole stretch.
    if (stretch.committed != 0 && stretch.isProtected != context->isProtected)
        journal_.Misuse("the buffer of " + Describe(handle) + " is protected in part");
    stretch.isProtected = context->isProtected;
    stretch.isOfProtector = context->protector == stretch.writer;
    stretch.committed += dwords;
    // References noted after this point belong to the next commit, and are dropped if there is
    // none.
    stretch.committedReferences = stretch.references.size();
    return true;
}

bool Contexts::IsOwn(HostHandle handle, const Stretch& stretch) {
    if (stretch.writer == std::this_thread::get_id()) return true;
    journal_.Misuse("commands of one thread in the sequence of another, in " + Describe(handle));
    return false;
}

// Works in three steps: takes the ready stretches under the lock, submits them without it, then
// locks again to record the result. Several stretches can be ready if the context acquired and
// committed more than once since its last release.
bool Contexts::Release(HostHandle handle) {
    std::vector<Stretch> ready;
    std::vector<uint64_t> after;
    Engine engine{};
    {
        const std::scoped_lock lock(lock_);
        Context* context = FindContext(handle);
        if (!context) return false;
        FinishStretch(*context);
        engine = context->engine;
        context->capacity = 0;
        ready = std::exchange(context->ready, {});
        // Taking the earlier work empties the context's wait list, so a release without any
        // commands must leave it for the next one that has some.
        if (!ready.empty()) after = TakeEarlierWork(*context);
    }
    for (Stretch& stretch : ready) Submit(handle, engine, stretch, after);
    const std::scoped_lock lock(lock_);
    // Another thread may have destroyed the context while the lock was free. That is no misuse
    // here, hence the plain `Find` instead of `FindContext`. The last stretch has the number that
    // later work waits for.
    if (Context* const context = contexts_.Find(handle); context && !ready.empty())
        NoteWork(*context, ready.back().number);
    // The stretches keep their submission numbers, by which `TakeStretch` sees when the memory may
    // be reused.
    std::ranges::move(ready, std::back_inserter(spare_));
    return true;
}

namespace {

/// The library has words in its own memory that the host sets to 1 when a submission is done. Their CPU
/// addresses come as references of this kind, first the low half, then the high one. Returns a function that
/// calls `first` and sets them.
std::function<void()> ThenSetEndsOfJobs(std::span<const Relocation> references, std::function<void()> first) {
    constexpr uint32_t kEndOfJob = 181;
    std::vector<std::atomic<uint32_t>*> words;
    uint64_t low = 0;
    for (const Relocation& reference : references) {
        if (reference.low.kind != kEndOfJob) continue;
        // A `lastValue` of 0 marks the low half, which is kept until the high one follows. Low
        // 0x5000 and then high 0x7 give the address 0x700005000.
        if (reference.lastValue == 0) {
            low = reference.low.value;
        } else {
            const uint64_t address = low | uint64_t{reference.low.value} << 32;
            words.push_back(reinterpret_cast<std::atomic<uint32_t>*>(address));
        }
    }
    if (words.empty()) return first;
    return [words = std::move(words), first = std::move(first)] {
        // `first` may be empty, and calling an empty `std::function` throws. It runs before the
        // words are set, so whoever sees a 1 finds its effects complete.
        if (first) first();
        for (std::atomic<uint32_t>* word : words) *word = 1;
    };
}

}  // namespace

void Contexts::Submit(HostHandle context, Engine engine, Stretch& stretch, std::vector<uint64_t> after) {
    SentWork sent{.engine = engine, .context = context};
    // Read once, so that the copy made here and the note at the end agree even if recording is
    // switched meanwhile. The references must be copied now, because they are moved into the
    // submission below.
    const bool isRecording = journal_.recording;
    if (isRecording) {
        const auto* dwords = reinterpret_cast<const uint32_t*>(stretch.memory.bytes.data());
        sent.dwords.assign(dwords, dwords + stretch.committed);
        sent.references = stretch.references;
    }
    // Several threads may work on protected surfaces in one context, but only the first one switches
    // protection on. Work of another thread without any protected surface got there by mistake.
    const auto isProtected = [this](HostHandle allocation) {
        const auto facts =
            allocation == 0 ? std::nullopt : allocations_.Find(allocations_.SurfaceOf(allocation));
        return facts && facts->isProtected;
    };
    // Work without any references also counts as having no protected surface, since `none_of` is
    // true for an empty list.
    if (stretch.isProtected && !stretch.isOfProtector &&
        std::ranges::none_of(stretch.allocations, isProtected))
        journal_.Misuse("work of one thread in the protected work of another, in " + Describe(context));
    allocations_.BeginUse(stretch.allocations);
    // Has to be built before the submission takes the references away.
    auto done = ThenSetEndsOfJobs(stretch.references,
                                  displays_.OnDone(context, stretch.references, stretch.allocations));
    stretch.number = gpu_.Submit({.engine = engine,
                                  .context = context,
                                  .address = stretch.memory.address,
                                  .streamAddress = stretch.memory.address,
                                  .dwords = stretch.committed,
                                  .isProtected = stretch.isProtected,
                                  .relocations = std::move(stretch.references),
                                  .after = std::move(after),
                                  .done = std::move(done)});
    // The number exists only after submitting, so the use that began above is closed here. The
    // allocation list was not moved and is still complete.
    allocations_.EndUse(stretch.allocations, stretch.number);
    sent.number = stretch.number;
    if (isRecording) journal_.Note(std::move(sent));
}

std::optional<Contexts::Stream> Contexts::Find(HostHandle handle) {
    const std::scoped_lock lock(lock_);
    const Context* context = FindContext(handle);
    if (!context) return {};
    Stream stream{.hangs = faults_.Hangs(context->engine), .isProtected = context->isProtected};
    // Without a current buffer, as after `Release`, both addresses stay 0.
    if (context->current) {
        stream.start = reinterpret_cast<uint64_t>(context->current->memory.bytes.data());
        stream.address = context->current->memory.address;
    }
    return stream;
}

bool Contexts::SetProtection(HostHandle handle, bool isProtected) {
    const std::scoped_lock lock(lock_);
    Context* context = FindContext(handle);
    if (!context) return false;
    context->isProtected = isProtected;
    // The caller is recorded whether protection goes on or off. `Commit` compares it with the
    // buffer's writer.
    context->protector = std::this_thread::get_id();
    return true;
}

bool Contexts::SetEngineValues(HostHandle handle, uint32_t mask, const uint32_t* values) {
    const std::scoped_lock lock(lock_);
    Context* context = FindContext(handle);
    if (!context) return false;
    // Each round handles the lowest set bit and then clears it. For mask 0b101, the first value
    // gets number 1 and the second number 3. An empty mask never reads `values`.
    for (; mask != 0; mask &= mask - 1)
        context->values[static_cast<uint32_t>(std::countr_zero(mask)) + 1] = *values++;
    return true;
}

Contexts::EngineValues Contexts::GetEngineValues(HostHandle handle) {
    const std::scoped_lock lock(lock_);
    const Context* context = FindContext(handle);
    return context ? context->values : EngineValues{};
}

HostHandle Contexts::CreateSyncObject(Engine engine, uint32_t value) {
    const std::scoped_lock lock(lock_);
    return syncObjects_.Add({engine, value});
}

bool Contexts::DestroySyncObject(HostHandle syncObject) {
    const std::scoped_lock lock(lock_);
    if (!syncObjects_.Find(syncObject)) {
        journal_.Misuse("no sync object " + Describe(syncObject));
        return false;
    }
    syncObjects_.Remove(syncObject);
    return true;
}

HostHandle Contexts::CreateObject() {
    const std::scoped_lock lock(lock_);
    return objects_.Add({});
}

bool Contexts::DestroyObject(HostHandle object) {
    const std::scoped_lock lock(lock_);
    if (!objects_.Find(object)) {
        journal_.Misuse("no object " + Describe(object));
        return false;
    }
    objects_.Remove(object);
    return true;
}

bool Contexts::Hold(HostHandle context, HostHandle handle) {
    const std::scoped_lock lock(lock_);
    Object* object = objects_.Find(handle);
    if (!object) journal_.Misuse("no object " + Describe(handle));
    if (!object || !FindContext(context)) return false;
    // The same context may hold the object again, which only updates the submission noted below.
    if (object->holder != 0 && object->holder != context) {
        journal_.Misuse(Describe(handle) + " is held by " + Describe(object->holder));
        return false;
    }
    object->holder = context;
    object->work = FindContext(context)->lastWork;
    return true;
}

bool Contexts::GiveBack(HostHandle context, HostHandle handle) {
    const std::scoped_lock lock(lock_);
    Object* object = objects_.Find(handle);
    if (!object) journal_.Misuse("no object " + Describe(handle));
    Context* const next = FindContext(context);
    // The holder is cleared only if both object and context exist. If the holder's noted
    // submission is 7, the next release of `context` that has commands waits for 7.
    if (!object || !next || std::exchange(object->holder, 0) == 0) return false;
    next->after.push_back(object->work);
    return true;
}

bool Contexts::Signal(HostHandle context, HostHandle handle, uint32_t value) {
    const std::scoped_lock lock(lock_);
    Object* const object = objects_.Find(handle);
    if (!object) journal_.Misuse("no object " + Describe(handle));
    const Context* const last = FindContext(context);
    if (!object || !last) return false;
    std::map<uint32_t, uint64_t>& reached = object->reached;
    // Entries are sorted by value. With 1, 2 and 3 set by submissions 10, 12 and 15, of which 12
    // is done and 15 is not, the loop drops only value 1. One entry always remains, so `std::next`
    // is valid.
    reached[value] = last->lastWork;
    // The newest value whose work is done answers for all before it.
    while (reached.size() > 1 && gpu_.IsDone(std::next(reached.begin())->second))
        reached.erase(reached.begin());
    return true;
}

bool Contexts::Await(HostHandle handle, uint32_t value) {
    uint64_t work = 0;
    {
        const std::scoped_lock lock(lock_);
        const Object* const object = objects_.Find(handle);
        if (!object) journal_.Misuse("no object " + Describe(handle));
        if (!object) return false;
        // Finds the lowest signalled value that is high enough: with 5 and 9 known, waiting for 6
        // waits for the submission of 9. A value above all of them is refused instead of blocking.
        // Value 0 needs no entry.
        const auto reached = object->reached.lower_bound(value);
        if (reached == object->reached.end() && value != 0) {
            journal_.Misuse(Describe(handle) + " never reaches " + std::to_string(value));
            return false;
        }
        if (value != 0) work = reached->second;
    }
    // Waits without the lock, so that other threads can go on submitting and signalling.
    gpu_.Wait(work);
    return true;
}

void Contexts::BeginUse(Engine engine, HostHandle allocation, bool isRead) {
    const std::scoped_lock lock(lock_);
    announced_.push_back({engine, allocation, isRead});
}

void Contexts::EndUse(Engine engine, HostHandle allocation) {
    const std::scoped_lock lock(lock_);
    // Removes one matching announcement, whether it was for reading or writing. If a use was
    // announced twice, the other stays.
    const auto use = std::ranges::find_if(announced_, [&](const AnnouncedUse& announced) {
        return announced.engine == engine && announced.allocation == allocation;
    });
    if (use != announced_.end()) announced_.erase(use);
    const auto worked = worked_.find(allocation);
    const auto isDone = [this](uint64_t number) { return gpu_.IsDone(number); };
    // The surface's history is forgotten only when all its work is done. Until then, a later use
    // may still have to wait for it.
    if (worked != worked_.end() && std::ranges::all_of(worked->second.reads, isDone) &&
        std::ranges::all_of(worked->second.writes, isDone))
        worked_.erase(worked);
}

std::vector<uint64_t> Contexts::TakeEarlierWork(Context& context) {
    std::vector<uint64_t> after = std::exchange(context.after, {});
    for (const auto& [engine, allocation, isRead] : announced_) {
        if (engine != context.engine) continue;
        const LastWork& work = worked_[allocation];
        // Readers wait for writers only, while a writer waits for readers too. With write 4 and
        // read 5 outstanding, a reader waits for 4, a writer for both.
        after.insert(after.end(), work.writes.begin(), work.writes.end());
        if (!isRead) after.insert(after.end(), work.reads.begin(), work.reads.end());
    }
    return after;
}

void Contexts::NoteWork(Context& context, uint64_t number) {
    context.lastWork = number;
    for (const auto& [engine, allocation, isRead] : announced_) {
        if (engine != context.engine) continue;
        LastWork& work = worked_[allocation];
        // Finished submissions no longer delay anyone, so dropping them keeps the lists short.
        for (auto* const numbers : {&work.reads, &work.writes})
            std::erase_if(*numbers, [this](uint64_t earlier) { return gpu_.IsDone(earlier); });
        (isRead ? work.reads : work.writes).push_back(number);
    }
}

std::vector<std::string> Contexts::Leftovers() {
    const std::scoped_lock lock(lock_);
    std::vector<std::string> leftovers;
    // A generic lambda, because the three tables have different types.
    const auto name = [&](auto& table) {
        for (const auto& [handle, thing] : table) leftovers.push_back("left behind: " + Describe(handle));
    };
    name(contexts_);
    name(syncObjects_);
    name(objects_);
    return leftovers;
}

Contexts::Context* Contexts::FindContext(HostHandle handle) {
    Context* context = contexts_.Find(handle);
    // Reports the unknown handle itself, so callers only need to return their failure value.
    if (!context) journal_.Misuse("no context " + Describe(handle));
    return context;
}

/// Closes the current buffer: what was committed waits for `Release`; the rest is dropped with its
/// references.
void Contexts::FinishStretch(Context& context) {
    if (!context.current) return;
    Stretch stretch = *std::exchange(context.current, std::nullopt);
    context.expectsSecondHalf = false;
    // With five references noted but three at the last commit, the last two go, as their commands
    // were never committed.
    stretch.references.resize(stretch.committedReferences);
    stretch.allocations.resize(stretch.committedReferences);
    (stretch.committed > 0 ? context.ready : spare_).push_back(std::move(stretch));
}

std::optional<Contexts::Stretch> Contexts::TakeStretch(uint32_t dwords) {
    // Widened before multiplying: 0x40000000 dwords are 4 GiB, which would wrap to 0 in 32 bits.
    const uint64_t bytes = uint64_t{dwords} * sizeof(uint32_t);
    // Takes the first spare buffer that is large enough and no longer in use. It may be larger
    // than requested, but `Commit` still holds the writer to the requested capacity.
    const auto spare = std::ranges::find_if(spare_, [&](const Stretch& stretch) {
        return stretch.memory.bytes.size() >= bytes && gpu_.IsDone(stretch.number);
    });
    if (spare != spare_.end()) {
        const Stretch taken = std::move(*spare);
        spare_.erase(spare);
        // Only the memory is carried over. Commit counts, references, writer and protection start
        // afresh.
        return Stretch{.memory = taken.memory};
    }
    // Asked only when no spare buffer fits, so reuse doesn't consume a planned failure.
    if (faults_.TakeAllocationFailure()) return {};
    try {
        return Stretch{.memory = gpu_.GetMemory().Allocate(bytes)};
    } catch (const std::bad_alloc&) {
        return {};
    }
}

}  // namespace sim
