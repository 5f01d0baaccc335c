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

/// A submission while it runs: its dwords, the GPU memory that it may access, and where its faults are
/// reported. It may access the allocations that it has references to, and the one that holds the command
/// buffer.
class Work {
public:
    Work(const GpuModel& model, const Memory& memory, FaultLog& faults, uint64_t number,
         Submission submission);
    Work(const Work&) = delete;
    Work& operator=(const Work&) = delete;

    const GpuModel& GetModel() const { return model_; }
    uint64_t GetNumber() const { return number_; }
    const Submission& GetSubmission() const { return submission_; }

    /// The command buffer; empty, with a fault, if its address is invalid.
    std::span<const uint32_t> GetDwords() const { return dwords_; }

    /// Returns the bytes from `address` on; empty, with a fault, unless the submission may access all of
    /// them.
    std::span<std::byte> Resolve(uint64_t address, uint64_t bytes) const;
    /// The same for all bytes up to the end of the allocation.
    std::span<std::byte> ResolveRest(uint64_t address) const;
    /// Null, without a fault, if the submission may not access the address.
    Memory::Pin FindBlock(uint64_t address) const;
    bool HasAllocation(uint32_t id) const;
    /// Returns the plane that contains the address, with the plane's address as its offset; empty if none is
    /// known.
    std::optional<PlaneLayout> FindPlane(uint64_t address) const;
    /// For code that reads or writes whole rows: returns false, with a fault, if the address is in a tiled
    /// plane. `who` describes the access.
    bool IsLinear(uint64_t address, const char* who) const;
    /// Returns the address in this allocation whose lower half is `low`; 0 if there is no such allocation.
    uint64_t Complete(uint32_t id, uint32_t low) const;

    bool KnowsTiles() const { return bool(memory_.Tiles()); }
    /// Returns a linear copy of a tiled plane. `EndProgram` writes changes back.
    std::span<std::byte> Untile(uint64_t address, uint32_t pitch, uint32_t rows) const;
    /// Returns memory as programs and copies see it. If only the work or only the memory is protected, that
    /// is a copy, or zeros instead of protected content; what they write there is lost.
    std::span<std::byte> Guard(uint64_t address, std::span<std::byte> memory) const;
    /// The same for the destination of a copy. Protected work may copy unprotected data anywhere, so `source`
    /// counts, too; 0: the source isn't memory.
    std::span<std::byte> GuardCopy(uint64_t address, std::span<std::byte> memory, uint64_t source) const;
    /// Ends a draw, a dispatch or a copy: writes tiled planes back, and reports writes that are lost.
    void EndProgram() const;
    /// Returns a plane for an encode engine. It is black if the plane is protected, unless the engine's
    /// reference pictures, at address `kept`, are protected, too. `tilePitch`: pitch of a tiled plane; 0:
    /// linear.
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

    /// Faults that are reported from now on belong to this dword.
    void SetPosition(uint32_t dword) { position_ = dword; }
    /// Reports a fault, with all `parts` joined as its description.
    template <typename... Parts>
    void Report(FaultKind kind, uint64_t address, const Parts&... parts) const {
        std::ostringstream detail;
        (detail << ... << parts);
        faults_.Add({kind, submission_.engine, number_, position_, address, std::move(detail).str()});
    }

private:
    /// A linear copy of a tiled plane, and what it contained before the program ran.
    struct PlainPlane {
        uint64_t address = 0;
        uint32_t pitch = 0;
        std::vector<std::byte> bytes;
        std::vector<std::byte> before{};
    };
    /// What a program sees instead of memory that it may not access.
    struct GuardedMemory {
        uint64_t address = 0;
        std::vector<std::byte> before, bytes = before;
    };
    /// Calls `visit` with each byte of the copy and the corresponding byte of the tiled plane.
    template <typename Visit>
    void ForEachByte(PlainPlane& plane, Visit visit) const;
    /// Whether only the work or only the memory at `address` is protected.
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
