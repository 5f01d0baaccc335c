/*
 * Turns fault kinds, whole faults and numbers into text for messages, and keeps the list of
 * faults. Printing a fault uses the operator for its kind and the hex form of its address. The log
 * has a lock of its own, so threads can add faults while another one takes them.
 */
#include "simulator/gpu/fault.h"

#include <ostream>
#include <sstream>
#include <utility>

namespace sim {
namespace {

const char* NameOf(FaultKind kind) {
    switch (kind) {
        case FaultKind::UnknownPacket: return "UnknownPacket";
        case FaultKind::CutPacket: return "CutPacket";
        case FaultKind::BadRegister: return "BadRegister";
        case FaultKind::Unmapped: return "Unmapped";
        case FaultKind::OutOfBounds: return "OutOfBounds";
        case FaultKind::NotReferenced: return "NotReferenced";
        case FaultKind::BadRelocation: return "BadRelocation";
        case FaultKind::Tiled: return "Tiled";
        case FaultKind::UnknownProgram: return "UnknownProgram";
        case FaultKind::BadArgument: return "BadArgument";
        case FaultKind::ExportMismatch: return "ExportMismatch";
        case FaultKind::LocalMemory: return "LocalMemory";
        case FaultKind::WaitNotMet: return "WaitNotMet";
        case FaultKind::BadMessage: return "BadMessage";
        case FaultKind::Unprotected: return "Unprotected";
        case FaultKind::OutputFull: return "OutputFull";
    }
    // Reached by a value outside the enum; a new kind without a case above would print like this
    // too.
    return "?";
}

}  // namespace

std::ostream& operator<<(std::ostream& out, FaultKind kind) { return out << NameOf(kind); }

std::ostream& operator<<(std::ostream& out, const Fault& fault) {
    // Indexed by the number of the engine without a check, so the names must stay in the order of
    // `Engine`.
    constexpr const char* kEngines[] = {"graphics", "decode", "JPEG", "packet", "register"};
    return out << fault.kind << " at dword " << fault.dword << " of " << kEngines[size_t(fault.engine)]
               << " submission " << fault.submission << ", address " << Hex(fault.address) << ": "
               << fault.detail;
}

std::string Hex(uint64_t value) {
    std::ostringstream text;
    text << "0x" << std::hex << value;
    return std::move(text).str();
}

void FaultLog::Add(Fault fault) {
    std::lock_guard lock(mutex_);
    if (faults_.size() < kLimit) faults_.push_back(std::move(fault));
}

std::vector<Fault> FaultLog::Take() {
    std::lock_guard lock(mutex_);
    // Leaves an empty list, so that up to `kLimit` new faults fit again.
    return std::exchange(faults_, {});
}

}  // namespace sim
