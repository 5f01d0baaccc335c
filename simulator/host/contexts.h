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

/// The library's note about an address that it is going to write, or has just written.
struct AddressNote {
    /// In the command buffer; dwords count from here, or from the last commit without it.
    const void* position = nullptr;
    HostHandle allocation = 0;  ///< 0: none
    AddressHalf low{};
    AddressHalf high{};
    uint32_t lastValue = 0;
    bool isFirstHalf = false;  ///< the next note's low half is this one's high half
    bool isLowAlone = false;   ///< the host finds the high half itself
};

/// Streams of commands to the GPU's engines, and the objects with which engines and devices wait for each
/// other.
class Contexts {
public:
    Contexts(Gpu& gpu, Allocations& allocations, Displays& displays, Journal& journal, FaultPlan& faults);

    HostHandle Create(Engine engine);
    bool Destroy(HostHandle context);

    /// Memory for the next commands, and places for the references in them. What was written before and not
    /// committed is dropped.
    uint32_t* Acquire(HostHandle context, uint32_t dwords, size_t references);
    /// Some hosts have to hear before what the next memory is to hold. False for a context that isn't there.
    bool Prepare(HostHandle context, uint32_t dwords, size_t references);
    /// Null where that was refused.
    uint32_t* AcquirePrepared(HostHandle context, uint32_t dwords);
    /// How many dwords the memory acquired last holds: as many as were asked for.
    uint32_t Capacity(HostHandle context);
    bool Note(HostHandle context, const AddressNote& note);
    bool Commit(HostHandle context, uint32_t dwords);
    /// Sends what was committed to the GPU.
    bool Release(HostHandle context);

    struct Stream {
        uint64_t start = 0;    ///< CPU address of the memory acquired last
        uint64_t address = 0;  ///< the GPU's address of it
        bool hangs = false;
        bool isProtected = false;  ///< what is written now will work on protected memory
    };
    std::optional<Stream> Find(HostHandle context);

    /// What is committed from now on works on protected memory, or no longer does.
    bool SetProtection(HostHandle context, bool isProtected);

    /// What the library told an engine about its work, by number.
    using EngineValues = std::map<uint32_t, uint32_t>;
    /// `mask` has a bit for each of the values, the lowest one for number 1.
    bool SetEngineValues(HostHandle context, uint32_t mask, const uint32_t* values);
    EngineValues GetEngineValues(HostHandle context);

    HostHandle CreateSyncObject(Engine engine, uint32_t value);
    bool DestroySyncObject(HostHandle syncObject);

    /// Objects that one context at a time may hold, for the work that it has sent. Whatever the context that
    /// gives one back sends next begins after that work.
    HostHandle CreateObject();
    bool DestroyObject(HostHandle object);
    bool Hold(HostHandle context, HostHandle object);
    bool GiveBack(HostHandle context, HostHandle object);
    /// The object reaches this value once the context's work so far is done.
    bool Signal(HostHandle context, HostHandle object, uint32_t value);
    /// Returns as soon as it has the value or a higher one.
    bool Await(HostHandle object, uint32_t value);

    /// From here on, an engine's work on a surface begins after what others did with it. Reading may go on
    /// side by side.
    void BeginUse(Engine engine, HostHandle allocation, bool isRead);
    void EndUse(Engine engine, HostHandle allocation);

    /// Names what is left.
    std::vector<std::string> Leftovers();

private:
    /// Command memory between an acquire and the next one.
    struct Stretch {
        Allocation memory;
        uint32_t committed = 0;
        size_t committedReferences = 0;
        size_t mostReferences = 0;
        std::vector<Relocation> references{};
        std::vector<HostHandle> allocations{};  ///< one for each reference
        std::thread::id writer{};               ///< whose sequence it is
        uint64_t number = 0;                    ///< of the submission that used it last
        bool isProtected = false;
        bool isOfProtector = false;  ///< its writer has said that it is protected
    };
    struct Context {
        Engine engine{};
        std::optional<Stretch> current{};
        std::vector<Stretch> ready{};
        uint32_t capacity = 0;
        uint32_t preparedDwords = 0;
        size_t preparedReferences = 0;
        bool expectsSecondHalf = false;
        bool isProtected = false;
        std::thread::id protector{};  ///< who has said so
        EngineValues values{};
        uint64_t lastWork = 0;          ///< the number of what was sent last
        std::vector<uint64_t> after{};  ///< what the next work has to wait for
    };
    struct SyncObject {
        Engine engine{};
        uint32_t value = 0;
    };
    struct Object {
        HostHandle holder = 0;
        uint64_t work = 0;                       ///< the holder's last one
        std::map<uint32_t, uint64_t> reached{};  ///< values, and the work that they come with
    };
    struct AnnouncedUse {
        Engine engine{};
        HostHandle allocation = 0;
        bool isRead = false;
    };
    struct LastWork {
        std::vector<uint64_t> reads{}, writes{};
    };

    // With lock_ held.
    Context* FindContext(HostHandle context);
    void FinishStretch(Context& context);
    /// Whether the sequence is this thread's; else that is noted.
    bool IsOwn(HostHandle handle, const Stretch& stretch);
    std::optional<Stretch> TakeStretch(uint32_t dwords);
    std::vector<uint64_t> TakeEarlierWork(Context& context);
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
    std::vector<Stretch> spare_;
    std::vector<AnnouncedUse> announced_;
    std::map<HostHandle, LastWork> worked_;  ///< on announced surfaces
};

}  // namespace sim
