#pragma once

#include <cstdint>
#include <iosfwd>
#include <mutex>
#include <string>
#include <vector>

#include "simulator/gpu/submission.h"

namespace sim {

/// What the simulated GPU checks. A real one would hang, show garbage or overwrite other memory.
enum class FaultKind : uint8_t {
    UnknownPacket,
    CutPacket,       // longer than the rest of the buffer, or too short for what it says
    BadRegister,     // not one that the packet may write
    Unmapped,        // an address outside all allocations
    OutOfBounds,     // starts inside an allocation and ends after it
    NotReferenced,   // an allocation that the submission has no reference to
    BadRelocation,   // a reference that contradicts the command buffer or the allocation
    Tiled,           // linear access to tiled memory, or the other way round
    UnknownProgram,  // code of no known GPU program
    BadArgument,     // a field with a value that the simulator doesn't support
    ExportMismatch,  // a pixel program writes another format than its target has
    LocalMemory,     // a compute program gets less shared memory than it needs
    WaitNotMet,      // a wait that would never end
    BadMessage,      // a video engine's message contradicts itself
    Unprotected,     // unprotected work writes to protected memory, or the other way round
    OutputFull,      // a video engine's output does not fit its buffer
};

std::ostream& operator<<(std::ostream& out, FaultKind kind);

/// A mistake in the commands, on which a real GPU would have hung, or silently corrupted memory.
struct Fault {
    FaultKind kind{};
    Engine engine{};
    uint64_t submission = 0;  // its number, from `Gpu::Submit`
    uint32_t dword = 0;       // index of the dword in the submission
    uint64_t address = 0;     // GPU address, register or value, depending on `kind`
    std::string detail;

    bool operator==(const Fault&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Fault& fault);

/// "0x1f", for messages.
std::string Hex(uint64_t value);

/// Collects faults from all threads. Only keeps the first `kLimit`, since one bad draw can cause millions.
class FaultLog {
public:
    static constexpr size_t kLimit = 1000;

    void Add(Fault fault);
    std::vector<Fault> Take();

private:
    std::mutex mutex_;
    std::vector<Fault> faults_;
};

}  // namespace sim
