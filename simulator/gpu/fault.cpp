#include "simulator/gpu/fault.h"

#include <ios>
#include <ostream>
#include <utility>

namespace sim {

const char* ToString(FaultKind kind) {
    switch (kind) {
        case FaultKind::UnknownPacket:
            return "UnknownPacket";
        case FaultKind::CutPacket:
            return "CutPacket";
        case FaultKind::BadRegister:
            return "BadRegister";
        case FaultKind::Unmapped:
            return "Unmapped";
        case FaultKind::OutOfBounds:
            return "OutOfBounds";
        case FaultKind::NotReferenced:
            return "NotReferenced";
        case FaultKind::BadRelocation:
            return "BadRelocation";
        case FaultKind::Tiled:
            return "Tiled";
        case FaultKind::UnknownProgram:
            return "UnknownProgram";
        case FaultKind::BadArgument:
            return "BadArgument";
        case FaultKind::ExportMismatch:
            return "ExportMismatch";
        case FaultKind::LocalMemory:
            return "LocalMemory";
        case FaultKind::WaitNotMet:
            return "WaitNotMet";
        case FaultKind::BadMessage:
            return "BadMessage";
        case FaultKind::OutputFull:
            return "OutputFull";
    }
    return "?";
}

std::ostream& operator<<(std::ostream& out, const Fault& fault) {
    constexpr const char* kEngines[] = {"graphics", "decode", "JPEG", "packet", "register"};
    return out << ToString(fault.kind) << " at dword " << fault.dword << " of " << kEngines[int(fault.engine)]
               << " submission " << fault.submission << ", address 0x" << std::hex << fault.address
               << std::dec << ": " << fault.detail;
}

void FaultLog::Add(Fault fault) {
    std::lock_guard lock(mutex_);
    if (faults_.size() < kLimit) faults_.push_back(std::move(fault));
}

std::vector<Fault> FaultLog::Take() {
    std::lock_guard lock(mutex_);
    return std::exchange(faults_, {});
}

}  // namespace sim
