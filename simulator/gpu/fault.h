#pragma once

#include <cstdint>
#include <iosfwd>
#include <mutex>
#include <string>
#include <vector>

#include "simulator/gpu/submission.h"

namespace sim {

enum class FaultKind : uint8_t {
    UnknownPacket,
    CutPacket,       // longer than the rest of the buffer, or too short for what it says
    BadRegister,     // outside the space that its packet writes
    Unmapped,        // address of no allocation
    OutOfBounds,     // starts inside an allocation and ends behind it
    NotReferenced,   // allocation without a reference in the submission
    BadRelocation,   // the note about an address does not fit the command buffer or the allocation
    Tiled,           // a layout that is not linear
    UnknownProgram,  // code that belongs to no GPU program
    BadArgument,     // a field with a value that nothing can be done with
    ExportMismatch,  // colour export of a pixel program that does not fit the bound target
    LocalMemory,     // a compute program was granted less shared memory than it needs
    WaitNotMet,      // a wait for something that will never come
    BadMessage,      // contents of a video engine's message that contradict each other
    Unprotected,     // a write to protected memory by other work, or the other way round
    OutputFull,      // a video engine's output does not fit its buffer
};

std::ostream& operator<<(std::ostream& out, FaultKind kind);

/// Something that a real GPU would have hung on, or silently spoilt memory with.
struct Fault {
    FaultKind kind{};
    Engine engine{};
    uint64_t submission = 0;  // completion number
    uint32_t dword = 0;       // where in the submission
    uint64_t address = 0;     // GPU address or register, when one is concerned
    std::string detail;

    bool operator==(const Fault&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Fault& fault);

/// "0x1f", for details.
std::string Hex(uint64_t value);

/// Collects faults from all threads. Keeps the first kLimit, since one bad draw can make millions.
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
