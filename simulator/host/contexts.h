#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "simulator/gpu/gpu.h"
#include "simulator/host/allocations.h"
#include "simulator/host/displays.h"
#include "simulator/host/faults.h"
#include "simulator/host/handles.h"
#include "simulator/host/journal.h"

namespace sim {

/// An entry of a command buffer's allocation list: the library reports where it writes the address of an
/// allocation into its commands. Real hosts patch these dwords if the allocation has moved; this one only
/// checks them.
struct AddressNote {
    /// Position in the command buffer that dword numbers count from; null: after the last commit.
    const void* position = nullptr;
    HostHandle allocation = 0;  ///< 0: the reference is to no allocation
    AddressHalf low{};
    AddressHalf high{};
    uint32_t lastValue = 0;
    bool isFirstHalf = false;  ///< the next reference holds the address's high half as its low one
    bool isLowAlone = false;   ///< the command holds only the low half, and the host knows the other
};

/// The contexts of a host: command streams to the GPU's engines. The library acquires a command buffer,
/// writes commands, reports the allocations in them (`Note`), commits what is complete, and releases the
/// buffer, which submits it to the GPU. The class also has the objects with which engines and devices
/// synchronise.
class Contexts {
public:
    Contexts(Gpu& gpu, Allocations& allocations, Displays& displays, Journal& journal, FaultPlan& faults);

    HostHandle Create(Engine engine);
    bool Destroy(HostHandle context);

    /// Returns memory for the next `dwords` dwords of commands, with at most `references` references. What
    /// was written before and not committed is dropped.
    uint32_t* Acquire(HostHandle context, uint32_t dwords, size_t references);
    /// Direct3D 11 hosts are told the size of the next command buffer first, and only then hand it out.
    /// Returns false if there is no such context.
    bool Prepare(HostHandle context, uint32_t dwords, size_t references);
    /// Acquires the prepared buffer; null if none was prepared, or one that is too small.
    uint32_t* AcquirePrepared(HostHandle context, uint32_t dwords);
    /// Size of the command buffer that was acquired last, in dwords.
    uint32_t Capacity(HostHandle context);
    /// Adds a reference to an allocation. The writing thread, the number of references and the position are
    /// checked.
    bool Note(HostHandle context, const AddressNote& note);
    /// Ends a part of the buffer that the GPU may run: the next `dwords` dwords with all references so far.
    bool Commit(HostHandle context, uint32_t dwords);
    /// Submits all that was committed to the GPU.
    bool Release(HostHandle context);

    /// State of a context, as the library may query it.
    struct Stream {
        uint64_t start = 0;    ///< CPU address of the current command buffer
        uint64_t address = 0;  ///< GPU address of it
        bool hangs = false;
        bool isProtected = false;  ///< its commands work on protected memory from now on
    };
    std::optional<Stream> Find(HostHandle context);

    /// Sets whether commands that are committed from now on work on protected memory.
    bool SetProtection(HostHandle context, bool isProtected);

    /// Values that the library has passed to an engine about its work, by their numbers.
    using EngineValues = std::map<uint32_t, uint32_t>;
    /// Sets the values whose bits are set in `mask`; the lowest bit stands for number 1. `values` has only
    /// those.
    bool SetEngineValues(HostHandle context, uint32_t mask, const uint32_t* values);
    EngineValues GetEngineValues(HostHandle context);

    HostHandle CreateSyncObject(Engine engine, uint32_t value);
    bool DestroySyncObject(HostHandle syncObject);

    /// Creates an object that only one context at a time may hold, for the work that it has submitted. Work
    /// that the context which gives it back submits later starts after the holder's.
    HostHandle CreateObject();
    bool DestroyObject(HostHandle object);
    bool Hold(HostHandle context, HostHandle object);
    bool GiveBack(HostHandle context, HostHandle object);
    /// Lets the object reach `value` once all work is done that the context has submitted so far.
    bool Signal(HostHandle context, HostHandle object, uint32_t value);
    /// Waits until the object has reached `value` or a higher one.
    bool Await(HostHandle object, uint32_t value);

    /// Announces that an engine uses a surface: from now on its work starts after work of other engines that
    /// writes to the surface or, unless `isRead`, reads it.
    void BeginUse(Engine engine, HostHandle allocation, bool isRead);
    void EndUse(Engine engine, HostHandle allocation);

    /// Describes all contexts and objects that still exist, for reports of leaks.
    std::vector<std::string> Leftovers();

private:
    /// A command buffer, from `Acquire` until the GPU has run it. Then its memory is reused.
    struct Stretch {
        Allocation memory;
        uint32_t committed = 0;
        size_t committedReferences = 0;
        size_t mostReferences = 0;
        std::vector<Relocation> references{};
        std::vector<HostHandle> allocations{};  ///< one for each reference
        std::thread::id writer{};               ///< the only thread that may write to it
        uint64_t number = 0;                    ///< number of the submission that has used the memory last
        bool isProtected = false;
        bool isOfProtector = false;  ///< its writer is the thread that has switched protection on
    };
    struct Context {
        Engine engine{};
        std::optional<Stretch> current{};
        std::vector<Stretch> ready{};  ///< committed buffers that `Release` submits
        uint32_t capacity = 0;
        uint32_t preparedDwords = 0;
        size_t preparedReferences = 0;
        bool expectsSecondHalf = false;
        bool isProtected = false;
        std::thread::id protector{};  ///< thread that has called `SetProtection` last
        EngineValues values{};
        uint64_t lastWork = 0;          ///< number of its newest submission
        std::vector<uint64_t> after{};  ///< submissions that the next one has to wait for
    };
    struct SyncObject {
        Engine engine{};
        uint32_t value = 0;
    };
    struct Object {
        HostHandle holder = 0;
        uint64_t work = 0;                       ///< the holder's newest submission when it took the object
        std::map<uint32_t, uint64_t> reached{};  ///< values, each with the submission whose end sets it
    };
    struct AnnouncedUse {
        Engine engine{};
        HostHandle allocation = 0;
        bool isRead = false;
    };
    /// Submissions that have read and written a surface, and may not be done yet.
    struct LastWork {
        std::vector<uint64_t> reads{}, writes{};
    };

    // With lock_ held.
    Context* FindContext(HostHandle context);
    void FinishStretch(Context& context);
    /// Whether this thread has acquired the buffer. Anything else is a misuse: commands of two threads would
    /// mix.
    bool IsOwn(HostHandle handle, const Stretch& stretch);
    /// Returns memory for a command buffer, reused if the GPU has finished with it; empty if there is none
    /// left.
    std::optional<Stretch> TakeStretch(uint32_t dwords);
    /// Returns the submissions that the context's next one has to wait for.
    std::vector<uint64_t> TakeEarlierWork(Context& context);
    /// Records a submission as the context's newest one, and as the last work on the surfaces announced for
    /// its engine.
    void NoteWork(Context& context, uint64_t number);

    void Submit(HostHandle context, Engine engine, Stretch& stretch, std::vector<uint64_t> after);

    Gpu& gpu_;
    Allocations& allocations_;
    Displays& displays_;
    Journal& journal_;
    FaultPlan& faults_;

    std::mutex lock_;  ///< guards everything below; never held while the GPU works
    HandleTable<Context, HandleKind::Context> contexts_;
    HandleTable<SyncObject, HandleKind::SyncObject> syncObjects_;
    HandleTable<Object, HandleKind::Object> objects_;
    std::vector<Stretch> spare_;  ///< command buffers to reuse
    std::vector<AnnouncedUse> announced_;
    std::map<HostHandle, LastWork> worked_;  ///< by announced surface
};

}  // namespace sim
