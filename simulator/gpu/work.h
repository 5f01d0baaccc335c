#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>
#include <list>
#include <optional>
#include <span>
#include <sstream>
#include <type_traits>
#include <utility>
#include <vector>

#include "simulator/gpu/fault.h"
#include "simulator/gpu/gpu_model.h"
#include "simulator/gpu/memory.h"
#include "simulator/gpu/submission.h"

namespace sim {

/// One submission as the parts of the GPU see it: its dwords, the GPU memory that it may touch and the place
/// for its faults. Memory counts as touchable when the submission references it or when it holds the stream.
class Work {
public:
    Work(const GpuModel& model, const Memory& memory, FaultLog& faults, uint64_t number,
         Submission submission);
    Work(const Work&) = delete;
    Work& operator=(const Work&) = delete;

    const GpuModel& GetModel() const { return model_; }
    uint64_t GetNumber() const { return number_; }
    const Submission& GetSubmission() const { return submission_; }

    /// The command buffer; empty, with a fault, when it lies nowhere.
    std::span<const uint32_t> GetDwords() const { return dwords_; }

    /// The bytes from `address` on; null, with a fault, unless the submission may touch all of them.
    std::span<std::byte> Resolve(uint64_t address, uint64_t bytes) const;
    /// The same up to the end of the allocation.
    std::span<std::byte> ResolveRest(uint64_t address) const;
    /// Null, without a fault, when the submission may not touch the address.
    Memory::Pin FindBlock(uint64_t address) const;
    bool HasAllocation(uint32_t id) const;
    /// The plane that has the address in it, as its place in memory; empty without a note of one.
    std::optional<PlaneLayout> FindPlane(uint64_t address) const;
    /// For those who read or write rows: false, with a fault, where the address lies in tiles.
    bool IsLinear(uint64_t address, const char* who) const;
    /// The address in this allocation that ends in `low`; 0 when there is none.
    uint64_t Complete(uint32_t id, uint32_t low) const;

    bool KnowsTiles() const { return bool(memory_.Tiles()); }
    /// A plain copy of a plane in tiles. What a program writes there goes back with `EndProgram`.
    std::span<std::byte> Untile(uint64_t address, uint32_t pitch, uint32_t rows) const;
    /// What programs and copies get in place of memory that was resolved, where only the memory or only the
    /// work is protected: a copy, or zeros in place of what is protected. What they write there is lost.
    std::span<std::byte> Guard(uint64_t address, std::span<std::byte> memory) const;
    /// The same for the target of a copy. The command processor knows whether its source is protected, so
    /// what isn't goes anywhere; 0: no memory.
    std::span<std::byte> GuardCopy(uint64_t address, std::span<std::byte> memory, uint64_t source) const;
    void EndProgram() const;
    /// A plane for an encode engine: black if it is protected, unless the pictures that the engine keeps are,
    /// too. `tilePitch`: of one in tiles; else 0.
    std::span<std::byte> ResolveInput(uint64_t address, uint64_t bytes, uint64_t kept,
                                      size_t tilePitch = 0) const;

    template <typename T>
    std::optional<T> Load(uint64_t address) const {
        static_assert(std::is_trivially_copyable_v<T>);
        const auto from = Resolve(address, sizeof(T));
        if (from.empty()) return std::nullopt;
        if constexpr (std::is_integral_v<T>) {
            // The CPU may be writing the word.
            if (reinterpret_cast<uintptr_t>(from.data()) % sizeof(T) == 0)
                return std::atomic_ref(*reinterpret_cast<T*>(from.data())).load(std::memory_order_acquire);
        }
        T value;
        std::memcpy(&value, from.data(), sizeof(T));
        return value;
    }

    template <typename T>
    void Store(uint64_t address, const T& value) const {
        static_assert(std::is_trivially_copyable_v<T>);
        const auto to = Resolve(address, sizeof(T));
        if (to.empty()) return;
        if constexpr (std::is_integral_v<T>) {
            // The CPU may poll a word, so it appears as a whole.
            if (reinterpret_cast<uintptr_t>(to.data()) % sizeof(T) == 0)
                return std::atomic_ref(*reinterpret_cast<T*>(to.data()))
                    .store(value, std::memory_order_release);
        }
        std::memcpy(to.data(), &value, sizeof(T));
    }

    /// Faults from here on belong to this dword.
    void SetPosition(uint32_t dword) { position_ = dword; }
    /// The parts make up the fault's detail.
    template <typename... Parts>
    void Report(FaultKind kind, uint64_t address, const Parts&... parts) const {
        std::ostringstream detail;
        (detail << ... << parts);
        faults_.Add({kind, submission_.engine, number_, position_, address, std::move(detail).str()});
    }

private:
    struct PlainPlane {
        uint64_t address = 0;
        uint32_t pitch = 0;
        std::vector<std::byte> bytes;
        std::vector<std::byte> before{};
    };
    struct GuardedMemory {
        uint64_t address = 0;
        std::vector<std::byte> before, bytes = before;
    };
    /// Calls `visit` with each byte of the plane and its place in the tiles.
    template <typename Visit>
    void ForEachByte(PlainPlane& plane, Visit visit) const;
    /// One of both is protected, and the other isn't.
    bool IsKeptFrom(uint64_t address) const;

    const GpuModel& model_;
    const Memory& memory_;
    FaultLog& faults_;
    const uint64_t number_;
    const Submission submission_;
    std::vector<Memory::Pin> blocks_;  // by address; they stay alive until the work has run
    std::span<const uint32_t> dwords_;
    uint32_t position_ = 0;
    mutable std::list<PlainPlane> plainPlanes_;
    mutable std::list<GuardedMemory> guards_;
};

}  // namespace sim
