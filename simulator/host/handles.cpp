#include "simulator/host/handles.h"

#include "simulator/gpu/fault.h"

namespace sim {

std::string Describe(HostHandle handle) {
    constexpr const char* kNames[] = {nullptr,   "device",      "resource", "allocation",
                                      "context", "sync object", "object"};
    const uint64_t kind = handle >> 28;
    return Hex(handle) + (kind > 0 && kind < std::size(kNames) ? std::string(" (") + kNames[kind] + ")" : "");
}

}  // namespace sim
