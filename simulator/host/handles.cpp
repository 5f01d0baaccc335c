/*
 * Turns a handle into text for messages, and names its kind if the number has the form that
 * MakeHandle gives.
 */
#include "simulator/host/handles.h"

#include "simulator/gpu/fault.h"

namespace sim {

std::string Describe(HostHandle handle) {
    constexpr const char* kNames[] = {nullptr,   "device",      "resource", "allocation",
                                      "context", "sync object", "object"};
    // With any other upper half the kind is 0, and the number stands alone.
    const uint32_t kind = handle == HandleOf(ShortNameOf(handle)) ? ShortNameOf(handle) >> 28 : 0;
    return Hex(handle) + (kind > 0 && kind < std::size(kNames) ? std::string(" (") + kNames[kind] + ")" : "");
}

}  // namespace sim
